#include "file/file_net.h"
#include "core/systemcore.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cctype>

constexpr uint32_t kLineSize = 8192; // longest line of an HTTP head, in bytes
// In bytes: enough for the longest address, with the logins for server and proxy.
constexpr uint32_t kRequestSize = 20480;
constexpr int kMaxHeaderLines = 256;
constexpr int kMaxRedirects = 16;
constexpr uint32_t kMaxBytesPerRead = 4096; // small, because a read waits until all its bytes have arrived
constexpr uint32_t kMaxTitleBytes = 255 * 16;
// Longer files are not stored in mKeptData, whose count is an int.
constexpr uint32_t kMaxKeptBytes = INT32_MAX - kMaxBytesPerRead;

FileNet::FileNet() : File(FILE_KIND_NET)
{
    unset(SEEKABLE);
}

// --- Opening

// Removes user name and password from an "https" address: the engine has no encryption, so it would send them as plain
// text.
static void removeLoginIfHttps(URL &url)
{
    if (!url.isHttps)
        return;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "FileNet", __func__,
             "The connection to %s is not encrypted, whatever the address says.%s\n", url.host,
             url.credentials[0] ? " User name and password are not sent." : "");
    url.credentials[0] = 0;
}

ZIRK_RESULT FileNet::reallyOpen(const char *name, uint32_t *size)
{
    *size = kUnknownLength;
    ZIRK_TRY(mURL.parse(name));
    ZIRK_REQUIRE(!mURL.isMms, ZIRK_ERR_NOT_SUPPORTED);
    removeLoginIfHttps(mURL);
    ZIRK_TRY(ZIRK_Net_Init());
    HttpHead head;
    const ZIRK_RESULT result = openAsHTTP(0, head);
    if (result != ZIRK_OK)
    {
        reallyClose();
        return result;
    }
    mHasRanges = head.acceptsRanges;
    mKeepsAllData &= head.length <= kMaxKeptBytes; // an endless stream is not kept: its length is 0xFFFFFFFF
    if (mHasRanges || mKeepsAllData)
        set(SEEKABLE);
    mTags = std::move(head.tags);
    *size = mSize = head.length;
    return ZIRK_OK;
}

ZIRK_RESULT FileNet::reallyClose()
{
    disconnect();
    return ZIRK_Net_Shutdown();
}

void FileNet::disconnect()
{
    ZIRK_OS_Net_Close(std::exchange(mSocket, ZIRK_OS_NO_SOCKET));
}

// Logs the HTTP status, and converts it to a ZIRK_RESULT.
static ZIRK_RESULT failWithStatus(int status)
{
    constexpr struct
    {
        int status;
        ZIRK_RESULT result;
        const char *reason;
    } kReasons[] = {
        {301, ZIRK_ERR_HTTP_OTHER, "Moved Permanently"},
        {302, ZIRK_ERR_HTTP_OTHER, "Found"},
        {303, ZIRK_ERR_HTTP_OTHER, "See Other"},
        {305, ZIRK_ERR_HTTP_OTHER, "Use Proxy"},
        {307, ZIRK_ERR_HTTP_OTHER, "Temporary Redirect"},
        {308, ZIRK_ERR_HTTP_OTHER, "Permanent Redirect"},
        {401, ZIRK_ERR_HTTP_FORBIDDEN, "Unauthorized"},
        {403, ZIRK_ERR_HTTP_FORBIDDEN, "Forbidden"},
        {404, ZIRK_ERR_FILE_MISSING, "Not Found"},
        {407, ZIRK_ERR_HTTP_PROXY_LOGIN, "Proxy Authentication Required"},
        {408, ZIRK_ERR_HTTP_TIMED_OUT, "Request Time-out"},
        {500, ZIRK_ERR_HTTP_SERVER, "Internal Server Error"},
        {501, ZIRK_ERR_HTTP_SERVER, "Not Implemented"},
        {502, ZIRK_ERR_HTTP_SERVER, "Bad Gateway"},
        {503, ZIRK_ERR_HTTP_SERVER, "Service Unavailable"},
        {504, ZIRK_ERR_HTTP_SERVER, "Gateway Time-out"},
        {505, ZIRK_ERR_HTTP_SERVER, "HTTP Version not supported"},
    };
    const auto *const knownReason =
        std::find_if(std::begin(kReasons), std::end(kReasons), [&](const auto &row) { return row.status == status; });
    const bool isKnown = knownReason != std::end(kReasons);
    ZIRK_LOG(status / 100 == 3 ? ZIRK_DEBUG_LEVEL_LOG : ZIRK_DEBUG_LEVEL_ERROR, "FileNet", "openAsHTTP",
             "HTTP Error %d : %s.\n", status, isKnown ? knownReason->reason : "Refer to error code");
    return isKnown ? knownReason->result : ZIRK_ERR_HTTP_OTHER;
}

// Sends the request and follows redirects until a server sends the audio. User name and password are only sent to the
// server that the host has named.
ZIRK_RESULT FileNet::openAsHTTP(uint32_t startOffset, HttpHead &head)
{
    char ownUserAgent[32];
    ZIRK_snprintf(ownUserAgent, sizeof ownUserAgent, "ZIRKQuorin/%x.%02x.%02x", ZIRK_VERSION >> 16,
                  ZIRK_VERSION >> 8 & 0xFF, ZIRK_VERSION & 0xFF);
    const char *userAgent = ownUserAgent;
    mTarget = mURL; // the address of the next request; a redirect changes it
    for (int redirectCount = 0;;)
    {
        disconnect();
        head = {};
        ZIRK_TRY(sendRequest(startOffset, userAgent));
        ZIRK_TRY(readHead(head));
        switch (head.status)
        {
        case 200:
        case 206:
            // A server that ignores the range sends the whole file, which would play from the wrong position.
            ZIRK_REQUIRE(!startOffset || head.status == 206, ZIRK_ERR_SEEK_FAILED);
            mTitleInterval = mBytesToNextTitle = head.titleInterval;
            mIsChunked = head.isChunked;
            mChunkBytesLeft = 0;
            mPosition = startOffset;
            return ZIRK_OK;
        case 301:
        case 302:
        case 303:
        case 305:
        case 307:
        case 308:
        {
            const URL previousTarget = mTarget;
            ZIRK_REQUIRE(redirectCount++ < kMaxRedirects, failWithStatus(head.status));
            ZIRK_TRY(mTarget.followRedirect(head.location));
            ZIRK_REQUIRE(!mTarget.isMms, ZIRK_ERR_NOT_SUPPORTED);
            // An address that redirects to itself, or to no address, never sends audio, so the request fails. If the
            // server has also sent a sandbox policy, it refuses the access: the result is then
            // ZIRK_ERR_HTTP_FORBIDDEN.
            if (mTarget.isSameServer(previousTarget) && ZIRK_strcmp(mTarget.path, previousTarget.path) == 0)
                return head.isSandboxed ? ZIRK_ERR_HTTP_FORBIDDEN : failWithStatus(head.status);
            ZIRK_strcpy_safe(mTarget.credentials, mTarget.isSameServer(mURL) ? mURL.credentials : "",
                             sizeof mTarget.credentials);
            removeLoginIfHttps(mTarget);
            break;
        }
        case 403:
            // Some radio stations refuse players that they don't know. So try again with the name of a well-known
            // player.
            if (userAgent != ownUserAgent)
                return failWithStatus(head.status);
            userAgent = "Winamp";
            break;
        default:
            return failWithStatus(head.status);
        }
    }
}

ZIRK_RESULT FileNet::sendRequest(uint32_t startOffset, const char *userAgent)
{
    OwnedArray<char> request = makeArray<char>(kRequestSize);
    ZIRK_REQUIRE(request, ZIRK_ERR_NO_MEMORY);
    NetServer proxy;
    const bool usesProxy = ZIRK_Net_GetProxyServer(proxy);

    int requestLength = 0;
    const auto append = [&](const char *format, auto... values)
    {
        requestLength +=
            ZIRK_snprintf(request.get() + requestLength, int(kRequestSize) - requestLength, format, values...);
    };
    char hostAndPort[sizeof mTarget.host + 8];
    ZIRK_snprintf(hostAndPort, sizeof hostAndPort, mTarget.port == 80 ? "%s" : "%s:%d", mTarget.host, mTarget.port);
    append("GET %s%s", usesProxy ? "http://" : "", usesProxy ? hostAndPort : "");
    for (const char *c = mTarget.path; *c; ++c) // paths from playlists may contain spaces, non-ASCII letters and "100%"
    {
        const bool isAllowedInURL = *c == '%' ? std::isxdigit(uint8_t(c[1])) && std::isxdigit(uint8_t(c[2]))
                                              : uint8_t(*c) > ' ' && uint8_t(*c) < 127;
        append(isAllowedInURL ? "%c" : "%%%02X", uint8_t(*c));
    }
    append(" HTTP/1.1\r\nHost: %s\r\nUser-Agent: %s\r\nIcy-MetaData:1\r\n", hostAndPort, userAgent);
    if (usesProxy && proxy.credentials[0])
        append("Proxy-Authorization: Basic %s\r\n", proxy.credentials);
    if (mTarget.credentials[0])
        append("Authorization: Basic %s\r\n", mTarget.credentials);
    if (startOffset)
        append("Range: bytes=%u-\r\n", startOffset);
    append("%s", "Connection: close\r\n\r\n");

    int timeoutMs = 0;
    ZIRK_Net_GetTimeout(&timeoutMs);
    const NetServer &contactedServer = usesProxy ? proxy : mTarget;
    const ZIRK_RESULT result = ZIRK_OS_Net_Connect(contactedServer.host, contactedServer.port, /*nonBlocking*/ true,
                                                   uint32_t(timeoutMs), &mIsCancelRequested, &mSocket);
    ZIRK_TRY(result);
    uint32_t writtenBytes = 0;
    // One call writes the whole request, because the send buffer of a new socket has room for it.
    return ZIRK_OS_Net_Write(mSocket, request.get(), uint32_t(requestLength), &writtenBytes);
}

// Reads the head of the server's answer. All its lines together must arrive within the time-out. With a new time-out
// for each line, a slow server could block this thread for much longer.
ZIRK_RESULT FileNet::readHead(HttpHead &head)
{
    OwnedArray<char> line = makeArray<char>(kLineSize);
    ZIRK_REQUIRE(line, ZIRK_ERR_NO_MEMORY);
    const NetWait wait(&mIsCancelRequested);
    ZIRK_TRY(ZIRK_Net_ReadLine(mSocket, line.get(), kLineSize, wait));
    ZIRK_TRY(head.readStatus(line.get()));
    for (int i = 0; i < kMaxHeaderLines; ++i)
    {
        const ZIRK_RESULT result = ZIRK_Net_ReadLine(mSocket, line.get(), kLineSize, wait);
        ZIRK_REQUIRE(result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF, result);
        if (result == ZIRK_ERR_FILE_EOF || !line[0])
            break;
        ZIRK_TRY(head.readHeader(line.get()));
    }
    if (head.isChunked)
        head.length = kUnknownLength; // a chunked body has no known length, even if a header states one
    return mIsCancelRequested ? ZIRK_ERR_FILE_EOF : ZIRK_OK;
}

// --- Reading
//
// Each of these functions calls the next one:
//
//     reallyRead
//     readKeptData   only for files that keep all data: copies from there
//     download       connects again if the connection was closed too early
//     readAudio      removes the song titles
//     readBody       removes the lengths of the chunks

ZIRK_RESULT FileNet::reallyRead(void *buffer, uint32_t size, uint32_t *read)
{
    resetCancelRequest();
    return mKeepsAllData ? readKeptData(buffer, size, read) : download(buffer, size, read);
}

// Called before each read and seek, so that the cancel of an earlier one does not stop the new one. But while the file
// refuses all reads, the new one is cancelled immediately.
void FileNet::resetCancelRequest()
{
    mIsCancelRequested = false;
    if (refusesReads())
        mIsCancelRequested = true;
}

// Downloads until mKeptData contains the wanted bytes, and copies them from there.
ZIRK_RESULT FileNet::readKeptData(void *buffer, uint32_t size, uint32_t *read)
{
    const uint64_t wantedEnd = std::min<uint64_t>(uint64_t(mKeptDataPosition) + size, mSize);
    ZIRK_RESULT result = ZIRK_OK;
    while (result == ZIRK_OK && uint64_t(mKeptData.count()) < wantedEnd)
    {
        const int previousBytes = mKeptData.count();
        uint32_t downloadedBytes = 0;
        ZIRK_TRY(mKeptData.ensureCapacity(previousBytes + int(kMaxBytesPerRead)));
        ZIRK_TRY(mKeptData.resize(previousBytes + int(kMaxBytesPerRead)));
        result = download(&mKeptData[previousBytes], kMaxBytesPerRead, &downloadedBytes);
        ZIRK_TRY(mKeptData.resize(previousBytes + int(downloadedBytes)));
    }
    const uint32_t receivedBytes = uint32_t(mKeptData.count());
    *read = std::min(size, receivedBytes - std::min(mKeptDataPosition, receivedBytes));
    std::copy_n(mKeptData.data() + mKeptDataPosition, *read, static_cast<uint8_t *>(buffer));
    mKeptDataPosition += *read;
    return *read ? ZIRK_OK : result == ZIRK_OK ? ZIRK_ERR_FILE_EOF : result;
}

// Reads the next audio bytes from the server. If the connection was closed too early, connects again.
ZIRK_RESULT FileNet::download(void *buffer, uint32_t size, uint32_t *read)
{
    ZIRK_RESULT result = ZIRK_ERR_FILE_EOF;
    const uint64_t audioEnd = mSize == kUnknownLength ? UINT64_MAX : mSize; // a radio station never ends
    if (mPosition < audioEnd && !mIsCancelRequested)
    {
        size = uint32_t(std::min<uint64_t>({size, audioEnd - mPosition, kMaxBytesPerRead}));
        if (mSocket != ZIRK_OS_NO_SOCKET)
            result = readAudio(buffer, size, read);
        if (result == ZIRK_ERR_FILE_EOF && mSize != kUnknownLength && !mIsCancelRequested)
            result = *read ? ZIRK_OK : reconnect(buffer, size, read);
    }
    if (!mIsCancelRequested)
        return result;
    mCancelled = true; // tells the caller that ZIRK_ERR_FILE_EOF is not the real end of the stream
    if (mHasRanges && mSize != kUnknownLength)
        disconnect(); // the read may have stopped in the middle of a title, so the next read must send a new request
    return result;
}

// Called when the server has closed the connection before the end of the file, perhaps after a long pause. Connects
// again, and then reads the next bytes.
ZIRK_RESULT FileNet::reconnect(void *buffer, uint32_t size, uint32_t *read)
{
    ZIRK_RESULT result = ZIRK_ERR_FILE_EOF;
    if (mHasRanges)
    {
        HttpHead head;
        result = openAsHTTP(uint32_t(mPosition), head);
        if (result == ZIRK_OK)
            result = readAudio(buffer, size, read);
        if (*read)
            return ZIRK_OK;
    }
    return result == ZIRK_ERR_FILE_EOF && !mIsCancelRequested ? ZIRK_ERR_NET_SOCKET_FAULT : result;
}

// Reads audio bytes, at most up to the next song title. Reads a title first if one is next.
ZIRK_RESULT FileNet::readAudio(void *buffer, uint32_t size, uint32_t *read)
{
    if (mTitleInterval && !mBytesToNextTitle)
    {
        ZIRK_REQUIRE_OK(readTitle());
        mBytesToNextTitle = mTitleInterval;
    }
    if (mTitleInterval)
        size = std::min(size, mBytesToNextTitle);
    const ZIRK_RESULT result = readBody(buffer, size, read);
    mPosition += *read;
    mBytesToNextTitle -= mTitleInterval ? *read : 0;
    return result;
}

// Reads from the body of the server's answer: audio data and song titles. Removes the chunk lengths.
ZIRK_RESULT FileNet::readBody(void *buffer, uint32_t size, uint32_t *read)
{
    const NetWait wait(&mIsCancelRequested);
    if (!mIsChunked)
        return ZIRK_Net_ReadTimeout(mSocket, buffer, size, read, wait);
    *read = 0;
    while (*read < size)
    {
        char line[256];
        if (!mChunkBytesLeft)
        {
            ZIRK_REQUIRE_OK(ZIRK_Net_ReadLine(mSocket, line, sizeof line, wait));
            ZIRK_REQUIRE(readChunkLength(line, &mChunkBytesLeft), ZIRK_ERR_HTTP_OTHER);
            ZIRK_REQUIRE(mChunkBytesLeft, ZIRK_ERR_FILE_EOF);
        }
        uint32_t bytesReceived = 0;
        const uint32_t wantedBytes = uint32_t(std::min<uint64_t>(size - *read, mChunkBytesLeft));
        ZIRK_RESULT result =
            ZIRK_Net_ReadTimeout(mSocket, static_cast<char *>(buffer) + *read, wantedBytes, &bytesReceived, wait);
        *read += bytesReceived;
        mChunkBytesLeft -= bytesReceived;
        if (result == ZIRK_OK && !mChunkBytesLeft)
            result = ZIRK_Net_ReadLine(mSocket, line, sizeof line, wait); // the line end after each chunk
        ZIRK_REQUIRE(result == ZIRK_OK, result);
    }
    return ZIRK_OK;
}

// Reads a song title, and stores it in mTags. The first byte is the length of the text divided by 16. It is 0 when the
// title has not changed; then no text follows.
ZIRK_RESULT FileNet::readTitle()
{
    uint8_t lengthByte = 0;
    uint32_t bytesRead = 0;
    const ZIRK_RESULT result = readBody(&lengthByte, 1, &bytesRead);
    ZIRK_REQUIRE(result == ZIRK_OK && lengthByte, result);
    char text[kMaxTitleBytes + 1] = {};
    ZIRK_REQUIRE_OK(readBody(text, lengthByte * 16u, &bytesRead));
    SystemCrit lock{mSystem, CRIT_NET_METADATA, mSystem != nullptr};
    if (!mTags)
        mTags = make<Metadata>();
    ZIRK_REQUIRE(mTags, ZIRK_ERR_NO_MEMORY);
    return readStreamTitles(text, *mTags);
}

ZIRK_RESULT FileNet::getMetadata(Metadata **tags)
{
    ZIRK_ASSERT_TEXT(tags, "metadata", ZIRK_ERR_BAD_ARGUMENT);
    SystemCrit lock{mSystem, CRIT_NET_METADATA, mSystem != nullptr};
    *tags = mTags.release();
    return *tags ? ZIRK_OK : ZIRK_ERR_TAG_MISSING;
}

// --- Seeking and stopping

ZIRK_RESULT FileNet::reallySeek(uint32_t position)
{
    resetCancelRequest();
    ZIRK_REQUIRE(!mIsCancelRequested, ZIRK_ERR_FILE_EOF);
    mKeptDataPosition = position;
    if (mKeepsAllData) // the next read downloads what is missing before this position
        return ZIRK_OK;
    HttpHead head; // not needed: the first answer had the same tags and length
    return openAsHTTP(position, head);
}

ZIRK_RESULT FileNet::reallyCancel(ZIRK_ASYNCREADINFO *)
{
    mIsCancelRequested = true;
    return ZIRK_OK;
}
