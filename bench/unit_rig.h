// Runs one unit at a time without the graph around it, so that a benchmark measures only the work of the unit. The
// engine itself only mixes in update().
#pragma once
#include "dsp/dspi.h"
#include "zirk.hpp"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

inline void check(ZIRK_RESULT result)
{
    if (result == ZIRK_OK)
        return;
    std::fprintf(stderr, "ZIRK_RESULT %d\n", result);
    std::exit(1);
}

class UnitRig
{
public:
    static constexpr int kRate = 48000;
    static constexpr int kBlockFrames = 512;

    UnitRig()
    {
        check(ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr));
        check(ZIRK_System_Create(&mSystem, ZIRK_VERSION));
        check(mSystem->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT));
        check(mSystem->setSoftwareFormat(kRate, ZIRK_SPEAKERMODE_STEREO, 0));
        check(mSystem->setDSPBufferSize(kBlockFrames, 4));
        check(mSystem->init(32, ZIRK_INIT_NORMAL, nullptr));

        std::mt19937 random(1);
        std::uniform_real_distribution<float> noise(-0.5f, 0.5f);
        for (float &sample : mInput)
            sample = noise(random);
    }
    ~UnitRig()
    {
        if (mUnit)
            check(mUnit->release());
        check(mSystem->release());
    }

    // Makes a unit and releases the previous one.
    DSPI *replaceUnit(ZIRK_DSP_TYPE type)
    {
        if (mUnit)
            check(mUnit->release());
        check(mSystem->createDSPByType(type, &mUnit));
        check(DSPI::validate(mUnit, &mImplementation, nullptr));
        return mImplementation;
    }
    // The methods of the current unit.
    ZIRK::DSP *operator->() const { return mUnit; }
    // Lets the engine apply changes: the first update queues them, and the block that the second update mixes applies
    // them.
    void update()
    {
        check(mSystem->update());
        check(mSystem->update());
    }

    // Calls the unit for a stereo block, as the graph would.
    void process()
    {
        int inChannels = 2, outChannels = 2;
        unsigned int channelMask = 0;
        float *input = mInput, *output = mOutput;
        ZIRK_DSP_BUFFER_ARRAY in = {1, &inChannels, &channelMask, &input, ZIRK_SPEAKERMODE_STEREO};
        ZIRK_DSP_BUFFER_ARRAY out = {1, &outChannels, &channelMask, &output, ZIRK_SPEAKERMODE_STEREO};
        mImplementation->callEvent(DSP_EVENT_CLOCK);
        if (mImplementation->mProcess(&mImplementation->mState, kBlockFrames, &in, &out, false,
                                      ZIRK_DSP_PROCESS_QUERY) == ZIRK_OK)
            mImplementation->mProcess(&mImplementation->mState, kBlockFrames, &in, &out, false,
                                      ZIRK_DSP_PROCESS_PERFORM);
    }

    // Returns the noise that process() passes to the unit: a stereo block, interleaved.
    const float *input() const { return mInput; }

private:
    ZIRK::System *mSystem = nullptr;
    ZIRK::DSP *mUnit = nullptr;
    DSPI *mImplementation = nullptr;
    float mInput[kBlockFrames * 2];
    float mOutput[kBlockFrames * ZIRK_MAX_CHANNEL_WIDTH] = {};
};

// The mean time of a block, and that of the slowest block.
struct BlockTimes
{
    double mean = 0, worst = 0; // microseconds
};

// Measures blocks whose work repeats itself after `period` blocks. Measures this period `rounds` times, and uses the
// smallest time of each block, because other work of the machine can only make a block slower. Calls `between` after
// each block, and does not measure this call.
template <class Process, class Between>
BlockTimes measureBlocks(int period, int rounds, Process process, Between between)
{
    std::vector<double> fastest(period, 1e9);
    for (int round = 0; round < rounds; ++round)
        for (double &time : fastest)
        {
            const auto begin = std::chrono::steady_clock::now();
            process();
            const auto end = std::chrono::steady_clock::now();
            time = std::min(time, std::chrono::duration<double, std::micro>(end - begin).count());
            between();
        }
    BlockTimes times;
    for (double time : fastest)
    {
        times.mean += time / period;
        times.worst = std::max(times.worst, time);
    }
    return times;
}
