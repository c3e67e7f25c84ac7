// Settings of the host have names with "mAPI". They are stored in the bus's model, so they also apply to a bus that is
// created later.
#include "playback/bus.h"
#include "channel/channelgroupi.h"
#include "core/threadsafe.h"
#include "dsp/dspi.h"
#include "model/registry.h"
#include "playback/effect_send.h"
#include "playback/instancefactory.h"
#include "playback/vca.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "zirk_units.h"

#include <cmath>

// Places in the DSP chain of a group. The signal enters at the tail, and leaves at the head.
constexpr int kHead = ZIRK_CHANNELCONTROL_DSP_HEAD;
constexpr int kFader = ZIRK_CHANNELCONTROL_DSP_FADER;
constexpr int kTail = ZIRK_CHANNELCONTROL_DSP_TAIL;

BusInstance::BusInstance(PlaybackCore &core, BusModel &model, PlayingEvent *event)
    : mCore(core), mModel(model), mEvent(model.isGlobal() ? nullptr : event)
{
}

// --- Creation and end.

ZIRK_RESULT BusInstance::init()
{
    ZIRK_TRY(createGroup());
    ZIRK_TRY(mGroup->setVolumeRamp(false));      // the first volume needs no ramp
    for (const Ref<VCAModel> &id : mModel.mVCAs) // before the volume is calculated, because it depends on the VCAs
        ZIRK_TRY(connectVCA(id));
    ZIRK_TRY(instanceFactory().createPropertyInstances(*this));
    ZIRK_TRY(acquireOutput());
    ZIRK_TRY(createEffects());
    ZIRK_TRY(applyChannelFormats());
    ZIRK_TRY(updateMetering());
    // Calculates the first values of both properties. onPropertyChangedFloat() then applies them.
    ZIRK_TRY(resetProperty(PropertyIndex::Pitch));
    ZIRK_TRY(resetProperty(PropertyIndex::Volume));
    ZIRK_TRY(applyMute());
    if (mModel.mAPIPaused)
        ZIRK_TRY(pauseNow(true));
    return mGroup->setVolumeRamp(true);
}

ZIRK_RESULT BusInstance::connectVCA(const Ref<VCAModel> &id)
{
    VCAInstance *vca; // null if no loaded bank contains the VCA
    ZIRK_TRY(mCore.acquireVCAInstance(id, &vca));
    const ZIRK_RESULT result = vca ? vca->addControlledBus(*this) : ZIRK_OK;
    if (result != ZIRK_OK)
        mCore.relinquishVCAInstance(vca);
    return result;
}

ZIRK_RESULT BusInstance::createGroup()
{
    static constexpr const char *kGroupNames[] = {"Input Bus", "Group Bus", "ReturnBus", "Master Bus", "Output Port"};
    ZIRK_TRY(mCore.mSystem->createChannelGroup(kGroupNames[int(mModel.getBusType())], &mGroup));
    if (mModel.getBusType() != BusType::Return)
        return ZIRK_OK;
    ZIRK_TRY(mCore.mSystem->createDSPByType(ZIRK_DSP_TYPE_RETURN, &mReturnDSP));
    ZIRK_TRY(mReturnDSP->setActive(true));
    return mGroup->addDSP(kTail, mReturnDSP);
}

BusInstance::~BusInstance()
{
    if (BusShadow *busShadow = shadow())
    {
        busShadow->mGroup = nullptr;
        busShadow->mFinalVolume = 1.0f;
    }
    disconnectSends();
    while (!mInputs.isEmpty())
        mInputs.last()->disconnectOutput();
    for (auto *effects : {&mPreFaderEffects, &mPostFaderEffects})
    {
        for (const Owned<EffectInstance> &effect : *effects)
            mGroup->removeDSP(effect->dsp());
        effects->clear();
    }
    // The group stays connected until it is released, so that the mixer can fade out what still sounds.
    BusInstance *const output = std::exchange(mOutput, nullptr);
    if (output)
        output->mInputs.remove(this);
    while (!mVCAs.isEmpty())
    {
        VCAInstance *vca = mVCAs.last();
        vca->removeControlledBus(*this);
        mCore.relinquishVCAInstance(vca);
    }
    releaseProperties();
    if (mReturnDSP)
    {
        mGroup->removeDSP(mReturnDSP);
        mReturnDSP->release();
    }
    if (mGroup)
        mGroup->release();
    if (output)
        mCore.relinquishBusInstance(output);
}

void BusInstance::disconnectSends()
{
    while (SendEffectInstance *send = mConnectedSends.first())
    {
        IntrusiveList<SendEffectInstance, InReturnBus>::unlink(send);
        send->clearReturnBus(); // the send itself still exists, but plays into no bus
    }
}

InstanceFactory &BusInstance::instanceFactory()
{
    return mEvent ? mEvent->instanceFactory() : *mCore.mInstanceFactory;
}

ModulatorManager &BusInstance::modulatorManager()
{
    return mEvent ? mEvent->modulatorManager() : *mCore.mModulators;
}

// --- The DSP chain. In the order of the signal: the return unit of a return bus, the pre-fader effects, the fader, the
// post-fader effects. The engine counts the positions in a chain from its end, so the last unit has the index 0.

ZIRK_RESULT BusInstance::createEffects()
{
    if (mModel.mPreFaderEffects.isEmpty() && mModel.mPostFaderEffects.isEmpty())
        return ZIRK_OK;
    ZIRK::DSP *fader;
    int faderIndex;
    ZIRK_TRY(mGroup->getDSP(kFader, &fader));
    ZIRK_TRY(mGroup->getDSPIndex(fader, &faderIndex));
    ZIRK_TRY(createEffectsAt(mModel.mPreFaderEffects, mModel.mPreFaderSpeakerModes, mPreFaderEffects, faderIndex + 1));
    return createEffectsAt(mModel.mPostFaderEffects, mModel.mPostFaderSpeakerModes, mPostFaderEffects, faderIndex);
}

// Inserts effects at `chainIndex`. Each new effect moves the earlier ones to a higher index. Because the last unit of a
// chain has the index 0, the signal runs through the effects in the order of `models`.
ZIRK_RESULT BusInstance::createEffectsAt(const DynamicArray<Ref<EffectModel>> &models,
                                         const DynamicArray<uint32_t> &speakerModes,
                                         DynamicArray<Owned<EffectInstance>> &effects, int chainIndex)
{
    ZIRK_TRY(effects.reserve(models.count()));
    for (int i = 0; i < models.count(); ++i)
    {
        const uint32_t speakerMode = i < speakerModes.count() ? speakerModes[i] : 0;
        Owned<EffectInstance> effect;
        ZIRK_TRY(EffectInstance::create(mCore, models[i], {mEvent, *this, speakerMode}, &effect));
        ZIRK_TRY(mGroup->addDSP(chainIndex, effect->dsp()));
        ZIRK_TRY(effects.pushBack());
        effects.last() = std::move(effect);
    }
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::applyChannelFormats()
{
    ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE(uint32_t(mModel.mSpeakerMode));
    if (mode == ZIRK_SPEAKERMODE_DEFAULT)
        ZIRK_TRY(mCore.mSystem->getSoftwareFormat(nullptr, &mode, nullptr));
    ZIRK::DSP *fader;
    ZIRK_TRY(mGroup->getDSP(kFader, &fader));
    if (mReturnDSP)
    {
        if (mode != ZIRK_SPEAKERMODE_RAW) // with RAW, the return unit gets the mixer's speaker mode
            ZIRK_TRY(mReturnDSP->setParameterInt(ZIRK_DSP_RETURN_IN_SPEAKER_MODE, int(mode)));
        ZIRK_TRY(mReturnDSP->setChannelFormat(0, 0, mode));
    }
    // If there is a unit before the fader, the fader keeps the speaker mode of its input.
    const bool usesInputFormat = mReturnDSP || !mPreFaderEffects.isEmpty();
    return fader->setChannelFormat(0, 0, usesInputFormat ? ZIRK_SPEAKERMODE_DEFAULT : mode);
}

void BusInstance::removeEffect(const EffectModel &model)
{
    for (auto *effects : {&mPreFaderEffects, &mPostFaderEffects})
        for (int i = effects->count() - 1; i >= 0; --i)
        {
            if (&(*effects)[i]->effectModel() != &model)
                continue;
            const Owned<EffectInstance> effect = std::move((*effects)[i]);
            effects->removeAt(i);
            effect->reportPluginToHost(false); // false: the effect's unit will be destroyed
            mGroup->removeDSP(effect->dsp());
            ZIRK_CHECK(applyChannelFormats() == ZIRK_OK);
            ZIRK_CHECK(updateMetering() == ZIRK_OK);
        }
}

BusInstance *BusInstance::findTrack(const ZIRK_GUID &id)
{
    if (mModel.mID == id)
        return this;
    for (BusInstance *input : mInputs)
        if (BusInstance *found = input->findTrack(id))
            return found;
    return nullptr;
}

// --- The bus's output.

ZIRK_RESULT BusInstance::acquireOutput()
{
    if (mModel.getBusType() == BusType::Port)
        return attachToOutputPort();
    if (!mModel.mOutput.bus)
        return ZIRK_OK;
    BusInstance *output;
    ZIRK_TRY(mCore.acquireBusInstance(mModel.mOutput.bus, mEvent, &output));
    const ZIRK_RESULT result = connectOutput(*output);
    if (result != ZIRK_OK && mOutput != output)
        mCore.relinquishBusInstance(output);
    return result;
}

ZIRK_RESULT BusInstance::connectOutput(BusInstance &output, bool isPlaying)
{
    ZIRK_ASSERT(!mOutput, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(output.mInputs.pushBack(this));
    mOutput = &output;
    ZIRK_TRY(output.mGroup->addGroup(mGroup, !isPlaying)); // a new bus takes over the clock of its output
    setInheritedPaused(output.isPaused());
    return cacheClocks();
}

// Called when the output is destroyed before this bus.
void BusInstance::disconnectOutput()
{
    if (BusInstance *output = std::exchange(mOutput, nullptr))
    {
        output->mInputs.remove(this);
        // Without an output, the bus plays into the engine's master group.
        ZIRK::ChannelGroup *master;
        if (mGroup && mCore.mSystem->getMasterChannelGroup(&master) == ZIRK_OK)
            master->addGroup(mGroup);
        setInheritedPaused(false);
        applyMute();
    }
    if (std::exchange(mIsAttachedToPort, false))
        mCore.mSystem->detachChannelGroupFromPort(mGroup);
}

ZIRK_RESULT BusInstance::attachToOutputPort()
{
    ZIRK_ASSERT_TEXT(mModel.getBusType() == BusType::Port, "mBusModel->getBusType() == BusType::Port",
                     ZIRK_ERR_INTERNAL_FAULT);
    if (std::exchange(mIsAttachedToPort, false))
        ZIRK_TRY(mCore.mSystem->detachChannelGroupFromPort(mGroup));
    mIsAttachedToPort =
        mCore.mSystem->attachChannelGroupToPort(ZIRK_PORT_TYPE(mModel.mPortType), mModel.mPortIndex, mGroup) == ZIRK_OK;
    if (!mIsAttachedToPort)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "BusInstance", "attachToOutputPort",
                 "Could not connect output port %s, routing directly to output.\n", IDText(mModel.mID).text);
    }
    return ZIRK_OK;
}

// --- Volume and pitch.

void BusInstance::updateShadow()
{
    if (BusShadow *busShadow = shadow())
    {
        busShadow->mFinalVolume = mFinalVolume;
        busShadow->mGroup = mGroup;
    }
}

float BusInstance::volumeWith(float automationVolume) const
{
    float volume = 1;
    for (const float factor : {mVolume, mModel.mAPIVolume, automationVolume})
        volume = multiplyLevels(volume, factor);
    for (const VCAInstance *vca : mVCAs)
        volume = multiplyLevels(volume, vca->getVolume());
    return volume;
}

float BusInstance::finalVolumeWithoutSideChains() const
{
    const PlaybackProperty *volume = findProperty(PropertyIndex::Volume);
    const float level = volume ? decibelsToLevel(volume->valueWithoutSideChains()) : mAutomationVolume;
    return multiplyLevels(volumeWith(level), mInstrumentVolume);
}

ZIRK_RESULT BusInstance::applyVolume()
{
    const float volume = volumeWith(mAutomationVolume);
    // The group's volume doesn't contain mInstrumentVolume, because the instrument of the outer event applies that
    // volume itself, with fade points on the group.
    mFinalVolume = multiplyLevels(volume, mInstrumentVolume);
    updateShadow();
    ZIRK_TRY(mGroup->setVolume(volume));
    if (mEvent)
        mEvent->markAudibilityDirty();
    for (SendEffectInstance *send : mConnectedSends)
        send->onReturnVolumeChanged();
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::setVolume(float level)
{
    ZIRK_ASSERT_TEXT(level >= 0, "level >= 0.0f", ZIRK_ERR_BAD_ARGUMENT);
    mVolume = level;
    return applyVolume();
}

ZIRK_RESULT BusInstance::setInstrumentVolume(float level)
{
    ZIRK_ASSERT_TEXT(level >= 0, "level >= 0.0f", ZIRK_ERR_BAD_ARGUMENT);
    mInstrumentVolume = level;
    return applyVolume();
}

ZIRK_RESULT BusInstance::applyPitch()
{
    mFinalPitch = mPitch * mAutomationPitch * mInstrumentPitch;
    return mGroup->setPitch(mFinalPitch);
}

ZIRK_RESULT BusInstance::setPitch(float pitch)
{
    ZIRK_ASSERT_TEXT(pitch >= 0, "pitch >= 0.0f", ZIRK_ERR_BAD_ARGUMENT);
    mPitch = pitch;
    return applyPitch();
}

ZIRK_RESULT BusInstance::setInstrumentPitch(float pitch)
{
    ZIRK_ASSERT_TEXT(pitch >= 0, "pitch >= 0.0f", ZIRK_ERR_BAD_ARGUMENT);
    mInstrumentPitch = pitch;
    return applyPitch();
}

ZIRK_RESULT BusInstance::onPropertyChangedFloat(uint32_t index, ClockTime, float value)
{
    switch (index)
    {
    case PropertyIndex::Volume:
        mAutomationVolume = decibelsToLevel(value);
        return applyVolume();
    case PropertyIndex::Pitch:
        mAutomationPitch = semitonesToPitch(value);
        return applyPitch();
    }
    ZIRK_ASSERT_TEXT(false, "false", ZIRK_ERR_INTERNAL_FAULT);
}

// --- Mute.

bool BusInstance::isMuted() const
{
    return mIsMutedAsVirtual || mModel.mAPIMute || (mOutput && mOutput->isMuted());
}

ZIRK_RESULT BusInstance::applyMute()
{
    return applyMuteState(mOutput && mOutput->isMuted());
}

ZIRK_RESULT BusInstance::setVirtualMute(bool muted)
{
    mIsMutedAsVirtual = muted;
    return applyMute();
}

ZIRK_RESULT BusInstance::applyMuteState(bool inheritsMute)
{
    if (shadow())
        shadow()->setInheritedMute(inheritsMute);
    const bool isMuted = inheritsMute || mIsMutedAsVirtual || mModel.mAPIMute;
    // Authoring tools can mute a bus, too (isModelMarked). Then the bus's own group is muted, but the buses that play
    // into it don't count as muted.
    const bool isGroupMuted = isMuted || mCore.isModelMarked(mModel.mID);
    FirstFailure result;
    result.note(mGroup->setMute(isGroupMuted));
    // If the event plays into a muted bus, that bus already silences the event's group. Only the event's sends and side
    // chains must be muted here, because their signal doesn't pass through that bus.
    const bool isSilent = isGroupMuted || (mEvent && mEvent->isOutputMuted());
    eachEffect([&](EffectInstance &effect) { result.note(effect.setMuted(isSilent)); });
    for (BusInstance *input : mInputs)
        result.note(input->applyMuteState(isMuted));
    for (PlayingEvent *event : mPlayingEvents)
        result.note(event->updateMuteOfSends());
    return result;
}

// --- Pause.

bool BusInstance::isPaused() const
{
    return mModel.mAPIPaused || (mOutput && mOutput->isPaused());
}

// Updates only what the host reads. It needn't pause anything, because the mixer already pauses everything that plays
// into a paused group.
void BusInstance::setInheritedPaused(bool paused)
{
    if (shadow())
        shadow()->setInheritedPaused(paused);
    for (BusInstance *input : mInputs)
        input->setInheritedPaused(paused || mModel.mAPIPaused);
}

void BusInstance::applyPaused()
{
    pauseAtEndOfPass(mModel.mAPIPaused);
    setInheritedPaused(mOutput && mOutput->isPaused());
}

bool BusInstance::isClockStopped() const
{
    const BusInstance *bus = this;
    while (bus && !bus->mIsPausedItself && bus->mFinalPitch > 0)
        bus = bus->mOutput;
    return bus;
}

void BusInstance::pauseAtEndOfPass(bool paused)
{
    if (std::exchange(mIsPausedItself, paused) != paused && !mCore.mPendingPauses.isLinked(this))
        mCore.mPendingPauses.pushBack(this);
}

ZIRK_RESULT BusInstance::pauseNow(bool paused)
{
    mIsPausedItself = paused;
    mCore.mPendingPauses.unlink(this);
    return callLocked(&ChannelGroupI::setClockStopped, mGroup, paused);
}

float BusInstance::speed() const
{
    SystemLockScope scope;
    ChannelGroupI *group;
    if (ChannelGroupI::validate(mGroup, &group, &scope) != ZIRK_OK)
        return 1;
    float product = 1;
    for (; group; group = group->mChannelGroupParent)
        product *= group->mPitch;
    return product;
}

bool BusInstance::isPausedByMixer() const
{
    SystemLockScope scope;
    ChannelGroupI *group;
    if (ChannelGroupI::validate(mGroup, &group, &scope) != ZIRK_OK)
        return false;
    while (group && !(group->mFlags & kGroupClockStopped))
        group = group->mChannelGroupParent;
    return group;
}

// Without enableSubsampleStart(), the group could only start on a whole sample.
ZIRK_RESULT addGroupWithSubsampleStart(ZIRK::ChannelGroup &parent, ZIRK::ChannelGroup &group)
{
    ZIRK_TRY(parent.addGroup(&group, false));
    return callLocked(&ChannelGroupI::enableSubsampleStart, &group);
}

// --- Clocks.

ZIRK_RESULT BusInstance::cacheClocks()
{
    ZIRK_TRY(mGroup->getDSPClock(&mClock, &mOutputClock));
    for (BusInstance *input : mInputs)
        ZIRK_TRY(input->cacheClocks());
    return ZIRK_OK;
}

GroupClock BusInstance::clockInEvent() const
{
    if (!mOutput) // the master track
        return {};
    return GroupClock{double(mClock), double(mOutputClock), mFinalPitch}.within(mOutput->clockInEvent());
}

// --- Effect tails and levels.

// Clears a unit's tail immediately. DSP::reset, which hosts call, crossfades instead.
static ZIRK_RESULT resetUnit(ZIRK::DSP *dsp)
{
    return callLocked(&DSPI::reset, dsp);
}

ZIRK_RESULT BusInstance::resetDSPs()
{
    ZIRK::DSP *fader;
    ZIRK_TRY(mGroup->getDSP(kFader, &fader));
    ZIRK_TRY(resetUnit(fader));
    if (mReturnDSP)
        resetUnit(mReturnDSP);
    // Applies the volume without a ramp, so that the next sound begins at this volume.
    bool usesRamp;
    ZIRK_TRY(mGroup->getVolumeRamp(&usesRamp));
    ZIRK_TRY(mGroup->setVolumeRamp(false));
    ZIRK_TRY(applyVolume());
    ZIRK_TRY(mGroup->setVolumeRamp(usesRamp));
    eachEffect([](EffectInstance &effect) { resetUnit(effect.dsp()); });
    for (BusInstance *input : mInputs)
        ZIRK_TRY(input->resetDSPs());
    return ZIRK_OK;
}

ZIRK_RESULT BusInstance::resetPausedDSPs()
{
    if (isClockStopped())
        return resetDSPs();
    FirstFailure result;
    for (BusInstance *input : mInputs)
        result.note(input->resetPausedDSPs());
    return result;
}

ZIRK_RESULT BusInstance::isIdle(bool *idle) const
{
    ZIRK::DSP *head;
    ZIRK_TRY(mGroup->getDSP(kHead, &head));
    return head->getIdle(idle);
}

ZIRK_RESULT BusInstance::setMeteringEnabled(bool enabled)
{
    return std::exchange(mIsMetered, enabled) == enabled ? ZIRK_OK : updateMetering();
}

// The input level of a bus is measured at the first unit of its chain, the output level at the last unit. If a tool
// shows the levels of all units (mMeterAll), each unit measures its output.
ZIRK_RESULT BusInstance::updateMetering()
{
    ZIRK::DSP *fader;
    ZIRK_TRY(mGroup->getDSP(kFader, &fader));
    const bool isAllMetered = mCore.mMeterAll;
    const bool isFaderFirst = mPreFaderEffects.isEmpty(), isFaderLast = mPostFaderEffects.isEmpty();
    const auto activeBusUsers = [](bool needsInput, bool needsOutput)
    { return (needsInput ? EffectInstance::BusInput : 0u) | (needsOutput ? EffectInstance::BusOutput : 0u); };
    const uint32_t allBusUsers = EffectInstance::BusInput | EffectInstance::BusOutput;
    if (!isFaderFirst)
        ZIRK_TRY(mPreFaderEffects.first()->setMetering(allBusUsers, activeBusUsers(mIsMetered, isAllMetered)));
    if (!isFaderLast)
        ZIRK_TRY(mPostFaderEffects.last()->setMetering(allBusUsers, activeBusUsers(false, mIsMetered || isAllMetered)));
    return fader->setMeteringEnabled(isFaderFirst && mIsMetered, isAllMetered || (isFaderLast && mIsMetered));
}

ZIRK_RESULT BusInstance::getMeteringInfo(ZIRK_DSP_METERING_INFO *input, ZIRK_DSP_METERING_INFO *output) const
{
    ZIRK::DSP *fader;
    ZIRK_TRY(mGroup->getDSP(kFader, &fader));
    ZIRK::DSP *const firstUnit = mPreFaderEffects.isEmpty() ? fader : mPreFaderEffects.begin()->get()->dsp();
    ZIRK::DSP *const lastUnit = mPostFaderEffects.isEmpty() ? fader : (mPostFaderEffects.end() - 1)->get()->dsp();
    if (input)
        ZIRK_TRY(firstUnit->getMeteringInfo(input, nullptr));
    return output ? lastUnit->getMeteringInfo(nullptr, output) : ZIRK_OK;
}
