// Lists that a host requests, and what a capture records of them: the count, the list, and each item that has a handle.
#pragma once
#include "api/call.h"

template <CommandName Name> struct CountCommand : Command<Name>
{
    int count;
};
template <CommandName Name> struct ListCommand : Command<Name>
{
    int capacity;
    int count;
};
template <CommandName Name> struct ListItemCommand : Command<Name>
{
    int index;
    uint32_t item;
};

// If the host asks for no count, the rest of the array is set to null, which marks the end.
template <class Handle> void finishList(Handle **array, int capacity, int written, int *count)
{
    if (count)
        *count = written;
    else
        std::fill(array + written, array + capacity, nullptr);
}

// Writes the handles of as many objects as fit. `each` calls a step with one object after the other.
template <class List, class Item, class Handle, class Each>
ZIRK_RESULT giveList(uint32_t owner, Handle **array, int capacity, int *count, Each each)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity >= 0, ZIRK_ERR_BAD_ARGUMENT);
    int written = 0;
    each(
        [&](const HandleTarget &object)
        {
            if (written < capacity)
                array[written++] = objectOf<Handle>(object.mHandle);
        });
    finishList(array, capacity, written, count);
    ZIRK_TRY(addToCaptures<List>(owner, capacity, written));
    for (int i = 0; i < written; ++i)
        ZIRK_TRY(addToCaptures<Item>(owner, i, handleOf(array[i])));
    return ZIRK_OK;
}
