// Captures a game with many calls, and replays the capture. The replay must make the same calls and produce the same
// output.
#include "capture_host.h"

#include <map>

namespace Quorin = ZIRK::Quorin;

namespace
{
// A game that makes many calls. play() renders blocks, makes calls before most of them, and returns the output.
class Game
{
public:
    Game(EventRuntime &runtime, const std::string &bankFile) : mRuntime(runtime), mBankFile(bankFile) {}

    Signal play(int blocks)
    {
        Signal all;
        for (int i = 0; i < blocks; ++i)
        {
            makeCalls(i);
            const Signal block = mRuntime.renderBlocks(1);
            all.samples.insert(all.samples.end(), block.samples.begin(), block.samples.end());
        }
        return all;
    }

private:
    // Returns a multiple of 1/16, because a capture contains only six digits of each number.
    float randomUpTo(float maximum) { return float(std::uniform_int_distribution(0, int(16 * maximum))(mRandom)) / 16; }

    void makeCalls(int update)
    {
        Quorin::System *system = mRuntime.system();
        const auto expectOk = [](ZIRK_RESULT result) { EXPECT_EQ(result, ZIRK_OK); };
        if (update == 0)
        {
            expectOk(system->loadBankFile(mBankFile.c_str(), ZIRK_QUORIN_LOAD_BANK_NORMAL, &mBank));
            expectOk(system->getEvent("event:/Car", &mCarEvent));
            expectOk(system->getEvent("event:/Horn", &mHornEvent));
            expectOk(system->getBus("bus:/Traffic", &mTrafficBus));
            expectOk(system->getVCA("vca:/City", &mCityVCA));
            expectOk(system->setNumListeners(2));
            expectOk(system->flushSampleLoading());
        }
        if (update % 40 == 0)
        {
            mCars.emplace_back();
            expectOk(mCarEvent->createInstance(&mCars.back()));
            expectOk(mCars.back()->setPitch(0.5f + randomUpTo(1)));
            expectOk(mCars.back()->start());
        }
        if (update % 7 == 3)
            return; // some updates without calls
        for (Quorin::EventInstance *car : mCars)
        {
            const ZIRK_3D_ATTRIBUTES attributes = {{randomUpTo(30), 0, randomUpTo(30)}, {}, {0, 0, 1}, {0, 1, 0}};
            expectOk(car->set3DAttributes(&attributes));
            expectOk(car->setParameterByName("Speed", randomUpTo(100)));
        }
        if (update % 25 == 10)
        {
            Quorin::EventInstance *horn;
            expectOk(mHornEvent->createInstance(&horn));
            expectOk(horn->setVolume(randomUpTo(1)));
            expectOk(horn->start());
            expectOk(horn->release());
        }
        if (update % 30 == 20)
        {
            expectOk(mTrafficBus->setVolume(0.25f + randomUpTo(1)));
            expectOk(mCityVCA->setVolume(0.5f + randomUpTo(0.5f)));
            expectOk(mCars.front()->setParameterByNameWithLabel("Gear", "High"));
            expectOk(mCars.front()->setPaused(update % 60 == 20));
            const ZIRK_3D_ATTRIBUTES attributes = {{randomUpTo(30), 0, randomUpTo(30)}, {}, {0, 0, 1}, {0, 1, 0}};
            expectOk(system->setListenerAttributes(1, &attributes));
        }
        if (update == 150)
            expectOk(mCars[1]->keyOff());
        if (update == 170)
        {
            expectOk(mCars[2]->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT));
            expectOk(mCars[2]->release());
            mCars.erase(mCars.begin() + 2);
        }
    }

    EventRuntime &mRuntime;
    std::string mBankFile;
    std::mt19937 mRandom;
    Quorin::Bank *mBank = nullptr;
    Quorin::EventDescription *mCarEvent = nullptr, *mHornEvent = nullptr;
    Quorin::Bus *mTrafficBus = nullptr;
    Quorin::VCA *mCityVCA = nullptr;
    std::vector<Quorin::EventInstance *> mCars;
};

// Returns `length` samples of a signal, beginning with the first sample that isn't 0. With -1, returns all samples from
// there to the end.
Samples withoutSilentStart(const Signal &signal, int length = -1)
{
    const auto firstAudible =
        std::find_if(signal.samples.begin(), signal.samples.end(), [](float x) { return x != 0; });
    return {firstAudible, length < 0 ? signal.samples.end() : firstAudible + length};
}

// Returns the commands of a capture, beginning with the command that loads the first bank. Replaces handles by #1, #2
// ... in the order in which they appear, because two captures of the same calls have different handles.
std::vector<std::string> commandsIn(const std::string &path)
{
    std::vector<std::string> lines = readLines(path);
    const auto isLoad = [](const std::string &line) { return line.starts_with("System::loadBank"); };
    lines.erase(lines.begin(), std::find_if(lines.begin(), lines.end(), isLoad));
    std::map<std::string, std::string> numberOfHandle;
    for (std::string &line : lines)
        for (size_t start = 0, end; (start = line.find(", ", start)) != std::string::npos; start = end)
        {
            start += 2;
            end = std::min(line.find(',', start), line.size());
            const std::string argument = line.substr(start, end - start);
            if (argument.size() < 7 || argument.find_first_not_of("0123456789") != std::string::npos)
                continue; // not a handle: handles are whole numbers with 7 or more digits
            std::string &number = numberOfHandle[argument];
            if (number.empty())
                number = "#" + std::to_string(numberOfHandle.size());
            line.replace(start, argument.size(), number);
            end = start + number.size();
        }
    return lines;
}
} // namespace

// The host makes calls in the callback before each update. When a horn ends, its callback restarts that horn or starts
// a new one. A replay must repeat all calls of the callbacks, each at its recorded time. The test also runs at 44100
// Hz, where the length of a block is not a whole number of ticks, and with replays that start later.
TEST(CaptureSession, AReplayRepeatsCallsMadeInCallbacks)
{
    const std::string bank = StreetBank().saveToTempFile("street.bank"),
                      captureFile = testing::TempDir() + "callbacks.txt";
    static Quorin::EventInstance *car;
    static Quorin::EventDescription *hornDescription;
    static int updateCount, endedHorns;
    constexpr int kBlocks = 200;
    constexpr ZIRK_QUORIN_INITFLAGS kFlags = ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE;
    for (const int rate : {48000, 44100})
    {
        Signal played;
        updateCount = endedHorns = 0;
        {
            EventRuntime runtime(kFlags, {.rate = rate});
            ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
            Quorin::Bank *loadedBank = nullptr;
            Quorin::EventDescription *carDescription = nullptr;
            ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loadedBank), ZIRK_OK);
            ASSERT_EQ(runtime->getEvent("event:/Car", &carDescription), ZIRK_OK);
            ASSERT_EQ(carDescription->createInstance(&car), ZIRK_OK);
            ASSERT_EQ(car->start(), ZIRK_OK);
            ASSERT_EQ(runtime->getEvent("event:/Horn", &hornDescription), ZIRK_OK);
            ASSERT_EQ(hornDescription->setCallback(
                          [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *event, void *)
                          {
                              Quorin::EventInstance *nextHorn = nullptr;
                              if (++endedHorns % 2)
                                  return event->start();
                              EXPECT_EQ(hornDescription->createInstance(&nextHorn), ZIRK_OK);
                              return nextHorn->start();
                          },
                          ZIRK_QUORIN_EVENT_CALLBACK_STOPPED),
                      ZIRK_OK);
            ASSERT_EQ(runtime->setCallback(
                          [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *)
                          {
                              ++updateCount;
                              // A replay executes at most 10 captured frames in each update. So the capture must put
                              // these 12 calls into one frame.
                              for (int i = 0; i < 12; ++i)
                                  EXPECT_EQ(car->setVolume(float((updateCount + i) % 10) / 10), ZIRK_OK);
                              return ZIRK_OK;
                          },
                          ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE),
                      ZIRK_OK);
            Quorin::EventInstance *firstHorn = nullptr;
            ASSERT_EQ(hornDescription->createInstance(&firstHorn), ZIRK_OK);
            ASSERT_EQ(firstHorn->start(), ZIRK_OK);
            played = runtime.renderBlocks(kBlocks);
            ASSERT_EQ(runtime->setCallback(nullptr, 0), ZIRK_OK);
            ASSERT_EQ(hornDescription->setCallback(nullptr, 0), ZIRK_OK);
            ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
            EXPECT_GE(endedHorns, 4);
        }
        for (const int updatesBeforeReplay : {0, 1, 2})
        {
            EventRuntime runtime(kFlags, {.rate = rate});
            runtime.renderBlocks(updatesBeforeReplay);
            Quorin::CommandReplay *replay = nullptr;
            ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
            ASSERT_EQ(replay->start(), ZIRK_OK);
            const Signal replayed = runtime.renderBlocks(kBlocks + 10);
            const int length = int(withoutSilentStart(played).size());
            EXPECT_TRUE(withoutSilentStart(replayed, length) == withoutSilentStart(played))
                << rate << " Hz, " << updatesBeforeReplay << " updates before the replay";
        }
    }
}

// At most two cars can play. When a third one starts, the furthest car is stolen. So the replay must also set the
// positions of the cars at the right time. Otherwise, another car would be stolen.
TEST(CaptureSession, AReplayGivesTheSameCommandsAndSamples)
{
    const std::string bank = StreetBank(1, 2).saveToTempFile("street.bank"),
                      captureFile = testing::TempDir() + "first.txt",
                      captureOfReplay = testing::TempDir() + "second.txt";
    constexpr int kBlocks = 220;
    Signal played, replayed;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        played = Game(runtime, bank).play(kBlocks);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    {
        EventRuntime runtime;
        Quorin::CommandReplay *replay = nullptr;
        ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
        ASSERT_EQ(runtime->startCommandCapture(captureOfReplay.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        ASSERT_EQ(replay->start(), ZIRK_OK);
        replayed = runtime.renderBlocks(kBlocks + 10);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    // In the replay, the first sound starts later than in the game. So the silence before the first sound is skipped.
    EXPECT_EQ(withoutSilentStart(replayed, int(withoutSilentStart(played).size())), withoutSilentStart(played));
    const std::vector<std::string> capturedCommands = commandsIn(captureFile),
                                   replayedCommands = commandsIn(captureOfReplay);
    ASSERT_GT(capturedCommands.size(), 1000);
    for (size_t i = 0; i < capturedCommands.size(); ++i)
        ASSERT_EQ(capturedCommands[i], i < replayedCommands.size() ? replayedCommands[i] : "") << i;
}

// The game starts the event of a footstep, and sets its parameter "Ground" after the start, but in the same frame. So
// the footstep must already begin with the sound for that ground.
TEST(CaptureSession, AReplayAppliesParametersThatWereSetInTheFrameOfTheStart)
{
    StreetBank street;
    EventItem footstep{.number = 300};
    const uint32_t ground = street.next();
    for (const float groundValue : {0.0f, 1.0f})
        footstep.triggered.push_back(
            {street.instrument(street.waveform(constant(groundValue ? 0.5f : 0.1f, 2000)), footstep,
                               {.conditions = street.within(ground, groundValue, groundValue)}),
             0, 2000});
    footstep.parameters = {street.parameter({.name = "Ground", .number = ground})};
    street.add(footstep);
    const std::string bank = street.saveToTempFile("street.bank"), captureFile = testing::TempDir() + "steps.txt";
    Samples played;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        Quorin::Bank *loadedBank = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loadedBank), ZIRK_OK);
        for (int i = 0; i < 6; ++i)
        {
            Quorin::EventInstance *instance = runtime.create(300);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            EXPECT_EQ(instance->setParameterByName("Ground", float(i % 2)), ZIRK_OK);
            const Signal heard = runtime.renderBlocks(10);
            EXPECT_NEAR(peak(heard.left()), (i % 2 ? 0.5f : 0.1f) * std::sqrt(0.5f), 1e-3f);
            played.insert(played.end(), heard.samples.begin(), heard.samples.end());
        }
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
        played = withoutSilentStart({played, 2});
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    EXPECT_EQ(withoutSilentStart(runtime.renderBlocks(70), int(played.size())), played);
}

// The game unloads one level's bank and loads the next one in the same frame.
TEST(CaptureSession, AReplayUnloadsAndLoadsBanksInOneFrame)
{
    const std::string bank = StreetBank().saveToTempFile("street.bank"),
                      captureFile = testing::TempDir() + "levels.txt";
    const auto playHorn = [](EventRuntime &runtime)
    {
        EXPECT_EQ(runtime.create(StreetBank::kHorn)->start(), ZIRK_OK);
        return runtime.renderBlocks(20);
    };
    Samples played;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        Quorin::Bank *levelBank = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &levelBank), ZIRK_OK);
        playHorn(runtime);
        ASSERT_EQ(levelBank->unload(), ZIRK_OK);
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &levelBank), ZIRK_OK);
        played = runtime.rendered();
        const Samples secondHorn = playHorn(runtime).samples;
        played.insert(played.end(), secondHorn.begin(), secondHorn.end());
        played = withoutSilentStart({played, 2});
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    EXPECT_TRUE(withoutSilentStart(runtime.renderBlocks(60), int(played.size())) == played);
}

// A capture begins while two events play on a full bus, and after a key-off that a third event needs later. Which event
// a new one replaces depends on the order of the starts or on the places of the events, even if they are not 3D.
TEST(CaptureSession, ACaptureThatBeginsLateContinuesLikeTheGame)
{
    constexpr uint32_t kOldest = 2, kFurthest = 4, kBell = 400;
    for (const uint32_t stealingMode : {kOldest, kFurthest})
    {
        StreetBank street;
        street.inputBus(5, street.groupBus("bus:/Full", {.maxPolyphony = 2, .stealingMode = stealingMode}));
        // Adds an endless tone that is cut at the end of the timeline, after a sustain point.
        const auto addEvent = [&](uint32_t number, float level, uint32_t bus)
        {
            EventItem event{.number = number, .inputBus = bus};
            event.triggered = {
                {street.instrument(street.waveform(constant(level, 4800)), event, {.loopCount = -1}), 0, 48000}};
            event.sustainPoints = {24000};
            street.add(event);
        };
        addEvent(kBell, 0.4f, EventBank::kInputBus);
        for (uint32_t i = 0; i < 3; ++i)
            addEvent(300 + 10 * i, 0.05f * float(1 << i), 5); // the sum of the levels tells which events play
        const std::string bank = street.saveToTempFile("street.bank"), captureFile = testing::TempDir() + "late.txt";
        const auto startAt = [](EventRuntime &runtime, uint32_t event, float distance)
        {
            const ZIRK_3D_ATTRIBUTES place = {{0, 0, distance}, {}, {0, 0, 1}, {0, 1, 0}};
            Quorin::EventInstance *instance = runtime.create(event);
            EXPECT_EQ(instance->set3DAttributes(&place), ZIRK_OK);
            EXPECT_EQ(instance->start(), ZIRK_OK);
            runtime.renderBlocks(5);
            return instance;
        };
        float played = 0;
        {
            EventRuntime runtime;
            Quorin::Bank *loadedBank = nullptr;
            ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loadedBank), ZIRK_OK);
            EXPECT_EQ(startAt(runtime, kBell, 0)->keyOff(), ZIRK_OK);
            startAt(runtime, 310, 5);
            startAt(runtime, 300, 30);
            ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
            startAt(runtime, 320, 10);
            played = runtime.renderBlocks(110).left().back();
            ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
        }
        EXPECT_NEAR(played, (stealingMode == kOldest ? 0.25f : 0.3f) * kSpeakerGain, 1e-3f);
        EventRuntime runtime;
        Quorin::CommandReplay *replay = nullptr;
        ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_KEEP_OBJECTS, &replay), ZIRK_OK);
        ASSERT_EQ(replay->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(130).left().back(), played, 1e-3f) << stealingMode;
    }
}

// The event waits at a sustain point for a key-off, and can't start twice within a cooldown. When the capture begins,
// one instance has got its key-off, and its timeline is already scheduled past the sustain point. Three others have
// started one after the other, without key-offs. The last one has got a key-off before its start, which comes later.
TEST(CaptureSession, ACaptureThatBeginsLateRepeatsStartsAndKeyOffs)
{
    constexpr uint32_t kBell = 400;
    StreetBank street;
    EventItem event{.number = kBell, .sustainPoints = {24000}, .cooldown = 0.05f};
    event.triggered = {{street.instrument(street.waveform(constant(0.1f, 4800)), event, {.loopCount = -1}), 0, 48000}};
    street.add(event);
    const std::string bank = street.saveToTempFile("street.bank"), captureFile = testing::TempDir() + "bells.txt";
    {
        EventRuntime runtime;
        Quorin::Bank *loadedBank = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loadedBank), ZIRK_OK);
        Quorin::EventInstance *const lastBell = runtime.create(kBell);
        EXPECT_EQ(lastBell->keyOff(), ZIRK_OK);
        for (const bool hasKeyOff : {true, false, false, false})
        {
            Quorin::EventInstance *const bell = runtime.create(kBell);
            EXPECT_EQ(bell->start(), ZIRK_OK);
            EXPECT_EQ(hasKeyOff ? bell->keyOff() : ZIRK_OK, ZIRK_OK);
            runtime.renderBlocks(10);
        }
        ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        runtime.renderBlocks(10);
        EXPECT_EQ(lastBell->start(), ZIRK_OK);
        EXPECT_NEAR(runtime.renderBlocks(110).left().back(), 0.3f * kSpeakerGain, 1e-3f);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_KEEP_OBJECTS, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    EXPECT_NEAR(runtime.renderBlocks(130).left().back(), 0.3f * kSpeakerGain, 1e-3f);
}

// One event plays, and is started again in the same frame in which the capture begins. Another event was stopped
// shortly before, and is fading out. The replay must only play the restarted event, from its beginning.
TEST(CaptureSession, ACaptureCanBeginWhileOneEventRestartsAndAnotherFadesOut)
{
    StreetBank street;
    EventItem risingEvent{.number = 300}, droneEvent{.number = 301};
    Samples rising(96000);
    for (size_t i = 0; i < rising.size(); ++i)
        rising[i] = 0.1f + float(i) / 96000;
    risingEvent.triggered = {{street.instrument(street.waveform(rising), risingEvent), 0, 96000}};
    street.add(risingEvent);
    // The envelope fades the drone out in 2 seconds when the event is stopped.
    const uint32_t droneInstrument = street.next(),
                   fadeOut = street.envelope(droneInstrument, 0, 0, 0, 0, 0, 0, 0, 2000, -80);
    droneEvent.instruments = {
        street.instrument(street.waveform(constant(0.5f, 4800)), droneEvent,
                          {.loopCount = -1, .properties = {{0, {}, {fadeOut}}}, .number = droneInstrument})};
    droneEvent.sustainPoints = {4800};
    street.add(droneEvent);
    const std::string bank = street.saveToTempFile("street.bank"), captureFile = testing::TempDir() + "midst.txt";
    constexpr int kBlocks = 20;
    {
        EventRuntime runtime;
        Quorin::Bank *loadedBank = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loadedBank), ZIRK_OK);
        Quorin::EventInstance *const risingInstance = runtime.create(300), *const droneInstance = runtime.create(301);
        EXPECT_EQ(risingInstance->start(), ZIRK_OK);
        EXPECT_EQ(droneInstance->start(), ZIRK_OK);
        runtime.renderBlocks(100);
        EXPECT_EQ(droneInstance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        runtime.renderBlocks(2);
        EXPECT_EQ(risingInstance->start(), ZIRK_OK);
        ASSERT_EQ(runtime->startCommandCapture(captureFile.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        runtime.renderBlocks(kBlocks);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(captureFile.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    const float expectedPeak = 0.1f + kBlocks * 512 / 96000.0f;
    EXPECT_NEAR(peak(runtime.renderBlocks(kBlocks).left()), expectedPeak * std::sqrt(0.5f), 0.02f);
}
