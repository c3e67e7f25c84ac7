// The sounds of a bank that a host can find by a key: a text that the author has chosen. The host plays these sounds in
// programmer instruments, which ask the host for their sound. All sounds of the table are in one sample bank.
#pragma once
#include "bank/index24.h"
#include "model/bankstream.h"
#include "runtime/hash.h"

class SoundTable
{
public:
    enum Mode : uint32_t // how the sounds are opened
    {
        Stream = 1,
        Sample = 2,
        CompressedSample = 4
    };

    // Returns the hash of a key. The table contains and finds only hashes, not the texts.
    static uint64_t hashKey(const char *text)
    {
        uint32_t low = 0, high = 0;
        hashlittle2(text, uint32_t(std::strlen(text)), &low, &high);
        return uint64_t(high) << 32 | low;
    }
    // Returns the index in the sample bank of the sound whose key has this hash, or -1.
    int find(uint64_t keyHash) const
    {
        const uint64_t *found = std::lower_bound(mKeys.begin(), mKeys.end(), keyHash);
        return found != mKeys.end() && *found == keyHash ? int(mIndices[int(found - mKeys.begin())]) : -1;
    }

    void serialize(BankStream &s)
    {
        s.serialize(mSoundBankIndex);
        s.serializePacked(mKeys);
        s.serializePacked(mIndices);
        s.serializeSince(124, mModeFlags);
        s.check(mKeys.count() == mIndices.count(), "mKeys.count() == mIndices.count()");
    }

    uint32_t mSoundBankIndex = 0; // which of the bank's sample banks contains the sounds
    uint32_t mModeFlags = 0;      // bits of Mode, for all sounds

private:
    DynamicArray<uint64_t> mKeys;   // hashes of the keys, ascending
    DynamicArray<Index24> mIndices; // for each key, the index of its sound in the sample bank
};
