// The locks of one engine system: what each guards, and in which order they nest.
#pragma once

// The numbers of the locks, for SystemCore::enterCrit and leaveCrit. A thread that holds a lock may enter it again.
//
// Order: API first, before anything else. Then DSP_USER, DSP_PREMIX, SOUND, STREAM_UPDATE, STREAM_CHANNEL, DSP_QUEUE,
// DSP_GRAPH, DSP_RELEASE: a thread that holds one of them never enters an earlier one. The mixer holds DSP_USER and
// DSP_GRAPH while it renders a block, so nothing that runs inside a block may post a command or take the API lock. The
// update pass takes PENDING_PARAMETERS, METERING, RECORD, DSP_RELEASE and SOUNDGROUP one at a time. A host's callback
// that holds the API lock may wait for the mixer or for a background thread. So these threads must call the host
// without the API lock.
//
// Builds for debugging and with sanitizers stop at the first thread that breaks the order (locks.cpp).
enum Crit : int
{
    CRIT_DSP_USER = 0,           // System::lockDSP: keeps the mixer from starting its next block
    CRIT_DSP_QUEUE = 1,          // the command queue, the graph as callers see it, the pool of connections
    CRIT_DSP_PREMIX = 2,         // executing commands and preparing the job list, at the start of a block
    CRIT_DSP_GRAPH = 3,          // the graph while the mixer reads it
    CRIT_DSP_CODECPOOL = 4,      // building a codec pool
    CRIT_FADEPOINTS = 5,         // the fade points of all faders, and their pool
    CRIT_PENDING_PARAMETERS = 6, // units that the update pass must call
    CRIT_METERING = 7,
    CRIT_STREAM_CHANNEL = 8, // voices of streams
    CRIT_STREAM_UPDATE = 9,  // a stream's ring, codec and file: each stream has a lock of its own, see StreamCrit;
                             // the codecs of samples that hosts read by hand
    CRIT_STREAM_LIST = 10,
    CRIT_NET_METADATA = 11,
    CRIT_SOUND = 12,  // the sound lock
    CRIT_API = 13,    // the API lock
    CRIT_CLOCKS = 14, // which units getDSPClock reads; may be entered while any other is held
    CRIT_RANDOM = 15, // the generator of seeds; may be entered while any other is held
    CRIT_RECORD = 16, // record drivers and active recordings
    CRIT_OBJECT3D = 17,
    CRIT_SAMPLEBANK = 18,  // what sounds of one sample bank share
    CRIT_FFT = 19,         // the cache of transforms
    CRIT_DSP_RELEASE = 20, // units that wait to be freed
    CRIT_INTERNAL_CALLBACK = 21,
    CRIT_PORTS = 22,
    CRIT_SOUNDGROUP = 23,
    CRIT_STREAM_CALLBACK = 24, // the host makes or watches the data of one stream at a time; inside CRIT_STREAM_UPDATE
    CRIT_SETTINGS = 25, // settings that must be written and read all together; may be entered while any other is held
    CRIT_MAX = 26
};
