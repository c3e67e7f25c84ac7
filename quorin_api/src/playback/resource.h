// What an instrument plays: a waveform in memory, a stream, a programmer sound, or an effect. Each instrument has its
// own resource for as long as it plays. The sample data of a resource are shared.
#pragma once
#include "model/waveform.h"
#include "playback/clock.h"
#include "runtime/memory.h"
#include "zirk.hpp"

class EffectInstance;
class PlaybackCore;
class PlayingEvent;
class ProgrammerInstrumentModel;

struct ResourceInfo
{
    ZIRK::Sound *sound = nullptr; // null for effects
    float defaultFrequency = 0;   // Hz
    uint32_t length = 0;          // samples, like the loop; 0: unknown
    uint32_t loopStart = 0;
    uint32_t loopEnd = 0; // inclusive
    uint32_t loopLength() const { return loopEnd >= loopStart ? loopEnd - loopStart + 1 : 1; }
};

class PlayedResource
{
public:
    // The log prints these numbers.
    enum class Type : uint8_t
    {
        Effect,
        Programmer,
        Sample,
        Stream,
        Null
    };

    explicit PlayedResource(Type type) : mType(type) {}
    virtual ~PlayedResource() = default;

    // Starts to load the sound, which will begin at this offset. `bank`: the one that the event came from. Called again
    // after a failure, or to play the sound once more.
    virtual ZIRK_RESULT beginLoad(Ticks, BankTag) { return ZIRK_OK; }
    // Fails if the sound can't be played. Another beginLoad may help if canRetryLoad is true.
    virtual ZIRK_RESULT isReady(bool *ready) = 0;
    virtual void waitUntilReady() {}
    virtual bool canRetryLoad() const { return false; }
    // False once the data were unloaded with their bank.
    virtual bool isDataAvailable() const { return true; }
    virtual ZIRK_RESULT getInfo(ResourceInfo *info) = 0;
    // Starts a paused channel.
    virtual ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority,
                             ZIRK::Channel **channel) = 0;
    // Whether the sound ends by itself. An effect seldom does, and the time of its end isn't known in advance.
    virtual bool isFinite() const { return true; }
    virtual bool hasEnded() const { return false; } // for effects, whose channels play on
    // Whether this is a programmer sound that still reads from that memory. The memory belongs to a bank.
    virtual bool readsFromMemory(const void *) const { return false; }
    virtual ZIRK_GUID id() const { return {}; }                 // of the waveform
    virtual const void *memoryOwner() const { return nullptr; } // to whom its sample data are charged

    const Type mType;
};

// ZIRK_ERR_NOT_FOUND when no bank has the waveform.
ZIRK_RESULT createWaveformResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform,
                                   Owned<PlayedResource> *resource);
// `resource` stays null, without an error, when the host has no sound.
ZIRK_RESULT createProgrammerResource(const ProgrammerInstrumentModel &instrument, PlayingEvent &event,
                                     Owned<PlayedResource> *resource);
Owned<PlayedResource> createEffectResource(Owned<EffectInstance> effect);

// For events that load their sample data ahead. The caller has to release the reference later.
ZIRK_RESULT loadSampleData(PlaybackCore &core, WaveformResourceModel &waveform, BankTag bank,
                           class SampleReference **sample);
