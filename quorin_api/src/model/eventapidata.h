// The runtime state of a registered event, which stays when a live update replaces the model's content: the loaded
// sample data and the host's event description.
//
// The data stay loaded as long as one of three counts is above 0: instances, banks that load the data of their
// events, or the host's own loads.
#pragma once
#include "model/event.h"
#include "model/waveform.h"

enum class LoadingState : int32_t // as ZIRK_QUORIN_LOADING_STATE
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
    virtual ZIRK_RESULT removeReference(bool allowIdle) = 0; // `allowIdle`: the data may stay in the idle pool
    virtual LoadingState getLoadingState() = 0;
    virtual void retry() = 0;            // loads again after a failure
    virtual BankTag bankTag() const = 0; // the bank that holds the data; 0 for a separate file
    virtual const ZIRK_GUID &waveform() const = 0;

protected:
    ~SampleReference() = default;
};

// What registered events need from their runtime.
class EventServices
{
public:
    virtual const ModelRegistry &models() const = 0;
    virtual ZIRK_RESULT enterLock() = 0; // the API lock
    virtual void leaveLock() = 0;
    // Loads the data from that bank if it has the waveform, otherwise from another. Null if there is nothing to load.
    virtual ZIRK_RESULT loadSampleData(WaveformResourceModel &waveform, BankTag bank, SampleReference **sample) = 0;
    // Makes the runtime call removeDependentBank on the event's API data when that bank is unloaded.
    virtual ZIRK_RESULT addBankDependentEvent(EventModel &event, BankTag bank) = 0;
    virtual void removeBankDependentEvent(EventModel &event, BankTag bank) = 0;

protected:
    ~EventServices() = default;
};

class HotSwapLookup;

class EventModelAPIData
{
public:
    EventModelAPIData(EventModel &event, EventServices &host);
    ~EventModelAPIData();

    // On the update thread. The first increment loads the data, the last decrement releases them.
    ZIRK_RESULT incrementInstanceCount() { return increment(mInstanceCount); }
    ZIRK_RESULT decrementInstanceCount();
    ZIRK_RESULT incrementBankLoadCount() { return increment(mBankLoadCount); }
    ZIRK_RESULT decrementBankLoadCount();
    ZIRK_RESULT incrementEventLoadCount() { return increment(mEventLoadCount); }
    ZIRK_RESULT decrementEventLoadCount() { return decrement(mEventLoadCount, false); }
    int sampleLoadReferenceCount() const { return mInstanceCount + mBankLoadCount + std::max(mEventLoadCount, 0); }
    int eventLoadCount() const { return mEventLoadCount; }

    // The host's own count, which changes at once on the host's thread; mEventLoadCount follows in the next pass.
    // ZIRK_ERR_RESOURCE_NOT_LOADED if the host hasn't loaded anything.
    void incrementEventLoadCountShadow() { ++mEventLoadCountShadow; }
    ZIRK_RESULT decrementEventLoadCountShadow();
    int sampleLoadReferenceCountShadow() const { return mInstanceCount + mBankLoadCount + mEventLoadCountShadow; }

    // The state of all samples together: if one is loading or has failed, its state counts. Needs the API lock, or the
    // update thread.
    LoadingState getSampleLoadingState() const;
    void retryFailedSamples();

    // Called when banks are loaded and unloaded.
    ZIRK_RESULT addOwnerBank(BankTag bank) { return mOwnerBanks.pushBack(bank); }
    ZIRK_RESULT removeOwnerBank(BankTag bank);
    BankTag ownerBank() const { return mOwnerBanks.isEmpty() ? 0 : mOwnerBanks[0]; } // whose sample data are preferred
    ZIRK_RESULT removeDependentBank(BankTag bank);
    ZIRK_RESULT onBankLoaded(); // the bank may have brought missing sample data
    // A live update has changed the event, or something that it plays.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    enum CachedFact : uint32_t // cached facts about the event
    {
        SamplesCreated = 0x1,
        HasStream = 0x2,
        Is3D = 0x4,
        Is3DValid = 0x8,
        IsStream = 0x10,
        IsStreamValid = 0x20,
        IsOneshot = 0x40,
        IsOneshotValid = 0x80
    };
    std::atomic<uint32_t> mCachedFacts = 0; // changed with the API lock
    Owned<ModelShadow> mShadow;             // the host's event description. Guarded by the API lock
    EventModel &event() const { return mEvent; }

private:
    ZIRK_RESULT increment(int &count);
    ZIRK_RESULT decrement(int &count, bool allowIdle);
    ZIRK_RESULT createLoadedSamples();
    ZIRK_RESULT resolveSamples();
    ZIRK_RESULT loadMissing();
    ZIRK_RESULT load(const Ref<WaveformResourceModel> &id, int known);
    ZIRK_RESULT releaseLoadedSamples(bool allowIdle);
    ZIRK_RESULT addDependentBank(BankTag bank);
    ZIRK_RESULT replaceLostSamples();
    ZIRK_RESULT releaseSamplesOfResource(const ZIRK_GUID &waveform);
    void copyAuthoredFacts();

    EventModel &mEvent;
    EventServices &mRuntime;
    DynamicArray<BankTag> mOwnerBanks;     // banks that contain the event
    DynamicArray<BankTag> mDependentBanks; // other banks that hold sample data for it
    DynamicArray<SampleReference *> mLoadedSamples;
    int mInstanceCount = 0;
    int mBankLoadCount = 0;
    int mEventLoadCount = 0; // below 0 if a host callback has unloaded data while the load is still queued
    int mEventLoadCountShadow = 0;
};
