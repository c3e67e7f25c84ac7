// Tests the functions that the engine offers to units, in ZIRK_DSP_STATE_FUNCTIONS.
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "zirk_dsp.h"

#include <gtest/gtest.h>

#include <algorithm>

// Creates a unit of the host and keeps its state, through which the test calls the engine's functions.
class UnitServices : public testing::Test
{
protected:
    UnitServices()
    {
        ZIRK_DSP_DESCRIPTION description = {};
        description.sdkversion = ZIRK_DSP_SDK_VERSION;
        description.numinputbuffers = description.numoutputbuffers = 1;
        description.create = [](ZIRK_DSP_STATE *created)
        {
            state = created;
            return ZIRK_OK;
        };
        EXPECT_EQ(engine->createDSP(&description, &unit), ZIRK_OK);
        functions = state->functions;
    }
    ~UnitServices() { EXPECT_EQ(unit->release(), ZIRK_OK); }

    static inline ZIRK_DSP_STATE *state;
    LogCapture hiddenLog;
    OfflineEngine engine{{.rate = 44100, .speakermode = ZIRK_SPEAKERMODE_5POINT1, .blockLength = 256}};
    ZIRK::DSP *unit = nullptr;
    const ZIRK_DSP_STATE_FUNCTIONS *functions = nullptr;
};

TEST_F(UnitServices, TellTheMixersFormat)
{
    int rate = 0;
    unsigned int blockLength = 0;
    ZIRK_SPEAKERMODE mixerMode = {}, outputMode = {};
    EXPECT_EQ(functions->getsamplerate(state, &rate), ZIRK_OK);
    EXPECT_EQ(functions->getblocksize(state, &blockLength), ZIRK_OK);
    EXPECT_EQ(functions->getspeakermode(state, &mixerMode, &outputMode), ZIRK_OK);
    EXPECT_EQ(rate, 44100);
    EXPECT_EQ(blockLength, 256u);
    EXPECT_EQ(mixerMode, ZIRK_SPEAKERMODE_5POINT1);
    EXPECT_EQ(functions->getsamplerate(nullptr, &rate), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(UnitServices, TransformSignals)
{
    float signal[64], restored[64];
    ZIRK_COMPLEX spectrum[64];
    for (int n = 0; n < 64; ++n)
        signal[n] = std::cos(2 * M_PI * 5 * n / 64);
    EXPECT_EQ(functions->dft->fftreal(state, 64, signal, spectrum, nullptr, 1), ZIRK_OK);
    // A cosine with 5 periods in 64 samples has the value 64 / 2 in the bins 5 and 64 - 5, and 0 in all others.
    for (int k = 0; k < 64; ++k)
        EXPECT_NEAR(spectrum[k].real, k == 5 || k == 59 ? 32 : 0, 1e-4) << k;
    EXPECT_EQ(functions->dft->inversefftreal(state, 64, spectrum, restored, nullptr, 1), ZIRK_OK);
    // The inverse transform does not divide by the length.
    EXPECT_NEAR(restored[3], 64 * signal[3], 1e-4);
    EXPECT_EQ(functions->dft->fftreal(state, 63, signal, spectrum, nullptr, 1), ZIRK_ERR_BAD_ARGUMENT);
    EXPECT_EQ(functions->dft->fftreal(state, 64, nullptr, spectrum, nullptr, 1), ZIRK_ERR_BAD_ARGUMENT);
}

TEST_F(UnitServices, PanOverTheSystemsSpeakers)
{
    float matrix[6][2] = {};
    const auto *pan = functions->pan;
    EXPECT_EQ(pan->sumMonoToSurroundMatrix(state, ZIRK_SPEAKERMODE_DEFAULT, 2, matrix[0], -110, 0, 0.25f, 0.5f),
              ZIRK_OK);
    EXPECT_NEAR(matrix[ZIRK_SPEAKER_SURROUND_LEFT][0], 0.5f, 1e-6);
    EXPECT_NEAR(matrix[ZIRK_SPEAKER_LOW_FREQUENCY][0], 0.125f, 1e-6); // 0.25f * 0.5f
    EXPECT_EQ(pan->sumStereoToSurroundMatrix(state, ZIRK_SPEAKERMODE_DEFAULT, 1, matrix[0], 0, 360, 0, 0, 1),
              ZIRK_ERR_BAD_ARGUMENT)
        << "rows would overlap";
    EXPECT_EQ(pan->sumMonoMatrix(state, ZIRK_SPEAKERMODE(77), matrix[0], 0, 1), ZIRK_ERR_BAD_ARGUMENT);

    // The rolloff scale only applies to the part of the distance beyond the minimum: 1 + 2 * (3 - 1) = 5 is halfway
    // between 1 and 9.
    engine->set3DSettings(1, 1, 2);
    float gain = 0;
    EXPECT_EQ(pan->getRolloffGain(state, ZIRK_DSP_PAN_3D_ROLLOFF_LINEAR, &gain, 3, 1, 9), ZIRK_OK);
    EXPECT_NEAR(gain, 0.5f, 1e-6) << "a rolloff scale of 2 doubles the distance";
}

TEST_F(UnitServices, AllocateZeroedMemoryThatIsAlignedForAnyType)
{
    unsigned char *memory = static_cast<unsigned char *>(functions->alloc(1000, 0, "unit.c"));
    ASSERT_NE(memory, nullptr);
    EXPECT_EQ(std::count(memory, memory + 1000, 0), 1000);
    EXPECT_EQ(uintptr_t(memory) % alignof(std::max_align_t), 0u);
    memory[999] = 7;
    memory = static_cast<unsigned char *>(functions->realloc(memory, 5000, 0, "unit.c"));
    EXPECT_EQ(memory[999], 7);
    EXPECT_EQ(uintptr_t(memory) % alignof(std::max_align_t), 0u);
    functions->free(memory, 0, "unit.c");
}
