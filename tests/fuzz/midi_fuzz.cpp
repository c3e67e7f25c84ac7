// Plays the input of the fuzzer as a MIDI song with a DLS instrument bank. The first two bytes of the input are the
// size of the bank. Then follow the bank and the song.
//
//     tests/fuzz/run midi_fuzz [seconds] [corpus folder]
#include "zirk.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace
{
std::string gBank; // content of the DLS file

// Every file name opens the bank.
ZIRK_RESULT openBank(const char *, unsigned int *size, void **handle, void *)
{
    *size = unsigned(gBank.size());
    *handle = new size_t(0);
    return ZIRK_OK;
}
ZIRK_RESULT closeBank(void *handle, void *)
{
    delete static_cast<size_t *>(handle);
    return ZIRK_OK;
}
ZIRK_RESULT readBank(void *handle, void *buffer, unsigned int size, unsigned int *read, void *)
{
    size_t &position = *static_cast<size_t *>(handle);
    *read = unsigned(std::min<size_t>(size, gBank.size() - position));
    std::memcpy(buffer, gBank.data() + position, *read);
    position += *read;
    return *read < size ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}
ZIRK_RESULT seekBank(void *handle, unsigned int position, void *)
{
    *static_cast<size_t *>(handle) = std::min<size_t>(position, gBank.size());
    return ZIRK_OK;
}

ZIRK::System *createSystem()
{
    ZIRK::System *system = nullptr;
    ZIRK_Debug_Initialize(ZIRK_DEBUG_LEVEL_NONE, ZIRK_DEBUG_MODE_TTY, nullptr, nullptr);
    if (ZIRK_System_Create(&system, ZIRK_VERSION) != ZIRK_OK ||
        system->setOutput(ZIRK_OUTPUTTYPE_NOSOUND_NRT) != ZIRK_OK ||
        system->init(8, ZIRK_INIT_STREAM_FROM_UPDATE, nullptr) != ZIRK_OK ||
        system->setFileSystem(openBank, closeBank, readBank, seekBank, nullptr, nullptr, -1) != ZIRK_OK)
        abort();
    return system;
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static ZIRK::System *const system = createSystem();
    if (size < 2)
        return 0;
    const size_t bankSize = std::min<size_t>(data[0] | data[1] << 8, size - 2);
    gBank.assign(reinterpret_cast<const char *>(data) + 2, bankSize);
    const std::vector<char> song(data + 2 + bankSize, data + size);
    if (song.empty())
        return 0;

    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof info;
    info.length = unsigned(song.size());
    info.dlsname = "bank";
    info.maxpolyphony = 6;
    info.suggestedsoundtype = ZIRK_SOUND_TYPE_MIDI;
    ZIRK::Sound *sound = nullptr;
    if (system->createStream(song.data(), ZIRK_OPENMEMORY, &info, &sound) != ZIRK_OK)
        return 0;
    ZIRK_SOUND_TYPE type = ZIRK_SOUND_TYPE_UNKNOWN;
    sound->getFormat(&type, nullptr, nullptr, nullptr);
    if (type != ZIRK_SOUND_TYPE_MIDI) // open_codec_fuzz tests the other codecs
    {
        sound->release();
        return 0;
    }
    float samples[2048];
    unsigned int length = 0, got = 0;
    sound->getLength(&length, ZIRK_TIMEUNIT_PCM);
    length = std::min(length, 4000000u); // limits the time for long songs
    for (unsigned int position : {0u, length / 3, length / 2, 17u})
        if (sound->seekData(position) == ZIRK_OK)
            for (int i = 0; i < 4; ++i)
            {
                sound->readData(samples, sizeof samples, &got);
                if (std::any_of(samples, samples + got / sizeof(float),
                                [](float sample) { return !std::isfinite(sample); }))
                    abort();
            }
    sound->release();
    return 0;
}
