// Where the data of a bank come from, and how the engine reads them: the loader reads the whole file, sounds read one
// of the sample banks in it.
#pragma once
#include "container/string.h"
#include "model/waveform.h"
#include "zirk_common.h"

#include <atomic>

class File;
namespace ZIRK
{
class System;
}

// A plain record, so that it can travel with the command that loads the bank.
struct BankSource
{
    enum Location : uint32_t
    {
        File,
        Memory,      // a copy, which belongs to the bank
        MemoryPoint, // the host's own memory, which stays valid as long as the bank is loaded
        Custom       // the host's callbacks
    };

    Location location = File;
    const char *path = nullptr;
    const void *memory = nullptr;
    uint32_t length = 0; // of the memory
    struct
    {
        void *userData;
        int userDataLength; // above 0: userData is a copy, which belongs to the bank
        ZIRK_FILE_OPEN_CALLBACK open;
        ZIRK_FILE_CLOSE_CALLBACK close;
        ZIRK_FILE_READ_CALLBACK read;
        ZIRK_FILE_SEEK_CALLBACK seek;
    } custom = {};

    // Copies that a bank will own; null if there is no memory. If no bank takes a copy over, its maker calls
    // freeCopies.
    static void *copyMemory(const void *memory, uint32_t length);
    static void *copyUserData(const void *userData, int length);
    void freeCopies();
};

// The place of a sample bank in the bank's file.
struct SoundBankOffset
{
    uint32_t offset = 0;
    uint32_t length = 0;

    void serialize(BankStream &s) { s.serialize(offset, length); }
};

// The arguments of createSound for one sound. They point into the bank.
struct SoundInfo
{
    const char *nameOrData = "";
    ZIRK_MODE mode = 0;
    ZIRK_CREATESOUNDEXINFO exinfo = {};
};

class BankFile
{
public:
    // Who opens sounds. The engine remembers a sample bank by the ID that createSound has returned (samplebankguid).
    // Each user has its own copy of that ID, as users run on different threads. A host has none, as its sounds may
    // still be opening when the bank is unloaded.
    enum Opener
    {
        SampleThread,
        Streams,
        Host,
        OpenerCount = Host
    };

    BankFile() = default;
    ~BankFile();
    BankFile(const BankFile &) = delete;

    // Takes ownership of the copies in `source`, even if it fails. `key` decrypts the sample banks; null for none. It
    // must stay valid as long as the bank.
    ZIRK_RESULT setSource(const BankSource &source, const char *key);
    const BankSource &source() const { return mSource; }
    BankSource::Location location() const { return mSource.location; }
    // The bank's memory or user data through which the host opens sounds, or null. Identifies these sounds.
    const void *hostData() const;

    ZIRK_RESULT openFile(ZIRK::System *system, Owned<::File> *file) const;
    // Opens the file in two steps, so that another thread can cancel the second one.
    ZIRK_RESULT createFile(ZIRK::System *system, Owned<::File> *file) const;
    ZIRK_RESULT openFile(::File &file) const;
    // Makes the arguments of createSound. The bank must stay loaded until the sound is open, unless the host opens the
    // sound. `file` may be null. If it is an open file of the bank, the sound reads through it instead of opening its
    // own; it must stay open as long as the sound reads.
    ZIRK_RESULT getSoundInfo(::File *file, ZIRK_MODE mode, uint32_t soundBankIndex, uint32_t subsoundIndex,
                             Opener opener, SoundInfo *info) const;

    void serializeOffsets(BankStream &s);

private:
    class Callbacks;
    void useCallbacks(ZIRK_CREATESOUNDEXINFO *info) const;

    BankSource mSource;
    String mPath;
    Callbacks *mCallbacks = nullptr; // null unless the bank owns a copy of the host's user data
    const char *mKey = nullptr;
    DynamicArray<SoundBankOffset> mOffsets;
    mutable DynamicArray<ZIRK_GUID> mSampleBankIDs; // IDs of the sample banks, one for each user
};
