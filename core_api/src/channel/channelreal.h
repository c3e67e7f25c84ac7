// A voice: makes the sound of a channel, and knows its position, its loops and its mode. What happens to the sound on
// its way to the group (levels, panning, reverb) is the task of the channel: see channeli_levels.cpp.
//
// Each channel has a voice of its own (ChannelSoftware). While the channel plays a stream, it also uses the voice of
// that stream (ChannelStream), which controls the channel's own voice. This base class declares what the two do
// differently, and stores the settings that both have.
#pragma once
#include "core/loop.h"
#include "core/position.h"
#include "runtime/relaxed.h"
#include "zirk_common.h"

class ChannelI;
class DSPI;
class SoundI;
class SystemCore;

// Bits of ChannelReal::mFlags.
enum VoiceFlag : uint32_t
{
    kVoicePaused = 0x10,
    kVoicePlaying = 0x20,
    kVoiceStopped = 0x40,
    kVoiceGoingVirtual = 0x80, // fading out, before it gives back its source unit and becomes virtual
    kVoiceNeedsFadeIn = 0x400, // starts in the middle of its sound, so it must fade in
    kVoiceVirtual = 0x800,
    kVoicePositionRestored = 0x8000 // stream: a seek has failed, so the position has jumped back to the old one
};

class ChannelReal
{
public:
    ChannelReal() = default;
    virtual ~ChannelReal() = default;
    ChannelReal(const ChannelReal &) = delete;
    ChannelReal &operator=(const ChannelReal &) = delete;

    virtual bool isStream() const { return false; }
    // Prepares the voice to play `sound` on mChannel.
    virtual ZIRK_RESULT alloc(SoundI *sound) = 0;
    virtual ZIRK_RESULT start();
    virtual ZIRK_RESULT stop();

    // Makes the voice virtual, or real again. The change may take several calls: see the derived classes.
    virtual ZIRK_RESULT setVirtual(bool makeVirtual) = 0;
    virtual bool isVirtual() const { return has(kVoiceVirtual); }
    virtual ZIRK_RESULT setPaused(bool paused);
    virtual ZIRK_RESULT isPlaying(bool *playing) = 0;

    virtual ZIRK_RESULT setMode(unsigned int mode);

    // Positions are in frames, as 32.32 fixed point: see core/position.h.
    virtual ZIRK_RESULT setPosition(uint64_t position);
    virtual ZIRK_RESULT getPosition(uint64_t *position);
    // For the time units that ChannelI can't convert to samples, such as the rows of a song. ChannelI converts
    // milliseconds and bytes of decoded samples, and calls the two functions above.
    virtual ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit) = 0;
    virtual ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit) = 0;
    virtual ZIRK_RESULT setLoopPoints(LoopPoints points);
    virtual ZIRK_RESULT setLoopCount(int count);
    virtual int getLoopCount() const { return mLoopCount; }

    bool has(uint32_t flags) const { return mFlags.load(std::memory_order_relaxed) & flags; }
    void set(uint32_t flags, bool on = true) { on ? mFlags.fetch_or(flags) : mFlags.fetch_and(~flags); }

    SystemCore *mSystem = nullptr;
    ChannelI *mChannel = nullptr; // the channel that plays on this voice; null while the voice is free
    // Null while the voice is free, or plays a unit. If a stream plays, this is the stream in ChannelStream, but only
    // the ring in the ring voice: see channelstream.h.
    SoundI *mSound = nullptr;
    DSPI *mDSP = nullptr; // the unit that System::playDSP plays instead of a sound; null for a sound

    // In the voice of a stream, the stream thread reads and writes these fields, too.
    Relaxed<uint32_t> mMode;                      // ZIRK_MODE bits
    std::atomic<uint32_t> mFlags = kVoiceStopped; // VoiceFlag bits
    Relaxed<uint64_t> mPosition;                  // play position when it was last set or measured; 32.32 fixed point
    Relaxed<int> mLoopCount = -1; // number of jumps back to the loop start; -1: infinite; streams count it down
    Relaxed<LoopPoints> mLoopPoints;

    // Range of ChannelI::setFrequency in Hz. The minimum is negative if the voice can play backwards.
    float mMinFrequency = 100;
    float mMaxFrequency = 1000000;

protected:
    // The first step of alloc(): clears the flags and the position of the last play.
    void resetPlayState();
};
