// How a change reaches the sound:
//     mVolume is the target level, mVolumePrevious the level that is heard now. A change sets the target and the length
//     of the ramp, mPendingRamp. The next call of mix() starts the ramp; mRampCount is the rest of it, in samples.
//     A ramp between two matrices goes from the gains of mMixMatrixBefore to those of mMixMatrix.
//     The envelope is a second gain, with a ramp of its own: only faders use it.
//     The functions for mixing read a kernel matrix: gains that already include the level (mixmatrix.h).
#include "dsp/dsp_connectioni.h"

#include "core/systemobjects.h"
#include "core/threadsafe.h"
#include "dsp/mix_kernels.h"
#include "runtime/lanes.h"
#include "runtime/member.h"

#include <algorithm>
#include <cmath>

// Memory for gains from the system's pool. The destructor frees the memory, unless exchange() has taken it out.
class GainMemory
{
public:
    explicit GainMemory(MemPool &pool) : mPool(pool) {}
    ~GainMemory() { mPool.free(mGains); }
    GainMemory(const GainMemory &) = delete;
    GainMemory &operator=(const GainMemory &) = delete;

    ZIRK_RESULT alloc(int outchannels, int inchannels)
    {
        mGains = static_cast<float *>(mPool.alloc(uint64_t(outchannels) * inchannels * sizeof(float)));
        return mGains ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    float *get() const { return mGains; }
    // Takes out the gains and stores `gains` instead, which the destructor will free.
    float *exchange(float *gains) { return std::exchange(mGains, gains); }

private:
    MemPool &mPool;
    float *mGains = nullptr;
};

ZIRK_RESULT DSPConnectionI::validate(const void *handle, DSPConnectionI **connection, SystemLockScope *scope)
{
    return findObjectOf(handle, connection, scope);
}

// No queued command can free the connection while `use` runs.
template <class Use> ZIRK_RESULT DSPConnectionI::withQueueLocked(Use use)
{
    const SystemCrit queueLock(mSystem, CRIT_DSP_QUEUE);
    ZIRK_REQUIRE(gSystemObjects<DSPConnectionI>.contains(this), ZIRK_ERR_BAD_HANDLE);
    return use();
}

ZIRK_RESULT DSPConnectionI::getInput(DSPI *&input)
{
    return getUnitAt(&DSPConnectionI::mInputUnit, input);
}

ZIRK_RESULT DSPConnectionI::getOutput(DSPI *&output)
{
    return getUnitAt(&DSPConnectionI::mOutputUnit, output);
}

// Executes all queued commands first, so that the caller sees his own earlier changes. One of these commands may free
// this connection.
ZIRK_RESULT DSPConnectionI::getUnitAt(DSPI *DSPConnectionI::*end, DSPI *&unit)
{
    unit = nullptr;
    ZIRK_TRY(mSystem->flushDSPQueueCmd(true));
    return withQueueLocked(
        [&]
        {
            unit = this->*end;
            return unit ? ZIRK_OK : ZIRK_ERR_NOT_YET_READY;
        });
}

ZIRK_RESULT DSPConnectionI::getMix(float &volume)
{
    return withQueueLocked([&] { return getMember<&DSPConnectionI::mVolumeUser>(*this, volume); });
}

ZIRK_RESULT DSPConnectionI::getMixMatrix(float *matrix, int *outchannels, int *inchannels, int rowStride)
{
    return withQueueLocked([&] { return mMixMatrixUser.get(matrix, outchannels, inchannels, rowStride); });
}

ZIRK_RESULT DSPConnectionI::getType(ZIRK_DSPCONNECTION_TYPE &type)
{
    return withQueueLocked(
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
    return withQueueLocked([&] { return setMember<&DSPConnectionI::mUserData>(*this, userdata); });
}

ZIRK_RESULT DSPConnectionI::getUserData(void *&userdata)
{
    return withQueueLocked([&] { return getMember<&DSPConnectionI::mUserData>(*this, userdata); });
}

// --- Level.

ZIRK_RESULT DSPConnectionI::setMix(float volume)
{
    return withQueueLocked([&] { return setMix(volume, {}); });
}

ZIRK_RESULT DSPConnectionI::setMix(float volume, const MixChange &change)
{
    ZIRK_REQUIRE(std::isfinite(volume), ZIRK_ERR_BAD_FLOAT);
    if (volume == mVolumeUser && change.ramp == mRampUser && !change.isFromSilence)
        return ZIRK_OK;
    const bool isOutsideGraph = mFlags & CONNECTION_PREALLOCATED; // changes apply immediately, without a ramp
    const uint32_t ramp = isOutsideGraph ? 0 : change.ramp;
    if (change.isQueued && !isOutsideGraph)
        ZIRK_TRY(mSystem->post(SetMixCmd{this, volume, ramp, change.isFromSilence}));
    else
        setMixInternal(ramp, change.isFromSilence, volume);
    mVolumeUser = volume;
    mRampUser = ramp;
    return ZIRK_OK;
}

void DSPConnectionI::setMixInternal(uint32_t ramp, bool fromSilence, float volume)
{
    const bool hasSoundStarted = !mInputUnit || (mInputUnit->ranInLastBlock() && !mInputUnit->mJob.is(DSP_IDLE));
    // A sound that has not started yet gets no ramp from silence, which would soften its attack.
    if (fromSilence && hasSoundStarted)
    {
        mFromSilence = true;
        mIsBetweenMatrices = false;
        mVolumePrevious = 0.0f;
        mRampCount = 0;
    }
    else if (volume == mVolume)
        return;
    else
        mRampCount = 0; // the next ramp starts at the level that the running ramp has reached
    mVolume = volume;
    mPendingRamp = ramp; // also set if the level has already reached `volume`, because a new matrix may need the ramp
    if (ramp == 0)
        snapToTarget();
}

void DSPConnectionI::snapToTarget()
{
    mIsBetweenMatrices = false;
    mRampCount = 0;
    mPendingRamp = 0;
    mVolumePrevious = mVolume;
}

[[gnu::hot]] void DSPConnectionI::beginBlock(uint32_t tick, const DSPClock &unit, bool isAfterSilence)
{
    // The ramp continues if the sound does, and also if a ramp from silence was requested.
    const bool keepsRamp =
        ((mLastSoundTick + 1 == tick || continuesAfterClockStop(unit)) && !isAfterSilence) || mFromSilence;
    if (!keepsRamp)
    {
        // If a sound was paused while its level was 0, it continues in its middle, and would click without a ramp from
        // silence.
        const bool mustRampUp = mLastSoundTick != kNever && mVolumePrevious == 0 && !mRampCount && !isAfterSilence;
        if (!mustRampUp)
            snapToTarget();
        mMutedFrames = 0; // they belonged to an earlier fade-in
    }
    mLastSoundTick = tick;
    mFromSilence = false;
}

void DSPConnectionI::setEnvelope(float volume, float target, uint32_t ramp)
{
    mEnvelopeVolume = volume;
    mEnvelopeTarget = target;
    mEnvelopeRampCount = ramp;
}

// --- Matrix. A matrix has one row for each output channel, and one column for each input channel. Each matrix is
// allocated with at least as many columns as rows, so that the input may have more channels later.

ZIRK_RESULT DSPConnectionI::setMixMatrix(const float *matrix, int outchannels, int inchannels, int rowStride,
                                         uint32_t ramp, bool queued)
{
    const bool isOutsideGraph = mFlags & CONNECTION_PREALLOCATED; // changes apply immediately, without a ramp
    if (isOutsideGraph)
    {
        ramp = 0;
        queued = false;
    }
    if (!matrix && !queued) // a null matrix restores the default gains
    {
        removeMatrixInternal(mVolume, ramp);
        if (isOutsideGraph)
            mMixMatrixUser.release(mSystem->mDSPLevelsPool);
        return ZIRK_OK;
    }
    if (!matrix)
        return withQueueLocked(
            [&]
            {
                if (!mMixMatrixUser.mData && mRampUser == 0)
                    return ZIRK_OK;
                mRampUser = 0;
                mUserData = nullptr; // the host's user data is removed together with the matrix
                mMixMatrixUser.release(mSystem->mDSPLevelsPool);
                return mSystem->post(RemoveMatrixCmd{this, mVolumeUser, ramp});
            });
    const auto isValidCount = [](int channels) { return channels >= 1 && channels <= ZIRK_MAX_CHANNEL_WIDTH; };
    ZIRK_REQUIRE(isValidCount(outchannels) && isValidCount(inchannels) && rowStride >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(hasFiniteGains(matrix, outchannels, inchannels, rowStride), ZIRK_ERR_BAD_FLOAT);
    if (queued)
        return postMatrix(matrix, outchannels, inchannels, rowStride, ramp);
    ZIRK_TRY(setMatrixNow(matrix, outchannels, inchannels, rowStride, ramp));
    if (isOutsideGraph)
        ZIRK_TRY(mMixMatrixUser.copy(mSystem->mDSPLevelsPool, mMixMatrix));
    return ZIRK_OK;
}

// Does the matrix `current` already have the gains of `matrix`?
static bool isSameMatrix(const MixMatrix &current, const float *matrix, int outchannels, int inchannels, int rowStride)
{
    if (!current.mData || current.numout() != outchannels || current.numin() != std::max(inchannels, outchannels))
        return false;
    const int stride = rowStride ? rowStride : inchannels;
    for (int out = 0; out < current.numout(); ++out)
        for (int in = 0; in < current.numin(); ++in)
            if (current.at(out, in) != (in < inchannels ? matrix[out * stride + in] : 0.0f))
                return false;
    return true;
}

// Posts the new matrix to the mixer, and copies it to mMixMatrixUser for the getter. Allocates the memory for both
// copies before it takes the lock, because the mixer may be waiting for the lock.
ZIRK_RESULT DSPConnectionI::postMatrix(const float *matrix, int outchannels, int inchannels, int rowStride,
                                       uint32_t ramp)
{
    MixMatrix &userMatrix = mMixMatrixUser;
    bool isUnchanged = false, userMatrixFits = false;
    ZIRK_TRY(withQueueLocked(
        [&]
        {
            isUnchanged = isSameMatrix(userMatrix, matrix, outchannels, inchannels, rowStride);
            userMatrixFits = userMatrix.mData && std::max(inchannels, outchannels) == userMatrix.numin() &&
                             outchannels == userMatrix.numout();
            return ZIRK_OK;
        }));
    if (isUnchanged)
        return ZIRK_OK;

    MemPool &pool = mSystem->mDSPLevelsPool;
    const int columns = std::max(inchannels, outchannels);
    GainMemory mixerGains(pool), userGains(pool);
    ZIRK_TRY(mixerGains.alloc(outchannels, columns));
    MixMatrix mixerMatrix{int16_t(columns), int16_t(outchannels), mixerGains.get()};
    ZIRK_TRY(mixerMatrix.set(matrix, outchannels, inchannels, rowStride));
    if (!userMatrixFits)
        ZIRK_TRY(userGains.alloc(outchannels, columns));
    return withQueueLocked(
        [&]
        {
            if (!userMatrixFits)
                userMatrix = {int16_t(columns), int16_t(outchannels), userGains.exchange(userMatrix.mData)};
            ZIRK_TRY(userMatrix.set(matrix, outchannels, inchannels, rowStride));
            ZIRK_TRY(mSystem->post(SetMatrixCmd{this, mixerGains.get(), int16_t(columns), int16_t(outchannels), ramp}));
            mixerGains.exchange(nullptr);
            return ZIRK_OK;
        });
}

// Must be called before new gains are set. If a ramp between matrices is already running, keeps the start of that ramp.
void DSPConnectionI::storeMatrixAsRampStart()
{
    mRampCount = 0;
    if (!std::exchange(mIsBetweenMatrices, true))
        std::swap(mMixMatrixBefore, mMixMatrix);
}

ZIRK_RESULT DSPConnectionI::setMatrixNow(const float *matrix, int outchannels, int inchannels, int rowStride,
                                         uint32_t ramp)
{
    if (isSameMatrix(mMixMatrix, matrix, outchannels, inchannels, rowStride))
    {
        if (!ramp)
            snapToTarget();
        return ZIRK_OK;
    }
    const int columns = std::max(inchannels, outchannels);
    const auto hasNeededSize = [&](const MixMatrix &allocated)
    { return allocated.mData && allocated.numout() == outchannels && allocated.numin() == columns; };
    const bool changesSize = !hasNeededSize(mMixMatrix);
    storeMatrixAsRampStart();
    if (!hasNeededSize(mMixMatrix))
        ZIRK_TRY(mMixMatrix.alloc(mSystem->mDSPLevelsPool, outchannels, columns));
    ZIRK_TRY(mMixMatrix.set(matrix, outchannels, inchannels, rowStride));
    mPendingRamp = ramp;
    if (!ramp)
        snapToTarget();
    else if (changesSize) // the sound fades in from silence; only a queued change ramps from the old matrix
    {
        mIsBetweenMatrices = false;
        mVolumePrevious = 0;
    }
    return ZIRK_OK;
}

// The connection takes over the memory of the command's gains.
void DSPConnectionI::setMatrixInternal(const SetMatrixCmd &command)
{
    storeMatrixAsRampStart();
    mMixMatrix.release(mSystem->mDSPLevelsPool);
    mMixMatrix = {command.mInChannels, command.mOutChannels, command.mMatrix};
    mPendingRamp = command.mRamp;
    if (!command.mRamp)
        snapToTarget();
}

void DSPConnectionI::removeMatrixInternal(float volume, uint32_t ramp)
{
    if (ramp && !mMixMatrix.mData)
    {
        setMixInternal(ramp, false, volume); // there is no matrix to remove: only the level may change
        return;
    }
    storeMatrixAsRampStart();
    mMixMatrix.release(mSystem->mDSPLevelsPool);
    mVolume = volume;
    mPendingRamp = ramp;
    if (!ramp)
        snapToTarget();
}

// --- Reset and release.

void DSPConnectionI::reset(bool levelAndMatrices, bool getterValues)
{
    if (levelAndMatrices)
    {
        mVolume = 1.0f;
        mMixMatrix.release(mSystem->mDSPLevelsPool);
        mMixMatrixBefore.release(mSystem->mDSPLevelsPool);
        if (getterValues)
        {
            mVolumeUser = 1.0f;
            mRampUser = 0;
            mUserData = nullptr;
            mMixMatrixUser.release(mSystem->mDSPLevelsPool);
        }
    }
    mFlags = 0;
    mFromSilence = false;
    clearSoundHistory(); // the next sound needs no ramp from an earlier level
    resetEnvelope();
    snapToTarget();
}

ZIRK_RESULT DSPConnectionI::release()
{
    unlink();
    mFlags = 0;
    if (mSystem)
        for (MixMatrix *matrix : {&mMixMatrixUser, &mMixMatrix, &mMixMatrixBefore})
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

// Is the sum of all changes of the gains so large that the ramp to the new matrix can be heard?
bool DSPConnectionI::isRampAudible() const
{
    constexpr float kLeastChangePerSample = 1e-6f;
    const MixMatrix &before = mMixMatrixBefore, &after = mMixMatrix;
    if (!mIsBetweenMatrices || mRampCount != kRampSamples || !before.mData || !after.mData ||
        before.numout() != after.numout() || before.numin() != after.numin())
        return true;
    float change = 0;
    for (int i = 0; i < after.numout() * after.numin(); ++i)
        change += std::fabs(after.mData[i] * mVolume - before.mData[i] * mVolumePrevious);
    return change >= kLeastChangePerSample * kRampSamples;
}

[[gnu::hot]] ZIRK_RESULT DSPConnectionI::mix(float *outbuffer, const float *inbuffer, bool isRaw, int outchannels,
                                             int inchannels, uint32_t length, bool overwrite)
{
    ZIRK_CHECK(inbuffer != outbuffer);
    if (mMutedFrames && inbuffer) [[unlikely]] // the sound fades in only after this number of silent frames
    {
        const uint32_t mutedFrames = std::min(mMutedFrames, length);
        if (overwrite)
            std::fill_n(outbuffer, uint64_t(mutedFrames) * outchannels, 0.0f);
        mMutedFrames -= mutedFrames;
        inbuffer += uint64_t(mutedFrames) * inchannels;
        outbuffer += uint64_t(mutedFrames) * outchannels;
        length -= mutedFrames;
        if (!length)
            return ZIRK_OK;
    }
    if (!inbuffer || !length)
    {
        snapToTarget();
        return ZIRK_OK;
    }
    mMixedOutputChannels = int16_t(outchannels);
    if (mPendingRamp)
        mRampCount = std::exchange(mPendingRamp, 0);
    if (!mRampCount || !isRampAudible())
        snapToTarget();
    // The frames in which the level, the matrix or the envelope ramps. The rest of the block has constant gains.
    uint32_t rampFrames =
        mRampCount || mEnvelopeVolume != mEnvelopeTarget ? std::max(mRampCount, mEnvelopeRampCount) : 0;
    if (rampFrames)
    {
        rampFrames = std::min(rampFrames, length);
        mixAndRamp(outbuffer, inbuffer, isRaw, outchannels, inchannels, rampFrames, overwrite);
        inbuffer += uint64_t(rampFrames) * inchannels;
        outbuffer += uint64_t(rampFrames) * outchannels;
        length -= rampFrames;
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
    fillGains(gains, mMixMatrix, mVolume * mEnvelopeVolume, isRaw, outchannels, inchannels);
    gMixKernels[chooseKernel(gains, outchannels, inchannels)](inbuffer, outbuffer, length, gains, inchannels,
                                                              outchannels, overwrite);
    return ZIRK_OK;
}

[[gnu::hot]] void DSPConnectionI::fillGains(float *gains, const MixMatrix &matrix, float level, bool isRaw,
                                            int outchannels, int inchannels) const
{
    std::fill_n(gains, outchannels * kKernelStride, 0.0f);
    if (!matrix.mData)
    {
        buildDefaultMixMatrix(gains, isRaw, outchannels, inchannels, level);
        return;
    }
    const int columns = std::min(inchannels, matrix.numin());
    // A connection inside a fader or panner has no output unit. After a queued change of its matrix, the ramp starts
    // with the old matrix, which may have another number of rows than the new one. The default gains then convert the
    // output of the old matrix to `outchannels` channels.
    if (!mOutputUnit && matrix.numout() != outchannels)
        return addThroughDefaultMix(gains, isRaw, outchannels, matrix.numout(), columns, level,
                                    [&](int out, int in) { return matrix.at(out, in); });
    for (int out = 0; out < std::min(outchannels, matrix.numout()); ++out)
        for (int in = 0; in < columns; ++in)
            gains[out * kKernelStride + in] = matrix.at(out, in) * level;
}

// The gains include the level, but not the envelope.
void DSPConnectionI::fillCurrentGains(float *gains, bool isRaw, int outchannels, int inchannels) const
{
    fillGains(gains, mIsBetweenMatrices ? mMixMatrixBefore : mMixMatrix, mVolumePrevious, isRaw, outchannels,
              inchannels);
}

// If the connection is cut, the result is needed to fade out the sound.
[[gnu::hot]] LastFrames DSPConnectionI::applyGains(const LastFrames &sourceFrames, int channels) const
{
    const int naturalChannels = outChannels(sourceFrames.mNumChannels);
    LastFrames result;
    result.mNumChannels = channels ? channels : naturalChannels;
    // No ramp is running, and the result has as many channels as the matrix has rows.
    const bool canUseMatrixDirectly = result.mNumChannels == naturalChannels && !mIsBetweenMatrices && !mRampCount;
    if (canUseMatrixDirectly && !mMixMatrix.mData) // the most frequent case
    {
        result = sourceFrames;
        result.scale(mVolumePrevious * mEnvelopeVolume);
        return result;
    }
    if (canUseMatrixDirectly && result.frames() > 1 && sourceFrames.frames() > 1)
    {
        const int columns = std::min(sourceFrames.mNumChannels, mMixMatrix.numin());
        const float *row = mMixMatrix.mData;
        for (int out = 0; out < naturalChannels; ++out, row += mMixMatrix.numin())
        {
            Float4 sum = {};
            for (int in = 0; in < columns; ++in)
                sum += row[in] * loadLanes<Float4>(&sourceFrames.mSamples[in * LastFrames::kMaxFrames]);
            storeLanes(&result.mSamples[out * LastFrames::kMaxFrames], sum * (mVolumePrevious * mEnvelopeVolume));
        }
        return result;
    }
    float gains[kKernelSize];
    fillCurrentGains(gains, mSystem->mSpeakerMode == ZIRK_SPEAKERMODE_RAW, result.mNumChannels,
                     sourceFrames.mNumChannels);
    result.mix(sourceFrames, gains, result.mNumChannels);
    result.scale(mEnvelopeVolume);
    return result;
}

// Does each input channel only go to the output channel with the same number?
static bool isDiagonal(const float *kernelMatrix, int channels)
{
    for (int out = 0; out < channels; ++out)
        for (int in = 0; in < channels; ++in)
            if (in != out && std::fabs(kernelMatrix[out * kKernelStride + in]) > kSilentGain)
                return false;
    return true;
}

// Returns the index in gMixKernels of the fastest function for these channel counts and gains.
[[gnu::hot]] int DSPConnectionI::chooseKernel(const float *kernelMatrix, int outchannels, int inchannels) const
{
    if (outchannels == 1)
        return inchannels == 1 ? kMixMonoToMono : kMixAnyToAny;
    if (outchannels == inchannels && (!mMixMatrix.mData || isDiagonal(kernelMatrix, outchannels)))
        return kMixDiagonal;
    // If the matrix has only one or two rows, the other output channels get no signal.
    const int rows = mOutputUnit ? mMixMatrix.numout() : outchannels;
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

// Mixes with gains that ramp: after each frame, `steps` is added to `gains`, and `envelopeStep` to `envelope`. Returns
// the envelope after the last frame. The envelope is a double: in a long fade, the rounding errors of a float would add
// up, and be heard as a jump at the start of the next block.
using RampingMix = double (*)(const float *in, float *out, uint32_t frames, int outchannels, int inchannels,
                              float *gains, const float *steps, double envelope, double envelopeStep, bool overwrite);

static double mixRampingAny(const float *in, float *out, uint32_t frames, int outchannels, int inchannels, float *gains,
                            const float *steps, double envelope, double envelopeStep, bool overwrite)
{
    for (uint32_t frame = 0; frame < frames; ++frame, in += inchannels, out += outchannels, envelope += envelopeStep)
        for (int row = 0; row < outchannels; ++row)
        {
            float sum = 0.0f;
            for (int i = row * kKernelStride, column = 0; column < inchannels; ++column, ++i)
            {
                sum += gains[i] * in[column];
                gains[i] += steps[i];
            }
            out[row] = sum * float(envelope) + (overwrite ? 0.0f : out[row]);
        }
    return envelope;
}

// Like mixRampingAny(), for the usual numbers of channels: keeps all gains in registers.
template <int Outs, int Ins>
static double mixRampingFixed(const float *in, float *out, uint32_t frames, int, int, float *gains, const float *steps,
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

static RampingMix chooseRampingMix(int outchannels, int inchannels)
{
    switch (outchannels * 100 + inchannels)
    {
    case 201:
        return mixRampingFixed<2, 1>;
    case 202:
        return mixRampingFixed<2, 2>;
    case 601:
        return mixRampingFixed<6, 1>;
    case 602:
        return mixRampingFixed<6, 2>;
    case 801:
        return mixRampingFixed<8, 1>;
    case 802:
        return mixRampingFixed<8, 2>;
    default:
        return mixRampingAny;
    }
}

// Like mix(), for frames in which the level, the matrix or the envelope ramps.
void DSPConnectionI::mixAndRamp(float *outbuffer, const float *inbuffer, bool isRaw, int outchannels, int inchannels,
                                uint32_t length, bool overwrite)
{
    // The gains of the first frame, and their change from frame to frame.
    float gains[kKernelSize], steps[kKernelSize] = {};
    fillCurrentGains(gains, isRaw, outchannels, inchannels);
    if (mRampCount)
    {
        // `steps` first gets the target gains, which the loop then converts to steps.
        fillGains(steps, mMixMatrix, mVolume, isRaw, outchannels, inchannels);
        for (int i = 0; i < outchannels * kKernelStride; ++i)
            steps[i] = (steps[i] - gains[i]) / float(mRampCount);
    }

    const auto mixRamping = chooseRampingMix(outchannels, inchannels);
    const uint32_t levelRampFramesBefore = mRampCount;
    const bool isEnvelopeRamping = mEnvelopeRampCount;
    double envelope = mEnvelopeVolume;
    const double envelopeStep = isEnvelopeRamping ? (mEnvelopeTarget - envelope) / mEnvelopeRampCount : 0.0;
    while (length) // the ramps of the gains and of the envelope may end at different times
    {
        uint32_t frames = std::min(length, mRampCount ? mRampCount : length);
        frames = std::min(frames, mEnvelopeRampCount ? mEnvelopeRampCount : frames);
        envelope = mixRamping(inbuffer, outbuffer, frames, outchannels, inchannels, gains, steps, envelope,
                              mEnvelopeRampCount ? envelopeStep : 0.0, overwrite);
        inbuffer += uint64_t(frames) * inchannels;
        outbuffer += uint64_t(frames) * outchannels;
        length -= frames;
        mRampCount -= std::min(mRampCount, frames);
        mEnvelopeRampCount -= std::min(mEnvelopeRampCount, frames);
        if (!mRampCount)
            std::fill_n(steps, outchannels * kKernelStride, 0.0f);
        if (isEnvelopeRamping && !mEnvelopeRampCount)
            envelope = mEnvelopeTarget;
    }
    mEnvelopeVolume = float(envelope);

    if (levelRampFramesBefore && !mRampCount)
        snapToTarget();
    else if (mIsBetweenMatrices)
        storeGainsAsRampStart(gains, outchannels, inchannels);
    else if (levelRampFramesBefore)
        mVolumePrevious = mVolume + (mVolumePrevious - mVolume) * float(mRampCount) / float(levelRampFramesBefore);
}

// Stores `gains`, the gains that a ramp between matrices has reached at the end of the block. In the next block, the
// ramp continues from these gains. If new gains have been set meanwhile, a new ramp starts from the stored gains.
void DSPConnectionI::storeGainsAsRampStart(const float *gains, int outchannels, int inchannels)
{
    MixMatrix &rampStart = mMixMatrixBefore;
    const bool hasNeededSize = rampStart.mData && rampStart.numout() == outchannels && rampStart.numin() == inchannels;
    if (!hasNeededSize && rampStart.alloc(mSystem->mDSPLevelsPool, outchannels, inchannels) != ZIRK_OK)
        return snapToTarget();
    rampStart.set(gains, outchannels, inchannels, kKernelStride);
    mVolumePrevious = 1;
}
