// An instrument that plays silence, for pauses in playlists and on timelines.
#pragma once
#include "instrument/soundinstrument.h"

class SilenceInstrumentInstance final : public SoundInstrumentInstance
{
public:
    using SoundInstrumentInstance::SoundInstrumentInstance;
    EndTime getEndTime() override;

private:
    ZIRK_RESULT startHook(const InstrumentStart &start) override;
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override { return mIsPlaying; }
    void stopNow() override { mIsPlaying = false; }
    bool isCutAtStop() const override { return !mNaturalEnd; }
    ZIRK_RESULT applyPitch() override { return ZIRK_OK; }
    ZIRK_RESULT applyVolume() override { return ZIRK_OK; }
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override { return parentSpeakerMode(); }
    ZIRK_RESULT setMixMatrix(float *, int, int) override { return ZIRK_OK; }
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &) override { return ZIRK_OK; }

    float mLengthMs = 0;    // below 0: until a stop that is planned
    double mNaturalEnd = 0; // clock at which the silence has lasted for mLengthMs; 0: never
    bool mIsPlaying = false;
};
