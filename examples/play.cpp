// Plays files and URLs one after the other. Without arguments, plays a short piece of music that the engine
// synthesises.
//
//     zirk_play [FILE or URL ...]
//     zirk_play SONG.mid BANK.dls
//
// MIDI files need a bank of instruments (a DLS file). If the arguments contain several banks, the first one is used for
// all MIDI files.
//
// Without an audio device the sound goes to zirkoutput.wav, as fast as it can be computed. If an argument is a URL, the
// file is written in real time, because streams from the network arrive in real time.
#include <zirk.hpp>
#include <zirk_result.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <vector>

// Ends the program with a message if a call has failed. `action` says what the call was for. A game would continue
// instead, without the sound or feature that has failed.
static void check(ZIRK_RESULT result, const char *action)
{
    if (result == ZIRK_OK)
        return;
    std::fprintf(stderr, "\n%s failed: %s\n", action, ZIRK_ResultMessage(result));
    std::exit(1);
}

class Player
{
public:
    // `playsInRealTime` says whether the sound must be computed in real time, even if it goes to a file.
    explicit Player(bool playsInRealTime)
    {
        // check() prints what fails, so no log is needed.
        ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
        check(ZIRK_System_Create(&system, ZIRK_VERSION), "Creating the engine");
        int devices = 0;
        check(system->getNumDrivers(&devices), "Looking for audio devices");
        const bool writesFile = devices == 0;
        waitsBetweenUpdates = playsInRealTime || !writesFile;
        if (writesFile)
            check(system->setOutput(playsInRealTime ? ZIRK_OUTPUTTYPE_WAVWRITER : ZIRK_OUTPUTTYPE_WAVWRITER_NRT),
                  "Choosing the output");
        check(system->init(64, ZIRK_INIT_NORMAL, nullptr), "Starting the engine");
        std::printf(writesFile ? "No audio device: writing zirkoutput.wav\n" : "Playing through the default device\n");

        // The whole mix passes through the last DSP unit of the master group (its head), so this unit can measure it.
        ZIRK::ChannelGroup *master;
        check(system->getMasterChannelGroup(&master), "Reaching the master group");
        check(master->getDSP(ZIRK_CHANNELCONTROL_DSP_HEAD, &meter), "Reaching the mix");
        check(meter->setMeteringEnabled(false, true), "Measuring the mix");
    }
    ~Player() { system->release(); }

    // A game calls this once per frame. Here it is called fifty times a second, or without pauses.
    void update()
    {
        check(system->update(), "Updating");
        if (waitsBetweenUpdates)
        {
            const timespec pause = {0, 20'000'000};
            nanosleep(&pause, nullptr);
        }
    }

    // Prints a line with the title, the position, the length and the level, ten times for each second of sound.
    // `lengthMs` is ~0u if the length is unknown.
    void showProgress(const char *title, unsigned int positionMs, unsigned int lengthMs)
    {
        if (positionMs / 100 == shownPositionMs / 100)
            return;
        shownPositionMs = positionMs;
        ZIRK_DSP_METERING_INFO level;
        check(meter->getMeteringInfo(nullptr, &level), "Reading the level");
        float peak = 0;
        for (int channel = 0; channel < level.numchannels; ++channel)
            peak = std::fmax(peak, level.peaklevel[channel]);
        // One bar for each 2 dB above -40 dB.
        const int bars = peak > 0 ? int(std::fmax(0, 20 + std::log10(peak) * 10)) : 0;
        char length[16] = "--:--";
        if (lengthMs != ~0u) // unknown for radio stations, for example
            std::snprintf(length, sizeof length, "%2u:%02u", lengthMs / 60000, lengthMs / 1000 % 60);
        std::printf("\r%-40.40s %2u:%02u / %s  %-20.*s", title, positionMs / 60000, positionMs / 1000 % 60, length,
                    bars, "####################");
        std::fflush(stdout);
    }

    ZIRK::System *system = nullptr;

private:
    bool waitsBetweenUpdates = false; // false: the output computes a block in each update, as fast as it can
    ZIRK::DSP *meter = nullptr;
    unsigned int shownPositionMs = ~0u; // the last position that was printed; ~0u if none was printed yet
};

static bool playFile(Player &player, const char *name, const char *instrumentBank)
{
    ZIRK::Sound *sound = nullptr;
    ZIRK::Channel *channel = nullptr;
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.dlsname = instrumentBank;
    // A music module would play for ever without ZIRK_ACCURATE_LENGTH. URLs are opened without this flag: to find the
    // exact length, the engine may have to read the whole file, and radio stations have no end.
    const ZIRK_MODE mode = std::strstr(name, "://") ? ZIRK_DEFAULT : ZIRK_ACCURATE_LENGTH;
    ZIRK_RESULT result = player.system->createStream(name, mode, &info, &sound);
    if (result == ZIRK_OK)
        result = player.system->playSound(sound, nullptr, false, &channel);
    if (result != ZIRK_OK)
    {
        std::fprintf(stderr, "%s can't be played: %s\n", name, ZIRK_ResultMessage(result));
        if (result == ZIRK_ERR_PLUGIN_NEEDS_RESOURCE)
            std::fprintf(stderr, "Name a bank of instruments (.dls) too.\n");
        ZIRK_TAG entry; // a playlist can be opened, but contains only the names of files to play
        for (int i = 0; sound && sound->getTag("FILE", i, &entry) == ZIRK_OK; ++i)
            std::fprintf(stderr, "It names %s\n", static_cast<const char *>(entry.data));
        if (sound)
            sound->release();
        return false;
    }
    char title[128] = "";
    unsigned int length = 0;
    sound->getName(title, sizeof title);
    sound->getLength(&length, ZIRK_TIMEUNIT_MS);

    for (bool playing = true; playing; channel->isPlaying(&playing))
    {
        unsigned int position = 0;
        channel->getPosition(&position, ZIRK_TIMEUNIT_MS);
        player.showProgress(title[0] ? title : name, position, length);
        player.update();
    }
    std::printf("\n");
    sound->release();
    return true;
}

// Plays a few notes and a hum that moves around the listener. All tones come from oscillators, and a reverb makes them
// sound as if they were in a hall.
static void playPiece(Player &player)
{
    ZIRK::System *const system = player.system;
    const float pieceSeconds = 12;
    int rate;
    check(system->getSoftwareFormat(&rate, nullptr, nullptr), "Reading the mixer's rate");

    ZIRK::Reverb3D *hall;
    const ZIRK_VECTOR centre = {0, 0, 0};
    const ZIRK_REVERB_PROPERTIES reverb = {2900, 20, 30, 5000, 50, 100, 100, 250, 0, 6000, 70, -9};
    check(system->createReverb3D(&hall), "Building a hall");
    hall->set3DAttributes(&centre, 10, 20);
    hall->setProperties(&reverb);

    ZIRK::ChannelGroup *master;
    uint64_t startOfPiece; // on the mixer's clock, in samples
    check(system->getMasterChannelGroup(&master), "Reaching the master group");
    check(master->getDSPClock(&startOfPiece, nullptr), "Reading the clock");

    // The mixer's clock schedules each note, so the note starts and fades on the exact sample.
    std::vector<ZIRK::DSP *> tones;
    // `start` and `length` are in seconds.
    const auto playNote = [&](float start, float length, float frequency, float volume)
    {
        ZIRK::DSP *tone;
        ZIRK::Channel *channel;
        check(system->createDSPByType(ZIRK_DSP_TYPE_OSCILLATOR, &tone), "Making an oscillator");
        tone->setParameterFloat(ZIRK_DSP_OSCILLATOR_FREQUENCY, frequency);
        check(system->playDSP(tone, nullptr, true, &channel), "Playing an oscillator");
        const uint64_t startClock = startOfPiece + uint64_t(start * rate),
                       endClock = startClock + uint64_t(length * rate);
        channel->setDelay(startClock, endClock);
        channel->addFadePoint(startClock, 0);
        channel->addFadePoint(startClock + rate / 100, volume); // the note fades in over 10 ms
        channel->addFadePoint(endClock, 0);
        channel->setPaused(false);
        tones.push_back(tone);
        return channel;
    };
    const float chords[4][4] = {{220, 261.63f, 329.63f, 440},
                                {174.61f, 261.63f, 349.23f, 440},
                                {196, 246.94f, 293.66f, 392},
                                {220, 261.63f, 329.63f, 523.25f}};
    for (int chord = 0; chord < 4; ++chord)
        for (int tone = 0; tone < 4; ++tone)
            playNote(chord * 2.5f + tone * 0.3f, 2.4f, chords[chord][tone], 0.1f);

    ZIRK::Channel *hum = playNote(0.5f, pieceSeconds - 2, 110, 0.3f);
    tones.back()->setParameterInt(ZIRK_DSP_OSCILLATOR_OSCILLATOR_TYPE, 4); // a triangle
    hum->setMode(ZIRK_3D);

    for (uint64_t clock = startOfPiece; clock < startOfPiece + uint64_t(pieceSeconds * rate);
         master->getDSPClock(&clock, nullptr))
    {
        const float passedSeconds = float(clock - startOfPiece) / rate, angle = passedSeconds * 1.5f;
        const ZIRK_VECTOR position = {2 * std::sin(angle), 0, 2 * std::cos(angle)};
        hum->set3DAttributes(&position, nullptr);
        player.showProgress("A hall, four chords and a hum", unsigned(passedSeconds * 1000),
                            unsigned(pieceSeconds * 1000));
        player.update();
    }
    std::printf("\n");
    for (ZIRK::DSP *tone : tones)
        tone->release();
    hall->release();
}

static bool isInstrumentBank(const char *name)
{
    const char *const dot = std::strrchr(name, '.');
    return dot && (std::strcmp(dot, ".dls") == 0 || std::strcmp(dot, ".DLS") == 0);
}

int main(int argc, char **argv)
{
    if (argc > 1 && std::strcmp(argv[1], "--help") == 0)
    {
        std::printf(
            "zirk_play [FILE or URL ...]    plays them one after the other, or a short piece of its own\n"
            "zirk_play SONG.mid BANK.dls    a MIDI file with a bank of instruments\n"
            "It knows WAV, AIFF, MP3, Ogg Vorbis and FLAC files, sample banks, MOD, S3M, XM, IT and MIDI songs, "
            "and playlists.\n");
        return 0;
    }
    bool hasURL = false;
    const char *instrumentBank = nullptr;
    for (int i = 1; i < argc; ++i)
    {
        hasURL |= std::strstr(argv[i], "://") != nullptr;
        if (!instrumentBank && isInstrumentBank(argv[i]))
            instrumentBank = argv[i];
    }
    Player player(hasURL);
    if (argc < 2)
        playPiece(player);
    bool allPlayed = true;
    for (int i = 1; i < argc; ++i)
        if (argv[i] != instrumentBank)
            allPlayed &= playFile(player, argv[i], instrumentBank);
    return allPlayed ? 0 : 1;
}
