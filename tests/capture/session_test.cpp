// Busy sessions are captured and replayed: the replay must make the same calls and give the same output.
#include "capture_host.h"

#include <map>

namespace Quorin = ZIRK::Quorin;

namespace
{
// A busy game. play() makes its calls in `blocks` updates and returns their output.
class Game
{
public:
    Game(EventRuntime &runtime, const std::string &bankFile) : mRuntime(runtime), mBankFile(bankFile) {}

    Signal play(int blocks)
    {
        Signal all;
        for (int i = 0; i < blocks; ++i)
        {
            act(i);
            const Signal block = mRuntime.renderBlocks(1);
            all.samples.insert(all.samples.end(), block.samples.begin(), block.samples.end());
        }
        return all;
    }

private:
    float number(float most) { return std::uniform_real_distribution<float>(0, most)(mRandom); }

    void act(int update)
    {
        Quorin::System *system = mRuntime.system();
        const auto done = [](ZIRK_RESULT result) { EXPECT_EQ(result, ZIRK_OK); };
        if (update == 0)
        {
            done(system->loadBankFile(mBankFile.c_str(), ZIRK_QUORIN_LOAD_BANK_NORMAL, &mBank));
            done(system->getEvent("event:/Car", &mCar));
            done(system->getEvent("event:/Horn", &mHorn));
            done(system->getBus("bus:/Traffic", &mBus));
            done(system->getVCA("vca:/City", &mVCA));
            done(system->setNumListeners(2));
            done(system->flushSampleLoading());
        }
        if (update % 40 == 0)
        {
            mCars.emplace_back();
            done(mCar->createInstance(&mCars.back()));
            done(mCars.back()->setPitch(0.5f + number(1)));
            done(mCars.back()->start());
        }
        if (update % 7 == 3)
            return; // some updates without calls
        for (Quorin::EventInstance *car : mCars)
        {
            const ZIRK_3D_ATTRIBUTES place = {{number(30), 0, number(30)}, {}, {0, 0, 1}, {0, 1, 0}};
            done(car->set3DAttributes(&place));
            done(car->setParameterByName("Speed", number(100)));
        }
        if (update % 25 == 10)
        {
            Quorin::EventInstance *horn;
            done(mHorn->createInstance(&horn));
            done(horn->setVolume(number(1)));
            done(horn->start());
            done(horn->release());
        }
        if (update % 30 == 20)
        {
            done(mBus->setVolume(0.25f + number(1)));
            done(mVCA->setVolume(0.5f + number(0.5f)));
            done(mCars.front()->setParameterByNameWithLabel("Gear", "High"));
            done(mCars.front()->setPaused(update % 60 == 20));
            const ZIRK_3D_ATTRIBUTES place = {{number(30), 0, number(30)}, {}, {0, 0, 1}, {0, 1, 0}};
            done(system->setListenerAttributes(1, &place));
        }
        if (update == 150)
            done(mCars[1]->keyOff());
        if (update == 170)
        {
            done(mCars[2]->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT));
            done(mCars[2]->release());
            mCars.erase(mCars.begin() + 2);
        }
    }

    EventRuntime &mRuntime;
    std::string mBankFile;
    std::mt19937 mRandom;
    Quorin::Bank *mBank = nullptr;
    Quorin::EventDescription *mCar = nullptr, *mHorn = nullptr;
    Quorin::Bus *mBus = nullptr;
    Quorin::VCA *mVCA = nullptr;
    std::vector<Quorin::EventInstance *> mCars;
};

// The signal from its first audible sample on.
Samples soundOf(const Signal &signal, int length = -1)
{
    const auto first = std::find_if(signal.samples.begin(), signal.samples.end(), [](float x) { return x != 0; });
    return {first, length < 0 ? signal.samples.end() : first + length};
}

// The commands from the first loaded bank on. Handles become #1, #2 ... in the order in which they appear, so that two
// captures can be compared.
std::vector<std::string> commandsIn(const std::string &path)
{
    std::vector<std::string> lines = linesOf(path);
    const auto isLoad = [](const std::string &line) { return line.starts_with("System::loadBank"); };
    lines.erase(lines.begin(), std::find_if(lines.begin(), lines.end(), isLoad));
    std::map<std::string, std::string> numbers;
    for (std::string &line : lines)
        for (size_t start = 0, end; (start = line.find(", ", start)) != std::string::npos; start = end)
        {
            start += 2;
            end = std::min(line.find(',', start), line.size());
            const std::string argument = line.substr(start, end - start);
            if (argument.size() < 7 || argument.find_first_not_of("0123456789") != std::string::npos)
                continue;
            std::string &number = numbers[argument];
            if (number.empty())
                number = "#" + std::to_string(numbers.size());
            line.replace(start, argument.size(), number);
            end = start + number.size();
        }
    return lines;
}
} // namespace

// The host makes calls in a callback before each update, and events start others or themselves when they end. A replay
// must repeat these calls at the same time, even at a sample rate at which a block isn't a whole number of ticks, and
// whenever the replay begins.
TEST(CaptureSession, AReplayRepeatsCallsMadeInCallbacks)
{
    const std::string bank = Street().save("street.bank"), file = testing::TempDir() + "callbacks.txt";
    static Quorin::EventInstance *car;
    static Quorin::EventDescription *horn;
    static int updates, ends;
    constexpr int kBlocks = 200;
    constexpr ZIRK_QUORIN_INITFLAGS kFlags = ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE;
    for (const int rate : {48000, 44100})
    {
        Signal played;
        updates = ends = 0;
        {
            EventRuntime runtime(kFlags, {.rate = rate});
            ASSERT_EQ(runtime->startCommandCapture(file.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
            Quorin::Bank *loaded = nullptr;
            Quorin::EventDescription *description = nullptr;
            ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loaded), ZIRK_OK);
            ASSERT_EQ(runtime->getEvent("event:/Car", &description), ZIRK_OK);
            ASSERT_EQ(description->createInstance(&car), ZIRK_OK);
            ASSERT_EQ(car->start(), ZIRK_OK);
            ASSERT_EQ(runtime->getEvent("event:/Horn", &horn), ZIRK_OK);
            ASSERT_EQ(horn->setCallback(
                          [](ZIRK_QUORIN_EVENT_CALLBACK_TYPE, ZIRK_QUORIN_EVENTINSTANCE *event, void *)
                          {
                              Quorin::EventInstance *other = nullptr;
                              if (++ends % 2)
                                  return event->start();
                              EXPECT_EQ(horn->createInstance(&other), ZIRK_OK);
                              return other->start();
                          },
                          ZIRK_QUORIN_EVENT_CALLBACK_STOPPED),
                      ZIRK_OK);
            ASSERT_EQ(runtime->setCallback(
                          [](ZIRK_QUORIN_SYSTEM *, ZIRK_QUORIN_SYSTEM_CALLBACK_TYPE, void *, void *)
                          {
                              ++updates;
                              for (int i = 0; i < 12; ++i) // more than the frames that a replay carries out per update
                                  EXPECT_EQ(car->setVolume(float((updates + i) % 10) / 10), ZIRK_OK);
                              return ZIRK_OK;
                          },
                          ZIRK_QUORIN_SYSTEM_CALLBACK_PREUPDATE),
                      ZIRK_OK);
            Quorin::EventInstance *first = nullptr;
            ASSERT_EQ(horn->createInstance(&first), ZIRK_OK);
            ASSERT_EQ(first->start(), ZIRK_OK);
            played = runtime.renderBlocks(kBlocks);
            ASSERT_EQ(runtime->setCallback(nullptr, 0), ZIRK_OK);
            ASSERT_EQ(horn->setCallback(nullptr, 0), ZIRK_OK);
            ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
            EXPECT_GE(ends, 4);
        }
        for (const int before : {0, 1, 2})
        {
            EventRuntime runtime(kFlags, {.rate = rate});
            runtime.renderBlocks(before);
            Quorin::CommandReplay *replay = nullptr;
            ASSERT_EQ(runtime->loadCommandReplay(file.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
            ASSERT_EQ(replay->start(), ZIRK_OK);
            const Signal again = runtime.renderBlocks(kBlocks + 10);
            const int length = int(soundOf(played).size());
            EXPECT_TRUE(soundOf(again, length) == soundOf(played)) << rate << " Hz, " << before << " updates before it";
        }
    }
}

// The instance limit steals the furthest car, so the replay must also repeat the positions that cars get after their
// start.
TEST(CaptureSession, AReplayGivesTheSameCommandsAndSamples)
{
    const std::string bank = Street(1, 2).save("street.bank"), first = testing::TempDir() + "first.txt",
                      second = testing::TempDir() + "second.txt";
    constexpr int kBlocks = 220;
    Signal played, again;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(first.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        played = Game(runtime, bank).play(kBlocks);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    {
        EventRuntime runtime;
        Quorin::CommandReplay *replay = nullptr;
        ASSERT_EQ(runtime->loadCommandReplay(first.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
        ASSERT_EQ(runtime->startCommandCapture(second.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        ASSERT_EQ(replay->start(), ZIRK_OK);
        again = runtime.renderBlocks(kBlocks + 10);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    // The replay starts later than the capture did, and its runtime has other handles.
    EXPECT_EQ(soundOf(again, int(soundOf(played).size())), soundOf(played));
    const std::vector<std::string> captured = commandsIn(first), repeated = commandsIn(second);
    ASSERT_GT(captured.size(), 1000);
    for (size_t i = 0; i < captured.size(); ++i)
        ASSERT_EQ(captured[i], i < repeated.size() ? repeated[i] : "") << i;
}

// The game sets the parameter "Ground" after it has started a step, but in the same frame.
TEST(CaptureSession, AReplayStartsEventsWithAllSettingsOfTheirFrame)
{
    Street street;
    EventItem step{.number = 300};
    const uint32_t ground = street.next();
    for (const float each : {0.0f, 1.0f})
        step.triggered.push_back({street.instrument(street.waveform(constant(each ? 0.5f : 0.1f, 2000)), step,
                                                    {.conditions = street.within(ground, each, each)}),
                                  0, 2000});
    step.parameters = {street.parameter({.name = "Ground", .number = ground})};
    street.add(step);
    const std::string bank = street.save("street.bank"), file = testing::TempDir() + "steps.txt";
    Samples played;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(file.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        Quorin::Bank *loaded = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loaded), ZIRK_OK);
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
        played = soundOf({played, 2});
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(file.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    EXPECT_EQ(soundOf(runtime.renderBlocks(70), int(played.size())), played);
}

// The game unloads one level's bank and loads the next one in the same frame.
TEST(CaptureSession, AReplayUnloadsAndLoadsBanksInOneFrame)
{
    const std::string bank = Street().save("street.bank"), file = testing::TempDir() + "levels.txt";
    const auto play = [](EventRuntime &runtime)
    {
        EXPECT_EQ(runtime.create(Street::kHorn)->start(), ZIRK_OK);
        return runtime.renderBlocks(20);
    };
    Samples played;
    {
        EventRuntime runtime;
        ASSERT_EQ(runtime->startCommandCapture(file.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        Quorin::Bank *level = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &level), ZIRK_OK);
        play(runtime);
        ASSERT_EQ(level->unload(), ZIRK_OK);
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &level), ZIRK_OK);
        played = runtime.rendered();
        const Samples more = play(runtime).samples;
        played.insert(played.end(), more.begin(), more.end());
        played = soundOf({played, 2});
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(file.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    EXPECT_TRUE(soundOf(runtime.renderBlocks(60), int(played.size())) == played);
}

// When the capture begins, one event is restarted in the same frame. Another one is fading out, as it was stopped at
// its sustain point.
TEST(CaptureSession, ACaptureMayBeginWhileEventsRestartAndFadeOut)
{
    Street street;
    EventItem rise{.number = 300}, drone{.number = 301};
    Samples rising(96000);
    for (size_t i = 0; i < rising.size(); ++i)
        rising[i] = 0.1f + float(i) / 96000;
    rise.triggered = {{street.instrument(street.waveform(rising), rise), 0, 96000}};
    street.add(rise);
    const uint32_t own = street.next(), fade = street.envelope(own, 0, 0, 0, 0, 0, 0, 0, 2000, -80);
    drone.instruments = {street.instrument(street.waveform(constant(0.5f, 4800)), drone,
                                           {.loopCount = -1, .properties = {{0, {}, {fade}}}, .number = own})};
    drone.sustainPoints = {4800};
    street.add(drone);
    const std::string bank = street.save("street.bank"), file = testing::TempDir() + "midst.txt";
    constexpr int kBlocks = 20;
    {
        EventRuntime runtime;
        Quorin::Bank *loaded = nullptr;
        ASSERT_EQ(runtime->loadBankFile(bank.c_str(), 0, &loaded), ZIRK_OK);
        Quorin::EventInstance *const first = runtime.create(300), *const second = runtime.create(301);
        EXPECT_EQ(first->start(), ZIRK_OK);
        EXPECT_EQ(second->start(), ZIRK_OK);
        runtime.renderBlocks(100);
        EXPECT_EQ(second->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), ZIRK_OK);
        runtime.renderBlocks(2);
        EXPECT_EQ(first->start(), ZIRK_OK);
        ASSERT_EQ(runtime->startCommandCapture(file.c_str(), ZIRK_QUORIN_CAPTURE_NORMAL), ZIRK_OK);
        runtime.renderBlocks(kBlocks);
        ASSERT_EQ(runtime->stopCommandCapture(), ZIRK_OK);
    }
    EventRuntime runtime;
    Quorin::CommandReplay *replay = nullptr;
    ASSERT_EQ(runtime->loadCommandReplay(file.c_str(), ZIRK_QUORIN_REPLAY_NORMAL, &replay), ZIRK_OK);
    ASSERT_EQ(replay->start(), ZIRK_OK);
    const float most = 0.1f + kBlocks * 512 / 96000.0f;
    EXPECT_NEAR(peak(runtime.renderBlocks(kBlocks).left()), most * std::sqrt(0.5f), 0.02f);
}
