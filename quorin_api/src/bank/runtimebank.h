// A loaded bank: its models, the paths of its events and buses, and its file, from which sample data are loaded later.
#pragma once
#include "bank/banksource.h"
#include "bank/radixtree.h"
#include "bank/soundtable.h"
#include "model/event.h"
#include "model/registry.h"

class RuntimeBankModel final : public ModelBase
{
public:
    enum LoadFlag : uint32_t
    {
        DecompressSamples = 0x2, // decodes samples while loading that would otherwise be decoded during playback
        NotEnciphered = 0x4,
        LiveUpdate = 0x1000, // an author's tool has sent it
        KeepHashes = 0x10000000
    };
    enum BankFlag : uint32_t
    {
        KeepNames = 0x2, // of its sounds
        HasHashes = 0x4,
        HasLiveUpdate = 0x8
    };
    struct ModelHash
    {
        ZIRK_GUID id = {};
        uint32_t hash = 0;
        void serialize(BankStream &s) { s.serialize(id, hash); }
    };
    struct ModelRecord
    {
        ZIRK_GUID id = {};
        ModelType type = ModelType::InputBus;
        void serialize(BankStream &s) { s.serialize(id, type); }
    };

    RuntimeBankModel(BankTag tag, uint32_t loadFlags)
        : ModelBase(ModelType::RuntimeBank), mBankTag(tag), mLoadFlags(loadFlags)
    {
    }

    // Reads the body of a bank file, after its version. Writing isn't supported.
    void serialize(BankStream &s) override;

    // Finds a sound for the host by its key. ZIRK_ERR_NOT_FOUND if the bank has none with that key.
    ZIRK_RESULT getSoundInfo(uint64_t key, SoundInfo *info) const;
    const uint32_t *findModelHash(const ZIRK_GUID &id) const; // null when it has none
    bool isLiveUpdateBank() const { return mLoadFlags & LiveUpdate; }

    const BankTag mBankTag;
    const uint32_t mLoadFlags;
    BankFile mFile;
    BankModels mModels;
    Owned<RadixTree> mStringTable; // null without paths
    Owned<SoundTable> mSoundTable; // null without sounds for the host

    uint32_t mFileVersion = 0;
    uint32_t mBankFlags = 0;
    bool mHasGlobalMasterBus = false;

    // For live update.
    DynamicArray<ModelHash> mHashes; // in the order of their IDs
    DynamicArray<ModelRecord> mDeleted;
    DynamicArray<ZIRK_GUID> mMarked, mUnmarked;
    ZIRK_GUID mPlatformInfo = {}; // null if the bank names none

    class ShadowBank *mShadow = nullptr; // the host's view of the bank
    bool mIsRegistered = false;          // its models are in the registry
    bool mIsLoadCancelled = false;       // an unload is queued, so the load is cancelled. Guarded by the loader's lock
    DynamicArray<EventModel *> mDependentEvents; // events of other banks that play samples of this one

private:
    void readInfo(BankStream &s);
    void readInstruments(BankStream &s);
    void readTables(BankStream &s);
    void readLiveUpdate(BankStream &s);
};
