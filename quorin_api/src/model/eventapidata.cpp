#include "model/eventapidata.h"

#include "container/idtext.h"
#include "model/instrument.h"
#include "model/registry.h"
#include "model/timeline.h"
#include "runtime/debug.h"

namespace
{
class HostLock
{
public:
    explicit HostLock(EventHost &host) : mHost(host), mResult(host.enterLock()) {}
    ~HostLock()
    {
        if (mResult == ZIRK_OK)
            mHost.leaveLock();
    }
    HostLock(const HostLock &) = delete;
    ZIRK_RESULT result() const { return mResult; }

private:
    EventHost &mHost;
    const ZIRK_RESULT mResult;
};

// Finds all waveforms that an event can play, in playlists and events within it, too. Each instrument and event is
// visited once, so rings end; and they wait in a list, so depth costs no stack.
class PreloadWalk
{
public:
    explicit PreloadWalk(const ModelRegistry &models) : mModels(models), mWalk(models.beginWalk()) {}

    template <class Visit> ZIRK_RESULT run(EventModel &event, Visit visit)
    {
        ZIRK_TRY(add(event));
        for (int next = 0; next < mPending.count(); ++next)
        {
            ModelBase &model = *mPending[next];
            if (EventModel *inner = modelAs<EventModel>(&model))
                enter(*inner);
            else if (auto *playlist = modelAs<PlaylistInstrumentModel>(&model))
                for (const PlaylistEntry &entry : playlist->mEntries)
                    addInstrument(entry.instrument);
            else if (auto *nested = modelAs<EventInstrumentModel>(&model))
                enterNested(*nested);
            else if (auto *waveform = modelAs<WaveformInstrumentModel>(&model))
                note(waveform->mWaveform ? visit(waveform->mWaveform) : ZIRK_OK);
        }
        return mResult;
    }

private:
    void note(ZIRK_RESULT result) { mResult = mResult == ZIRK_OK ? result : mResult; }

    ZIRK_RESULT add(ModelBase &model)
    {
        if (std::exchange(model.mWalk, mWalk) != mWalk)
            ZIRK_TRY(mPending.pushBack(&model));
        return ZIRK_OK;
    }
    void addInstrument(const Ref<InstrumentModel> &id)
    {
        InstrumentModel *instrument = mModels.get(id);
        note(instrument ? add(*instrument) : ZIRK_ERR_INTERNAL_FAULT);
    }
    void addTriggers(const DynamicArray<TriggerRecord> &triggers)
    {
        for (const TriggerRecord &trigger : triggers)
            addInstrument(trigger.instrument);
    }

    void enter(const EventModel &event)
    {
        for (const Ref<InstrumentModel> &instrument : event.mInstruments)
            addInstrument(instrument);
        if (const TimelineModel *timeline = mModels.get(event.mTimeline))
        {
            addTriggers(timeline->triggered());
            addTriggers(timeline->timeLocked());
            for (const TransitionRegion &region : timeline->mTransitionRegions)
            {
                addTriggers(region.mTimeline.triggered());
                addTriggers(region.mTimeline.timeLocked());
            }
        }
        else
            note(ZIRK_ERR_INTERNAL_FAULT);
        for (const Ref<ParameterLayoutModel> &id : event.mParameterLayouts)
            if (const ParameterLayoutModel *layout = mModels.get(id))
                for (const Ref<InstrumentModel> &instrument : layout->mInstruments)
                    addInstrument(instrument);
            else
                note(ZIRK_ERR_INTERNAL_FAULT);
    }

    void enterNested(const EventInstrumentModel &instrument)
    {
        if (!instrument.mEvent)
            return;
        EventModel *event = mModels.find(instrument.mEvent);
        if (instrument.canInstantiate(event))
        {
            if (!(event->mFlags & EventModel::NoPreload))
                note(add(*event));
            return;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventModelPreloadVisitor", "visitEventInstrumentModel",
                 "Nested event model %s not found. Make sure a bank containing the event has been loaded.\n",
                 IDText(instrument.mEvent).text);
    }

    const ModelRegistry &mModels;
    const uint32_t mWalk;
    LocalArray<ModelBase *, 64> mPending;
    ZIRK_RESULT mResult = ZIRK_OK;
};
} // namespace

EventModelAPIData::EventModelAPIData(EventModel &event, EventHost &host) : mEvent(event), mHost(host)
{
    takeAnswers();
}

EventModelAPIData::~EventModelAPIData()
{
    ZIRK_CHECK(releaseLoadedSamples(false) == ZIRK_OK);
    for (BankTag bank : mDependentBanks)
        mHost.removeBankDependentEvent(mEvent, bank);
}

// The author's tool may have known them.
void EventModelAPIData::takeAnswers()
{
    const uint32_t flags = mEvent.mFlags;
    const auto take = [&](uint32_t valid, uint32_t yes, uint32_t answerValid, uint32_t answerYes)
    {
        if (flags & valid)
            mAnswers |= answerValid | (flags & yes ? answerYes : 0);
    };
    mAnswers &= SamplesCreated | HasStream;
    take(EventModel::Is3DValid, EventModel::Is3D, Is3DValid, Is3D);
    take(EventModel::IsStreamValid, EventModel::IsStream, IsStreamValid, IsStream);
    take(EventModel::IsOneshotValid, EventModel::IsOneshot, IsOneshotValid, IsOneshot);
}

// --- Counts

ZIRK_RESULT EventModelAPIData::increment(int &count)
{
    const HostLock lock(mHost);
    ZIRK_TRY(lock.result());
    const bool wasHeld = sampleLoadReferenceCount() > 0;
    ++count;
    if (!wasHeld && sampleLoadReferenceCount() > 0)
        ZIRK_TRY(createLoadedSamples());
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::decrement(int &count, bool allowIdle)
{
    const HostLock lock(mHost);
    ZIRK_TRY(lock.result());
    const bool wasHeld = sampleLoadReferenceCount() > 0;
    --count;
    if (wasHeld && sampleLoadReferenceCount() == 0)
        ZIRK_TRY(releaseLoadedSamples(allowIdle));
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::decrementInstanceCount()
{
    ZIRK_ASSERT(mInstanceCount > 0, ZIRK_ERR_INTERNAL_FAULT);
    return decrement(mInstanceCount, true);
}

ZIRK_RESULT EventModelAPIData::decrementBankLoadCount()
{
    ZIRK_ASSERT(mBankLoadCount > 0, ZIRK_ERR_INTERNAL_FAULT);
    return decrement(mBankLoadCount, false);
}

ZIRK_RESULT EventModelAPIData::decrementEventLoadCountShadow()
{
    ZIRK_REQUIRE(mEventLoadCountShadow > 0, ZIRK_ERR_RESOURCE_NOT_LOADED);
    --mEventLoadCountShadow;
    return ZIRK_OK;
}

LoadingState EventModelAPIData::getSampleLoadingState() const
{
    for (SampleReference *sample : mLoadedSamples)
    {
        const LoadingState state = sample->getLoadingState();
        if (state == LoadingState::Error)
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventModelAPIData", "getSampleLoadingState",
                     "Event '%s' waveform in error state\n", IDText(mEvent.mID).text);
        if (state == LoadingState::Error || state == LoadingState::Loading)
            return state;
    }
    return LoadingState::Loaded;
}

// --- Samples

ZIRK_RESULT EventModelAPIData::createLoadedSamples()
{
    ZIRK_ASSERT(mLoadedSamples.isEmpty(), ZIRK_ERR_INTERNAL_FAULT);
    mAnswers = (mAnswers & ~HasStream) | SamplesCreated;
    return loadMissing();
}

ZIRK_RESULT EventModelAPIData::resolveSamples()
{
    return mAnswers & SamplesCreated ? loadMissing() : ZIRK_OK;
}

// A waveform whose bank has not come yet is left out, and added when that bank comes.
ZIRK_RESULT EventModelAPIData::loadMissing()
{
    const ModelRegistry &models = mHost.models();
    const int known = mLoadedSamples.count();
    const auto load = [&](const Ref<WaveformResourceModel> &id)
    {
        WaveformResourceModel *waveform = models.find(id);
        if (!waveform)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventModelPreloadVisitor", "visitWaveformInstrumentModel",
                     "WaveformResourceModel (Asset) not found, this could indicate a corresponding asset bank is not "
                     "currently loaded.\n");
            return ZIRK_OK;
        }
        if (waveform->mLoadingMode == WaveformLoadingMode::Stream)
        {
            mAnswers |= HasStream;
            return ZIRK_OK;
        }
        for (int i = 0; i < known; ++i)
            if (mLoadedSamples[i]->waveform() == id)
                return ZIRK_OK;
        SampleReference *sample = nullptr;
        ZIRK_TRY(mHost.loadSampleData(*waveform, mOwnerBanks.isEmpty() ? 0 : mOwnerBanks[0], &sample));
        if (!sample)
            return ZIRK_OK;
        const ZIRK_RESULT listed = mLoadedSamples.pushBack(sample);
        if (listed != ZIRK_OK)
            sample->removeReference(false);
        return listed == ZIRK_OK ? addDependentBank(sample->bankTag()) : listed;
    };
    ZIRK_TRY(PreloadWalk(models).run(mEvent, load));
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::releaseLoadedSamples(bool allowIdle)
{
    ZIRK_RESULT result = ZIRK_OK;
    while (!mLoadedSamples.isEmpty())
    {
        SampleReference *sample = mLoadedSamples.last();
        ZIRK_TRY(mLoadedSamples.removeAt(mLoadedSamples.count() - 1));
        const ZIRK_RESULT released = sample->removeReference(allowIdle);
        result = result == ZIRK_OK ? released : result;
    }
    mAnswers &= ~(SamplesCreated | HasStream);
    return result;
}

ZIRK_RESULT EventModelAPIData::releaseSamplesOfResource(const ZIRK_GUID &waveform)
{
    ZIRK_RESULT result = ZIRK_OK;
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        SampleReference *sample = mLoadedSamples[i];
        if (sample->waveform() != waveform)
            continue;
        ZIRK_TRY(mLoadedSamples.removeAt(i));
        const ZIRK_RESULT released = sample->removeReference(false);
        result = result == ZIRK_OK ? released : result;
    }
    return result;
}

// --- Banks

ZIRK_RESULT EventModelAPIData::addDependentBank(BankTag bank)
{
    if (!bank || mDependentBanks.contains(bank) || mOwnerBanks.contains(bank))
        return ZIRK_OK;
    ZIRK_TRY(mDependentBanks.pushBack(bank));
    ZIRK_TRY(mHost.addBankDependentEvent(mEvent, bank));
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::removeOwnerBank(BankTag bank)
{
    ZIRK_TRY(mOwnerBanks.remove(bank));
    return replaceSamplesOfBank(bank);
}

ZIRK_RESULT EventModelAPIData::removeDependentBank(BankTag bank)
{
    ZIRK_TRY(mDependentBanks.remove(bank));
    return replaceSamplesOfBank(bank);
}

// Data that went with a bank come from another one, if there is one.
ZIRK_RESULT EventModelAPIData::replaceSamplesOfBank(BankTag bank)
{
    if (mOwnerBanks.isEmpty())
        return ZIRK_OK;
    bool isAnyLost = false;
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        SampleReference *sample = mLoadedSamples[i];
        if (sample->bankTag() != bank || sample->getLoadingState() != LoadingState::Unloaded)
            continue;
        isAnyLost = true;
        ZIRK_TRY(mLoadedSamples.removeAt(i));
        ZIRK_TRY(sample->removeReference(false));
    }
    return isAnyLost ? resolveSamples() : ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::onBankLoaded()
{
    const HostLock lock(mHost);
    ZIRK_TRY(lock.result());
    return sampleLoadReferenceCount() > 0 ? resolveSamples() : ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::hotswapModels(const HotSwapLookup &lookup)
{
    ZIRK_RESULT first = ZIRK_OK;
    const auto note = [&](ZIRK_RESULT result) { first = first == ZIRK_OK ? result : first; };
    // One count for each bank that loads its events' data.
    const EventModel *before = lookup.before(mEvent);
    if (before && (before->mFlags ^ mEvent.mFlags) & EventModel::PreloadWithBank)
        for (uint32_t i = 0; i < mEvent.mBanks; ++i)
            note(mEvent.mFlags & EventModel::PreloadWithBank ? incrementBankLoadCount() : decrementBankLoadCount());
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        const Ref<WaveformResourceModel> id = mLoadedSamples[i]->waveform();
        if (const WaveformResourceModel *waveform = mHost.models().find(id); !waveform || lookup.contains(*waveform))
        {
            note(releaseSamplesOfResource(id));
            i = std::min(i, mLoadedSamples.count());
        }
    }
    if (sampleLoadReferenceCount() > 0)
        note(resolveSamples());
    takeAnswers();
    return first;
}

uint32_t EventModel::scheduleDelayMode() const
{
    const bool isStreaming = mAPIData && mAPIData->mAnswers & EventModelAPIData::HasStream;
    return isStreaming && mSchedulingMode < 2 ? 2 : mSchedulingMode;
}
