// The runtime state of an event model: its loaded sample data, and the host's event description. A live update doesn't
// change this state.
//
// Three things keep the sample data loaded: instances of the event, banks that load the data of their events, and calls
// of the host (EventDescription::loadSampleData). Each has a counter; the data are unloaded when all three are 0.
#pragma once
#include "command/asyncmanager.h"
#include "model/event.h"
#include "model/waveform.h"

enum class LoadingState : int32_t // the values of ZIRK_QUORIN_LOADING_STATE
{
    Unloading,
    Unloaded,
    Loading,
    Loaded,
    Error
};

// A reference to the loaded data of one waveform.
class SampleReference
{
public:
    // `mayStayLoaded`: unused data may stay in memory for a while, in case they are needed again.
    virtual ZIRK_RESULT removeReference(bool mayStayLoaded) = 0;
    virtual LoadingState getLoadingState() = 0;
    virtual void retryFailedLoad() = 0;            // loads again if loading has failed
    virtual BankTag bankTag() const = 0;           // the bank that contains the data; 0 for a separate file
    virtual const ZIRK_GUID &waveform() const = 0; // ID of the WaveformResourceModel

protected:
    ~SampleReference() = default;
};

// What event models need from the runtime.
class EventServices
{
public:
    virtual const ModelRegistry &models() const = 0;
    // Enters the API lock. The caller holds the lock as long as the returned object exists.
    virtual std::optional<AsyncManager::EngineAndApiLockScope> enterLock() = 0;
    // Loads the waveform's data from `bank` or, if it isn't there, from another bank. `sample` becomes null if no
    // loaded bank contains the data.
    virtual ZIRK_RESULT loadSampleData(WaveformResourceModel &waveform, BankTag bank, SampleReference **sample) = 0;
    // Notes that the event uses sample data of `bank`. When `bank` is unloaded, the runtime calls
    // EventModelAPIData::removeDependentBank.
    virtual ZIRK_RESULT addBankDependentEvent(EventModel &event, BankTag bank) = 0;
    virtual void removeBankDependentEvent(EventModel &event, BankTag bank) = 0; // undoes addBankDependentEvent

protected:
    ~EventServices() = default;
};

class HotSwapLookup;

// The runtime state of one event model, see the top of this file.
class EventModelAPIData
{
public:
    EventModelAPIData(EventModel &event, EventServices &runtime);
    ~EventModelAPIData();

    // These functions change the three counters: of instances (InstanceCount), of banks that load the data
    // (BankLoadCount), and of the host's calls (EventLoadCount). The first increment loads the data, and the last
    // decrement unloads them. Only for the update thread.
    ZIRK_RESULT incrementInstanceCount() { return increment(mInstanceCount); }
    ZIRK_RESULT decrementInstanceCount();
    ZIRK_RESULT incrementBankLoadCount() { return increment(mBankLoadCount); }
    ZIRK_RESULT decrementBankLoadCount();
    ZIRK_RESULT incrementEventLoadCount() { return increment(mEventLoadCount); }
    ZIRK_RESULT decrementEventLoadCount() { return decrement(mEventLoadCount, false); }
    // Returns the sum of the three counters. The sample data are loaded while it is above 0.
    int sampleLoadReferenceCount() const { return mInstanceCount + mBankLoadCount + std::max(mEventLoadCount, 0); }
    int eventLoadCount() const { return mEventLoadCount; }

    // The host's threads use this second counter of the host's calls. It changes during the call, and mEventLoadCount
    // only in the next update pass. The decrement fails with ZIRK_ERR_RESOURCE_NOT_LOADED if the host hasn't loaded the
    // data.
    void incrementEventLoadCountShadow() { ++mEventLoadCountShadow; }
    ZIRK_RESULT decrementEventLoadCountShadow();
    // Like sampleLoadReferenceCount, but includes the host's latest calls.
    int sampleLoadReferenceCountShadow() const { return mInstanceCount + mBankLoadCount + mEventLoadCountShadow; }

    // Returns the state of the first sample that is still loading or has failed; Loaded if there is none. Call this
    // with the API lock held, or on the update thread.
    LoadingState getSampleLoadingState() const;
    void retryFailedSamples();

    // Called when a bank that contains the event is loaded or unloaded.
    ZIRK_RESULT addOwnerBank(BankTag bank) { return mOwnerBanks.pushBack(bank); }
    ZIRK_RESULT removeOwnerBank(BankTag bank);
    // Returns the first loaded bank that contains the event. Sample data are loaded from this bank if possible.
    BankTag ownerBank() const { return mOwnerBanks.isEmpty() ? 0 : mOwnerBanks[0]; }
    ZIRK_RESULT removeDependentBank(BankTag bank); // `bank` contained sample data of the event, and is unloaded
    ZIRK_RESULT onBankLoaded();                    // loads sample data that were missing until now
    // Called after a live update, which may have changed the event or its instruments.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    enum CachedFact : uint32_t // facts about the event that are computed once
    {
        SamplesCreated = 0x1, // the event's sample data are loaded, or being loaded
        // One of the waveforms that must be ready when the event starts is a stream, so the event is scheduled with a
        // longer delay (EventModel::scheduleDelayMode). Only known while SamplesCreated is set.
        HasStream = 0x2,
        // What EventDescription::is3D, isStream and isOneshot return to the host. Each fact is known only if its Valid
        // flag is set.
        Is3D = 0x4,
        Is3DValid = 0x8,
        IsStream = 0x10,
        IsStreamValid = 0x20,
        IsOneshot = 0x40,
        IsOneshotValid = 0x80
    };
    std::atomic<uint32_t> mCachedFacts = 0; // a set of CachedFacts. Changed only with the API lock held
    Owned<ModelShadow> mShadow;             // state of the host's event description. Guarded by the API lock
    EventModel &event() const { return mEvent; }

private:
    ZIRK_RESULT increment(int &count); // `count` is one of the three counters
    ZIRK_RESULT decrement(int &count, bool mayStayLoaded);
    ZIRK_RESULT createLoadedSamples(); // loads the data of all samples
    ZIRK_RESULT resolveSamples();      // drops samples whose data were unloaded, and loads all that are missing
    ZIRK_RESULT loadMissingSamples();  // loads the waveforms of the event that mLoadedSamples doesn't contain
    // Does nothing if one of the first `oldSampleCount` elements of mLoadedSamples has the waveform already.
    ZIRK_RESULT loadWaveform(const Ref<WaveformResourceModel> &id, int oldSampleCount);
    ZIRK_RESULT releaseLoadedSamples(bool mayStayLoaded);
    ZIRK_RESULT addDependentBank(BankTag bank); // notes that `bank` contains sample data of the event
    ZIRK_RESULT replaceLostSamples();           // after a bank was unloaded: loads its sample data from other banks
    ZIRK_RESULT releaseSamplesOfResource(const ZIRK_GUID &waveform); // releases the data of one waveform
    void copyAuthoredFacts();                                        // from the event model to mCachedFacts

    EventModel &mEvent;
    EventServices &mRuntime;
    DynamicArray<BankTag> mOwnerBanks;     // banks that contain the event
    DynamicArray<BankTag> mDependentBanks; // other banks on which the event depends: they contain its sample data
    // At least one for each waveform that isn't streamed. The data may still be loading.
    DynamicArray<SampleReference *> mLoadedSamples;
    int mInstanceCount = 0; // instances of the event, which may not have started yet
    int mBankLoadCount = 0; // banks that load the data of their events
    // The host's calls of EventDescription::loadSampleData, minus the unloads. Below 0 if the host has unloaded the
    // data in a callback while its load is still queued.
    int mEventLoadCount = 0;
    // The same count for the host's threads. It includes calls that the update thread has not processed yet.
    int mEventLoadCountShadow = 0;
};
