// Sample banks: many sounds in one file, all in the same format. This codec reads the bank's headers. A decoder for the
// bank's format reads the sounds: mDecoder when they are streamed or decoded into memory, a decoder from a pool when
// they play as compressed samples.
#pragma once
#include "codec/qpk5_cache.h"

class CodecQPK5 final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int size, unsigned int *read);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT positionType);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format);
    ZIRK_RESULT resetInternal();
    ZIRK_RESULT canPointInternal();
    ZIRK_RESULT getMetaDataInternal(int subsound, const void **data, uint32_t *length);

private:
    ZIRK_RESULT readHeader(QPK5Header *header);
    ZIRK_RESULT readBank(bool withNames);
    ZIRK_RESULT include(ZIRK_CREATESOUNDEXINFO *exinfo);
    int bankIndex(int subsound) const { return mInclusion ? mInclusion[subsound] : subsound; }
    bool hasSubSound(int subsound) const { return subsound >= 0 && subsound < numsubsounds; }

    QPK5CacheEntry *cacheFetch(const ZIRK_GUID &guid);
    ZIRK_RESULT cacheAdd(QPK5CacheEntry *entry);
    bool cacheRemove(QPK5CacheEntry *entry); // true for the last user, who has to free the entry

    QPK5CacheEntry *mCache = nullptr;
    OwnedArray<int> mInclusion; // for each subsound its index in the bank; null when no sound of the bank is left out
    uint32_t mSamplesLeft = 0;  // frames of the current subsound that are still to be decoded
};
