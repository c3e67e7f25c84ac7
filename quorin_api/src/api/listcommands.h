// Gives the host a list of objects. A capture contains one command for the host's request, and one command for each
// item of the list. If the host asks for the number of items, the capture contains a CountCommand.
#pragma once
#include "api/call.h"

template <CommandName Name> struct CountCommand : Command<Name>
{
    int count;
};
template <CommandName Name> struct ListCommand : Command<Name>
{
    int capacity; // of the host's array
    int count;    // how many items the array received
};
template <CommandName Name> struct ListItemCommand : Command<Name>
{
    int index;     // in the host's array
    uint32_t item; // the object's handle
};

// Writes the handles of the objects into the host's array, as many as fit. `each(step)` must call `step` with every
// object. `owner` is the handle of the object to which the list belongs. `List` and `Item` are the commands for
// captures.
template <class List, class Item, class Handle, class Each>
ZIRK_RESULT giveList(uint32_t owner, Handle **array, int capacity, int *count, Each each)
{
    ZIRK_ASSERT(array, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(capacity >= 0, ZIRK_ERR_BAD_ARGUMENT);
    int writtenCount = 0;
    each(
        [&](const HandleTarget &object)
        {
            if (writtenCount < capacity)
                array[writtenCount++] = hostPointerOf<Handle>(object.mHandle);
        });
    give(count, writtenCount);
    ZIRK_TRY(addToCaptures<List>(owner, capacity, writtenCount));
    for (int i = 0; i < writtenCount; ++i)
        ZIRK_TRY(addToCaptures<Item>(owner, i, handleOf(array[i])));
    return ZIRK_OK;
}
