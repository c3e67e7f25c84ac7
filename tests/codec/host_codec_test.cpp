// Tests codecs that the host has registered. Seeks must be exact even if a codec can only seek in ms, and each subsound
// must get its own loop mode.
#include "support/offline_engine.h"
#include "zirk_codec.h"

#include <gtest/gtest.h>

namespace
{
// A codec that accepts any file and returns the samples 0, 1, 2 and so on. It can only seek to a time in ms, as the
// codecs of some formats do.
struct Clockwork
{
    static inline int rate = 0; // sample rate of the next sound that opens
    ZIRK_CODEC_WAVEFORMAT format = {
        .format = ZIRK_SOUND_FORMAT_PCM16, .channels = 1, .frequency = rate, .lengthbytes = 60000, .lengthpcm = 30000};
    unsigned position = 0;

    static Clockwork &of(ZIRK_CODEC_STATE *codec) { return *static_cast<Clockwork *>(codec->plugindata); }
    static ZIRK_RESULT open(ZIRK_CODEC_STATE *codec, ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
    {
        codec->plugindata = new Clockwork;
        codec->waveformat = &of(codec).format;
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(ZIRK_CODEC_STATE *codec)
    {
        delete &of(codec);
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(ZIRK_CODEC_STATE *codec, void *buffer, unsigned frameCount, unsigned *framesRead)
    {
        for (*framesRead = 0; *framesRead < frameCount; ++*framesRead)
            static_cast<int16_t *>(buffer)[*framesRead] = int16_t(of(codec).position++);
        return ZIRK_OK;
    }
    static ZIRK_RESULT seek(ZIRK_CODEC_STATE *codec, int, unsigned position, ZIRK_TIMEUNIT unit)
    {
        EXPECT_EQ(unit, ZIRK_TIMEUNIT_MS);
        of(codec).position = unsigned(uint64_t(position) * unsigned(rate) / 1000);
        return ZIRK_OK;
    }
    static ZIRK_CODEC_DESCRIPTION describe()
    {
        ZIRK_CODEC_DESCRIPTION codec = {};
        codec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
        codec.name = "Clockwork";
        codec.timeunits = ZIRK_TIMEUNIT_MS;
        codec.open = open;
        codec.close = close;
        codec.read = read;
        codec.setposition = seek;
        return codec;
    }
};
} // namespace

TEST(HostCodec, ACodecThatSeeksInMsStillReachesTheExactSample)
{
    OfflineEngine engine;
    ZIRK_CODEC_DESCRIPTION codec = Clockwork::describe();
    ASSERT_EQ(engine->registerCodec(&codec, nullptr, 0), ZIRK_OK);
    const std::string file(16, '?');
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = unsigned(file.size());
    for (const int rate : {8000, 44100, 48000})
    {
        Clockwork::rate = rate;
        ZIRK::Sound *sound = nullptr;
        ASSERT_EQ(engine->createSound(file.data(), ZIRK_OPENMEMORY | ZIRK_OPENONLY, &info, &sound), ZIRK_OK);
        for (unsigned position = 0; position < 30000; position += 77)
        {
            int16_t samples[3] = {};
            EXPECT_EQ(sound->seekData(position), ZIRK_OK);
            EXPECT_EQ(sound->readData(samples, sizeof(samples), nullptr), ZIRK_OK);
            ASSERT_EQ(samples[0], int(position)) << rate;
            ASSERT_EQ(samples[2], int(position) + 2) << rate;
        }
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}

// A sample loops as the host says, otherwise as its codec says. All subsounds of a stream have one loop mode: they loop
// if the host or the codec asks for it for the first subsound, and neither of them rules it out.
TEST(HostCodec, ACodecCanSetTheLoopMode)
{
    OfflineEngine engine;
    Clockwork::rate = 48000;
    ZIRK_CODEC_DESCRIPTION codec = Clockwork::describe();
    codec.open = [](ZIRK_CODEC_STATE *state, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *info)
    {
        state->numsubsounds = 2;
        return Clockwork::open(state, mode, info);
    };
    codec.getwaveformat = [](ZIRK_CODEC_STATE *state, int index, ZIRK_CODEC_WAVEFORMAT *format)
    {
        *format = Clockwork::of(state).format;
        format->mode = index ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF;
        return ZIRK_OK;
    };
    ASSERT_EQ(engine->registerCodec(&codec, nullptr, 0), ZIRK_OK);
    const std::string file(16, '?');
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    info.length = unsigned(file.size());
    for (const ZIRK_MODE loadMode : {ZIRK_CREATESAMPLE, ZIRK_CREATESTREAM})
        for (const ZIRK_MODE hostMode : {ZIRK_DEFAULT, ZIRK_LOOP_OFF, ZIRK_LOOP_NORMAL})
            for (const int firstIndex : {0, 1})
            {
                info.initialsubsound = firstIndex;
                ZIRK::Sound *sound = nullptr, *subsound = nullptr;
                ASSERT_EQ(engine->createSound(file.data(), ZIRK_OPENMEMORY | loadMode | hostMode, &info, &sound),
                          ZIRK_OK);
                for (const int index : {0, 1, 0})
                {
                    ZIRK_MODE mode = 0;
                    EXPECT_EQ(sound->getSubSound(index, &subsound), ZIRK_OK);
                    EXPECT_EQ(subsound->getMode(&mode), ZIRK_OK);
                    const bool loops = loadMode == ZIRK_CREATESTREAM ? hostMode != ZIRK_LOOP_OFF && firstIndex == 1
                                       : hostMode                    ? hostMode == ZIRK_LOOP_NORMAL
                                                                     : index == 1;
                    EXPECT_EQ(mode & (ZIRK_LOOP_OFF | ZIRK_LOOP_NORMAL), loops ? ZIRK_LOOP_NORMAL : ZIRK_LOOP_OFF)
                        << loadMode << " " << hostMode << ", first " << firstIndex << ", index " << index;
                }
                EXPECT_EQ(sound->release(), ZIRK_OK);
            }
}
