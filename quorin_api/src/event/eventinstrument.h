// An instrument that plays another event inside its own event. The event that it plays is called the nested event, or
// the inner event. The event that the instrument belongs to is the outer event. The instrument only starts and stops
// the inner event. Like all events, the inner event is updated by its EventContainer.
#pragma once
#include "event/eventinstance.h"
#include "instrument/soundinstrument.h"

class EventInstrumentInstance final : public SoundInstrumentInstance
{
public:
    // `instance` stays null when no bank has the inner event.
    static ZIRK_RESULT create(PlaybackSystem &system, EventInstance &event, const EventInstrumentModel &model,
                              const InstrumentParent &parent, Owned<InstrumentInstance> *instance);
    EventInstrumentInstance(PlaybackSystem &system, EventInstance &event, const EventInstrumentModel &model,
                            const InstrumentParent &parent);
    ~EventInstrumentInstance() override;
    // Called when the inner event is destroyed because its model is unloaded. From then on, the instrument has no inner
    // event.
    void onEventDestroyed() { mInnerEvent.release(); }
    int nestingDepth() const { return mParent.depth; }
    // Relates the clock of the parent's channel group to that of the root event.
    GroupClock parentClockInRootEvent() const { return mParent.clockInEvent().within(mOuterEvent.clockInRootEvent()); }
    // Relates the inner event's own clock to that of the parent's channel group.
    GroupClock innerClock() const
    {
        return {double(mInnerClock), double(std::max(mStart, mParentClock)), playbackSpeed()};
    }
    // Returns false while a release still plays that belongs to this instrument, to its playlist or to the outer event.
    // The inner event continues during such a release.
    bool isOuterReleaseOver() const;

    float playbackSpeed() const override;
    ZIRK_RESULT crossfadeIntoSuccessor(const InstrumentModel *successor, Ticks successorOffset) override;
    EndTime getEndTime() override;
    ZIRK_RESULT scheduleUpTo(ClockTime clock) override;
    bool hasReleaseAtEnd() const override;
    ZIRK_RESULT releaseAtEnd() override;
    bool isReleasing() const override;
    ZIRK_RESULT fadeOut(bool exceptReleasing) override;
    ZIRK_RESULT cacheClocks() override;
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes) override;
    ZIRK_RESULT collectSampleData(SampleDataSet &samples) override
    {
        return mInnerEvent ? mInnerEvent->collectSampleData(samples) : ZIRK_OK;
    }
    void reportPluginsDestroyed() override
    {
        if (mInnerEvent)
            mInnerEvent->reportPluginsDestroyed();
    }
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;

private:
    ZIRK_RESULT createInnerEvent(); // mInnerEvent stays null, without an error, when no bank has the event
    void destroyInnerEvent();
    ZIRK_RESULT linkParameters();    // lets the inner event's parameters follow those of the outer event
    ZIRK_RESULT replaceInnerEvent(); // after a live update in which the instrument got another event
    ZIRK_RESULT startHook(const InstrumentStart &requested) override;
    ZIRK_RESULT scheduleFadeBeforeCut(); // must be called again when the volume has changed
    ZIRK_RESULT updateHook(ClockTime, ClockTime) override { return scheduleTimelineFade(); }
    bool isPlaying() override;
    void stopNow() override;
    ZIRK_RESULT applyStop() override;
    ZIRK_RESULT undoStop(ClockTime clock) override;
    // Whether the inner event's modulators have a release.
    bool hasNestedEventRelease() const override;
    bool stopsByConditions() const override; // see EventModel::StopsByConditions
    ZIRK_RESULT releaseNestedEvent(ClockTime clock) override;
    bool cancelNestedEventRelease(ClockTime clock) override;
    bool isReleaseFinished() const override;
    bool isInnerReleasing() const;
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyVolume() override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override { return ZIRK_SPEAKERMODE(uint32_t(mModel.mOutput.speakerMode)); }
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels) override;
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &group) override;
    // The inner event starts at a whole tick. Returns how many samples later the exact start offset lies.
    double missedFraction() const;
    void updateClocksPastEnd(); // sets mClocksPastEnd again, after sounds were loaded
    ZIRK::ChannelGroup *innerEventGroup() const;
    const EventInstrumentModel &eventInstrumentModel() const
    {
        return static_cast<const EventInstrumentModel &>(mModel);
    }

    PlaybackSystem &mSystem;
    EventInstance &mOuterEvent;
    Owned<EventInstance> mInnerEvent;
    ClockTime mInnerClock = 0; // the inner event's own clock, as cacheClocks has read it
    ClockTime mInnerStart = 0; // the same clock at the inner event's start
    // By how many samples the start offset lies after the inner event's end; 0 if it lies before the end.
    double mClocksPastEnd = 0;
};
