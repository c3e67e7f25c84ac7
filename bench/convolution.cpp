// Measures the convolution reverb with a stereo response of five seconds. First, compares its processor time on all
// threads with that of zita-convolver. Then shows how evenly the work in the mixer's thread is spread over the blocks.
#include "cpu_time.h"
#include "unit_rig.h"
#include "zirk_units.h"

#include <algorithm>
#include <thread>
#include <zita-convolver.h>

// `kSeconds` is the length of the response, and of the sound that each measurement plays.
constexpr int kSeconds = 5, kResponseFrames = kSeconds * UnitRig::kRate, kBlockFrames = UnitRig::kBlockFrames;

// Returns the processor time that all threads together need for one second of sound. `process` computes one block.
template <class Process> static double cpuSecondsPerSecond(Process process)
{
    const double begin = cpuSeconds(CLOCK_PROCESS_CPUTIME_ID);
    for (int i = 0; i < UnitRig::kRate * kSeconds / kBlockFrames; ++i)
        process();
    return (cpuSeconds(CLOCK_PROCESS_CPUTIME_ID) - begin) / kSeconds;
}

int main()
{
    std::mt19937 random(2);
    std::vector<int16_t> response = {2}; // the number of channels, then the samples
    for (int i = 0; i < kResponseFrames * 2; ++i)
        response.push_back(int16_t(int(random() % 2000) - 1000));

    Convproc convolver;
    convolver.set_options(Convproc::OPT_FFTW_MEASURE | Convproc::OPT_VECTOR_MODE);
    convolver.configure(1, 2, kResponseFrames, kBlockFrames, kBlockFrames, Convproc::MAXPART, 0);
    for (int channel = 0; channel < 2; ++channel)
    {
        std::vector<float> samples;
        for (int i = 0; i < kResponseFrames; ++i)
            samples.push_back(response[1 + i * 2 + channel] / 32768.0f);
        convolver.impdata_create(0, channel, 1, samples.data(), 0, kResponseFrames);
    }
    convolver.start_process(0, SCHED_OTHER);

    UnitRig rig;
    DSPI *const unit = rig.replaceUnit(ZIRK_DSP_TYPE_CONVOLUTIONREVERB);
    check(rig->setParameterData(ZIRK_DSP_CONVOLUTIONREVERB_IMPULSE_RESPONSE, response.data(),
                                (unsigned int)(response.size() * 2)));

    // ZIRK and zita-convolver run alternately. The smallest times count, because other work of the machine can only
    // make them longer.
    double zirkSeconds = 1e9, zitaSeconds = 1e9;
    for (int attempt = 0; attempt < 20; ++attempt)
    {
        zirkSeconds = std::min(zirkSeconds, cpuSecondsPerSecond([&] { rig.process(); }));
        zitaSeconds = std::min(zitaSeconds, cpuSecondsPerSecond(
                                                [&]
                                                {
                                                    std::copy_n(rig.input(), kBlockFrames, convolver.inpdata(0));
                                                    convolver.process(true);
                                                }));
    }
    convolver.stop_process();
    std::printf(
        "convolution with a response of %d s: %.2f of the time of zita-convolver (%.2f%% of one core, %.2f%%)\n",
        kSeconds, zirkSeconds / zitaSeconds, 100 * zirkSeconds, 100 * zitaSeconds);

    unit->mSystem->mMixesInUpdate = false; // the mixer doesn't wait for the helper threads, as in a game
    const BlockTimes times = measureBlocks(
        16, 100, [&] { rig.process(); }, [] { std::this_thread::sleep_for(std::chrono::microseconds(500)); });
    std::printf(
        "the mixer's part of it: %.1f us for a block of %d frames, %.1f us for the worst one, %.2f times that\n",
        times.mean, kBlockFrames, times.worst, times.worst / times.mean);
}
