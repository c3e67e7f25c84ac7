#include "music/dls_bank.h"
#include "codec/decoders.h"
#include "core/systemcore.h"
#include "file/file.h"
#include "music/music.h"
#include "runtime/disk.h"
#include "runtime/memory_tracking.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cmath>

ZIRK_RESULT DLSBank::findOrCreate(SystemCore *system, const char *name, DLSBank **result)
{
    SystemCrit listLock(system, CRIT_SAMPLEBANK);
    for (DLSBank *bank : system->mDLSBanks)
        if (ZIRK_strcmp(bank->mName.get(), name) == 0)
        {
            ++bank->mNumSongs;
            *result = bank;
            return ZIRK_OK;
        }
    Owned<DLSBank> newBank = make<DLSBank>();
    ZIRK_REQUIRE(newBank, ZIRK_ERR_NO_MEMORY);
    newBank->mSystem = system;
    newBank->mName.reset(ZIRK_strdup(name));
    ZIRK_REQUIRE(newBank->mName, ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(newBank->mLoadLock.create());
    ZIRK_TRY(system->mDLSBanks.pushBack(newBank.get()));
    newBank->mNumSongs = 1;
    *result = newBank.release();
    return ZIRK_OK;
}

ZIRK_RESULT DLSBank::acquire(SystemCore *system, const char *name, bool ignoreHostFileCallbacks, DLSBank **bank)
{
    // The songs share this memory, so memory tracking must not count it for one of them.
    const MemoryTracking::ThreadOwnerScope withoutOwner(nullptr);
    DLSBank *sharedBank = nullptr;
    ZIRK_TRY(findOrCreate(system, name, &sharedBank));
    const ZIRK_RESULT result = sharedBank->openOnce(ignoreHostFileCallbacks);
    if (result != ZIRK_OK)
    {
        sharedBank->release();
        return result == ZIRK_ERR_FILE_MISSING ? ZIRK_ERR_PLUGIN_NEEDS_RESOURCE : result;
    }
    *bank = sharedBank;
    return ZIRK_OK;
}

bool DLSBank::removeSong()
{
    const SystemCrit listLock(mSystem, CRIT_SAMPLEBANK);
    if (--mNumSongs)
        return false;
    IntrusiveList<DLSBank>::unlink(this);
    return true;
}

void DLSBank::release()
{
    if (removeSong())
        PoolDelete()(this);
}

DLSBank::~DLSBank()
{
    for (int i = 0; mSamples && i < waves().count(); ++i)
        if (MusicSample *const sample = mSamples[i])
            PoolDelete()(sample);
    if (mCodec)
        mCodec->release();
}

ZIRK_RESULT DLSBank::openOnce(bool ignoreHostFileCallbacks)
{
    const DiskLoan loan; // lets the owner of mLoadLock read, even if this thread has reserved the disk
    const CritScope loadLock(mLoadLock);
    if (!std::exchange(mHasTriedToOpen, true))
        mOpenResult = open(ignoreHostFileCallbacks);
    return mOpenResult;
}

// Opens the file, and reads the lists of instruments and waves. The file stays open, because the next song may need
// other waves.
ZIRK_RESULT DLSBank::open(bool ignoreHostFileCallbacks)
{
    ZIRK_CREATESOUNDEXINFO info = {};
    info.ignoresetfilesystem = ignoreHostFileCallbacks;
    File *file = nullptr;
    bool isNetworkFile = false;
    ZIRK_TRY(mSystem->createDiskFile(mName.get(), &info, &file, &isNetworkFile));
    Owned<File> ownedFile(file);
    const ZIRK_RESULT fileResult = file->open(mName.get(), 0, 0, nullptr);
    ZIRK_REQUIRE(fileResult == ZIRK_OK, fileResult);

    Codec *codec = nullptr;
    ZIRK_TRY(Codec::create(*CodecDLS::getDescription(), mSystem, &codec));
    mCodec = static_cast<CodecDLS *>(codec);
    mCodec->mFile = ownedFile.release();
    ZIRK_REQUIRE_OK(mCodec->mDescription.open(mCodec, ZIRK_OPENONLY, nullptr));
    // prepareDecoding() needs the format of the first wave. It then raises the values in `widestFormat`, such as the
    // number of channels, to the highest ones of all waves. This function doesn't need these highest values.
    ZIRK_CODEC_WAVEFORMAT widestFormat = waves().first().getFormat();
    ZIRK_TRY(prepareDecoding(*mCodec, &widestFormat));
    mSamples = makeArray<std::atomic<MusicSample *>>(uint64_t(waves().count()));
    return mSamples ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
}

void DLSBank::loadWaves(const bool *isNeeded)
{
    const MemoryTracking::ThreadOwnerScope withoutOwner(nullptr);
    const DiskLoan loan; // for the same reason as in openOnce()
    const CritScope loadLock(mLoadLock);
    for (int i = 0; i < waves().count(); ++i)
        if (isNeeded[i] && !mSamples[i])
            mSamples[i] = loadWave(i).release();
}

Owned<MusicSample> DLSBank::loadWave(int index)
{
    const ZIRK_CODEC_WAVEFORMAT format = waves()[index].getFormat();
    ZIRK_REQUIRE(waves()[index].isPlayable() && format.channels <= MusicSource::kMaxChannels, nullptr);
    Owned<MusicSample> sample = make<MusicSample>();
    ZIRK_REQUIRE(sample && sample->allocate(format.format, format.channels, format.lengthpcm) == ZIRK_OK, nullptr);
    sample->mDefaultFrequency = float(format.frequency);
    if (format.mode & ZIRK_LOOP_NORMAL)
        sample->setLoop(ZIRK_LOOP_NORMAL, format.loopstart, format.loopend - format.loopstart + 1);
    uint32_t framesRead = 0; // may be less than the length, if the file is truncated
    if (mCodec->setPosition(index, 0, ZIRK_TIMEUNIT_PCM) == ZIRK_OK)
        mCodec->read(sample->data(), format.lengthpcm, &framesRead);
    // One NaN or infinite sample could silence the whole mix until the system is closed.
    if (format.format == ZIRK_SOUND_FORMAT_PCMFLOAT)
        std::replace_if(
            reinterpret_cast<float *>(sample->data()),
            reinterpret_cast<float *>(sample->data()) + size_t(framesRead) * size_t(format.channels),
            [](float value) { return !std::isfinite(value); }, 0.0f);
    return framesRead ? std::move(sample) : nullptr;
}

MusicSample *DLSBank::wave(uint32_t index) const
{
    return index < uint32_t(waves().count()) ? mSamples[index].load(std::memory_order_acquire) : nullptr;
}
