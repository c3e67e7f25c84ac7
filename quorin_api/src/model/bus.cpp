// Reads and writes buses and VCAs in bank files.
#include "model/bus.h"

#include "model/vca.h"
#include "runtime/debug.h"
#include "zirk_common.h"

void SpeakerMode::serialize(BankStream &s)
{
    if (s.mVersion >= 59)
        return s.serialize(mode);
    // Banks before version 59 store one of these formats. Surround stands for the speaker mode of the mixer.
    enum class Format : uint32_t
    {
        Mono,
        Stereo,
        Surround,
        Count
    };
    Format format = mode == ZIRK_SPEAKERMODE_MONO     ? Format::Mono
                    : mode == ZIRK_SPEAKERMODE_STEREO ? Format::Stereo
                                                      : Format::Surround;
    if (!s.isReading() && format == Format::Surround && mode != ZIRK_SPEAKERMODE_DEFAULT)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "SpeakerMode", "serializeChannelLayout",
                 "Treating channel layout (%d) as surround.\n", int(mode));
    s.serialize(format);
    mode = format == Format::Mono     ? ZIRK_SPEAKERMODE_MONO
           : format == Format::Stereo ? ZIRK_SPEAKERMODE_STEREO
                                      : ZIRK_SPEAKERMODE_DEFAULT;
}

void OutputRouting::serialize(BankStream &s)
{
    const BankScope element{s};
    s.serialize(bus, speakerMode, word); // `word` is unused
}

float *MixerStripModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Volume ? &mVolume : index == PropertyIndex::Pitch ? &mPitch : nullptr;
}

void MixerStripModel::serializeLevels(BankStream &s)
{
    {
        const BankScope element{s};
        s.serialize(mVolume, mPitch);
    }
    s.serializeSince(108, mVCAs);
}

void BusModel::serialize(BankStream &s)
{
    // Chunk IDs for each BusType.
    static constexpr const char *kListIDs[] = {"IBUS", "GBUS", "RBUS", "MBUS", "PORT"};
    static constexpr const char *kBodyIDs[] = {"IBSB", "GBSB", "RBSB", "MBSB", "PRTB"};
    const int type = int(getBusType());

    const BankScope item{s, "LIST", kListIDs[type]};
    if (const BankScope body{s, kBodyIDs[type]})
    {
        s.serialize(mID);
        if (mType != ModelType::MasterBus || s.mVersion >= 73) // older banks store no output for master buses
            s.serialize(mOutput);
    }
    if (const BankScope chunk{s, "BUS "})
    {
        if (s.mVersion < 140)
            s.serializeFlag(mFlags, Global);
        s.serializeSince(140, mFlags);
        s.serialize(mSpeakerMode, mPreFaderEffects, mPostFaderEffects);
        serializeLevels(s);
        s.serializeSince(66, mMaxPolyphony, mStealingMode);
        s.serializeSince(91, mPreFaderSpeakerModes, mPostFaderSpeakerModes);
        s.serializeSince(111, mMeteringEffect);
        s.serializeSince(140, mPortType);
        s.check(mPortType < 9, "value >= 0 && value < range"); // 6 and 8 have no name in ZIRK_PORT_TYPE
    }
    serializeProperties(s);
}

void VCAModel::serialize(BankStream &s)
{
    const auto serializeBody = [&](const char *id)
    {
        const BankScope body{s, id};
        s.serialize(mID, mStrips);
        serializeLevels(s);
    };
    if (s.mVersion >= 69)
    {
        const BankScope item{s, "LIST", "VCA "};
        serializeBody("VCAB");
        serializeProperties(s);
        return;
    }
    // Older banks store no properties for VCAs. Adds one for the volume, without curves and modulators.
    serializeBody("VCA ");
    PropertyModel *volume;
    s.require(findOrCreateProperty(PropertyIndex::Volume, &volume) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
}
