// Sample banks (QPK files): many sounds in one file, all in the same format. This codec reads only the bank's headers.
// Another codec decodes the sounds: mDecoder, for streams and for sounds that are decoded when they are loaded. Sounds
// that stay compressed in memory are decoded while they play, by codecs from the system's pools.
#pragma once
#include "codec/qpk5_cache.h"

class CodecQPK5 final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION_EX.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT closeInternal();
    ZIRK_RESULT readInternal(void *buffer, unsigned int frames, unsigned int *framesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT positionType);
    ZIRK_RESULT soundCreateInternal(int subsound, ZIRK_SOUND *sound);
    ZIRK_RESULT getWaveFormatInternal(int subsound, ZIRK_CODEC_WAVEFORMAT *format);
    ZIRK_RESULT resetInternal();
    ZIRK_RESULT canPointInternal();
    ZIRK_RESULT getMetaDataInternal(int subsound, const void **data, uint32_t *length);

private:
    // Reads the header at the start of the bank. Fails when this codec can't play the bank.
    ZIRK_RESULT readHeader(QPK5Header *header);
    // Sets mCache: finds the bank's headers in the cache, or reads them from the file.
    ZIRK_RESULT readBankHeaders(bool withNames);
    ZIRK_RESULT applyInclusionList(ZIRK_CREATESOUNDEXINFO *exinfo);
    // Returns the index in the bank for a subsound of this codec: see mInclusion.
    int indexInBank(int subsound) const { return mInclusion ? mInclusion[subsound] : subsound; }
    bool hasSubSound(int subsound) const { return subsound >= 0 && subsound < numsubsounds; }

    // Finds the headers of the bank with this GUID and adds a reference to them. Null when the bank is not in the
    // cache.
    QPK5CacheEntry *cacheFetch(const ZIRK_GUID &guid);
    // Adds the headers of a bank to the cache, with one reference.
    ZIRK_RESULT cacheAdd(QPK5CacheEntry *cache);
    // Removes a reference. Returns true if this was the last one: then the entry is no longer in the cache, and the
    // caller has to free it.
    bool cacheRemove(QPK5CacheEntry *cache);

    QPK5CacheEntry *mCache = nullptr; // the bank's headers: an entry of the cache, shared with other sounds
    // The index in the bank for each subsound; null without ZIRK_CREATESOUNDEXINFO::inclusionlist.
    OwnedArray<int> mInclusion;
    uint32_t mSamplesLeft = 0; // in frames: the part of the current subsound that was not decoded yet
};
