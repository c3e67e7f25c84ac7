// Which IT modules open, and what the codec reads from them.
#include "codec/codec_test_support.h"
#include "music/codec_it.h"
#include "support/it_file.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

namespace
{
// Makes a song that plays this sample once.
ITFile makeSongWithOneNote(const ITFile::Sample &sample = {.frames = std::vector<int16_t>(5000, 16384)})
{
    ITFile file;
    file.samples = {sample};
    file.patterns = {{"C-5 1"}};
    return file;
}
// Returns the result of opening the file.
ZIRK_RESULT open(const std::string &bytes)
{
    LogCapture hiddenLog;
    return OpenCodec(bytes, CodecIT::getDescription(), ZIRK_ACCURATE_LENGTH).result;
}
// Returns the first frames of the song, in stereo. The default number of frames is enough to get beyond the ramp at the
// start of the note.
std::vector<float> play(const ITFile &file, uint32_t frames = 200)
{
    OpenCodec song(file.bytes(), CodecIT::getDescription());
    EXPECT_EQ(song.result, ZIRK_OK);
    std::vector<float> out(2 * frames);
    uint32_t framesRead = 0;
    song->read(out.data(), frames, &framesRead);
    return out;
}
std::string chunk(const char *id, const std::string &body)
{
    return id + ITFile::dword(uint32_t(body.size())) + body;
}
// Returns the settings of a plugin slot. `inputRouting`: 1 if the plugin processes the whole mix, 2 if the plugin is
// bypassed. `outputRouting`: the slot that gets the output, or 0 for the mix.
std::string pluginSettings(const std::string &library, const std::vector<float> &parameters, int inputRouting = 0,
                           int outputRouting = 0)
{
    std::string body = std::string(8, 0) + ITFile::dword(inputRouting) + ITFile::dword(outputRouting) +
                       std::string(16 + 32, 0) + ITFile::padded(library, 64) +
                       ITFile::dword(uint32_t(parameters.size() * sizeof(float)));
    body.append(reinterpret_cast<const char *>(parameters.data()), parameters.size() * sizeof(float));
    return body;
}
} // namespace

TEST(ITFiles, OpenWithAndWithoutEditorExtensions)
{
    const std::string midiSettings(4896, 1),
        names = chunk("PNAM", std::string(64, 'n')) + chunk("CNAM", std::string(20, 'c'));
    const struct
    {
        std::string extensions;
        int flags; // of the song; 0x80: the file contains MIDI settings
    } cases[] = {
        {"", 8},
        {std::string("\2\0", 2) + std::string(16, 'h'), 8}, // an edit history
        {std::string("\xFF\xFF", 2), 8},                    // an invalid length: there is no edit history
        {std::string("\0\0", 2) + midiSettings + names, 0x88},
        {std::string("\0\0", 2) + names + chunk("CHFX", std::string(8, 1)) + chunk("EQFX", "?") + "XTPM", 8},
        {std::string("\0\0", 2) + chunk("FX99", "?") + chunk("FX00", "short"), 8},
    };
    const std::vector<float> expected = play(makeSongWithOneNote());
    for (const auto &c : cases)
    {
        ITFile file = makeSongWithOneNote();
        file.extensions = c.extensions;
        file.flags = c.flags;
        EXPECT_EQ(play(file), expected) << c.extensions.size();
    }
}

TEST(ITFiles, UnusualFilesOpenAndInvalidOnesAreRefused)
{
    const std::string validBytes = makeSongWithOneNote().bytes();
    const auto replaceId = [&](const char *id)
    {
        std::string bytes = validBytes;
        bytes.replace(bytes.find(id), 4, "????");
        return bytes;
    };
    EXPECT_EQ(open(validBytes), ZIRK_OK);
    EXPECT_EQ(open(replaceId("IMPM")), ZIRK_ERR_FORMAT);
    EXPECT_EQ(open(replaceId("IMPS")), ZIRK_ERR_FORMAT);
    ITFile file = makeSongWithOneNote();
    file.emptySamples = 3;
    EXPECT_EQ(open(file.bytes()), ZIRK_OK);

    file = makeSongWithOneNote();
    // The orders are the list of patterns that the song plays. In this list, 255 ends the song, and 254 is skipped.
    file.orders = {255, 255};
    OpenCodec silentSong(file.bytes(), CodecIT::getDescription(), ZIRK_ACCURATE_LENGTH);
    EXPECT_EQ(silentSong.result, ZIRK_OK);
    EXPECT_EQ(silentSong.format.lengthpcm, 1u);
    EXPECT_EQ(silentSong.read(100, 100), std::string(800, 0));
    file.orders = {255, 254, 5, 255}; // a pattern that doesn't exist plays as 64 empty rows
    EXPECT_EQ(OpenCodec(file.bytes(), CodecIT::getDescription(), ZIRK_ACCURATE_LENGTH).format.lengthpcm, 64u * 6 * 960);
}

// The test cuts the end off the file, each time at another position. If such a file opens, it must also play.
TEST(ITFiles, TruncatedFilesPlayOrAreRefused)
{
    ITFile file = makeSongWithOneNote({.frames = std::vector<int16_t>(40, 100), .packed = std::string(60, '\x77')});
    file.instruments = {{}};
    file.message = "Hello";
    const std::string allBytes = file.bytes();
    LogCapture hiddenLog;
    for (size_t size = 0; size < allBytes.size(); size += 1 + size / 50)
    {
        OpenCodec song(allBytes.substr(0, size), CodecIT::getDescription(), ZIRK_ACCURATE_LENGTH);
        if (song.result == ZIRK_OK)
        {
            EXPECT_EQ(song.read(1000, 3000).size(), 3000u * 8) << size;
        }
    }
}

TEST(ITFiles, ReportTextsAndTheNumberOfChannels)
{
    ITFile file = makeSongWithOneNote();
    file.message = "First\rsecond";
    OpenCodec song(file.bytes(), CodecIT::getDescription());
    EXPECT_STREQ(song.format.name, "A song");
    const auto findTag = [&](const char *name)
    {
        ZIRK_TAG tag = {};
        EXPECT_EQ(song->mTags->getTag(name, 0, &tag), ZIRK_OK) << name;
        return tag;
    };
    EXPECT_STREQ(static_cast<const char *>(findTag("Song message").data), "First\nsecond");
    EXPECT_STREQ(static_cast<const char *>(findTag("Sample name 0").data), "A sample");
    EXPECT_EQ(*static_cast<const int *>(findTag("Number of channels").data), 64);
}

// In the file, the right channel is stored after the left one. The right channel has half the level of the left one.
TEST(ITFiles, PlayEverySampleFormat)
{
    std::vector<int16_t> frames(5000, 16384), unsignedFrames(5000);
    std::fill(frames.begin() + 2500, frames.end(), int16_t(8192));
    // Unsigned samples have the opposite highest bit.
    std::transform(frames.begin(), frames.end(), unsignedFrames.begin(), [](int16_t frame) { return frame ^ -32768; });
    for (const int bits : {8, 16})
        for (const int isSigned : {0, 1})
        {
            const std::vector<float> out = play(makeSongWithOneNote(
                {.frames = isSigned ? frames : unsignedFrames, .channels = 2, .bits = bits, .convert = isSigned}));
            EXPECT_NEAR(out[2 * 150], 0.5 * 0.5 * std::sqrt(0.5), 0.002) << bits << isSigned;
            EXPECT_NEAR(out[2 * 150 + 1], 0.5 * 0.25 * std::sqrt(0.5), 0.002) << bits << isSigned;
        }
}

// The song plays a click. A plugin slot contains an echo of 100 ms without dry signal. The channel or the instrument
// can send the click to this slot. The slot can send its output to another slot, or process the whole mix.
TEST(ITFiles, PlayThroughTheEffectsInTheirPluginSlots)
{
    constexpr int kEchoFrames = 4800;
    const std::vector<float> echoParameters = {0, 1, 0, 0.05f, 0.05f, 0};
    const std::string toSlot1 = chunk("CHFX", ITFile::dword(1));
    const struct
    {
        std::string extensions;
        int slotOfInstrument; // 129 is the first slot; 0: none
        int delay;            // when the click is heard, in frames
    } cases[] = {
        {chunk("FX00", pluginSettings("Echo", echoParameters)), 0, 0},
        {chunk("FX00", pluginSettings("Echo", echoParameters)) + toSlot1, 0, kEchoFrames},
        {chunk("FX00", pluginSettings("Echo", echoParameters)), 129, kEchoFrames},
        {chunk("FX00", pluginSettings("Echo", echoParameters, 2)), 129, 0}, // bypassed
        {chunk("FX00", pluginSettings("Echo", echoParameters, 1)), 0, kEchoFrames},
        {chunk("FX00", pluginSettings("Echo", echoParameters, 0, 7)) +
             chunk("FX07", pluginSettings("Echo", echoParameters)) + toSlot1,
         0, 2 * kEchoFrames},
        {chunk("FX00", pluginSettings("Echo", echoParameters, 0, 7)) +
             chunk("FX07", pluginSettings("Echo", echoParameters, 0, 0x80)) + toSlot1,
         0, 2 * kEchoFrames},
        {chunk("FX00", pluginSettings("Echo", echoParameters, 0, 7)) + toSlot1, 0, kEchoFrames}, // slot 7 doesn't exist
        {chunk("FX00", pluginSettings("Echo", {0, 1})) + toSlot1, 0, 0},
        {chunk("FX00", pluginSettings("Unknown", echoParameters)) + toSlot1, 0, 0},
    };
    for (const auto &c : cases)
    {
        OfflineEngine engine;
        ITFile file = makeSongWithOneNote({.frames = {32767, 32767, 32767, 32767, 32767}, .rate = 48000});
        file.instruments = {{.effectSlot = c.slotOfInstrument}};
        file.patterns[0].resize(3);
        file.extensions = std::string("\0\0", 2) + c.extensions;
        const std::string bytes = file.bytes();
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.length = uint32_t(bytes.size());
        ZIRK::Sound *song = nullptr;
        ASSERT_EQ(
            engine->createSound(bytes.data(), ZIRK_OPENMEMORY | ZIRK_ACCURATE_LENGTH | ZIRK_CREATESAMPLE, &info, &song),
            ZIRK_OK);
        engine.play(song);
        const Samples out = engine.renderBlocks(30).left();
        const int loudestFrame = int(std::max_element(out.begin(), out.end()) - out.begin());
        EXPECT_NEAR(loudestFrame, c.delay, 20) << &c - cases;
        song->release();
    }
}
