// Live update: applies changed models to buses, to global parameters and to events that play.
#include "event/playbacksystem.h"
#include "instrument/playlistorder.h"
#include "model/registry.h"
#include "playback/bus.h"
#include "runtime/firstfailure.h"

ZIRK_RESULT PlaybackSystem::hotswapModels(const HotSwapLookup &lookup)
{
    FirstFailure result;
    result.note(hotswapBuses(lookup));
    result.note(hotswapGlobalParameters(lookup));
    result.note(mPlaylistOrders.hotswapModels(lookup));

    // Nested events are updated by their instruments. Events that are created from now on already use the new models.
    LocalArray<EventContainer *, 64> containers; // copied, because new events may add containers
    eachContainer([&](EventContainer &container) { result.note(containers.pushBack(&container)); });
    eachRootEvent([&](EventInstance &event) { result.note(event.hotswapModels(lookup)); });

    // If the maximum number of events on a bus is lower now, makeRoom stops those that are too many.
    for (auto *list : {&mInputBuses, &mGlobalBuses})
        for (BusInstance *bus : *list)
            result.note(makeRoom(/*newEvents*/ 0, [&] { return limitOf(*bus, nullptr); }));
    for (EventContainer *container : containers)
        result.note(container->hotswapModels(lookup));
    return result;
}

ZIRK_RESULT PlaybackSystem::hotswapGlobalParameters(const HotSwapLookup &lookup)
{
    FirstFailure result;
    for (ParameterLayoutInstance *layout : mGlobalLayouts)
        result.note(layout->hotswapModels(lookup, *mInstanceFactory));
    for (ParameterInstance *parameter = mGlobalParameters.first(); parameter;)
    {
        ParameterInstance *next = mGlobalParameters.next(parameter);
        if (parameter->parameterModel().isGlobal() || parameter->isUsed())
            result.note(parameter->hotswapModels(lookup));
        else
            destroyGlobalParameter(parameter);
        parameter = next;
    }
    mParameterIndex.clear(); // some parameters may have new names
    for (ParameterInstance *parameter : mGlobalParameters)
        result.note(mParameterIndex.add(*parameter));
    return result;
}

ZIRK_RESULT EventContainer::hotswapModels(const HotSwapLookup &lookup)
{
    if (!lookup.contains(mModel))
        return ZIRK_OK;
    FirstFailure result;
    // Stops the instances that are too many for the new limit. limitFor(0, 1) counts the instances that play now. A
    // limit that makes events virtual stops none: the next update chooses again which ones are virtual.
    result.note(makeRoom(/*newEvents*/ 0, [&] { return limitFor(0, 1); }));
    for (EventInstance *event : mInstances) // also stopped instances, which may still be virtual
        result.note(event->setVirtual(false));
    return result;
}
