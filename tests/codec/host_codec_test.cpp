// A codec that the host has registered, by what it can and can't do.
#include "support/offline_engine.h"
#include "zirk_codec.h"

#include <gtest/gtest.h>

namespace
{
// Endless samples 0, 1, 2, ... of any file. It finds its places by the time alone, as some formats have them.
struct Clockwork
{
    static inline int rate = 0;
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
    static ZIRK_RESULT read(ZIRK_CODEC_STATE *codec, void *buffer, unsigned count, unsigned *done)
    {
        for (*done = 0; *done < count; ++*done)
            static_cast<int16_t *>(buffer)[*done] = int16_t(of(codec).position++);
        return ZIRK_OK;
    }
    static ZIRK_RESULT seek(ZIRK_CODEC_STATE *codec, int, unsigned position, ZIRK_TIMEUNIT unit)
    {
        EXPECT_EQ(unit, ZIRK_TIMEUNIT_MS);
        of(codec).position = unsigned(uint64_t(position) * unsigned(rate) / 1000);
        return ZIRK_OK;
    }
};
} // namespace

TEST(HostCodec, ThatSeeksInMsGetsToTheExactSample)
{
    OfflineEngine engine;
    ZIRK_CODEC_DESCRIPTION codec = {};
    codec.apiversion = ZIRK_CODEC_PLUGIN_VERSION;
    codec.name = "Clockwork";
    codec.timeunits = ZIRK_TIMEUNIT_MS;
    codec.open = Clockwork::open;
    codec.close = Clockwork::close;
    codec.read = Clockwork::read;
    codec.setposition = Clockwork::seek;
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
            int16_t next[3] = {};
            EXPECT_EQ(sound->seekData(position), ZIRK_OK);
            EXPECT_EQ(sound->readData(next, sizeof(next), nullptr), ZIRK_OK);
            ASSERT_EQ(next[0], int(position)) << rate;
            ASSERT_EQ(next[2], int(position) + 2) << rate;
        }
        EXPECT_EQ(sound->release(), ZIRK_OK);
    }
}
