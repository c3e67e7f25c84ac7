// Sidechains and the effects that get their signal (the targets) find each other in one list, which each event and the
// mixer have: sideChainEffects(). The object that is created later makes the connection.
#include "playback/effect_sidechain.h"
#include "dsp/decibels.h"
#include "playback/playbackcore.h"
#include "zirk_units.h"

// Returns null if the effect isn't a sidechain, or only measures the spectrum.
static SideChainEffectInstance *asSideChain(EffectInstance *effect)
{
    return effect->effectModel().mType == ModelType::SideChainEffect ? static_cast<SideChainEffectInstance *>(effect)
                                                                     : nullptr;
}

// `effects` is the list sideChainEffects().
ZIRK_RESULT connectToSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects)
{
    for (EffectInstance *effect : effects)
        if (SideChainEffectInstance *sideChain = asSideChain(effect))
            ZIRK_TRY(sideChain->connectTarget(target));
    return effects.pushBack(&target);
}

void disconnectFromSideChains(EffectInstance &target, DynamicArray<EffectInstance *> &effects)
{
    if (!effects.contains(&target))
        return;
    effects.remove(&target);
    for (EffectInstance *effect : effects)
        if (SideChainEffectInstance *sideChain = asSideChain(effect))
            sideChain->disconnectTarget(target);
}

// --- Sidechains for other effects, and for modulators that react to the level.

SideChainEffectInstance::~SideChainEffectInstance()
{
    disconnectTargets();
    disconnectFromSideChains(*this, sideChainEffects());
}

ZIRK_RESULT SideChainEffectInstance::connect()
{
    ZIRK_TRY(resetProperty(PropertyIndex::Volume));
    ZIRK_TRY(updateModulatorMetering());
    ZIRK_TRY(sideChainEffects().pushBack(this));
    return shouldBeConnected() ? connectTargets() : ZIRK_OK;
}

ZIRK_RESULT SideChainEffectInstance::updateModulatorMetering()
{
    const bool hasModulators = !mSideChainModel.mModulators.isEmpty();
    ZIRK_TRY(setMetering(Modulators, hasModulators ? Modulators : 0u)); // other users of the level don't change
    return setAlwaysProcessed(hasModulators); // modulators need the level even if nobody hears the bus
}

ZIRK_RESULT SideChainEffectInstance::applyModelChange(const EffectModel &)
{
    ZIRK_TRY(resetProperty(PropertyIndex::Volume));
    ZIRK_TRY(updateModulatorMetering());
    for (int i = mTargets.count() - 1; i >= 0; --i)
        if (!mSideChainModel.mTargets.contains(mTargets[i].effect->effectModel().mID))
            disconnectTarget(*mTargets[i].effect);
    if (shouldBeConnected())
        return connectTargets();
    disconnectTargets();
    return ZIRK_OK;
}

ZIRK_RESULT SideChainEffectInstance::connectTargets()
{
    mIsConnected = true;
    for (EffectInstance *effect : sideChainEffects())
        ZIRK_TRY(connectTarget(*effect));
    return ZIRK_OK;
}

ZIRK_RESULT SideChainEffectInstance::connectTarget(EffectInstance &target)
{
    const auto isTarget = [&](const Target &each) { return each.effect == &target; };
    if (!mIsConnected || !mSideChainModel.mTargets.contains(target.effectModel().mID) ||
        std::any_of(mTargets.begin(), mTargets.end(), isTarget))
        return ZIRK_OK;
    ZIRK_TRY(mTargets.ensureCapacity(mTargets.count() + 1));
    // The connection gets its gain before it is added. Otherwise, the first block could be too loud.
    ZIRK::DSPConnection *connection;
    ZIRK_TRY(mCore.mSystem->createDSPConnection(ZIRK_DSPCONNECTION_TYPE_SEND_SIDECHAIN, &connection));
    ZIRK_TRY(connection->setMix(decibelsToLinear(mLevel)));
    ZIRK_TRY(target.dsp()->addInputPreallocated(mDSP, &connection));
    return mTargets.pushBack({&target, connection});
}

void SideChainEffectInstance::disconnectTarget(EffectInstance &target)
{
    for (int i = mTargets.count() - 1; i >= 0; --i)
        if (mTargets[i].effect == &target)
        {
            target.dsp()->disconnectFrom(mDSP, mTargets[i].connection);
            mTargets.removeAt(i);
        }
}

void SideChainEffectInstance::disconnectTargets()
{
    mIsConnected = false;
    while (!mTargets.isEmpty())
        disconnectTarget(*mTargets.last().effect);
}

ZIRK_RESULT SideChainEffectInstance::setMuted(bool muted)
{
    mIsMuted = muted;
    if (shouldBeConnected() == mIsConnected)
        return ZIRK_OK;
    if (!mIsConnected)
        return connectTargets();
    disconnectTargets();
    return ZIRK_OK;
}

ZIRK_RESULT SideChainEffectInstance::onOwnPropertyChanged(uint32_t index, float value)
{
    ZIRK_ASSERT_TEXT(index == PropertyIndex::Volume, "false", ZIRK_ERR_INTERNAL_FAULT);
    mLevel = value;
    for (const Target &target : mTargets)
        ZIRK_TRY(target.connection->setMix(decibelsToLinear(value)));
    return ZIRK_OK;
}

// --- Sidechains for modulators that react to the spectrum.

SpectralSideChainEffectInstance::~SpectralSideChainEffectInstance()
{
    disconnectFromSideChains(*this, sideChainEffects());
}

ZIRK_RESULT SpectralSideChainEffectInstance::createDSP()
{
    ZIRK_TRY(createUnit(ZIRK_DSP_TYPE_FFT));
    ZIRK_TRY(mDSP->setParameterInt(ZIRK_DSP_FFT_SIZE, 1024));
    constexpr int kHann = 3;
    ZIRK_TRY(mDSP->setParameterInt(ZIRK_DSP_FFT_TYPE, kHann));
    ZIRK_TRY(setAlwaysProcessed(true));
    return applyChannelSettings();
}

ZIRK_RESULT SpectralSideChainEffectInstance::applyChannelSettings()
{
    ZIRK_TRY(mDSP->setParameterInt(ZIRK_DSP_FFT_DOWNMIX_MODE, int(mSpectralModel.downmix())));
    return mDSP->setParameterInt(ZIRK_DSP_FFT_CHANNEL, int(mSpectralModel.channel()));
}

ZIRK_RESULT SpectralSideChainEffectInstance::connect()
{
    ZIRK_TRY(resetOwnProperties());
    return sideChainEffects().pushBack(this);
}

ZIRK_RESULT SpectralSideChainEffectInstance::applyModelChange(const EffectModel &)
{
    ZIRK_TRY(applyChannelSettings());
    return resetOwnProperties();
}

ZIRK_RESULT SpectralSideChainEffectInstance::resetOwnProperties()
{
    return resetProperties({PropertyIndex::Volume, PropertyIndex::AnalysisMinimum, PropertyIndex::AnalysisMaximum});
}

ZIRK_RESULT SpectralSideChainEffectInstance::onOwnPropertyChanged(uint32_t index, float value)
{
    switch (index)
    {
    case PropertyIndex::Volume:
        mLevel = value;
        return ZIRK_OK;
    case PropertyIndex::AnalysisMinimum:
        return mDSP->setParameterFloat(ZIRK_DSP_FFT_BAND_START_FREQ, value);
    case PropertyIndex::AnalysisMaximum:
        return mDSP->setParameterFloat(ZIRK_DSP_FFT_BAND_STOP_FREQ, value);
    }
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}
