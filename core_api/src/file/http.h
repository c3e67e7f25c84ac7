// Parses what an HTTP or ICY server sends besides the audio data: the head of its answer, and song titles between the
// audio data.
//
//     HTTP/1.0 200 OK           or "ICY 200 OK"
//     icy-name: A station       one header a line; some become tags, others control how the data are read
//     icy-metaint: 16000        after this many bytes of audio come titles: their length / 16 in one byte, then text
//                               an empty line ends the head
#pragma once
#include "core/metadata.h"

struct HttpHead
{
    // ZIRK_ERR_BAD_ARGUMENT when the first line is not from an HTTP or ICY server.
    ZIRK_RESULT readStatus(const char *line);
    ZIRK_RESULT readHeader(const char *line);

    int status = 0;
    uint32_t length = 0xFFFFFFFF; // bytes in the body; 0xFFFFFFFF when unknown
    uint32_t titleInterval = 0;   // bytes of audio between titles; 0: there are none
    bool acceptsRanges = false;
    bool isChunked = false;
    bool isSandboxed = false;
    char location[2048] = ""; // target of a redirect
    Owned<Metadata> tags;     // null when the server sent none
};

// Turns "StreamTitle='Artist - Title';StreamUrl='...';" into tags, which replace the tags of the last title.
ZIRK_RESULT readStreamTitles(const char *text, Metadata &tags);

// The length in bytes of the next chunk of a chunked body. False when the line has none.
bool readChunkLength(const char *line, uint64_t *length);
