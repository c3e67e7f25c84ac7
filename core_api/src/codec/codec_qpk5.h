// Sample banks (QPK files): many sounds in one file, all in the same format. This codec reads only the bank's headers.
// Another codec decodes the sounds: mDecoder for streams and for sounds that are decoded when they are loaded, and a
// codec from a pool for compressed samples.
#pragma once
#include "codec/qpk5_cache.h"

class CodecQPK5 final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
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
    ZIRK_RESULT readBankHeaders(bool withNames);
    ZIRK_RESULT applyInclusionList(ZIRK_CREATESOUNDEXINFO *exinfo);
    int bankIndex(int subsound) const { return mInclusion ? mInclusion[subsound] : subsound; }
    bool hasSubSound(int subsound) const { return subsound >= 0 && subsound < numsubsounds; }

    QPK5CacheEntry *cacheFetch(const ZIRK_GUID &guid);
    ZIRK_RESULT cacheAdd(QPK5CacheEntry *entry);
    bool cacheRemove(QPK5CacheEntry *entry); // true when the caller was the last user, and has to free the entry

    QPK5CacheEntry *mCache = nullptr; // the bank's headers, shared with other sounds
    // The index of each subsound in the bank; null without ZIRK_CREATESOUNDEXINFO::inclusionlist.
    OwnedArray<int> mInclusion;
    uint32_t mSamplesLeft = 0; // frames of the current subsound that were not decoded yet
};
