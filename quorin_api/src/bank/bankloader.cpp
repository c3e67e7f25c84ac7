#include "bank/bankloader.h"

#include "file/file.h"
#include "runtime/debug.h"
#include "system/systemi.h"

BankLoader::~BankLoader()
{
    for (IntrusiveList<Request> *list : {&mRequests, &mResults})
        while (Request *queuedRequest = list->first())
        {
            IntrusiveList<Request>::unlink(queuedRequest);
            PoolDelete()(queuedRequest);
        }
    if (mWakeSignal)
        ZIRK_OS_Semaphore_Free(mWakeSignal);
}

ZIRK_RESULT BankLoader::init(ZIRK::System *system, bool asynchronous)
{
    ZIRK_ASSERT(!mSystem, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_TRY(mLock.create());
    mSystem = system;
    if (!asynchronous)
        return ZIRK_OK;
    SystemI *engine;
    ZIRK_TRY(SystemI::validate(system, &engine, nullptr));
    ZIRK_TRY(ZIRK_OS_Semaphore_Create(&mWakeSignal));
    ZIRK_TRY(mThread.initThread("ZIRK Quorin bank load thread", threadLoop, this, ZIRK_THREAD_TYPE_QUORIN_LOAD_BANK,
                                false, 1, engine, false));
    mIsAsynchronous = true;
    return ZIRK_OK;
}

ZIRK_RESULT BankLoader::release(bool mayWait)
{
    if (!mSystem)
        return ZIRK_OK;
    if (!mayWait) // cancel all loads, so that the requests are done soon
    {
        const CritScope lock(mLock);
        mIsCancellingAll = true;
        if (mFile)
            mFile->abortReads();
    }
    if (!mIsAsynchronous)
    {
        while (!mRequests.isEmpty())
            processNextEntry();
        return ZIRK_OK;
    }
    mQuit.kind = BankLoadEntry::Quit;
    {
        const CritScope lock(mLock);
        mRequests.pushBack(&mQuit);
    }
    ZIRK_OS_Semaphore_Signal(mWakeSignal);
    mIsAsynchronous = false;
    ZIRK_TRY(mThread.closeThread());
    return ZIRK_OK;
}

ZIRK_RESULT BankLoader::queueBank(const BankLoadEntry &request, bool atFront)
{
    Owned<Request> queuedRequest = make<Request>();
    ZIRK_REQUIRE(queuedRequest, ZIRK_ERR_NO_MEMORY);
    static_cast<BankLoadEntry &>(*queuedRequest) = request;
    // A request is unfinished until the loader has processed it, and pending until its result has been handled, too.
    mPendingCount.fetch_add(1);
    mUnfinishedCount.fetch_add(1);
    {
        const CritScope lock(mLock);
        if (request.kind == BankLoadEntry::Unload)
        {
            // Cancel the bank's load, if it isn't done. If the loader is reading the bank now, the load fails at the
            // next read. The present read isn't aborted, because an abort may take long.
            request.bank->mIsLoadCancelled = true;
            if (mFile && mBankBeingRead == request.bank)
                mFile->refuseReads();
        }
        if (atFront)
            mRequests.pushFront(queuedRequest.release());
        else
            mRequests.pushBack(queuedRequest.release());
    }
    if (mWakeSignal)
        ZIRK_OS_Semaphore_Signal(mWakeSignal);
    return ZIRK_OK;
}

ZIRK_RESULT BankLoader::popResult(BankLoadEntry *result)
{
    *result = {};
    const CritScope lock(mLock);
    Owned<Request> queuedRequest(mResults.first());
    ZIRK_REQUIRE(queuedRequest, ZIRK_ERR_NOT_FOUND);
    IntrusiveList<Request>::unlink(queuedRequest.get());
    *result = *queuedRequest;
    return ZIRK_OK;
}

// Unload requests don't end the loop, so that the next load needn't wait for another update: a game often unloads the
// banks of one level and then loads those of the next.
void BankLoader::update()
{
    for (bool isLastRequest = mIsAsynchronous; !isLastRequest && !mRequests.isEmpty(); processNextEntry())
        isLastRequest = mRequests.first()->kind == BankLoadEntry::Load;
}

ZIRK_RESULT BankLoader::threadLoop(void *loader)
{
    BankLoader *self = static_cast<BankLoader *>(loader);
    do
        ZIRK_OS_Semaphore_Wait(self->mWakeSignal);
    while (self->processNextEntry());
    return ZIRK_OK;
}

bool BankLoader::processNextEntry()
{
    Request *queuedRequest;
    {
        const CritScope lock(mLock);
        queuedRequest = mRequests.first();
        if (!queuedRequest)
            return true;
        IntrusiveList<Request>::unlink(queuedRequest);
    }
    if (queuedRequest->kind == BankLoadEntry::Quit)
        return false;
    if (queuedRequest->kind == BankLoadEntry::Load)
        queuedRequest->result = serializeBank(*queuedRequest->bank, mSystem, this);
    const CritScope lock(mLock);
    mResults.pushBack(queuedRequest);
    mUnfinishedCount.fetch_sub(1);
    return true;
}

// Checks that the file is a bank, and that it is complete. `end` receives the position where the bank ends. The file
// may contain other data after the bank.
static ZIRK_RESULT checkFormat(File &file, uint32_t fileSize, uint64_t *end)
{
    struct
    {
        char riff[4];
        uint32_t size;
        char form[4];
    } head;
    ZIRK_REQUIRE(fileSize >= sizeof(head) && file.read(&head, 1, sizeof(head), nullptr) == ZIRK_OK, ZIRK_ERR_FILE_LOAD);
    ZIRK_ASSERT_TEXT(!std::memcmp(head.riff, "RIFF", 4) && !std::memcmp(head.form, "QBN ", 4),
                     "mRiffChunk.mType == ChunkType_Riff && mRiffChunk.mID == id", ZIRK_ERR_FORMAT);
    ZIRK_ASSERT_TEXT(uint64_t(head.size) + head.size % 2 + 8 <= fileSize, "mRiffChunk.chunkEnd() <= size",
                     ZIRK_ERR_FILE_LOAD);
    *end = std::max<uint64_t>(uint64_t(head.size) + 8, sizeof(head));
    return ZIRK_OK;
}

// Reads the format version of the bank, the oldest format version with which the bank is compatible, and the models.
static ZIRK_RESULT readVersionAndModels(RuntimeBankModel &bank, File &file, uint32_t fileSize, uint64_t end)
{
    BankStream s(file, fileSize, 12, end); // begins after the 12 bytes that checkFormat() has read
    uint32_t compatVersion = 0;
    {
        const BankScope format{s, "FMT "};
        s.serialize(s.mVersion);
        compatVersion = s.mVersion;
        if (s.bytesLeft() >= 4)
            s.serialize(compatVersion);
    }
    ZIRK_REQUIRE(s.mResult == ZIRK_OK, s.mResult == ZIRK_ERR_NO_MEMORY ? s.mResult : ZIRK_ERR_FILE_LOAD);
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "BankLoader", "serializeBank",
             "fileversion = %d, compatVersion = %d (oldest = %d, newest = %d)\n", int(s.mVersion), int(compatVersion),
             int(kOldestBankVersion), int(kBankVersion));
    ZIRK_REQUIRE(s.mVersion >= kOldestBankVersion && compatVersion <= kBankVersion, ZIRK_ERR_FILE_VERSION);
    bank.serialize(s);
    switch (s.mResult)
    {
    case ZIRK_OK:
    case ZIRK_ERR_INTERNAL_FAULT:
    case ZIRK_ERR_NO_MEMORY:
    case ZIRK_ERR_PLUGIN_UNAVAILABLE:
    case ZIRK_ERR_BANK_LOADED:
        return s.mResult;
    default:
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "BankLoader", "serializeBank", "Received error %d during serialization\n",
                 int(s.mResult));
        return ZIRK_ERR_FILE_LOAD;
    }
}

// Stores the file from which the loader reads now, so that other threads can cancel the load. `file` is null when the
// load is done. Returns ZIRK_ERR_NOT_YET_READY if another thread has cancelled the load.
ZIRK_RESULT BankLoader::setFileBeingRead(RuntimeBankModel &bank, File *file)
{
    const CritScope lock(mLock);
    const bool isCancelled = mIsCancellingAll || bank.mIsLoadCancelled;
    mFile = isCancelled ? nullptr : file;
    mBankBeingRead = &bank;
    return isCancelled ? ZIRK_ERR_NOT_YET_READY : ZIRK_OK;
}

ZIRK_RESULT BankLoader::serializeBank(RuntimeBankModel &bank, ZIRK::System *system, BankLoader *loader)
{
    Owned<File> file;
    ZIRK_RESULT result = bank.mFile.createFile(system, &file);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    if (loader) // from now on, other threads can cancel the load
        ZIRK_REQUIRE(loader->setFileBeingRead(bank, file.get()) == ZIRK_OK, ZIRK_ERR_NOT_YET_READY);
    result = bank.mFile.openFile(*file);
    file->setFileCategory(FILE_CATEGORY_OTHER);
    uint32_t fileSize = 0;
    uint64_t end = 0;
    if (result == ZIRK_OK)
        result = file->getSize(&fileSize);
    if (result == ZIRK_OK)
        result = checkFormat(*file, fileSize, &end);
    if (result == ZIRK_OK)
        result = readVersionAndModels(bank, *file, fileSize, end);
    if (loader && loader->setFileBeingRead(bank, nullptr) != ZIRK_OK)
        result = ZIRK_ERR_NOT_YET_READY;
    file->close();
    return result;
}
