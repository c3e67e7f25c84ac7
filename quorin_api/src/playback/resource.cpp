#include "playback/resource.h"

#include "bank/resourceloader.h"
#include "model/instrument.h"
#include "model/registry.h"
#include "playback/effect.h"
#include "playback/playbackcore.h"
#include "playback/programmersounds.h"
#include "runtime/debug.h"
#include "runtime/disk.h"
#include "runtime/formatarg.h"
#include "runtime/os.h"
#include "sound/mode.h"
#include "sound/soundi.h"

namespace
{
// Sets `ready` to true if the engine has opened the sound, and to false while it is still opening. Fails if the sound
// couldn't be opened.
ZIRK_RESULT checkOpenState(ZIRK::Sound &sound, bool *ready)
{
    ZIRK_OPENSTATE state;
    ZIRK_TRY(sound.getOpenState(&state, nullptr, nullptr, nullptr));
    ZIRK_ASSERT_TEXT(state != ZIRK_OPENSTATE_ERROR, "false", ZIRK_ERR_INTERNAL_FAULT);
    *ready = state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_PLAYING;
    return ZIRK_OK;
}

bool isOpening(ZIRK::Sound *sound)
{
    SoundI *object;
    return SoundI::validate(sound, &object, nullptr) == ZIRK_OK && object->isOpening();
}

void waitUntilOpen(ZIRK::Sound *sound)
{
    const DiskLoan loan; // lets the engine read files meanwhile, even if this thread has called SetDiskBusy
    while (isOpening(sound))
        ZIRK_OS_Time_Sleep(1);
}

// Like waitUntilOpen, but also waits for a stream that is open but still seeks.
void waitUntilReady(ZIRK::Sound *sound)
{
    const DiskLoan loan; // as in waitUntilOpen()
    SoundI *object;
    while (SoundI::validate(sound, &object, nullptr) == ZIRK_OK &&
           (object->isOpening() || object->openState() == ZIRK_OPENSTATE_SETPOSITION))
        ZIRK_OS_Time_Sleep(1);
}

// Returns the first subsound if there are any, otherwise the sound itself.
ZIRK_RESULT getSoundToPlay(ZIRK::Sound &sound, ZIRK::Sound **soundToPlay)
{
    int count;
    ZIRK_TRY(sound.getNumSubSounds(&count));
    if (count > 0)
        return sound.getSubSound(0, soundToPlay);
    *soundToPlay = &sound;
    return ZIRK_OK;
}

// The base class of all resources that play a sound of the engine, that is, of all but effects.
class SoundResource : public PlayedResource
{
public:
    using PlayedResource::PlayedResource;

    ZIRK_RESULT getInfo(ResourceInfo *info) override
    {
        ZIRK::Sound *sound = soundToPlay();
        ZIRK_REQUIRE(sound, ZIRK_ERR_RESOURCE_NOT_LOADED);
        info->sound = sound;
        ZIRK_TRY(sound->getDefaults(&info->defaultFrequency, nullptr));
        ZIRK_TRY(sound->getLength(&info->length, ZIRK_TIMEUNIT_PCM));
        return sound->getLoopPoints(&info->loopStart, ZIRK_TIMEUNIT_PCM, &info->loopEnd, ZIRK_TIMEUNIT_PCM);
    }

    ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority, ZIRK::Channel **channel) override
    {
        ZIRK::Sound *sound = soundToPlay();
        ZIRK_REQUIRE(sound, ZIRK_ERR_RESOURCE_NOT_LOADED);
        // Sets the priority before the channel starts. Otherwise, the new channel could steal the voice of a more
        // important channel.
        float frequency;
        ZIRK_TRY(sound->getDefaults(&frequency, nullptr));
        ZIRK_TRY(sound->setDefaults(frequency, priority));
        return system.playSound(sound, group, true, channel);
    }

protected:
    virtual ZIRK::Sound *soundToPlay() const = 0; // the sound to play; null until it is loaded
};

// --- Waveforms in memory

class SampleResource final : public SoundResource
{
public:
    SampleResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform)
        : SoundResource(Type::Sample), mCore(core), mWaveform(waveform)
    {
    }
    ~SampleResource() override { replaceSample(nullptr); }

    // Loads nothing: the event has loaded the sample data already (EventModelAPIData), so an instrument never waits for
    // a file.
    ZIRK_RESULT beginLoad(Ticks, BankTag bank) override
    {
        const WaveformResourceModel *model = mCore.mLookup->find(mWaveform);
        const bool isLoaded = model && model->mInstance; // whether an event has requested the sample data
        replaceSample(isLoaded ? static_cast<WaveformSamples *>(model->mInstance)->acquireRequestedSample(bank)
                               : nullptr);
        return ZIRK_OK;
    }
    ZIRK_RESULT isReady(bool *ready) override
    {
        *ready = false;
        ZIRK_REQUIRE(mSample, ZIRK_ERR_RESOURCE_NOT_LOADED);
        return mSample->isLoaded(ready);
    }
    bool canRetryLoad() const override { return mSample && mCore.mLookup->find(mWaveform); }
    bool isDataAvailable() const override { return soundToPlay(); }
    ZIRK_GUID id() const override { return mWaveform; }
    const void *memoryOwner() const override { return mSample ? &mSample->samples() : nullptr; }

private:
    void replaceSample(SampleInstance *sample)
    {
        // `true`: the data of the previous sample stay in memory for a while, because they may be needed again.
        if (SampleInstance *previous = std::exchange(mSample, sample))
            ZIRK_CHECK(previous->removeReference(true) == ZIRK_OK);
    }
    ZIRK::Sound *soundToPlay() const override { return mSample ? mSample->sound() : nullptr; }

    PlaybackCore &mCore;
    const Ref<WaveformResourceModel> mWaveform;
    SampleInstance *mSample = nullptr;
};

// --- Streams

class StreamResource;

// All streams that play the same waveform. This object is deleted together with the last of these streams.
class WaveformStreams final : public WaveformResourceInstance
{
public:
    explicit WaveformStreams(WaveformResourceModel &model) : mModel(&model), mID(model.mID) { model.mInstance = this; }
    ZIRK_RESULT bankSourceRemoved(const RuntimeBankModel &bank) override;
    ZIRK_RESULT waveformSourceDestroyed() override;
    void setModel(WaveformResourceModel &model) override { mModel = &model; }
    void remove(StreamResource &stream); // also deletes this object if `stream` was the last one

    WaveformResourceModel *mModel; // null after the waveform was unloaded
    const ZIRK_GUID mID;           // ID of the waveform
    IntrusiveList<StreamResource> mStreams;
};

class StreamResource final : public SoundResource, public ListNode<StreamResource>
{
public:
    StreamResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform)
        : SoundResource(Type::Stream), mCore(core), mWaveform(waveform)
    {
    }
    ~StreamResource() override
    {
        releaseSound();
        if (mWaveformStreams)
            mWaveformStreams->remove(*this);
    }

    ZIRK_RESULT beginLoad(Ticks start, BankTag bank) override
    {
        WaveformResourceModel *model = mCore.mLookup->find(mWaveform);
        ZIRK_REQUIRE(model, ZIRK_ERR_NOT_FOUND);
        if (!model->mInstance)
            ZIRK_ASSERT_TEXT(make<WaveformStreams>(*model).release(), "_memory", ZIRK_ERR_NO_MEMORY);
        releaseSound();
        // If the waveform was unloaded and loaded again since the last call, its streams belong to a new object.
        if (mWaveformStreams && mWaveformStreams != model->mInstance)
            std::exchange(mWaveformStreams, nullptr)->remove(*this);
        if (!mWaveformStreams)
        {
            mWaveformStreams = static_cast<WaveformStreams *>(model->mInstance);
            ZIRK_TRY(mWaveformStreams->mStreams.pushBack(this));
        }
        const WaveformSource *source = model->findBankSource(bank);
        mBank = source ? source->mBank : nullptr;
        // nullptr: no file is open yet for the stream. true: does not wait until the stream is open.
        return mCore.mSoundLoader->loadSound(*model, source, nullptr, start, true, &mSound);
    }
    ZIRK_RESULT isReady(bool *ready) override
    {
        *ready = false;
        ZIRK_REQUIRE(mSound, ZIRK_ERR_RESOURCE_NOT_LOADED); // null after the data were unloaded with their bank
        if (!mSubsound)
        {
            ZIRK_TRY(checkOpenState(*mSound, ready));
            if (!*ready)
                return ZIRK_OK;
            ZIRK_TRY(getSoundToPlay(*mSound, &mSubsound));
        }
        return checkOpenState(*mSubsound, ready);
    }
    bool canRetryLoad() const override { return mWaveformStreams && mWaveformStreams->mModel; }
    bool isDataAvailable() const override { return mSound; }
    ZIRK_GUID id() const override { return mWaveform; }

    void releaseSound()
    {
        mSubsound = nullptr;
        if (ZIRK::Sound *sound = std::exchange(mSound, nullptr))
            ZIRK_CHECK(mCore.mSoundLoader->releaseSound(sound, mBank) == ZIRK_OK);
        mBank = nullptr;
    }
    ZIRK_RESULT copyDataOutOfBank() { return mCore.mSoundLoader->copyDataOutOfBank(mSound); }
    bool isOpening() const { return ::isOpening(mSound); }
    void waitUntilOpen() { ::waitUntilOpen(mSound); }
    void waitUntilReady() override { ::waitUntilReady(mSubsound ? mSubsound : mSound); }

    WaveformStreams *mWaveformStreams = nullptr; // null until the first call of beginLoad
    // The bank that contains the stream. Null for a separate file, and after the bank was unloaded.
    SharedPtr<const RuntimeBankModel> mBank;

private:
    ZIRK::Sound *soundToPlay() const override { return mSubsound; }

    PlaybackCore &mCore;
    const Ref<WaveformResourceModel> mWaveform;
    ZIRK::Sound *mSound = nullptr;    // the sound that was opened
    ZIRK::Sound *mSubsound = nullptr; // what plays: a subsound of mSound, or mSound itself; null until mSound is open
};

void WaveformStreams::remove(StreamResource &stream)
{
    IntrusiveList<StreamResource>::unlink(&stream);
    if (!mStreams.isEmpty())
        return;
    if (mModel)
        mModel->mInstance = nullptr;
    PoolDelete()(this);
}

// Called when a bank is unloaded. The streams from this bank continue to play: the bank's file stays open for them or,
// if the bank was in memory, they get a copy of their data.
ZIRK_RESULT WaveformStreams::bankSourceRemoved(const RuntimeBankModel &bank)
{
    const bool isBankInFile = bank.mFile.location() == BankSource::File || bank.mFile.location() == BankSource::Custom;
    const IDText id(mID), bankID(bank.mID);
    bool isReported = false;
    for (StreamResource *stream : mStreams)
    {
        if (stream->mBank != &bank)
            continue;
        if (stream->isOpening() && !std::exchange(isReported, true))
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "StreamWaveformResourceInstance", "bankSourceRemoved",
                     "Force waiting for stream data %s to finish loading due to bank %s unload\n", id.text,
                     bankID.text);
        stream->waitUntilOpen();
        if (!isBankInFile && stream->copyDataOutOfBank() != ZIRK_OK)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "StreamWaveformResourceInstance", "bankSourceRemoved",
                     "Force unload stream data %s due to bank %s unload\n", id.text, bankID.text);
            stream->releaseSound();
        }
        stream->mBank = nullptr;
    }
    return ZIRK_OK;
}

// Called before the waveform's model is deleted: all streams of the waveform end.
ZIRK_RESULT WaveformStreams::waveformSourceDestroyed()
{
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "StreamWaveformResourceInstance", "waveformSourceDestroyed",
             "Force unload sample data %s due to bank unload\n", IDText(mID).text);
    for (StreamResource *stream : mStreams)
        stream->releaseSound();
    if (mModel)
        mModel->mInstance = nullptr;
    mModel = nullptr;
    return ZIRK_OK;
}

// --- Programmer sounds, which the host provides

class ProgrammerResource final : public SoundResource
{
public:
    ProgrammerResource(const ProgrammerInstrumentModel &instrument, ProgrammerSounds &sounds,
                       const ZIRK_QUORIN_HOST_SOUND &sound)
        : SoundResource(Type::Programmer),
          mInstrument(instrument),
          mSounds(sounds),
          mParentSound(sound.sound),
          mSubsoundIndex(sound.subsound),
          mSubsound(sound.subsound < 0 ? sound.sound : nullptr)
    {
    }
    ~ProgrammerResource() override
    {
        if (mHostMode)
            mSubsound->setMode(mHostMode);
        ZIRK_CHECK_TEXT(mSounds.giveBack({mInstrument.mInstrumentName.text(), mParentSound, mSubsoundIndex}) == ZIRK_OK,
                        "mParentEvent->destroyProgrammerSoundImpl( mInstrument->id().value(), "
                        "mInstrument->instrumentName(), mParentSound, mSubsoundIndex) == ZIRK_OK");
    }

    ZIRK_RESULT isReady(bool *ready) override
    {
        *ready = false;
        if (!mSubsound)
        {
            ZIRK_TRY(checkOpenState(*mParentSound, ready));
            if (!*ready)
                return ZIRK_OK;
            ZIRK_TRY(mParentSound->getSubSound(mSubsoundIndex, &mSubsound));
        }
        ZIRK_TRY(checkOpenState(*mSubsound, ready));
        return *ready ? prepareMode() : ZIRK_OK;
    }

    void waitUntilReady() override { ::waitUntilReady(mSubsound ? mSubsound : mParentSound); }

    ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority, ZIRK::Channel **channel) override
    {
        float frequency;
        int hostPriority;
        ZIRK_TRY(mSubsound->getDefaults(&frequency, &hostPriority));
        const ZIRK_RESULT result = SoundResource::play(system, group, priority, channel);
        ZIRK_TRY(mSubsound->setDefaults(frequency, hostPriority));
        return result;
    }
    bool readsFromMemory(const void *memory) const override
    {
        SoundI *sound;
        return SoundI::validate(mParentSound, &sound, nullptr) == ZIRK_OK && sound->mHostData == memory &&
               (sound->isOpening() || sound->playsInPlace());
    }

private:
    // The instrument controls the 3D position and the loop of the channel, so the sound must be 2D and looping. It gets
    // the host's mode back when it is returned to the host.
    ZIRK_RESULT prepareMode()
    {
        ZIRK_MODE mode;
        ZIRK_TRY(mSubsound->getMode(&mode));
        if ((mode & (kLoopModes | kDimensionModes)) == (ZIRK_LOOP_NORMAL | ZIRK_2D))
            return ZIRK_OK;
        mHostMode = mode | (mode & kLoopModes ? 0 : ZIRK_LOOP_OFF);
        return mSubsound->setMode((mode & ~(kLoopModes | kDimensionModes)) | ZIRK_LOOP_NORMAL | ZIRK_2D);
    }
    ZIRK::Sound *soundToPlay() const override { return mSubsound; }

    const ProgrammerInstrumentModel &mInstrument;
    ProgrammerSounds &mSounds;
    ZIRK::Sound *const mParentSound; // the sound that the host has provided
    const int mSubsoundIndex;        // which subsound of mParentSound plays; -1: mParentSound itself
    ZIRK::Sound *mSubsound;          // the sound that plays; null until mParentSound is open
    ZIRK_MODE mHostMode = 0;         // the mode that the host has set, if it differs from what prepareMode() sets
};

// --- Effects that make their own sound

class EffectResource final : public PlayedResource
{
public:
    explicit EffectResource(Owned<EffectInstance> effect) : PlayedResource(Type::Effect), mEffect(std::move(effect)) {}
    ~EffectResource() override { mEffect->reportPluginToHost(false); }
    void reportPluginDestroyed() override { mEffect->reportPluginToHost(false); }

    ZIRK_RESULT isReady(bool *ready) override
    {
        *ready = true;
        return ZIRK_OK;
    }
    ZIRK_RESULT getInfo(ResourceInfo *info) override
    {
        *info = {};
        return ZIRK_OK;
    }
    ZIRK_RESULT play(ZIRK::System &system, ZIRK::ChannelGroup *group, int priority, ZIRK::Channel **channel) override
    {
        ZIRK_TRY(system.playDSP(mEffect->dsp(), group, true, channel));
        return (*channel)->setPriority(priority);
    }
    bool isFinite() const override { return mEffect->isFinite(); }
    bool canEndEffectNow() const override
    {
        bool isIdle = false;
        return !isFinite() || (mEffect->dsp()->getIdle(&isIdle) == ZIRK_OK && isIdle);
    }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override { return mEffect->hotswapModels(lookup); }

private:
    const Owned<EffectInstance> mEffect;
};
} // namespace

ZIRK_RESULT createWaveformResource(PlaybackCore &core, const Ref<WaveformResourceModel> &waveform,
                                   Owned<PlayedResource> *resource)
{
    const WaveformResourceModel *model = core.mLookup->find(waveform);
    ZIRK_REQUIRE(model, ZIRK_ERR_NOT_FOUND);
    ZIRK_ASSERT_TEXT(model->mLoadingMode < WaveformLoadingMode::Undefined,
                     "resource->loadingMode() != WaveformLoadingMode_Undefined", ZIRK_ERR_INTERNAL_FAULT);
    if (model->mLoadingMode == WaveformLoadingMode::Stream)
        *resource = make<StreamResource>(core, waveform);
    else
        *resource = make<SampleResource>(core, waveform);
    ZIRK_ASSERT_TEXT(*resource, "_memory", ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

ZIRK_RESULT createProgrammerResource(const ProgrammerInstrumentModel &instrument, ProgrammerSounds &sounds,
                                     Owned<PlayedResource> *resource)
{
    ZIRK_QUORIN_HOST_SOUND sound = {instrument.mInstrumentName.text(), nullptr, -1};
    ZIRK_TRY(sounds.borrow(sound));
    if (!sound.sound)
        return ZIRK_OK;
    *resource = make<ProgrammerResource>(instrument, sounds, sound);
    if (!*resource)
        sounds.giveBack(sound);
    ZIRK_ASSERT_TEXT(*resource, "_memory", ZIRK_ERR_NO_MEMORY);
    return ZIRK_OK;
}

Owned<PlayedResource> createEffectResource(Owned<EffectInstance> effect)
{
    return make<EffectResource>(std::move(effect));
}

ZIRK_RESULT loadSampleData(PlaybackCore &core, WaveformResourceModel &waveform, BankTag bank, SampleReference **sample)
{
    ZIRK_ASSERT_TEXT(waveform.mLoadingMode < WaveformLoadingMode::Stream,
                     "resource->loadingMode() != WaveformLoadingMode_Undefined", ZIRK_ERR_INTERNAL_FAULT);
    if (!waveform.mInstance)
        ZIRK_ASSERT_TEXT(make<WaveformSamples>(waveform, *core.mResourceLoader).release(), "_memory",
                         ZIRK_ERR_NO_MEMORY);
    SampleInstance *instance;
    ZIRK_TRY(static_cast<WaveformSamples *>(waveform.mInstance)->loadSampleData(bank, &instance));
    *sample = instance;
    return ZIRK_OK;
}
