// What an instrument plays: a waveform in memory, a stream, a sound of the host, an effect. Each instrument has one of
// its own for as long as it plays; sample data behind it are shared.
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
    // As the log numbers them.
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

    // The sound will begin there. `bank`: from which the event came. Once more when that has failed, or to play it
    // again.
    virtual ZIRK_RESULT beginLoad(Ticks, BankTag) { return ZIRK_OK; }
    // After a failure it never will be, unless another attempt may help.
    virtual ZIRK_RESULT isReady(bool *ready) = 0;
    virtual void waitUntilReady() {}
    virtual bool mayComeLater() const { return false; }
    // False once its bank has gone and has taken the data along.
    virtual bool isDataAvailable() const { return true; }
    virtual ZIRK_RESULT getInfo(ResourceInfo *info) = 0;
    // A paused channel.
    virtual ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority,
                             ZIRK::Channel **channel) = 0;
    // Does it come to an end by itself? An effect seldom does, and when, nobody knows before.
    virtual bool isFinite() const { return true; }
    virtual bool hasEnded() const { return false; } // for effects, whose channels play on
    // Whether it is a sound of the host that goes on reading there: in the memory of a bank.
    virtual bool playsFrom(const void *) const { return false; }
    virtual ZIRK_GUID id() const { return {}; }                 // of the waveform
    virtual const void *memoryOwner() const { return nullptr; } // to whom its sample data are charged

    const Type mType;
};

// ZIRK_ERR_NOT_FOUND when no bank has the waveform.
ZIRK_RESULT createWaveformResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform,
                                   Owned<PlayedResource> *resource);
// None, without an error, when the host has no sound for it.
ZIRK_RESULT createProgrammerResource(const ProgrammerInstrumentModel &instrument, PlayingEvent &event,
                                     Owned<PlayedResource> *resource);
Owned<PlayedResource> createEffectResource(Owned<EffectInstance> effect);

// For events that load their samples ahead, with a reference that the caller gives back.
ZIRK_RESULT loadSampleData(PlaybackCore &core, WaveformResourceModel &waveform, BankTag bank,
                           class SampleReference **sample);
