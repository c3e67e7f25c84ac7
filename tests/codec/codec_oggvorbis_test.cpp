// Compares the codec for Ogg Vorbis with libvorbisfile, which decodes a whole file at once, as floats.
#include "codec/codec_oggvorbis.h"
#include "codec/codec_test_support.h"
#include "support/log_capture.h"
#include "support/ogg_file.h"

#include <cstring>
#include <fstream>
#include <gtest/gtest.h>

namespace
{
// Rounding to 16 bits changes a sample by up to half a step. The rest is the difference between the two decoders.
constexpr float kTolerance = 0.5f / 32768 + 1e-5f;

// Returns a tone of a different frequency for each channel. All tones are loud and quiet in turn.
Signal tones(int channels, int frames)
{
    Signal signal{{}, channels};
    for (int i = 0; i < frames; ++i)
        for (int channel = 0; channel < channels; ++channel)
            signal.samples.push_back(0.7f * std::sin(float(i) * 0.02f * float(channel + 1)) *
                                     (i % 7000 < 3000 ? 1 : .1f));
    return signal;
}
Signal read(OpenCodec &codec, uint32_t framesPerRead, uint32_t frameCount = UINT32_MAX)
{
    const std::string bytes = codec.read(framesPerRead, frameCount);
    Signal signal{{}, codec.format.channels};
    for (size_t i = 0; i < bytes.size(); i += sizeof(int16_t))
    {
        int16_t value;
        std::memcpy(&value, &bytes[i], sizeof(value));
        signal.samples.push_back(float(value) / 32768);
    }
    return signal;
}
std::string tagsOf(OpenCodec &codec)
{
    std::string text;
    ZIRK_TAG tag = {};
    for (int i = 0; codec->mTags && codec->mTags->getTag(nullptr, i, &tag) == ZIRK_OK; ++i)
        text += std::string(tag.name) + "=" + static_cast<const char *>(tag.data) + " ";
    return text;
}
// A file that the host reads. During the read with the number `readsUntilAbort`, the host aborts all reads; 0: never.
class HostFile final : public File
{
public:
    HostFile(const std::string &bytes, int readsUntilAbort, uint32_t statedSize)
        : File(FILE_KIND_USER), mBytes(bytes), mReadsUntilAbort(readsUntilAbort), mStatedSize(statedSize)
    {
        init(nullptr, 0, 2048);
        open("host", 0, 0, nullptr);
    }
    ~HostFile() override { close(); }
    bool wasAborted() const { return mReadsUntilAbort <= 0; }

private:
    ZIRK_RESULT reallyOpen(const char *, uint32_t *size) override
    {
        *size = mStatedSize;
        return ZIRK_OK;
    }
    ZIRK_RESULT reallyClose() override { return ZIRK_OK; }
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override
    {
        if (--mReadsUntilAbort == 0)
            abortReads();
        *read = uint32_t(mBytes.copy(static_cast<char *>(buffer), size, mPosition));
        mPosition += *read;
        return *read < size ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
    }
    ZIRK_RESULT reallySeek(uint32_t position) override
    {
        mPosition = position;
        return ZIRK_OK;
    }

    const std::string mBytes;
    size_t mPosition = 0;
    int mReadsUntilAbort;
    const uint32_t mStatedSize; // in bytes; kUnknownLength if the host does not know the size
};
ZIRK_RESULT open(const std::string &file)
{
    LogCapture quiet;
    return OpenCodec(file, CodecOggVorbis::getDescription()).result;
}
} // namespace

TEST(CodecOggVorbis, AgreesWithLibvorbisfileAndSeeksToTheExactSample)
{
    // For each channel of the sound: its index in the file's channel order.
    const std::vector<int> orders[] = {
        {0}, {0, 1}, {0, 2, 1}, {0, 1, 2, 3}, {0, 2, 1, 3, 4}, {0, 2, 1, 5, 3, 4}, {0, 2, 1, 7, 5, 6, 3, 4}};
    for (const std::vector<int> &order : orders)
    {
        const int channels = int(order.size()), frames = 60000;
        const std::string file = makeOgg(tones(channels, frames), 44100);
        const Signal expected = decodeOgg(file);
        ASSERT_EQ(expected.frames(), frames);
        for (const bool isInWav : {false, true})
        {
            SCOPED_TRACE(testing::Message() << channels << " channels" << (isInWav ? " in a WAV file" : ""));
            // The WAV format tag of Ogg Vorbis is 0x6750.
            OpenCodec codec(isInWav ? wrapInWav(0x6750, file, 'O') : file, CodecOggVorbis::getDescription());
            ASSERT_EQ(codec.result, ZIRK_OK);
            EXPECT_EQ(codec.format.lengthpcm, uint32_t(frames));
            EXPECT_EQ(codec.format.frequency, 44100);
            EXPECT_EQ(codec.format.lengthbytes, file.size());
            const Signal wholeSound = read(codec, 777);
            for (int channel = 0; channel < channels; ++channel)
                EXPECT_LE(difference(wholeSound.channel(channel), expected.channel(order[size_t(channel)])),
                          kTolerance);
            EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
            for (const int position : {30000, 0, 1, 59000, 7777})
            {
                ASSERT_EQ(codec->setPosition(0, uint32_t(position), ZIRK_TIMEUNIT_PCM), ZIRK_OK);
                const Signal part = read(codec, 100, 900);
                EXPECT_LE(difference(part.left(), wholeSound.left(position, position + 900)), 1.01f / 32768)
                    << position;
            }
        }
    }
}

// When a part is cut out of a longer file, the positions in its pages still count from the start of the longer file.
TEST(CodecOggVorbis, SeeksExactlyInAPartOfALongerFile)
{
    std::string file = makeOgg(tones(2, 200000), 44100);
    size_t pageOffset = 0;
    // Skips the pages with the headers, whose position is 0.
    while (file.compare(pageOffset + 6, 8, std::string(8, '\0')) == 0)
        pageOffset = file.find("OggS", pageOffset + 1);
    // Removes the first page with sound, as if the file were cut there.
    file.erase(pageOffset, file.find("OggS", pageOffset + 1) - pageOffset);
    OpenCodec codec(file, CodecOggVorbis::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    const Signal wholeSound = read(codec, 1000);
    ASSERT_GT(wholeSound.frames(), 100000);
    ASSERT_LT(wholeSound.frames(), 200000);
    for (int position = 0; position + 100 < wholeSound.frames(); position += 997)
    {
        ASSERT_EQ(codec->setPosition(0, uint32_t(position), ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_LE(difference(read(codec, 100, 100).left(), wholeSound.left(position, position + 100)), 1.01f / 32768)
            << position;
    }
}

// An Ogg file can consist of several streams, one after the other. Each of them is called a link.
TEST(CodecOggVorbis, ReportsTheCommentsOfEachLinkOnce)
{
    const std::string firstLink = makeOgg(tones(2, 5000), 44100, {"ARTIST=One", "ARTIST=Two", "plain", "TITLE=a"}, 1);
    const std::string secondLink = makeOgg(tones(1, 5000), 44100, {"TITLE=b"}, 2);
    const std::string path = testing::TempDir() + "chain.ogg";
    std::ofstream(path, std::ios::binary) << firstLink + secondLink;
    for (const bool canSeek : {true, false})
    {
        OpenCodec codec(path.c_str(), CodecOggVorbis::getDescription(), ZIRK_CREATESTREAM, canSeek);
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(codec.format.lengthpcm, canSeek ? 10000 : kUnknownLength);
        EXPECT_EQ(tagsOf(codec), "ARTIST=One ARTIST=Two TITLE=a ");
        EXPECT_EQ(codec->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        EXPECT_EQ(codec->setPosition(0, 100, ZIRK_TIMEUNIT_PCM), canSeek ? ZIRK_OK : ZIRK_ERR_SEEK_FAILED);
        EXPECT_EQ(codec->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        Signal wholeSound = read(codec, 100, 100);
        EXPECT_EQ(tagsOf(codec), "ARTIST=One ARTIST=Two TITLE=a NONAME=plain ");
        const Signal rest = read(codec, 500);
        wholeSound.samples.insert(wholeSound.samples.end(), rest.samples.begin(), rest.samples.end());
        EXPECT_EQ(tagsOf(codec), "ARTIST=One ARTIST=Two TITLE=b NONAME=plain ");
        // The second link is mono, so the left and the right channel both play it.
        ASSERT_EQ(wholeSound.frames(), 10000);
        EXPECT_LE(difference(wholeSound.right(0, 5000), decodeOgg(firstLink).right()), kTolerance);
        EXPECT_LE(difference(wholeSound.left(5000), decodeOgg(secondLink).left()), kTolerance);
        EXPECT_LE(difference(wholeSound.right(5000), decodeOgg(secondLink).left()), kTolerance);
    }
}

TEST(CodecOggVorbis, ContinuesAfterADamagedPage)
{
    const std::string file = makeOgg(tones(2, 200000), 44100);
    const Signal expected = decodeOgg(file);
    std::string damaged = file;
    damaged[file.size() / 3] = char(~damaged[file.size() / 3]); // the page with this byte is lost
    OpenCodec codec(damaged, CodecOggVorbis::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    const Signal decoded = read(codec, 1000);
    EXPECT_GT(decoded.frames(), 150000);
    EXPECT_LE(difference(decoded.left(decoded.frames() - 50000), expected.left(150000)), kTolerance);
}

TEST(CodecOggVorbis, OpeningReturnsWhicheverReadTheHostAborts)
{
    const LogCapture quiet;
    const std::string bytes = makeOgg(tones(2, 200000), 44100);
    bool wasAborted = true;
    int reads = 0;
    while (wasAborted)
    {
        HostFile *file = make<HostFile>(bytes, ++reads, uint32_t(bytes.size())).release();
        const OpenCodec codec(file, CodecOggVorbis::getDescription()); // opening must return, not hang
        wasAborted = file->wasAborted();
    }
    EXPECT_GT(reads, 5);
}

// A program that writes a WAV file into a stream doesn't know the length of the sound in advance. So it writes the
// largest number as the size of the file and of the data.
TEST(CodecOggVorbis, PlaysAWaveStreamOfUnknownLength)
{
    const std::string pages = makeOgg(tones(2, 20000), 44100);
    std::string bytes = wrapInWav(0x6750, pages, 'O');
    const size_t dataOffset = bytes.find("data") + 8;
    bytes.resize(dataOffset + pages.size());
    for (const size_t sizeOffset : {size_t(4), dataOffset - 4})
        bytes.replace(sizeOffset, 4, 4, '\xff');
    File *file = make<HostFile>(bytes, 0, kUnknownLength).release();
    file->unset(File::SEEKABLE);
    OpenCodec codec(file, CodecOggVorbis::getDescription());
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(codec.format.lengthbytes, kUnknownLength);
    EXPECT_LE(difference(read(codec, 1000).left(), decodeOgg(pages).left()), kTolerance);
}

TEST(CodecOggVorbis, RefusesFilesThatCannotBePlayed)
{
    const std::string file = makeOgg(tones(2, 5000), 44100);
    std::string otherCodec = file;
    otherCodec[29] = 'X'; // inside "vorbis" in the first packet
    const std::pair<const char *, std::string> cases[] = {
        {"another WAV format tag", wrapInWav(0x6751, file, 'O')},
        {"a WAV file without Ogg pages", wrapInWav(0x6750, "not an Ogg page", 'O')},
        {"only the first four bytes", "OggS"},
        {"another codec", otherCodec},
        {"only the first 3000 bytes", file.substr(0, 3000)},
        {"plain text", "Once upon a time"},
    };
    for (const auto &[name, bytes] : cases)
        EXPECT_EQ(open(bytes), ZIRK_ERR_FORMAT) << name;
    EXPECT_EQ(open("Ogg"), ZIRK_ERR_FILE_EOF);
}

namespace
{
// Returns the smallest possible file. Its codebook has two codewords: the first one has 1 + `extraBits` bits, the other
// one 1 bit.
std::string makeSmallestOgg(int floorType, uint32_t extraBits)
{
    struct Packet
    {
        ~Packet() { oggpack_writeclear(&buffer); }
        // Appends numbers to the packet. Each field consists of a value and its number of bits.
        void put(std::initializer_list<std::pair<uint32_t, int>> fields)
        {
            for (const auto &[value, bits] : fields)
                oggpack_write(&buffer, value, bits);
        }
        void begin(char type)
        {
            oggpack_writeinit(&buffer);
            for (const char c : type + std::string("vorbis"))
                put({{uint8_t(c), 8}});
        }
        oggpack_buffer buffer;
    } packets[4];
    // The identification header: 1 channel at 44100 Hz.
    packets[0].begin(1);
    packets[0].put({{0, 32}, {1, 8}, {44100, 32}, {0, 32}, {0, 32}, {0, 32}, {8, 4}, {11, 4}, {1, 1}});
    // The comment header, without comments.
    packets[1].begin(3);
    packets[1].put({{0, 32}, {0, 32}, {1, 1}});
    // The setup header.
    packets[2].begin(5);
    packets[2].put({{0, 8}, {0x564342, 24}, {1, 16}, {2, 24}, {0, 1}, {0, 1}, {extraBits, 5}, {0, 5}}); // a codebook
    packets[2].put({{1, 4}, {0, 32}, {0, 32}, {3, 4}, {0, 1}, {1, 4}, {2, 4}});                         // its values
    packets[2].put({{0, 6}, {0, 16}, {0, 6}, {uint32_t(floorType), 16}});                               // floor
    if (floorType == 0)
        packets[2].put({{1, 8}, {44100, 16}, {64, 16}, {6, 6}, {40, 8}, {0, 4}, {0, 8}});
    else
        packets[2].put({{0, 5}, {0, 2}, {7, 4}});
    packets[2].put({{0, 6}, {0, 16}, {0, 24}, {64, 24}, {31, 24}, {0, 6}, {0, 8}, {0, 3}, {0, 1}}); // residue
    packets[2].put({{0, 6}, {0, 16}, {0, 1}, {0, 1}, {0, 2}, {0, 8}, {0, 8}, {0, 8}});              // mapping
    packets[2].put({{0, 6}, {0, 1}, {0, 16}, {0, 16}, {0, 8}, {1, 1}});                             // mode
    // A block of silence.
    oggpack_writeinit(&packets[3].buffer);
    packets[3].put({{0, 8}});

    vorbis_info info;
    vorbis_comment comments;
    vorbis_info_init(&info);
    vorbis_comment_init(&comments);
    OggPages pages(1);
    for (int i = 0; i < 6; ++i) // the last packet, which contains the sound, is added three times
    {
        Packet &source = packets[std::min(i, 3)];
        ogg_packet packet = {oggpack_get_buffer(&source.buffer),
                             oggpack_bytes(&source.buffer),
                             i == 0,
                             i == 5,
                             i < 3 ? 0 : (i - 3) * 128,
                             i};
        pages.add(packet);
        if (i == 2 || i == 5)
            pages.flush();
        EXPECT_TRUE(i >= 3 || vorbis_synthesis_headerin(&info, &comments, &packet) == 0)
            << "libvorbis accepts the header";
    }
    vorbis_comment_clear(&comments);
    vorbis_info_clear(&info);
    return pages.bytes;
}
} // namespace

TEST(CodecOggVorbis, RefusesTheObsoleteFloorType0AndLogsWhy)
{
    LogCapture log;
    EXPECT_EQ(OpenCodec(makeSmallestOgg(1, 0), CodecOggVorbis::getDescription()).result, ZIRK_OK);
    EXPECT_EQ(OpenCodec(makeSmallestOgg(0, 0), CodecOggVorbis::getDescription()).result, ZIRK_ERR_FORMAT);
    EXPECT_TRUE(log.contains("failed to open as ogg, format error.\n"));
    EXPECT_TRUE(log.contains("OLD FLOOR0 TYPE OGG FILE.  Please re-encode sound with a newer encoder.\n"));
}

// The codebook of this file has no codeword for some bit patterns. libvorbis opens such a file, and crashes when it
// decodes the file for the second time.
TEST(CodecOggVorbis, RefusesIncompleteCodebooks)
{
    EXPECT_EQ(open(makeSmallestOgg(1, 2)), ZIRK_ERR_FORMAT);
    // When such a stream is the second link of a file that cannot seek, the sound ends after the first link.
    const std::string path = testing::TempDir() + "holes.ogg";
    std::ofstream(path, std::ios::binary) << makeOgg(tones(2, 5000), 44100, {}, 2) << makeSmallestOgg(1, 2);
    OpenCodec codec(path.c_str(), CodecOggVorbis::getDescription(), ZIRK_CREATESTREAM, false);
    ASSERT_EQ(codec.result, ZIRK_OK);
    EXPECT_EQ(read(codec, 1000).frames(), 5000);
    EXPECT_EQ(read(codec, 1000).frames(), 0);
    EXPECT_EQ(codec.readResult, ZIRK_ERR_FILE_EOF);
}

// Radio stations send songs as links of one stream. The sound has the sample rate of the first link, and the codec
// resamples the other links to that rate. The links may also have different Vorbis block lengths.
TEST(CodecOggVorbis, ResamplesEachLinkToTheRateOfTheFirstLink)
{
    const auto makeLink = [](int rate, int serial)
    { return makeOgg(mono(sine(600, float(rate), rate, 0.5f)), rate, {}, serial); };
    for (const auto &[rate, otherRate] : {std::pair{44100, 48000}, {44100, 22050}, {22050, 44100}})
    {
        SCOPED_TRACE(std::to_string(rate) + " " + std::to_string(otherRate));
        OpenCodec codec(makeLink(rate, 1) + makeLink(otherRate, 2) + makeLink(rate, 3),
                        CodecOggVorbis::getDescription());
        ASSERT_EQ(codec.result, ZIRK_OK);
        EXPECT_EQ(codec.format.lengthpcm, 3u * unsigned(rate));
        ASSERT_EQ(codec->setPosition(0, 0, ZIRK_TIMEUNIT_PCM), ZIRK_OK);
        const Samples wholeSound = read(codec, 777).left();
        EXPECT_NEAR(double(wholeSound.size()), 3 * rate, 5);
        const Samples tone = sine(600, float(rate), 3 * rate, 0.5f); // a whole number of periods per link
        const auto cutOut = [](const Samples &samples, int start, int count)
        { return Samples(&samples[size_t(start)], &samples[size_t(start) + size_t(count)]); };
        EXPECT_LT(difference(cutOut(wholeSound, rate + 5000, rate / 2), cutOut(tone, rate + 5000, rate / 2)), 0.03f);
        for (int start = rate + 1000; start < 2 * rate - 1000; start += 611)
        {
            ASSERT_EQ(codec->setPosition(0, unsigned(start), ZIRK_TIMEUNIT_PCM), ZIRK_OK);
            // After a seek, the resampler starts from silence, and up to one frame away from the exact position. So the
            // first two frames are not compared.
            const Samples heard = read(codec, 500, 300).left();
            ASSERT_LT(difference(cutOut(heard, 2, 298), cutOut(tone, start + 2, 298)), 0.09f) << start;
        }
    }
}
