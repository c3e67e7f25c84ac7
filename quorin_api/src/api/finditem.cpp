// Finds objects by their IDs.
#include "api/finditem.h"

template <class Model> static Model *findModel(Manager &manager, const ZIRK_GUID &id)
{
    const CritScope lock(manager.mModels.mLock);
    return manager.mModels.get(Ref<Model>(id));
}

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowEventDescription **event)
{
    EventModel *model = findModel<EventModel>(manager, id);
    // mAPIData is null if the load of the event's bank has just failed.
    ZIRK_REQUIRE(model && model->mAPIData, ZIRK_ERR_NOT_FOUND);
    return ShadowEventDescription::get(manager, *model, event);
}

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBus **bus)
{
    BusModel *model = findModel<BusModel>(manager, id);
    ZIRK_REQUIRE(model && model->isGlobal(), ZIRK_ERR_NOT_FOUND); // a bus that isn't global is a track of an event
    return ShadowBus::get(manager, *model, bus);
}

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowVCA **vca)
{
    VCAModel *model = findModel<VCAModel>(manager, id);
    ZIRK_REQUIRE(model, ZIRK_ERR_NOT_FOUND);
    return ShadowVCA::get(manager, *model, vca);
}

ZIRK_RESULT findItem(Manager &manager, const ZIRK_GUID &id, ShadowBank **bank)
{
    const RuntimeBankModel *model = manager.findBank(id);
    ZIRK_REQUIRE(model, ZIRK_ERR_NOT_FOUND);
    *bank = model->mShadow;
    return ZIRK_OK;
}
