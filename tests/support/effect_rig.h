// Plays signals through one of the built-in effects, which is in the chain of a channel.
//
//     EffectRig rig(ZIRK_DSP_TYPE_DISTORTION);
//     rig->setParameterFloat(ZIRK_DSP_DISTORTION_LEVEL, 0.5f);
//     EXPECT_NEAR(rig.process(constant(0.5f, 512))[0], 0.75f, 1e-6f);
#pragma once
#include "support/offline_engine.h"
#include "zirk_units.h"

#include <gtest/gtest.h>

class EffectRig
{
public:
    explicit EffectRig(ZIRK_DSP_TYPE type, const EngineSetup &setup = {}) : mRate(setup.rate), mEngine(setup)
    {
        EXPECT_EQ(mEngine->createDSPByType(type, &mUnit), ZIRK_OK);
    }
    ~EffectRig()
    {
        mChannel->removeDSP(mUnit);
        EXPECT_EQ(mUnit->release(), ZIRK_OK);
    }

    ZIRK::DSP *operator->() const { return mUnit; }
    OfflineEngine &engine() { return mEngine; }

    // Starts a signal on a new channel, and moves the unit into the chain of this channel. The unit is reset, but keeps
    // its parameters. Call render() to hear the signal.
    void play(const Signal &signal)
    {
        if (mChannel)
            mChannel->stop();
        mChannel = mEngine.playPaused(mEngine.sound(signal, mRate));
        EXPECT_EQ(mChannel->addDSP(0, mUnit), ZIRK_OK);
        EXPECT_EQ(mChannel->setPaused(false), ZIRK_OK);
    }
    // Renders `frames` / 512 blocks, rounded up. If the mixer's blocks don't have 512 frames, the result is longer or
    // shorter than `frames`.
    Signal render(int frames) { return mEngine.renderBlocks((frames + 511) / 512); }

    // Plays the whole signal, and returns what is heard.
    Signal process(const Signal &signal)
    {
        play(signal);
        return render(signal.frames());
    }
    // Processes the signal on both channels, and returns the left one.
    Samples process(const Samples &samples) { return process(stereo(samples, samples)).left(); }

private:
    int mRate;
    OfflineEngine mEngine;
    ZIRK::DSP *mUnit = nullptr;
    ZIRK::Channel *mChannel = nullptr;
};

// Returns the gain of an effect at this frequency: the magnitude of the Fourier transform of its impulse response.
inline float gainAt(const Samples &impulseResponse, double frequency, double rate = 48000)
{
    double real = 0, imaginary = 0;
    for (size_t i = 0; i < impulseResponse.size(); ++i)
    {
        real += impulseResponse[i] * std::cos(2 * M_PI * frequency * i / rate);
        imaginary += impulseResponse[i] * std::sin(2 * M_PI * frequency * i / rate);
    }
    return float(std::hypot(real, imaginary));
}

// Returns one sample of 1, and then silence.
inline Samples impulse(int length)
{
    Samples out = silence(length);
    out[0] = 1;
    return out;
}
