// Runs a PulseAudio server for a test. Its speakers play only as fast as the test reads their output, so the result
// doesn't depend on the speed of the machine.
#pragma once
#include "bank_writer/signal.h"
#include "support/wait_until.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <string>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

class Process
{
public:
    explicit Process(const std::string &command)
    {
        mId = fork();
        if (mId == 0)
        {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
            _exit(127);
        }
    }
    ~Process() { end(SIGKILL); }
    Process(const Process &) = delete;
    Process &operator=(const Process &) = delete;

    void signal(int number) const { kill(mId, number); }
    void end(int number)
    {
        if (mId <= 0)
            return;
        signal(number);
        waitpid(mId, nullptr, 0);
        mId = 0;
    }

private:
    pid_t mId = 0;
};

class SoundServer
{
public:
    explicit SoundServer(int channels = 2, const std::string &channelMap = "front-left,front-right")
        : mChannels(channels),
          mCommand("pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no --disable-shm=yes"
                   " --log-level=error -L 'module-pipe-sink sink_name=speakers file=" +
                   path("speakers") + " format=float32le rate=48000 channels=" + std::to_string(channels) +
                   " channel_map=" + channelMap + "' -L 'module-native-protocol-unix auth-anonymous=1 socket=" +
                   path("socket") + "' -L 'module-cli-protocol-unix socket=" + path("commands") + "' 2>/dev/null")
    {
        std::filesystem::create_directories(mFolder);
        setenv("HOME", mFolder.c_str(), 1);
        setenv("XDG_RUNTIME_DIR", mFolder.c_str(), 1);
        setenv("PULSE_SERVER", ("unix:" + path("socket")).c_str(), 1);
        start();
    }
    ~SoundServer()
    {
        stop();
        std::filesystem::remove_all(mFolder);
    }

    void start()
    {
        mServer = std::make_unique<Process>(mCommand);
        mCommandSocket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        path("commands").copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_TRUE(waitUntil(
            [&] { return connect(mCommandSocket, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0; }))
            << "pulseaudio does not start: is it installed?";
        sendCommand("hello");
        mSpeakers = open(path("speakers").c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
        fcntl(mSpeakers, F_SETPIPE_SZ, 4096); // at most one block ahead of the test
    }
    void stop()
    {
        mServer->end(SIGTERM);
        close(mSpeakers);
        close(mCommandSocket);
        for (const char *file : {"speakers", "socket", "commands"})
            std::filesystem::remove(path(file));
    }
    // Makes the server hang, and lets it continue.
    void freeze() const { mServer->signal(SIGSTOP); }
    void thaw() const { mServer->signal(SIGCONT); }

    // Adds a microphone that records silence, as the default input.
    void plugMicrophone() const
    {
        sendCommand("load-module module-null-source source_name=microphone");
        sendCommand("set-default-source microphone");
    }
    void unplugMicrophone() const { sendCommand("unload-module module-null-source"); }
    // Removes the only speakers, so that programs have no output.
    void unplugSpeakers() const { sendCommand("unload-module module-pipe-sink"); }
    // Adds a virtual cable: an output whose sound is the default input, as voice changers use it.
    void plugCable() const
    {
        sendCommand("load-module module-null-sink sink_name=cable");
        sendCommand("set-default-sink speakers");
        sendCommand("set-default-source cable.monitor");
    }
    void unplugCable() const { sendCommand("unload-module module-null-sink"); }

    // Creates a file beside the server's socket, as other programs of the session do when they start. The engine
    // notices new files there, and looks for devices again.
    void createFile() const { std::ofstream(path("news")) << "\n"; }

    // Reads what the speakers play next. They wait until the server has got more than one block from the playing
    // program.
    Signal record(int frames) const
    {
        Signal heard{Samples(size_t(frames) * size_t(mChannels)), mChannels};
        char *next = reinterpret_cast<char *>(heard.samples.data());
        for (char *const end = next + heard.samples.size() * sizeof(float); next < end;)
        {
            pollfd speakers = {mSpeakers, POLLIN, 0};
            if (!waitUntil([&] { return poll(&speakers, 1, 0) == 1 && queuedMs() > kBlockMs; }))
            {
                ADD_FAILURE() << "nobody plays";
                break;
            }
            next += std::max<ssize_t>(read(mSpeakers, next, size_t(end - next)), 0);
        }
        return heard;
    }

    // Reads the sound that is still in the server after the program has stopped playing.
    Signal recordRemaining() const
    {
        Signal heard{{}, mChannels};
        for (int silentReads = 0; silentReads < 20; ++silentReads)
        {
            float block[1024];
            const ssize_t bytes = read(mSpeakers, block, sizeof block);
            if (bytes > 0)
            {
                heard.samples.insert(heard.samples.end(), block, block + size_t(bytes) / sizeof(float));
                silentReads = 0;
            }
            ZIRK_OS_Time_Sleep(10); // the duration of a block
        }
        return heard;
    }

private:
    static constexpr double kBlockMs = 10.7; // for 4096 bytes, which the speakers take at once

    std::string path(const std::string &file) const { return mFolder + "/" + file; }

    std::string sendCommand(const std::string &command) const
    {
        std::string answer;
        char part[4096];
        send(mCommandSocket, (command + "\n").c_str(), command.size() + 1, MSG_NOSIGNAL);
        while (!answer.ends_with(">>> "))
        {
            const ssize_t size = recv(mCommandSocket, part, sizeof part, 0);
            if (size <= 0)
                return "";
            answer.append(part, size_t(size));
        }
        return answer;
    }
    // How much sound of the playing program is in the server and hasn't reached the speakers.
    double queuedMs() const
    {
        const std::string programs = sendCommand("list-sink-inputs"), label = "current latency: ";
        const size_t at = programs.find(label);
        return at == std::string::npos ? 0 : std::stod(programs.substr(at + label.size()));
    }

    const std::string mFolder = std::filesystem::temp_directory_path() / ("zirk_sound_" + std::to_string(getpid()));
    const int mChannels;
    const std::string mCommand;
    std::unique_ptr<Process> mServer;
    int mCommandSocket = -1;
    int mSpeakers = -1;
};
