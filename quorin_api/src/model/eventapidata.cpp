// Loads and unloads the sample data of one event.
#include "model/eventapidata.h"

#include "model/contentwalk.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"

namespace
{
// Finds all instruments whose sample data must be loaded before an event starts.
class PreloadWalk final : public ContentWalk
{
public:
    using ContentWalk::ContentWalk;

private:
    void addContent(const EventModel &event) override
    {
        // An event's sounds come from several places: its own instrument list, the clips of its
        // timeline, the timelines inside transition regions, and its parameters. All of them count
        // here, because an instrument that is left out would have no data loaded when it is
        // triggered. A missing timeline is noted as a failure, but the instruments of the
        // parameters are still added.
        for (const Ref<InstrumentModel> &instrument : event.mInstruments)
            add(instrument);
        if (const TimelineModel *timeline = mModels.get(event.mTimeline))
        {
            addInstrumentsOfClips(*timeline);
            for (const TransitionRegion &region : timeline->mTransitionRegions)
                addInstrumentsOfClips(region.mTimeline);
        }
        else
            note(ZIRK_ERR_INTERNAL_FAULT);
        addInstrumentsOfParameters(event);
    }

    void addEventOf(const EventInstrumentModel &instrument) override
    {
        if (!instrument.mEvent)
            return;
        // The nested event may be in a bank that isn't loaded, so `event` can be null here. The
        // branch below dereferences it, and so relies on canInstantiate to refuse null.
        EventModel *event = mModels.find(instrument.mEvent);
        if (instrument.canInstantiate(event))
        {
            // Only nested events are tested for NoPreload. The event at which the walk starts
            // isn't, because its own data must still load when the host asks for them.
            if (!(event->mFlags & EventModel::NoPreload))
                add(*event);
            return;
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventModelPreloadVisitor", "visitEventInstrumentModel",
                 "Nested event model %s not found. Make sure a bank containing the event has been loaded.\n",
                 IDText(instrument.mEvent).text);
    }
};
} // namespace

EventModelAPIData::EventModelAPIData(EventModel &event, EventServices &runtime) : mEvent(event), mRuntime(runtime)
{
    copyAuthoredFacts();
}

EventModelAPIData::~EventModelAPIData()
{
    ZIRK_CHECK(releaseLoadedSamples(false) == ZIRK_OK);
    // Without this, the runtime would still have this event noted for these banks, and would call
    // removeDependentBank on a destroyed object when one is unloaded.
    for (BankTag bank : mDependentBanks)
        mRuntime.removeBankDependentEvent(mEvent, bank);
}

// Leaves SamplesCreated and HasStream unchanged, because these two describe the loaded sample data.
void EventModelAPIData::copyAuthoredFacts()
{
    // The two enums use different bits for the same fact, so each pair is translated. For example,
    // Is3D and Is3DValid in mFlags (0x60) become 0xC in mCachedFacts. Is3DValid alone (0x40)
    // becomes 0x8, which means that the event is known not to be 3D.
    const uint32_t flags = mEvent.mFlags;
    const auto copyFact = [&](uint32_t validFlag, uint32_t factFlag, uint32_t cachedValidFlag, uint32_t cachedFactFlag)
    {
        if (flags & validFlag)
            mCachedFacts |= cachedValidFlag | (flags & factFlag ? cachedFactFlag : 0);
    };
    // Also forgets the facts that the runtime has computed itself, so that they are computed again
    // after a live update.
    mCachedFacts &= SamplesCreated | HasStream;
    copyFact(EventModel::Is3DValid, EventModel::Is3D, Is3DValid, Is3D);
    copyFact(EventModel::IsStreamValid, EventModel::IsStream, IsStreamValid, IsStream);
    copyFact(EventModel::IsOneshotValid, EventModel::IsOneshot, IsOneshotValid, IsOneshot);
}

// --- The three counters

ZIRK_RESULT EventModelAPIData::increment(int &count)
{
    const auto lock = mRuntime.enterLock();
    // Compares the sum before and after, not `count` itself, because mEventLoadCount may be
    // negative. If it goes from -1 to 0, the sum stays 0 and nothing is loaded. The count stays
    // raised when loading fails, so the matching decrement is still due, and releases whatever was
    // loaded.
    const bool wasLoaded = sampleLoadReferenceCount() > 0;
    ++count;
    if (!wasLoaded && sampleLoadReferenceCount() > 0)
        ZIRK_TRY(createLoadedSamples());
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::decrement(int &count, bool mayStayLoaded)
{
    const auto lock = mRuntime.enterLock();
    const bool wasLoaded = sampleLoadReferenceCount() > 0;
    --count;
    if (wasLoaded && sampleLoadReferenceCount() == 0)
        ZIRK_TRY(releaseLoadedSamples(mayStayLoaded));
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::decrementInstanceCount()
{
    ZIRK_ASSERT(mInstanceCount > 0, ZIRK_ERR_INTERNAL_FAULT);
    // The event may start again soon, so its unused data may stay in memory for a while.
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
    // The first sample in the list that is loading or failed decides, so a loading sample hides a
    // failed one behind it. An empty list gives Loaded, for example when the event plays only
    // streams.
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

void EventModelAPIData::retryFailedSamples()
{
    for (SampleReference *sample : mLoadedSamples)
        sample->retryFailedLoad();
}

// --- Samples

ZIRK_RESULT EventModelAPIData::createLoadedSamples()
{
    ZIRK_ASSERT(mLoadedSamples.isEmpty(), ZIRK_ERR_INTERNAL_FAULT);
    mCachedFacts = (mCachedFacts & ~HasStream) | SamplesCreated;
    return loadMissingSamples();
}

ZIRK_RESULT EventModelAPIData::resolveSamples()
{
    // An empty mLoadedSamples can't tell whether the data are wanted, because all waveforms may be
    // streams or missing. This flag can.
    if (!(mCachedFacts & SamplesCreated))
        return ZIRK_OK;
    // Drops the samples whose data were unloaded, for example with their bank. loadMissingSamples looks for them in
    // other banks.
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        SampleReference *sample = mLoadedSamples[i];
        if (sample->getLoadingState() != LoadingState::Unloaded)
            continue;
        // The entry leaves the list before its reference is given up, so the list never holds a
        // reference that is already released, even if the release fails.
        ZIRK_TRY(mLoadedSamples.removeAt(i));
        ZIRK_TRY(sample->removeReference(false));
    }
    return loadMissingSamples();
}

ZIRK_RESULT EventModelAPIData::loadMissingSamples()
{
    // Example: the list holds waveform A, and the walk finds A, B and B. The count is 1, so A is
    // skipped, and both instruments that play B add a reference. The list then has three entries.
    const int oldSampleCount = mLoadedSamples.count();
    PreloadWalk walk(mRuntime.models());
    walk.visitUntil(mEvent,
                    [&](const ModelBase &model)
                    {
                        const auto *instrument = modelAs<const WaveformInstrumentModel>(&model);
                        if (instrument && instrument->mWaveform)
                            walk.note(loadWaveform(instrument->mWaveform, oldSampleCount));
                        return false;
                    });
    return walk.result();
}

// Only the first `oldSampleCount` elements of mLoadedSamples count. Later elements were added by the present search, in
// which each instrument that plays the waveform adds a reference of its own. If no loaded bank contains the waveform,
// onBankLoaded tries again later.
ZIRK_RESULT EventModelAPIData::loadWaveform(const Ref<WaveformResourceModel> &id, int oldSampleCount)
{
    WaveformResourceModel *waveform = mRuntime.models().find(id);
    if (!waveform)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "EventModelPreloadVisitor", "visitWaveformInstrumentModel",
                 "WaveformResourceModel (Asset) not found, this could indicate a corresponding asset bank is not "
                 "currently loaded.\n");
        return ZIRK_OK;
    }
    if (waveform->mLoadingMode == WaveformLoadingMode::Stream)
    {
        // A stream gets no entry in mLoadedSamples. The fact alone matters, because
        // scheduleDelayMode then chooses at least Streaming.
        mCachedFacts |= HasStream;
        return ZIRK_OK;
    }
    for (int i = 0; i < oldSampleCount; ++i)
        if (mLoadedSamples[i]->waveform() == id)
            return ZIRK_OK;
    SampleReference *sample = nullptr;
    ZIRK_TRY(mRuntime.loadSampleData(*waveform, ownerBank(), &sample));
    if (!sample)
        return ZIRK_OK;
    const ZIRK_RESULT result = mLoadedSamples.pushBack(sample);
    // Nothing else would release this reference, since the list doesn't contain it.
    if (result != ZIRK_OK)
        sample->removeReference(false);
    return result == ZIRK_OK ? addDependentBank(sample->bankTag()) : result;
}

ZIRK_RESULT EventModelAPIData::releaseLoadedSamples(bool mayStayLoaded)
{
    FirstFailure result;
    while (!mLoadedSamples.isEmpty())
    {
        SampleReference *sample = mLoadedSamples.last();
        ZIRK_TRY(mLoadedSamples.removeAt(mLoadedSamples.count() - 1));
        result.note(sample->removeReference(mayStayLoaded));
    }
    // mDependentBanks keeps its entries. They go when their bank is unloaded or this object is
    // destroyed.
    mCachedFacts &= ~(SamplesCreated | HasStream);
    return result;
}

ZIRK_RESULT EventModelAPIData::releaseSamplesOfResource(const ZIRK_GUID &waveform)
{
    FirstFailure result;
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        SampleReference *sample = mLoadedSamples[i];
        if (sample->waveform() != waveform)
            continue;
        ZIRK_TRY(mLoadedSamples.removeAt(i));
        result.note(sample->removeReference(false));
    }
    return result;
}

// --- Banks

ZIRK_RESULT EventModelAPIData::addDependentBank(BankTag bank)
{
    // Owner banks need no entry, because their unloading is reported through removeOwnerBank. The
    // test for known banks prevents a second registration when samples are loaded again.
    if (!bank || mDependentBanks.contains(bank) || mOwnerBanks.contains(bank))
        return ZIRK_OK;
    ZIRK_TRY(mDependentBanks.pushBack(bank));
    ZIRK_TRY(mRuntime.addBankDependentEvent(mEvent, bank));
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::removeOwnerBank(BankTag bank)
{
    // The bank must leave the list first. Otherwise ownerBank() could still return it while the
    // replacements are loaded.
    ZIRK_TRY(mOwnerBanks.remove(bank));
    return replaceLostSamples();
}

ZIRK_RESULT EventModelAPIData::removeDependentBank(BankTag bank)
{
    ZIRK_TRY(mDependentBanks.remove(bank));
    return replaceLostSamples();
}

ZIRK_RESULT EventModelAPIData::replaceLostSamples()
{
    if (mOwnerBanks.isEmpty()) // no bank contains the event any more
        return ZIRK_OK;
    for (SampleReference *sample : mLoadedSamples)
        if (sample->getLoadingState() == LoadingState::Unloaded)
            return resolveSamples();
    return ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::onBankLoaded()
{
    const auto lock = mRuntime.enterLock();
    return sampleLoadReferenceCount() > 0 ? resolveSamples() : ZIRK_OK;
}

ZIRK_RESULT EventModelAPIData::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    // The author may have changed whether the event's data are loaded together with its banks. If they are,
    // mBankLoadCount counts each bank that contains the event.
    const EventModel *oldEvent = lookup.oldVersion(mEvent);
    // The XOR leaves the flag set only if it differs between the versions. If it was switched on
    // and two banks contain the event, mBankLoadCount rises by 2, and the first increment loads
    // the data unless something else already keeps them loaded.
    if (oldEvent && (oldEvent->mFlags ^ mEvent.mFlags) & EventModel::PreloadWithBank)
        for (uint32_t i = 0; i < mEvent.mBankCount; ++i)
            result.note(mEvent.mFlags & EventModel::PreloadWithBank ? incrementBankLoadCount()
                                                                    : decrementBankLoadCount());
    for (int i = mLoadedSamples.count() - 1; i >= 0; --i)
    {
        // A copy, because the sample that owns the ID may be gone after its reference is released,
        // while releaseSamplesOfResource still compares with the ID.
        const Ref<WaveformResourceModel> id = mLoadedSamples[i]->waveform();
        if (const WaveformResourceModel *waveform = mRuntime.models().find(id); !waveform || lookup.contains(*waveform))
        {
            result.note(releaseSamplesOfResource(id));
            // Several entries may have gone. If entries 1 and 4 of five had this waveform, three
            // remain, `i` becomes 3, and the loop goes on with entry 2, the last one.
            i = std::min(i, mLoadedSamples.count());
        }
    }
    if (sampleLoadReferenceCount() > 0)
    {
        mCachedFacts &= ~HasStream; // resolveSamples sets this fact again if the event still plays a stream
        result.note(resolveSamples());
    }
    copyAuthoredFacts();
    return result;
}
