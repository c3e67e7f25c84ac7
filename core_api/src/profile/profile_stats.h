// Sends statistics to tools: how much processor time and memory the engine uses, and how many channels and decoders are
// in use.
#pragma once
#include "profile/profile.h"

class SystemCore;

class ProfileStats final : public ProfileModule
{
public:
    static ZIRK_RESULT create(Profile *profile, SystemCore *system);
    explicit ProfileStats(SystemCore *system) : mSystem(system) {}
    ZIRK_RESULT release() override;

    uint8_t getDataType() const override { return ZIRK_PROFILE_DATATYPE_STATS; }
    ZIRK_RESULT writePackets(ProfilePacketWriter &writer) override;

private:
    SystemCore *const mSystem;
};
