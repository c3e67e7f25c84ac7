// A host opens sounds of every format, from memory, files and servers. Some of these sources fail, end early, stall or
// give a wrong size. Then the host makes random calls, also inside its callbacks. Faults are found by the engine's own
// checks, by the counts of allocated memory and of open files, and by the sanitizers if the build has them.
#include "bank_writer/sample_bank.h"
#include "support/flac_file.h"
#include "support/http_server.h"
#include "support/log_capture.h"
#include "support/offline_engine.h"
#include "support/ogg_file.h"
#include "support/stress.h"
#include "support/wav_file.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <list>
#include <random>

namespace
{
constexpr int kMaxChannels = 8;
constexpr int kMaxSounds = 12; // that are open at the same time

std::string readFile(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Returns the contents of files in all formats: short and long sounds, sample banks and a playlist.
const std::vector<std::string> &soundFiles()
{
    static const std::vector<std::string> files = []
    {
        const Samples tone = sine(441, 44100, 60000, 0.5f), shortTone = sine(882, 44100, 700, 0.5f);
        std::vector<std::string> contents;
        std::vector<BankSound> bankSounds[4]; // one list for each format in kFormats below
        for (const Signal &signal : {stereo(tone, tone), mono(shortTone)})
        {
            std::vector<int32_t> integerSamples;
            for (const float sample : signal.samples)
                integerSamples.push_back(int32_t(sample * 32767));
            contents.push_back(makeWav(signal, 44100));
            contents.push_back(makeOgg(signal, 44100, {"TITLE=Tone"}));
            contents.push_back(makeFlac(integerSamples, {.channels = signal.channels, .comments = {"TITLE=Tone"}}));
            contents.push_back(makeFlac(integerSamples, {.channels = signal.channels, .knowsLength = false}));
            bankSounds[0].push_back(pcmBankSound(signal, 44100));
            bankSounds[1].push_back(zadpcmBankSound(signal, 44100));
            bankSounds[2].push_back(vorbisBankSound(signal, 44100, 0.5f));
        }
        for (const char *name : {"/ima_stereo.wav", "/layer2.mp2", "/variable.mp3"})
            contents.push_back(readFile(ZIRK_TEST_DATA + std::string(name)));
        bankSounds[3].push_back({.channels = 2, .rate = 44100, .length = 20000, .data = contents.back()});
        constexpr SampleBank::Format kFormats[] = {SampleBank::PCM16, SampleBank::ZADPCM, SampleBank::VORBIS,
                                                   SampleBank::MPEG};
        for (int i = 0; i < 4; ++i)
            contents.push_back(SampleBank{kFormats[i], bankSounds[i]}.bytes());
        contents.push_back("#EXTM3U\r\n#EXTINF:123,A song\r\nsong.mp3\r\n");
        return contents;
    }();
    return files;
}

// What goes wrong when the engine reads a source.
enum Behavior
{
    GOOD,
    ENDS_EARLY,
    FAILS,
    STALLS,
    WRONG_SIZE, // a file seems twice as long as it is; a server states no size, like a radio station
    NUM_BEHAVIORS
};

// The file of one sound. Its bytes must stay at their address as long as the engine may read them.
struct Source
{
    std::vector<char> bytes;
    std::string path; // where the file is written if the engine reads it from disk or from the server
    Behavior behavior = GOOD;
    bool isSeekable = true;
    std::atomic<int> readCount = 0;
    std::atomic<int> openHandles = 0; // that the engine has not closed yet
};

// --- The host's memory callbacks, which sometimes refuse a request

std::atomic<bool> gRefusesMemory;
void *allocate(unsigned size, ZIRK_MEMORY_TYPE, const char *)
{
    static std::atomic<unsigned> requestCount;
    // Refuses one request in 128.
    return gRefusesMemory && ++requestCount * 2654435769u >> 25 == 0 ? nullptr : std::malloc(size);
}
void release(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(memory);
}

// --- The host's own files

// The handle of a source that the engine has opened.
struct OpenFile
{
    Source &source;
    size_t position = 0;
};

ZIRK_RESULT openFile(const char *, unsigned *size, void **handle, void *data)
{
    Source &source = *static_cast<Source *>(data);
    *size = unsigned(source.bytes.size()) * (source.behavior == WRONG_SIZE ? 2 : 1);
    *handle = new OpenFile{source};
    ++source.openHandles;
    return ZIRK_OK;
}
ZIRK_RESULT closeFile(void *handle, void *data)
{
    --static_cast<Source *>(data)->openHandles;
    delete static_cast<OpenFile *>(handle);
    return ZIRK_OK;
}
ZIRK_RESULT readAt(Source &source, size_t position, void *buffer, unsigned size, unsigned *bytesRead)
{
    const int readCount = ++source.readCount;
    if (source.behavior == STALLS && readCount % 8 == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    if (source.behavior == FAILS && readCount > 12)
        return ZIRK_ERR_FILE_LOAD;
    const size_t end = source.bytes.size() / (source.behavior == ENDS_EARLY ? 2 : 1);
    position = std::min(end, position);
    *bytesRead = unsigned(std::min<size_t>(size, end - position));
    std::memcpy(buffer, source.bytes.data() + position, *bytesRead);
    return *bytesRead < size ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}
ZIRK_RESULT readFromFile(void *handle, void *buffer, unsigned size, unsigned *bytesRead, void *)
{
    OpenFile &file = *static_cast<OpenFile *>(handle);
    const ZIRK_RESULT result = readAt(file.source, file.position, buffer, size, bytesRead);
    file.position += *bytesRead;
    return result;
}
ZIRK_RESULT seekInFile(void *handle, unsigned position, void *)
{
    OpenFile &file = *static_cast<OpenFile *>(handle);
    if (!file.source.isSeekable)
        return ZIRK_ERR_SEEK_FAILED;
    file.position = position;
    return ZIRK_OK;
}

// Answers the engine's asynchronous reads later, on a thread of the host.
class SlowReader
{
public:
    ~SlowReader()
    {
        {
            std::lock_guard lock(mMutex);
            mIsEnding = true;
        }
        mHasWork.notify_all();
        mThread.join();
    }
    void addRequest(ZIRK_ASYNCREADINFO *request)
    {
        std::lock_guard lock(mMutex);
        mRequests.push_back(request);
        mHasWork.notify_all();
    }
    void cancelRequest(ZIRK_ASYNCREADINFO *request)
    {
        std::lock_guard lock(mMutex);
        std::erase(mRequests, request);
    }

private:
    void answerRequests()
    {
        std::unique_lock lock(mMutex);
        while (mHasWork.wait(lock, [this] { return mIsEnding || !mRequests.empty(); }), !mIsEnding)
        {
            ZIRK_ASYNCREADINFO *const request = mRequests.front();
            mRequests.pop_front();
            Source &source = static_cast<OpenFile *>(request->handle)->source;
            const ZIRK_RESULT result =
                readAt(source, request->offset, request->buffer, request->sizebytes, &request->bytesread);
            request->done(request, result);
        }
    }

    std::mutex mMutex; // held while a request is answered, so that cancelRequest() waits for the answer
    std::condition_variable mHasWork;
    std::list<ZIRK_ASYNCREADINFO *> mRequests;
    bool mIsEnding = false;
    std::thread mThread{[this] { answerRequests(); }};
};
SlowReader &slowReader()
{
    static SlowReader reader;
    return reader;
}
ZIRK_RESULT startRead(ZIRK_ASYNCREADINFO *request, void *)
{
    slowReader().addRequest(request);
    return ZIRK_OK;
}
ZIRK_RESULT cancelRead(ZIRK_ASYNCREADINFO *request, void *)
{
    slowReader().cancelRequest(request);
    return ZIRK_OK;
}

// --- The server. A URL contains the source's behaviour as a digit, and then the path of its file on disk.

void answerRequest(HttpConnection &client)
{
    const size_t pathStart = client.request.find('/') + 2, pathEnd = client.request.find(' ', pathStart);
    if (pathEnd == std::string::npos)
        return;
    const std::string bytes = readFile(client.request.substr(pathStart, pathEnd - pathStart));
    const std::string lengthHeader = "Content-Length: " + std::to_string(bytes.size());
    switch (client.request[pathStart - 1] - '0')
    {
    case GOOD:
        return serveFile(bytes)(client);
    case ENDS_EARLY:
        return respond("HTTP/1.1 200 OK", lengthHeader + "\r\n", bytes.substr(0, bytes.size() / 2))(client);
    case FAILS:
        return respond("HTTP/1.1 404 Not Found")(client);
    case STALLS:
        respond("HTTP/1.1 200 OK", lengthHeader + "\r\n", bytes.substr(0, bytes.size() / 2))(client);
        return client.sendNothingMore();
    default:
        return respond("HTTP/1.1 200 OK", "icy-metaint: 1000\r\n",
                       insertStationTitles(bytes, 1000, {"StreamTitle='One';", "", "StreamTitle='Two';"}))(client);
    }
}

// --- The host

// An engine with random settings, and a host that opens sounds in it and makes random calls on them.
class SoundHost
{
public:
    explicit SoundHost(int seed) : mRandom(unsigned(seed)), mEngine(randomSetup())
    {
        sHost = this;
        EXPECT_EQ(mEngine->setNetworkTimeout(50), ZIRK_OK);
    }
    ~SoundHost() { sHost = nullptr; }

    void run(int callCount)
    {
        for (int i = 0; i < callCount; ++i)
        {
            makeRandomCall();
            if (randomBelow(6) == 0)
                mEngine.renderBlocks(1 + randomBelow(3));
            if (randomBelow(50) == 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(1)); // time for the engine's threads
        }
    }

    // Releases all sounds, even if they are still opening, seeking or playing. Afterwards, the engine must have closed
    // all files.
    void releaseSoundsAndCheckFiles()
    {
        while (!mSounds.empty())
            releaseSound(mSounds.back());
        for (const Source &source : mSources)
            EXPECT_EQ(source.openHandles, 0) << "not closed";
    }

private:
    EngineSetup randomSetup()
    {
        EngineSetup setup;
        setup.flags =
            (randomBelow(2) ? ZIRK_INIT_STREAM_FROM_UPDATE : 0) | (randomBelow(2) ? ZIRK_INIT_VOL0_VIRTUAL : 0);
        setup.blockLength = 64 << randomBelow(5);
        setup.maxChannels = kMaxChannels;
        setup.softwareChannels = 1 + randomBelow(4);
        return setup;
    }

    int randomBelow(int end) { return int(mRandom() % unsigned(end)); }
    template <class T> T pickOne(std::initializer_list<T> values)
    {
        return values.begin()[randomBelow(int(values.size()))];
    }
    // Returns null if no sound is open.
    ZIRK::Sound *randomSound() { return mSounds.empty() ? nullptr : mSounds[size_t(randomBelow(int(mSounds.size())))]; }
    unsigned randomPosition()
    {
        return unsigned(pickOne({0, randomBelow(100), randomBelow(70000), randomBelow(300000), -1}));
    }
    ZIRK_TIMEUNIT randomTimeUnit()
    {
        return pickOne<ZIRK_TIMEUNIT>({ZIRK_TIMEUNIT_PCM, ZIRK_TIMEUNIT_PCM, ZIRK_TIMEUNIT_PCM, ZIRK_TIMEUNIT_MS,
                                       ZIRK_TIMEUNIT_PCMBYTES, ZIRK_TIMEUNIT_RAWBYTES, ZIRK_TIMEUNIT_PCMFRACTION,
                                       ZIRK_TIMEUNIT_ORDER});
    }

    // Adds a source whose content is one of soundFiles(). Sometimes the content is cut off, or some of its bytes are
    // wrong.
    Source &addRandomSource()
    {
        static int sourceCount = 0;
        const std::string &file = soundFiles()[size_t(randomBelow(int(soundFiles().size())))];
        Source &source = mSources.emplace_back();
        source.bytes.assign(file.begin(), file.end());
        if (randomBelow(8) == 0)
            source.bytes.resize(1 + size_t(randomBelow(int(file.size()))));
        for (int i = randomBelow(8) ? 0 : 10; i > 0; --i)
            source.bytes[size_t(randomBelow(int(source.bytes.size())))] = char(randomBelow(256));
        source.behavior = randomBelow(2) ? GOOD : Behavior(randomBelow(NUM_BEHAVIORS));
        source.isSeekable = randomBelow(4);
        source.path = testing::TempDir() + "sound" + std::to_string(++sourceCount % 100);
        return source;
    }

    void openRandomSound()
    {
        if (mSounds.size() >= kMaxSounds)
            return;
        Source &source = addRandomSource();
        ZIRK_MODE mode = pickOne<ZIRK_MODE>({ZIRK_CREATESTREAM, ZIRK_CREATESTREAM, ZIRK_CREATESAMPLE,
                                             ZIRK_CREATECOMPRESSEDSAMPLE, ZIRK_DEFAULT}) |
                         pickOne<ZIRK_MODE>({0, ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL}) |
                         (randomBelow(2) ? ZIRK_NONBLOCKING : 0) | (randomBelow(3) ? 0 : ZIRK_3D) |
                         (randomBelow(8) ? 0 : ZIRK_OPENONLY) | (randomBelow(8) ? 0 : ZIRK_ACCURATE_LENGTH) |
                         (randomBelow(8) ? 0 : ZIRK_ONE_AT_A_TIME);
        ZIRK_CREATESOUNDEXINFO info = {};
        info.cbsize = sizeof info;
        info.userdata = &source;
        info.decodebuffersize = unsigned(pickOne({0, 0, 100, 1000, 5000}));
        info.initialsubsound = randomBelow(8) ? 0 : randomBelow(3);
        info.initialseekposition = randomBelow(4) ? 0 : unsigned(randomBelow(3000));
        info.asyncthreadindex = randomBelow(5);
        info.nonblockcallback = randomBelow(2) ? onOpened : nullptr;
        if (randomBelow(4) == 0)
        {
            info.pcmreadcallback = onRead;
            info.pcmsetposcallback = onSeek;
        }
        std::string name = source.path;
        const char *data = nullptr;
        // Where the sound comes from. 0: memory; 1: callbacks that make the sound; 2: the host's file; 3: the host's
        // file with asynchronous reads; 4: disk; 5: server.
        const int origin = randomBelow(6);
        if (origin == 0)
        {
            data = source.bytes.data();
            info.length = unsigned(source.bytes.size());
            mode |= randomBelow(2) ? ZIRK_OPENMEMORY : ZIRK_OPENMEMORY_POINT;
        }
        else if (origin == 1)
        {
            mode |= ZIRK_OPENUSER;
            info.pcmreadcallback = onRead;
            info.pcmsetposcallback = onSeek;
            info.length = unsigned(randomBelow(200000));
            info.numsubsounds = randomBelow(4) ? 0 : randomBelow(3);
        }
        else if (origin == 2 || origin == 3)
        {
            info.useropen = openFile;
            info.userclose = closeFile;
            info.fileuserdata = &source;
            info.fileblocksize = pickOne({0u, 0u, 1000u, 0xFFFFFFFFu});
            if (origin == 2)
            {
                info.userread = readFromFile;
                info.userseek = seekInFile;
            }
            else
            {
                info.userasyncread = startRead;
                info.userasynccancel = cancelRead;
            }
        }
        else
            std::ofstream(source.path, std::ios::binary).write(source.bytes.data(), long(source.bytes.size()));
        if (origin == 5)
            name = mServer.url("/" + std::to_string(source.behavior) + source.path);
        if (origin == 1 || randomBelow(8) == 0) // some files are read as raw data
        {
            mode |= origin == 1 ? 0 : ZIRK_OPENRAW;
            info.numchannels = 1 + randomBelow(2);
            info.defaultfrequency = 44100;
            info.format = pickOne({ZIRK_SOUND_FORMAT_PCM16, ZIRK_SOUND_FORMAT_PCM24, ZIRK_SOUND_FORMAT_PCMFLOAT});
        }
        ZIRK::Sound *sound = nullptr;
        mEngine->createSound(data ? data : name.c_str(), mode, &info, &sound);
        if (sound)
            mSounds.push_back(sound);
    }

    void releaseSound(ZIRK::Sound *sound)
    {
        // The release may invoke callbacks. These still find the sound in mSounds, and may try to release it again.
        const bool isOutermostCall = sound != mSoundInRelease;
        ZIRK::Sound *const outerSound = std::exchange(mSoundInRelease, sound);
        EXPECT_EQ(sound->release(), isOutermostCall ? ZIRK_OK : ZIRK_ERR_BAD_HANDLE);
        mSoundInRelease = outerSound;
        if (isOutermostCall)
            std::erase(mSounds, sound);
    }

    // --- Callbacks

    // onRead, onSeek and onOpened may run on the engine's own threads. So they must not use `mRandom`, which belongs to
    // the thread of the host.
    static ZIRK_RESULT onRead(ZIRK_SOUND *handle, void *data, unsigned size)
    {
        auto *const sound = reinterpret_cast<ZIRK::Sound *>(handle);
        void *source = nullptr;
        EXPECT_EQ(sound->getUserData(&source), ZIRK_OK);
        if (source)
            std::memset(data, 0, size);
        return source && static_cast<Source *>(source)->behavior == FAILS &&
                       ++static_cast<Source *>(source)->readCount % 16 == 0
                   ? ZIRK_ERR_FILE_LOAD
                   : ZIRK_OK;
    }
    static ZIRK_RESULT onSeek(ZIRK_SOUND *handle, int, unsigned, ZIRK_TIMEUNIT)
    {
        void *source = nullptr;
        EXPECT_EQ(reinterpret_cast<ZIRK::Sound *>(handle)->getUserData(&source), ZIRK_OK);
        return source && static_cast<Source *>(source)->behavior == ENDS_EARLY ? ZIRK_ERR_SEEK_FAILED : ZIRK_OK;
    }
    static ZIRK_RESULT onOpened(ZIRK_SOUND *handle, ZIRK_RESULT result)
    {
        auto *const sound = reinterpret_cast<ZIRK::Sound *>(handle);
        EXPECT_EQ(sound->release(), ZIRK_ERR_WRONG_THREAD);
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_MAX;
        sound->getOpenState(&state, nullptr, nullptr, nullptr);
        unsigned length = 0;
        if (sound->getLength(&length, ZIRK_TIMEUNIT_PCM) == ZIRK_OK && length > 200)
        {
            sound->addSyncPoint(100, ZIRK_TIMEUNIT_PCM, "opened", nullptr);
            sound->setLoopPoints(10, ZIRK_TIMEUNIT_PCM, length / 2, ZIRK_TIMEUNIT_PCM);
            sound->seekData(50);
        }
        return result;
    }
    static ZIRK_RESULT onChannelCallback(ZIRK_CHANNELCONTROL *, ZIRK_CHANNELCONTROL_TYPE,
                                         ZIRK_CHANNELCONTROL_CALLBACK_TYPE, void *, void *)
    {
        if (sHost && ++sHost->mCallbackDepth < 3)
            for (int i = sHost->randomBelow(4); i > 0; --i)
                sHost->makeRandomCall();
        if (sHost)
            --sHost->mCallbackDepth;
        return ZIRK_OK;
    }

    // --- Random calls

    void playRandomSound()
    {
        ZIRK::Sound *sound = randomSound(), *subSound = nullptr;
        int subSoundCount = 0;
        sound->getNumSubSounds(&subSoundCount);
        if (subSoundCount && sound->getSubSound(randomBelow(subSoundCount), &subSound) != ZIRK_OK)
            return;
        ZIRK::Channel *channel = nullptr;
        mEngine->playSound(subSound ? subSound : sound, nullptr, randomBelow(2), &channel);
        if (!channel)
            return;
        channel->setCallback(onChannelCallback);
        channel->setPriority(randomBelow(257));
        mPlayedChannels[randomBelow(kMaxChannels)] = channel;
    }

    void makeRandomCall()
    {
        using Sound = ZIRK::Sound;
        using Channel = ZIRK::Channel;
        static constexpr void (*soundCalls[])(SoundHost &, Sound &) = {
            [](SoundHost &h, Sound &s) { h.releaseSound(&s); },
            [](SoundHost &h, Sound &s) { s.setLoopCount(h.randomBelow(4) - 1); },
            [](SoundHost &h, Sound &s)
            { s.setLoopPoints(h.randomPosition(), h.randomTimeUnit(), h.randomPosition(), h.randomTimeUnit()); },
            [](SoundHost &h, Sound &s) {
                s.setMode(h.pickOne<ZIRK_MODE>({ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL, ZIRK_3D}));
            },
            [](SoundHost &h, Sound &s) { s.addSyncPoint(h.randomPosition(), h.randomTimeUnit(), "here", nullptr); },
            [](SoundHost &h, Sound &s)
            {
                ZIRK_SYNCPOINT *point = nullptr;
                s.getSyncPoint(h.randomBelow(4), &point);
                EXPECT_EQ(s.deleteSyncPoint(point) == ZIRK_OK, point != nullptr);
            },
            [](SoundHost &h, Sound &s)
            {
                ZIRK_TAG tag = {};
                int tagCount = 0, changedTagCount = 0;
                s.getNumTags(&tagCount, &changedTagCount);
                s.getTag(nullptr, h.randomBelow(4), &tag);
                const bool isText = tag.datatype == ZIRK_TAGDATATYPE_STRING;
                EXPECT_TRUE(!isText || std::strlen(static_cast<char *>(tag.data)) < tag.datalen);
            },
            [](SoundHost &, Sound &s)
            {
                ZIRK_OPENSTATE state = ZIRK_OPENSTATE_MAX;
                unsigned percent = 0;
                bool isStarving = false, isDiskBusy = false;
                s.getOpenState(&state, &percent, &isStarving, &isDiskBusy);
                EXPECT_LT(state, ZIRK_OPENSTATE_MAX);
                EXPECT_LE(percent, 100u);
            },
            [](SoundHost &h, Sound &s)
            {
                char data[5000];
                unsigned bytesRead = 0;
                const unsigned size = unsigned(h.randomBelow(sizeof data));
                s.readData(data, size, &bytesRead);
                EXPECT_LE(bytesRead, size);
            },
            [](SoundHost &h, Sound &s) { s.seekData(h.randomPosition()); },
            [](SoundHost &h, Sound &s)
            {
                unsigned length = 0;
                s.getLength(&length, h.randomTimeUnit());
            },
            [](SoundHost &h, Sound &s)
            {
                void *part1 = nullptr, *part2 = nullptr;
                unsigned length1 = 0, length2 = 0;
                if (s.lock(h.randomPosition(), h.randomPosition(), &part1, &part2, &length1, &length2) == ZIRK_OK)
                    s.unlock(part1, part2, length1, length2);
            },
            [](SoundHost &h, Sound &s)
            {
                Sound *subSound = nullptr;
                s.getSubSound(h.randomBelow(3), &subSound);
                if (subSound && h.randomBelow(4) == 0)
                    subSound->release(); // fails with ZIRK_ERR_SUBSOUND_FIXED if the parent is a stream
            },
        };
        static constexpr void (*channelCalls[])(SoundHost &, Channel &) = {
            [](SoundHost &, Channel &c) { c.stop(); },
            [](SoundHost &h, Channel &c) { c.setPaused(h.randomBelow(2)); },
            [](SoundHost &, Channel &c) { c.setPaused(false); },
            [](SoundHost &h, Channel &c) { c.setVolume(float(h.randomBelow(2))); }, // may make the channel virtual
            [](SoundHost &h, Channel &c) { c.setPriority(h.randomBelow(257)); },
            [](SoundHost &h, Channel &c) { c.setFrequency(float(h.randomBelow(200000) - 50000)); },
            [](SoundHost &h, Channel &c) { c.setPosition(h.randomPosition(), h.randomTimeUnit()); },
            [](SoundHost &h, Channel &c) { c.setPosition(unsigned(h.randomBelow(60000)), ZIRK_TIMEUNIT_PCM); },
            [](SoundHost &h, Channel &c) { c.setLoopCount(h.randomBelow(4) - 1); },
            [](SoundHost &h, Channel &c)
            { c.setLoopPoints(h.randomPosition(), h.randomTimeUnit(), h.randomPosition(), h.randomTimeUnit()); },
            [](SoundHost &h, Channel &c) { c.setMode(h.randomBelow(2) ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF); },
            [](SoundHost &h, Channel &c)
            {
                unsigned position = 0;
                c.getPosition(&position, h.randomTimeUnit());
            },
            [](SoundHost &h, Channel &c)
            {
                Sound *sound = nullptr;
                if (c.getCurrentSound(&sound) == ZIRK_OK && sound && h.randomBelow(4) == 0)
                    sound->seekData(h.randomPosition());
            },
        };
        const int callKind = randomBelow(20);
        Channel *const channel = mPlayedChannels[randomBelow(kMaxChannels)];
        if (callKind < 2 || mSounds.empty())
            openRandomSound();
        else if (callKind < 4)
            playRandomSound();
        else if (callKind < 10)
            soundCalls[randomBelow(int(std::size(soundCalls)))](*this, *randomSound());
        else if (channel)
            channelCalls[randomBelow(int(std::size(channelCalls)))](*this, *channel);
    }

    static inline SoundHost *sHost = nullptr; // the host whose random calls onChannelCallback makes

    std::mt19937 mRandom;
    int mCallbackDepth = 0;     // how deep callbacks are nested
    std::list<Source> mSources; // must outlive mEngine, whose threads may read the sources
    HttpServer mServer{answerRequest};
    OfflineEngine mEngine;
    std::vector<ZIRK::Sound *> mSounds;
    ZIRK::Sound *mSoundInRelease = nullptr;            // the sound that release() is releasing now, or null
    ZIRK::Channel *mPlayedChannels[kMaxChannels] = {}; // most of these channels have ended
};
} // namespace

// Runs one host for each seed. If `refusesMemory` is true, some allocations fail during the random calls.
static void runRandomHosts(bool refusesMemory)
{
    for (const int seed : Seeds(5))
    {
        SCOPED_TRACE(seed);
        const LogCapture log(ZIRK_DEBUG_LEVEL_ERROR);
        SoundHost host(seed);
        gRefusesMemory = refusesMemory;
        host.run(1000);
        gRefusesMemory = false;
        host.releaseSoundsAndCheckFiles();
        EXPECT_FALSE(log.contains("node->count()")); // the engine logs this condition when a list node is in two lists
    }
}

TEST(RandomSounds, SurviveCallsInAnyOrder)
{
    runRandomHosts(false);
}

TEST(RandomSounds, SurviveFailedAllocations)
{
    ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, release, 0xFFFFFFFF), ZIRK_OK);
    runRandomHosts(true);
    EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF), ZIRK_OK);
}
