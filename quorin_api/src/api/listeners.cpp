// The listeners of a runtime: the positions in the game's world from which the players of the game hear the sound. The
// exported methods at the end of this file run the commands and getters above them, see api/call.h.
#include "api/attributes.h"
#include "api/initialstate.h"
#include "runtime/give.h"

#include <cmath>

namespace
{
ZIRK_RESULT checkListener(const Manager &manager, int index)
{
    if (index >= 0 && index < manager.mNumListeners)
        return ZIRK_OK;
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, nullptr, "setListenerAttributes",
             "Called with invalid listener index of %d. Index must be greater than or equal to 0 and less than current "
             "number of listeners (%d).\n",
             index, manager.mNumListeners);
    return ZIRK_ERR_BAD_ARGUMENT;
}

struct SetNumListeners : Command<"System::setNumListeners">
{
    int numListeners;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_ASSERT(numListeners >= 1 && numListeners <= 8, ZIRK_ERR_BAD_ARGUMENT);
        manager.mNumListeners = numListeners;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        ZIRK_TRY(manager.mSystem->set3DNumListeners(numListeners));
        return manager.mPlayback->mListeners.setCount(numListeners);
    }
};

struct SetListenerAttributes : Command<"System::setListenerAttributes">
{
    int index;
    ZIRK_3D_ATTRIBUTES attributes;
    ZIRK_VECTOR attenuationPosition; // from where the distances to events are measured
    bool hasAttenuationPosition;     // if false, distances are measured from the position in `attributes`

    // Returns whether a capture of this library version contains the argument. Captures contain the index since version
    // 1.06, and the attenuation position since version 2.01.
    bool hasArgument(int argument, uint32_t version) const
    {
        return argument == 1 || version >= (argument == 0 ? 0x00010600 : 0x00020100);
    }
    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_TRY(checkAttributes(attributes));
        if (hasAttenuationPosition)
            ZIRK_TRY(checkAttenuationPosition(attenuationPosition));
        ZIRK_TRY(checkListener(manager, index));
        Manager::ShadowListener &listener = manager.mListeners[index];
        listener.attributes = attributes;
        listener.attenuationPosition = hasAttenuationPosition ? attenuationPosition : attributes.position;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        PlaybackListener &listener = manager.mPlayback->mListeners[index];
        ZIRK_3D_ATTRIBUTES &current = listener.attributes;
        // The old `up` stays if the new one is parallel to `forward`.
        current = sanitizeAttributes(attributes, current.up);
        listener.attenuationPosition = sanitizePosition(attenuationPosition);
        listener.hasAttenuationPosition = hasAttenuationPosition;
        listener.hasChanged = listener.isPlaced = true; // isPlaced: the host has set the position
        return manager.mSystem->set3DListenerAttributes(index, &current.position, &current.velocity, &current.forward,
                                                        &current.up);
    }
};

ZIRK_RESULT setListenerAttributes(Manager &manager, int index, const ZIRK_3D_ATTRIBUTES &attributes,
                                  const ZIRK_VECTOR *attenuationPosition)
{
    return run<SetListenerAttributes>(manager.handle(), index, attributes,
                                      attenuationPosition ? *attenuationPosition : ZIRK_VECTOR{},
                                      attenuationPosition != nullptr);
}

ZIRK_RESULT getListenerAttributes(Manager &manager, int index, ZIRK_3D_ATTRIBUTES &attributes,
                                  ZIRK_VECTOR *attenuationPosition)
{
    ZIRK_TRY(checkListener(manager, index));
    attributes = manager.mListeners[index].attributes;
    give(attenuationPosition, manager.mListeners[index].attenuationPosition);
    return ZIRK_OK;
}

struct SetListenerWeight : Command<"System::setListenerWeight">
{
    int index;
    float weight;

    ZIRK_RESULT onCall(Manager &manager)
    {
        ZIRK_TRY(checkListener(manager, index));
        ZIRK_REQUIRE(std::isfinite(weight), ZIRK_ERR_BAD_FLOAT);
        ZIRK_ASSERT(weight >= 0.0f && weight <= 1.0f, ZIRK_ERR_BAD_ARGUMENT);
        manager.mListeners[index].weight = weight;
        return ZIRK_OK;
    }
    ZIRK_RESULT onUpdate(Manager &manager)
    {
        PlaybackListener &listener = manager.mPlayback->mListeners[index];
        listener.weight = weight;
        listener.hasChanged = true;
        return ZIRK_OK;
    }
};

ZIRK_RESULT getListenerWeight(Manager &manager, int index, float &weight)
{
    ZIRK_TRY(checkListener(manager, index));
    weight = manager.mListeners[index].weight;
    return ZIRK_OK;
}
} // namespace

void printListeners(CommandPrinter &printer, const Manager &manager)
{
    if (manager.mNumListeners != 1)
        print<SetNumListeners>(printer, manager.handle(), manager.mNumListeners);
    for (int i = 0; i < manager.mNumListeners; ++i)
    {
        const Manager::ShadowListener &listener = manager.mListeners[i];
        const ZIRK_VECTOR &attenuationPosition = listener.attenuationPosition, &position = listener.attributes.position;
        const bool hasAttenuationPosition =
            std::memcmp(&attenuationPosition, &position, sizeof(attenuationPosition)) != 0;
        print<SetListenerAttributes>(printer, manager.handle(), i, listener.attributes, attenuationPosition,
                                     hasAttenuationPosition);
        if (listener.weight != 1)
            print<SetListenerWeight>(printer, manager.handle(), i, listener.weight);
    }
}

ZIRK_RESULT Quorin::System::setNumListeners(int numlisteners)
{
    return CALL(SetNumListeners, numlisteners);
}
ZIRK_RESULT Quorin::System::getNumListeners(int *numListeners)
{
    return CALL(getMember<&Manager::mNumListeners>, numListeners);
}
ZIRK_RESULT Quorin::System::setListenerAttributes(int index, const ZIRK_3D_ATTRIBUTES *attributes,
                                                  const ZIRK_VECTOR *attenuationposition)
{
    return CALL(::setListenerAttributes, index, attributes, attenuationposition);
}
ZIRK_RESULT Quorin::System::getListenerAttributes(int index, ZIRK_3D_ATTRIBUTES *attributes,
                                                  ZIRK_VECTOR *attenuationposition)
{
    give(attenuationposition, {}); // in case the call fails
    return CALL(::getListenerAttributes, index, attributes, attenuationposition);
}
ZIRK_RESULT Quorin::System::setListenerWeight(int index, float weight)
{
    return CALL(SetListenerWeight, index, weight);
}
ZIRK_RESULT Quorin::System::getListenerWeight(int index, float *weight)
{
    return CALL(::getListenerWeight, index, weight);
}
