// A PlayedResource is the source of an instrument's sound: a waveform in memory, a stream, a programmer sound (which
// the host provides), or an effect that makes its own sound. Each playing instrument has a resource of its own, but
// resources of the same waveform share the sample data.
#pragma once
#include "model/waveform.h"
#include "playback/clock.h"
#include "runtime/memory.h"
#include "zirk.hpp"

class EffectInstance;
class HotSwapLookup;
class PlaybackCore;
class ProgrammerSounds;
class ProgrammerInstrumentModel;

// What an instrument needs to know about the sound that it will play. Lengths and positions are in samples of one
// channel.
struct ResourceInfo
{
    ZIRK::Sound *sound = nullptr; // null for effects
    float defaultFrequency = 0;   // Hz
    uint32_t length = 0;          // samples; 0: unknown
    uint32_t loopStart = 0;       // first sample of the loop
    uint32_t loopEnd = 0;         // last sample of the loop
    uint32_t loopLength() const { return loopEnd >= loopStart ? loopEnd - loopStart + 1 : 1; }
};

class PlayedResource
{
public:
    // The log shows these numbers, so don't change them.
    enum class Type : uint8_t
    {
        Effect,
        Programmer,
        Sample,
        Stream,
        Null // not used
    };

    explicit PlayedResource(Type type) : mType(type) {}
    virtual ~PlayedResource() = default;

    // Starts to load the sound. The first argument is the position where the sound will begin to play: a stream already
    // seeks to this position. The second argument is the event's bank: if several banks contain the sound, it is loaded
    // from this bank. beginLoad is called again after a failure, and before the sound is played once more.
    virtual ZIRK_RESULT beginLoad(Ticks, BankTag) { return ZIRK_OK; }
    // `ready` becomes true when the sound is loaded. If loading has failed, returns the failure; call beginLoad again
    // if canRetryLoad is true.
    virtual ZIRK_RESULT isReady(bool *ready) = 0;
    virtual void waitUntilReady() {}
    virtual bool canRetryLoad() const { return false; }
    // Returns false after the sample data were unloaded with their bank.
    virtual bool isDataAvailable() const { return true; }
    virtual ZIRK_RESULT getInfo(ResourceInfo *info) = 0;
    // Plays the sound on a new channel, which is paused.
    virtual ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority,
                             ZIRK::Channel **channel) = 0;
    // Whether the sound ends by itself. The sounds of most effects never end. If the sound of an effect does end, its
    // length isn't known in advance.
    virtual bool isFinite() const { return true; }
    // Only for effects, after the instrument was stopped: whether the channel can end now. An effect whose sound ends
    // by itself first plays to this end.
    virtual bool canEndEffectNow() const { return false; }
    // Whether this is a programmer sound that the host has created from the given memory, and that still reads this
    // memory.
    virtual bool readsFromMemory(const void *) const { return false; }
    // Only for effects: tells the host that the effect will be destroyed, if it is a plugin.
    virtual void reportPluginDestroyed() {}
    // Only an effect has a model of its own, which a live update can change.
    virtual ZIRK_RESULT hotswapModels(const HotSwapLookup &) { return ZIRK_OK; }
    virtual ZIRK_GUID id() const { return {}; } // the ID of the waveform; 0 for programmer sounds and effects
    // Key under which memory tracking counts the sample data.
    virtual const void *memoryOwner() const { return nullptr; }

    const Type mType;
};

// Creates the resource for an instrument that plays a waveform. Fails with ZIRK_ERR_NOT_FOUND if no loaded bank
// contains the waveform.
ZIRK_RESULT createWaveformResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform,
                                   Owned<PlayedResource> *resource);
// Asks the host for the sound. `resource` stays null, without an error, if the host provides none.
ZIRK_RESULT createProgrammerResource(const ProgrammerInstrumentModel &instrument, ProgrammerSounds &sounds,
                                     Owned<PlayedResource> *resource);
Owned<PlayedResource> createEffectResource(Owned<EffectInstance> effect);

// Loads sample data before an event starts. The caller must call removeReference of the SampleReference later.
ZIRK_RESULT loadSampleData(PlaybackCore &core, WaveformResourceModel &waveform, BankTag bank,
                           class SampleReference **sample);
