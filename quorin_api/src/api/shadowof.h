// The common base of the shadows that belong to a model: those of events, buses and VCAs.
#pragma once
#include "api/call.h"

template <Kind K, class Model> class ShadowOf : public Handled<K>
{
public:
    ShadowOf(Manager &manager, Model &model) : mManager(manager), mModel(model) {}
    ~ShadowOf() { mManager.mHandles.remove(*this); }

    Manager &manager() const { return mManager; }
    Model &model() const { return mModel; }

    ZIRK_RESULT getID(ZIRK_GUID &id)
    {
        id = mModel.mID;
        return ZIRK_OK;
    }
    ZIRK_RESULT getPath(char *path, int size, int *retrieved)
    {
        ZIRK_TRY(checkBuffer(path, size));
        return mManager.lookupPath(mModel.mID, path, size, retrieved);
    }

protected:
    Manager &mManager;
    Model &mModel;
};
