#include "codec/codec_playlist.h"
#include "file/file.h"
#include "runtime/strings.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

constexpr int kTextSize = 512;           // bytes of a name or value, with the terminating 0; longer texts are cut
constexpr int kLineSize = 2 * kTextSize; // room for a key and its value
// Reading stops after this number of bytes, because an endless stream may look like a playlist.
constexpr uint32_t kMaxFileBytes = 16u << 20;

#define CODEC_LOG(...) ZIRK_LOG(ZIRK_DEBUG_TYPE_CODEC, "CodecPlaylist", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecPlaylist::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecPlaylist>("ZIRK Playlist Reader Codec", ZIRK_SOUND_TYPE_PLAYLIST, ZIRK_TIMEUNIT_PCM);
    return &description;
}

// --- The text

static bool isSpace(int c)
{
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

// Ignores the case of letters.
static bool startsWith(const char *text, const char *prefix)
{
    return ZIRK_strnicmp(text, prefix, int(std::strlen(prefix))) == 0;
}

// For a text that was cut after `length` bytes: if it ends with a UTF-8 character of several bytes, removes this
// character, because some of its bytes may be missing.
static void dropLastCharacter(char *text, int length)
{
    while (length && (text[length - 1] & 0xC0) == 0x80)
        --length;
    if (length && text[length - 1] & 0x80)
        --length;
    text[length] = 0;
}

// Replaces "&amp;" by "&", and the like, in place.
static char *replaceEntities(char *text)
{
    constexpr struct
    {
        const char *entity;
        char character;
    } kEntities[] = {{"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
    char *out = text;
    for (const char *in = text; *in;)
    {
        const auto *const found = std::find_if(std::begin(kEntities), std::end(kEntities),
                                               [&](const auto &each) { return startsWith(in, each.entity); });
        const bool isEntity = found != std::end(kEntities);
        *out++ = isEntity ? found->character : *in;
        in += isEntity ? std::strlen(found->entity) : 1;
    }
    *out = 0;
    return text;
}

// An XML element without its closing tag.
struct PlaylistElement
{
    char tag[kTextSize];     // the text between '<' and '>': the element's name and attributes
    char content[kTextSize]; // the text up to the next '<'; empty when there is none
};

// Reads the file once, from its start to its end.
class PlaylistText
{
public:
    explicit PlaylistText(File *file) : mFile(file) {}

    // Reads the first 12 characters, from which the format of the playlist is recognised. Skips leading spaces.
    void readStart(char (&start)[13])
    {
        skipSpaces();
        int length = 0;
        for (int c; length < 12 && (c = nextByte()) >= 0;)
            start[length++] = char(c);
        start[length] = 0;
    }

    // Reads the next line that is not empty, without leading spaces. False at the end of the file.
    bool readLine(char (&line)[kLineSize])
    {
        skipSpaces();
        int length = 0;
        int c;
        while ((c = nextByte()) >= 0 && c != '\n' && c != '\r')
            if (length < kLineSize - 1)
                line[length++] = char(c);
        line[length] = 0;
        if (length == kLineSize - 1)
            dropLastCharacter(line, length);
        return length;
    }

    // Reads the next element. Closing tags are skipped. False at the end of the file.
    bool readElement(PlaylistElement &element)
    {
        do
        {
            if (!readUntil(nullptr, '<') || !readUntil(element.tag, '>'))
                return false;
            skipSpaces();
            if (readUntil(element.content, '<'))
                --mNextIndex; // the bracket belongs to the next element
            replaceEntities(element.content);
        } while (element.tag[0] == '/');
        return true;
    }

    // The error of the last read from the file. ZIRK_OK also at the end of the file.
    ZIRK_RESULT readError() const { return mResult == ZIRK_ERR_FILE_EOF ? ZIRK_OK : mResult; }

private:
    // Returns the next byte of the file; -1 at the end or after an error.
    int nextByte()
    {
        if (mNextIndex == mNumBytes)
        {
            if (mResult != ZIRK_OK || mTotalBytes >= kMaxFileBytes)
                return -1;
            uint32_t bytesRead = 0;
            mResult = mFile->read(mBytes, 1, sizeof mBytes, &bytesRead);
            // Skips the byte order mark of UTF-8.
            mNextIndex = !mTotalBytes && bytesRead >= 3 && std::memcmp(mBytes, "\xEF\xBB\xBF", 3) == 0 ? 3 : 0;
            mTotalBytes += bytesRead;
            mNumBytes = int(bytesRead);
            if (mNextIndex == mNumBytes)
                return -1;
        }
        return mBytes[mNextIndex++];
    }

    void skipSpaces()
    {
        int c;
        while (isSpace(c = nextByte()))
            ;
        if (c >= 0)
            --mNextIndex;
    }

    // Reads up to the character `stop`, and skips this character. A null `text` drops what was read. False when the
    // file ends before `stop`.
    bool readUntil(char *text, char stop)
    {
        int length = 0;
        int c;
        while ((c = nextByte()) >= 0 && c != stop)
            if (text && length < kTextSize - 1)
                text[length++] = char(c);
        if (text)
            text[length] = 0;
        return c >= 0;
    }

    File *const mFile;
    ZIRK_RESULT mResult = ZIRK_OK;
    uint8_t mBytes[1024];
    int mNextIndex = 0;       // index of the next byte in mBytes
    int mNumBytes = 0;        // how many bytes of mBytes are valid
    uint32_t mTotalBytes = 0; // read from the file since its start
};

// --- Opening

ZIRK_RESULT CodecPlaylist::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    mType = ZIRK_SOUND_TYPE_PLAYLIST;
    CODEC_LOG("attempting to open playlist file\n");
    waveformat = &mWaveFormat; // empty, because a playlist contains no audio

    constexpr struct
    {
        const char *prefix;
        ZIRK_RESULT (CodecPlaylist::*read)(PlaylistText &text);
    } kLayouts[] = {
        {"#EXTM3U", &CodecPlaylist::readM3U},      {"[PLAYLIST]", &CodecPlaylist::readPLS},
        {"<ASX VERSION", &CodecPlaylist::readASX}, {"<?WPL VERSIO", &CodecPlaylist::readWPL},
        {"<?XML VERSIO", &CodecPlaylist::readXML},
    };
    char start[13];
    PlaylistText startOfFile(mFile);
    startOfFile.readStart(start);
    ZIRK_TRY(startOfFile.readError());
    const auto *const layout = std::find_if(std::begin(kLayouts), std::end(kLayouts),
                                            [&](const auto &each) { return startsWith(start, each.prefix); });
    auto readEntries = &CodecPlaylist::readFileNames;
    if (layout != std::end(kLayouts))
        readEntries = layout->read;
    else
    {
        const char *const dot = ZIRK_strrchr(mFile->getName(), '.');
        const char *const endings[] = {".pls", ".m3u", ".asx", ".wax"};
        ZIRK_REQUIRE(dot && std::any_of(std::begin(endings), std::end(endings),
                                        [&](const char *ending) { return ZIRK_strcmp(dot, ending) == 0; }),
                     ZIRK_ERR_FORMAT);
    }

    ZIRK_TRY(mFile->seek(0, SEEK_FROM_START));
    PlaylistText text(mFile);
    ZIRK_REQUIRE_OK((this->*readEntries)(text));
    ZIRK_TRY(text.readError());
    CODEC_LOG("open successful\n");
    return ZIRK_OK;
}

// The length of a text tag includes the terminating 0.
ZIRK_RESULT CodecPlaylist::addText(const char *name, const char *value, ZIRK_TAGDATATYPE type)
{
    uint32_t length = ZIRK_strlen(value);
    char shortenedValue[kTextSize];
    if (length >= kTextSize)
    {
        std::memcpy(shortenedValue, value, kTextSize - 1);
        dropLastCharacter(shortenedValue, kTextSize - 1);
        length = ZIRK_strlen(shortenedValue);
        value = shortenedValue;
    }
    return metaData(ZIRK_TAGTYPE_PLAYLIST, name, value, length + 1, type, false);
}

ZIRK_RESULT CodecPlaylist::addLength(const char *secondsText)
{
    int32_t seconds = 0;
    secondsText = ZIRK_skipWhitespace(secondsText);
    std::from_chars(secondsText, secondsText + std::strlen(secondsText), seconds);
    return metaData(ZIRK_TAGTYPE_PLAYLIST, "LENGTH", &seconds, sizeof seconds, ZIRK_TAGDATATYPE_INT, false);
}

// --- Formats with one name or value in each line

// "#EXTINF:seconds,title" describes the file whose name is in the next line. Files without a description are left out.
ZIRK_RESULT CodecPlaylist::readM3U(PlaylistText &text)
{
    char line[kLineSize];
    bool isNextFileDescribed = false;
    while (text.readLine(line))
    {
        if (startsWith(line, "#EXTINF:"))
        {
            const char *const comma = ZIRK_strchr(line, ',');
            const char *const title = comma ? ZIRK_skipWhitespace(comma + 1) : "";
            ZIRK_TRY(addLength(line + std::strlen("#EXTINF:")));
            ZIRK_TRY(addText("TITLE", *title ? title : "No title"));
            isNextFileDescribed = true;
        }
        else if (line[0] != '#' && std::exchange(isNextFileDescribed, false))
            ZIRK_TRY(addText("FILE", line));
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecPlaylist::readPLS(PlaylistText &text)
{
    char line[kLineSize];
    while (text.readLine(line))
    {
        const char *const equals = ZIRK_strchr(line, '=');
        if (!equals)
            continue;
        const char *const value = ZIRK_skipWhitespace(equals + 1);
        if (startsWith(line, "File"))
            ZIRK_TRY(addText("FILE", value));
        else if (startsWith(line, "Title"))
            ZIRK_TRY(addText("TITLE", value));
        else if (startsWith(line, "Length"))
            ZIRK_TRY(addLength(value));
    }
    return ZIRK_OK;
}

// Reads a list without a header, which has one file name in each line.
ZIRK_RESULT CodecPlaylist::readFileNames(PlaylistText &text)
{
    char line[kLineSize];
    while (text.readLine(line))
    {
        if (line[0] == '#' || line[0] == '[')
            continue;
        ZIRK_REQUIRE(ZIRK_validate_utf8(line), ZIRK_ERR_FORMAT);
        ZIRK_TRY(addText("FILE", line));
    }
    return ZIRK_OK;
}

// --- Formats with XML elements

// Returns the value of the element's first attribute; null when there is none.
static const char *firstAttributeValue(PlaylistElement &element)
{
    char *const quote = std::strchr(element.tag, '"');
    if (!quote)
        return nullptr;
    quote[1 + std::strcspn(quote + 1, "\"")] = 0;
    return replaceEntities(quote + 1);
}

ZIRK_RESULT CodecPlaylist::readASX(PlaylistText &text)
{
    constexpr struct
    {
        // `prefix` is how the XML element begins, `name` is the name of the tag that the sound gets for it.
        const char *prefix, *name;
    } kAttributes[] = {{"REF HREF", "FILE"},
                       {"MOREINFO HREF", "MOREINFO"},
                       {"DURATION VALUE", "DURATION"},
                       {"LOGO HREF", "LOGO"},
                       {"BANNER HREF", "BANNER"}};
    PlaylistElement element;
    text.readElement(element); // skips the "asx" element
    while (text.readElement(element))
    {
        if (startsWith(element.tag, "ENTRY"))
            ZIRK_TRY(metaData(ZIRK_TAGTYPE_PLAYLIST, "ENTRY", nullptr, 0, ZIRK_TAGDATATYPE_UTF8, false));
        else if (element.content[0])
            ZIRK_TRY(addText(ZIRK_strupr(element.tag), element.content, ZIRK_TAGDATATYPE_UTF8));
        else
            for (const auto &attribute : kAttributes)
                if (startsWith(element.tag, attribute.prefix))
                {
                    if (const char *const value = firstAttributeValue(element))
                        ZIRK_TRY(addText(attribute.name, value, ZIRK_TAGDATATYPE_UTF8));
                    break;
                }
    }
    return ZIRK_OK;
}

// Skips all elements before the list of files, which begins with the element "seq".
ZIRK_RESULT CodecPlaylist::readWPL(PlaylistText &text)
{
    PlaylistElement element;
    do
        ZIRK_REQUIRE(text.readElement(element), ZIRK_ERR_FORMAT);
    while (!startsWith(element.tag, "seq"));
    while (text.readElement(element))
    {
        if (element.content[0])
            ZIRK_TRY(addText(ZIRK_strupr(element.tag), element.content, ZIRK_TAGDATATYPE_UTF8));
        else if (startsWith(element.tag, "MEDIA SR"))
            if (const char *const value = firstAttributeValue(element))
                ZIRK_TRY(addText("FILE", value, ZIRK_TAGDATATYPE_UTF8));
    }
    return ZIRK_OK;
}

ZIRK_RESULT CodecPlaylist::readXML(PlaylistText &text)
{
    PlaylistElement element;
    do
        ZIRK_REQUIRE(text.readElement(element), ZIRK_ERR_FORMAT);
    while (!startsWith(element.tag, "ENTRY PLAYSTRING"));
    do
    {
        if (element.content[0])
        {
            ZIRK_TRY(addText(ZIRK_strupr(element.tag), element.content));
            continue;
        }
        const char *const name = startsWith(element.tag, "ENTRY PLAYSTRING=") ? "FILE"
                                 : startsWith(element.tag, "NAME")            ? "NAME"
                                 : startsWith(element.tag, "LENGTH")          ? "LENGTH"
                                                                              : nullptr;
        const char *const value = name ? firstAttributeValue(element) : nullptr;
        if (value)
            ZIRK_TRY(addText(name, value + (startsWith(value, "FILE:") ? std::strlen("FILE:") : 0)));
    } while (text.readElement(element));
    return ZIRK_OK;
}
