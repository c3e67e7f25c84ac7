// The host's side of what has an ID; made when it is wanted first. ZIRK_ERR_NOT_FOUND when no bank has brought it.
#pragma once
#include "api/shadowbus.h"
#include "api/shadowevent.h"

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowEventDescription **event);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBus **bus);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowVCA **vca);
ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBank **bank);

template <class Shadow> ZIRK_RESULT findHandle(Manager &manager, const ZIRK_GUID &id, uint32_t &handle)
{
    Shadow *shadow;
    ZIRK_TRY(findItem(manager, id, &shadow));
    handle = shadow->mHandle;
    return ZIRK_OK;
}
