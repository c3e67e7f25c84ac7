// Sends tools a list that shows to which bus or event each channel and channel group of the engine belongs, with names.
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
    struct Group;
    struct Path
    {
        char text[256];
    };

    Group *add(const void *object, const void *parent, const ZIRK_GUID &model = {});
    void addBus(BusInstance &bus);
    void addEvent(EventInstance &event, const EventInstance *parent);
    void addInstruments(InstrumentInstanceManager &instruments, const EventInstance &event);
    const char *pathOf(const ZIRK_GUID &model);

    Manager &mManager;
    OwnedArray<uint8_t> mPacket; // a header and an array of Group
    uint32_t mCapacity = 0;      // number of groups for which there is memory
    uint32_t mCount = 0;
    bool mShowsAudibility = false;
    Map<ZIRK_GUID, int> mPathIndices; // key: a model's ID; value: the index of its path in mPaths
    DynamicArray<Path> mPaths;
};
