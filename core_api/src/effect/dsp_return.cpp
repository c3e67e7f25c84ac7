#include "effect/dsp_return.h"

#include "effect/dsp_send.h"
#include "effect/units.h"

// Gives the return an ID that no other return of the system has.
ZIRK_RESULT DSPReturn::prepare()
{
    setValue(ZIRK_DSP_RETURN_ID, int32_t(mSystem->mNextReturnId.fetch_add(1) & INT32_MAX));
    return ZIRK_OK;
}

ZIRK_RESULT DSPReturn::onCreated()
{
    ZIRK_TRY(makeBuffer(ZIRK_SPEAKERMODE(value<int>(ZIRK_DSP_RETURN_IN_SPEAKER_MODE)), &mBuffer));
    return mSystem->post(UnitEventCmd{this});
}

ZIRK_RESULT DSPReturn::checkValue(int index, int value) const
{
    if (index == ZIRK_DSP_RETURN_ID)
        return ZIRK_ERR_NOT_SUPPORTED;
    return value == ZIRK_SPEAKERMODE_RAW ? ZIRK_ERR_BAD_ARGUMENT : ZIRK_OK;
}

// When the host sets another speaker mode, allocates a buffer for it. The mixer takes the buffer in onEvent().
ZIRK_RESULT DSPReturn::allocateFor(int index, int newValue)
{
    if (index != ZIRK_DSP_RETURN_IN_SPEAKER_MODE || newValue == value<int>(ZIRK_DSP_RETURN_IN_SPEAKER_MODE))
        return ZIRK_OK;
    Owned<Buffer> newBuffer;
    ZIRK_TRY(makeBuffer(ZIRK_SPEAKERMODE(newValue), &newBuffer));
    mNewBuffer.offer(std::move(newBuffer));
    return mSystem->post(UnitEventCmd{this});
}

// Allocates a carry buffer with the channels of a speaker mode.
ZIRK_RESULT DSPReturn::makeBuffer(ZIRK_SPEAKERMODE mode, Owned<Buffer> *buffer) const
{
    // The default mode can be the raw speaker mode, whose channel count is set in the system.
    int channels = 0;
    ZIRK_TRY(mSystem->getSpeakerModeChannels(mode, &channels));
    Owned<Buffer> newBuffer = make<Buffer>();
    ZIRK_REQUIRE(newBuffer, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newBuffer->allocate(mSystem->mDSPBlockSize, channels));
    newBuffer->mode = mode ? mode : mSystem->mSpeakerMode;
    *buffer = std::move(newBuffer);
    return ZIRK_OK;
}

// Switches to a buffer in another format, between two blocks. The sound that has been sent so far is copied.
ZIRK_RESULT DSPReturn::switchToBuffer(Buffer *newBuffer)
{
    const uint32_t nextTurn = mBuffer->updateTurn(uint32_t(mSystem->mMixerBlockNumber + 1), /*unitRuns*/ false);
    newBuffer->takeOverFrom(*mBuffer);
    ZIRK_RESULT result = ZIRK_OK;
    for (const uint32_t turn : {nextTurn - 1, nextTurn})
        if (const ZIRK_RESULT mixResult = DSPConnectionI(mSystem).mix(
                newBuffer->samplesOfTurn(turn), mBuffer->samplesOfTurn(turn), newBuffer->channels(),
                mBuffer->channels(), mSystem->mDSPBlockSize, /*overwrite*/ true))
            result = mixResult;
    mNewBuffer.giveBack(mBuffer.release());
    mBuffer.reset(newBuffer);
    return result;
}

// DSP_EVENT_COMMAND adds the return to the system's list, and switches to a new buffer if there is one.
// DSP_EVENT_MIXER_RELEASE disconnects all sends and removes the return from the list.
ZIRK_RESULT DSPReturn::onEvent(uint32_t event, void *, void *)
{
    if (event == DSP_EVENT_COMMAND)
    {
        if (Buffer *newBuffer = mNewBuffer.take())
            ZIRK_TRY(switchToBuffer(newBuffer));
        return mSystem->mReturnList.isLinked(this) ? ZIRK_OK : mSystem->mReturnList.pushBack(this);
    }
    while (!mSends.isEmpty())
        mSends.first()->connect(nullptr);
    mSystem->mReturnList.unlink(this);
    return ZIRK_OK;
}

void DSPReturn::onReset()
{
    mBuffer->clear();
    mLastFrames.mNumChannels = 0;
}

// After a pause of the return, fades out the sound from before the pause, and fades in the new one. The fade-in is
// needed because sends keep writing during the pause: the return continues in the middle of their sound.
void DSPReturn::fadeAfterPause(uint32_t turn)
{
    if (std::exchange(mLastFrames.mTick, turn) + 1 >= turn) // the return has also run in the last turn: no pause
        return;
    const int channels = mBuffer->channels();
    const uint32_t fadeFrames = std::min(uint32_t(mSystem->mDSPBlockSize), kRampSamples);
    float *const samples = mBuffer->samplesOfTurn(turn - 1);
    for (uint32_t frame = 0; frame < fadeFrames; ++frame)
        for (int channel = 0; channel < channels; ++channel)
            samples[frame * channels + channel] *= float(frame) / float(fadeFrames);
    if (mLastFrames.mNumChannels == channels)
        mLastFrames.fadeOut(samples, mSystem->mDSPBlockSize);
}

ZIRK_RESULT DSPReturn::process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *, ZIRK_DSP_BUFFER_ARRAY *out, bool,
                               ZIRK_DSP_PROCESS_OPERATION operation)
{
    if (operation == ZIRK_DSP_PROCESS_QUERY)
    {
        // The first read() adds the fade-outs of sends that have stopped. fadeAfterPause() must process these, too.
        mBuffer->read(mSystem->mMixerBlockNumber);
        fadeAfterPause(mBuffer->turn());
        out->buffernumchannels[0] = mBuffer->channels();
        out->speakermode = mBuffer->mode;
        if (mBuffer->read(mSystem->mMixerBlockNumber))
            return ZIRK_OK;
        mLastFrames.mNumChannels = 0;
        return ZIRK_ERR_DSP_SILENCE;
    }
    const float *samples = mBuffer->read(mSystem->mMixerBlockNumber);
    ZIRK_ASSERT(samples && frames <= mSystem->mDSPBlockSize, ZIRK_ERR_INTERNAL_FAULT);
    std::copy_n(samples, frames * mBuffer->channels(), out->buffers[0]);
    mLastFrames.mNumChannels = 0;
    mLastFrames.addSamples(samples, mBuffer->channels(), frames);
    return ZIRK_OK;
}

constinit const BuiltInUnit kReturnUnit = effectUnit<DSPReturn>();
