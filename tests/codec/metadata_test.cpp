// Tests the list of tags that a host reads, and the codec that finds ID3 tags at the start and at the end of a file.
#include "codec/codec_tag.h"
#include "codec/codec_test_support.h"
#include "support/log_capture.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>

// Returns "NAME=value", with a * if the host has not read the tag since its last change.
static std::string asText(const ZIRK_TAG &tag)
{
    return tag.name + std::string("=") + static_cast<const char *>(tag.data) + (tag.updated ? "*" : "");
}

static std::string allAsText(Metadata &tags)
{
    std::string text;
    ZIRK_TAG tag;
    for (int i = 0; tags.getTag(nullptr, i, &tag) == ZIRK_OK; ++i)
        text += asText(tag) + " ";
    return text;
}

// Adds a tag. If `isUnique` is true, the new tag replaces the old tag of the same name and type.
static void add(Metadata &tags, const char *name, const char *value, bool isUnique = false,
                ZIRK_TAGTYPE type = ZIRK_TAGTYPE_ICY)
{
    ASSERT_EQ(tags.addTag(type, name, value, uint32_t(strlen(value)), ZIRK_TAGDATATYPE_STRING, isUnique), ZIRK_OK);
}

TEST(Metadata, ReportsWhichTagsHaveChanged)
{
    Metadata tags;
    add(tags, "TITLE", "one", true);
    add(tags, "ARTIST", "a");
    add(tags, "ARTIST", "b");
    EXPECT_EQ(allAsText(tags), "TITLE=one* ARTIST=a* ARTIST=b* ");
    ZIRK_TAG tag;
    EXPECT_EQ(tags.getTag(nullptr, -1, &tag), ZIRK_ERR_TAG_MISSING);
    add(tags, "TITLE", "two", true);
    add(tags, "TITLE", "other type", true, ZIRK_TAGTYPE_ID3V2);
    int count = 0, updatedCount = 0;
    tags.getNumTags(&count, &updatedCount);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(updatedCount, 2);
    EXPECT_EQ(tags.getTag("ARTIST", 1, &tag), ZIRK_OK);
    EXPECT_EQ(asText(tag), "ARTIST=b");
    EXPECT_EQ(tags.getTag("ARTIST", 2, &tag), ZIRK_ERR_TAG_MISSING);
    EXPECT_EQ(tags.getTag(nullptr, -1, &tag), ZIRK_OK);
    EXPECT_EQ(asText(tag), "TITLE=two*");

    // When a stream reports new tags, a unique tag replaces the tag of the same name, even if their types differ.
    Metadata newTags;
    add(newTags, "TITLE", "three", true, ZIRK_TAGTYPE_ICECAST);
    add(newTags, "ARTIST", "c");
    tags.add(newTags);
    EXPECT_EQ(allAsText(tags), "TITLE=three* ARTIST=a ARTIST=b TITLE=other type* ARTIST=c* ");
    EXPECT_EQ(allAsText(newTags), "");
}

// Compares Metadata with a plain vector of tags, which the test searches from its start. Tags are added one by one or
// as a list.
TEST(Metadata, FindsTheSameTagsAsALinearSearch)
{
    struct PlainTag
    {
        std::string name, value;
        bool isUpdated;
    };
    std::vector<PlainTag> expected;
    Metadata tags;
    std::mt19937 random(1);
    const char *const names[] = {"TITLE", "title", "costarring", "liquid"}; // the last two have the same hash
    for (int step = 0; step < 3000; ++step)
    {
        const char *const name = names[random() % 4];
        if (step % 10 == 0)
        {
            const std::string value = std::to_string(step);
            Metadata newTags;
            add(step % 20 ? tags : newTags, name, value.c_str());
            EXPECT_EQ(tags.add(newTags), ZIRK_OK);
            expected.push_back({name, value, true});
        }
        const char *const wantedName = random() % 4 ? name : nullptr;
        // With an index below 0, getTag returns the first updated tag.
        const int index = int(random() % 60) - 20;
        int matchesToSkip = index;
        const auto isMatch = [&](const PlainTag &candidate)
        {
            if (wantedName && wantedName != candidate.name)
                return false;
            return index < 0 ? candidate.isUpdated : matchesToSkip-- == 0;
        };
        const auto found = std::find_if(expected.begin(), expected.end(), isMatch);
        ZIRK_TAG tag;
        ASSERT_EQ(tags.getTag(wantedName, index, &tag), found == expected.end() ? ZIRK_ERR_TAG_MISSING : ZIRK_OK)
            << step;
        if (found == expected.end())
            continue;
        EXPECT_EQ(asText(tag), found->name + "=" + found->value + (found->isUpdated ? "*" : "")) << step;
        found->isUpdated = false;
    }
}

// A radio station can report a new title at any time, even while the host copies the old one.
TEST(Metadata, TheDataOfATagStayValidUntilTheTagIsReadAgain)
{
    Metadata tags;
    add(tags, "TITLE", "first title", true);
    ZIRK_TAG tag;
    ASSERT_EQ(tags.getTag("TITLE", 0, &tag), ZIRK_OK);
    const uint32_t bytesBefore = MemPool::global().currentBytes();
    for (int i = 0; i < 20; ++i)
    {
        const std::string title = "other " + std::string(5, char('a' + i));
        Metadata newTags;
        add(i % 2 ? tags : newTags, "TITLE", title.c_str(), true);
        tags.add(newTags);
        ASSERT_STREQ(static_cast<char *>(tag.data), "first title") << i;
    }
    EXPECT_LT(MemPool::global().currentBytes(), bytesBefore + 200)
        << "only the old title that was read stays in memory";
    ASSERT_EQ(tags.getTag("TITLE", 0, &tag), ZIRK_OK);
    EXPECT_STREQ(static_cast<char *>(tag.data), "other ttttt");
}

TEST(Metadata, TheLengthOfTextIncludesItsTerminator)
{
    const std::pair<ZIRK_TAGDATATYPE, uint32_t> cases[] = {{ZIRK_TAGDATATYPE_BINARY, 5},
                                                           {ZIRK_TAGDATATYPE_STRING, 6},
                                                           {ZIRK_TAGDATATYPE_UTF8, 6},
                                                           {ZIRK_TAGDATATYPE_UTF16, 7},
                                                           {ZIRK_TAGDATATYPE_UTF16BE, 7}};
    for (const auto &[type, length] : cases)
    {
        Metadata tags;
        ZIRK_TAG tag;
        // The tag first gets binary data, which begin with the same bytes as the text. The terminator must replace the
        // bytes after the text.
        ASSERT_EQ(tags.addTag(ZIRK_TAGTYPE_ID3V2, "T", "1234567", length, ZIRK_TAGDATATYPE_BINARY, true), ZIRK_OK);
        ASSERT_EQ(tags.addTag(ZIRK_TAGTYPE_ID3V2, "T", "12345", 5, type, true), ZIRK_OK);
        ASSERT_EQ(tags.getTag("T", 0, &tag), ZIRK_OK);
        EXPECT_EQ(tag.datalen, length);
        for (uint32_t i = 5; i < length; ++i)
            EXPECT_EQ(static_cast<char *>(tag.data)[i], 0);
    }
}

TEST(Metadata, AcceptsTagsWithoutData)
{
    Metadata tags;
    ZIRK_TAG tag;
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(tags.addTag(ZIRK_TAGTYPE_ID3V2, "T", nullptr, 0, ZIRK_TAGDATATYPE_BINARY, true), ZIRK_OK);
    ASSERT_EQ(tags.getTag("T", 0, &tag), ZIRK_OK);
    EXPECT_EQ(tag.datalen, 0u);
    EXPECT_EQ(tags.getTag("T", 1, &tag), ZIRK_ERR_TAG_MISSING);
}

namespace
{
std::string padded(std::string text, size_t size)
{
    text.resize(size);
    return text;
}
// Returns a tag of ID3 version 1, which has 128 bytes.
std::string id3v1(const char *title, int track, int genre)
{
    return "TAG" + padded(title, 30) + padded("", 30) + padded("", 30) + "1999" + padded("note", 28) + '\0' +
           char(track) + char(genre);
}
// Returns a number as four bytes that use only `bits` bits each. ID3 tags use 7 or 8.
std::string numberBytes(uint32_t value, int bits)
{
    std::string bytes;
    for (int i = 3; i >= 0; --i)
        bytes += char(value >> (i * bits) & ((1u << bits) - 1));
    return bytes;
}
// Returns a frame of an ID3v2 tag: one value with its name. `version` is that of the tag, from 2 to 4.
std::string id3Frame(const char *name, const std::string &data, int version = 3)
{
    if (version == 2)
        return name + numberBytes(uint32_t(data.size()), 8).substr(1) + data;
    return name + numberBytes(uint32_t(data.size()), version == 4 ? 7 : 8) + std::string(2, '\0') + data;
}
// Inserts a 0 after each 0xFF, as some programs write ID3 tags ("unsynchronisation").
std::string unsynchronised(const std::string &bytes)
{
    std::string result;
    for (const char byte : bytes)
        result += byte == '\xFF' ? std::string("\xFF\0", 2) : std::string(1, byte);
    return result;
}
// Returns an ID3v2 tag. Flags: 0x80 for unsynchronised data, 0x40 for an extended header, 0x10 for a footer.
std::string id3v2(const std::string &frames, int version = 3, int flags = 0)
{
    const std::string header =
        std::string(1, char(version)) + '\0' + char(flags) + numberBytes(uint32_t(frames.size()), 7);
    return "ID3" + header + frames + (flags & 0x10 ? "3DI" + header : "");
}
} // namespace

TEST(CodecTag, FindsTagsAtBothEndsOfTheFile)
{
    const std::string sound = "RIFF and a few bytes more of sound, but no tag" + std::string(200, '.');
    struct Case
    {
        std::string file;
        const char *tags;
        bool beginsWithSound; // whether the file begins with the sound, once the tag codec has cut off the tags
    };
    // Values with bytes of 0xFF, which must be unsynchronised, and the tags that the host must get.
    const std::string title("\1\xFF\xFET\0", 5),
        binaryData = std::string(300, '\xFF') + std::string(300, '\0'),
        expectedWithFF = "TIT2=\xFF\xFET* PRIV=" + std::string(300, '\xFF') + "* TPE1=Artist* ";
    for (const Case &c : {
             Case{sound, "", true},
             Case{sound + id3v1("End", 7, 255), "TITLE=End* YEAR=1999* COMMENT=note* TRACK=7* GENRE=255* ", true},
             Case{sound + id3v1("First", 0, 1) + id3v1("Last", 0, 2),
                  "TITLE=Last* YEAR=1999* COMMENT=note* GENRE=2* TITLE=First* YEAR=1999* COMMENT=note* GENRE=1* ",
                  true},
             Case{id3v2(id3Frame("TIT2", std::string(1, '\0') + "Title") + id3Frame("PRIV", "raw") +
                        std::string(500, '\0')) +
                      sound,
                  "TIT2=Title* PRIV=raw* ", true},
             Case{id3v2(id3Frame("TT2", std::string(1, '\0') + "Old", 2), 2) + id3v1("Front", 0, 0) + sound,
                  "TT2=Old* TITLE=Front* YEAR=1999* COMMENT=note* GENRE=0* ", true},
             Case{sound + id3v2(id3Frame("TIT2", "\3" + std::string("Behind"), 4), 4, 0x10), "TIT2=Behind* ", true},
             // Tags with an extended header before the frames. In version 3 it contains flags and the size of the
             // padding, in version 4 only flags.
             Case{id3v2(numberBytes(6, 8) + std::string(2, '\0') + numberBytes(50, 8) + id3Frame("TIT2", "\3Title") +
                            std::string(50, '\0'),
                        3, 0x40) +
                      sound,
                  "TIT2=Title* ", true},
             Case{id3v2(numberBytes(6, 7) + std::string("\1\0", 2) + id3Frame("TIT2", "\3Title", 4), 4, 0x40) + sound,
                  "TIT2=Title* ", true},
             // This tag has the flag for an extended header, but no extended header.
             Case{id3v2(id3Frame("TIT2", "\3Title"), 3, 0x40) + sound, "TIT2=Title* ", true},
             // Up to version 3, all frames are unsynchronised as a whole. In version 4, only the content of each frame
             // is unsynchronised. The codec skips the frame with the invalid name.
             Case{id3v2(unsynchronised(id3Frame("TIT2", title) + id3Frame("A\1BC", binaryData) +
                                       id3Frame("PRIV", binaryData) + id3Frame("TPE1", "\3Artist")),
                        3, 0x80) +
                      sound,
                  expectedWithFF.c_str(), true},
             Case{id3v2(id3Frame("TIT2", unsynchronised(title), 4) + id3Frame("PRIV", unsynchronised(binaryData), 4) +
                            id3Frame("TPE1", "\3Artist", 4),
                        4, 0x80) +
                      sound,
                  expectedWithFF.c_str(), true},
             // In this tag of version 3, the size of the last frame wrongly includes the inserted zeros.
             Case{id3v2(id3Frame("TIT2", "\3Title") + id3Frame("PRIV", unsynchronised(std::string(9, '\xFF'))), 3,
                        0x80) +
                      sound,
                  "TIT2=Title* PRIV=\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF* ", true},
             // The sizes of these tags are wrong. The codec must not cut anything off.
             Case{"ID3\3" + std::string(2, '\0') + "\x7f\x7f\x7f\x7f" + sound, "", false},
             Case{sound + "3DI\4" + std::string(2, '\0') + "\x7f\x7f\x7f\x7f", "", true},
         })
    {
        OpenCodec codec(c.file, CodecTag::getDescription());
        EXPECT_EQ(codec->mTags ? allAsText(*codec->mTags) : "", c.tags);
        std::string start(sound.size(), '\0');
        codec->mFile->read(start.data(), 1, uint32_t(start.size()), nullptr);
        EXPECT_EQ(start == sound, c.beginsWithSound) << c.tags;
    }
}

// The header of the first tag states a larger size than its footer. If the codec believed the header, it would read the
// frames of the next tag twice.
TEST(CodecTag, EndsATagWhereItsFooterIs)
{
    const auto makeTag = [](const std::string &frames, size_t statedSize)
    {
        const std::string version("\4\0\0", 3);
        return "ID3" + version + numberBytes(uint32_t(statedSize), 7) + frames + "3DI" + version +
               numberBytes(uint32_t(frames.size()), 7);
    };
    const std::string title = id3Frame("TIT2", "\3Title", 4), artist = id3Frame("TPE1", "\3Artist", 4);
    const std::string secondTag = makeTag(artist, artist.size());
    OpenCodec codec(std::string(200, '.') + makeTag(title, title.size() + 10 + secondTag.size()) + secondTag,
                    CodecTag::getDescription());
    EXPECT_EQ(allAsText(*codec->mTags), "TPE1=Artist* TIT2=Title* ");
}

// File positions have 32 bits. The sizes of these tags add up to 2^32, so the position wraps around to the first tag.
TEST(CodecTag, DoesNotLoopForeverInAFileFullOfTags)
{
    constexpr uint64_t kLargest = (1 << 28) - 1;
    const std::string path = testing::TempDir() + "full_of_tags.mp3";
    std::ofstream file(path, std::ios::binary);
    for (uint64_t offset = 0, size; offset < uint64_t(1) << 32; offset += 10 + size)
    {
        size = std::min(kLargest, (uint64_t(1) << 32) - offset - 10);
        file.seekp(std::streamoff(offset));
        file << "ID3\3" + std::string(2, '\0') + numberBytes(uint32_t(size), 7);
    }
    file.close();
    std::filesystem::resize_file(path, uint64_t(1) << 32);
    const LogCapture quiet;
    OpenCodec codec(path.c_str(), CodecTag::getDescription());
    char start[3];
    EXPECT_EQ(codec->mFile->read(start, 1, 3, nullptr), ZIRK_OK);
    EXPECT_EQ(std::string(start, 3), "ID3") << "nothing is cut off";
    std::filesystem::remove(path);
}

// A file or a stream can only add a limited number and size of tags. But a playlist keeps all of its entries.
TEST(Metadata, LimitsTheNumberAndSizeOfTags)
{
    const struct
    {
        ZIRK_TAGTYPE type;
        int count;              // tags that are added
        size_t bytes;           // size of each tag
        int minCount, maxCount; // how many of these tags the list must keep
    } cases[] = {{ZIRK_TAGTYPE_VORBISCOMMENT, 5000, 1, 1000, 1000},
                 {ZIRK_TAGTYPE_PLAYLIST, 5000, 500, 5000, 5000},
                 {ZIRK_TAGTYPE_ID3V2, 100, 1 << 20, 8, 16}};
    for (const auto &c : cases)
        for (const bool isUnique : {false, true})
        {
            LogCapture quiet;
            Metadata tags;
            for (int i = 0; i < c.count; ++i)
                add(tags, std::to_string(i).c_str(), std::string(c.bytes, 'x').c_str(), isUnique, c.type);
            int count = 0;
            tags.getNumTags(&count, nullptr);
            EXPECT_GE(count, c.minCount) << c.type;
            EXPECT_LE(count, c.maxCount) << c.type;
            // When the list is full, existing tags can still change.
            add(tags, "0", "new", true, c.type);
            ZIRK_TAG tag;
            ASSERT_EQ(tags.getTag("0", 0, &tag), ZIRK_OK);
            EXPECT_STREQ(static_cast<char *>(tag.data), "new");
        }
}
