// The locks of one engine system: what each guards, and in which order they nest.
#pragma once

// The numbers of the locks, for SystemCore::enterCrit and leaveCrit. The locks are recursive: a thread that holds a
// lock may enter it again.
//
// Order: API first, before anything else. Then DSP_USER, DSP_PREMIX, SOUND, STREAM_UPDATE, STREAM_CHANNEL, DSP_QUEUE,
// DSP_GRAPH, DSP_RELEASE: a thread that holds one of them never enters an earlier one. The mixer holds DSP_USER and
// DSP_GRAPH while it renders a block, so code that runs inside a block must not enter the API lock. Such code must not
// post a command either, because posting enters DSP_QUEUE, which comes before DSP_GRAPH.
//
// System::update takes PENDING_PARAMETERS, METERING, RECORD, DSP_RELEASE and SOUNDGROUP one at a time.
//
// A host's callback that holds the API lock may wait for the mixer or for a background thread. If that thread waited
// for the API lock in order to call the host, both would wait for ever. So the mixer and the background threads call
// the host without the API lock.
//
// CLOCKS, RANDOM and SETTINGS may be entered while any other lock is held.
//
// Builds for debugging and with sanitizers abort as soon as a thread breaks this order (locks.cpp).
enum Crit : int
{
    CRIT_DSP_USER = 0,           // System::lockDSP: keeps the mixer from starting its next block
    CRIT_DSP_QUEUE = 1,          // the mixer's command queue (core/dspqueue.h) and the pool of connections
    CRIT_DSP_PREMIX = 2,         // executing commands and preparing the job list, at the start of a block
    CRIT_DSP_GRAPH = 3,          // the DSP graph, while the mixer runs it or executes commands that change it
    CRIT_DSP_CODECPOOL = 4,      // the creation of codec pools
    CRIT_FADEPOINTS = 5,         // the fade points of all faders, and their pool
    CRIT_PENDING_PARAMETERS = 6, // parameter changes that the next System::update applies to the units
    CRIT_METERING = 7,           // the level meters of all units
    CRIT_STREAM_CHANNEL = 8,     // the voices that play streams
    CRIT_STREAM_UPDATE = 9,      // the codecs of samples that hosts read with Sound::readData. Each stream has a
                                 // lock of its own with the same place in the order: see StreamCrit.
    CRIT_STREAM_LIST = 10,       // the lists of playing streams and their voices
    CRIT_NET_METADATA = 11,      // tags that arrive in network streams
    CRIT_SOUND = 12,             // the sound lock: while a thread holds it, the handles of sounds stay valid
    CRIT_API = 13,               // the API lock
    CRIT_CLOCKS = 14,            // pointers to units: getDSPClock reads the clocks of these units
    CRIT_RANDOM = 15,            // the generator of random seeds
    CRIT_RECORD = 16,            // record drivers and active recordings
    CRIT_OBJECT3D = 17,          // 3D voices that the output positions by itself
    CRIT_SAMPLEBANK = 18,        // data that all sounds of one sample bank share
    CRIT_FFT = 19,               // the cache of FFT objects, one for each length
    CRIT_DSP_RELEASE = 20,       // the units that wait to be freed
    CRIT_INTERNAL_CALLBACK = 21, // the callback to the event runtime
    CRIT_PORTS = 22,             // the list of output ports
    CRIT_SOUNDGROUP = 23,        // the sounds of each sound group
    CRIT_STREAM_CALLBACK = 24,   // makes host callbacks for stream data run one at a time; entered after STREAM_UPDATE
    CRIT_SETTINGS = 25,          // groups of settings that must change together
    CRIT_MAX = 26
};
