// Plays a typical radio station: an endless MPEG stream that also contains the titles of the songs.
#include "codec/mpeg_files.h"
#include "support/http_server.h"
#include "support/offline_engine.h"

TEST(MPEGStation, PlaysTheStationAndReportsItsTitles)
{
    const std::string mpeg = lame("-b 128", 2, 200'000);
    const std::vector<float> expected = decodeIndependently(mpeg);
    std::vector<std::string> titles(3); // the first two are empty: no new title
    titles.back() = "StreamTitle='Somebody - Something';StreamUrl='';";
    HttpServer server(respond("ICY 200 OK", "icy-name:Radio Loopback\r\nicy-metaint:16000\r\n",
                              insertStationTitles(mpeg, 16'000, titles)));

    OfflineEngine engine({.rate = 44100});
    ZIRK::Sound *station = nullptr;
    ASSERT_EQ(engine->createStream(server.url("/").c_str(), ZIRK_DEFAULT, nullptr, &station), ZIRK_OK);
    ZIRK_SOUND_TYPE type;
    EXPECT_EQ(station->getFormat(&type, nullptr, nullptr, nullptr), ZIRK_OK);
    EXPECT_EQ(type, ZIRK_SOUND_TYPE_MPEG);
    ZIRK_TAG tag;
    EXPECT_EQ(station->getTag("icy-name", 0, &tag), ZIRK_OK);
    EXPECT_STREQ(static_cast<char *>(tag.data), "Radio Loopback");

    engine.play(station);
    // The engine's decoder may differ from libmpg123 by one step of a 16-bit sample. The ring buffer of the stream may
    // add one more step.
    const Signal out = engine.renderBlocks(380); // the station sends 390 blocks
    EXPECT_LT(difference(out.samples, Samples(expected.begin(), expected.begin() + 380 * 1024)), 2.0f / 32768);
    ASSERT_EQ(station->getTag("TITLE", 0, &tag), ZIRK_OK);
    EXPECT_STREQ(static_cast<char *>(tag.data), "Something");
    EXPECT_EQ(station->release(), ZIRK_OK);
}
