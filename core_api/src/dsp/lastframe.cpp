#include "dsp/lastframe.h"

#include "dsp/dsp_connectioni.h"

#include <algorithm>
#include <functional>

template <class Frame> static Frame *makeIn(MemPool &pool)
{
    void *const memory = pool.alloc(sizeof(Frame));
    return memory ? new (memory) Frame : nullptr;
}

LastFrame *LastFrame::make(MemPool &pool)
{
    LastFrame *const made = makeIn<LastFrame>(pool);
    if (made)
        made->mPool = &pool;
    return made;
}

LastFrame &LastFrame::operator=(const LastFrame &other)
{
    mTick = other.mTick;
    mNumChannels = other.mNumChannels;
    std::copy(std::begin(other.mSamples), std::end(other.mSamples), mSamples);
    return *this;
}

void LastFrame::free()
{
    mPool->free(this);
}

void LastFrame::leaveOut(const float *others, int channels, uint32_t length)
{
    const float *frame = others + uint64_t(length - 1) * channels;
    std::transform(frame, frame + channels, mSamples, std::negate());
    mNumChannels = channels;
}

void LastFrame::take(const float *mixed, int channels, uint32_t length)
{
    const float *frame = mixed + uint64_t(length - 1) * channels;
    std::fill(mSamples + mNumChannels, mSamples + channels, 0.0f);
    std::transform(frame, frame + channels, mSamples, mSamples, std::plus());
    mNumChannels = channels;
}

void LastFrame::keep(const DSPBufferHandle &buffer, uint32_t length, uint32_t tick)
{
    mTick = tick;
    mNumChannels = 0;
    if (!buffer.isEmpty())
        take(buffer.get(), buffer.mNumChannels, length);
}

void LastFrame::scale(float gain)
{
    for (float &sample : mSamples)
        sample *= gain;
}

ZIRK_RESULT LastFrame::subtract(SystemCore *system, const LastFrame &other)
{
    LastFrame less = other;
    if (mNumChannels && less.mNumChannels && mNumChannels != less.mNumChannels)
        for (LastFrame *each : {this, &less}) // they compare where both are heard
            ZIRK_TRY(each->convert(system, system->mSpeakerModeChannels, system->mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    std::fill(mSamples + mNumChannels, std::end(mSamples), 0.0f);
    mNumChannels = std::max(mNumChannels, less.mNumChannels);
    std::transform(mSamples, mSamples + less.mNumChannels, less.mSamples, mSamples, std::minus());
    return ZIRK_OK;
}

ZIRK_RESULT LastFrame::convert(SystemCore *system, int channels, bool raw)
{
    float before[ZIRK_MAX_CHANNEL_WIDTH];
    std::copy_n(mSamples, mNumChannels, before);
    const int inputs = std::exchange(mNumChannels, channels);
    return DSPConnectionI(system).mix(mSamples, before, raw, channels, inputs, 1, true);
}

void LastFrame::fadeOut(const float *frame, float *samples, int channels, uint32_t length)
{
    const uint32_t ramp = std::min(length, kRampSamples);
    for (uint32_t left = ramp; left-- > 0;)
        for (int channel = 0; channel < channels; ++channel)
            *samples++ += frame[channel] * float(left) / float(ramp);
}

ZIRK_RESULT LastFrame::fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length) const
{
    LastFrame frame = *this;
    ZIRK_TRY(frame.convert(system, buffer.mNumChannels, buffer.mSpeakerMode == ZIRK_SPEAKERMODE_RAW));
    ZIRK_TRY(buffer.unshare());
    fadeOut(frame.mSamples, buffer.get(), buffer.mNumChannels, length);
    return ZIRK_OK;
}

// --- In one place.

void CutSounds::add(LastFrame *frame)
{
    frame->mNext = std::exchange(mFirst, frame);
}

void CutSounds::clear()
{
    while (LastFrame *frame = mFirst)
    {
        mFirst = frame->mNext;
        frame->free();
    }
}

void CutSounds::moveTo(CutSounds &other, float level)
{
    while (LastFrame *frame = mFirst)
    {
        mFirst = frame->mNext;
        frame->scale(level);
        other.add(frame);
    }
}

int CutSounds::numChannels(uint32_t last) const
{
    int channels = 0;
    for (const LastFrame *frame = mFirst; frame; frame = frame->mNext)
        if (frame->mTick == last)
            channels = std::max(channels, frame->mNumChannels);
    return channels;
}

ZIRK_RESULT CutSounds::fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length, uint32_t last)
{
    ZIRK_RESULT result = ZIRK_OK;
    for (const LastFrame *frame = mFirst; frame && result == ZIRK_OK; frame = frame->mNext)
        if (frame->mNumChannels && frame->mTick == last)
            result = frame->fadeInto(system, buffer, length);
    clear();
    return result;
}

// --- Of a unit.

UnitEnds *UnitEnds::make(MemPool &pool)
{
    UnitEnds *const made = makeIn<UnitEnds>(pool);
    if (made)
        made->mPool = &pool;
    return made;
}

void UnitEnds::begin(const LastFrame &last)
{
    LastFrame::operator=(last);
    mInput = last;
    mHasNewSource = mIsNewHead = false;
}

void UnitEnds::setSource(const LastFrame &last, float level)
{
    mSource = last;
    mSource.scale(level);
    mHasNewSource = true;
}

void UnitEnds::takeLead(UnitEnds &before)
{
    mChain = before.mIsNewHead ? before.mChain : before;
    mIsNewHead = true;
    before.mIsNewHead = false;
}
