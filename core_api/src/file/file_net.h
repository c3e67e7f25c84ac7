// A stream from the network: one HTTP request, and what the server sends. The titles that radio stations put between
// their audio become tags. Where the server allows it, a seek asks anew from the place that is wanted.
//
// Nothing here waits longer than the network time-out for a silent peer, and any wait can be cancelled. There is no
// encryption: "https" addresses are fetched in the open too, and never get a password.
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

    // Before open, for a sound that is read whole: what has come stays. Nothing is asked for twice, and seeks need no
    // help from the server.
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
    ZIRK_RESULT readNew(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readOn(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readAudio(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readBody(void *buffer, uint32_t size, uint32_t *read);
    ZIRK_RESULT readTitles();
    void forgetCut();
    void disconnect();

    URL mURL;    // as the host gave it
    URL mTarget; // where redirects have led
    ZIRK_OS_SOCKET mSocket = ZIRK_OS_NO_SOCKET;
    std::atomic<bool> mCut = false; // the read under way, by another thread
    uint64_t mPosition = 0;             // bytes of audio
    uint32_t mSize = kUnknownLength;
    uint32_t mTitleInterval = 0;
    uint32_t mUntilTitles = 0;
    bool mChunked = false;
    uint64_t mChunkLeft = 0;
    bool mHasRanges = false;
    bool mKeepsAll = false;
    DynamicArray<uint8_t> mKept;
    uint32_t mPlace = 0;   // of the reader, in that
    Owned<Metadata> mTags; // that the codec has not taken yet; CRIT_NET_METADATA
};
