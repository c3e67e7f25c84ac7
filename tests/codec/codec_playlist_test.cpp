// Tests the codec for playlists. This codec doesn't decode sound: it returns the entries of a playlist as tags.
#include "codec/codec_playlist.h"
#include "codec/codec_test_support.h"

#include <gtest/gtest.h>

#include <cstdio>

// Flattens the tags into one "name=value" line each, in the order of their index, so a single
// string comparison checks names, values and order together. A null list gives an empty string.
static std::string tagsAsText(Metadata *tags)
{
    std::string text;
    ZIRK_TAG tag;
    // A null name asks for tags by index alone. The first index without a tag makes getTag fail,
    // which ends the loop.
    for (int i = 0; tags && tags->getTag(nullptr, i, &tag) == ZIRK_OK; ++i)
    {
        EXPECT_EQ(tag.type, ZIRK_TAGTYPE_PLAYLIST);
        const bool isNumber = tag.datatype == ZIRK_TAGDATATYPE_INT;
        text += std::string(tag.name) + "=";
        // The data pointer has no type, so the cast must follow the datatype. The text doesn't
        // show which one it was: the number 12 and the string "12" both give "LENGTH=12".
        text += isNumber ? std::to_string(*static_cast<int *>(tag.data)) : static_cast<const char *>(tag.data);
        text += "\n";
    }
    return text;
}

TEST(CodecPlaylist, ListsTheEntriesOfEveryPlaylistFormat)
{
    // Longer than the 511 characters that the expected title and file name keep, so both must be
    // cut.
    const std::string longName(600, 'n');
    // Some input must leave no tag: in the second case "not described.mp3" has no #EXTINF line
    // before it, and in the ASX case one ref has no href. Entities are decoded just once, so
    // "&amp;lt;" becomes "&lt;", and the unknown "&x" stays as it is.
    const struct
    {
        std::string file, tags;
    } cases[] = {
        {"#EXTM3U\r\n#EXTINF:123,A song, live\r\nfolder/a song.mp3\r\n",
         "LENGTH=123\nTITLE=A song, live\nFILE=folder/a song.mp3\n"},
        {"\n#extm3u\n#EXTINF:-1,\nhttp://127.0.0.1/\nnot described.mp3\n# a remark: yes\n#EXTINF:7, "
         "B\n#EXTGRP:x\n\nb.ogg",
         "LENGTH=-1\nTITLE=No title\nFILE=http://127.0.0.1/\nLENGTH=7\nTITLE=B\nFILE=b.ogg\n"},
        {"\xEF\xBB\xBF#EXTM3U\n#EXTINF:5,A\na.mp3", "LENGTH=5\nTITLE=A\nFILE=a.mp3\n"},
        {"\xEF\xBB\xBF[playlist]\nFile1=a.mp3\n", "FILE=a.mp3\n"},
        {"#EXTM3U\r#EXTINF:1," + longName + "\r" + longName,
         "LENGTH=1\nTITLE=" + longName.substr(0, 511) + "\nFILE=" + longName.substr(0, 511) + "\n"},
        {"[playlist]\nNumberOfEntries=2\nFile1=http://127.0.0.1/"
         "?a=b\nTitle1=\nLength1=-1\nFile2=b.mp3\nTitle2=File3\nVersion=2\n",
         "FILE=http://127.0.0.1/?a=b\nTITLE=\nLENGTH=-1\nFILE=b.mp3\nTITLE=File3\n"},
        {"<ASX version=\"3.0\">\n<title>All</title>\n<Entry>\n <ref href=\"a.wma\" />\n "
         "<Author>Some&amp;body</Author>\n"
         " <duration value=\"1:20\"/><moreinfo href=\"m\"/><logo href=\"l\"/><banner href=\"b\"/><ref "
         "/>\n</Entry></ASX>",
         "TITLE=All\nENTRY=\nFILE=a.wma\nAUTHOR=Some&body\nDURATION=1:20\nMOREINFO=m\nLOGO=l\nBANNER=b\n"},
        {"<?wpl version=\"1.0\"?><smil><head><title>No entry</title></head><body><seq><media src=\"a.wma\"/>"
         "<media src=\"b &amp; &quot;c&apos;&quot;&amp;lt;&x.wma\" cid=\"{1}\"></media></seq></body></smil>",
         "FILE=a.wma\nFILE=b & \"c'\"&lt;&x.wma\n"},
        {"<?xml version=\"1.0\"?><list><entry playstring=\"FILE:a.mp3\"><name>First</name><length>12</length></entry>"
         "<entry playstring=\"b.mp3\"/></list>",
         "FILE=a.mp3\nNAME=First\nLENGTH=12\nFILE=b.mp3\n"},
    };
    for (const auto &c : cases)
    {
        OpenCodec codec(c.file, CodecPlaylist::getDescription());
        EXPECT_EQ(codec.result, ZIRK_OK) << c.file;
        EXPECT_EQ(tagsAsText(codec->mTags.get()), c.tags);
    }
    // These bytes come from memory without a file name, so the plain list at the end is refused,
    // although the next test accepts such content from a file named .m3u.
    for (const std::string notPlaylist :
         {"", " ", "RIFF", "<html><a href=\"x\">", "<?xml version=\"1.0\"?><list></list>",
          "<?wpl version=\"1.0\"?><smil>", "a.mp3\nb.mp3\n"})
        EXPECT_EQ(OpenCodec(notPlaylist, CodecPlaylist::getDescription()).result, ZIRK_ERR_FORMAT) << notPlaylist;
}

// A plain list of file names has no signature. The codec can recognise such a file only by its extension.
TEST(CodecPlaylist, RecognisesAPlainListByItsFileExtension)
{
    // The byte order mark is a literal of its own because the "a" of "a.mp3" is a hex digit and
    // would otherwise join the last escape.
    const struct
    {
        std::string name;
        const char *content;
        ZIRK_RESULT result;
        // Compared after a failure too: the invalid second name fails the open, but the tag of the
        // first entry remains.
        const char *tags;
    } cases[] = {
        {"list.m3u", "# a remark\n  a.mp3 \n[x]\n\xC3\xA4.mp3", ZIRK_OK, "FILE=a.mp3 \nFILE=\xC3\xA4.mp3\n"},
        {"list.wax", "a.mp3", ZIRK_OK, "FILE=a.mp3\n"},
        {std::string(250, 'n') + ".m3u",
         "\xEF\xBB\xBF"
         "a.mp3",
         ZIRK_OK, "FILE=a.mp3\n"},
        // The second name is not valid UTF-8.
        {"list.m3u", "a.mp3\n\xC3.mp3", ZIRK_ERR_FORMAT, "FILE=a.mp3\n"},
        {"list.txt", "a.mp3", ZIRK_ERR_FORMAT, ""},
    };
    for (const auto &c : cases)
    {
        const std::string path = testing::TempDir() + c.name;
        // Binary mode keeps the line ends as written. It also empties the file, which matters if
        // an earlier "list.m3u" is still there.
        FILE *file = fopen(path.c_str(), "wb");
        fputs(c.content, file);
        // Closing flushes the content to disk before the codec reads it.
        fclose(file);
        // c_str() selects the constructor that opens a path. A std::string would be taken as the
        // bytes of the playlist itself.
        OpenCodec codec(path.c_str(), CodecPlaylist::getDescription());
        EXPECT_EQ(codec.result, c.result) << c.name;
        EXPECT_EQ(tagsAsText(codec->mTags.get()), c.tags);
        remove(path.c_str());
    }
}
