// An event runtime: it owns the engine, the loaded banks with their models (the authored data), and everything that
// plays, and updates them in each update pass (command/asyncmanager.h).
//
//     manager.cpp           creation, release and update
//     manager_banks.cpp     loading and unloading banks
//     manager_hotswap.cpp   live update: a tool changes models while they play
//     manager_settings.cpp  settings, callbacks, statistics, lookups
#pragma once
#include "bank/bankloader.h"
#include "command/asyncmanager.h"
#include "event/playbacksystem.h"
#include "manager/runtimetools.h"
#include "manager/shadowbank.h"
#include "model/eventapidata.h"
#include "model/registry.h"
#include "runtime/systemcallback.h"

#include <optional>

class Manager final : public Runtime, public ModelRegistry::Owner, public EventServices
{
public:
    // --- Creation and release, on the host's thread.
    static ZIRK_RESULT create(Manager **manager);
    ZIRK_RESULT init(int maxChannels, uint32_t flags, uint32_t engineFlags, void *extraDriverData);
    void refuseNewBanks(); // the first step of a release: from now on, loads of banks fail
    ZIRK_RESULT release(); // also deletes this object
    int maxChannels() const { return mMaxChannels; }

    // --- Runtime. command/runtime.h explains these functions.
    ZIRK_RESULT cacheClocks() override { return mPlayback->cacheMasterClock(); }
    ZIRK_RESULT applyDeferredCalls() override { return mPlayback->applyDeferredCalls(); }
    ZIRK_RESULT update(TimeStamp *timer) override;
    // `commandData`: what the callback gets besides its type, for example the bank that was unloaded.
    ZIRK_RESULT executeSystemCallback(uint32_t type, void *commandData = nullptr) override;
    bool isLoadingBanks() const override { return mBankLoader.isBusy() || mBanksWaitingForReaders > 0; }
    bool isLoadingSamples() const override { return mPlayback->mResourceLoader->isBusy(); }

    // --- Banks. addBank runs in the host's call and creates the bank's shadow. The other functions run in the update
    // pass.
    ZIRK_RESULT addBank(uint32_t *handle);
    ZIRK_RESULT startLoadBank(ShadowBank &shadow, const BankSource &source, uint32_t loadFlags);
    ZIRK_RESULT unloadBank(ShadowBank &shadow);          // if the bank is still in use, only queues the unload
    ZIRK_RESULT unloadAll();                             // unloads all banks, and ends all events first
    template <class Step> void eachBank(Step step) const // calls `step` with each bank whose load has begun
    {
        for (ShadowBank *shadow : mBanks)
            if (shadow->mBank)
                step(*shadow);
    }
    // Returns null if the bank isn't loaded.
    RuntimeBankModel *findBank(const ZIRK_GUID &id) const { return mRegisteredBanks.get(id); }

    // --- Live update: an authoring tool changes models while they play. In the update pass.
    ZIRK_RESULT receiveLiveUpdateBank(const char *path); // starts to load the bank that a tool has written to `path`
    bool isReceivingLiveUpdate() const { return mLiveUpdateLoader.isReading(); }

    // --- Lookups. The caller must hold the API lock.
    ZIRK_RESULT lookupID(const char *path, ZIRK_GUID *id);
    ZIRK_RESULT lookupPath(const ZIRK_GUID &id, char *path, int size, int *retrieved);
    // Finds a sound in the audio tables of the loaded banks. An audio table lists sounds that the host plays itself.
    // `key`: the name of the sound in its table.
    ZIRK_RESULT getSoundInfo(const char *key, ZIRK_QUORIN_SOUND_INFO *info);

    // --- Settings. Any thread, also before init.
    ZIRK_RESULT setAdvancedSettings(const ZIRK_QUORIN_ADVANCEDSETTINGS *settings);
    ZIRK_RESULT getAdvancedSettings(ZIRK_QUORIN_ADVANCEDSETTINGS *settings) const;
    ZIRK_RESULT setCallback(ZIRK_QUORIN_SYSTEM_CALLBACK callback, uint32_t mask);
    ZIRK_RESULT setUserData(void *userData);
    ZIRK_RESULT getUserData(void *&userData) const;
    ZIRK_RESULT getBufferUsage(ZIRK_QUORIN_BUFFER_USAGE &usage); // hold the API lock for this and the next function
    ZIRK_RESULT resetBufferUsage();
    ZIRK_QUORIN_MEMORY_USAGE memoryUsage() const; // needs memory tracking

    // --- Plugins. In the update pass.
    ZIRK_RESULT registerPlugin(const ZIRK_DSP_DESCRIPTION &description);
    ZIRK_RESULT unregisterPlugin(const char *name);

    // --- EventServices: what models need from the runtime. model/eventapidata.h explains these functions.
    const ModelRegistry &models() const override { return mModels; }
    std::optional<AsyncManager::EngineAndApiLockScope> enterLock() override;
    ZIRK_RESULT loadSampleData(WaveformResourceModel &waveform, BankTag bank, SampleReference **sample) override;
    ZIRK_RESULT addBankDependentEvent(EventModel &event, BankTag bank) override;
    void removeBankDependentEvent(EventModel &event, BankTag bank) override;

    // --- Listeners as the host has set them. Guarded by the API lock.
    struct ShadowListener
    {
        ZIRK_3D_ATTRIBUTES attributes = kDefaultPosition;
        ZIRK_VECTOR attenuationPosition = {}; // the distances to events are measured from here
        float weight = 1;                     // 0 to 1: how much the listener counts
    };
    int mNumListeners = 1;
    ShadowListener mListeners[kMaxListeners];

    ModelRegistry mModels;
    Owned<PlaybackSystem> mPlayback;
    Owned<RuntimeTools> mTools; // null if tools can't connect to this runtime
    // The bus into which all other buses play; null until its bank is loaded. Guarded by the API lock.
    MasterBusModel *mMasterBus = nullptr;

private:
    ZIRK_RESULT initServices(); // creates the update thread, the playback and the bank loader
    ZIRK_RESULT adoptEngineListener();
    void close(); // releases everything that this object owns

    // ModelRegistry::Owner. model/registry.h explains these functions.
    ZIRK_RESULT onRegistered(ModelBase &model, RuntimeBankModel &bank) override;
    ZIRK_RESULT onDuplicateModel(ModelBase &model, ModelBase &duplicate, RuntimeBankModel &bank) override;
    void onModelUnload(ModelBase &model) override;
    void afterModelUnload() override;
    BankModels *findOtherBank(const ModelBase &model, const BankModels &excluded) override;

    ZIRK_RESULT updateBanks(); // handles all loads and unloads that have ended since the last update pass
    ZIRK_RESULT finishLoadBank(RuntimeBankModel &bank); // called when the loader has read the bank
    ZIRK_RESULT registerBank(RuntimeBankModel &bank);   // makes the bank's models available to the host and to events
    ZIRK_RESULT setRegistered(RuntimeBankModel &bank, bool registered); // hold the API lock
    // Converts the models of an old bank to the newest version, see manager/bankfixups.h. `liveUpdate`: for a bank that
    // an authoring tool has sent, the models that this bank has changed; else null.
    ZIRK_RESULT convertToNewestVersion(RuntimeBankModel &bank, const HotSwapLookup *liveUpdate = nullptr);
    ZIRK_RESULT initEffects(RuntimeBankModel &bank); // fails if the bank needs a plugin that is missing
    static ZIRK_RESULT checkEventParameterIDs(const EventModel &event); // fails if two parameters have the same ID
    // Creates those global parameters of the bank that don't exist yet.
    ZIRK_RESULT instantiateGlobalParameters(const RuntimeBankModel &bank);
    void finishLoadBankShadow(ShadowBank &shadow, ZIRK_RESULT result); // stores the result of a load in the shadow
    ZIRK_RESULT unloadBankNow(ShadowBank &shadow);
    ZIRK_RESULT finishUnload(ShadowBank &shadow); // tells the host that the bank is unloaded, and deletes the shadow
    ShadowBank *findBankWithoutReaders() const;   // returns a bank whose unload can be finished now, or null
    // Removes the bank's models, except for those that other banks also contain.
    ZIRK_RESULT releaseBankModels(RuntimeBankModel &bank);
    ZIRK_RESULT fadeOutEngine(); // fades out everything that the engine plays
    // Whether other threads may still read data that the host has provided for the bank.
    bool isHostDataInUse(const RuntimeBankModel &bank) const;
    void destroyShadow(ShadowBank &shadow);
    RuntimeBankModel *findBank(BankTag tag) const;
    bool isLoaded(const ZIRK_GUID &id) const;
    template <class Find> ZIRK_RESULT searchBanks(Find find);
    void applySettingsDefaults();

    // Called when the loader has read a bank that a tool has sent. Applies the changes.
    void finishLiveUpdateBank(Owned<RuntimeBankModel> bank, ZIRK_RESULT result);
    ZIRK_RESULT checkLiveUpdateBank(const RuntimeBankModel &bank); // fails if the bank can't be applied during playback
    ZIRK_RESULT hotswapModels(RuntimeBankModel &bank); // replaces the loaded models, also in everything that plays
    // Updates mDeletedModelIDs: adds the models that the live update deletes, and removes those that it restores.
    ZIRK_RESULT processModelDeleteInfo(const RuntimeBankModel &bank);
    // Notes the bank's mRefreshedModels in `lookup`.
    ZIRK_RESULT processModelRefreshInfo(const RuntimeBankModel &bank, HotSwapLookup &lookup) const;
    ZIRK_RESULT removeDeletedModels(const RuntimeBankModel &bank);
    ZIRK_RESULT removeDeletedModel(ModelBase &model);
    // Removes models that an author has deleted. Call this before the bank's models are registered.
    void excludeDeletedModels(RuntimeBankModel &bank) const;
    void removeUnchangedWaveforms(RuntimeBankModel &bank) const; // removes those that are the same in a loaded bank
    void releaseHotswapBank(); // deletes mHotswapBank and the models that no other bank contains

    int mMaxChannels = 0;
    BankLoader mBankLoader;
    // Loads the banks that tools send for live updates. Separate from mBankLoader, so that a tool that stops in the
    // middle of a bank doesn't delay other banks.
    BankLoader mLiveUpdateLoader;
    IntrusiveList<ShadowBank> mBanks; // owned, the oldest first. Guarded by the API lock
    // The banks whose models are registered. If several of them know a path, the first one in the order of this map
    // counts. Guarded by the API lock.
    Map<ZIRK_GUID, RuntimeBankModel *> mRegisteredBanks;
    // The banks that were unloaded during the release of the runtime. Sounds that the host has created itself may play
    // from them until the engine is released.
    DynamicArray<SharedPtr<RuntimeBankModel>> mBanksOfHostSounds;
    // The number of banks whose unload waits because other threads still read data that the host has provided
    // (ShadowBank::mIsWaitingForReaders).
    std::atomic<int> mBanksWaitingForReaders = 0;
    BankTag mLastBankTag = 0;               // the number of the newest bank
    std::atomic<bool> mIsReleasing = false; // the release has begun: no bank may be loaded any more
    std::optional<AsyncManager::EngineAndApiLockScope>
        mModelRemovalLock; // exists from onModelUnload to afterModelUnload

    // Contains the models that live updates have added or changed. So the changes aren't lost when the models' own
    // banks are unloaded and loaded again.
    Owned<RuntimeBankModel> mHotswapBank;
    // Models that the author has deleted in a live update. They are left out of banks that are loaded later.
    Map<ZIRK_GUID, ModelType> mDeletedModelIDs;

    ZIRK_QUORIN_ADVANCEDSETTINGS mSettings = {};
    String mEncryptionKey;

    SystemCallback<ZIRK_QUORIN_SYSTEM_CALLBACK> mCallback;
};

template <> inline Manager *findObject<Manager>(uint32_t handle)
{
    return static_cast<Manager *>(runtimeOf(handle));
}
