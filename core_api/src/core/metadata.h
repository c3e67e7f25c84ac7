// The tags of a sound: titles, artists, the name of what a network stream is playing. The sound's codec owns this list.
#pragma once
#include "container/map.h"
#include "runtime/memory.h"
#include "zirk_common.h"

class Metadata
{
public:
    // The limit on the number of tags. It doesn't hold for playlists, and for MIDI files, whose lyrics are tags.
    static constexpr int kMostTags = 1000;

    ~Metadata();

    // Text gets a terminator, which counts towards the tag's length. A `unique` tag replaces the tag of the same name
    // and type. Tags beyond the limits on number and memory are dropped, since a radio station may send new tags for
    // ever.
    ZIRK_RESULT addTag(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                       ZIRK_TAGDATATYPE dataType, bool unique);
    // Moves all tags of `other` into this list. A unique tag replaces the tag of the same name.
    ZIRK_RESULT add(Metadata &other);

    bool has(ZIRK_TAGTYPE type) const;
    // Either pointer may be null. A tag counts as updated until it is read.
    void getNumTags(int *count, int *updated) const;
    // Gets the tag at `index` among the tags called `name`, or among all tags when `name` is null. With an `index`
    // below 0, gets the first updated tag. The data stays valid until this tag is asked for again, even when a stream
    // changes the tag meanwhile.
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG *tag);
    // Makes a tag count as updated again, as if it had not been read.
    void markUpdated(const ZIRK_TAG &tag);

private:
    struct Tag;
    Tag *find(const char *name, const ZIRK_TAGTYPE *type, int index = 0);
    Tag *findUpdated(const char *name);
    ZIRK_RESULT append(Owned<Tag> tag);
    bool hasRoomFor(ZIRK_TAGTYPE type, uint64_t bytes, const Tag *replaced);

    DynamicArray<Tag *> mTags; // owned
    // The key is a hash of the name, regardless of case, and the tag's number among those of that name: see tagKeyOf().
    Map<uint64_t, Tag *> mTagsByName;
    int mFirstUpdated = 0; // all tags before this index have been read
    uint64_t mBytes = 0;   // memory of all tags, without the allocator's overhead
    bool mIsFull = false;
};
