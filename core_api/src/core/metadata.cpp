// The tags of a sound. mTags has them in the order in which they were added. mTagsByName finds them by a key: tags with
// the same name have successive keys.
#include "core/metadata.h"
#include "runtime/firstfailure.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <cstring>

constexpr uint64_t kMaxBytes = 16 << 20; // limit for the memory of all tags of a sound

struct Metadata::Tag
{
    // The memory for a tag with `length` bytes of data.
    static uint64_t bytesFor(const char *name, uint32_t length) { return sizeof(Tag) + ZIRK_strlen(name) + length; }
    uint64_t bytes() const { return bytesFor(mName.get(), mLength); }
    bool hasName(const char *name) const { return ZIRK_strcmp(mName.get(), name) == 0; }
    ZIRK_RESULT setData(const void *data, uint32_t length, ZIRK_TAGDATATYPE type);
    void replaceData(OwnedArray<uint8_t> data);

    ZIRK_TAGTYPE mType = ZIRK_TAGTYPE_UNKNOWN;
    ZIRK_TAGDATATYPE mDataType = ZIRK_TAGDATATYPE_BINARY;
    OwnedArray<char> mName;
    OwnedArray<uint8_t> mData;
    OwnedArray<uint8_t> mOldData; // the previous data, which the host may still be using
    bool mIsReadByHost = false;   // the host has got the address of mData
    uint32_t mLength = 0;         // in bytes, with the terminator
    bool mUpdated = true;         // true until the host reads the tag
    bool mUnique = false;         // see addTag()
    // The next two fields are only valid in the first tag of each key: see tagKeyOf().
    int mSameKeyCount = 0;       // number of tags with that key
    bool mHasOtherNames = false; // some of these tags have different names
};

// Returns the key of the first tag with this name. The upper half of the key is a hash of the name, the lower half is
// 0. Further tags with the same hash have the keys after it.
static uint64_t tagKeyOf(const char *name)
{
    return uint64_t(keyHash(std::string_view(name))) << 32;
}

static uint32_t terminatorBytes(ZIRK_TAGDATATYPE type)
{
    switch (type)
    {
    case ZIRK_TAGDATATYPE_STRING:
    case ZIRK_TAGDATATYPE_UTF8:
        return 1;
    case ZIRK_TAGDATATYPE_UTF16:
    case ZIRK_TAGDATATYPE_UTF16BE:
        return 2;
    default:
        return 0;
    }
}

// Replaces the data, but keeps the old data until the host reads the tag again: a network stream may change the tag
// while the host still copies the old data.
void Metadata::Tag::replaceData(OwnedArray<uint8_t> data)
{
    if (mIsReadByHost)
        mOldData = std::move(mData);
    mData = std::move(data);
    mIsReadByHost = false;
}

ZIRK_RESULT Metadata::Tag::setData(const void *data, uint32_t length, ZIRK_TAGDATATYPE type)
{
    const uint64_t bytesWithTerminator = uint64_t(length) + terminatorBytes(type);
    ZIRK_REQUIRE(bytesWithTerminator <= UINT32_MAX, ZIRK_ERR_NO_MEMORY);
    if (type != mDataType || bytesWithTerminator != mLength || (length && std::memcmp(mData.get(), data, length) != 0))
    {
        OwnedArray<uint8_t> copy = makeArray<uint8_t>(bytesWithTerminator + 1);
        ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
        if (length)
            std::memcpy(copy.get(), data, length);
        replaceData(std::move(copy));
    }
    mDataType = type;
    mLength = uint32_t(bytesWithTerminator);
    mUpdated = true;
    return ZIRK_OK;
}

Metadata::~Metadata()
{
    for (Tag *tag : mTags)
        PoolDelete()(tag);
}

Metadata::Tag *Metadata::find(const char *name, const ZIRK_TAGTYPE *type, int index)
{
    const uint64_t key = tagKeyOf(name);
    const Tag *first = mTagsByName.get(key);
    // If all tags whose names have the same hash match, `index` can be added to the key. Otherwise, the matching tags
    // must be counted.
    const bool allTagsMatch = first && !first->mHasOtherNames && !type && first->hasName(name);
    uint32_t keyOffset = allTagsMatch ? uint32_t(std::exchange(index, 0)) : 0;
    for (; Tag *tag = mTagsByName.get(key + keyOffset); ++keyOffset)
        if ((!type || tag->mType == *type) && tag->hasName(name) && index-- == 0)
            return tag;
    return nullptr;
}

Metadata::Tag *Metadata::findUpdated(const char *name)
{
    while (mFirstUpdated < mTags.count() && !mTags[mFirstUpdated]->mUpdated)
        ++mFirstUpdated;
    for (int i = mFirstUpdated; i < mTags.count(); ++i)
        if (mTags[i]->mUpdated && (!name || mTags[i]->hasName(name)))
            return mTags[i];
    return nullptr;
}

// Adds a tag at the end of the list. The first tag of each key counts how many tags have this key.
ZIRK_RESULT Metadata::append(Owned<Tag> tag)
{
    const uint64_t key = tagKeyOf(tag->mName.get());
    tag->mSameKeyCount = 0;
    tag->mHasOtherNames = false;
    Tag *const existing = mTagsByName.get(key), *const first = existing ? existing : tag.get();
    ZIRK_TRY(mTags.ensureCapacity(mTags.count() + 1));
    ZIRK_TRY(mTagsByName.insert(key + uint32_t(first->mSameKeyCount), tag.get()));
    ++first->mSameKeyCount;
    first->mHasOtherNames |= !first->hasName(tag->mName.get());
    mBytes += tag->bytes();
    return mTags.pushBack(tag.release());
}

bool Metadata::hasRoomFor(ZIRK_TAGTYPE type, uint64_t bytes, const Tag *replaced)
{
    const bool hasNoCountLimit = type == ZIRK_TAGTYPE_PLAYLIST || type == ZIRK_TAGTYPE_MIDI;
    if (mBytes - (replaced ? replaced->bytes() : 0) + bytes <= kMaxBytes &&
        (replaced || hasNoCountLimit || mTags.count() < kMaxTags))
        return true;
    if (!std::exchange(mIsFull, true))
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "Metadata", "addTag", "Too many tags: those after the first %d are lost.\n",
                 mTags.count());
    return false;
}

ZIRK_RESULT Metadata::addTag(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                             ZIRK_TAGDATATYPE dataType, bool unique)
{
    ZIRK_REQUIRE(name && (data || !length), ZIRK_ERR_BAD_ARGUMENT);
    Tag *const existing = unique ? find(name, &type) : nullptr;
    if (!hasRoomFor(type, Tag::bytesFor(name, length), existing))
        return ZIRK_OK;
    if (existing)
    {
        mBytes -= existing->bytes();
        const ZIRK_RESULT result = existing->setData(data, length, dataType);
        mBytes += existing->bytes();
        mFirstUpdated = 0;
        return result;
    }
    Owned<Tag> tag = make<Tag>();
    ZIRK_REQUIRE(tag, ZIRK_ERR_NO_MEMORY);
    tag->mName.reset(ZIRK_strdup(name));
    ZIRK_REQUIRE(tag->mName, ZIRK_ERR_NO_MEMORY);
    tag->mType = type;
    tag->mUnique = unique;
    ZIRK_TRY(tag->setData(data, length, dataType));
    return append(std::move(tag));
}

ZIRK_RESULT Metadata::add(Metadata &other)
{
    FirstFailure result;
    for (Tag *&each : other.mTags)
    {
        Owned<Tag> tag(std::exchange(each, nullptr));
        Tag *const existing = tag->mUnique ? find(tag->mName.get(), nullptr) : nullptr;
        if (!existing)
        {
            result.note(append(std::move(tag)));
            continue;
        }
        mBytes += tag->mLength;
        mBytes -= existing->mLength;
        existing->replaceData(std::move(tag->mData));
        existing->mDataType = tag->mDataType;
        existing->mLength = tag->mLength;
        existing->mUpdated = true;
        mFirstUpdated = 0;
    }
    other.mTags.clear();
    other.mTagsByName.clear();
    other.mFirstUpdated = 0;
    other.mBytes = 0;
    return result;
}

bool Metadata::has(ZIRK_TAGTYPE type) const
{
    for (const Tag *tag : mTags)
        if (tag->mType == type)
            return true;
    return false;
}

void Metadata::getNumTags(int *count, int *updated) const
{
    int numUpdated = 0;
    for (const Tag *tag : mTags)
        numUpdated += tag->mUpdated;
    give(count, mTags.count());
    give(updated, numUpdated);
}

ZIRK_RESULT Metadata::getTag(const char *name, int index, ZIRK_TAG *tag)
{
    ZIRK_REQUIRE(tag, ZIRK_ERR_BAD_ARGUMENT);
    Tag *const found = index < 0               ? findUpdated(name)
                       : name                  ? find(name, nullptr, index)
                       : index < mTags.count() ? mTags[index]
                                               : nullptr;
    ZIRK_REQUIRE(found, ZIRK_ERR_TAG_MISSING);
    *tag = {found->mType, found->mDataType, found->mName.get(), found->mData.get(), found->mLength, found->mUpdated};
    found->mUpdated = false;
    found->mIsReadByHost = true;
    found->mOldData.reset();
    return ZIRK_OK;
}

void Metadata::markUpdated(const ZIRK_TAG &tag)
{
    for (Tag *each : mTags)
        each->mUpdated |= each->mData.get() == tag.data;
    mFirstUpdated = 0;
}
