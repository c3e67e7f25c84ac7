// An instrument that makes no sound. When its time comes, it starts or stops events, or sets a parameter.
#pragma once
#include "event/eventinstance.h"
#include "instrument/instrument.h"

class CommandInstrumentInstance final : public InstrumentInstance
{
public:
    CommandInstrumentInstance(PlaybackSystem &system, EventInstance &event, const CommandInstrumentModel &model);

    ZIRK_RESULT setStopTime(ClockTime, bool) override { return ZIRK_OK; }
    EndTime getEndTime() override { return {EndTime::Known, mStart}; }
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;

private:
    ZIRK_RESULT startHook(const InstrumentStart &) override { return resetProperty(PropertyIndex::Value); }
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override { return !mHasExecuted; }
    void stopNow() override { mHasExecuted = true; }
    ZIRK_RESULT execute();
    ZIRK_RESULT stopEvents(StopMode mode);
    ZIRK_RESULT startEvent();
    const CommandInstrumentModel &commandModel() const { return static_cast<const CommandInstrumentModel &>(mModel); }

    PlaybackSystem &mSystem;
    EventInstance &mEventInstance;
    float mValue = 0; // what the command sets the parameter to, or adds to it
    bool mHasExecuted = false;
};
