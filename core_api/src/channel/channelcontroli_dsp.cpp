// The chain of units of a channel or group. Index 0 is the head, which feeds the parent; the signal enters at the tail.
// The fader is always part of the chain. Each change is also made in the mixer's graph, by queued commands.
#include "channel/channelcontroli.h"

#include "channel/channelgroupi.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "runtime/give.h"
#include "zirk_units.h"

#include <algorithm>
#include <utility>

ZIRK_RESULT ChannelControlI::getNumDSPs(int &count)
{
    count = mNumDSPs;
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::getDSP(int index, DSPI *&dsp)
{
    ZIRK_REQUIRE(mDSPHead, ZIRK_ERR_DSP_UNIT_MISSING);
    if (index == ZIRK_CHANNELCONTROL_DSP_FADER)
    {
        dsp = mFader;
        return ZIRK_OK;
    }
    if (index == ZIRK_CHANNELCONTROL_DSP_HEAD)
        index = 0;
    else if (index == ZIRK_CHANNELCONTROL_DSP_TAIL)
        index = mNumDSPs - 1;
    ZIRK_REQUIRE(index >= 0 && index < mNumDSPs, ZIRK_ERR_DSP_UNIT_MISSING);
    dsp = unitAt(index);
    return ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::getDSPIndex(DSPI *dsp, int *index)
{
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    give(index, 0);
    for (int i = 0; i < mNumDSPs; ++i)
        if (unitAt(i) == dsp)
        {
            give(index, i);
            return ZIRK_OK;
        }
    return ZIRK_ERR_DSP_UNIT_MISSING;
}

// Replaces a ZIRK_CHANNELCONTROL_DSP_* constant by the position in the chain that it stands for. `tailIndex` is the
// position for ZIRK_CHANNELCONTROL_DSP_TAIL, and the highest that is allowed.
ZIRK_RESULT ChannelControlI::resolveIndex(int *index, int tailIndex)
{
    if (*index == ZIRK_CHANNELCONTROL_DSP_HEAD)
        *index = 0;
    else if (*index == ZIRK_CHANNELCONTROL_DSP_TAIL)
        *index = tailIndex;
    else if (*index == ZIRK_CHANNELCONTROL_DSP_FADER)
        ZIRK_TRY(getDSPIndex(mFader, index));
    return *index >= 0 && *index <= tailIndex ? ZIRK_OK : ZIRK_ERR_BAD_ARGUMENT;
}

ZIRK_RESULT ChannelControlI::addDSP(int index, DSPI *dsp)
{
    ZIRK_REQUIRE(dsp, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(dsp->mJob.is(DSP_FROM_HOST), ZIRK_ERR_DSP_SYSTEM_OWNED);
    ZIRK_REQUIRE(mDSPHead, ZIRK_ERR_DSP_UNIT_MISSING);
    if (dsp->mOwner == this) // the unit only moves within the chain
    {
        int currentIndex = 0;
        ZIRK_TRY(getDSPIndex(dsp, &currentIndex));
        // The unit gets the fader's position. If the unit has a lower index than the fader, the fader's index falls by
        // one when the unit leaves its old position.
        if (index == ZIRK_CHANNELCONTROL_DSP_FADER)
        {
            ZIRK_TRY(getDSPIndex(mFader, &index));
            index -= currentIndex < index;
        }
        ZIRK_TRY(setDSPIndex(dsp, index));
        return queueForUpdate();
    }
    OwnedArray<DSPI *> newList = makeArray<DSPI *>(mNumDSPs + 1);
    ZIRK_REQUIRE(newList, ZIRK_ERR_NO_MEMORY);

    SystemCrit premixLock(mSystem, CRIT_DSP_PREMIX); // the mixer advances the clocks of units under this lock
    SystemCrit lock(mSystem, CRIT_DSP_QUEUE);        // so that the mixer makes all changes in the same block
    ZIRK_TRY(resolveIndex(&index, mNumDSPs));
    if (dsp->mOwner) // a unit is in one chain at most
        ZIRK_TRY(dsp->mOwner->removeDSP(dsp));
    for (int i = 0; i < mNumDSPs; ++i)
        newList[i < index ? i : i + 1] = unitAt(i);
    newList[index] = dsp;

    ZIRK_TRY(dsp->reset());
    ZIRK_TRY(dsp->setActive(true));
    ZIRK_TRY(mDSPHead->addInputChainAt(dsp, -1, index)); // -1: the unit is not in the chain yet
    // Gives the unit the clock and the idle state of the chain. The mixer only does so in its next block, but the host
    // may ask for them before that.
    dsp->mJob.mClock = mDSPTail->mJob.mClock;
    dsp->mJob.mClockNext = mDSPTail->mJob.mClockNext;
    dsp->mJob.set(DSP_IDLE, mDSPHead->mJob.is(DSP_IDLE));
    dsp->mJob.set(DSP_IN_CHAIN);
    dsp->mOwner = this;
    // Some units report their gain in a data parameter. For all others, mGainParameter stays -1.
    if (dsp->getDataParameterIndex(ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN, &dsp->mGainParameter) == ZIRK_OK)
        ++mNumUnitsWithGain;

    std::swap(mDSPList, newList); // the old list is freed after the locks are released, so that the mixer waits less
    ++mNumDSPs;
    DSPI *newHead = index == 0 ? dsp : nullptr;
    DSPI *newTail = index == mNumDSPs - 1 ? dsp : nullptr;
    if (newHead || newTail)
        ZIRK_TRY(setChainEnds(newHead, newTail));
    if (dsp->mRegistration.mType == ZIRK_DSP_TYPE_OBJECTPAN)
        ZIRK_TRY(updateObjectPannerLevel(*dsp));
    return queueForUpdate();
}

ZIRK_RESULT ChannelControlI::removeDSP(DSPI *dsp)
{
    ZIRK_REQUIRE(mDSPHead, ZIRK_ERR_DSP_UNIT_MISSING);
    if (mNumDSPs == 1)
        return ZIRK_OK;
    if (!dsp)
    {
        for (int i = mNumDSPs - 1; i >= 0; --i)
            if (unitAt(i) != mFader)
                removeDSP(unitAt(i));
        return queueForUpdate();
    }
    ZIRK_REQUIRE(!dsp->mJob.is(DSP_SYSTEM_OWNED), ZIRK_ERR_DSP_SYSTEM_OWNED);
    int index = 0;
    ZIRK_REQUIRE(getDSPIndex(dsp, &index) == ZIRK_OK, ZIRK_ERR_DSP_UNIT_MISSING);

    const int lastIndex = mNumDSPs - 1;
    DSPI *newHead = index == 0 ? unitAt(1) : nullptr;
    DSPI *newTail = index == lastIndex ? unitAt(lastIndex - 1) : nullptr;
    SystemCrit lock(mSystem, CRIT_DSP_QUEUE);
    dsp->mJob.set(DSP_IN_CHAIN, false);
    dsp->mOwner = nullptr;
    ZIRK_TRY(dsp->setActive(false));
    ZIRK_TRY(dsp->removeToInclusive(dsp)); // removes only this unit, and connects its two neighbours
    if (dsp->mGainParameter >= 0)
        --mNumUnitsWithGain;
    dsp->mGainParameter = -1;

    // Removes the entry in place: the array is not reallocated, so this can't fail.
    std::copy(mDSPList.get() + index + 1, mDSPList.get() + mNumDSPs, mDSPList.get() + index);
    --mNumDSPs;
    if (newHead || newTail)
        ZIRK_TRY(setChainEnds(newHead, newTail));
    lock.leave();
    if (mNumDSPs == 1)
        mDSPList = nullptr;
    return queueForUpdate();
}

ZIRK_RESULT ChannelControlI::setDSPIndex(DSPI *dsp, int index)
{
    ZIRK_REQUIRE(mDSPHead, ZIRK_ERR_DSP_UNIT_MISSING);
    ZIRK_TRY(resolveIndex(&index, mNumDSPs - 1));
    int currentIndex = 0;
    ZIRK_TRY(getDSPIndex(dsp, &currentIndex));
    if (currentIndex == index)
        return ZIRK_OK;

    int faderIndex = 0;
    const bool isPanned = (is3D() || mMixMatrix.mData) && dsp != mFader && getDSPIndex(mFader, &faderIndex) == ZIRK_OK;
    // The fader pans the signal, which therefore has different channels before and after the fader. So a unit that
    // moves to the other side of the fader must be reset: it is removed and added again, because addDSP resets each
    // unit.
    if (isPanned && (currentIndex < faderIndex ? index >= faderIndex : index <= faderIndex))
    {
        SystemCrit premixLock(mSystem, CRIT_DSP_PREMIX); // addDSP() needs this lock, which must be entered first
        SystemCrit lock(mSystem, CRIT_DSP_QUEUE);
        ZIRK_TRY(removeDSP(dsp));
        return addDSP(index, dsp);
    }

    SystemCrit lock(mSystem, CRIT_DSP_QUEUE);
    ZIRK_TRY(mDSPHead->addInputChainAt(dsp, currentIndex, index)); // moves the unit within the chain
    DSPI **list = mDSPList.get();
    if (currentIndex < index)
        std::rotate(list + currentIndex, list + currentIndex + 1, list + index + 1);
    else
        std::rotate(list + index, list + currentIndex, list + currentIndex + 1);
    DSPI *newHead = list[0] != mDSPHead ? list[0] : nullptr;
    DSPI *newTail = list[mNumDSPs - 1] != mDSPTail ? list[mNumDSPs - 1] : nullptr;
    return newHead || newTail ? setChainEnds(newHead, newTail) : ZIRK_OK;
}

ZIRK_RESULT ChannelControlI::setChainEnds(DSPI *head, DSPI *tail)
{
    if (tail)
    {
        SystemCrit lock(mSystem, CRIT_CLOCKS);
        mDSPTail = tail;
    }
    if (!head)
        return ZIRK_OK;
    DSPI *oldHead = mDSPHead;
    mDSPHead = head;
    if (mFader)
        ZIRK_TRY(mFader->setClockSource(&head->mJob)); // fades run on the head's clock

    // The delay window and the pitch are always set on the head. So move them from the old head to the new one.
    uint64_t delayStart = 0;
    uint64_t delayEnd = 0;
    bool stopAtEnd = false;
    ZIRK_TRY(oldHead->getDelay(&delayStart, &delayEnd, &stopAtEnd));
    ZIRK_TRY(head->setDelay(delayStart, delayEnd, stopAtEnd));
    ZIRK_TRY(oldHead->setDelay(0, 0, false));
    head->mJob.set(DSP_SUBSAMPLE_START, oldHead->mJob.is(DSP_SUBSAMPLE_START));
    oldHead->mJob.set(DSP_SUBSAMPLE_START, false);
    ZIRK_TRY(oldHead->setPitch(1));
    ZIRK_TRY(applyPitch());

    // A pause deactivates only the head, so the old head must run again.
    ZIRK_TRY(head->setActive(!(mFlags & kControlPaused)));
    if (oldHead->mOwner == this)
        ZIRK_TRY(oldHead->setActive(true));
    return ZIRK_OK;
}

bool ChannelControlI::isSignalUsedElsewhere() const
{
    // Follows the signal from the tail to the head. After a silent fader, there is no signal that a unit could use.
    for (int i = mNumDSPs - 1; i >= 0; --i)
    {
        if (unitAt(i) == mFader && isFaderSilent())
            return false;
        if (unitAt(i)->isSignalUsedElsewhere())
            return true;
    }
    return false;
}

float ChannelControlI::faderLevel() const
{
    return mFader && mFader->mConnection ? mFader->mConnection->mVolumeUser : 1;
}

// In a group, this function sets the object panner's parameter for the output gain. In a channel, the host uses this
// parameter, so the panner gets the level by an event.
ZIRK_RESULT ChannelControlI::updateObjectPannerLevel(DSPI &dsp)
{
    double level = 1;
    for (int i = 0; i < mNumDSPs && unitAt(i) != &dsp; ++i)
        if (unitAt(i) == mFader)
            level = faderLevel();
    for (const ChannelGroupI *group = mChannelGroupParent; group; group = group->mChannelGroupParent)
        level *= group->faderLevel();
    float levelAfterUnit = finiteLevel(level);
    if (controlType() == ZIRK_CHANNELCONTROL_CHANNELGROUP)
        ZIRK_TRY(dsp.setParameterFloat(ZIRK_DSP_OBJECTPAN_OUTPUT_GAIN, std::exchange(levelAfterUnit, 1.0f)));
    return dsp.callEvent(DSP_EVENT_LEVEL, &levelAfterUnit);
}

ZIRK_RESULT ChannelControlI::updateOverallGain(bool force)
{
    double chainGain = 1;                       // will be mOverallGain
    double postFaderSend = 0, preFaderSend = 0; // see mPostFaderSendGain
    double volumeRatio = 1;                     // see mFadeRatio
    const auto applyFader = [&]
    {
        // A fade counts with its loudest volume that is still to come, so that a sound keeps its voice while it fades
        // in.
        const uint64_t clock = std::max(mDelayStart, parentClock());
        const double loudestFade = mFader ? mFader->highestVolumeFrom(clock) : 1;
        if (mFader && loudestFade > 0)
            volumeRatio = mFader->volumeAt(clock) / loudestFade;
        chainGain *= loudestFade * mVolume;
        // The loop below runs from the head to the tail, against the signal: the sends summed up so far are post-fader.
        postFaderSend = std::exchange(preFaderSend, 0) * loudestFade * mVolume;
    };
    if (mNumUnitsWithGain == 0)
        applyFader();
    else
        for (int i = 0; i < mNumDSPs; ++i)
        {
            DSPI *dsp = unitAt(i);
            if (dsp == mFader)
                applyFader();
            if (dsp->mRegistration.mType == ZIRK_DSP_TYPE_OBJECTPAN)
                ZIRK_TRY(updateObjectPannerLevel(*dsp));
            if (dsp->mGainParameter < 0 || dsp->mJob.is(DSP_BYPASS))
                continue;
            void *data = nullptr;
            uint32_t length = 0;
            const ZIRK_RESULT result = dsp->getParameterData(dsp->mGainParameter, &data, &length);
            if (result != ZIRK_OK || !data || length < sizeof(ZIRK_DSP_PARAMETER_OVERALLGAIN))
                continue; // a plugin may declare the parameter without having a value
            const auto &unitGain = *static_cast<const ZIRK_DSP_PARAMETER_OVERALLGAIN *>(data);
            chainGain *= unitGain.linear_gain;
            postFaderSend *= unitGain.linear_gain;
            preFaderSend = unitGain.linear_gain * preFaderSend + unitGain.linear_gain_additive;
        }

    const float gain = finiteLevel(chainGain);
    const float postFader = finiteLevel(postFaderSend), preFader = finiteLevel(preFaderSend);
    const float fadeRatio = finiteLevel(volumeRatio);
    if (gain != mOverallGain || postFader != mPostFaderSendGain || preFader != mPreFaderSendGain ||
        fadeRatio != mFadeRatio || force)
    {
        mOverallGain = gain;
        mPostFaderSendGain = postFader;
        mPreFaderSendGain = preFader;
        mFadeRatio = fadeRatio;
        ZIRK_TRY(updateEffectiveVolume());
    }
    return checkUpdateQueue();
}
