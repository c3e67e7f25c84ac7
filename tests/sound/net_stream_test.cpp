// Tests of sounds that the engine reads from web servers. The servers run in the test itself, and some of them
// misbehave.
#include "bank_writer/sample_bank.h"
#include "channel/channelstream.h"
#include "codec/codec.h"
#include "file/file.h"
#include "file/net.h"
#include "sound/sound_rig.h"
#include "sound/stream.h"
#include "support/flac_file.h"
#include "support/http_server.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/ogg_file.h"
#include "support/wait_until.h"
#include "support/wav_file.h"
#include "system/systemi.h"

#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <iterator>
#include <thread>

namespace
{
constexpr int kRate = 48000;

// Returns two seconds of stereo sound. No two frames have the same pair of a left and a right value.
const Signal &song()
{
    static const Signal signal = []
    {
        Samples left, right;
        for (int i = 0; i < 2 * kRate; ++i)
        {
            left.push_back(float(i % 32749) / 32768);
            right.push_back(float(i % 31013) / -32768);
        }
        return stereo(left, right);
    }();
    return signal;
}

std::string flacSong()
{
    std::vector<int32_t> integerSamples;
    for (const float sample : song().samples)
        integerSamples.push_back(int32_t(sample * 32768));
    return makeFlac(integerSamples, {.rate = kRate});
}

// Returns an MP3 file with frames of different sizes. Its first frame contains a table of contents for seeking.
std::string variableBitrateSong()
{
    std::ifstream input(ZIRK_TEST_DATA "/variable.mp3", std::ios::binary);
    return {std::istreambuf_iterator<char>(input), {}};
}

// Serves `song`, from the byte that the client requests on, and adds the number of bytes that were sent to `sentBytes`.
HttpAnswer serveCounted(const std::string &song, std::atomic<size_t> &sentBytes)
{
    return [&](HttpConnection &client)
    {
        const size_t rangePosition = client.request.find("Range: bytes=");
        size_t offset = rangePosition == std::string::npos ? 0 : std::stoul(client.request.substr(rangePosition + 13));
        client.send((offset ? "HTTP/1.1 206 Partial Content\r\n" : "HTTP/1.1 200 OK\r\n") +
                    ("Accept-Ranges: bytes\r\nContent-Length: " + std::to_string(song.size() - offset)) + "\r\n\r\n");
        for (constexpr size_t kChunkBytes = 16384;
             offset < song.size() && client.send(song.substr(offset, kChunkBytes)); offset += kChunkBytes)
            sentBytes += kChunkBytes;
    };
}

// Each test runs twice: with parameter 0, createSound returns when the sound is open, and with ZIRK_NONBLOCKING the
// sound opens in the background.
struct NetStream : testing::TestWithParam<ZIRK_MODE>
{
    // Waits until a sound that opens in the background is ready or has failed, and returns the result.
    static ZIRK_RESULT waitUntilOpened(ZIRK::Sound *sound)
    {
        ZIRK_RESULT result = ZIRK_OK;
        for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
             state != ZIRK_OPENSTATE_READY && state != ZIRK_OPENSTATE_ERROR;)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            result = sound->getOpenState(&state, nullptr, nullptr, nullptr);
        }
        return result;
    }
    // Creates a sound and waits until it is ready, or has failed with the expected error.
    ZIRK::Sound *open(const std::string &url, ZIRK_MODE mode, ZIRK_RESULT expectedResult = ZIRK_OK)
    {
        ZIRK::Sound *sound = nullptr;
        ZIRK_RESULT result = engine->createSound(url.c_str(), mode, nullptr, &sound);
        if (sound && mode & ZIRK_NONBLOCKING)
            result = waitUntilOpened(sound);
        EXPECT_EQ(result, expectedResult);
        return sound;
    }

    // Returns the text of the sound's first tag with this name, or "none".
    static std::string tag(ZIRK::Sound *sound, const char *name)
    {
        ZIRK_TAG tag = {};
        return sound->getTag(name, 0, &tag) == ZIRK_OK ? static_cast<const char *>(tag.data) : "none";
    }

    OfflineEngine engine{{.softwareChannels = 2}};
};
INSTANTIATE_TEST_SUITE_P(BlockingAndInTheBackground, NetStream, testing::Values(0, ZIRK_NONBLOCKING));

// The parameter is 0 or ZIRK_NONBLOCKING, as for NetStream.
struct DeadServer : testing::TestWithParam<ZIRK_MODE>
{
};
INSTANTIATE_TEST_SUITE_P(BlockingAndInTheBackground, DeadServer, testing::Values(0, ZIRK_NONBLOCKING));
} // namespace

// A header can be long because it contains a picture, for example. The server doesn't support ranges, so the engine can
// only read the file from its start.
TEST_P(NetStream, PlaysAFileWithALongHeader)
{
    std::string wav = makeWav(song(), kRate);
    const uint32_t junkBytes = 30000;
    wav.insert(12, "JUNK" + std::string(reinterpret_cast<const char *>(&junkBytes), 4) + std::string(junkBytes, 'j'));
    HttpServer server(respond("HTTP/1.0 200 OK", "", wav));
    ZIRK::Sound *sound = open(server.url("/song.wav"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(sound);
    engine.play(sound);
    EXPECT_EQ(difference(engine.renderBlocks(10).left(), song().left(0, 10 * 512)), 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_P(NetStream, PlaysASampleBankIfTheServerCannotSeek)
{
    const SampleBank bank{SampleBank::PCM16, {pcmBankSound(song(), kRate)}};
    HttpServer server(respond("HTTP/1.0 200 OK", "", bank.bytes()));
    ZIRK::Sound *sound = open(server.url("/sounds.bank"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(sound);
    ZIRK::Sound *firstSound = nullptr;
    EXPECT_EQ(sound->getSubSound(0, &firstSound), ZIRK_OK);
    engine.play(firstSound);
    EXPECT_EQ(difference(engine.renderBlocks(10).left(), song().left(0, 10 * 512)), 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

TEST_P(NetStream, PlaysAFLACFileOfUnknownLength)
{
    HttpServer server(serveFile(flacSong(), false));
    ZIRK::Sound *sound = open(server.url("/song.flac"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(sound);
    engine.play(sound);
    EXPECT_EQ(difference(engine.renderBlocks(10).left(), song().left(0, 10 * 512)), 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// The header of a live recording contains no length. The header of an incomplete download contains a length that is too
// long.
TEST_P(NetStream, EndsWithItsDataWhateverLengthTheHeaderStates)
{
    constexpr int kDataFrames = 30 * 512 + 100;
    const std::string wav = makeWav({song().samples, 2}, kRate).substr(0, 44 + 4 * kDataFrames);
    std::string live = wav, shortLive = wav.substr(0, 44 + 4 * 700);
    for (std::string *file : {&live, &shortLive})
        for (const size_t sizeOffset : {4, 40})
            file->replace(sizeOffset, 4, 4, '\xFF');
    for (const auto &[name, file, blockOfEnd] :
         {std::tuple{"live", live, 31}, {"short live", shortLive, 2}, {"incomplete", wav, 31}})
    {
        SCOPED_TRACE(name);
        HttpServer server(respond("HTTP/1.0 200 OK", "", file));
        ZIRK::Sound *sound = open(server.url("/song.wav"), ZIRK_CREATESTREAM | GetParam());
        ASSERT_TRUE(sound);
        ZIRK::Channel *channel = engine.play(sound);
        bool isPlaying = true;
        engine.renderBlocks(blockOfEnd - 1);
        EXPECT_EQ(channel->isPlaying(&isPlaying), ZIRK_OK);
        EXPECT_TRUE(isPlaying);
        engine.renderBlocks(3);
        channel->isPlaying(&isPlaying);
        EXPECT_FALSE(isPlaying);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// The server can't send the start of the loop again, so the sound stops at the end of the loop. All samples up to this
// end must be heard.
TEST_P(NetStream, PlaysALoopOnceIfTheServerCannotSeek)
{
    constexpr int kBlocks = 60;
    const std::string wav = makeWav({song().samples, 2}, kRate).substr(0, 44 + 4 * 512 * kBlocks);
    HttpServer server(respond("HTTP/1.0 200 OK", "Content-Length: " + std::to_string(wav.size()) + "\r\n", wav));
    ZIRK::Sound *sound = open(server.url("/song.wav"), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL | GetParam());
    ZIRK::Channel *channel = engine.play(sound);
    EXPECT_EQ(difference(engine.renderBlocks(kBlocks).left(), song().left(0, 512 * kBlocks)), 0);
    engine.renderBlocks(2);
    bool isPlaying = true;
    channel->isPlaying(&isPlaying);
    EXPECT_FALSE(isPlaying);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A position is a 32-bit number of samples, which wraps around after about a day. The test moves the stream to shortly
// before that moment.
TEST_P(NetStream, PlaysAStationForMoreThanADay)
{
    std::string wav = makeWav(song(), kRate);
    for (const size_t sizeOffset : {4, 40})
        wav.replace(sizeOffset, 4, 4, '\xFF');
    HttpServer server(respond("HTTP/1.0 200 OK", "", wav));
    ZIRK::Sound *station = open(server.url("/live.wav"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(station);
    ZIRK::Channel *channel = engine.play(station);
    engine.renderBlocks(1);

    SoundI *implementation = nullptr;
    ASSERT_EQ(SoundI::validate(station, &implementation, nullptr), ZIRK_OK);
    Stream &stream = static_cast<Stream &>(*implementation);
    ChannelStream &voice = static_cast<ChannelStream &>(*stream.mVoice);
    const uint32_t skippedFrames = UINT32_MAX - stream.mPosition - 5000;
    stream.mPosition = stream.mPosition + skippedFrames;
    voice.mPosition = voice.mPosition + positionOf(skippedFrames);

    EXPECT_EQ(difference(engine.renderBlocks(150).left(), song().left(512, 151 * 512)), 0);
    unsigned int position = 0;
    EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(position, 151 * 512 + skippedFrames - UINT32_MAX);
    EXPECT_EQ(station->release(), ZIRK_OK);
}

TEST_P(NetStream, PlaysAStationWithItsTitles)
{
    std::vector<std::string> titles(30);
    titles.front() = "StreamTitle='One - First';";
    titles.back() = "StreamTitle='Two - Second';";
    HttpServer server(respond("ICY 200 OK", "icy-name:Radio Loopback\r\nicy-metaint:8000\r\n",
                              insertStationTitles(makeWav(song(), kRate), 8000, titles)));
    ZIRK::Sound *station = open(server.url("/live.wav"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(station);
    EXPECT_EQ(tag(station, "icy-name"), "Radio Loopback");

    engine.play(station);
    const Signal firstBlocks = engine.renderBlocks(10);
    EXPECT_EQ(difference(firstBlocks.left(), song().left(0, 10 * 512)), 0);
    EXPECT_EQ(tag(station, "ARTIST"), "One");
    EXPECT_EQ(tag(station, "TITLE"), "First");
    EXPECT_EQ(difference(engine.renderBlocks(170).right(), song().right(10 * 512, 180 * 512)), 0);
    EXPECT_EQ(tag(station, "ARTIST"), "Two");
    EXPECT_EQ(tag(station, "TITLE"), "Second");
    EXPECT_EQ(station->release(), ZIRK_OK);
}

TEST_P(NetStream, LoadsAndSeeksAFile)
{
    const std::string wav = makeWav(song(), kRate);
    HttpServer server(serveFile(wav));
    for (const ZIRK_MODE mode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
    {
        ZIRK::Sound *sound = open(server.url("", "me:secret@"), mode | GetParam());
        ASSERT_TRUE(sound);
        char name[64];
        EXPECT_EQ(sound->getName(name, sizeof name), ZIRK_OK);
        EXPECT_EQ(name, "127.0.0.1:" + std::to_string(server.port()));
        ZIRK::Channel *channel = engine.playPaused(sound);
        EXPECT_EQ(channel->setPosition(50'000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_SETPOSITION; state == ZIRK_OPENSTATE_SETPOSITION;)
            sound->getOpenState(&state, nullptr, nullptr, nullptr);
        EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
        engine.renderBlocks(1); // the seek is followed by a fade-in
        EXPECT_EQ(difference(engine.renderBlocks(60).left(), song().left(50'512, 50'512 + 60 * 512)), 0);
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// The host seeks, but the server refuses the request for the new position. Then the song must continue as if there had
// been no seek.
TEST_P(NetStream, ASeekThatTheServerRefusesKeepsThePosition)
{
    for (const std::string &file : {makeWav(song(), kRate), makeOgg(song(), kRate), flacSong()})
    {
        std::atomic<bool> refusesNextRequest = false;
        const HttpAnswer serveSong = serveFile(file);
        HttpServer server(
            [&](HttpConnection &client) {
                refusesNextRequest.exchange(false) ? void(client.send("HTTP/1.1 503 Busy\r\n\r\n")) : serveSong(client);
            });
        Samples heard[2];
        for (const bool seeks : {false, true})
        {
            ZIRK::Sound *sound = open(server.url("/song"), ZIRK_CREATESTREAM | ZIRK_LOOP_OFF | GetParam());
            ZIRK::Channel *channel = engine.play(sound);
            engine.renderBlocks(10);
            refusesNextRequest = seeks;
            if (seeks)
            {
                ZIRK_RESULT result = channel->setPosition(90'000, ZIRK_TIMEUNIT_PCM);
                for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_SETPOSITION;
                     GetParam() && state == ZIRK_OPENSTATE_SETPOSITION;)
                    result = sound->getOpenState(&state, nullptr, nullptr, nullptr);
                EXPECT_NE(result, ZIRK_OK);
            }
            heard[seeks] = engine.renderBlocks(120).left();
            EXPECT_EQ(sound->release(), ZIRK_OK);
            engine.renderBlocks(2);
        }
        EXPECT_EQ(difference(heard[0], heard[1]), 0);
    }
}

// The MPEG frames of the song have different sizes, so the engine can't calculate where a position is in the file. But
// the file contains a table of contents for this. With this table, the engine must find the position without loading
// all data before it.
TEST_P(NetStream, SeeksInALongSongWithItsTableOfContents)
{
    constexpr int kRepeats = 3000; // 39 MB, so that data in socket buffers doesn't matter
    const std::string shortSong = variableBitrateSong();
    const size_t tableOfContents = shortSong.find("Xing"), audioStart = shortSong.find("\xFF\xFB", tableOfContents);
    std::string song = shortSong.substr(0, audioStart);
    for (int i = 0; i < kRepeats; ++i)
        song += shortSong.substr(audioStart);
    // Entry i of the table tells where i % of the playing time have passed, in 1/256 of the file.
    for (int i = 0; i < 100; ++i)
        song[tableOfContents + 16 + i] = char(i * 256 / 100);
    uint32_t frameCount = 0;
    std::memcpy(&frameCount, &song[tableOfContents + 8], 4);
    frameCount = __builtin_bswap32(__builtin_bswap32(frameCount) * kRepeats);
    std::memcpy(&song[tableOfContents + 8], &frameCount, 4);

    std::atomic<size_t> sentBytes = 0;
    HttpServer server(serveCounted(song, sentBytes));
    ZIRK::Sound *sound = open(server.url("/song.mp3"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(sound);
    unsigned int length = 0;
    EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    sentBytes = 0;
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(length / 10 * 9, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_SETPOSITION; state == ZIRK_OPENSTATE_SETPOSITION;)
        sound->getOpenState(&state, nullptr, nullptr, nullptr);
    EXPECT_LT(sentBytes, song.size() / 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// The length of the song, and so the end of the loop, is unknown until the whole song is loaded. But the song must
// already play while it is being loaded.
TEST_P(NetStream, LoopsALongSongWithoutLoadingItFirst)
{
    std::string song;
    for (int i = 0; i < 1500; ++i)
        song += variableBitrateSong().substr(variableBitrateSong().find("\xFF\xFB", 4));
    std::atomic<size_t> sentBytes = 0;
    HttpServer server(serveCounted(song, sentBytes)), shortSongServer(serveFile(song.substr(0, 100'000)));
    ZIRK::Sound *sound = open(server.url("/song.mp3"), ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL | GetParam());
    ASSERT_TRUE(sound);
    EXPECT_LT(sentBytes, song.size() / 2);
    EXPECT_EQ(sound->release(), ZIRK_OK);

    // A loop that comes from a server must sound like the same loop from disk.
    const std::string path = testing::TempDir() + "song.mp3";
    std::ofstream(path, std::ios::binary) << song.substr(0, 100'000);
    Samples heard[2];
    for (const std::string &name : {path, shortSongServer.url("/song.mp3")})
    {
        sound = open(name, ZIRK_CREATESTREAM | ZIRK_LOOP_NORMAL | GetParam());
        ASSERT_TRUE(sound);
        engine.play(sound);
        heard[name != path] = engine.renderBlocks(1500).samples;
        EXPECT_EQ(sound->release(), ZIRK_OK);
        engine.renderBlocks(2);
    }
    EXPECT_EQ(difference(heard[0], heard[1]), 0);
}

// A radio station can't send its data again. So playSound fails the second time, and the old data that is still in the
// ring buffer must not be heard.
TEST_P(NetStream, ASecondPlayOfAStationIsRefused)
{
    HttpServer server(respond("ICY 200 OK", "", makeWav(song(), kRate)));
    ZIRK::Sound *station = open(server.url("/"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(station);
    ZIRK::Channel *channel = engine.play(station);
    engine.renderBlocks(20);
    EXPECT_EQ(channel->stop(), ZIRK_OK);
    EXPECT_EQ(engine->playSound(station, nullptr, false, &channel), ZIRK_ERR_SEEK_FAILED);
    engine.renderBlocks(2);
    EXPECT_EQ(peak(engine.renderBlocks(10).left()), 0);
    EXPECT_EQ(station->release(), ZIRK_OK);
}

// The first channel is stopped before it has used any data. So the sound can still play from its start, even if the
// server doesn't support ranges.
TEST_P(NetStream, PlaysFromItsStartAfterAStopWhilePaused)
{
    HttpServer server(respond("HTTP/1.1 200 OK", "", makeWav(song(), kRate)));
    ZIRK::Sound *sound = open(server.url("/song.wav"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(sound);
    EXPECT_EQ(engine.playPaused(sound)->stop(), ZIRK_OK);
    engine.play(sound);
    EXPECT_EQ(difference(engine.renderBlocks(100).left(), song().left(0, 100 * 512)), 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// When a virtual stream becomes audible, it seeks to its current position. A live station can't seek, and continues
// with the data that arrives.
TEST_P(NetStream, AStationThatWasVirtualIsHeardAgain)
{
    HttpServer server(respond("ICY 200 OK", "", makeWav(song(), kRate)));
    ZIRK::Sound *station = open(server.url("/"), ZIRK_CREATESTREAM | GetParam());
    ASSERT_TRUE(station);
    ZIRK::Channel *channel = engine.play(station);
    EXPECT_EQ(channel->setLoopCount(3), ZIRK_OK); // has no effect on a station
    EXPECT_EQ(difference(engine.renderBlocks(10).left(), song().left(0, 10 * 512)), 0);

    const Samples silentSamples = silence(100 * 512);
    ZIRK::Sound *silentSound = engine.sound(stereo(silentSamples, silentSamples));
    ZIRK::Channel *silentChannels[] = {engine.playPaused(silentSound), engine.playPaused(silentSound)};
    for (ZIRK::Channel *silentChannel : silentChannels)
    {
        silentChannel->setPriority(0);
        silentChannel->setPaused(false);
    }
    engine.renderBlocks(10);
    bool isVirtual = false;
    EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
    EXPECT_TRUE(isVirtual);
    for (ZIRK::Channel *silentChannel : silentChannels)
        silentChannel->stop();
    const auto isAudibleAgain = [&]
    {
        engine.renderBlocks(1);
        EXPECT_EQ(channel->isVirtual(&isVirtual), ZIRK_OK);
        return !isVirtual;
    };
    EXPECT_TRUE(waitUntil(isAudibleAgain));
    engine.renderBlocks(1);
    const Samples renderedSamples = engine.renderBlocks(20).left();
    const int firstFrame = int(renderedSamples[0] * 32768);
    EXPECT_GT(firstFrame, 10 * 512);
    EXPECT_EQ(difference(renderedSamples, song().left(firstFrame, firstFrame + int(renderedSamples.size()))), 0);
    EXPECT_EQ(station->release(), ZIRK_OK);
}

TEST_P(NetStream, ReadsTheEntriesOfAPlaylist)
{
    HttpServer server(respond("HTTP/1.1 200 OK", "", "#EXTM3U\n#EXTINF:12,A song\nhttp://127.0.0.1/song.mp3\n"));
    ZIRK::Sound *playlist = open(server.url("/list.m3u"), GetParam());
    ASSERT_TRUE(playlist);
    EXPECT_EQ(tag(playlist, "FILE"), "http://127.0.0.1/song.mp3");
    EXPECT_EQ(tag(playlist, "TITLE"), "A song");
    ZIRK::Channel *channel = nullptr;
    EXPECT_EQ(engine->playSound(playlist, nullptr, false, &channel), ZIRK_ERR_FORMAT);
    EXPECT_EQ(playlist->release(), ZIRK_OK);
}

// The server stops answering at some point: before its response, in the sound's header, or while the sound plays. A
// release must never wait for such a server, no matter which thread is reading from it.
TEST_P(DeadServer, DoesNotBlockARelease)
{
    const LogCapture quiet;
    const std::string wav = makeWav(song(), kRate);
    const std::string responseHeader = "HTTP/1.1 200 OK\r\nAccept-Ranges: bytes\r\n\r\n";
    for (const ZIRK_INITFLAGS flags : {ZIRK_INIT_NORMAL, ZIRK_INIT_STREAM_FROM_UPDATE})
        for (const std::string &sentData : {std::string(), responseHeader, responseHeader + wav.substr(0, 100),
                                            responseHeader + wav.substr(0, 200'000)})
            for (const bool closesSystem : {false, true})
            {
                const bool isPlayable = sentData.size() > 100'000;
                if (!isPlayable && !GetParam())
                    continue; // createSound itself would wait
                HttpServer server(
                    [&](HttpConnection &client)
                    {
                        client.send(sentData);
                        client.sendNothingMore();
                    });
                auto engine = std::make_unique<OfflineEngine>(EngineSetup{.flags = flags});
                EXPECT_EQ((*engine)->setNetworkTimeout(60'000), ZIRK_OK);
                ZIRK::Sound *sound = nullptr;
                ASSERT_EQ((*engine)->createSound(server.url("/live.wav").c_str(), ZIRK_CREATESTREAM | GetParam(),
                                                 nullptr, &sound),
                          ZIRK_OK);
                server.request(0);
                const ZIRK_OPENSTATE expectedState = isPlayable         ? ZIRK_OPENSTATE_READY
                                                     : sentData.empty() ? ZIRK_OPENSTATE_CONNECTING
                                                                        : ZIRK_OPENSTATE_BUFFERING;
                ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
                const auto isInExpectedState = [&]
                {
                    sound->getOpenState(&state, nullptr, nullptr, nullptr);
                    return state == expectedState;
                };
                EXPECT_TRUE(waitUntil(isInExpectedState)) << state;
                if (isPlayable && flags == ZIRK_INIT_NORMAL)
                {
                    engine->play(sound);
                    for (int i = 0; i < 120; ++i) // until all data that has arrived is played
                    {
                        engine->renderBlocks(1);
                        std::this_thread::sleep_for(std::chrono::milliseconds(2));
                    }
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(20)); // time for the stream to wait for more data
                const auto releaseStart = std::chrono::steady_clock::now();
                EXPECT_EQ(closesSystem ? (*engine)->close() : ZIRK_OK, ZIRK_OK);
                EXPECT_EQ(sound->release(), ZIRK_OK);
                engine.reset();
                EXPECT_LT(std::chrono::steady_clock::now() - releaseStart, std::chrono::seconds(20)) << sentData.size();
                EXPECT_EQ(ZIRK_Net_SetTimeout(5000), ZIRK_OK);
            }
}

// Waits until all data has arrived that the stream's file has requested.
static void waitForData(ZIRK::Sound *stream)
{
    SoundI *implementation = nullptr;
    ASSERT_EQ(SoundI::validate(stream, &implementation, nullptr), ZIRK_OK);
    EXPECT_TRUE(waitUntil(
        [&]
        {
            // Normally only the stream thread may call isStarving. So this thread takes the stream's lock.
            const StreamCrit update(implementation->mSystem, implementation->streamLock());
            return !implementation->mCodec->mFile->isStarving(UINT32_MAX);
        }));
}

// A radio station sends no data for some time, and is silent meanwhile. The other stream must continue to play.
TEST(SlowServer, DelaysOnlyItsOwnSounds)
{
    const std::string wav = makeWav(stereo(Samples(10 * kRate, 0.25f), Samples(10 * kRate, 0.25f)), kRate);
    std::atomic<bool> canSendRest = false;
    HttpServer stationServer(
        [&](HttpConnection &client)
        {
            client.send("HTTP/1.1 200 OK\r\n\r\n" + wav.substr(0, 150'000));
            while (!canSendRest)
                client.pause(5);
            client.send(wav.substr(150'000));
        });
    HttpServer songServer(serveFile(makeWav(stereo(Samples(5 * kRate, 0.5f), Samples(5 * kRate, 0.5f)), kRate)));
    OfflineEngine engine({.flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *station = nullptr, *song = nullptr;
    ASSERT_EQ(engine->createSound(stationServer.url("/live.wav").c_str(), ZIRK_CREATESTREAM, nullptr, &station),
              ZIRK_OK);
    ASSERT_EQ(engine->createSound(songServer.url("/song.wav").c_str(), ZIRK_CREATESTREAM, nullptr, &song), ZIRK_OK);
    engine.play(station);
    engine.play(song);
    engine.renderBlocks(2);

    // Renders `blocks` blocks, and lists the levels that are heard: one entry for each change, without the fades.
    const auto listLevels = [&](int blocks)
    {
        std::vector<float> levels;
        for (int i = 0; i < blocks; ++i)
        {
            waitForData(song);
            for (float previousSample = -1; float sample : engine.renderBlocks(1).left())
                if (std::exchange(previousSample, sample) == sample && (levels.empty() || levels.back() != sample))
                    levels.push_back(sample);
            std::this_thread::sleep_for(std::chrono::milliseconds(8));
        }
        return levels;
    };
    EXPECT_EQ(listLevels(150), (std::vector{0.75f, 0.5f}));
    bool isStarving = false;
    EXPECT_EQ(station->getOpenState(nullptr, nullptr, &isStarving, nullptr), ZIRK_OK);
    EXPECT_TRUE(isStarving);
    canSendRest = true;
    EXPECT_EQ(listLevels(150), (std::vector{0.5f, 0.75f}));
    EXPECT_EQ(station->getOpenState(nullptr, nullptr, &isStarving, nullptr), ZIRK_OK);
    EXPECT_FALSE(isStarving);
    EXPECT_EQ(song->release(), ZIRK_OK);
    EXPECT_EQ(station->release(), ZIRK_OK);
}

// Otherwise, a server that is a little too slow would interrupt the sound many times each second.
TEST(SlowServer, AnInterruptedSoundWaitsUntilItsBufferIsFullOrHasItsEnd)
{
    constexpr int kSongRate = 8000, kBytesPerSecond = 2 * kSongRate;
    const std::string wav = makeWav(mono(constant(0.5f, kSongRate * 26 / 10)), kSongRate);
    std::atomic<size_t> sendableBytes = 44 + 2 * kBytesPerSecond; // the header and the first two seconds
    HttpServer server(
        [&](HttpConnection &client)
        {
            client.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(wav.size()) + "\r\n\r\n");
            for (size_t sentBytes = 0; sentBytes < wav.size(); client.pause(1))
            {
                const std::string part = wav.substr(sentBytes, sendableBytes - sentBytes);
                client.send(part);
                sentBytes += part.size();
            }
        });
    OfflineEngine engine({.flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *song = nullptr;
    ASSERT_EQ(engine->createSound(server.url("/song.wav").c_str(), ZIRK_CREATESTREAM, nullptr, &song), ZIRK_OK);
    engine.play(song);
    const auto isHeard = [&]
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(2)); // time for the stream thread to read
        return peak(engine.renderBlocks(1).left()) > 0.1f;
    };
    const struct
    {
        double seconds; // length of the sound that the server sends after an interruption
        bool isEnough;
    } steps[] = {{0.2, false}, {0.3, true}, {0.1, true}}; // the buffer holds 0.4 s
    for (const auto &[seconds, isEnough] : steps)
    {
        SCOPED_TRACE(sendableBytes);
        EXPECT_TRUE(waitUntil([&] { return !isHeard(); }));
        sendableBytes += size_t(seconds * kBytesPerSecond);
        bool wasHeard = false;
        for (int i = 0; i < (isEnough ? 5000 : 50) && !wasHeard; ++i)
            wasHeard = isHeard();
        EXPECT_EQ(wasHeard, isEnough);
    }
    EXPECT_EQ(song->release(), ZIRK_OK);
}

// The server sends the song too slowly, in parts. Whenever data is missing, the song must pause, and then continue
// without a gap. The test also delays the decoder with a slow callback. The mixer does not wait for the decoder.
TEST(SlowServer, LosesNoSound)
{
    constexpr int kPeriod = 32000; // frames after which the signal repeats
    const Samples saw = ramp(kPeriod);
    Samples song = saw;
    song.insert(song.end(), saw.begin(), saw.end());
    const std::string wav = makeWav(mono(song), kRate);
    HttpServer server(
        [&](HttpConnection &client)
        {
            client.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(wav.size()) + "\r\n\r\n");
            for (size_t offset = 0; offset < wav.size(); offset += 60'000)
            {
                client.send(wav.substr(offset, 60'000));
                client.pause(300);
            }
        });
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_MONO, .isRealTime = true, .flags = ZIRK_INIT_NORMAL});
    ZIRK_CREATESOUNDEXINFO exinfo = makeSoundInfo();
    exinfo.pcmreadcallback = [](ZIRK_SOUND *, void *, unsigned int)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return ZIRK_OK;
    };
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(server.url("/song.wav").c_str(), ZIRK_CREATESTREAM, &exinfo, &sound), ZIRK_OK);
    ZIRK::Channel *const channel = engine.play(sound);
    int lastFrame = 0, heardFrames = 0, mostFramesLost = 0; // mostFramesLost: the largest gap in the song
    float previousSample = 0;
    for (bool isPlaying = true; isPlaying; channel->isPlaying(&isPlaying))
    {
        for (float sample : engine.renderBlocks(1).left())
        {
            if (std::exchange(previousSample, sample) != sample - 1 / 32768.0f)
                continue; // skips fades and silence
            const int frame = int(sample * 32768),
                      framesPassed = (frame + kPeriod - std::exchange(lastFrame, frame)) % kPeriod;
            heardFrames += framesPassed;
            mostFramesLost = std::max(mostFramesLost, framesPassed - 1);
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_NEAR(heardFrames, 2 * kPeriod, 129);
    EXPECT_LE(mostFramesLost, 129) << "in the fades";
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// A silent sound becomes virtual. When it becomes audible again, the server is slow to send the data for the current
// position. While the sound waits, getPosition must be right, and setDelay must end the sound on time.
TEST(SlowServer, AVirtualSoundKeepsItsPositionAndEndsOnTime)
{
    constexpr int kPeriod = 32000; // frames after which the signal repeats
    Samples song;
    for (int i = 0; i < 5 * kPeriod; ++i)
        song.push_back(float(i % kPeriod) / 32768);
    const std::string wav = makeWav(mono(song), kRate);
    std::atomic<bool> isServerWaiting = false;
    HttpServer server(
        [&, serve = serveFile(wav)](HttpConnection &client)
        {
            while (isServerWaiting)
                client.pause(5);
            serve(client);
        });
    OfflineEngine engine({.speakermode = ZIRK_SPEAKERMODE_MONO, .isRealTime = true, .flags = ZIRK_INIT_VOL0_VIRTUAL});
    ZIRK::Sound *sound = nullptr;
    ASSERT_EQ(engine->createSound(server.url("/song.wav").c_str(), ZIRK_CREATESTREAM, nullptr, &sound), ZIRK_OK);
    ZIRK::Channel *const channel = engine.play(sound);
    const auto becomeVirtualAndAudibleAgain = [&]
    {
        engine.renderBlocks(2);
        EXPECT_EQ(channel->setVolume(0), ZIRK_OK);
        engine.renderBlocks(60);
        isServerWaiting = true;
        EXPECT_EQ(channel->setVolume(1), ZIRK_OK);
        for (int i = 0; i < 20; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(2)))
            engine.renderBlocks(1);
    };
    becomeVirtualAndAudibleAgain();
    isServerWaiting = false;
    float lastSample = 0;
    EXPECT_TRUE(waitUntil(
        [&]
        {
            const Samples block = engine.renderBlocks(1).left();
            lastSample = block.back();
            return lastSample != 0 && lastSample == block.front() + 511 / 32768.0f;
        }));
    unsigned int position = 0;
    EXPECT_EQ(channel->getPosition(&position, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(position % kPeriod, lastSample * 32768 + 1);

    becomeVirtualAndAudibleAgain();
    uint64_t clock = 0;
    EXPECT_EQ(channel->getDSPClock(nullptr, &clock), ZIRK_OK);
    EXPECT_EQ(channel->setDelay(0, clock + 1000), ZIRK_OK);
    engine.renderBlocks(5);
    bool isPlaying = true;
    channel->isPlaying(&isPlaying);
    EXPECT_FALSE(isPlaying);
    isServerWaiting = false;
    EXPECT_EQ(sound->release(), ZIRK_OK);
}

// One stream seeks and waits for its server. The other stream must continue to play. The release of either stream must
// not wait for the server.
TEST(SlowServer, ASeekDoesNotBlockOtherStreams)
{
    const std::string wav = makeWav(song(), kRate);
    std::atomic<bool> isServerDead = false;
    HttpServer server(
        [&, serve = serveFile(wav)](HttpConnection &client)
        {
            if (isServerDead)
                client.sendNothingMore();
            else
                serve(client);
        });
    OfflineEngine engine({.flags = ZIRK_INIT_NORMAL});
    ZIRK::Sound *seekingStream = nullptr, *playingStream = nullptr;
    ASSERT_EQ(engine->createSound(server.url("/a.wav").c_str(), ZIRK_CREATESTREAM | ZIRK_NONBLOCKING, nullptr,
                                  &seekingStream),
              ZIRK_OK);
    ASSERT_EQ(engine->createSound(server.url("/b.wav").c_str(), ZIRK_CREATESTREAM, nullptr, &playingStream), ZIRK_OK);
    for (ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING; state != ZIRK_OPENSTATE_READY;)
        ASSERT_EQ(seekingStream->getOpenState(&state, nullptr, nullptr, nullptr), ZIRK_OK);
    ZIRK::Channel *channel = engine.playPaused(seekingStream);
    isServerDead = true;
    EXPECT_EQ(engine->setNetworkTimeout(60'000), ZIRK_OK);
    EXPECT_EQ(channel->setPosition(90'000, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    engine.play(playingStream);
    for (int frame = 0; frame < 100 * 512; frame += 512)
    {
        waitForData(playingStream);
        ASSERT_EQ(difference(engine.renderBlocks(1).left(), song().left(frame, frame + 512)), 0) << frame;
    }
    const auto releaseStart = std::chrono::steady_clock::now();
    EXPECT_EQ(playingStream->release(), ZIRK_OK);
    EXPECT_EQ(seekingStream->release(), ZIRK_OK);
    EXPECT_LT(std::chrono::steady_clock::now() - releaseStart, std::chrono::seconds(20));
    EXPECT_EQ(ZIRK_Net_SetTimeout(5000), ZIRK_OK);
}

// The server sends empty tags, chunks or zeros without end, as long as the engine reads them.
TEST_P(NetStream, StopsReadingFromAServerThatNeverSendsASound)
{
    using namespace std::string_literals;
    EXPECT_EQ(engine->setNetworkTimeout(5000), ZIRK_OK);
    // The start of each file, and the bytes that are then repeated without end.
    const std::pair<std::string, std::string> endlessFiles[] = {{"ID3\2\0\0\x7f\x7f\x7f\x7f"s, "TT2\0\0\1\0"s},
                                                                {"RIFF\xff\xff\xff\xff"
                                                                 "WAVE"s,
                                                                 "junk\0\0\0\0"s},
                                                                {"FORM\xff\xff\xff\xff"
                                                                 "AIFF"s,
                                                                 "junk\0\0\0\0"s},
                                                                {"fLaC"s, "\1\0\0\0"s},
                                                                {"OggS"s, "OggS"s},
                                                                {""s, "\0"s}};
    for (const auto &[fileStart, repeatedPart] : endlessFiles)
    {
        SCOPED_TRACE(fileStart);
        std::atomic<size_t> sentBytes = 0;
        HttpServer server(
            [&, &fileStart = fileStart, &repeatedPart = repeatedPart](HttpConnection &client)
            {
                std::string repeatedParts;
                while (repeatedParts.size() < 1 << 20)
                    repeatedParts += repeatedPart;
                client.send("HTTP/1.0 200 OK\r\n\r\n" + fileStart);
                while (client.send(repeatedParts))
                    sentBytes += repeatedParts.size();
            });
        LogCapture quiet;
        const int memoryBefore = memoryInUse();
        ZIRK::Sound *sound = nullptr;
        ZIRK_RESULT result = engine->createSound(server.url("/").c_str(),
                                                 ZIRK_CREATESTREAM | ZIRK_MPEG_SEARCH | GetParam(), nullptr, &sound);
        if (sound)
            result = waitUntilOpened(sound);
        EXPECT_NE(result, ZIRK_OK);
        EXPECT_EQ(sound != nullptr, GetParam() != 0);
        if (sound)
        {
            EXPECT_EQ(sound->release(), ZIRK_OK);
        }
        EXPECT_LT(sentBytes, size_t(64) << 20);
        EXPECT_LT(memoryInUse() - memoryBefore, 1 << 20);
    }
}

TEST_P(NetStream, LoadsASampleOfUnknownLength)
{
    // The timeout is a setting of the whole process, and another test may have set a short one.
    EXPECT_EQ(engine->setNetworkTimeout(5000), ZIRK_OK);
    constexpr int kSongFrames = 2 * kRate;
    Signal longSignal; // longer than the memory that the engine allocates first for a sample of unknown length
    for (int i = 0; i < 12; ++i)
        longSignal.samples.insert(longSignal.samples.end(), song().samples.begin(), song().samples.end());
    longSignal.channels = 2;
    std::string wav = makeWav(longSignal, kRate);
    for (const size_t sizeOffset : {4, 40})
        wav.replace(sizeOffset, 4, 4, '\xFF');
    HttpServer server(respond("HTTP/1.0 200 OK", "", wav));
    ZIRK::Sound *sound = open(server.url("/effect.wav"), ZIRK_CREATESAMPLE | GetParam());
    ASSERT_TRUE(sound);
    unsigned int length = 0;
    EXPECT_EQ(sound->getLength(&length, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(length, unsigned(12 * kSongFrames));
    ZIRK::Channel *channel = engine.playPaused(sound);
    EXPECT_EQ(channel->setPosition(11 * kSongFrames, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
    EXPECT_EQ(channel->setPaused(false), ZIRK_OK);
    engine.renderBlocks(1);
    EXPECT_EQ(difference(engine.renderBlocks(20).left(), song().left(512, 21 * 512)), 0);
    EXPECT_EQ(sound->release(), ZIRK_OK);

    // The engine must read a whole MPEG file to find its length.
    std::ifstream input(ZIRK_TEST_DATA "/variable.mp3", std::ios::binary);
    HttpServer mpegServer(respond("HTTP/1.0 200 OK", "", {std::istreambuf_iterator<char>(input), {}}));
    ZIRK::Sound *localSound = nullptr;
    ASSERT_EQ(engine->createSound(ZIRK_TEST_DATA "/variable.mp3", ZIRK_CREATESAMPLE, nullptr, &localSound), ZIRK_OK);
    sound = open(mpegServer.url("/effect.mp3"), ZIRK_CREATECOMPRESSEDSAMPLE | GetParam());
    ASSERT_TRUE(sound);
    unsigned int lengths[2] = {};
    localSound->getLength(&lengths[0], ZIRK_TIMEUNIT_PCM);
    sound->getLength(&lengths[1], ZIRK_TIMEUNIT_PCM);
    EXPECT_EQ(lengths[0], lengths[1]);
    EXPECT_EQ(localSound->release(), ZIRK_OK);
    EXPECT_EQ(sound->release(), ZIRK_OK);

    // A radio station never ends, so it can't be loaded as a sample.
    HttpServer stationServer(respond("ICY 200 OK", "icy-name:Radio Loopback\r\n", wav));
    LogCapture quiet;
    EXPECT_EQ(engine->createSound(stationServer.url("/").c_str(), ZIRK_CREATESAMPLE, nullptr, &sound),
              ZIRK_ERR_NO_MEMORY);
}
