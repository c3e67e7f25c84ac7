// Events whose sounds stream from the file of their bank: from slow disks, with seeks and pauses, and while the bank is
// being unloaded.
#include "support/event_runtime.h"
#include "support/wait_until.h"

#include <cstring>
#include <gtest/gtest.h>
#include <thread>

namespace
{
// A bank that the host reads itself, through file callbacks. Each read takes `readMs` milliseconds. During a read, the
// callback also calls the engine, as some hosts do.
class HostFile
{
public:
    HostFile(const EventBank &bank, ZIRK::Quorin::System *system, int readMs = 5)
        : mBytes(bank.bytes()), mReadMs(readMs), mSystem(system)
    {
        system->getCoreSystem(&mEngine);
        ZIRK_QUORIN_BANK_INFO info = {sizeof(info), this, 0, open, close, read, seek};
        EXPECT_EQ(system->loadBankCustom(&info, ZIRK_QUORIN_LOAD_BANK_NORMAL, &this->bank), ZIRK_OK);
        mIsSlow = readMs > 0;
    }
    // Streams read the file until they are closed. So the destructor makes all reads fast, and waits until every stream
    // is closed.
    ~HostFile()
    {
        mIsSlow = false;
        readableBytes = UINT_MAX;
        EXPECT_EQ(mSystem->unloadAll(), ZIRK_OK);
        EXPECT_TRUE(waitUntil([&] { return mSystem->update() == ZIRK_OK && mOpenFileCount == 0; }));
    }
    ZIRK::Quorin::Bank *bank = nullptr;
    std::atomic<bool> hasBeenRead = false;              // whether the file was read after the bank was loaded
    std::atomic<unsigned int> readableBytes = UINT_MAX; // a read that begins at this position or later has to wait
    std::atomic<bool> isReadWaiting = false;            // whether a read waits because of `readableBytes`

private:
    struct OpenFile
    {
        HostFile &file;
        unsigned int position;
    };
    static ZIRK_RESULT open(const char *, unsigned int *size, void **handle, void *file)
    {
        *size = unsigned(static_cast<HostFile *>(file)->mBytes.size());
        *handle = new OpenFile{*static_cast<HostFile *>(file), 0};
        ++static_cast<HostFile *>(file)->mOpenFileCount;
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(void *handle, void *)
    {
        --static_cast<OpenFile *>(handle)->file.mOpenFileCount;
        delete static_cast<OpenFile *>(handle);
        return ZIRK_OK;
    }
    static ZIRK_RESULT seek(void *handle, unsigned int position, void *)
    {
        static_cast<OpenFile *>(handle)->position = position;
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(void *handle, void *buffer, unsigned int size, unsigned int *read, void *)
    {
        OpenFile &openFile = *static_cast<OpenFile *>(handle);
        while (openFile.position >= openFile.file.readableBytes)
        {
            openFile.file.isReadWaiting = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        if (openFile.file.mIsSlow)
        {
            openFile.file.hasBeenRead = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(openFile.file.mReadMs));
            int playingChannels = 0, audibleChannels = 0;
            EXPECT_EQ(openFile.file.mEngine->getChannelsPlaying(&playingChannels, &audibleChannels), ZIRK_OK);
        }
        *read = std::min(size, unsigned(openFile.file.mBytes.size()) - openFile.position);
        std::memcpy(buffer, openFile.file.mBytes.data() + openFile.position, *read);
        openFile.position += *read;
        return *read < size ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
    }

    const std::string mBytes;
    const int mReadMs;
    ZIRK::Quorin::System *const mSystem;
    std::atomic<int> mOpenFileCount = 0;
    ZIRK::System *mEngine = nullptr;
    std::atomic<bool> mIsSlow = false;
};

// For tests of slow disks: the mixer does not wait for the disk, as if a real device played the sound.
constexpr ZIRK_QUORIN_INITFLAGS kStreamFlags = ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE;
const EngineSetup kRealTimeOutput = {.isRealTime = true};
// In frames, from the start of an event with streams until it is heard. The disk needs this time.
constexpr int kStreamDelay = 8192;

// Updates the runtime until a stream is open and plays on a channel.
bool waitUntilStreamPlays(EventRuntime &runtime)
{
    ZIRK::System *engine = nullptr;
    EXPECT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    int channels = 0;
    return waitUntil(
        [&] {
            return runtime->update() == ZIRK_OK && engine->getChannelsPlaying(&channels, nullptr) == ZIRK_OK &&
                   channels > 0;
        });
}

// Returns a bank with event 100, which streams a sound of one second. Two such banks contain the same event.
EventBank bankWithStream(uint32_t bankNumber, int loopCount = 0)
{
    EventBank bank;
    bank.bankID = bankNumber;
    EventItem event{.number = 100};
    event.triggered = {
        {bank.instrument(bank.waveform(constant(0.5f, 48000), 2), event, {.loopCount = loopCount}), 0, 48000}};
    bank.add(event);
    return bank;
}
} // namespace

// The host unloads the bank as soon as the stream has begun to read the file.
TEST(Stream, ABankCanBeUnloadedWhileItsStreamOpens)
{
    for (const bool isInTwoBanks : {true, false}) // a second bank that contains the event keeps the instance valid
    {
        SCOPED_TRACE(isInTwoBanks);
        EventRuntime runtime;
        HostFile file(bankWithStream(1), runtime.system());
        if (isInTwoBanks)
            runtime.load(bankWithStream(2));
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        while (!file.hasBeenRead)
            std::this_thread::yield();
        EXPECT_EQ(file.bank->unload(), ZIRK_OK);
        EXPECT_EQ(runtime->update(), ZIRK_OK);
        EXPECT_EQ(instance->isValid(), isInTwoBanks);
    }
}

// A layer is one of several sounds of a piece of music that play at the same time. Because the disk is slow, this layer
// opens later than it should begin. When it is heard, it must be in sync with the timeline, even if the seek to the
// right position also takes long.
TEST(Stream, ALayerThatOpensLateStartsInSync)
{
    struct Case
    {
        int readMs;
        bool isPlaylist;          // a playlist of two sounds; the first one should have ended before the file is open
        int delay = kStreamDelay; // in frames, from the start until the layer should be heard
    };
    for (const auto &[readMs, isPlaylist, delay] : {Case{5, false}, {70, false}, {5, true}, {70, false, 0}})
    {
        SCOPED_TRACE(testing::Message() << readMs << isPlaylist << delay);
        const int length = isPlaylist ? 10000 : 240000;
        EventBank bank;
        EventItem event{.number = 100};
        const auto addSound = [&](bool isEntry)
        {
            const Samples ramp = count(length);
            return bank.instrument(bank.waveform(stereo(ramp, ramp), 2), event, {.isEntry = isEntry});
        };
        const uint32_t layer =
            isPlaylist ? bank.multi({addSound(true), addSound(true)}, event, 0, {.loopCount = -1}) : addSound(false);
        event.timeLocked = {{layer, 0, 240000}};
        bank.add(event);
        EventRuntime runtime(kStreamFlags, kRealTimeOutput);
        HostFile file(bank, runtime.system(), readMs);
        file.readableBytes = 0;
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        if (delay != kStreamDelay)
        {
            EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY, float(delay)), ZIRK_OK);
        }
        EXPECT_EQ(instance->start(), ZIRK_OK);
        int renderedFrames = 40 * 512;
        float lastSample = runtime.renderBlocks(40).left().back();
        file.readableBytes = UINT_MAX;
        EXPECT_EQ(lastSample, 0);
        for (; lastSample == 0 && renderedFrames < 240000; renderedFrames += 512)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(10)); // as long as a real device plays one block
            lastSample = runtime.renderBlocks(1).left().back();
        }
        EXPECT_NEAR(lastSample * 262144, (renderedFrames - 1 - delay) % length,
                    8); // 8: the resolution of 16-bit samples
    }
}

// The timeline enters a playlist in its middle. Each entry is an event whose streamed sound lasts longer than its clip.
// The file of the first entry opens only after this entry should have ended. The playlist must still be heard in sync.
TEST(Stream, APlaylistOfEventsStaysInSyncWhenASoundOpensAfterItsEnd)
{
    constexpr int kLength = 10000, kStartMs = 100, kStalledBlocks = 40;
    EventBank bank;
    EventItem event{.number = 100}, inner{.number = 200};
    const Samples ramp = count(kLength);
    inner.triggered = {{bank.instrument(bank.waveform(stereo(ramp, ramp), 2), inner), 0, 48}};
    bank.add(inner);
    event.timeLocked = {
        {bank.multi({bank.nested(200, event, {.isEntry = true})}, event, 0, {.loopCount = -1}), 0, 480000}};
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    HostFile file(bank, runtime.system(), 1);
    file.readableBytes = 0;
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setTimelinePosition(kStartMs), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    float lastSample = runtime.renderBlocks(kStalledBlocks).left().back();
    file.readableBytes = UINT_MAX;
    int renderedFrames = kStalledBlocks * 512;
    for (; lastSample == 0 && renderedFrames < 240000; renderedFrames += 512)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // as long as a real device plays one block
        lastSample = runtime.renderBlocks(1).left().back();
    }
    EXPECT_NEAR(lastSample * 262144, (kStartMs * 48 + renderedFrames - 1 - kStreamDelay) % kLength,
                8); // 8: the resolution of 16-bit samples
}

// When the file of a late layer is open, the layer seeks to the position that it should have reached. The disk needs
// more time for this seek than the rest of the layer lasts. So the layer must not be heard at all.
TEST(Stream, ALayerThatOpensAfterItsEndIsNotHeard)
{
    constexpr uint32_t kLayerFrames = 4 * 48000;
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(count(kLayerFrames), 2), event), 0, kLayerFrames}};
    event.timeLocked = {{bank.instrument(bank.waveform(silence(480)), event, {.loopCount = -1}), 0, kLayerFrames}};
    bank.add(event);
    // The stream thread reads the file, because an update must not wait for the disk here.
    EventRuntime runtime(kStreamFlags, {.isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    HostFile file(bank, runtime.system());
    EXPECT_EQ(file.bank->loadSampleData(), ZIRK_OK);
    EXPECT_EQ(runtime->flushSampleLoading(), ZIRK_OK);
    file.readableBytes = 0;
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(3 * 48000 / 512);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK); // the pause lasts until the file is open and the seek waits for data
    runtime.renderBlocks(2);
    file.readableBytes = unsigned(bank.bytes().size() / 2);
    file.isReadWaiting = false;
    EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && file.isReadWaiting; }));
    EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
    runtime.renderBlocks(2 * 48000 / 512);
    file.readableBytes = UINT_MAX;
    const auto hasEnded = [&] { return stateOf(instance) == ZIRK_QUORIN_PLAYBACK_STOPPED; };
    EXPECT_TRUE(waitUntil([&] { return runtime->update() == ZIRK_OK && hasEnded(); }));
    EXPECT_EQ(peak(runtime.rendered()), 0);
}

// Some hosts start several layers at the same time, each in its own event. They set a schedule delay, which gives all
// files time to open. Each layer must then be heard from its first sample.
TEST(Stream, AScheduleDelayKeepsTheBeginningOfTheSound)
{
    constexpr int kDelay = 20 * 512;
    EventBank bank;
    EventItem event{.number = 100};
    const Samples sound = count(48000);
    event.timeLocked = {{bank.instrument(bank.waveform(stereo(sound, sound), 2), event), 0, 48000}};
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    HostFile file(bank, runtime.system(), 1);
    file.readableBytes = 0;
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->setProperty(ZIRK_QUORIN_EVENT_PROPERTY_SCHEDULEDELAY, kDelay), ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(3);
    file.readableBytes = UINT_MAX;
    EXPECT_TRUE(waitUntilStreamPlays(runtime));
    const Samples heard = runtime.renderBlocks(40).left();
    const auto firstAudibleSample = std::find_if(heard.begin(), heard.end(), [](float sample) { return sample != 0; });
    ASSERT_NE(firstAudibleSample, heard.end());
    EXPECT_NEAR(*firstAudibleSample * 262144, 1, 8); // 8: the resolution of 16-bit samples
}

// Two layers play the same playlist: one streams and is heard on the left, the other plays from memory on the right.
// The host seeks into the third sound during a pause. The length of a streamed sound is only known when its file is
// open, so the streamed layer needs longer to find the position.
TEST(Stream, MemoryAndStreamedLayersStayInSyncAfterASeekDuringAPause)
{
    const Samples ramp = count(40000), silentSide = silence(40000);
    EventBank bank;
    EventItem event{.number = 100};
    for (const bool isStream : {false, true})
    {
        std::vector<uint32_t> sounds;
        for (int i = 0; i < 3; ++i)
            sounds.push_back(bank.instrument(
                bank.waveform(isStream ? stereo(ramp, silentSide) : stereo(silentSide, ramp), isStream ? 2 : 1), event,
                {.isEntry = true}));
        event.timeLocked.push_back({bank.multi(sounds, event, 0, {.loopCount = -1}), 0, 240000});
    }
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    HostFile file(bank, runtime.system());
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(20);
    EXPECT_EQ(instance->setPaused(true), ZIRK_OK);
    runtime.renderBlocks(2);
    EXPECT_EQ(instance->setTimelinePosition(2000), ZIRK_OK);
    for (int i = 0; i < 50; ++i)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        runtime.renderBlocks(1);
    }
    EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
    const Signal out = runtime.renderBlocks(20);
    EXPECT_GT(peak(out.left()), 0.05f);
    EXPECT_LT(difference(out.left(), out.right()), 1e-5f);
}

// The length of a streamed sound is only known when its file is open. The runtime opens each sound of the playlist
// once. Then it must compute which entry plays at a position far ahead, without opening the sounds again for each
// repetition of the playlist.
TEST(Stream, APlaylistSeeksFarAheadQuickly)
{
    EventBank bank;
    EventItem event{.number = 100};
    std::vector<uint32_t> sounds;
    for (int i = 0; i < 4; ++i)
        sounds.push_back(bank.instrument(bank.waveform(constant(0.5f, 10000), 2), event, {.isEntry = true}));
    event.timeLocked = {{bank.multi(sounds, event, 0, {.loopCount = -1}), 0, 1'000'000}};
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    HostFile file(bank, runtime.system(), 1);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(instance->setTimelinePosition(12000), ZIRK_OK);
    int silentBlocks = 0;
    for (; silentBlocks < 300 && peak(runtime.renderBlocks(1).left()) == 0; ++silentBlocks)
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // as long as a real device plays one block
    EXPECT_LT(silentBlocks, 100);
}

// A streamed loop on the left and the same loop from memory on the right wait at a sustain point. When the timeline
// continues, the stream opens again at a position in whole milliseconds. But the two loops must continue in sync to the
// exact sample.
TEST(Stream, ALoopResumesInSyncAfterASustainPoint)
{
    constexpr uint32_t kLoopFrames = 48 * 500 + 40; // not a whole number of milliseconds
    const Samples ramp = count(kLoopFrames), silentSide = silence(kLoopFrames);
    EventBank bank;
    EventItem event{.number = 100};
    for (const bool isStream : {false, true})
    {
        const uint32_t layer =
            isStream ? bank.waveform(stereo(ramp, silentSide), 2) : bank.waveform(stereo(silentSide, ramp), 1);
        event.timeLocked.push_back({bank.instrument(layer, event, {.loopCount = -1}), 0, 4 * kLoopFrames});
    }
    event.sustainPoints = {SustainItem(kLoopFrames)};
    bank.add(event);
    EventRuntime runtime;
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    runtime.renderBlocks(100);
    EXPECT_EQ(stateOf(instance), ZIRK_QUORIN_PLAYBACK_SUSTAINING);
    EXPECT_EQ(instance->keyOff(), ZIRK_OK);
    const Signal out = runtime.renderBlocks(40);
    EXPECT_GT(peak(out.left()), 0.01f);
    EXPECT_LT(difference(out.left(), out.right()), 1e-6f);
}

// An offline output mixes as fast as it can, so the mixer must wait for the disk. No sound may begin late, however slow
// the disk is.
TEST(Stream, AnOfflineOutputWaitsForTheDisk)
{
    EventRuntime runtime;
    HostFile file(bankWithStream(1, -1), runtime.system());
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    const auto countSilentFrames = [&]
    {
        const Samples heard = runtime.renderBlocks(40).left();
        return std::find_if(heard.begin(), heard.end(), [](float sample) { return sample != 0; }) - heard.begin();
    };
    EXPECT_EQ(countSilentFrames(), kStreamDelay);
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(instance->getChannelGroup(&group), ZIRK_OK);
    EXPECT_EQ(group->stop(), ZIRK_OK); // stops the channel of the loop, so the runtime starts the loop again
    EXPECT_LE(countSilentFrames(), kStreamDelay + 512) << "a loop that has lost its channel";
}

// Four sections of music play one after another, each with its own level. The disk delivers no data until the third or
// fourth section should play. The next section must then be heard on time. If the music jumps back to its start after
// the fourth section, the next section is the first one.
TEST(Stream, TheNextMusicSectionIsHeardOnTimeAfterADiskStall)
{
    for (const auto &[loopCount, jumpsToStart] : {std::pair(0, false), {-1, false}, {0, true}})
    {
        SCOPED_TRACE(loopCount + 10 * jumpsToStart);
        constexpr uint32_t kSectionFrames = 48000;
        EventBank bank;
        EventItem event{.number = 100};
        for (uint32_t i = 0; i < 4; ++i)
        {
            const Samples sound = constant(0.1f * float(i + 1), kSectionFrames);
            const uint32_t section =
                bank.instrument(bank.waveform(stereo(sound, sound), 2), event, {.loopCount = loopCount});
            event.triggered.push_back({section, i * kSectionFrames, kSectionFrames});
        }
        if (jumpsToStart)
        {
            event.markers = {{200, 0, "Start"}};
            event.transitions = {
                {.number = 201, .destination = 200, .start = 4 * kSectionFrames, .end = 4 * kSectionFrames}};
        }
        bank.add(event);
        EventRuntime runtime(kStreamFlags, kRealTimeOutput);
        HostFile file(bank, runtime.system(), 0);
        file.readableBytes = 0;
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        runtime.renderBlocks((kStreamDelay + (jumpsToStart ? 3 : 2) * kSectionFrames + 3 * kSectionFrames / 4) / 512);
        EXPECT_EQ(instance->setPaused(true), ZIRK_OK); // the pause lasts until a file is open
        runtime.renderBlocks(2);
        file.readableBytes = UINT_MAX;
        EXPECT_TRUE(waitUntilStreamPlays(runtime));
        EXPECT_EQ(instance->setPaused(false), ZIRK_OK);
        const auto renderAndFindPeak = [&](uint32_t frames)
        {
            float loudest = 0;
            for (uint32_t i = 0; i < frames / 512; ++i)
            {
                std::this_thread::sleep_for(std::chrono::milliseconds(5)); // gives the disk time, as a real device does
                loudest = std::max(loudest, peak(runtime.renderBlocks(1).left()));
            }
            return loudest;
        };
        // Until the current section ends, no other section may be heard together with it.
        EXPECT_LT(renderAndFindPeak(kSectionFrames / 4 + (jumpsToStart ? 4 * 512 : 0)), jumpsToStart ? 0.401f : 0.301f);
        EXPECT_NEAR(renderAndFindPeak(3 * kSectionFrames / 4), jumpsToStart ? 0.1f : 0.4f, 1e-3f);
    }
}

// A line of dialogue is a triggered instrument, not a time-locked one. So it must be heard from its beginning, however
// long the file takes to open.
TEST(Stream, ADialogueLineThatOpensLateIsHeardInFull)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.triggered = {{bank.instrument(bank.waveform(constant(0.5f, 24000), 2), event), 0, 480}};
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    HostFile file(bank, runtime.system());
    file.readableBytes = 0;
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(40);
    file.readableBytes = UINT_MAX;
    int audibleFrames = 0;
    for (int i = 0; i < 3000 && audibleFrames < 24000; ++i)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        for (const float sample : runtime.renderBlocks(1).left())
            audibleFrames += sample != 0;
    }
    EXPECT_EQ(audibleFrames, 24000);
}

// The host stops the channel of a loop. The file of the loop stays open and seeks back to the start in the background.
// When the loop is heard again, it must be in sync with the timeline.
TEST(Stream, ALoopThatLostItsChannelResumesInSync)
{
    EventBank bank;
    EventItem event{.number = 100};
    event.instruments = {bank.instrument(bank.waveform(count(240000), 2), event, {.loopCount = -1})};
    bank.add(event);
    EventRuntime runtime(kStreamFlags, kRealTimeOutput);
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    static int soundsPlayed, soundsStopped, errors; // number of callbacks
    soundsPlayed = soundsStopped = errors = 0;
    ZIRK::System *engine = nullptr;
    ASSERT_EQ(runtime->getCoreSystem(&engine), ZIRK_OK);
    const auto countErrors = [](ZIRK_SYSTEM *, ZIRK_SYSTEM_CALLBACK_TYPE, void *, void *, void *)
    { return ++errors, ZIRK_OK; };
    ASSERT_EQ(engine->setCallback(countErrors, ZIRK_SYSTEM_CALLBACK_ERROR), ZIRK_OK);
    const auto countSounds = [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE type, ZIRK_QUORIN_EVENTINSTANCE *, void *)
    {
        ++(type == ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED ? soundsPlayed : soundsStopped);
        return ZIRK_OK;
    };
    EXPECT_EQ(instance->setCallback(countSounds,
                                    ZIRK_QUORIN_EVENT_CALLBACK_SOUNDPLAYED | ZIRK_QUORIN_EVENT_CALLBACK_SOUNDSTOPPED),
              ZIRK_OK);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    int renderedFrames = 0;
    // Renders until the loop is heard. Returns the heard position in the sound minus the position in the output.
    const auto findOffset = [&]
    {
        float lastSample = 0;
        for (; lastSample == 0 && renderedFrames < 200000; renderedFrames += 512)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            lastSample = runtime.renderBlocks(1).left().back(); // also checks that the update succeeds
        }
        return lastSample * std::sqrt(2.0f) * 262144 - float(renderedFrames);
    };
    const float offset = findOffset();
    ZIRK::ChannelGroup *group = nullptr;
    EXPECT_EQ(instance->getChannelGroup(&group), ZIRK_OK);
    EXPECT_EQ(group->stop(), ZIRK_OK);
    EXPECT_NEAR(findOffset(), offset, 8);
    EXPECT_EQ(soundsPlayed, 2);
    EXPECT_EQ(soundsStopped, 1);
    EXPECT_EQ(errors, 0); // no call to the engine has failed
    EXPECT_EQ(engine->setCallback(nullptr, 0), ZIRK_OK);
}

// Events with streams are scheduled 8192 frames ahead, so a new value of a parameter is heard after this delay. The
// event's own clock counts these frames, so the delay is longer when the event plays slowly.
TEST(Stream, AParameterIsHeardAfterADelayOnTheClockOfTheEvent)
{
    for (const float pitch : {1.0f, 0.5f, 0.1f})
    {
        EventBank bank;
        EventItem event{.number = 100};
        constexpr uint32_t kInstrument = 500, kVolume = 0;
        const uint32_t curve = bank.curve(kInstrument, kVolume, {{0, -80}, {1, 0}});
        event.parameters = {bank.parameter({.name = "Near", .value = 1}, {curve})};
        event.instruments = {
            bank.instrument(bank.waveform(constant(0.5f, 48000), 2), event,
                            {.loopCount = -1, .properties = {{kVolume, {curve}}}, .number = kInstrument})};
        bank.add(event);
        EventRuntime runtime;
        runtime.load(bank);
        ZIRK::Quorin::EventInstance *instance = runtime.create(100);
        EXPECT_EQ(instance->start(), ZIRK_OK);
        for (int i = 0; i < 3000 && runtime.renderBlocks(1).left().back() < 0.3f; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(instance->setPitch(pitch), ZIRK_OK);
        runtime.renderBlocks(3);
        EXPECT_EQ(instance->setParameterByName("Near", 0), ZIRK_OK);
        const int delayBlocks = int(float(kStreamDelay) / pitch) / 512;
        EXPECT_GT(runtime.renderBlocks(delayBlocks - 1).left().back(), 0.3f) << pitch;
        EXPECT_LT(runtime.renderBlocks(3).left().back(), 0.001f) << pitch;
    }
}

// The event allows only one piece of music to be heard, and the host starts a second one. A stream begins with a delay,
// so the first piece must become virtual only when the second one begins.
TEST(Stream, TheOldMusicPlaysUntilTheNewOneIsHeard)
{
    constexpr uint32_t kVirtualize = 1;
    EventBank bank;
    EventItem music{.number = 100, .maxInstances = 1, .stealingMode = kVirtualize};
    music.instruments = {bank.instrument(bank.waveform(constant(0.5f, 48000), 2), music, {.loopCount = -1})};
    bank.add(music);
    EventRuntime runtime;
    runtime.load(bank);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    runtime.renderBlocks(2 * kStreamDelay / 512);
    EXPECT_EQ(runtime.create(100)->start(), ZIRK_OK);
    const Samples out = runtime.renderBlocks(2 * kStreamDelay / 512).left();
    EXPECT_LT(std::count_if(out.begin(), out.end(), [](float sample) { return sample < 0.1f; }), 1000);
    EXPECT_NEAR(out.back(), out[0], 1e-4f);
}
