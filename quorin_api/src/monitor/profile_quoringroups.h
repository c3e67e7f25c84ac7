// Sends a list to tools. The list shows to which event or bus each channel and channel group of the engine belongs, and
// the names of these events and buses.
#pragma once
#include "container/array.h"
#include "container/map.h"
#include "profile/profile.h"

class BusInstance;
class EventInstance;
class InstrumentInstanceManager;
class Manager;

class ProfileQuorinGroups final : public ProfileModule
{
public:
    explicit ProfileQuorinGroups(Manager &manager) : mManager(manager) {}
    ZIRK_RESULT init(Profile *profile) { return profile->registerModule(this); }

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_GROUPS; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override;
    ZIRK_RESULT readPacket(const ProfilePacketHeader *packet, ProfileClient *client) override;
    ZIRK_RESULT clientDisconnected(ProfileClient *client) override;

private:
    struct Entry; // an entry of the list: an event, a bus, a channel or a channel group
    struct Path   // of an event or a bus
    {
        char text[256];
    };

    // Adds an entry for `object`. `parent`: the object to which it belongs, or null. `modelID`: ID of an event or a
    // bus.
    Entry *add(const void *object, const void *parent, const ZIRK_GUID &modelID = {});
    void addBus(BusInstance &bus);
    void addEvent(EventInstance &event, const EventInstance *parent);
    void addInstruments(InstrumentInstanceManager &instruments, const EventInstance &event);
    const char *pathOf(const ZIRK_GUID &modelID);

    Manager &mManager;
    OwnedArray<uint8_t> mPacket;      // a header and an array of Entry
    uint32_t mCapacity = 0;           // number of entries for which there is memory
    uint32_t mCount = 0;              // number of entries in the packet
    bool mShowsAudibility = false;    // names end with the audibility of the channel or bus
    Map<ZIRK_GUID, int> mPathIndices; // key: a model's ID; value: the index of its path in mPaths
    DynamicArray<Path> mPaths;
};
