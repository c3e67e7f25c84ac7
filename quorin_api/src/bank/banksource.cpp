// Opens the file of a bank, and tells sounds how to read their samples from this file.
#include "bank/banksource.h"

#include "file/file.h"
#include "runtime/debug.h"
#include "system/systemi.h"

void *BankSource::copyMemory(const void *memory, uint32_t length)
{
    void *copy = MemPool::global().allocAligned(length, 32);
    return copy ? std::memcpy(copy, memory, length) : nullptr;
}

void *BankSource::copyUserData(const void *userData, int length)
{
    void *copy = MemPool::global().alloc(uint64_t(length));
    return copy ? std::memcpy(copy, userData, size_t(length)) : nullptr;
}

void BankSource::freeCopies()
{
    if (location == Memory)
        MemPool::global().freeAligned(const_cast<void *>(std::exchange(memory, nullptr)));
    if (location == Custom && custom.userDataLength > 0)
        MemPool::global().free(std::exchange(custom.userData, nullptr));
}

// The host's file callbacks, with the bank's copy of their user data. A stream may continue to read after the bank was
// unloaded. So the copy is freed when the bank is unloaded and all files are closed: the bank has one reference, and
// each open file has one.
class BankFile::Callbacks : public RefCounted
{
public:
    explicit Callbacks(const BankSource &source) : mSource(source) {}
    ~Callbacks() { mSource.freeCopies(); }

    static ZIRK_RESULT open(const char *name, unsigned int *size, void **handle, void *data)
    {
        Callbacks *self = static_cast<Callbacks *>(data);
        const ZIRK_RESULT result = self->mSource.custom.open(name, size, handle, self->mSource.custom.userData);
        if (result == ZIRK_OK)
            self->addReference();
        return result;
    }
    // If the host's callback fails, the host may still use the copy of the user data, so the reference stays.
    static ZIRK_RESULT close(void *handle, void *data)
    {
        Callbacks *self = static_cast<Callbacks *>(data);
        const ZIRK_RESULT result = self->mSource.custom.close(handle, self->mSource.custom.userData);
        if (result == ZIRK_OK)
            deleteWhenUnused(self);
        return result;
    }
    static ZIRK_RESULT read(void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *data)
    {
        const auto &custom = static_cast<Callbacks *>(data)->mSource.custom;
        return custom.read(handle, buffer, size, bytesRead, custom.userData);
    }
    static ZIRK_RESULT seek(void *handle, unsigned int position, void *data)
    {
        const auto &custom = static_cast<Callbacks *>(data)->mSource.custom;
        return custom.seek(handle, position, custom.userData);
    }

private:
    BankSource mSource;
};

// Lets a sound read its data from a file that is already open. Several sounds may share the file, so each keeps its own
// position.
class SharedFile
{
public:
    static void setFileCallbacks(::File *file, ZIRK_CREATESOUNDEXINFO *info)
    {
        info->useropen = open;
        info->userclose = close;
        info->userread = read;
        info->userseek = seek;
        info->fileuserdata = file;
        info->fileblocksize = UINT32_MAX; // the sound needs no buffer of its own: the shared file has one
    }
    explicit SharedFile(::File *file) : mFile(file) {}

private:
    static ZIRK_RESULT open(const char *, unsigned int *size, void **handle, void *file)
    {
        Owned<SharedFile> shared = make<SharedFile>(static_cast<::File *>(file));
        ZIRK_ASSERT_TEXT(shared, "_memory", ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(shared->mFile->getSize(size));
        *handle = shared.release();
        return ZIRK_OK;
    }
    static ZIRK_RESULT close(void *handle, void *)
    {
        PoolDelete()(static_cast<SharedFile *>(handle));
        return ZIRK_OK;
    }
    static ZIRK_RESULT seek(void *handle, unsigned int position, void *)
    {
        static_cast<SharedFile *>(handle)->mPosition = position;
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(void *handle, void *buffer, unsigned int size, unsigned int *bytesRead, void *)
    {
        SharedFile &self = *static_cast<SharedFile *>(handle);
        uint32_t filePosition = 0;
        ZIRK_TRY(self.mFile->tell(&filePosition));
        if (filePosition != self.mPosition)
            ZIRK_TRY(self.mFile->goTo(self.mPosition));
        const ZIRK_RESULT result = self.mFile->read(buffer, 1, size, bytesRead);
        if (result == ZIRK_OK || result == ZIRK_ERR_FILE_EOF)
            self.mPosition += *bytesRead;
        return result;
    }

    ::File *const mFile;
    uint32_t mPosition = 0;
};

BankFile::~BankFile()
{
    if (mCallbacks)
        deleteWhenUnused(mCallbacks);
    else
        mSource.freeCopies();
}

const void *BankFile::hostData() const
{
    if (mSource.memory)
        return mSource.memory;
    return mCallbacks ? mCallbacks : mSource.custom.userData;
}

ZIRK_RESULT BankFile::setSource(const BankSource &source, const char *encryptionKey)
{
    mSource = source;
    mEncryptionKey = encryptionKey;
    if (source.location == BankSource::File)
    {
        ZIRK_TRY(mPath.set(source.path));
        mSource.path = mPath.text();
    }
    if (source.location == BankSource::Custom && source.custom.userDataLength > 0)
    {
        mCallbacks = make<Callbacks>(source).release();
        ZIRK_ASSERT_TEXT(mCallbacks, "_memory", ZIRK_ERR_NO_MEMORY);
    }
    return ZIRK_OK;
}

void BankFile::setFileCallbacks(ZIRK_CREATESOUNDEXINFO *info) const
{
    info->useropen = mCallbacks ? Callbacks::open : mSource.custom.open;
    info->userclose = mCallbacks ? Callbacks::close : mSource.custom.close;
    info->userread = mCallbacks ? Callbacks::read : mSource.custom.read;
    info->userseek = mCallbacks ? Callbacks::seek : mSource.custom.seek;
    info->fileuserdata = mCallbacks ? mCallbacks : mSource.custom.userData;
}

ZIRK_RESULT BankFile::createFile(ZIRK::System *engine, Owned<::File> *file) const
{
    SystemI *system;
    ZIRK_TRY(SystemI::validate(engine, &system, nullptr));
    ::File *created = nullptr;
    bool isNetwork = false;
    ZIRK_CREATESOUNDEXINFO info = {};
    info.cbsize = sizeof(info);
    switch (mSource.location)
    {
    case BankSource::File:
        ZIRK_TRY(system->createDiskFile(mSource.path, nullptr, &created, &isNetwork));
        break;
    case BankSource::Memory:
    case BankSource::MemoryPoint:
        ZIRK_ASSERT_TEXT(mSource.memory, "bankSource->memory.buffer", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(mSource.length > 0, "bankSource->memory.length > 0", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(system->createMemoryFile(&created));
        break;
    case BankSource::Custom:
        setFileCallbacks(&info);
        ZIRK_TRY(system->createDiskFile("", &info, &created, &isNetwork));
        break;
    default:
        return ZIRK_ERR_INTERNAL_FAULT;
    }
    file->reset(created);
    return ZIRK_OK;
}

ZIRK_RESULT BankFile::openFile(::File &file) const
{
    const bool isPath = mSource.location == BankSource::File;
    // For a bank in memory, File::open expects the memory's address in place of the name.
    const char *name = isPath ? mSource.path : mSource.memory ? static_cast<const char *>(mSource.memory) : "";
    const ZIRK_RESULT result = file.open(name, mSource.memory ? mSource.length : 0, 0, nullptr);
    if (result != ZIRK_OK && isPath)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "RuntimeBankModel", "openFile", "Failed to open file '%s'\n", name);
    return result;
}

ZIRK_RESULT BankFile::openFile(ZIRK::System *engine, Owned<::File> *file) const
{
    Owned<::File> created;
    ZIRK_TRY(createFile(engine, &created));
    const ZIRK_RESULT result = openFile(*created);
    ZIRK_REQUIRE(result == ZIRK_OK, result);
    *file = std::move(created);
    return ZIRK_OK;
}

ZIRK_RESULT BankFile::getSoundInfo(::File *file, ZIRK_MODE mode, uint32_t soundBankIndex, uint32_t subsoundIndex,
                                   Opener opener, SoundInfo *info) const
{
    ZIRK_ASSERT_TEXT(soundBankIndex < uint32_t(mSoundBankOffsets.count()), "bankIndex < mSoundBankOffsets.count()",
                     ZIRK_ERR_INTERNAL_FAULT);
    const SoundBankOffset &soundBank = mSoundBankOffsets[int(soundBankIndex)];
    *info = {};
    info->mode = mode;
    ZIRK_CREATESOUNDEXINFO &exinfo = info->exinfo;
    exinfo.cbsize = sizeof(exinfo);
    exinfo.length = soundBank.length;
    exinfo.fileoffset = soundBank.offset;
    exinfo.numsubsounds = 1;
    // The list of the subsounds to open. It contains a single index, which is encoded in the pointer itself.
    exinfo.inclusionlist = reinterpret_cast<int *>(uintptr_t(subsoundIndex) * 2 + 1);
    exinfo.suggestedsoundtype = ZIRK_SOUND_TYPE_QPK; // the format of sample banks
    exinfo.encryptionkey = mEncryptionKey;
    if (opener != Host) // with the sample bank's ID, createSound opens further sounds faster (see Opener)
        exinfo.samplebankguid = &mSampleBankIDs[int(soundBankIndex) * OpenerCount + opener];
    if (file)
    {
        SharedFile::setFileCallbacks(file, &exinfo);
        return ZIRK_OK;
    }
    switch (mSource.location)
    {
    case BankSource::File:
        info->nameOrData = mSource.path;
        return ZIRK_OK;
    case BankSource::Memory:
    case BankSource::MemoryPoint:
        ZIRK_ASSERT_TEXT(mSource.memory, "bankSource->memory.buffer", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_ASSERT_TEXT(uint64_t(soundBank.offset) + soundBank.length <= mSource.length,
                         "info->exinfo.fileoffset + info->exinfo.length <= (unsigned int)bankSource->memory.length",
                         ZIRK_ERR_FILE_LOAD);
        info->nameOrData = static_cast<const char *>(mSource.memory);
        // Encrypted sounds, and sounds that are decoded when they are opened, can't play directly from the bank's
        // memory.
        info->mode |= mode & ZIRK_CREATESAMPLE || mEncryptionKey ? ZIRK_OPENMEMORY : ZIRK_OPENMEMORY_POINT;
        return ZIRK_OK;
    default:
        setFileCallbacks(&exinfo);
        return ZIRK_OK;
    }
}

void BankFile::serializeSoundBankOffsets(BankStream &s)
{
    s.serialize(mSoundBankOffsets);
    s.require(mSampleBankIDs.resize(mSoundBankOffsets.count() * OpenerCount) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
}
