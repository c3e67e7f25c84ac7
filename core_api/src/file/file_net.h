// A stream over HTTP. Radio stations send song titles between the audio data: the titles become tags. Where the server
// supports ranges, a seek sends a new request that starts at the wanted position.
//
// A server that sends nothing makes a read fail after the network time-out, and any wait can be cancelled. There is no
// encryption: "https" addresses are fetched without encryption too, and no password is sent to them.
#pragma once
#include "container/array.h"
#include "file/file.h"
#include "file/http.h"
#include "file/net.h"
#include "file/url.h"

class FileNet final : public File
{
public:
    FileNet();
    ~FileNet() override { close(); }

    // Makes the file store all received data in memory. So the file can seek even if the server does not support
    // ranges, and never requests the same data twice. For sounds that are loaded completely; call this before open().
    void keepAllData() { mKeepsAllData = true; }
    ZIRK_RESULT getMetadata(Metadata **tags) override;

protected:
    ZIRK_RESULT reallyOpen(const char *name, uint32_t *size) override;
    ZIRK_RESULT reallyClose() override;
    ZIRK_RESULT reallyRead(void *buffer, uint32_t size, uint32_t *read) override;
    ZIRK_RESULT reallySeek(uint32_t position) override;
    ZIRK_RESULT reallyCancel(ZIRK_ASYNCREADINFO *request) override;

private:
    ZIRK_RESULT openAsHTTP(uint32_t startOffset, HttpHead &head);
    ZIRK_RESULT sendRequest(uint32_t startOffset, const char *userAgent);
    ZIRK_RESULT readHead(HttpHead &head);
    // The steps of a read: see file_net.cpp.
    ZIRK_RESULT readKeptData(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT download(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT reconnect(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readAudio(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readBody(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readTitle();
    void resetCancelRequest();
    void disconnect();

    URL mURL;    // the address that the host gave
    URL mTarget; // the address of the last request, after redirects
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET;
    std::atomic<bool> mIsCancelRequested = false; // set by another thread, to cancel the present read
    uint64_t mPosition = 0;                       // position in the file of the next byte of audio from the server
    uint32_t mSize = kUnknownLength; // bytes of audio in the whole file; kUnknownLength for a radio station
    uint32_t mTitleInterval = 0;     // bytes of audio between two song titles; 0: the server sends no titles
    uint32_t mBytesToNextTitle = 0;  // bytes of audio before the next title
    bool mIsChunked = false;         // the server sends the data in chunks, each with its length before it
    uint64_t mChunkBytesLeft = 0;    // bytes of the present chunk that were not read yet
    bool mHasRanges = false;         // a request may start in the middle of the file
    bool mKeepsAllData = false;
    DynamicArray<uint8_t> mKeptData; // all data received so far, if keepAllData() was called; otherwise empty
    uint32_t mKeptDataPosition = 0;  // the reader's position in mKeptData
    Owned<Metadata> mTags;           // new tags since the last getMetadata(); guarded by CRIT_NET_METADATA
};
