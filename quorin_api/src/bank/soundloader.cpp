// While another thread opens a sound or reads its file, a release of the sound would have to wait for that thread. So
// the release is postponed ("pending"), and each update pass tries again to release the sound.
#include "bank/soundloader.h"

#include "runtime/debug.h"
#include "runtime/firstfailure.h"
#include "sound/soundi.h"
#include "system/systemi.h"
#include "zirk.hpp"

ZIRK_RESULT SoundLoader::init(ZIRK::System *system)
{
    ZIRK_CHECK(!mSystem);
    mSystem = system;
    return ZIRK_OK;
}

static ZIRK_MODE getModeFlag(WaveformLoadingMode mode)
{
    switch (mode)
    {
    case WaveformLoadingMode::CompressedSample:
        return ZIRK_CREATECOMPRESSEDSAMPLE;
    case WaveformLoadingMode::Sample:
        return ZIRK_CREATESAMPLE;
    case WaveformLoadingMode::Stream:
        return ZIRK_CREATESTREAM;
    default:
        ZIRK_CHECK_TEXT(false, "false");
        return 0;
    }
}

ZIRK_RESULT SoundLoader::loadSound(const WaveformResourceModel &waveform, const WaveformSource *source, File *file,
                                   uint32_t startTicks, bool nonBlocking, ZIRK::Sound **sound) const
{
    ZIRK_MODE mode = getModeFlag(waveform.mLoadingMode) | ZIRK_LOOP_NORMAL | ZIRK_NO_TAGS;
    if (nonBlocking)
        mode |= ZIRK_NONBLOCKING;
    SoundInfo info;
    if (source)
    {
        const RuntimeBankModel *bank = source->mBank;
        ZIRK_ASSERT(bank, ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(int(source->mSoundBankIndex) >= 0, "soundBankIndex >= 0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(int(source->mSubsoundIndex) >= 0, "subsoundIndex >= 0", ZIRK_ERR_INTERNAL_FAULT);
        if (mode & ZIRK_CREATECOMPRESSEDSAMPLE && bank->mLoadFlags & RuntimeBankModel::DecompressSamples)
            mode ^= ZIRK_CREATECOMPRESSEDSAMPLE | ZIRK_CREATESAMPLE; // decode now, not while the sample plays
        if (!(bank->mBankFlags & RuntimeBankModel::KeepNames))
            mode |= ZIRK_NO_NAME;
        // Only streams are opened with `nonBlocking`.
        const BankFile::Opener opener = nonBlocking ? BankFile::Streams : BankFile::SampleThread;
        ZIRK_TRY(bank->mFile.getSoundInfo(file, mode, source->mSoundBankIndex, source->mSubsoundIndex, opener, &info));
    }
    else
    {
        const auto *looseWaveform = modelAs<const LooseWaveformResourceModel>(&waveform);
        ZIRK_REQUIRE(looseWaveform, ZIRK_ERR_NOT_SUPPORTED);
        info.nameOrData = looseWaveform->mPath.text();
        info.mode = mode | ZIRK_MPEG_SEARCH | ZIRK_ACCURATE_LENGTH;
        info.exinfo.cbsize = sizeof(info.exinfo);
    }
    info.exinfo.initialseekposition = startTicks / 48; // 48 ticks are a millisecond
    info.exinfo.initialseekpostype = ZIRK_TIMEUNIT_MS;
    return mSystem->createSound(info.nameOrData, info.mode, &info.exinfo, sound);
}

ZIRK_RESULT SoundLoader::copyDataOutOfBank(ZIRK::Sound *sound) const
{
    SystemLockScope scope;
    SystemI *system;
    SoundI *object;
    ZIRK_TRY(SystemI::validate(mSystem, &system, &scope));
    ZIRK_TRY(SoundI::validate(sound, &object, nullptr));
    return object->copyDataFromHost();
}

// Returns false if another thread is still opening or reading the sound.
static bool canReleaseWithoutWaiting(ZIRK::Sound *sound)
{
    ZIRK_OPENSTATE state = ZIRK_OPENSTATE_ERROR;
    bool isReading = false;
    sound->getOpenState(&state, nullptr, nullptr, &isReading);
    return !isReading && (state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_ERROR);
}

ZIRK_RESULT SoundLoader::releaseSound(ZIRK::Sound *sound, const RuntimeBankModel *bank)
{
    if (!sound)
        return ZIRK_OK;
    if (!canReleaseWithoutWaiting(sound))
        return mPostponedReleases.pushBack({sound, bank});
    ZIRK_TRY(sound->release());
    return ZIRK_OK;
}

ZIRK_RESULT SoundLoader::releasePendingSounds(bool force)
{
    FirstFailure result;
    for (int i = mPostponedReleases.count() - 1; i >= 0; --i)
    {
        const PostponedRelease postponed = mPostponedReleases[i];
        if (!force && !canReleaseWithoutWaiting(postponed.sound))
            continue;
        mPostponedReleases.removeAt(i);
        result.note(postponed.sound->release());
    }
    return result;
}
