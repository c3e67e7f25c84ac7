// The voice that plays in the mixer's graph. The signal runs from its source unit through the optional filters of
// occlusion and distance into the tail of the channel's chain.
#pragma once
#include "channel/channelcontroli.h"
#include "channel/channelreal.h"

class DSPConnectionI;
class DSPResampler;
class DSPSource;

// Index of the pool that has the source units for a sound: by codec for compressed samples, else 0.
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

    // A voice fades out for kFadeOutBlocks mixer blocks before it becomes virtual: call this in each update until then.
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

    // How often playback has gone back to the loop's start. Read this before the position: see DSPSource::mTurns.
    uint32_t getTurns() const;
    // Playback may run backwards because of a negative frequency, or on the way back in a bidirectional loop.
    bool isBackwards() const;
    // Called when the position is set. If the channel has not begun to play, and will begin in the middle of its sound,
    // it gets a fade-in from its first sample on. `position` counts in the sound, not in the ring buffer of a stream.
    ZIRK_RESULT planFadeIn(uint64_t position);
    ZIRK_RESULT fadeInIfNeeded();
    // Applies the occlusion, as a gain, to the connection from the channel to its group.
    ZIRK_RESULT occludeOutput(uint32_t ramp);
    // Starts or stops the voice's units in the mixer. A stream does so during a seek, while its channel stays unpaused.
    ZIRK_RESULT setUnitsActive(bool active);
    // Sets the position to the first sample.
    ZIRK_RESULT rewind();
    // Number of channels in which a unit of System::playDSP is played.
    int resamplerChannels() const;

private:
    uint32_t sourceMode() const;
    ZIRK_RESULT takeSource(DSPSource **source);
    ZIRK_RESULT replaceSource(DSPSource *next);
    ZIRK_RESULT updateResting();
    ZIRK_RESULT connectSource();
    ZIRK_RESULT connectSends();
    ZIRK_RESULT disconnectSend(int instance);
    ZIRK_RESULT setSendLevel(int instance, bool isNew = false);
    ZIRK_RESULT updateFilters(float directGain);
    float soundGroupVolume() const;
    DSPI *playedUnit() const;

    DSPSource *mSource = nullptr; // from a codec pool, mResampler, or the channel's virtual unit
    DSPResampler *mResampler = nullptr;
    DSPI *mLowPass = nullptr;
    DSPI *mHighPass = nullptr;
    DSPConnectionI *mSend[ZIRK_REVERB_MAXINSTANCES] = {}; // from the channel's fader to the reverbs
    float mDirectGain = 1;                                // gain of the direct path after occlusion, as last set
    uint32_t mFadeOutStartBlock = 0;                      // mixer block at which the fade-out to virtual began
};
