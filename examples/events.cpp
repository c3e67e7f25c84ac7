// Plays an event of a bank by its path.
//
//     zirk_events [EVENT [PARAMETER VALUE]...]
//
// Without an argument, the program lists the events in the bank. The bank is Master.bank, which the build writes beside
// this program. Without an audio device the sound goes to zirkoutput.wav.
#include <zirk_quorin.hpp>
#include <zirk_result.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <string>

namespace Quorin = ZIRK::Quorin;

// Ends the program with a message if a call has failed. `action` says what the call was for.
static void check(ZIRK_RESULT result, const char *action)
{
    if (result == ZIRK_OK)
        return;
    std::fprintf(stderr, "%s failed: %s\n", action, ZIRK_ResultMessage(result));
    std::exit(1);
}

static void printEventPaths(Quorin::Bank *bank)
{
    Quorin::EventDescription *events[32];
    int count = 0;
    check(bank->getEventList(events, 32, &count), "Listing the events");
    for (int i = 0; i < count; ++i)
    {
        char path[256];
        check(events[i]->getPath(path, sizeof path, nullptr), "Asking for a path");
        std::printf("%s\n", path);
    }
}

// Plays an event to its end. `parameters` contains the name of a parameter, its value, the name of the next parameter,
// and so on. The list ends with a null pointer.
static void play(Quorin::System *system, const char *path, char **parameters)
{
    Quorin::EventDescription *event;
    Quorin::EventInstance *instance;
    check(system->getEvent(path, &event), path);
    check(event->createInstance(&instance), "Making an instance");
    for (; parameters[0] && parameters[1]; parameters += 2)
        check(instance->setParameterByName(parameters[0], float(std::atof(parameters[1]))), parameters[0]);
    bool endsByItself = false;
    check(event->isOneshot(&endsByItself), "Asking whether it ends");
    check(instance->start(), "Starting it");

    constexpr int kMaxFrames = 250; // events that have no end are stopped after five seconds
    for (int frame = 0;; ++frame)
    {
        check(system->update(), "Updating"); // once for each frame of a game
        ZIRK_QUORIN_PLAYBACK_STATE state;
        check(instance->getPlaybackState(&state), "Asking for its state");
        if (state == ZIRK_QUORIN_PLAYBACK_STOPPED)
            break;
        if (!endsByItself && frame == kMaxFrames)
            check(instance->stop(ZIRK_QUORIN_STOP_ALLOWFADEOUT), "Stopping it");
        const timespec pause = {0, 20'000'000};
        nanosleep(&pause, nullptr);
    }
    instance->release();
}

int main(int argc, char **argv)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_ERROR, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    Quorin::System *system;
    check(Quorin::System::create(&system), "Creating the runtime");
    ZIRK::System *engine;
    check(system->getCoreSystem(&engine), "Reaching the engine");
    int devices = 0;
    check(engine->getNumDrivers(&devices), "Looking for audio devices");
    if (devices == 0)
    {
        std::printf("No audio device: writing zirkoutput.wav\n");
        check(engine->setOutput(ZIRK_OUTPUTTYPE_WAVWRITER), "Choosing the output");
    }
    check(system->initialize(128, ZIRK_QUORIN_INIT_NORMAL, ZIRK_INIT_NORMAL, nullptr), "Starting the runtime");

    const std::string program = argv[0];
    const std::string file = program.substr(0, program.rfind('/') + 1) + "Master.bank";
    Quorin::Bank *bank;
    check(system->loadBankFile(file.c_str(), ZIRK_QUORIN_LOAD_BANK_NORMAL, &bank), file.c_str());
    if (argc < 2)
        printEventPaths(bank);
    else
        play(system, argv[1], argv + 2);
    check(system->release(), "Releasing the runtime");
}
