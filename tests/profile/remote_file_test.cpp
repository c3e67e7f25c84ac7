// Files over the connection to tools: the game reads a tool's files, and a tool reads the game's.
#include "support/tool.h"
#include "support/wait_until.h"
#include "support/wav_file.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <sys/stat.h>
#include <thread>

namespace
{
// The type, the subtypes and two of the results of the packets that open, read and close files.
constexpr uint8_t kRemoteFiles = 10;
enum : uint8_t
{
    OPEN,
    OPENED,
    READ,
    DATA,
    CLOSE
};
constexpr uint32_t OK = 0;
constexpr uint32_t REFUSED = 3;

// A path in a packet always takes 256 bytes. The rest is filled with zeros.
std::string pathField(const std::string &path)
{
    std::string field = path;
    field.resize(256);
    return field;
}

// A tool with some files, given as names and contents. The tool records which names the game has tried to open, and how
// many bytes the game has requested in each read.
struct FileTool : Tool
{
    FileTool(ZIRK::System *system, const std::map<std::string, std::string> &files) : Tool(system), files(files)
    {
        subscribe(kRemoteFiles);
        next(0); // the game's request for the tool's files
    }

    void answerRequests()
    {
        while (has(kRemoteFiles))
        {
            const ToolPacket request = next(kRemoteFiles);
            const uint32_t index = request.at<uint32_t>(12);
            if (request.subtype() == OPEN)
            {
                requestedNames.push_back(request.bytes.substr(20).c_str());
                const auto found = files.find(requestedNames.back());
                const bool exists = found != files.end();
                if (exists)
                    openFiles[index] = found->second;
                send(kRemoteFiles, OPENED,
                     bytesOf(index, exists ? OK : REFUSED, exists ? uint32_t(found->second.size()) : 0));
            }
            else if (request.subtype() == READ)
            {
                const uint32_t offset = request.at<uint32_t>(16), length = request.at<uint32_t>(20);
                requestedLengths.push_back(length);
                const std::string data =
                    offset < openFiles[index].size() ? openFiles[index].substr(offset, length) : "";
                send(kRemoteFiles, DATA, bytesOf(index, OK, offset, length, uint32_t(data.size()), data));
            }
            else
                openFiles.erase(index);
        }
    }

    const std::map<std::string, std::string> files;
    std::map<uint32_t, std::string> openFiles; // by the number that the game has given to the file
    std::vector<std::string> requestedNames;
    std::vector<uint32_t> requestedLengths;
};

// A sound that the engine opens in the background. Meanwhile the test answers the engine's requests for files.
struct OpeningSound
{
    OpeningSound(OfflineEngine &engine, const char *name, ZIRK_MODE mode = ZIRK_DEFAULT) : engine(engine)
    {
        EXPECT_EQ(engine->createSound(name, mode | ZIRK_NONBLOCKING, nullptr, &sound), ZIRK_OK);
    }
    ~OpeningSound() { EXPECT_EQ(sound->release(), ZIRK_OK); }
    ZIRK_OPENSTATE waitUntilOpen(std::initializer_list<FileTool *> tools)
    {
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
        EXPECT_TRUE(waitUntil(
            [&]
            {
                engine->update();
                for (FileTool *tool : tools)
                    tool->answerRequests();
                sound->getOpenState(&state, nullptr, nullptr, nullptr);
                return state == ZIRK_OPENSTATE_READY || state == ZIRK_OPENSTATE_ERROR;
            }));
        return state;
    }

    OfflineEngine &engine;
    ZIRK::Sound *sound = nullptr;
};
} // namespace

TEST(RemoteFile, PlaysFromTheFirstToolThatHasTheFile)
{
    const Samples constantSignal = constant(0.25f, 100'000);
    OfflineEngine engine(setupWithProfiler());
    FileTool emptyTool(engine.system(), {}),
        toolWithFile(engine.system(), {{"music/long.wav", makeWav(stereo(constantSignal, constantSignal), 48000)}});
    {
        OpeningSound longSound(engine, "zirk:///remote/music/long.wav");
        ASSERT_EQ(longSound.waitUntilOpen({&emptyTool, &toolWithFile}), ZIRK_OPENSTATE_READY);
        EXPECT_EQ(emptyTool.requestedNames, std::vector<std::string>{"music/long.wav"});
        EXPECT_TRUE(emptyTool.requestedLengths.empty());
        // The game reads at most 64 KB at once.
        EXPECT_EQ(*std::max_element(toolWithFile.requestedLengths.begin(), toolWithFile.requestedLengths.end()),
                  65536u);
        engine.play(longSound.sound);
        EXPECT_NEAR(engine.renderBlocks(10).left().back(), 0.25f, 1e-4f);

        // The engine also accepts the prefix "zirk:///remote/" with capital letters. But then it does not remove the
        // prefix from the name that the tool gets.
        OpeningSound missingSound(engine, "ZIRK:///Remote/none.wav");
        EXPECT_EQ(missingSound.waitUntilOpen({&emptyTool, &toolWithFile}), ZIRK_OPENSTATE_ERROR);
        EXPECT_EQ(toolWithFile.requestedNames.back(), "ZIRK:///Remote/none.wav");
    }
    EXPECT_TRUE(
        waitUntil([&] { return engine->update(), toolWithFile.answerRequests(), toolWithFile.openFiles.empty(); }))
        << "all are closed";
}

TEST(RemoteFile, FailsWhenItsToolDisconnects)
{
    OfflineEngine engine(setupWithProfiler());
    FileTool tool(engine.system(), {});
    OpeningSound interruptedSound(engine, "zirk:///remote/a.wav");
    EXPECT_EQ(tool.next(kRemoteFiles).subtype(), OPEN);
    tool.disconnect();
    EXPECT_EQ(interruptedSound.waitUntilOpen({}), ZIRK_OPENSTATE_ERROR);
    OpeningSound soundWithoutTool(engine, "zirk:///remote/a.wav");
    EXPECT_EQ(soundWithoutTool.waitUntilOpen({}), ZIRK_OPENSTATE_ERROR);
}

TEST(RemoteFile, DoesNotBlockTheReleaseOfSoundsAndSystems)
{
    OfflineEngine engine(setupWithProfiler());
    FileTool tool(engine.system(), {});
    {
        OpeningSound released(engine, "zirk:///remote/a.wav");
        EXPECT_EQ(tool.next(kRemoteFiles).subtype(), OPEN);
    }
    // This sound is still being opened when the engine is released.
    ZIRK::Sound *unreleased = nullptr;
    EXPECT_EQ(engine->createSound("zirk:///remote/b.wav", ZIRK_NONBLOCKING, nullptr, &unreleased), ZIRK_OK);
    EXPECT_EQ(tool.next(kRemoteFiles).subtype(), OPEN);
}

TEST(ServedFile, ToolsCanReadFilesOfTheGame)
{
    const std::string path = testing::TempDir() + "served.bin", pipe = testing::TempDir() + "pipe";
    std::string bytes(200'000, 0);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = char(i * i >> 7);
    std::ofstream(path) << bytes;
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);

    OfflineEngine engine(setupWithProfiler());
    Tool tool(engine.system());
    const auto openFile = [&](uint32_t index, const std::string &name, uint8_t version = 0)
    {
        tool.send(kRemoteFiles, OPEN, bytesOf(index, uint32_t(0), pathField(name)), version);
        return tool.next(kRemoteFiles, OPENED);
    };
    // Returns the result and the bytes that were read.
    const auto readFile = [&](uint32_t index, uint32_t offset, uint32_t length)
    {
        tool.send(kRemoteFiles, READ, bytesOf(index, offset, length));
        const ToolPacket answer = tool.next(kRemoteFiles, DATA);
        EXPECT_EQ(answer.at<uint32_t>(20), offset);
        EXPECT_EQ(answer.at<uint32_t>(24), length);
        EXPECT_EQ(answer.at<uint32_t>(28), answer.bytes.size() - 32);
        return std::pair(answer.at<uint32_t>(16), answer.bytes.substr(32));
    };

    const ToolPacket opened = openFile(7, path);
    EXPECT_EQ(opened.at<uint32_t>(12), 7u);
    EXPECT_EQ(opened.at<uint32_t>(16), OK);
    EXPECT_EQ(opened.at<uint32_t>(20), bytes.size());
    EXPECT_EQ(openFile(7, path).at<uint32_t>(16), REFUSED) << "the number is taken";
    EXPECT_EQ(openFile(8, path, 1).at<uint32_t>(16), 2u) << "another version";
    // Only existing regular files can be opened. Opening the pipe, for example, would wait forever for a writer.
    for (const std::string &name : {pipe, testing::TempDir(), std::string("/dev/zero"), path + "x"})
        EXPECT_EQ(openFile(8, name).at<uint32_t>(16), REFUSED) << name;

    EXPECT_EQ(readFile(7, 0, 300'000), std::pair(OK, bytes));
    EXPECT_EQ(readFile(7, 199'990, 4), std::pair(OK, bytes.substr(199'990, 4)));
    EXPECT_EQ(readFile(7, 200'000, 10), std::pair(OK, std::string()));
    EXPECT_EQ(readFile(8, 0, 10), std::pair(REFUSED, std::string()));
    tool.send(kRemoteFiles, CLOSE, bytesOf(uint32_t(7)));
    EXPECT_EQ(readFile(7, 0, 10).first, REFUSED);

    const std::pair<uint8_t, std::string> invalidPackets[] = {
        {OPEN, bytesOf(uint32_t(1), uint32_t(0), std::string(256, 'x'))},           // no zero ends the path
        {READ, bytesOf(uint32_t(1), uint32_t(0))},                                  // no length
        {READ, bytesOf(uint32_t(1), uint32_t(0), uint32_t(128 * 1024 * 1024 + 1))}, // more than 128 MB
        // 10 bytes are announced, but missing.
        {DATA, bytesOf(uint32_t(1), OK, uint32_t(0), uint32_t(10), uint32_t(10))},
        {CLOSE, ""},                     // no file number
        {CLOSE, std::string(70'000, 0)}, // larger than any valid packet
    };
    for (const auto &[subtype, payload] : invalidPackets)
    {
        Tool other(engine.system());
        other.send(kRemoteFiles, subtype, payload);
        EXPECT_TRUE(other.waitUntilCutOff()) << int(subtype) << " with " << payload.size() << " bytes";
    }
}
