// The tags of a sound: titles, artists, names of what a network stream plays. Its codec owns the list.
#pragma once
#include "container/map.h"
#include "runtime/memory.h"
#include "zirk_common.h"

class Metadata
{
public:
    // Playlists and songs with lyrics may have any number; nothing else has more than these.
    static constexpr int kMostTags = 1000;

    ~Metadata();

    // Text gets a terminator behind it, which counts. A `unique` tag takes the place of the one of its name and type.
    // What goes beyond the limit on their number or memory is left out: a station may send tags for ever.
    ZIRK_RESULT addTag(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                       ZIRK_TAGDATATYPE dataType, bool unique);
    // Moves all tags of `other` here. A unique one takes the place of the one of its name.
    ZIRK_RESULT add(Metadata &other);

    bool has(ZIRK_TAGTYPE type) const;
    // Either may be null. A tag is updated until it is read.
    void getNumTags(int *count, int *updated) const;
    // The tag at `index` among those of `name`, or among all when it is null; below 0 the first updated one.
    // What `tag` points to stays until this tag is asked for again, even when a stream changes it meanwhile.
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG *tag);
    // As if nobody had read it.
    void markUpdated(const ZIRK_TAG &tag);

private:
    struct Tag;
    Tag *find(const char *name, const ZIRK_TAGTYPE *type, int index = 0);
    Tag *findUpdated(const char *name);
    ZIRK_RESULT append(Owned<Tag> tag);
    bool hasRoomFor(ZIRK_TAGTYPE type, uint64_t bytes, const Tag *replaced);

    DynamicArray<Tag *> mTags; // owned
    // By name, whatever its case, and by their order among those of that name.
    Map<uint64_t, Tag *> mTagsByName;
    int mFirstUpdated = 0; // none before it is
    uint64_t mBytes = 0;   // of the tags, but for what the allocator adds
    bool mIsFull = false;
};
