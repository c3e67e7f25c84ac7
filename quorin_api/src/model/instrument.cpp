// Reads and writes instruments in bank files, and finds their properties by PropertyIndex.
#include "model/instrument.h"

#include "model/event.h"
#include "runtime/convert.h"

float *InstrumentModel::findPropertyField(uint32_t index)
{
    switch (index)
    {
    case PropertyIndex::Volume:
        return &mVolume;
    case PropertyIndex::Pitch:
        return &mPitch;
    case PropertyIndex::Distance:
        return &mDistance;
    case PropertyIndex::TriggerProbability:
        return &mTriggerProbability;
    case PropertyIndex::StartOffsetMs:
        return &mStartOffsetMs;
    case PropertyIndex::StartOffsetPercent:
        return &mStartOffsetPercent;
    default:
        return nullptr;
    }
}

// Gain, azimuth and elevation have no authored value: only curves and modulators set them.
bool InstrumentModel::getPropertyInfo(uint32_t index, float &value) const
{
    if (PropertyOwner::getPropertyInfo(index, value))
        return true;
    if (index < PropertyIndex::Gain || index > PropertyIndex::Elevation)
        return false;
    value = index == PropertyIndex::Gain ? 1.0f : 0.0f;
    return true;
}

bool InstrumentModel::isEndless() const
{
    if (mType == ModelType::CommandInstrument) // only starts or stops an event, or changes a parameter
        return false;
    if (mType == ModelType::EffectInstrument || mLoopCount == kEndless)
        return true;
    if (const auto *silence = modelAs<const SilenceInstrumentModel>(this))
        return silence->mLengthMs < 0;
    const auto *scatterer = modelAs<const ScattererInstrumentModel>(this);
    return scatterer && scatterer->mSpawnCount == ScattererInstrumentModel::kUnlimitedSpawnCount;
}

void InstrumentModel::serializeInstrument(BankStream &s)
{
    if (const BankScope chunk{s, "INST"})
    {
        s.serialize(mTimeline, mVolume, mPitch, mLoopCount);
        mLoopCount = std::max(mLoopCount, kEndless); // all numbers below 0 mean endless
        if (s.mVersion < 130)
            s.serializeFlag(mFlags, CutAtStop);
        s.serializeSince(130, mFlags);
        s.serialize(mDistance, mTriggerProbability, mMinimumDelayMs, mMaximumDelayMs, mQuantization);
        s.serialize(mAutoPitchParameter, mAutoPitchReference, mStartOffsetMs, mMaxPolyphony, mOutput);
        s.serializeSince(53, mStealingMode);
        s.serializeSince(71, mStartOffset);
        s.serializeSince(72, mStartOffsetPercent);
        s.serializeSince(80, mAutoPitchAtMinimum);
        s.serializeSince(130, mConditions);
    }
    serializeProperties(s);
}

void WaveformInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "WAIT"};
    if (const BankScope body{s, "WAIB"})
    {
        s.serialize(mID);
        s.serializeBefore(70, mOldLoadingMode);
        s.serialize(mWaveform);
    }
    serializeInstrument(s);
}

void ProgrammerInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "PRIT"};
    if (const BankScope body{s, "PRIB"})
        s.serialize(mID, mInstrumentName);
    serializeInstrument(s);
}

void EffectInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "EFIT"};
    if (const BankScope body{s, "EFIB"})
        s.serialize(mID, mEffect);
    serializeInstrument(s);
}

float *EventInstrumentModel::findPropertyField(uint32_t index)
{
    for (ParameterValue &each : mParameterValues)
        if (each.index == index)
            return &each.value;
    return index == PropertyIndex::Intensity ? &mIntensity : InstrumentModel::findPropertyField(index);
}

bool EventInstrumentModel::canInstantiate(const EventModel *event) const
{
    // A model whose mBankCount is 0 was unloaded, and exists only because something still plays it. A loaded instrument
    // doesn't start such an event.
    return event && (!mBankCount || event->mBankCount);
}

void EventInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "EVIT"};
    if (const BankScope body{s, "EVIB"})
        s.serialize(mID, mEvent, mIntensity, mParameterValues);
    // Playback needs a PropertyModel for each value, even if no curve or modulator changes the value.
    for (const ParameterValue &each : mParameterValues)
    {
        PropertyModel *property;
        if (s.mResult == ZIRK_OK)
            s.require(findOrCreateProperty(each.index, &property) == ZIRK_OK);
    }
    serializeInstrument(s);
}

float *CommandInstrumentModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Value ? &mValue : InstrumentModel::findPropertyField(index);
}

void CommandInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "CMDI"};
    if (const BankScope body{s, "CMDB"})
    {
        s.serialize(mID, mCommand, mTarget);
        s.serializeSince(128, mValue);
    }
    serializeInstrument(s);
}

float *SilenceInstrumentModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Length ? &mLengthMs : InstrumentModel::findPropertyField(index);
}

void SilenceInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "SLNI"};
    if (const BankScope body{s, "SLNB"})
        s.serialize(mID, mLengthMs);
    serializeInstrument(s);
}

void PlaylistInstrumentModel::serializePlaylist(BankStream &s)
{
    const BankScope chunk{s, "PLST"};
    s.serialize(mPlayMode, mSelectionMode, mEntries);
    // Only versions 101 to 103 have a separate flag for SequentialGlobal: all instances of the event share one position
    // in the playlist.
    if (s.mVersion < 101 || s.mVersion > 103)
        return;
    bool isGlobal = mPlayMode == PlaylistPlayMode::SequentialGlobal;
    s.serialize(isGlobal);
    if (isGlobal)
        mPlayMode = PlaylistPlayMode::SequentialGlobal;
}

void MultiInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "MUIT"};
    if (const BankScope body{s, "MUIB"})
        s.serialize(mID);
    serializePlaylist(s);
    serializeInstrument(s);
}

float *ScattererInstrumentModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::SpawnRate ? &mSpawnRate : InstrumentModel::findPropertyField(index);
}

bool ScattererInstrumentModel::getPropertyInfo(uint32_t index, float &value) const
{
    return index == PropertyIndex::SpawnCount ? (value = float(mSpawnCount), true)
                                              : InstrumentModel::getPropertyInfo(index, value);
}

ZIRK_RESULT ScattererInstrumentModel::setProperty(uint32_t index, float value)
{
    return index == PropertyIndex::SpawnCount ? (mSpawnCount = toInt32(value), ZIRK_OK)
                                              : InstrumentModel::setProperty(index, value);
}

void ScattererInstrumentModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "SPIT"};
    if (const BankScope body{s, "SPIB"})
    {
        s.serialize(mID, mMaxSpawnPolyphony, mSpawnCount, mMinimumInterval, mMaximumInterval);
        // Older banks store other numbers for a spawn count without limit.
        if ((s.mVersion < 142 && mSpawnCount == INT32_MAX) || (s.mVersion < 138 && mSpawnCount == 0))
            mSpawnCount = kUnlimitedSpawnCount;
        if (s.mVersion < 104)
            s.skipObsolete(8);
        s.serializeSince(57, mSpawnStealingMode);
        s.serializeSince(94, mSpawnRate);
        s.serializeSince(133, mSpawnGrid);
    }
    serializePlaylist(s);
    serializeInstrument(s);
}
