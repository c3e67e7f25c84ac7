#include "playback/modulator_sidechain.h"
#include "dsp/decibels.h"
#include "playback/effect_sidechain.h"
#include "playback/playbackcore.h"
#include "playback/playingevent.h"

#include <cmath>
#include <utility>

// --- The base class of both kinds.

const DynamicArray<EffectInstance *> &LevelFollower::allSideChains() const
{
    return mContext.event ? mContext.event->sideChainEffects() : mContext.core.mSideChainEffects;
}

ZIRK_RESULT LevelFollower::onPropertyChangedFloat(uint32_t index, ClockTime, float amount)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::Amount || index == PropertyIndex::MappedAmount, "false",
                     ZIRK_ERR_INTERNAL_FAULT);
    const bool isMapped = index == PropertyIndex::MappedAmount;
    // A mapped amount (ValueMode::Mapped) lowers the property's value.
    mValueAt0 = isMapped ? toSliderScale(0) : 0;
    mValueAt1 = isMapped ? toSliderScale(-amount) : amount;
    return refresh();
}

ZIRK_RESULT LevelFollower::start()
{
    mPosition = mReleaseStartPosition = 0;
    mIsRunning = true;
    mIsInterrupted = false;
    return refresh();
}

bool LevelFollower::isInterrupted() const
{
    if (const PlayingEvent *event = mContext.event)
        return event->isSilencedByLimit() || event->isClockStopped();
    const auto isStoppedSideChain = [&](const EffectInstance *effect)
    { return effect->feedsModulator(mModel.mID) && effect->isClockStopped(); };
    return mContext.property.owner().isClockStopped() &&
           std::any_of(allSideChains().begin(), allSideChains().end(), isStoppedSideChain);
}

ZIRK_RESULT LevelFollower::refresh()
{
    if (!mIsRunning)
        return ZIRK_OK;
    // During an interruption, followers keep their positions. If they fell to 0, music that is ducked would be too loud
    // for a moment when it is heard again. In the first pass after the interruption, the last mixed block is still
    // silent.
    if (deltaTime() > 0)
    {
        const bool wasInterrupted = std::exchange(mIsInterrupted, isInterrupted());
        if (!wasInterrupted && !mIsInterrupted)
        {
            float target = mPosition; // measure() doesn't change `target` if there is no signal to measure
            ZIRK_TRY(measure(target));
            moveTowards(std::clamp(target, 0.0f, 1.0f), deltaTime() * 1000);
        }
    }
    return setValue(mValueAt0 + mPosition * (mValueAt1 - mValueAt0));
}

// Moves mPosition towards the target in a straight line, by as much as the given time allows. The whole movement takes
// the attack or release time, even if the distance is short.
void LevelFollower::moveTowards(float target, float milliseconds)
{
    if (target > mPosition)
    {
        const float progress = mPosition / target + milliseconds / attackTime();
        mPosition = mReleaseStartPosition = target * std::min(progress, 1.0f);
    }
    else if (target < mPosition)
    {
        mReleaseStartPosition = std::max(mReleaseStartPosition, mPosition);
        const float progress =
            (mReleaseStartPosition - mPosition) / (mReleaseStartPosition - target) + milliseconds / releaseTime();
        mPosition = mReleaseStartPosition + (target - mReleaseStartPosition) * std::min(progress, 1.0f);
    }
}

// --- Level.

ZIRK_RESULT SideChainModulatorInstance::measure(float &position)
{
    const SideChainModulatorModel &model = levelModel();
    float peak = 0, power = 0;
    for (EffectInstance *effect : allSideChains())
    {
        if (effect->effectModel().mType != ModelType::SideChainEffect)
            continue;
        const auto *sideChain = static_cast<const SideChainEffectInstance *>(effect);
        if (!sideChain->feedsModulator(mModel.mID) || sideChain->isMutedOrBypassed())
            continue;
        // Usually, the sidechain has already enabled metering. But if its model listed no modulator at that time, and
        // a bank that was loaded later has added this one to the list, metering must be enabled here.
        ZIRK_TRY(effect->setMetering(EffectInstance::Modulators, EffectInstance::Modulators));
        ZIRK_DSP_METERING_INFO levels = {};
        if (sideChain->dsp()->getMeteringInfo(nullptr, &levels) != ZIRK_OK || levels.numsamples == 0)
            continue; // the unit hasn't measured a block yet
        const float gain = decibelsToLinear(sideChain->level());
        for (int i = 0; i < levels.numchannels; ++i)
        {
            peak = std::max(peak, gain * levels.peaklevel[i]);
            power += gain * gain * levels.rmslevel[i] * levels.rmslevel[i];
        }
    }
    const float range = model.mMaximumLevel - model.mMinimumLevel;
    const float level = linearToDecibels(model.mUseRMS ? std::sqrt(power) : peak);
    position = range > 0 ? (level - model.mMinimumLevel) / range : 0;
    return ZIRK_OK;
}

// --- Spectrum.

// Calls visit(value, gain) for each sidechain that lists the modulator and isn't silent. `value` is the value of
// `parameter` in the sidechain's analysis unit (a ZIRK_DSP_FFT), `gain` is the gain of the sidechain.
template <class Visit>
static ZIRK_RESULT forEachSpectralSideChain(const DynamicArray<EffectInstance *> &sideChains,
                                            const ModulatorModel &modulator, int parameter, Visit visit)
{
    for (EffectInstance *effect : sideChains)
    {
        if (effect->effectModel().mType != ModelType::SpectralSideChainEffect)
            continue;
        const auto *sideChain = static_cast<const SpectralSideChainEffectInstance *>(effect);
        if (!sideChain->feedsModulator(modulator.mID) || sideChain->isMutedOrBypassed())
            continue;
        bool isIdle = false;
        float value = 0;
        ZIRK_TRY(sideChain->dsp()->getIdle(&isIdle));
        if (isIdle)
            continue;
        ZIRK_TRY(sideChain->dsp()->getParameterFloat(parameter, &value, nullptr, 0));
        visit(value, decibelsToLinear(sideChain->level()));
    }
    return ZIRK_OK;
}

ZIRK_RESULT SpectralSideChainModulatorInstance::measureLevel(float &decibels)
{
    float power = 0;
    ZIRK_TRY(forEachSpectralSideChain(allSideChains(), mModel, ZIRK_DSP_FFT_RMS,
                                      [&](float level, float gain) { power += gain * gain * level * level; }));
    decibels = linearToDecibels(std::sqrt(power));
    return ZIRK_OK;
}

ZIRK_RESULT SpectralSideChainModulatorInstance::measureCentroid(float &hertz)
{
    float sum = 0;
    int count = 0;
    ZIRK_TRY(forEachSpectralSideChain(allSideChains(), mModel, ZIRK_DSP_FFT_CENTROID,
                                      [&](float centroid, float)
                                      {
                                          sum += centroid;
                                          count += centroid > 0;
                                      }));
    if (count > 0)
        hertz = sum / float(count);
    return ZIRK_OK;
}

ZIRK_RESULT SpectralSideChainModulatorInstance::measure(float &position)
{
    const SpectralSideChainModulatorModel &model = spectrumModel();
    const MappingModel *mapping = mContext.core.mLookup->get(model.mMapping);
    const float rangeStart = mapping ? mapping->inverseTransform(model.mMinimumValue) : 0;
    const float range = mapping ? mapping->inverseTransform(model.mMaximumValue) - rangeStart : 0;
    if (!(range > 0)) // without a valid range, the modulator does nothing
    {
        position = 0;
        return ZIRK_OK;
    }
    // measureCentroid() doesn't change `value` while all sidechains are silent, so the position then stays the same.
    float value = mapping->transform(rangeStart + position * range);
    ZIRK_TRY(model.mAnalysis == SpectralSideChainModulatorModel::Analysis::Level ? measureLevel(value)
                                                                                 : measureCentroid(value));
    value = std::clamp(value, model.mMinimumValue, std::max(model.mMinimumValue, model.mMaximumValue));
    position = (mapping->inverseTransform(value) - rangeStart) / range;
    return ZIRK_OK;
}
