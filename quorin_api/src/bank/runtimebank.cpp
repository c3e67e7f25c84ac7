// Reads the contents of a bank file. The file consists of chunks with IDs of four letters. Most chunks contain all
// models of one type. A BankScope opens the next chunk that has the given ID, and closes this chunk at the end of the
// C++ scope.
#include "bank/runtimebank.h"

#include "model/effect.h"
#include "model/event.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/snapshot.h"
#include "model/timeline.h"
#include "model/vca.h"
#include "runtime/debug.h"

// The lists of models have this order in every file. Files of older versions lack some lists.
void RuntimeBankModel::serialize(BankStream &s)
{
    s.mBank = this;
    const BankScope body{s, "LIST", "PROJ"};
    readInfo(s);
    mModels.read<InputBusModel>(s, "IBSS");
    mModels.read<GroupBusModel>(s, "GBSS");
    mModels.read<ReturnBusModel>(s, "RBSS");
    if (s.mVersion >= 140)
        mModels.read<OutputPortModel>(s, "PRTS");
    mModels.read<MasterBusModel>(s, "MBSS");
    for (const MasterBusModel *bus : mModels.all<MasterBusModel>())
        mHasGlobalMasterBus |= bus->isGlobal(); // false for the master tracks of events
    mModels.read<BuiltInEffectModel>(s, "BEFX");
    mModels.read<PluginEffectModel>(s, "PEFX");
    mModels.read<SendEffectModel>(s, "SEFX");
    mModels.read<SideChainEffectModel>(s, "SCFX");
    if (s.mVersion >= 145)
        mModels.read<SpectralSideChainEffectModel>(s, "SSFX");
    mModels.read<VCAModel>(s, "VCAS");
    mModels.read<EventModel>(s, "EVTS");
    mModels.read<TimelineModel>(s, "TLNS");
    mModels.read<ParameterLayoutModel>(s, "PMLS");
    mModels.read<ParameterModel>(s, "PRMS");
    mModels.read<ControllerModel>(s, "CTRS");
    mModels.read<CurveModel>(s, "CRVS");
    mModels.read<MappingModel>(s, "MPGS");
    readInstruments(s);
    if (s.mVersion < 60)
    {
        const BankScope skippedList{s, "LIST", "SUBS"};
    }
    if (s.mVersion >= 81)
        mModels.read<LooseWaveformResourceModel>(s, "LWVS");
    mModels.read<BankWaveformResourceModel>(s, "WAVS");
    mModels.read<SnapshotModel>(s, "SNAS");
    mModels.readList(s, "MODS", ModelType::Modulator,
                     [](BankStream &stream) -> Owned<ModelBase> { return ModulatorModel::read(stream); });
    readTables(s);
    readLiveUpdate(s);
}

// Reads the ID and the flags of the bank.
void RuntimeBankModel::readInfo(BankStream &s)
{
    const BankScope chunk{s, "BNKI"};
    mFileVersion = s.mVersion;
    s.serialize(mID);
    if (s.mVersion >= 55)
        s.skipObsolete(8);
    if (s.mVersion >= 65)
        s.skipObsolete(4); // the number of events in the bank
    s.serializeSince(77, mBankFlags);
}

void RuntimeBankModel::readInstruments(BankStream &s)
{
    mModels.read<MultiInstrumentModel>(s, "MUIS");
    mModels.read<ScattererInstrumentModel>(s, "SPIS");
    mModels.read<ProgrammerInstrumentModel>(s, "PRIS");
    mModels.read<EventInstrumentModel>(s, "EVIS");
    mModels.read<WaveformInstrumentModel>(s, "WAIS");
    mModels.read<EffectInstrumentModel>(s, "EFIS");
    if (s.mVersion >= 119)
        mModels.read<CommandInstrumentModel>(s, "CMDS");
    if (s.mVersion >= 129)
        mModels.read<SilenceInstrumentModel>(s, "SLNS");
}

// Reads where the sample banks are in the file, the paths of the bank's objects, and the sounds that the host can find
// by a key.
void RuntimeBankModel::readTables(BankStream &s)
{
    if (const BankScope chunk{s, "SNDH"}; chunk && chunk.size())
        mFile.serializeSoundBankOffsets(s);
    if (const BankScope chunk{s, "STDT"}; chunk && chunk.size())
    {
        mStringTable = make<RadixTree>();
        s.check(mStringTable != nullptr, "_memory", ZIRK_ERR_NO_MEMORY);
        if (mStringTable)
            s.serialize(*mStringTable);
        if (s.mResult != ZIRK_OK) // a search in an incomplete table could crash
            mStringTable.reset();
    }
    if (s.mVersion < 45)
        return;
    const BankScope chunk{s, "STBL"};
    if (!chunk || !chunk.size())
        return;
    uint32_t type = 0; // format of the sound table: 1 is the only format that can be read
    s.serialize(type);
    if (s.mResult == ZIRK_OK && type == 0)
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "RuntimeBankModel", "serializeSoundTable",
                 "Unsupported sound table type (%d)\n", int(type));
        s.require(false);
    }
    if (type > 1) // a table of an unknown type is ignored: events play without it
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "RuntimeBankModel", "serializeSoundTable",
                 "Skipping unknown sound table type (%d) and continuing loading.\n", int(type));
    if (type != 1)
        return;
    mSoundTable = make<SoundTable>();
    s.check(mSoundTable != nullptr, "_memory", ZIRK_ERR_NO_MEMORY);
    if (mSoundTable)
        s.serialize(*mSoundTable);
    if (s.mResult != ZIRK_OK)
        mSoundTable.reset();
}

// Reads what only live updates need: the hashes of the models, and what the author has deleted or muted.
void RuntimeBankModel::readLiveUpdate(BankStream &s)
{
    const bool hasLiveUpdateLists = isLiveUpdateBank() && mBankFlags & HasLiveUpdate;
    const auto readChunk = [&](uint32_t firstVersion, const char *id, bool isWanted, auto &...lists)
    {
        if (s.mVersion < firstVersion)
            return;
        const BankScope scope{s, id};
        if (isWanted)
            s.serialize(lists...);
    };
    readChunk(89, "HASH", mLoadFlags & KeepHashes && mBankFlags & HasHashes, mHashes);
    readChunk(93, "DEL ", hasLiveUpdateLists, mDeletedModels);
    readChunk(95, "MUTE", hasLiveUpdateLists, mMutedBuses, mUnmutedBuses);
    readChunk(98, "REFI", hasLiveUpdateLists, mRefreshedModels);

    if (s.mVersion < 120)
        return;
    const BankScope platform{s, "PLAT"};
    if (platform && platform.size())
        s.serialize(mPlatformInfo);
}

ZIRK_RESULT RuntimeBankModel::getSoundInfo(uint64_t keyHash, SoundInfo *info) const
{
    const int subsound = mSoundTable ? mSoundTable->find(keyHash) : -1;
    ZIRK_REQUIRE(subsound >= 0, ZIRK_ERR_NOT_FOUND);
    const uint32_t flags = mSoundTable->mModeFlags;
    const ZIRK_MODE mode = (flags & SoundTable::Stream ? ZIRK_CREATESTREAM : 0) |
                           (flags & SoundTable::Sample ? ZIRK_CREATESAMPLE : 0) |
                           (flags & SoundTable::CompressedSample ? ZIRK_CREATECOMPRESSEDSAMPLE : 0);
    ZIRK_TRY(mFile.getSoundInfo(nullptr, mode, mSoundTable->mSoundBankIndex, uint32_t(subsound), BankFile::Host, info));
    return ZIRK_OK;
}

const uint32_t *RuntimeBankModel::findModelHash(const ZIRK_GUID &id) const
{
    const auto isEarlier = [](const ModelHash &each, const ZIRK_GUID &other) { return isBefore(each.id, other); };
    const auto found = std::lower_bound(mHashes.begin(), mHashes.end(), id, isEarlier);
    return found != mHashes.end() && found->id == id ? &found->hash : nullptr;
}

BankTag getSourceBankTag(const WaveformSource &source)
{
    return source.mBank ? source.mBank->mBankTag : 0;
}
