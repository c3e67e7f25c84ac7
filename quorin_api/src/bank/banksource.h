// Where the bytes of a bank come from, and how the engine gets at them: the whole file for the loader, and the sample
// banks that lie in it for sounds.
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
        MemoryPoint, // the host's own, which it keeps as long as the bank is there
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

    // Copies that a bank will own; null when there is no room. Whoever made one gives it back if no bank takes it.
    static void *copyMemory(const void *memory, uint32_t length);
    static void *copyUserData(const void *userData, int length);
    void freeCopies();
};

// Of a sample bank in the bank's file.
struct SoundBankOffset
{
    uint32_t offset = 0;
    uint32_t length = 0;

    void serialize(BankStream &s) { s.values(offset, length); }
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
    // Who opens sounds. The engine keeps the name of a sample bank in a place that each of them has for itself. A host
    // has none, as its sounds may still open when the bank has gone.
    enum User
    {
        SampleThread,
        Streams,
        Host,
        UserCount = Host
    };

    BankFile() = default;
    ~BankFile();
    BankFile(const BankFile &) = delete;

    // Takes the copies over, even if it fails. `key` deciphers the sample banks; null for none. It stays valid as long
    // as the bank.
    ZIRK_RESULT setSource(const BankSource &source, const char *key);
    const BankSource &source() const { return mSource; }
    BankSource::Location location() const { return mSource.location; }
    // What the bank owns of that with which a host opens sounds, or null.
    const void *hostData() const;

    ZIRK_RESULT openFile(ZIRK::System *system, Owned<::File> *file) const;
    // The same in two steps, so that another thread can make an end of the second one.
    ZIRK_RESULT createFile(ZIRK::System *system, Owned<::File> *file) const;
    ZIRK_RESULT openFile(::File &file) const;
    // For createSound; the bank has to stay until the sound is open, but for a host's. `file`, an open file of the
    // bank, saves opening it again, and has to stay as long as the sound reads. It may be null.
    ZIRK_RESULT getSoundInfo(::File *file, ZIRK_MODE mode, uint32_t soundBankIndex, uint32_t subsoundIndex, User user,
                             SoundInfo *info) const;

    void serializeOffsets(BankStream &s);

private:
    class Callbacks;
    void useCallbacks(ZIRK_CREATESOUNDEXINFO *info) const;

    BankSource mSource;
    String mPath;
    Callbacks *mCallbacks = nullptr; // for a host whose user data we hold
    const char *mKey = nullptr;
    DynamicArray<SoundBankOffset> mOffsets;
    mutable DynamicArray<ZIRK_GUID> mNames; // of the sample banks, for each user
};
