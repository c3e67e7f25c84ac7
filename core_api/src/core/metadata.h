// The tags of a sound, such as title and artist, or the name of the song that a network stream is playing. The sound's
// codec owns this list.
#pragma once
#include "container/map.h"
#include "runtime/memory.h"
#include "zirk_common.h"

class Metadata
{
public:
    // The highest number of tags. Playlists and MIDI files may have more: their entries and lyrics are tags.
    static constexpr int kMaxTags = 1000;

    ~Metadata();

    // Adds a tag with a copy of the data. Text gets a terminator, which counts in the tag's length. A `unique` tag
    // replaces the tag of the same name and type. If there are too many tags, or they need too much memory, drops the
    // new tag and still returns ZIRK_OK: a radio station may send new tags for ever.
    ZIRK_RESULT addTag(ZIRK_TAGTYPE type, const char *name, const void *data, uint32_t length,
                       ZIRK_TAGDATATYPE dataType, bool unique);
    // Moves all tags of `other` into this list. A unique tag replaces the tag of the same name.
    ZIRK_RESULT add(Metadata &other);

    // Whether there is a tag of this type.
    bool has(ZIRK_TAGTYPE type) const;
    // Gets the number of all tags, and in `updated` the number of tags that the host has not read since they were added
    // or changed. Either pointer may be null.
    void getNumTags(int *count, int *updated) const;
    // Gets the tag at `index` among the tags called `name`, or among all tags when `name` is null. With an `index`
    // below 0, gets the first updated tag. The returned data stays valid until the next call for the same tag, even
    // when a stream changes the tag meanwhile.
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG *tag);
    // Marks a tag as updated again, as if the host had not read it.
    void markUpdated(const ZIRK_TAG &tag);

private:
    struct Tag;
    // Returns the tag at `index` among those with this name and, if `type` isn't null, with this type; null if there is
    // none.
    Tag *find(const char *name, const ZIRK_TAGTYPE *type, int index = 0);
    // Returns the first updated tag with this name, or of all tags when `name` is null; null if there is none.
    Tag *findUpdated(const char *name);
    ZIRK_RESULT append(Owned<Tag> tag);
    // Whether a tag can be added, or can replace `replaced`, within the limits on number and memory. Logs the first
    // refusal.
    bool hasRoomFor(ZIRK_TAGTYPE type, uint64_t bytes, const Tag *replaced);

    DynamicArray<Tag *> mTags; // owned
    // The key consists of a hash of the name, and the tag's index among the tags with that hash: see tagKeyOf().
    Map<uint64_t, Tag *> mTagsByName;
    int mFirstUpdated = 0; // all tags before this index have been read
    uint64_t mBytes = 0;   // memory of all tags, without the allocator's overhead
    bool mIsFull = false;  // at least one tag was refused; the log contains a warning
};
