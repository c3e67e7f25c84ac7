// Reads and writes events in bank files.
#include "model/event.h"

#include "model/eventapidata.h"
#include "model/registry.h"
#include "runtime/debug.h"

EventModel::EventModel() : PropertyOwner(ModelType::Event) {}

EventModel::~EventModel() = default;

EventModel &EventModel::operator=(EventModel &&) noexcept = default;

float *EventModel::findPropertyField(uint32_t index)
{
    switch (index)
    {
    case PropertyIndex::DopplerScale:
        return &mDopplerScale;
    case PropertyIndex::MinimumDistance:
        return &mMinimumDistance;
    case PropertyIndex::MaximumDistance:
        return &mMaximumDistance;
    default:
        return nullptr;
    }
}

bool EventModel::isNested(const ModelRegistry &models) const
{
    // A nested event plays into the event that contains it. So its input bus plays into no bus of the mixer.
    if (!mInputBus)
        return false;
    const InputBusModel *busModel = models.find(mInputBus);
    return ZIRK_CHECK(busModel) && !busModel->mOutput.bus;
}

uint32_t EventModel::scheduleDelayMode() const
{
    // Streams need time to fill their buffers. So an event that plays a stream uses Streaming instead of a shorter
    // delay.
    const bool isStreaming = mAPIData && mAPIData->mCachedFacts & EventModelAPIData::HasStream;
    return isStreaming && mSchedulingMode < Streaming ? uint32_t(Streaming) : mSchedulingMode;
}

void EventModel::serialize(BankStream &s)
{
    if (s.mVersion < 49)
        serializeBody(s, "EVNT");
    else
    {
        const BankScope item{s, "LIST", "EVNT"};
        serializeBody(s, "EVTB");
        serializeProperties(s);
    }
    s.check(bool(mTimeline), "timeline().isValid()");
    s.check(mInputBus || mSnapshot, "inputBus().isValid() || snapshot().isValid()");
    s.check(bool(mMasterTrack), "masterTrack().isValid()");
}

void EventModel::serializeBody(BankStream &s, const char *id)
{
    const BankScope body{s, id};
    s.serialize(mID, mSnapshot, mTimeline, mInputBus, mMasterTrack, mMaxInstances, mChannelPriority);
    bool refusesNewInstances = mStealingMode == StealingMode_None;
    s.serialize(refusesNewInstances);
    if (s.mVersion < 52)
        mStealingMode = refusesNewInstances ? StealingMode_None : StealingMode_Virtualize;
    s.serialize(mSchedulingMode, mParameterLayouts);
    if (s.mVersion < 60)
        s.skipObsoleteArray();
    s.serialize(mFloatUserProperties, mStringUserProperties);
    s.serializeSince(48, mDopplerScale);
    s.serializeSince(52, mStealingMode);
    s.serializeSince(78, mCooldown);
    s.serializeSince(97, mFlags);
    s.serializeSince(107, mTrackBuses);
    s.serializeSince(118, mParameterIds);
    s.serializeSince(131, mInstruments);
    s.serializeSince(137, mMinimumDistance, mMaximumDistance);
    if (s.isReading())
        std::sort(mTrackBuses.begin(), mTrackBuses.end(), isBefore); // by ID
}
