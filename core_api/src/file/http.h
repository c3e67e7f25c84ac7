// What an HTTP or ICY server says beside the audio itself: the head of its answer, and the titles between the audio.
//
//     HTTP/1.0 200 OK           or "ICY 200 OK"
//     icy-name: A station       one header a line; those below become tags, some steer the reading
//     icy-metaint: 16000        after this many bytes of audio come titles: their length / 16 in one byte, then text
//                               an empty line ends the head
#pragma once
#include "core/metadata.h"

struct HttpHead
{
    // ZIRK_ERR_BAD_ARGUMENT for what is no answer to us.
    ZIRK_RESULT readStatus(const char *line);
    ZIRK_RESULT readHeader(const char *line);

    int status = 0;
    uint32_t length = 0xFFFFFFFF; // of what follows; 0xFFFFFFFF when it isn't known
    uint32_t titleInterval = 0;   // bytes of audio between titles; 0: there are none
    bool acceptsRanges = false;
    bool isChunked = false;
    bool isSandboxed = false;
    char location[2048] = ""; // of a redirect
    Owned<Metadata> tags;     // null: none
};

// "StreamTitle='Artist - Title';StreamUrl='...';" as tags. Each takes the place of the one before.
ZIRK_RESULT readStreamTitles(const char *text, Metadata &tags);

// The length of the next piece of a chunked answer.
bool readChunkLength(const char *line, uint64_t *length);
