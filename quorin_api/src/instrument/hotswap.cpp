// Live update: a sound designer changes an instrument while it plays, or the track or playlist into which it plays.
// hotswapModels is then called for each playing object, which continues with the changed models.
#include "instrument/playlist.h"
#include "instrument/soundsource.h"
#include "instrument/timeline.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "playback/instancefactory.h"
#include "runtime/firstfailure.h"
#include "runtime/formatarg.h"
#include "zirk_quorin_common.h"

ZIRK_RESULT InstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(instanceFactory().hotswapProperties(*this, lookup));
    if (mStartPoint.region) // a transition region, which the live update may have replaced
        mStartPoint.region = mEvent.timeline().timelineModel().findTimelineRecord(mStartPoint.region->mID);
    if (lookup.contains(mModel))
        result.note(resetProperties({PropertyIndex::Volume, PropertyIndex::Gain, PropertyIndex::Pitch}));
    return result;
}

ZIRK_RESULT SoundInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(InstrumentInstance::hotswapModels(lookup));
    const bool isChanged = lookup.contains(mModel);
    if (mParent.track && mModel.mOutput.bus != mParent.track->busModel().mID)
    {
        BusInstance *track = mParent.track;
        result.note(mEvent.getTrack(mModel.mOutput.bus, &track));
        if (track && track != mParent.track)
        {
            mParent.track = track;
            mParent.group = track->channelGroup();
            result.note(moveToGroup(*mParent.group));
        }
    }
    const ParameterInstance *autoPitchParameter = mEvent.findParameterByModel(mModel.mAutoPitchParameter);
    if (isChanged || (autoPitchParameter && lookup.contains(autoPitchParameter->parameterModel())))
    {
        IntrusiveList<ParameterObserver>::unlink(this);
        mAutoPitchMultiplier = 1;
        result.note(autoPitchParameter ? attachAutoPitchParameter() : applyPitch());
    }
    const ModelBase &parentModel =
        mParent.track ? static_cast<const ModelBase &>(mParent.track->busModel()) : mParent.playlist->instrumentModel();
    if (isChanged || lookup.contains(parentModel))
        result.note(setupChannelFormat());
    return result;
}

// --- Sounds

ZIRK_RESULT SoundSourceInstrumentInstance::moveToGroup(ZIRK::ChannelGroup &group)
{
    return mChannel ? ignoreIfEnded(mChannel->setChannelGroup(&group)) : ZIRK_OK;
}

ZIRK_RESULT SoundSourceInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(SoundInstrumentInstance::hotswapModels(lookup));
    result.note(mResource->hotswapModels(lookup));
    if (const auto *instrument = modelAs<const WaveformInstrumentModel>(&mModel))
    {
        const WaveformResourceModel *waveform = mCore.mLookup->find(instrument->mWaveform);
        const bool hasNewWaveform =
            instrument->mWaveform != mResource->id() || (waveform && lookup.contains(*waveform));
        if (hasNewWaveform && replaceSound(*instrument) != ZIRK_OK)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "SoundSourceInstrumentInstance", "hotswapModels",
                     "Failed to hotswap instrument %s resource\n", IDText(mModel.mID).text);
        }
    }
    const InstrumentModel *oldModel = lookup.oldVersion(mModel);
    if (oldModel && oldModel->mLoopCount != mModel.mLoopCount && mState < State::Stopping)
    {
        mStartSettings.loopCount = mModel.mLoopCount;
        mEnd.invalidate();
        if (mChannel)
            result.note(ignoreIfEnded(mChannel->setLoopCount(mStartSettings.loopCount)));
    }
    return result;
}

// Replaces the instrument's sound. The new sound begins at the position that the old one has reached.
ZIRK_RESULT SoundSourceInstrumentInstance::replaceSound(const WaveformInstrumentModel &instrument)
{
    Owned<PlayedResource> resource;
    if (instrument.mWaveform)
        ZIRK_TRY(createWaveformResource(mCore, instrument.mWaveform, &resource));
    const double oldPositionSeconds =
        mInfo.defaultFrequency > 0 ? double(channelPosition().sample) / mInfo.defaultFrequency : 0;
    if (std::exchange(mHasReportedSoundPlayed, false))
        notifyHost(ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED);
    cutChannel();
    mChannel = nullptr;
    mSeekRequestClock = 0;
    mInfo = {};
    mEnd.invalidate();
    mSuccessorStart = 0;
    if (!resource)
    {
        cancel();
        return ZIRK_OK;
    }
    mResource = std::move(resource);
    if (mSourceState == SourceState::Stopped)
        return ZIRK_OK;
    if (mSourceState == SourceState::Playing)
    {
        // addTicks limits the offset to kMaxTicks.
        mStartSettings.offset = addTicks(0, uint64_t(oldPositionSeconds * kTicksPerSecond));
        mStartSettings.offsetPercent = 0;
        mStart = std::max(mStart, mParentClock);
    }
    return loadAndStart();
}

// --- Playlists

ZIRK_RESULT PlaylistOrder::hotswapModels(const HotSwapLookup &lookup)
{
    const PlaylistInstrumentModel *oldModel = lookup.oldVersion(mPlaylist);
    if (!oldModel)
        return ZIRK_OK;
    for (int *entry : {&mLastChosenEntry, &mLastChosenAudibleEntry})
        if (*entry >= 0)
            *entry = mPlaylist.findEntry(oldModel->mEntries[*entry].instrument);
    mCards.removeAll(); // the cards of a shuffled playlist; init() creates one for each entry of the new model
    return init();
}

ZIRK_RESULT PlaylistOrders::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    for (auto order = mOrders.begin(); order.isValid(); order.advance())
        result.note(order->value->hotswapModels(lookup));
    return result;
}

ZIRK_RESULT PlaylistInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    const PlaylistInstrumentModel *oldModel = lookup.oldVersion(playlist());
    if (oldModel)
        for (const PlaylistEntry &entry : oldModel->mEntries)
            if (playlist().findEntry(entry.instrument) < 0)
                result.note(mChildren.cutInstrumentsForModel(entry.instrument));
    result.note(mChildren.hotswapModels(lookup));
    refreshScheduledEntriesEnd();
    result.note(SoundInstrumentInstance::hotswapModels(lookup));
    if (oldModel)
        result.note(resetOwnProperties());
    return result;
}

ZIRK_RESULT MultiInstrumentInstance::hotswapModels(const HotSwapLookup &lookup)
{
    if (const PlaylistInstrumentModel *oldModel = lookup.oldVersion(playlist()); oldModel && mLatestEntryIndex >= 0)
        mLatestEntryIndex = playlist().findEntry(oldModel->mEntries[mLatestEntryIndex].instrument);
    return PlaylistInstrumentInstance::hotswapModels(lookup);
}
