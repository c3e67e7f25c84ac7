// The file of a bank. It may be on disk or in memory, or callbacks of the host may read it. The file contains the
// bank's models, which the bank loader reads, and sample banks (in names: sound banks), from which sounds read their
// samples later.
#pragma once
#include "container/string.h"
#include "model/waveform.h"
#include "zirk_common.h"

class File;
namespace ZIRK
{
class System;
}

// Where a bank's file is, as the host has said in its call.
struct BankSource
{
    enum Location : uint32_t
    {
        File,
        Memory,      // a copy of the host's memory. The bank owns the copy
        MemoryPoint, // the host's own memory, which the host must keep as long as the bank is loaded
        Custom       // the host's callbacks
    };

    Location location = File;
    const char *path = nullptr;   // only for File
    const void *memory = nullptr; // only for Memory and MemoryPoint
    uint32_t length = 0;          // size of `memory` in bytes
    struct                        // only for Custom
    {
        void *userData;
        int userDataLength; // if above 0, userData is a copy, which the bank owns
        ZIRK_FILE_OPEN_CALLBACK open;
        ZIRK_FILE_CLOSE_CALLBACK close;
        ZIRK_FILE_READ_CALLBACK read;
        ZIRK_FILE_SEEK_CALLBACK seek;
    } custom = {};

    // copyMemory and copyUserData copy data of the host for a bank, which will own the copy. They return null if there
    // is not enough memory. If the load fails before a bank owns the copy, call freeCopies().
    static void *copyMemory(const void *memory, uint32_t length);
    static void *copyUserData(const void *userData, int length);
    void freeCopies();
};

// Where a sample bank lies in the bank's file, in bytes.
struct SoundBankOffset
{
    uint32_t offset = 0;
    uint32_t length = 0;

    void serialize(BankStream &s) { s.serialize(offset, length); }
};

// The arguments of createSound for one sound of the bank. They contain pointers into the bank.
struct SoundInfo
{
    const char *nameOrData = "";
    ZIRK_MODE mode = 0;
    ZIRK_CREATESOUNDEXINFO exinfo = {};
};

class BankFile
{
public:
    // Who opens a sound. When createSound opens the first sound of a sample bank, it also returns the sample bank's ID
    // (samplebankguid). With that ID, further sounds open faster. Each opener has its own copy of the ID, because
    // openers run on different threads. Host has no copy: a sound of the host may still be opening when the bank is
    // unloaded, and createSound would then write the ID into freed memory.
    enum Opener
    {
        SampleThread,      // the ResourceLoader opens the sound, to load its samples
        Streams,           // the event runtime opens a stream
        Host,              // the host opens the sound with the arguments that the runtime has returned
        OpenerCount = Host // the number of openers that have a copy of the ID
    };

    BankFile() = default;
    ~BankFile();
    BankFile(const BankFile &) = delete;

    // Takes ownership of the copies in `source`, even if the call fails. `encryptionKey` decrypts the sample banks;
    // null if they aren't encrypted. The key must stay valid as long as the bank.
    ZIRK_RESULT setSource(const BankSource &source, const char *encryptionKey);
    const BankSource &source() const { return mSource; }
    BankSource::Location location() const { return mSource.location; }
    // Returns the address of the memory that contains the bank, or of the user data of the callbacks that read the
    // bank; null for a bank on disk. The engine uses this address to find sounds that the host itself has opened from
    // the bank (SystemI::isOpeningFrom).
    const void *hostData() const;

    ZIRK_RESULT openFile(ZIRK::System *engine, Owned<::File> *file) const; // opens the bank's file to read it
    // Instead of the openFile above, call createFile and then the openFile below, if another thread must be able to
    // cancel the opening.
    ZIRK_RESULT createFile(ZIRK::System *engine, Owned<::File> *file) const;
    ZIRK_RESULT openFile(::File &file) const;
    // Returns the arguments of createSound for a sound. The bank must stay loaded until the sound is open, except if
    // `opener` is Host. `file` is null or an open file of the bank, from which the sound then reads instead of opening
    // the file again. So `file` must stay open as long as the sound reads.
    ZIRK_RESULT getSoundInfo(::File *file, ZIRK_MODE mode, uint32_t soundBankIndex, uint32_t subsoundIndex,
                             Opener opener, SoundInfo *info) const;

    void serializeSoundBankOffsets(BankStream &s); // reads where the sample banks are in the file

private:
    class Callbacks;
    void setFileCallbacks(ZIRK_CREATESOUNDEXINFO *info) const; // lets a sound read through the host's callbacks

    BankSource mSource;
    String mPath;                                    // copy of the host's path; empty unless the bank is on disk
    Callbacks *mCallbacks = nullptr;                 // null unless the bank owns a copy of the host's user data
    const char *mEncryptionKey = nullptr;            // key of the sample banks; null if they are not encrypted
    DynamicArray<SoundBankOffset> mSoundBankOffsets; // positions of the sample banks
    mutable DynamicArray<ZIRK_GUID> mSampleBankIDs;  // for each sample bank, one copy for each opener
};
