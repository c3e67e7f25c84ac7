// Finds the shadow of an object by the object's ID. Creates the shadow on the first request. Fails with
// ZIRK_ERR_NOT_FOUND if no loaded bank contains the object.
#pragma once
#include "api/shadowbus.h"
#include "api/shadowevent.h"

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowEventDescription **event);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBus **bus);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowVCA **vca);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBank **bank);

// Like findItem, but returns the handle that the host gets for the object.
template <class Shadow> ZIRK_RESULT findHandle(Manager &manager, const ZIRK_GUID &id, uint32_t &handle)
{
    Shadow *shadow;
    ZIRK_TRY(findItem(manager, id, &shadow));
    handle = shadow->mHandle;
    return ZIRK_OK;
}
