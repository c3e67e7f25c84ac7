// Files of every format, as a host plays them. SoX makes the AIFF and ADPCM files, lame the MPEG files, libFLAC the
// FLAC files, and libvorbisenc the Ogg Vorbis files. The tests write the other files themselves.
#include "bank_writer/sample_bank.h"
#include "support/flac_file.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/ogg_file.h"
#include "support/wav_file.h"

#include <gtest/gtest.h>

namespace
{
// Returns a FLAC file with 16 bits per sample. The signal must not need more bits.
std::string flacOf(const Signal &signal, const std::vector<std::string> &comments = {})
{
    std::vector<int32_t> samples;
    for (const float sample : signal.samples)
        samples.push_back(int32_t(sample * 32768));
    return makeFlac(samples, {.channels = signal.channels, .rate = 48000, .comments = comments});
}
// Converts a WAV file with another program, and returns the content of the new file.
std::string convert(const std::string &wav, const std::string &program, const std::string &options,
                    const std::string &extension)
{
    const std::string wavPath = testing::TempDir() + "formats.wav",
                      convertedPath = testing::TempDir() + "converted." + extension;
    std::ofstream(wavPath, std::ios::binary) << wav;
    EXPECT_EQ(std::system((program + " " + wavPath + " " + options + " " + convertedPath).c_str()), 0);
    std::ifstream file(convertedPath, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}
std::string aiffOf(const Signal &signal)
{
    return convert(makeWav(signal, 48000), "sox -D", "", "aiff");
}
Signal roundTo16Bits(Signal signal)
{
    for (float &sample : signal.samples)
        sample = std::round(sample * 32768) / 32768;
    return signal;
}

struct FileFormats : testing::Test
{
    ZIRK::Sound *openSound(OfflineEngine &engine, const std::string &file, ZIRK_MODE mode,
                           ZIRK_CHANNELORDER order = ZIRK_CHANNELORDER_DEFAULT)
    {
        const std::string path = testing::TempDir() + "formats.any"; // the name does not say which format the file has
        std::ofstream(path, std::ios::binary) << file;
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof(info);
        info.channelorder = order;
        const bool inMemory = mode & (ZIRK_OPENMEMORY | ZIRK_OPENMEMORY_POINT);
        info.length = inMemory ? unsigned(file.size()) : 0;
        ZIRK::Sound *sound = nullptr;
        EXPECT_EQ(engine->createSound(inMemory ? file.data() : path.c_str(), mode, &info, &sound), ZIRK_OK);
        return sound;
    }
};
} // namespace

TEST_F(FileFormats, PlaySeekAndLoopOnTheExactSample)
{
    constexpr int kLength = 40000, kSeekPosition = 23456, kLoopStart = 4321, kLoopEnd = 30123;
    const Signal signal = roundTo16Bits(stereo(sine(440, 48000, kLength, 0.6f), sine(1000, 48000, kLength, 0.4f)));
    const std::string ogg = makeOgg(signal, 48000);
    const struct
    {
        ZIRK_SOUND_TYPE type;
        std::string file;
        Signal signal;
    } formats[] = {{ZIRK_SOUND_TYPE_AIFF, aiffOf(signal), signal},
                   {ZIRK_SOUND_TYPE_FLAC, flacOf(signal), signal},
                   {ZIRK_SOUND_TYPE_OGGVORBIS, ogg, roundTo16Bits(decodeOgg(ogg))}};
    OfflineEngine engine;
    for (const auto &format : formats)
        for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM, ZIRK_CREATESTREAM | ZIRK_OPENMEMORY})
        {
            SCOPED_TRACE(testing::Message() << "type " << format.type << " mode " << mode);
            ZIRK::Sound *const sound = openSound(engine, format.file, mode | ZIRK_LOOP_NORMAL);
            ASSERT_TRUE(sound);
            ZIRK_SOUND_TYPE type;
            EXPECT_EQ(sound->getFormat(&type, nullptr, nullptr, nullptr), ZIRK_OK);
            EXPECT_EQ(type, format.type);
            EXPECT_EQ(sound->setLoopPoints(kLoopStart, ZIRK_TIMEUNIT_PCM, kLoopEnd, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            ZIRK::Channel *const channel = engine.playPaused(sound);
            EXPECT_EQ(channel->setPosition(kSeekPosition, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
            const Signal out = engine.renderBlocks(150);
            Signal expected{{}, 2};
            for (int i = 0, frame = kSeekPosition; i < out.frames();
                 ++i, frame = frame == kLoopEnd ? kLoopStart : frame + 1)
                for (const int side : {0, 1})
                    expected.samples.push_back(format.signal.samples[size_t(2 * frame + side)]);
            // The engine's decoder and that of decodeOgg() may round a value differently.
            const float allowedDifference = format.type == ZIRK_SOUND_TYPE_OGGVORBIS ? 1.0f / 32768 : 0;
            constexpr int kFadeInFrames = 64; // the engine fades in after a seek
            EXPECT_LE(difference(out.left(kFadeInFrames), expected.left(kFadeInFrames)), allowedDifference);
            EXPECT_LE(difference(out.right(kFadeInFrames), expected.right(kFadeInFrames)), allowedDifference);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
}

// A host can seek to any byte of the data, also to a byte in the middle of a coded block.
TEST_F(FileFormats, SeekByBytesOfTheirData)
{
    const Signal signal = roundTo16Bits(stereo(sine(440, 48000, 90000, 0.6f), sine(1000, 48000, 90000, 0.4f)));
    const std::string wav = makeWav(signal, 48000);
    SampleBank bank{SampleBank::ZADPCM};
    bank.sounds = {zadpcmBankSound(signal, 48000), zadpcmBankSound(signal, 48000)};
    const std::pair<const char *, std::string> files[] = {
        {"WAV", wav},
        {"ADPCM", convert(wav, "sox -D", "-e ima-adpcm", "wav")},
        {"MPEG", convert(wav, "lame --quiet -b 128", "", "mp3")},
        {"second sound of a bank", bank.bytes()},
    };
    OfflineEngine engine;
    for (const auto &[name, file] : files)
    {
        SCOPED_TRACE(name);
        ZIRK::Sound *const openedFile = openSound(engine, file, ZIRK_CREATESTREAM), *sound = openedFile;
        ASSERT_TRUE(openedFile);
        int subSoundCount = 0;
        EXPECT_EQ(openedFile->getNumSubSounds(&subSoundCount), ZIRK_OK);
        EXPECT_EQ(subSoundCount ? openedFile->getSubSound(1, &sound) : ZIRK_OK, ZIRK_OK);
        unsigned lengthBytes = 0, lengthFrames = 0;
        EXPECT_EQ(sound->getLength(&lengthBytes, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
        EXPECT_EQ(sound->getLength(&lengthFrames, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        ZIRK::Channel *const channel = engine.play(sound);
        engine.renderBlocks(1); // a seek before the first block would add a fade-in
        for (const unsigned quarter : {2, 1, 3})
        {
            unsigned reachedFrame = 0, reachedByte = 0;
            EXPECT_EQ(channel->setPosition(lengthBytes / 4 * quarter + 1, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
            EXPECT_EQ(channel->getPosition(&reachedFrame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_NEAR(reachedFrame, lengthFrames / 4 * quarter, 10);
            // The sound after a seek to a byte must be the same as after a seek to the frame that was reached.
            const Samples heard = engine.renderBlocks(4).left();
            EXPECT_EQ(channel->getPosition(&reachedByte, ZIRK_TIMEUNIT_RAWBYTES), ZIRK_OK);
            EXPECT_LE(reachedByte, lengthBytes);
            EXPECT_EQ(channel->setPosition(reachedFrame, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(difference(heard, engine.renderBlocks(4).left()), 0);
        }
        EXPECT_EQ(openedFile->release(), ZIRK_OK);
    }
}

TEST_F(FileFormats, CommentsBecomeTags)
{
    const Signal signal = roundTo16Bits(mono(sine(440, 48000, 9000, 0.5f)));
    const std::vector<std::string> comments = {"TITLE=Caf\u00e9", "ARTIST=One", "ARTIST=Two"};
    OfflineEngine engine;
    for (const std::string &file : {flacOf(signal, comments), makeOgg(signal, 48000, comments)})
        for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
        {
            ZIRK::Sound *const sound = openSound(engine, file, mode);
            ASSERT_TRUE(sound);
            ZIRK_TAG tag = {};
            ASSERT_EQ(sound->getTag("TITLE", 0, &tag), ZIRK_OK);
            EXPECT_STREQ(static_cast<char *>(tag.data), "Caf\u00e9");
            ASSERT_EQ(sound->getTag("ARTIST", 0, &tag), ZIRK_OK);
            EXPECT_STREQ(static_cast<char *>(tag.data), "One");
            ASSERT_EQ(sound->getTag("ARTIST", 1, &tag), ZIRK_OK);
            EXPECT_STREQ(static_cast<char *>(tag.data), "Two");
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
}

TEST_F(FileFormats, ATagThatTheHostIgnoresIsSkipped)
{
    // An ID3 tag of 5000 bytes, with a title and empty space.
    const std::string title("TIT2\0\0\0\6\0\0\0Title", 16);
    const std::string tag = std::string("ID3\3\0\0\0\0\x27\x08", 10) + title + std::string(5000 - title.size(), '\0');
    OfflineEngine engine;
    ZIRK::Sound *const sound =
        openSound(engine, tag + makeWav(mono(sine(440, 48000, 9000, 0.5f)), 48000), ZIRK_NO_TAGS);
    ASSERT_TRUE(sound);
    unsigned length = 0;
    int tagCount = -1;
    EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(length, 9000u);
    EXPECT_EQ(sound->getNumTags(&tagCount, nullptr), ZIRK_OK);
    EXPECT_EQ(tagCount, 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// In the engine's order of channels, the surround pair comes before the back pair. In WAV, AIFF and FLAC files, the
// back pair comes first. Each pair must be heard on its own speakers.
TEST_F(FileFormats, PlayEachChannelOf7Point1OnItsSpeaker)
{
    constexpr int kFrames = 24000;
    // Returns a signal with one channel for each of these speakers. Each speaker has a level of its own.
    const auto makeSpeakerSignal = [](const std::vector<int> &speakers)
    {
        Signal signal{{}, int(speakers.size())};
        for (const float sample : sine(440, 48000, kFrames))
            for (const int speaker : speakers)
                signal.samples.push_back(sample * float(speaker + 1) / 10);
        return roundTo16Bits(signal);
    };
    const Signal wavOrder = makeSpeakerSignal(
        {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_RIGHT, ZIRK_SPEAKER_FRONT_CENTER, ZIRK_SPEAKER_LOW_FREQUENCY,
         ZIRK_SPEAKER_BACK_LEFT, ZIRK_SPEAKER_BACK_RIGHT, ZIRK_SPEAKER_SURROUND_LEFT, ZIRK_SPEAKER_SURROUND_RIGHT});
    const Signal vorbisOrder = makeSpeakerSignal(
        {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_CENTER, ZIRK_SPEAKER_FRONT_RIGHT, ZIRK_SPEAKER_SURROUND_LEFT,
         ZIRK_SPEAKER_SURROUND_RIGHT, ZIRK_SPEAKER_BACK_LEFT, ZIRK_SPEAKER_BACK_RIGHT, ZIRK_SPEAKER_LOW_FREQUENCY});
    const Signal centerLastOrder = makeSpeakerSignal(
        {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_RIGHT, ZIRK_SPEAKER_SURROUND_LEFT, ZIRK_SPEAKER_SURROUND_RIGHT,
         ZIRK_SPEAKER_FRONT_CENTER, ZIRK_SPEAKER_LOW_FREQUENCY, ZIRK_SPEAKER_BACK_LEFT, ZIRK_SPEAKER_BACK_RIGHT});
    const struct
    {
        const char *name;
        std::string file;
        ZIRK_MODE mode;
        ZIRK_CHANNELORDER order = ZIRK_CHANNELORDER_DEFAULT;
    } cases[] = {
        {"WAV", makeWav(wavOrder, 48000), ZIRK_CREATESAMPLE},
        {"WAV in the host's memory", makeWav(wavOrder, 48000), ZIRK_OPENMEMORY_POINT},
        {"WAV stream", makeWav(wavOrder, 48000), ZIRK_CREATESTREAM},
        {"AIFF", aiffOf(wavOrder), ZIRK_CREATESAMPLE},
        {"FLAC", flacOf(wavOrder), ZIRK_CREATESTREAM},
        {"Ogg Vorbis", makeOgg(vorbisOrder, 48000), ZIRK_CREATESAMPLE},
        {"order set by the host", makeWav(centerLastOrder, 48000), ZIRK_CREATESAMPLE, ZIRK_CHANNELORDER_CENTER_LAST}};
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_7POINT1});
    for (const auto &c : cases)
    {
        SCOPED_TRACE(c.name);
        ZIRK::Sound *const sound = openSound(engine, c.file, c.mode, c.order);
        ASSERT_TRUE(sound);
        engine.play(sound);
        const Signal out = engine.renderBlocks(20);
        ASSERT_EQ(out.channels, 8);
        for (int speaker = 0; speaker < 8; ++speaker)
            EXPECT_NEAR(peak(out.channel(speaker)), float(speaker + 1) / 10, 0.02f) << "speaker " << speaker;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

TEST_F(FileFormats, EachChannelPlaysOnItsOwnRawSpeaker)
{
    Signal signal{{}, 8};
    for (const float sample : sine(440, 48000, 24000))
        for (int channel = 0; channel < 8; ++channel)
            signal.samples.push_back(sample * float(channel + 1) / 10);
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_RAW, .rawSpeakers = 8});
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        ZIRK::Sound *const sound = openSound(engine, makeWav(signal, 48000), mode);
        ASSERT_TRUE(sound);
        engine.play(sound);
        const Signal out = engine.renderBlocks(20);
        for (int channel = 0; channel < 8; ++channel)
            EXPECT_NEAR(peak(out.channel(channel)), float(channel + 1) / 10, 0.001f) << channel << " mode " << mode;
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// The engine decodes a short loop only once, and copies the samples for each repetition. In a longer loop, the decoder
// seeks back each time. In both cases, streams and compressed samples must sound like an uncompressed sample.
TEST_F(FileFormats, LoopOverAFewSamplesInEachMode)
{
    for (const auto &[loopStart, loopEnd, loopCount] :
         {std::tuple{20000u, 20001u, -1}, {20000u, 20006u, 600}, {20000u, 20700u, 3}})
    {
        Samples expected;
        for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATECOMPRESSEDSAMPLE, ZIRK_CREATESTREAM})
        {
            SCOPED_TRACE(testing::Message() << loopEnd - loopStart + 1 << " samples, mode " << mode);
            OfflineEngine engine;
            ZIRK::Sound *sound = nullptr;
            ASSERT_EQ(engine->createSound(ZIRK_TEST_DATA "/variable.mp3",
                                          mode | ZIRK_LOOP_NORMAL | ZIRK_ACCURATE_LENGTH, nullptr, &sound),
                      ZIRK_OK);
            EXPECT_EQ(sound->setLoopPoints(loopStart, ZIRK_TIMEUNIT_PCM, loopEnd, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            EXPECT_EQ(sound->setLoopCount(loopCount), ZIRK_OK);
            ZIRK::Channel *const channel = engine.playPaused(sound);
            EXPECT_EQ(channel->setPosition(19000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            channel->setPaused(false);
            const Samples out = engine.renderBlocks(30).left();
            if (mode == ZIRK_CREATESAMPLE)
                expected = out;
            EXPECT_GT(peak(out), 0.01f);
            EXPECT_LT(difference(out, expected), 2.0f / 32768);
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
    }
}
