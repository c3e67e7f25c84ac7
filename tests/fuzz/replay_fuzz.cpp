// Loads and plays damaged captures, while the host seeks in the replay.
//
//     tests/fuzz/run replay_fuzz [seconds] [corpus folder]
#include "bank_writer/event_bank.h"
#include "zirk.h"
#include "zirk_quorin.h"

#include <cstdlib>
#include <fstream>
#include <unistd.h>

namespace
{
// The bank of the game: an event with parameters, another one with a sustain point, and a bus with a VCA.
struct GameBank : EventBank
{
    GameBank()
    {
        bankID = 1;
        const uint32_t allVca = vca("vca:/All"), musicBus = groupBus("bus:/Music", kMasterBus, 0, {}, {allVca});
        inputBus(4, musicBus);
        const uint32_t wind = parameter({.name = "Wind", .maximum = 10});
        // 0x28: whole numbers with labels.
        const uint32_t season =
            parameter({.name = "Season", .maximum = 1, .flags = 0x28, .labels = {"Summer", "Winter"}});
        parameter({.name = "Weather", .maximum = 10, .flags = 1}); // 1: global
        EventItem bell{.number = 100};
        bell.triggered = {{instrument(waveform(sine(880, 48000, 4800)), bell), 0, 4800}};
        bell.parameters = {wind, season};
        bell.inputBus = 4;
        add(bell);
        EventItem drone{.number = 200};
        drone.triggered = {{instrument(waveform(constant(0.25f, 48000)), drone), 0, 48000}};
        drone.sustainPoints = {4800};
        add(drone);
        names["event:/Bell"] = 100;
    }
};

const std::string kBankPath = "/dev/shm/zirk_fuzz_" + std::to_string(getpid());
ZIRK_QUORIN_SYSTEM *gSystem;

void update(int times)
{
    for (int i = 0; i < times; ++i)
        ZIRK_Quorin_System_Update(gSystem);
}

// Captures a session with many kinds of calls.
void captureSession(const std::string &capturePath)
{
    ZIRK_QUORIN_BANK *bank;
    ZIRK_QUORIN_EVENTDESCRIPTION *event;
    ZIRK_QUORIN_EVENTINSTANCE *bell;
    ZIRK_QUORIN_BUS *bus;
    ZIRK_QUORIN_VCA *vca;
    ZIRK_QUORIN_PARAMETER_DESCRIPTION wind;
    const ZIRK_3D_ATTRIBUTES attributes = {{1, 2, 3}, {0, 0, 0}, {0, 0, 1}, {0, 1, 0}};
    float value = 0.5f;
    int count;
    ZIRK_Quorin_System_StartCommandCapture(gSystem, capturePath.c_str(), 0);
    ZIRK_Quorin_System_LoadBankFile(gSystem, kBankPath.c_str(), 0, &bank);
    ZIRK_Quorin_System_GetEvent(gSystem, "event:/Bell", &event);
    ZIRK_Quorin_System_GetBus(gSystem, "bus:/Music", &bus);
    ZIRK_Quorin_System_GetVCA(gSystem, "vca:/All", &vca);
    ZIRK_Quorin_System_SetNumListeners(gSystem, 2);
    ZIRK_Quorin_System_SetListenerAttributes(gSystem, 1, &attributes, nullptr);
    ZIRK_Quorin_System_SetParameterByName(gSystem, "Weather", 3, 0);
    ZIRK_Quorin_EventDescription_LoadSampleData(event);
    ZIRK_Quorin_EventDescription_CreateInstance(event, &bell);
    ZIRK_Quorin_EventDescription_GetInstanceCount(event, &count);
    ZIRK_Quorin_EventDescription_GetParameterDescriptionByIndex(event, 0, &wind);
    ZIRK_Quorin_EventInstance_SetParametersByIDs(bell, &wind.id, &value, 1, 0);
    ZIRK_Quorin_EventInstance_SetParameterByNameWithLabel(bell, "Season", "Winter", 0);
    ZIRK_Quorin_EventInstance_Set3DAttributes(bell, &attributes);
    ZIRK_Quorin_EventInstance_Start(bell);
    update(3);
    ZIRK_Quorin_EventInstance_SetTimelinePosition(bell, 20);
    ZIRK_Quorin_EventInstance_KeyOff(bell);
    ZIRK_Quorin_Bus_LockChannelGroup(bus);
    ZIRK_Quorin_Bus_SetVolume(bus, 0.5f);
    ZIRK_Quorin_VCA_SetVolume(vca, 0.5f);
    ZIRK_Quorin_Bus_StopAllEvents(bus, ZIRK_QUORIN_STOP_ALLOWFADEOUT);
    ZIRK_Quorin_Bus_UnlockChannelGroup(bus);
    ZIRK_Quorin_EventInstance_Release(bell);
    update(3);
    ZIRK_Quorin_Bank_Unload(bank);
    ZIRK_Quorin_System_StopCommandCapture(gSystem);
}

// Older versions captured calls that no longer exist. A replay converts them.
void writeCaptureOfOldVersion(const std::string &capturePath)
{
    std::ofstream(capturePath) << "System::loadBankFile, " << kBankPath
                               << ", 0, 7\nSystem::flushCommands\nSystem::getEvent, "
                                  "{00000064-0000-0000-0000-000000000000}, 8\nEventDescription::createInstance, 8, 9\n"
                                  "EventInstance::getParameter, 9, Wind, 10\nParameterInstance::setValue, 10, 0.5\n"
                                  "EventInstance::getParameterByIndex, 9, 1, 11\nParameterInstance::setValue, 11, 1\n"
                                  "EventInstance::setParameterValueByIndex, 9, 0, 3\nEventInstance::start, 9\n"
                                  "EventInstance::setParameterValuesByIndices, 48, 9, 2, {0,1}, {0.5,1}\n"
                                  "EventInstance::getCue, 9, KeyOff, 12\nCueInstance::trigger, 12\n";
}
} // namespace

// Writes two undamaged captures into the corpus folder. The fuzzer starts from these files.
extern "C" int LLVMFuzzerInitialize(int *argumentCount, char ***arguments)
{
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    const std::string folder = *argumentCount > 1 ? (*arguments)[1] : ".";
    std::ofstream(kBankPath, std::ios::binary) << GameBank().bytes();
    ZIRK_SYSTEM *engine;
    ZIRK_Quorin_System_Create(&gSystem, ZIRK_QUORIN_VERSION);
    ZIRK_Quorin_System_GetCoreSystem(gSystem, &engine);
    ZIRK_System_SetOutput(engine, ZIRK_OUTPUTTYPE_NOSOUND_NRT);
    if (ZIRK_Quorin_System_Initialize(gSystem, 64,
                                      ZIRK_QUORIN_INIT_SYNCHRONOUS_UPDATE | ZIRK_QUORIN_INIT_LOAD_FROM_UPDATE,
                                      ZIRK_INIT_STREAM_FROM_UPDATE, nullptr) != ZIRK_OK)
        abort();
    captureSession(folder + "/session");
    writeCaptureOfOldVersion(folder + "/old");
    return 0;
}

// The input is the capture. Its last four bytes also choose the flags of the replay, and the positions to which the
// host seeks.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < 8)
        return 0;
    const uint8_t *hostActions = data + size - 4;
    const std::string capturePath = kBankPath + ".txt";
    std::ofstream(capturePath, std::ios::binary).write(reinterpret_cast<const char *>(data), std::streamsize(size));
    ZIRK_QUORIN_COMMANDREPLAY *replay = nullptr;
    if (ZIRK_Quorin_System_LoadCommandReplay(gSystem, capturePath.c_str(), hostActions[0] & 7, &replay) != ZIRK_OK)
        return 0;
    int count = 0;
    ZIRK_Quorin_CommandReplay_GetCommandCount(replay, &count);
    for (int i = 0; i < count; ++i)
    {
        char text[600];
        ZIRK_QUORIN_COMMAND_INFO info;
        ZIRK_Quorin_CommandReplay_GetCommandString(replay, i, text, sizeof(text));
        ZIRK_Quorin_CommandReplay_GetCommandInfo(replay, i, &info);
    }
    if (hostActions[0] & 8)
        ZIRK_Quorin_System_StartCommandCapture(gSystem, "/dev/null", 0);
    ZIRK_Quorin_CommandReplay_Start(replay);
    update(4);
    for (int i = 1; i < 4; ++i)
    {
        if (hostActions[i] & 1)
            ZIRK_Quorin_CommandReplay_SeekToCommand(replay, hostActions[i] >> 1);
        else
            ZIRK_Quorin_CommandReplay_SeekToTime(replay, float(hostActions[i]) / 100);
        update(3);
    }
    ZIRK_Quorin_CommandReplay_Release(replay);
    update(2);
    ZIRK_Quorin_System_StopCommandCapture(gSystem);
    ZIRK_Quorin_System_UnloadAll(gSystem);
    update(2);
    return 0;
}
