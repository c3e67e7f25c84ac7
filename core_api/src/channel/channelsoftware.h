// The voice that plays in the mixer's graph. The signal runs from its source unit through the optional filters of
// occlusion and distance into the tail of the channel's chain.
#pragma once
#include "channel/channelcontroli.h"
#include "channel/channelreal.h"

class DSPConnectionI;
class DSPResampler;
class DSPSource;

// The pool that has the sources for a sound.
int codecPoolType(const SoundI &sound);

class ChannelSoftware final : public ChannelReal
{
public:
    using ChannelReal::getPosition;
    using ChannelReal::setPosition;

    ZIRK_RESULT init(SystemCore *system);
    ZIRK_RESULT close();
    ZIRK_RESULT alloc(DSPI *dsp);
    ZIRK_RESULT alloc(SoundI *sound) override;
    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;

    // The way to silence takes two mixer blocks, so that it is not heard as a click.
    ZIRK_RESULT setVirtual(bool wanted) override;
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT isPlaying(bool *playing) override;

    ZIRK_RESULT setVolume(float volume) override;
    ZIRK_RESULT setFrequency(float frequency) override;
    ZIRK_RESULT setReverbWet(int instance, float wet) override;
    ZIRK_RESULT setMode(unsigned int mode) override;

    ZIRK_RESULT setPosition(uint64_t position) override;
    ZIRK_RESULT getPosition(uint64_t *position) override;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT setLoopPoints(LoopPoints points) override;
    ZIRK_RESULT setLoopCount(int count) override;
    int getLoopCount() const override;

    // How often it has gone back to its loop's start. Ask this before the position.
    uint32_t getTurns() const;
    // Some loops turn round by themselves.
    bool isBackwards() const;
    // What starts in the middle of its sound rises from silence, whenever its first sample comes. The position is that
    // in the sound, not in a stream's ring.
    ZIRK_RESULT startAt(uint64_t position);
    ZIRK_RESULT fadeInIfMoved();
    // Gives the channel's way to its group what walls leave of the sound.
    ZIRK_RESULT occludeOutput(uint32_t ramp);
    // What the mixer runs of the voice. A stream's seek stops it without the channel's knowledge.
    ZIRK_RESULT setUnitsActive(bool active);
    // Back to the first sample.
    ZIRK_RESULT rewind();
    // Of the unit that System::playDSP plays.
    int resamplerChannels() const;

private:
    uint32_t sourceMode() const;
    ZIRK_RESULT takeSource(DSPSource **source);
    ZIRK_RESULT replaceSource(DSPSource *next);
    ZIRK_RESULT rest();
    ZIRK_RESULT connectSource();
    ZIRK_RESULT connectSends();
    ZIRK_RESULT disconnectSend(int instance);
    ZIRK_RESULT setSendLevel(int instance, bool isNew = false);
    ZIRK_RESULT updateFilters(float openness);
    float soundGroupVolume() const;
    DSPI *ownUnit() const;

    DSPSource *mSource = nullptr; // from a codec pool, mResampler, or the channel's virtual unit
    DSPResampler *mResampler = nullptr;
    DSPI *mLowPass = nullptr;
    DSPI *mHighPass = nullptr;
    DSPConnectionI *mSend[ZIRK_REVERB_MAXINSTANCES] = {}; // from the channel's fader to the reverbs
    float mOpenness = 1;                                  // of the channel's direct way
    uint32_t mVirtualStamp = 0;                           // mixer block at which the voice was asked to go virtual
};
