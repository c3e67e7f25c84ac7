// An instrument that plays silence, for pauses in playlists and on timelines.
#pragma once
#include "instrument/soundinstrument.h"

class SilenceInstrumentInstance final : public SoundInstrumentInstance
{
public:
    using SoundInstrumentInstance::SoundInstrumentInstance;
    ClockTime getStopTime() const override { return mStop ? endTime().clock : 0; }
    ZIRK_RESULT setStopTime(ClockTime clock, bool cutsOff) override;
    bool cancelStop(ClockTime clock) override;
    EndTime getEndTime() override { return endTime(); }

private:
    EndTime endTime() const;
    ZIRK_RESULT startHook(const InstrumentStart &start) override;
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override { return mIsPlaying; }
    void stopNow() override { mIsPlaying = false; }
    ZIRK_RESULT applyPitch() override { return ZIRK_OK; }
    ZIRK_RESULT applyVolume() override { return ZIRK_OK; }
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override { return parentSpeakerMode(); }
    ZIRK_RESULT setMixMatrix(float *, int, int) override { return ZIRK_OK; }
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &) override { return ZIRK_OK; }

    float mLengthMs = 0;    // below 0: until a stop that is planned
    ClockTime mStop = 0;    // requested stop; 0: none
    double mNaturalEnd = 0; // clock at which the silence has lasted for mLengthMs; 0: never
    bool mIsPlaying = false;
    bool mIsCutAtStop = false; // the silence ends at mStop, even if mNaturalEnd is later
};
