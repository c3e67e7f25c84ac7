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

// A child process that executes a shell command. The destructor kills the process if it still runs.
class Process
{
public:
    explicit Process(const std::string &command)
    {
        mProcessId = fork();
        if (mProcessId == 0)
        {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
            _exit(127);
        }
    }
    ~Process() { terminate(SIGKILL); }
    Process(const Process &) = delete;
    Process &operator=(const Process &) = delete;

    void sendSignal(int signalNumber) const { kill(mProcessId, signalNumber); }
    // Sends the signal, and waits until the process has ended.
    void terminate(int signalNumber)
    {
        if (mProcessId <= 0)
            return;
        sendSignal(signalNumber);
        waitpid(mProcessId, nullptr, 0);
        mProcessId = 0;
    }

private:
    pid_t mProcessId = 0;
};

// The constructor starts the server, and sets environment variables so that engines in this process find the server.
// Create the SoundServer before the engine.
class SoundServer
{
public:
    explicit SoundServer(int channels = 2, const std::string &channelMap = "front-left,front-right")
        : mChannels(channels),
          mServerCommand("pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no --disable-shm=yes"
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
        mServer = std::make_unique<Process>(mServerCommand);
        mCommandSocket = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
        path("commands").copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_TRUE(waitUntil(
            [&] { return connect(mCommandSocket, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0; }))
            << "pulseaudio does not start: is it installed?";
        sendCommand("hello");
        mSpeakerPipe = open(path("speakers").c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
        fcntl(mSpeakerPipe, F_SETPIPE_SZ, 4096); // the server can write 4096 bytes before the test reads them
    }
    void stop()
    {
        mServer->terminate(SIGTERM);
        close(mSpeakerPipe);
        close(mCommandSocket);
        for (const char *file : {"speakers", "socket", "commands"})
            std::filesystem::remove(path(file));
    }
    // Stops the server's process, so that it no longer responds, until thaw() is called.
    void freeze() const { mServer->sendSignal(SIGSTOP); }
    void thaw() const { mServer->sendSignal(SIGCONT); }

    // Adds a microphone that records silence, as the default input.
    void plugInMicrophone() const
    {
        sendCommand("load-module module-null-source source_name=microphone");
        sendCommand("set-default-source microphone");
    }
    void unplugMicrophone() const { sendCommand("unload-module module-null-source"); }
    // Removes the only speakers, so that programs have no output.
    void unplugSpeakers() const { sendCommand("unload-module module-pipe-sink"); }
    // Adds a virtual cable, as voice changers do: an output device whose sound other programs can record. Makes this
    // sound the default input.
    void plugInCable() const
    {
        sendCommand("load-module module-null-sink sink_name=cable");
        sendCommand("set-default-sink speakers");
        sendCommand("set-default-source cable.monitor");
    }
    void unplugCable() const { sendCommand("unload-module module-null-sink"); }
    // Adds 5.1 speakers with the name "surround". The test can't record them.
    void plugInSurroundSpeakers() const
    {
        sendCommand("load-module module-null-sink sink_name=surround channels=6 rate=48000 format=float32le "
                    "channel_map=front-left,front-right,front-center,lfe,rear-left,rear-right");
    }
    // `device` is "speakers", "cable" or "surround".
    void setDefaultOutput(const std::string &device) const { sendCommand("set-default-sink " + device); }
    // Whether a program plays a sound with this number of channels on the device.
    bool isPlaying(const std::string &device, int channels) const
    {
        const std::string playingPrograms = sendCommand("list-sink-inputs");
        return playingPrograms.find("<" + device + ">") != std::string::npos &&
               playingPrograms.find(" " + std::to_string(channels) + "ch ") != std::string::npos;
    }

    // Creates a file in the folder that contains the server's socket. The engine watches this folder, and looks for
    // devices again when a file appears or disappears.
    void triggerDeviceSearch() const { std::ofstream(path("news")) << "\n"; }

    // Returns the next `frames` frames that the speakers play. Before each read, waits until the server has enough
    // sound from the playing program, so that the server never has to insert silence.
    Signal recordSpeakers(int frames) const
    {
        Signal recorded{Samples(size_t(frames) * size_t(mChannels)), mChannels};
        char *nextByte = reinterpret_cast<char *>(recorded.samples.data());
        for (char *const end = nextByte + recorded.samples.size() * sizeof(float); nextByte < end;)
        {
            pollfd speakers = {mSpeakerPipe, POLLIN, 0};
            if (!waitUntil([&] { return poll(&speakers, 1, 0) == 1 && queuedMs() > kBlockMs; }))
            {
                ADD_FAILURE() << "nobody plays";
                break;
            }
            nextByte += std::max<ssize_t>(read(mSpeakerPipe, nextByte, size_t(end - nextByte)), 0);
        }
        return recorded;
    }

    // Returns the sound that is still in the server after the program has stopped playing. Ends when no more sound has
    // arrived for 10 reads. Before each read, a busy program has 20 ms to send more sound.
    Signal recordRemainingSound() const
    {
        Signal recorded{{}, mChannels};
        for (int emptyReads = 0; emptyReads < 10; ++emptyReads)
        {
            for (const uint32_t startMs = nowMs(); queuedMs() <= kBlockMs && nowMs() - startMs < 20;)
                ZIRK_OS_Time_Sleep(1);
            float block[1024];
            const ssize_t bytes = read(mSpeakerPipe, block, sizeof block);
            if (bytes > 0)
            {
                recorded.samples.insert(recorded.samples.end(), block, block + size_t(bytes) / sizeof(float));
                emptyReads = 0;
            }
            ZIRK_OS_Time_Sleep(10); // about the duration of a block
        }
        return recorded;
    }

private:
    static constexpr double kBlockMs = 10.7; // duration of 512 stereo frames: the server writes 4096 bytes at a time

    std::string path(const std::string &file) const { return mFolder + "/" + file; }

    // Sends a command line to the server. Returns the reply, which ends with the next prompt; empty after an error.
    std::string sendCommand(const std::string &command) const
    {
        std::string reply;
        char received[4096];
        send(mCommandSocket, (command + "\n").c_str(), command.size() + 1, MSG_NOSIGNAL);
        while (!reply.ends_with(">>> "))
        {
            const ssize_t size = recv(mCommandSocket, received, sizeof received, 0);
            if (size <= 0)
                return "";
            reply.append(received, size_t(size));
        }
        return reply;
    }
    // Returns how many milliseconds of the program's sound are in the server and have not reached the speakers yet.
    double queuedMs() const
    {
        const std::string playingPrograms = sendCommand("list-sink-inputs"), label = "current latency: ";
        const size_t labelStart = playingPrograms.find(label);
        return labelStart == std::string::npos ? 0 : std::stod(playingPrograms.substr(labelStart + label.size()));
    }

    // Contains the server's sockets and the pipe of the speakers.
    const std::string mFolder = std::filesystem::temp_directory_path() / ("zirk_sound_" + std::to_string(getpid()));
    const int mChannels; // of the speakers
    const std::string mServerCommand;
    std::unique_ptr<Process> mServer;
    int mCommandSocket = -1;
    int mSpeakerPipe = -1; // the server writes the sound of the speakers into this pipe
};
