// What a registered event has besides its model, and keeps when a live update replaces that: the sample data that are
// loaded for it, and the host's side.
//
// The data are there while somebody counts: instances, banks that load theirs, or the host.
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

// A hold on the data of one waveform.
class SampleReference
{
public:
    virtual ZIRK_RESULT removeReference(bool allowIdle) = 0; // may keep them for a while when that is allowed
    virtual LoadingState getLoadingState() = 0;
    virtual void retry() = 0;            // once more, if the load has failed
    virtual BankTag bankTag() const = 0; // where they come from; 0 for a file of its own
    virtual const ZIRK_GUID &waveform() const = 0;

protected:
    ~SampleReference() = default;
};

// What events need of the runtime that they are registered with.
class EventHost
{
public:
    virtual const ModelRegistry &models() const = 0;
    virtual ZIRK_RESULT enterLock() = 0; // the API lock
    virtual void leaveLock() = 0;
    // Of that bank if it has the waveform. Null when there is nothing to load.
    virtual ZIRK_RESULT loadSampleData(WaveformResourceModel &waveform, BankTag bank, SampleReference **sample) = 0;
    // Tells the event's API data when that bank goes.
    virtual ZIRK_RESULT addBankDependentEvent(EventModel &event, BankTag bank) = 0;
    virtual void removeBankDependentEvent(EventModel &event, BankTag bank) = 0;

protected:
    ~EventHost() = default;
};

class HotSwapLookup;

class EventModelAPIData
{
public:
    EventModelAPIData(EventModel &event, EventHost &host);
    ~EventModelAPIData();

    // On the update thread. What comes first loads the data, what goes last lets them go.
    ZIRK_RESULT incrementInstanceCount() { return increment(mInstanceCount); }
    ZIRK_RESULT decrementInstanceCount();
    ZIRK_RESULT incrementBankLoadCount() { return increment(mBankLoadCount); }
    ZIRK_RESULT decrementBankLoadCount();
    ZIRK_RESULT incrementEventLoadCount() { return increment(mEventLoadCount); }
    ZIRK_RESULT decrementEventLoadCount() { return decrement(mEventLoadCount, false); }
    int sampleLoadReferenceCount() const { return mInstanceCount + mBankLoadCount + std::max(mEventLoadCount, 0); }
    int eventLoadCount() const { return mEventLoadCount; }

    // At once on the host's thread, ahead of mEventLoadCount. ZIRK_ERR_RESOURCE_NOT_LOADED when there was no load.
    void incrementEventLoadCountShadow() { ++mEventLoadCountShadow; }
    ZIRK_RESULT decrementEventLoadCountShadow();
    int sampleLoadReferenceCountShadow() const { return mInstanceCount + mBankLoadCount + mEventLoadCountShadow; }

    // Of what is held: an error or a load under way decides. Only with the API lock, or on the update thread.
    LoadingState getSampleLoadingState() const;
    void retryFailedSamples();

    // Banks come and go.
    ZIRK_RESULT addOwnerBank(BankTag bank) { return mOwnerBanks.pushBack(bank); }
    ZIRK_RESULT removeOwnerBank(BankTag bank);
    BankTag ownerBank() const { return mOwnerBanks.isEmpty() ? 0 : mOwnerBanks[0]; } // whose samples come first
    ZIRK_RESULT removeDependentBank(BankTag bank);
    ZIRK_RESULT onBankLoaded(); // which may have brought what was missing
    // A live update has changed the event, or something that it plays.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    enum Answer : uint32_t // what was found out about the event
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
    std::atomic<uint32_t> mAnswers = 0; // changed with the API lock
    Owned<ModelShadow> mShadow;         // the host's event description. Guarded by the API lock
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
    void takeAnswers();

    EventModel &mEvent;
    EventHost &mHost;
    DynamicArray<BankTag> mOwnerBanks;     // that have the event
    DynamicArray<BankTag> mDependentBanks; // that have data for it
    DynamicArray<SampleReference *> mLoadedSamples;
    int mInstanceCount = 0;
    int mBankLoadCount = 0;
    int mEventLoadCount = 0; // below 0 when a callback has unloaded ahead of a load that still waits
    int mEventLoadCountShadow = 0;
};
