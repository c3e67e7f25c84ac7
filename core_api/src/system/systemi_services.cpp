// The functions that a unit may call through the tables in its ZIRK_DSP_STATE. Units also call them in the mixer
// thread, so none of them takes the API lock.
#include "dsp/dspi.h"
#include "dsp/pan.h"
#include "effect/fft.h"
#include "output/output.h"
#include "runtime/give.h"
#include "runtime/global.h"
#include "runtime/plugin_services.h"
#include "system/pluginfactory.h"

#include <algorithm>
#include <cstddef>

namespace
{
// --- Memory. `source` is a text that names the caller. Like the memory of malloc, the memory is aligned for any type,
// and also for vectors of four floats.
constexpr int kAlignment = alignof(std::max_align_t);

void *allocMemory(unsigned int size, ZIRK_MEMORY_TYPE type, const char *source)
{
    return MemPool::global().callocAligned(size, kAlignment, type | kPluginMemoryType, source, 0);
}
void *reallocMemory(void *memory, unsigned int size, ZIRK_MEMORY_TYPE type, const char *source)
{
    return MemPool::global().reallocAligned(memory, size, kAlignment, type | kPluginMemoryType, source, 0);
}
void freeMemory(void *memory, ZIRK_MEMORY_TYPE, const char *source)
{
    MemPool::global().freeAligned(memory, source, 0);
}

// --- The mixer.
ZIRK_RESULT systemOf(ZIRK_DSP_STATE *dsp_state, SystemCore *&sys)
{
    ZIRK_ASSERT(dsp_state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(dsp_state->systemobject >= 0 && dsp_state->systemobject < ZIRK_SYSTEMI_MAX, ZIRK_ERR_BAD_ARGUMENT);
    SystemCore::getInstance(uint32_t(dsp_state->systemobject), &sys);
    ZIRK_ASSERT(sys, ZIRK_ERR_BAD_ARGUMENT);
    return ZIRK_OK;
}

ZIRK_RESULT getSystemSampleRate(ZIRK_DSP_STATE *dsp_state, int *rate)
{
    SystemCore *sys = nullptr;
    ZIRK_TRY(systemOf(dsp_state, sys));
    ZIRK_ASSERT(rate, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(sys->mInitialized, ZIRK_ERR_NOT_INITIALISED);
    *rate = sys->mDSPSampleRate;
    return ZIRK_OK;
}

ZIRK_RESULT getSystemBlockSize(ZIRK_DSP_STATE *dsp_state, unsigned int *blocksize)
{
    SystemCore *sys = nullptr;
    ZIRK_TRY(systemOf(dsp_state, sys));
    ZIRK_ASSERT(blocksize, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(sys->mInitialized, ZIRK_ERR_NOT_INITIALISED);
    return sys->getDSPBufferSize(blocksize, nullptr);
}

ZIRK_RESULT getSystemSpeakerMode(ZIRK_DSP_STATE *dsp_state, ZIRK_SPEAKERMODE *mixer, ZIRK_SPEAKERMODE *output)
{
    SystemCore *sys = nullptr;
    ZIRK_TRY(systemOf(dsp_state, sys));
    ZIRK_ASSERT(sys->mInitialized, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_ASSERT(sys->mOutput, ZIRK_ERR_INTERNAL_FAULT);
    give(mixer, sys->mSpeakerMode);
    give(output, sys->mOutput->mSpeakerMode);
    return ZIRK_OK;
}

// `offset` and `length` get the part of the current block in which the unit plays, in frames.
ZIRK_RESULT getClock(ZIRK_DSP_STATE *state, uint64_t *clock, unsigned int *offset, unsigned int *length)
{
    ZIRK_REQUIRE(state, ZIRK_ERR_BAD_ARGUMENT);
    const DSPClock &unitClock = DSPI::from(state)->mJob;
    give(clock, unitClock.mClock / DSPClock::kUnity);
    give(offset, unitClock.mBlockOffset);
    give(length, unitClock.mBlockLength);
    return ZIRK_OK;
}

ZIRK_RESULT getListenerAttributes(ZIRK_DSP_STATE *dsp_state, int *numListeners, ZIRK_3D_ATTRIBUTES *attributes)
{
    ZIRK_ASSERT(dsp_state && numListeners && attributes, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(dsp_state->instance, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(*numListeners > 0, ZIRK_ERR_BAD_ARGUMENT);
    const DSPI *unit = DSPI::from(dsp_state);
    SystemCore *sys = unit->mSystem;
    ZIRK_ASSERT(sys, ZIRK_ERR_INTERNAL_FAULT);

    *numListeners = std::min(*numListeners, sys->mNumListeners);
    // Plugins since kFirstLeftHandedVersion expect left-handed coordinates, even if those of the host are right-handed.
    const bool mustMirrorZ = sys->mInitFlags & ZIRK_INIT_3D_RIGHTHANDED && unit->mRegistration.mDescription &&
                             unit->mRegistration.mDescription->sdkversion >= kFirstLeftHandedVersion;
    for (int i = 0; i < *numListeners; ++i)
    {
        ZIRK_3D_ATTRIBUTES &listener = attributes[i];
        ZIRK_TRY(
            sys->get3DListenerAttributes(i, &listener.position, &listener.velocity, &listener.forward, &listener.up));
        if (!mustMirrorZ)
            continue;
        for (ZIRK_VECTOR *vector : {&listener.position, &listener.velocity, &listener.forward, &listener.up})
            vector->z = -vector->z;
    }
    return ZIRK_OK;
}

ZIRK_RESULT getUserData(ZIRK_DSP_STATE *state, void **userdata)
{
    ZIRK_REQUIRE(state && userdata, ZIRK_ERR_BAD_ARGUMENT);
    *userdata = DSPI::from(state)->mUserData;
    return ZIRK_OK;
}

// --- Fourier transforms.
// The transform for one call, with its scratch memory, which is freed at the end of the call.
class Transform
{
public:
    explicit Transform(const ZIRK_DSP_STATE *state) : mSystem(state ? DSPI::from(state)->mSystem : nullptr) {}
    ~Transform()
    {
        if (mScratch)
            mSystem->mDSPCachePool.free(mScratch);
    }
    ZIRK_RESULT init(int size, const float *signal, const ZIRK_COMPLEX *dft)
    {
        ZIRK_REQUIRE(mSystem && signal && dft, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_TRY(mSystem->getFFT(size, &mFFT));
        if (size <= FFT::kMaxSizeOnStack)
            return ZIRK_OK;
        mScratch = static_cast<float *>(mSystem->mDSPCachePool.alloc(FFT::workFloats(size) * sizeof(float)));
        return mScratch ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    const FFT *operator->() const { return mFFT; }
    float *scratch() const { return mScratch; }

private:
    SystemCore *const mSystem;
    FFT *mFFT = nullptr;
    float *mScratch = nullptr;
};

ZIRK_RESULT fftreal(ZIRK_DSP_STATE *state, int size, const float *signal, ZIRK_COMPLEX *dft, const float *window,
                    int signalhop)
{
    Transform fft(state);
    ZIRK_TRY(fft.init(size, signal, dft));
    return fft->realForward(signal, dft, window, signalhop, fft.scratch());
}

ZIRK_RESULT inversefftreal(ZIRK_DSP_STATE *state, int size, const ZIRK_COMPLEX *dft, float *signal, const float *window,
                           int signalhop)
{
    Transform fft(state);
    ZIRK_TRY(fft.init(size, signal, dft));
    return fft->realInverse(dft, signal, window, signalhop, fft.scratch());
}

// --- Panning. The functions whose names begin with "sum" calculate the gains with which the channels of a signal are
// panned and mixed to mono, stereo or surround.
// Checks the arguments of a pan function, and finds the layout of `mode`.
ZIRK_RESULT layoutOf(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE mode, const float *matrix, const Pan *&layout)
{
    ZIRK_ASSERT(state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(state->instance, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(matrix, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_TRY(DSPI::from(state)->mSystem->getChannelLayout(mode, &layout));
    return ZIRK_OK;
}

// Checks that a row of the matrix has memory for at least `columns` gains.
ZIRK_RESULT checkMatrixStride(int matrixHop, int columns)
{
    ZIRK_ASSERT(matrixHop > 0 && matrixHop <= 32, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(matrixHop >= columns, ZIRK_ERR_BAD_ARGUMENT); // otherwise rows would overlap
    return ZIRK_OK;
}

ZIRK_RESULT sumMonoMatrix(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, float *matrix, float lowfrequencygain,
                          float overallgain)
{
    const Pan *layout = nullptr;
    ZIRK_TRY(layoutOf(state, source, matrix, layout));
    layout->sumMono(matrix, lowfrequencygain, overallgain);
    return ZIRK_OK;
}

ZIRK_RESULT sumStereoMatrix(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, int stride, float *matrix, float pan,
                            float lowfrequencygain, float overallgain)
{
    const Pan *layout = nullptr;
    ZIRK_TRY(layoutOf(state, source, matrix, layout));
    ZIRK_TRY(checkMatrixStride(stride, layout->channels()));
    layout->sumStereo(stride, matrix, pan, lowfrequencygain, overallgain);
    return ZIRK_OK;
}

ZIRK_RESULT sumSurroundMatrix(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE source, ZIRK_SPEAKERMODE target, int stride,
                              float *matrix, ZIRK_DSP_PAN_SURROUND_FLAGS flags, float direction, float extent,
                              float rotation, float lowfrequencygain, float overallgain)
{
    const Pan *sourceLayout = nullptr;
    const Pan *targetLayout = nullptr;
    ZIRK_TRY(layoutOf(state, source, matrix, sourceLayout));
    ZIRK_TRY(layoutOf(state, target, matrix, targetLayout));
    ZIRK_TRY(checkMatrixStride(stride, sourceLayout->channels()));
    Pan::sumSurround(*sourceLayout, *targetLayout, stride, matrix, int(flags), direction, extent, rotation,
                     lowfrequencygain, overallgain);
    return ZIRK_OK;
}

ZIRK_RESULT sumMonoToSurroundMatrix(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int stride, float *matrix,
                                    float direction, float extent, float lowfrequencygain, float overallgain)
{
    const Pan *layout = nullptr;
    ZIRK_TRY(layoutOf(state, target, matrix, layout));
    ZIRK_TRY(checkMatrixStride(stride, 1));
    layout->sumMonoToSurround(stride, matrix, direction, extent, lowfrequencygain, overallgain);
    return ZIRK_OK;
}

ZIRK_RESULT sumStereoToSurroundMatrix(ZIRK_DSP_STATE *state, ZIRK_SPEAKERMODE target, int stride, float *matrix,
                                      float direction, float extent, float rotation, float lowfrequencygain,
                                      float overallgain)
{
    const Pan *layout = nullptr;
    ZIRK_TRY(layoutOf(state, target, matrix, layout));
    ZIRK_TRY(checkMatrixStride(stride, 2));
    layout->sumStereoToSurround(stride, matrix, direction, extent, rotation, lowfrequencygain, overallgain);
    return ZIRK_OK;
}

ZIRK_RESULT getRolloffGain(ZIRK_DSP_STATE *state, ZIRK_DSP_PAN_3D_ROLLOFF_TYPE rolloff, float *gain, float distance,
                           float mindistance, float maxdistance)
{
    ZIRK_ASSERT(state, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(state->instance, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(gain, ZIRK_ERR_BAD_ARGUMENT);
    return Pan::calculateRolloff(rolloff, gain, distance, mindistance, maxdistance,
                                 DSPI::from(state)->mSystem->mRolloffScale);
}

constexpr ZIRK_DSP_STATE_DFT_FUNCTIONS kTransformFunctions = {fftreal, inversefftreal};
constexpr ZIRK_DSP_STATE_PAN_FUNCTIONS kPanFunctions = {
    sumMonoMatrix,           sumStereoMatrix,           sumSurroundMatrix,
    sumMonoToSurroundMatrix, sumStereoToSurroundMatrix, getRolloffGain};
} // namespace

constinit const ZIRK_DSP_STATE_FUNCTIONS gDSPStateFunctions = {
    allocMemory,    reallocMemory,        freeMemory, getSystemSampleRate,   getSystemBlockSize, &kTransformFunctions,
    &kPanFunctions, getSystemSpeakerMode, getClock,   getListenerAttributes, pluginLog,          getUserData};
