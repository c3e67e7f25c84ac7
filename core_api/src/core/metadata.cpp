#include "core/metadata.h"
#include "runtime/give.h"
#include "runtime/strings.h"

#include <cstring>

struct Metadata::Tag : ListNode<Metadata::Tag>
{
    ZIRK_RESULT setData(const void *data, uint32_t length, ZIRK_TAGDATATYPE type);
    void replaceData(OwnedArray<uint8_t> data);

    ZIRK_TAGTYPE mType = ZIRK_TAGTYPE_UNKNOWN;
    ZIRK_TAGDATATYPE mDataType = ZIRK_TAGDATATYPE_BINARY;
    OwnedArray<char> mName;
    OwnedArray<uint8_t> mData;
    OwnedArray<uint8_t> mOldData; // that a reader may still look at
    bool mIsGiven = false;        // a reader has the address of mData
    uint32_t mLength = 0;         // with the terminator
    bool mUpdated = true;
    bool mUnique = false;
};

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

// A stream brings new data at any moment, also while the host copies the old.
void Metadata::Tag::replaceData(OwnedArray<uint8_t> data)
{
    if (mIsGiven)
        mOldData = std::move(mData);
    mData = std::move(data);
    mIsGiven = false;
}

ZIRK_RESULT Metadata::Tag::setData(const void *data, uint32_t length, ZIRK_TAGDATATYPE type)
{
    const uint64_t total = uint64_t(length) + terminatorBytes(type);
    ZIRK_REQUIRE(total <= UINT32_MAX, ZIRK_ERR_NO_MEMORY);
    if (type != mDataType || total != mLength || (length && std::memcmp(mData.get(), data, length) != 0))
    {
        OwnedArray<uint8_t> copy = makeArray<uint8_t>(total + 1);
        ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
        if (length)
            std::memcpy(copy.get(), data, length);
        replaceData(std::move(copy));
    }
    mDataType = type;
    mLength = uint32_t(total);
    mUpdated = true;
    return ZIRK_OK;
}

Metadata::~Metadata()
{
    for (auto tag = mTags.begin(); tag.isValid();)
        PoolDelete()(tag.removeAndAdvance());
}

Metadata::Tag *Metadata::find(const char *name, const ZIRK_TAGTYPE *type)
{
    for (Tag *tag : mTags)
        if (ZIRK_strcmp(tag->mName.get(), name) == 0 && (!type || tag->mType == *type))
            return tag;
    return nullptr;
}

ZIRK_RESULT Metadata::addTag(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                             ZIRK_TAGDATATYPE dataType, bool unique)
{
    ZIRK_REQUIRE(name && (data || !length), ZIRK_ERR_BAD_ARGUMENT);
    if (Tag *tag = unique ? find(name, &type) : nullptr)
        return tag->setData(data, length, dataType);
    Owned<Tag> tag = make<Tag>();
    ZIRK_REQUIRE(tag, ZIRK_ERR_NO_MEMORY);
    tag->mName.reset(ZIRK_strdup(name));
    ZIRK_REQUIRE(tag->mName, ZIRK_ERR_NO_MEMORY);
    tag->mType = type;
    tag->mUnique = unique;
    ZIRK_TRY(tag->setData(data, length, dataType));
    return mTags.pushBack(tag.release());
}

void Metadata::add(Metadata &other)
{
    for (auto next = other.mTags.begin(); next.isValid();)
    {
        Owned<Tag> tag(next.removeAndAdvance());
        Tag *const known = tag->mUnique ? find(tag->mName.get(), nullptr) : nullptr;
        if (!known)
        {
            mTags.pushBack(tag.release());
            continue;
        }
        known->replaceData(std::move(tag->mData));
        known->mDataType = tag->mDataType;
        known->mLength = tag->mLength;
        known->mUpdated = true;
    }
}

void Metadata::getNumTags(int *count, int *updated) const
{
    int all = 0, fresh = 0;
    for (const Tag *tag : mTags)
    {
        ++all;
        fresh += tag->mUpdated;
    }
    give(count, all);
    give(updated, fresh);
}

ZIRK_RESULT Metadata::getTag(const char *name, int index, ZIRK_TAG *tag)
{
    ZIRK_REQUIRE(tag, ZIRK_ERR_BAD_ARGUMENT);
    for (Tag *each : mTags)
    {
        if (name && ZIRK_strcmp(each->mName.get(), name) != 0)
            continue;
        if (index < 0 ? !each->mUpdated : index-- != 0)
            continue;
        *tag = {each->mType, each->mDataType, each->mName.get(), each->mData.get(), each->mLength, each->mUpdated};
        each->mUpdated = false;
        each->mIsGiven = true;
        each->mOldData.reset();
        return ZIRK_OK;
    }
    return ZIRK_ERR_TAG_MISSING;
}

void Metadata::markUpdated(const ZIRK_TAG &tag)
{
    for (Tag *each : mTags)
        each->mUpdated |= each->mData.get() == tag.data;
}
