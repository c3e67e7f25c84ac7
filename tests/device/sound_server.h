// A sound server of the test's own. What is played into it goes nowhere, but can be recorded.
#pragma once
#include "support/signal.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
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
          mFormat(" --format=float32le --rate=48000 --channels=" + std::to_string(channels) +
                  " --channel-map=" + channelMap + " "),
          mCommand("pulseaudio -n --daemonize=no --exit-idle-time=-1 --use-pid-file=no --disable-shm=yes"
                   " --log-level=error -L 'module-null-sink sink_name=speakers format=float32le rate=48000 channels=" +
                   std::to_string(channels) + " channel_map=" + channelMap +
                   "' -L 'module-native-protocol-unix auth-anonymous=1 socket=" + socket() + "' 2>/dev/null")
    {
        std::filesystem::create_directories(mFolder);
        setenv("HOME", mFolder.c_str(), 1);
        setenv("XDG_RUNTIME_DIR", mFolder.c_str(), 1);
        setenv("PULSE_SERVER", ("unix:" + socket()).c_str(), 1);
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
        for (int i = 0; i < 100 && !std::filesystem::exists(socket()); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        ASSERT_TRUE(std::filesystem::exists(socket())) << "pulseaudio does not start: is it installed?";
    }
    void stop()
    {
        mServer->end(SIGTERM);
        std::filesystem::remove(socket());
    }
    // A server that hangs.
    void freeze() const { mServer->signal(SIGSTOP); }
    void thaw() const { mServer->signal(SIGCONT); }

    // What its speakers play while `during` runs.
    template <class Action> Signal record(Action during) const
    {
        const std::string file = mFolder + "/recording";
        Process recorder("parec --device=speakers.monitor --latency-msec=20" + mFormat + file);
        during();
        recorder.end(SIGTERM);
        std::ifstream in(file, std::ios::binary);
        Signal recorded{{}, mChannels};
        for (float sample; in.read(reinterpret_cast<char *>(&sample), sizeof sample);)
            recorded.samples.push_back(sample);
        recorded.samples.resize(recorded.samples.size() / size_t(mChannels) * size_t(mChannels));
        return recorded;
    }

private:
    std::string socket() const { return mFolder + "/socket"; }

    const std::string mFolder = std::filesystem::temp_directory_path() / ("zirk_sound_" + std::to_string(getpid()));
    const int mChannels;
    const std::string mFormat;
    const std::string mCommand;
    std::unique_ptr<Process> mServer;
};
