// The voice that each channel owns. It plays a sample, a unit, or the ring buffer of a stream. A source unit produces
// the signal, which runs through optional filters for occlusion and distance into the tail of the channel's chain.
#pragma once
#include "channel/channelreal.h"

class DSPResampler;
class DSPSource;

// The number of the pool from which a sound gets its source unit. Each codec of compressed samples has its own pool;
// pool 0 is for all other sounds.
int sourcePoolOf(const SoundI &sound);

class ChannelSoftware final : public ChannelReal
{
public:
    using ChannelReal::getPosition;
    using ChannelReal::setPosition;

    ZIRK_RESULT init(SystemCore *system);
    ZIRK_RESULT close();
    // Prepares the voice to play a unit: see System::playDSP.
    ZIRK_RESULT alloc(DSPI *dsp);
    ZIRK_RESULT alloc(SoundI *sound) override;
    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;

    // Before the voice becomes virtual, it fades out for kFadeOutBlocks mixer blocks. So call this function again in
    // each update.
    ZIRK_RESULT setVirtual(bool makeVirtual) override;
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT isPlaying(bool *playing) override;

    // Sets the speed of the source unit, in Hz. The caller has already applied the Doppler effect.
    void setFrequency(float frequency);
    ZIRK_RESULT setMode(unsigned int mode) override;

    ZIRK_RESULT setPosition(uint64_t position) override;
    ZIRK_RESULT getPosition(uint64_t *position) override;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT setLoopPoints(LoopPoints points) override;
    ZIRK_RESULT setLoopCount(int count) override;
    int getLoopCount() const override;

    // How often playback has gone back to the start of the loop. Read this before the position: see
    // DSPSource::mLoopsPlayed.
    uint32_t getLoopsPlayed() const;
    uint64_t getDistancePlayed() const; // see DSPSource::mDistancePlayed
    // Playback may run backwards because of a negative frequency, or on the way back in a bidirectional loop.
    bool isBackwards() const;
    // Called when the position is set. If the channel has not begun to play, and will begin in the middle of its sound,
    // plans a short fade-in for its first samples. For a stream, `position` is the position in the stream, not in the
    // ring buffer.
    ZIRK_RESULT planFadeIn(uint64_t position);
    // Starts the planned fade-in, if there is one.
    ZIRK_RESULT fadeInIfNeeded();
    // Starts or stops the voice's units in the mixer. Unlike setPaused(), this doesn't change the state of the voice. A
    // stream uses this function to be silent during a seek.
    ZIRK_RESULT setUnitsActive(bool active);
    // Sets the position to the first sample.
    ZIRK_RESULT rewind();
    // The number of channels of a unit that System::playDSP plays.
    int resamplerChannels() const;

    // The filters for occlusion and distance, whose cutoffs ChannelI::updateFilters() sets. Null if the host has not
    // switched them on.
    DSPI *mLowPass = nullptr;
    DSPI *mHighPass = nullptr;

private:
    uint32_t sourceMode() const;
    ZIRK_RESULT takeSource(DSPSource **source);
    ZIRK_RESULT replaceSource(DSPSource *newSource);
    // Puts the units of a virtual voice to sleep if the mixer can skip them now. Otherwise wakes them.
    ZIRK_RESULT updateSleep();
    ZIRK_RESULT connectSource();
    DSPI *playedUnit() const;

    DSPSource *mSource = nullptr;       // from a pool, or mResampler; for a virtual voice, mVirtualDSP of the channel
    DSPResampler *mResampler = nullptr; // plays a unit of System::playDSP, and resamples it to the channel's frequency
    bool mIsFrequencyNegative = false;  // the last frequency was negative: see setFrequency()
    uint32_t mFadeOutStartBlock = 0;    // the mixer block in which the fade-out began, before the voice becomes virtual
};
