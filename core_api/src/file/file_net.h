// A stream over HTTP. The titles that radio stations send between the audio data become tags. Where the server supports
// ranges, a seek sends a new request that starts at the wanted position.
//
// Nothing here waits longer than the network time-out for a silent peer, and any wait can be cancelled. There is no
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

    // For a sound that is loaded completely; call it before open(). Keeps all data that was received, so that nothing
    // is requested twice and the file can seek without help from the server.
    void keepAll() { mKeepsAll = true; }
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
    ZIRK_RESULT readKept(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT download(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT reconnect(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readAudio(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readBody(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readTitles();
    void resetCancel();
    void disconnect();

    URL mURL;    // the address that the host gave
    URL mTarget; // the address after all redirects
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET;
    std::atomic<bool> mReadCancelled = false; // set by another thread to cancel the read under way
    uint64_t mPosition = 0;                   // bytes of audio received, from the start of the file
    uint32_t mSize = kUnknownLength;
    uint32_t mTitleInterval = 0;
    uint32_t mBytesToTitles = 0;
    bool mChunked = false;
    uint64_t mChunkLeft = 0;
    bool mHasRanges = false;
    bool mKeepsAll = false;
    DynamicArray<uint8_t> mKept;
    uint32_t mKeptPosition = 0; // the reader's position in mKept
    Owned<Metadata> mTags;      // tags that the codec has not taken yet; guarded by CRIT_NET_METADATA
};
