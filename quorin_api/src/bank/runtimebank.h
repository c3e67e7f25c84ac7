// A loaded bank: its models (the authored data of events, instruments and buses), their paths, and the bank's file,
// from which sample data is loaded later.
#pragma once
#include "bank/banksource.h"
#include "bank/radixtree.h"
#include "bank/soundtable.h"
#include "model/event.h"
#include "model/registry.h"

class RuntimeBankModel final : public RefCounted
{
public:
    enum LoadFlag : uint32_t
    {
        DecompressSamples = 0x2, // samples are decoded when they are loaded, not when they play
        NotEncrypted = 0x4,      // the sample banks aren't encrypted, although the host has set a key for its banks
        LiveUpdate = 0x1000,     // the authoring tool has sent the bank as a live update
        KeepHashes = 0x10000000  // reads mHashes, which only live updates need
    };
    enum BankFlag : uint32_t
    {
        KeepNames = 0x2,    // the names of the bank's sounds stay in memory
        HasHashes = 0x4,    // the file contains mHashes
        HasLiveUpdate = 0x8 // the file contains mDeletedModels, mMutedBuses, mUnmutedBuses and mRefreshedModels
    };
    // The hash of a model's content. The hash changes whenever the author changes the model.
    struct ModelHash
    {
        ZIRK_GUID id = {};
        uint32_t hash = 0;
        void serialize(BankStream &s) { s.serialize(id, hash); }
    };
    struct ModelRecord // the ID and type of a model
    {
        ZIRK_GUID id = {};
        ModelType type = ModelType::InputBus;
        void serialize(BankStream &s) { s.serialize(id, type); }
    };

    RuntimeBankModel(BankTag tag, uint32_t loadFlags) : mBankTag(tag), mLoadFlags(loadFlags) {}

    // Reads everything that follows the version in a bank file. Writing isn't supported.
    void serialize(BankStream &s);

    // Returns how the host can open the sound whose key has this hash (SoundTable::hashKey), or ZIRK_ERR_NOT_FOUND.
    ZIRK_RESULT getSoundInfo(uint64_t keyHash, SoundInfo *info) const;
    const uint32_t *findModelHash(const ZIRK_GUID &id) const; // null if the bank has no hash for the model
    bool isLiveUpdateBank() const { return mLoadFlags & LiveUpdate; }

    ZIRK_GUID mID = {};
    const BankTag mBankTag;
    const uint32_t mLoadFlags; // bits of LoadFlag
    BankFile mFile;
    BankModels mModels;
    Owned<RadixTree> mStringTable; // null if the bank contains no paths
    Owned<SoundTable> mSoundTable; // null if the bank contains no sounds for the host

    uint32_t mFileVersion = 0;        // format version of the file
    uint32_t mBankFlags = 0;          // bits of BankFlag
    bool mHasGlobalMasterBus = false; // the bank contains the mixer's master bus, not only the master tracks of events

    // For live update.
    DynamicArray<ModelHash> mHashes;                    // in the order of their IDs
    DynamicArray<ModelRecord> mDeletedModels;           // models that the author has deleted
    DynamicArray<ZIRK_GUID> mMutedBuses, mUnmutedBuses; // buses that the author has muted or unmuted in the tool
    DynamicArray<ModelRecord> mRefreshedModels;         // unchanged models whose playing objects must be updated
    ZIRK_GUID mPlatformInfo = {}; // ID of the platform for which the bank was built; zero if unknown

    class ShadowBank *mShadow = nullptr;         // the host's copy of the bank's state
    bool mIsRegistered = false;                  // whether the models are in the registry
    bool mIsLoadCancelled = false;               // an unload of the bank is queued. Guarded by the loader's lock
    DynamicArray<EventModel *> mDependentEvents; // events of other banks that play samples of this one

private:
    void readInfo(BankStream &s);
    void readInstruments(BankStream &s);
    void readTables(BankStream &s);
    void readLiveUpdate(BankStream &s);
};
