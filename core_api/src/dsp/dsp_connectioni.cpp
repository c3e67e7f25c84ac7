#include "dsp/dsp_connectioni.h"

#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "dsp/mix_kernels.h"
#include "runtime/member.h"

#include <algorithm>
#include <cmath>

constexpr float kSmallestRampStep = 0.000001f; // over all gains, for each sample

// Gains from the system's pool that go back unless someone takes them over.
class GainBlock
{
public:
    explicit GainBlock(MemPool &pool) : mPool(pool) {}
    ~GainBlock() { mPool.free(mGains); }
    GainBlock(const GainBlock &) = delete;
    GainBlock &operator=(const GainBlock &) = delete;

    ZIRK_RESULT alloc(int outchannels, int inchannels)
    {
        mGains = static_cast<float *>(mPool.alloc(uint64_t(outchannels) * inchannels * sizeof(float)));
        return mGains ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    float *get() const { return mGains; }
    float *exchange(float *gains) { return std::exchange(mGains, gains); }

private:
    MemPool &mPool;
    float *mGains = nullptr;
};

static int gainCount(const MixMatrix &matrix)
{
    return matrix.mData ? matrix.numout() * matrix.numin() : 0;
}

ZIRK_RESULT DSPConnectionI::validate(const void *handle, DSPConnectionI **connection, SystemLockScope *scope)
{
    return findObjectOf(handle, connection, scope);
}

// The mixer frees a connection when it executes a disconnect: it waits for a host that uses one.
template <class Use> ZIRK_RESULT DSPConnectionI::hold(Use use)
{
    const SystemCrit queue(mSystem, CRIT_DSP_QUEUE);
    ZIRK_REQUIRE(gSystemObjects<DSPConnectionI>.contains(this), ZIRK_ERR_BAD_HANDLE);
    return use();
}

ZIRK_RESULT DSPConnectionI::getInput(DSPI *&input)
{
    return getEnd(&DSPConnectionI::mInputUnit, input);
}

ZIRK_RESULT DSPConnectionI::getOutput(DSPI *&output)
{
    return getEnd(&DSPConnectionI::mOutputUnit, output);
}

// The caller sees what he asked for before, which may be the end of this connection.
ZIRK_RESULT DSPConnectionI::getEnd(DSPI *DSPConnectionI::*end, DSPI *&unit)
{
    unit = nullptr;
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true));
    return hold(
        [&]
        {
            unit = this->*end;
            return unit ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY;
        });
}

ZIRK_RESULT DSPConnectionI::getMix(float &volume)
{
    return hold([&] { return getMember<&DSPConnectionI::mVolumeUser>(*this, volume); });
}

ZIRK_RESULT DSPConnectionI::getMixMatrix(float *matrix, int *outchannels, int *inchannels, int hop)
{
    return hold([&] { return mMixMatrixUser.get(matrix, outchannels, inchannels, hop); });
}

ZIRK_RESULT DSPConnectionI::getType(ZIRK_DSPCONNECTION_TYPE &type)
{
    return hold(
        [&]
        {
            type = this->type();
            return ZIRK_OK;
        });
}

ZIRK_DSPCONNECTION_TYPE DSPConnectionI::type() const
{
    const bool send = mFlags & CONNECTION_SEND;
    if (mFlags & CONNECTION_SIDECHAIN)
        return send ? ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN : ZIRK_DSPCONNECTION_TYPE_SIDECHAIN;
    return send ? ZIRK_DSPCONNECTION_TYPE_SEND : ZIRK_DSPCONNECTION_TYPE_STANDARD;
}

void DSPConnectionI::setType(ZIRK_DSPCONNECTION_TYPE type)
{
    if (type == ZIRK_DSPCONNECTION_TYPE_SIDECHAIN || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN)
        mFlags |= CONNECTION_SIDECHAIN;
    if (type == ZIRK_DSPCONNECTION_TYPE_SEND || type == ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN)
        mFlags |= CONNECTION_SEND;
}

ZIRK_RESULT DSPConnectionI::setUserData(void *userdata)
{
    return hold([&] { return setMember<&DSPConnectionI::mUserData>(*this, userdata); });
}

ZIRK_RESULT DSPConnectionI::getUserData(void *&userdata)
{
    return hold([&] { return getMember<&DSPConnectionI::mUserData>(*this, userdata); });
}

// --- Level.

ZIRK_RESULT DSPConnectionI::setMix(float volume)
{
    return hold([&] { return setMix(volume, {}); });
}

ZIRK_RESULT DSPConnectionI::setMix(float volume, const MixChange &how)
{
    ZIRK_REQUIRE(std::isfinite(volume), ZIRK_ERR_BAD_FLOAT);
    if (volume == mVolumeUser && how.ramp == mRampUser && !how.isFromSilence)
        return ZIRK_OK;
    const bool isOutside = mFlags & CONNECTION_PREALLOCATED;
    const uint32_t ramp = isOutside ? 0 : how.ramp;
    if (how.isQueued && !isOutside)
        ZIRK_TRY(mSystem->post(SetMixCmd{this, volume, ramp, how.isFromSilence}));
    else
        setMixInternal(ramp, how.isFromSilence, volume);
    mVolumeUser = volume;
    mRampUser = ramp;
    return ZIRK_OK;
}

void DSPConnectionI::setMixInternal(uint32_t ramp, bool fromSilence, float volume)
{
    const bool hasBegun = !mInputUnit || (mInputUnit->hasJustRun() && !mInputUnit->mJob.is(DSP_IDLE));
    if (fromSilence && hasBegun) // else it keeps its attack
    {
        mFromSilence = true;
        mFromDefault = false;
        mVolumePrevious = 0.0f;
        std::fill_n(mMixMatrixCurrent.mData, gainCount(mMixMatrixCurrent), 0.0f);
    }
    else if (volume == mVolume)
        return;
    mVolume = volume;
    mPendingRamp = ramp; // also back to the volume before: a new matrix may wait for it
    if (ramp == 0)
        snapToTarget();
}

void DSPConnectionI::snapToTarget()
{
    for (int i = 0; i < gainCount(mMixMatrixCurrent); ++i)
        mMixMatrixCurrent.mData[i] = mMixMatrix.mData[i] * mVolume;
    mFromDefault = false;
    mRampCount = 0;
    mPendingRamp = 0;
    mVolumePrevious = mVolume;
}

void DSPConnectionI::beginBlock(uint32_t tick, const DSPClock &unit, bool isAfterSilence)
{
    const bool wasHeard = ((mMixTick + 1 == tick || goesOn(unit)) && !isAfterSilence) || mFromSilence;
    if (mToDefault && (!wasHeard || !(mPendingRamp || mRampCount)))
        dropMatrix();
    if (!wasHeard)
    {
        // What was paused at level 0 is in the midst of its sound, which nobody has heard last.
        const bool rises = mMixTick != kNever && mVolumePrevious == 0 && !isAfterSilence;
        if (!rises)
            snapToTarget();
        mUnheard = 0;
    }
    mMixTick = tick;
    mFromSilence = false;
}

void DSPConnectionI::setEnvelope(float volume, float target, uint32_t ramp)
{
    mEnvelopeVolume = volume;
    mEnvelopeTarget = target;
    mEnvelopeRampCount = ramp;
}

// --- Matrix. It has a row for each channel that comes out, and at least as many columns, so that a wider input fits
// later.

ZIRK_RESULT DSPConnectionI::setMixMatrix(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp,
                                         bool queued)
{
    const bool preallocated = mFlags & CONNECTION_PREALLOCATED;
    if (preallocated)
    {
        ramp = 0;
        queued = false;
    }
    if (!matrix && !queued)
    {
        removeMatrixInternal(mVolume, ramp);
        if (preallocated)
            mMixMatrixUser.release(mSystem->mDSPLevelsPool);
        return ZIRK_OK;
    }
    if (!matrix)
        return hold(
            [&]
            {
                if (!mMixMatrixUser.mData && mRampUser == 0)
                    return ZIRK_OK;
                mRampUser = 0;
                mUserData = nullptr;
                mMixMatrixUser.release(mSystem->mDSPLevelsPool);
                return mSystem->post(RemoveMatrixCmd{this, mVolumeUser, ramp});
            });
    const auto inRange = [](int channels) { return channels >= 1 && channels <= ZIRK_MAX_CHANNEL_WIDTH; };
    ZIRK_REQUIRE(inRange(outchannels) && inRange(inchannels) && hop >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(hasFiniteGains(matrix, outchannels, inchannels, hop), ZIRK_ERR_BAD_FLOAT);
    if (queued)
        return postMatrix(matrix, outchannels, inchannels, hop, ramp);
    ZIRK_TRY(setMatrixNow(matrix, outchannels, inchannels, hop, ramp));
    if (preallocated)
        ZIRK_TRY(mMixMatrixUser.copy(mSystem->mDSPLevelsPool, mMixMatrix));
    return ZIRK_OK;
}

// Would the matrix, set with so many inputs and outputs, change anything?
static bool isKept(const MixMatrix &kept, const float *matrix, int outchannels, int inchannels, int hop)
{
    if (!kept.mData || kept.numout() != outchannels || kept.numin() != std::max(inchannels, outchannels))
        return false;
    const int stride = hop ? hop : inchannels;
    for (int out = 0; out < kept.numout(); ++out)
        for (int in = 0; in < kept.numin(); ++in)
            if (kept.at(out, in) != (in < inchannels ? matrix[out * stride + in] : 0.0f))
                return false;
    return true;
}

// The memory is there before the lock is taken that the mixer wants too.
ZIRK_RESULT DSPConnectionI::postMatrix(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp)
{
    MixMatrix &user = mMixMatrixUser;
    bool kept = false, fits = false;
    ZIRK_TRY(hold(
        [&]
        {
            kept = isKept(user, matrix, outchannels, inchannels, hop);
            fits = user.mData && inchannels <= user.numin() && outchannels == user.numout();
            return ZIRK_OK;
        }));
    if (kept)
        return ZIRK_OK;

    MemPool &pool = mSystem->mDSPLevelsPool;
    const int columns = std::max(inchannels, outchannels);
    GainBlock gains(pool), current(pool), own(pool);
    ZIRK_TRY(gains.alloc(outchannels, columns));
    MixMatrix copy{int16_t(columns), int16_t(outchannels), gains.get()};
    ZIRK_TRY(copy.set(matrix, outchannels, inchannels, hop));
    if (!fits)
    {
        ZIRK_TRY(current.alloc(outchannels, columns));
        ZIRK_TRY(own.alloc(outchannels, columns));
    }
    return hold(
        [&]
        {
            if (!fits)
                user = {int16_t(columns), int16_t(outchannels), own.exchange(user.mData)};
            ZIRK_TRY(user.set(matrix, outchannels, inchannels, hop));
            ZIRK_TRY(mSystem->post(
                SetMatrixCmd{this, gains.get(), current.get(), int16_t(columns), int16_t(outchannels), ramp}));
            gains.exchange(nullptr);
            current.exchange(nullptr);
            return ZIRK_OK;
        });
}

ZIRK_RESULT DSPConnectionI::setMatrixNow(const float *matrix, int outchannels, int inchannels, int hop, uint32_t ramp)
{
    MemPool &pool = mSystem->mDSPLevelsPool;
    if (!mMixMatrix.mData || inchannels > mMixMatrix.numin() || outchannels != mMixMatrix.numout())
    {
        const int columns = std::max(inchannels, outchannels);
        ZIRK_TRY(mMixMatrix.alloc(pool, outchannels, columns));
        if (const ZIRK_RESULT result = mMixMatrixCurrent.alloc(pool, outchannels, columns); result != ZIRK_OK)
        {
            mMixMatrix.release(pool);
            return result;
        }
        std::fill_n(mMixMatrixCurrent.mData, gainCount(mMixMatrixCurrent), 0.0f); // a ramp starts from silence
    }
    mToDefault = false;
    ZIRK_TRY(mMixMatrix.set(matrix, outchannels, inchannels, hop));
    ZIRK_TRY(calculateRampSteps(ramp));
    return ZIRK_OK;
}

void DSPConnectionI::setMatrixInternal(const SetMatrixCmd &command)
{
    MemPool &pool = mSystem->mDSPLevelsPool;
    mToDefault = false;
    if (!command.mCurrent)
    {
        if (mMixMatrix.set(command.mMatrix, command.mOutChannels, command.mInChannels, 0) == ZIRK_OK)
            calculateRampSteps(command.mRamp);
        pool.free(command.mMatrix);
        return;
    }
    MixMatrix before = std::exchange(mMixMatrixCurrent, {command.mInChannels, command.mOutChannels, command.mCurrent});
    mMixMatrix.release(pool);
    mMixMatrix = {command.mInChannels, command.mOutChannels, command.mMatrix};
    // The gains in force go on; those of a connection without a matrix are known when it mixes.
    mFromDefault = mFromDefault || !before.mData;
    for (int out = 0; out < command.mOutChannels; ++out)
        for (int in = 0; in < command.mInChannels; ++in)
            mMixMatrixCurrent.mData[out * command.mInChannels + in] = before.mData ? before.at(out, in) : 0.0f;
    if (!mFromDefault && before.numout() != command.mOutChannels && !mOutputUnit)
        startSpread(before);
    before.release(pool);
    mPendingRamp = command.mRamp;
    if (!command.mRamp)
        snapToTarget();
}

// A connection that a unit owns gives another number of channels than before. Those were spread onto the speakers
// behind the unit: that is where the new gains start.
void DSPConnectionI::startSpread(const MixMatrix &before)
{
    MixMatrix &current = mMixMatrixCurrent;
    float gains[kKernelSize] = {};
    addOnward(gains, mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW, current.numout(), before.numout(), current.numin(),
              1, [&](int out, int in) { return before.at(out, in); });
    current.set(gains, current.numout(), current.numin(), kKernelStride);
}

void DSPConnectionI::removeMatrixInternal(float volume, uint32_t ramp)
{
    if (ramp && !mMixMatrixCurrent.mData)
    {
        setMixInternal(ramp, false, volume); // which may be on its way
        return;
    }
    mVolume = volume;
    if (ramp)
    {
        mToDefault = true;
        mPendingRamp = ramp;
        return;
    }
    dropMatrix();
    snapToTarget();
}

void DSPConnectionI::dropMatrix()
{
    mToDefault = false;
    mMixMatrix.release(mSystem->mDSPLevelsPool);
    mMixMatrixCurrent.release(mSystem->mDSPLevelsPool);
}

ZIRK_RESULT DSPConnectionI::calculateRampSteps(uint32_t length)
{
    ZIRK_REQUIRE(mMixMatrix.mData && mMixMatrixCurrent.mData, ZIRK_ERR_DSP_UNIT_MISSING);
    if (length)
    {
        float change = 0.0f;
        for (int i = 0; i < gainCount(mMixMatrix); ++i)
            change += std::fabs(mMixMatrix.mData[i] * mVolume - mMixMatrixCurrent.mData[i]);
        change /= float(length);
        if (length == kRampSamples ? change >= kSmallestRampStep : change > 0.0f)
        {
            mRampCount = length;
            return ZIRK_OK;
        }
    }
    snapToTarget();
    return ZIRK_OK;
}

// --- Life.

void DSPConnectionI::reset(bool levelAndMatrices, bool user)
{
    if (levelAndMatrices)
    {
        mVolume = 1.0f;
        dropMatrix();
        if (user)
        {
            mVolumeUser = 1.0f;
            mRampUser = 0;
            mUserData = nullptr;
            mMixMatrixUser.release(mSystem->mDSPLevelsPool);
        }
    }
    mFlags = 0;
    mFromSilence = false;
    forgetSound(); // nothing is there to fade from
    resetEnvelope();
    snapToTarget();
}

ZIRK_RESULT DSPConnectionI::release()
{
    unlink();
    mFlags = 0;
    if (mSystem)
        for (MixMatrix *matrix : {&mMixMatrixUser, &mMixMatrix, &mMixMatrixCurrent})
            matrix->release(mSystem->mDSPLevelsPool);
    return ZIRK_OK;
}

void DSPConnectionI::unlink()
{
    IntrusiveList<DSPConnectionI, InputConnections>::unlink(this);
    IntrusiveList<DSPConnectionI, OutputConnections>::unlink(this);
    mInputUnit = nullptr;
    mOutputUnit = nullptr;
}

// --- Mixing.

ZIRK_RESULT DSPConnectionI::mix(float *outbuffer, const float *inbuffer, bool raw, int outchannels, int inchannels,
                                uint32_t length, bool overwrite)
{
    ZIRK_CHECK(inbuffer != outbuffer);
    if (mUnheard && inbuffer) [[unlikely]]
    {
        const uint32_t unheard = std::min(mUnheard, length);
        if (overwrite)
            std::fill_n(outbuffer, uint64_t(unheard) * outchannels, 0.0f);
        mUnheard -= unheard;
        inbuffer += uint64_t(unheard) * inchannels;
        outbuffer += uint64_t(unheard) * outchannels;
        length -= unheard;
        if (!length)
            return ZIRK_OK;
    }
    const float startVolume = mVolumePrevious;
    mVolumePrevious = mVolume;
    if (!inbuffer || !length)
        return ZIRK_OK;

    if (mMixedInputs != inchannels)
    {
        if ((mPendingRamp || mRampCount) && mMixedInputs && mMixMatrixCurrent.mData)
            startFolded(raw, inchannels, mMixedInputs);
        mMixedInputs = int16_t(inchannels);
    }
    if (mToDefault)
        endAtDefault(raw, outchannels, inchannels);
    if (std::exchange(mFromDefault, false))
        startFromDefault(raw, outchannels, inchannels, startVolume);
    const uint32_t levelRamp = startRamp(startVolume);
    uint32_t ramp = levelRamp ? std::max(levelRamp, mEnvelopeRampCount) : 0;
    if (!ramp && mEnvelopeVolume != mEnvelopeTarget)
        ramp = mEnvelopeRampCount;
    if (ramp)
    {
        ramp = std::min(ramp, length);
        mixAndRamp(outbuffer, inbuffer, raw, outchannels, inchannels, ramp, overwrite, startVolume);
        inbuffer += uint64_t(ramp) * inchannels;
        outbuffer += uint64_t(ramp) * outchannels;
        length -= ramp;
        if (levelRamp && mRampCount) // the next block goes on along the same line
        {
            mPendingRamp = mRampCount;
            mVolumePrevious =
                (float(mRampCount) * startVolume + float(levelRamp - mRampCount) * mVolume) / float(levelRamp);
        }
    }
    if (mEnvelopeVolume == mEnvelopeTarget)
        mEnvelopeRampCount -= std::min(mEnvelopeRampCount, length);

    if (!length)
        return ZIRK_OK;
    if (std::fabs(mVolume) < kSilentGain)
    {
        if (overwrite)
            std::fill_n(outbuffer, uint64_t(length) * outchannels, 0.0f);
        return ZIRK_OK;
    }
    alignas(16) float gains[kKernelSize];
    fillKernelMatrix(gains, raw, outchannels, inchannels);
    gMixKernels[chooseKernel(gains, outchannels, inchannels)](inbuffer, outbuffer, length, gains, inchannels,
                                                              outchannels, overwrite);
    return ZIRK_OK;
}

// The signal comes in another number of channels than before: the gains start as if it were folded into those. What was
// one signal is now the same on the front pair, and is folded by way of that: any other fold would lose a part.
void DSPConnectionI::startFolded(bool raw, int inchannels, int before)
{
    const bool wasOne = before == 1 && !raw;
    const int folded = wasOne ? 2 : before;
    float fold[kKernelSize] = {};
    MixMatrix &current = mMixMatrixCurrent;
    buildDefaultMixMatrix(fold, raw, folded, inchannels, wasOne ? 0.70710677f : 1.0f);
    for (int out = 0; out < current.numout(); ++out)
    {
        float gains[ZIRK_MAX_CHANNEL_WIDTH] = {};
        for (int in = 0; in < current.numin(); ++in)
            for (int channel = 0; channel < folded; ++channel)
                gains[in] += current.at(out, wasOne ? 0 : channel) * fold[channel * kKernelStride + in];
        std::copy_n(gains, current.numin(), current.mData + out * current.numin());
    }
}

// Aims at what the mix will be without a matrix. One that is too small for the signal is of no use any more.
void DSPConnectionI::endAtDefault(bool raw, int outchannels, int inchannels)
{
    if (outchannels > mMixMatrix.numout() || inchannels > mMixMatrix.numin())
        return dropMatrix();
    float gains[kKernelSize] = {};
    buildDefaultMixMatrix(gains, raw, outchannels, inchannels, 1.0f);
    mMixMatrix.set(gains, outchannels, inchannels, kKernelStride);
}

void DSPConnectionI::startFromDefault(bool raw, int outchannels, int inchannels, float startVolume)
{
    float gains[kKernelSize] = {};
    buildDefaultMixMatrix(gains, raw, outchannels, inchannels, startVolume);
    MixMatrix &current = mMixMatrixCurrent;
    for (int out = 0; out < std::min(outchannels, current.numout()); ++out)
        std::copy_n(gains + out * kKernelStride, std::min(inchannels, current.numin()),
                    current.mData + out * current.numin());
}

uint32_t DSPConnectionI::startRamp(float startVolume)
{
    if (startVolume != mVolume || mPendingRamp)
    {
        const uint32_t length = mPendingRamp;
        if (mMixMatrixCurrent.mData)
            calculateRampSteps(length);
        else
            mRampCount = length;
        mPendingRamp = 0;
    }
    else if (!mMixMatrixCurrent.mData)
        mRampCount = 0;
    return mRampCount;
}

void DSPConnectionI::fillKernelMatrix(float *kernelMatrix, bool raw, int outchannels, int inchannels) const
{
    std::fill_n(kernelMatrix, outchannels * kKernelStride, 0.0f);
    const MixMatrix &current = mMixMatrixCurrent;
    if (!current.mData)
    {
        buildDefaultMixMatrix(kernelMatrix, raw, outchannels, inchannels, mVolume * mEnvelopeVolume);
        return;
    }
    for (int out = 0; out < std::min(outchannels, current.numout()); ++out)
        for (int in = 0; in < std::min(inchannels, current.numin()); ++in)
            kernelMatrix[out * kKernelStride + in] = current.at(out, in) * mEnvelopeVolume;
}

static bool isDiagonal(const float *kernelMatrix, int channels)
{
    for (int out = 0; out < channels; ++out)
        for (int in = 0; in < channels; ++in)
            if (in != out && std::fabs(kernelMatrix[out * kKernelStride + in]) > kSilentGain)
                return false;
    return true;
}

int DSPConnectionI::chooseKernel(const float *kernelMatrix, int outchannels, int inchannels) const
{
    if (outchannels == 1)
        return inchannels == 1 ? kMixMonoToMono : kMixAnyToAny;
    if (outchannels == inchannels && (!mMixMatrixCurrent.mData || isDiagonal(kernelMatrix, outchannels)))
        return kMixDiagonal;
    const int rows = mMixMatrixCurrent.numout();
    switch (outchannels * 100 + inchannels)
    {
    case 201:
        return kMixMonoToStereo;
    case 202:
        return kMixStereoToStereo;
    case 601:
        return kMixMonoTo6;
    case 602:
        return kMixStereoTo6;
    case 604:
        return kMixQuadTo6;
    case 606:
        return rows == 1 ? kMix6To6Row0 : rows == 2 ? kMix6To6Rows01 : kMix6To6;
    case 801:
        return kMixMonoTo8;
    case 802:
        return kMixStereoTo8;
    case 808:
        return kMix8To8;
    default:
        return kMixAnyToAny;
    }
}

// Gains that move with each frame: `steps` is what each frame adds to them. Gives the envelope after the last frame,
// which is a double: over a long fade the steps of a float would round all the same way, and each block begin with a
// jump back to the line.
using RampFunction = double (*)(const float *in, float *out, uint32_t frames, int outs, int ins, float *gains,
                                const float *steps, double envelope, double envelopeStep, bool overwrite);

static double rampAny(const float *in, float *out, uint32_t frames, int outs, int ins, float *gains, const float *steps,
                      double envelope, double envelopeStep, bool overwrite)
{
    for (uint32_t frame = 0; frame < frames; ++frame, in += ins, out += outs, envelope += envelopeStep)
        for (int row = 0; row < outs; ++row)
        {
            float sum = 0.0f;
            for (int i = row * kKernelStride, column = 0; column < ins; ++column, ++i)
            {
                sum += gains[i] * in[column];
                gains[i] += steps[i];
            }
            out[row] = sum * float(envelope) + (overwrite ? 0.0f : out[row]);
        }
    return envelope;
}

// The usual sizes, with the gains of each input channel in registers.
template <int Outs, int Ins>
static double rampFixed(const float *in, float *out, uint32_t frames, int, int, float *gains, const float *steps,
                        double envelope, double envelopeStep, bool overwrite)
{
    float gain[Ins][Outs], step[Ins][Outs];
    for (int column = 0; column < Ins; ++column)
        for (int row = 0; row < Outs; ++row)
        {
            gain[column][row] = gains[row * kKernelStride + column];
            step[column][row] = steps[row * kKernelStride + column];
        }
    for (uint32_t frame = 0; frame < frames; ++frame, in += Ins, out += Outs, envelope += envelopeStep)
    {
        float sum[Outs] = {};
        for (int column = 0; column < Ins; ++column)
            for (int row = 0; row < Outs; ++row)
            {
                sum[row] += gain[column][row] * in[column];
                gain[column][row] += step[column][row];
            }
        for (int row = 0; row < Outs; ++row)
            out[row] = sum[row] * float(envelope) + (overwrite ? 0.0f : out[row]);
    }
    for (int column = 0; column < Ins; ++column)
        for (int row = 0; row < Outs; ++row)
            gains[row * kKernelStride + column] = gain[column][row];
    return envelope;
}

static RampFunction chooseRamp(int outchannels, int inchannels)
{
    switch (outchannels * 100 + inchannels)
    {
    case 201:
        return rampFixed<2, 1>;
    case 202:
        return rampFixed<2, 2>;
    case 601:
        return rampFixed<6, 1>;
    case 602:
        return rampFixed<6, 2>;
    case 801:
        return rampFixed<8, 1>;
    case 802:
        return rampFixed<8, 2>;
    default:
        return rampAny;
    }
}

void DSPConnectionI::mixAndRamp(float *outbuffer, const float *inbuffer, bool raw, int outchannels, int inchannels,
                                uint32_t length, bool overwrite, float startVolume)
{
    // Gains of the first frame, and what each frame adds to them.
    float gains[kKernelSize], steps[kKernelSize];
    std::fill_n(gains, outchannels * kKernelStride, 0.0f);
    std::fill_n(steps, outchannels * kKernelStride, 0.0f);
    MixMatrix &current = mMixMatrixCurrent;
    const int rows = std::min(outchannels, current.numout());
    const int columns = std::min(inchannels, current.numin());
    if (current.mData)
    {
        ZIRK_CHECK_TEXT(outchannels <= current.numout(), "outchannels <= mMixMatrixCurrent.numout()");
        ZIRK_CHECK_TEXT(inchannels <= current.numin(), "inchannels <= mMixMatrixCurrent.numin()");
        for (int out = 0; out < rows; ++out)
            for (int in = 0; in < columns; ++in)
            {
                const int i = out * kKernelStride + in;
                gains[i] = current.at(out, in);
                steps[i] = mRampCount ? (mVolume * mMixMatrix.at(out, in) - gains[i]) / float(mRampCount) : 0.0f;
            }
    }
    else if (startVolume == mVolume || !mRampCount)
        buildDefaultMixMatrix(gains, raw, outchannels, inchannels, mVolume);
    else
    {
        buildDefaultMixMatrix(gains, raw, outchannels, inchannels, startVolume);
        buildDefaultMixMatrix(steps, raw, outchannels, inchannels, (mVolume - startVolume) / float(mRampCount));
    }

    const auto ramp = chooseRamp(outchannels, inchannels);
    const bool levelRamp = mRampCount, envelopeRamp = mEnvelopeRampCount;
    double envelope = mEnvelopeVolume;
    const double envelopeStep = envelopeRamp ? (mEnvelopeTarget - envelope) / mEnvelopeRampCount : 0.0;
    while (length) // either ramp may end first, and the other goes on alone
    {
        uint32_t frames = std::min(length, mRampCount ? mRampCount : length);
        frames = std::min(frames, mEnvelopeRampCount ? mEnvelopeRampCount : frames);
        envelope = ramp(inbuffer, outbuffer, frames, outchannels, inchannels, gains, steps, envelope,
                        mEnvelopeRampCount ? envelopeStep : 0.0, overwrite);
        inbuffer += uint64_t(frames) * inchannels;
        outbuffer += uint64_t(frames) * outchannels;
        length -= frames;
        mRampCount -= std::min(mRampCount, frames);
        mEnvelopeRampCount -= std::min(mEnvelopeRampCount, frames);
        if (!mRampCount)
            std::fill_n(steps, outchannels * kKernelStride, 0.0f);
        if (envelopeRamp && !mEnvelopeRampCount)
            envelope = mEnvelopeTarget;
    }
    mEnvelopeVolume = float(envelope);

    for (int out = 0; current.mData && out < rows; ++out)
        std::copy_n(gains + out * kKernelStride, columns, current.mData + out * current.numin());
    if (levelRamp && !mRampCount)
        snapToTarget();
}
