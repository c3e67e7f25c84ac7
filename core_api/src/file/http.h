// Parses what an HTTP or ICY server (a radio station) sends besides the audio data: the head of its answer, and song
// titles between the audio data.
//
//     HTTP/1.0 200 OK           or "ICY 200 OK"
//     icy-name: A station       one header in each line; some become tags, others describe the data that follow
//     icy-metaint: 16000        a title follows after each 16000 bytes of audio: its length / 16 in one byte, then text
//                               an empty line ends the head
#pragma once
#include "core/metadata.h"

struct HttpHead
{
    // Returns ZIRK_ERR_BAD_ARGUMENT when the first line is not from an HTTP or ICY server.
    ZIRK_RESULT readStatus(const char *line);
    // Stores the value of a header line in one of the fields below. Ignores unknown headers.
    ZIRK_RESULT readHeader(const char *line);

    int status = 0;
    uint32_t length = 0xFFFFFFFF; // bytes in the body; 0xFFFFFFFF when unknown
    uint32_t titleInterval = 0;   // bytes of audio between two titles; 0: there are no titles
    bool acceptsRanges = false;
    bool isChunked = false;
    bool isSandboxed = false; // has the header "Content-Security-Policy: sandbox"
    char location[2048] = ""; // target of a redirect
    Owned<Metadata> tags;     // null when the server sent none
};

// Converts "StreamTitle='Artist - Title';StreamUrl='...';" into tags. These tags replace those of the previous title.
ZIRK_RESULT readStreamTitles(const char *text, Metadata &tags);

// Parses the line before each chunk of data: the chunk's length in bytes as a hexadecimal number. False when the line
// has no number.
bool readChunkLength(const char *line, uint64_t *length);
