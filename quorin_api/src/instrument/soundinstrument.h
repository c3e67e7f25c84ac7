// What all audible instruments share: volume and pitch, which are products of several factors, and the mix from their
// channel layout to that of the track or playlist that they play in.
#pragma once
#include "instrument/instrument.h"
#include "playback/parameter.h"

// An instrument that is heard, or that plays silence. It observes the parameter that its pitch may follow.
class SoundInstrumentInstance : public InstrumentInstance, public ParameterObserver
{
public:
    SoundInstrumentInstance(PlaybackCore &core, EventContext &event, const InstrumentModel &model,
                            const InstrumentParent &parent)
        : InstrumentInstance(core, event, model), mParent(parent)
    {
    }
    // Called after creation: lets the pitch follow the model's auto-pitch parameter.
    ZIRK_RESULT attachAutoPitchParameter();
    ZIRK_RESULT setupChannelFormat(); // mixes the instrument's channels to those of the track or playlist
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;

    const BusInstance *track() const override { return mParent.track; }
    // The playlist that plays this instrument, or null.
    const PlaylistInstrumentInstance *parentPlaylist() const { return mParent.playlist; }
    // The outermost playlist that plays this instrument, or the instrument itself.
    const SoundInstrumentInstance &onTimeline() const;
    float getPitch() const override { return mPropertyPitch * mAutoPitchMultiplier; }
    ZIRK_RESULT setFadeVolume(float volume, ClockTime eventClock) override;
    void setPositioned(bool is3D) override;
    ZIRK_RESULT onPropertyChangedFloat(uint32_t index, ClockTime changeClock, float value) override;
    ZIRK_RESULT onParameterValueChanged(ParameterInstance &parameter, float oldValue, float newValue) override;

protected:
    // Send the present pitch or volume to the instrument's channel or channel group.
    virtual ZIRK_RESULT applyPitch() = 0;
    virtual ZIRK_RESULT applyVolume() = 0;
    virtual ZIRK_RESULT onPositionedChanged() { return ZIRK_OK; } // called when mIs3D has changed
    // Called when a property has changed that only this kind of instrument has. See onPropertyChangedFloat.
    virtual ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) = 0;
    virtual ZIRK_SPEAKERMODE sourceSpeakerMode() = 0; // the channel layout of the instrument's sound
    // If `matrix` is null, the engine uses its own panning.
    virtual ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels) = 0;
    virtual ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &group) = 0; // called when a live update has changed the track
    ZIRK_SPEAKERMODE parentSpeakerMode() const;                     // the channel layout of the track or playlist

    float startOffsetMs() const override { return mStartOffsetMs; }
    float startOffsetPercent() const override { return mStartOffsetPercent; }
    float volume() const { return volumeForGain(mGain); }
    // Gives the instrument's channel or channel group the present volume, and the fade of a transition that is
    // scheduled.
    ZIRK_RESULT applyVolumeTo(ZIRK::ChannelControl &target);
    // Changes the volume of the instrument's channel or channel group at `clock`. If the sound is heard already, the
    // change gets a short ramp.
    ZIRK_RESULT addVolumePoint(ZIRK::ChannelControl &target, ClockTime clock, float volume);
    ZIRK_RESULT scheduleTimelineFade(); // schedules a fade on the timeline that begins before the next pass
    // Called when the pitch has changed, because the instrument may now last longer than planned. Instead of ending on
    // the exact sample at which its successor begins, it then fades out while the successor begins.
    void planCutAfterSuccessorStart();
    // Whether the instrument `next` certainly starts without a delay, and at the present level of this instrument.
    bool startsAtSameLevel(const InstrumentModel &next) const;

    InstrumentParent mParent;
    ClockTime mVolumeClock = 0;    // when the present value of volume() must be heard; 0: now
    ClockTime mSuccessorStart = 0; // clock at which the successor starts, without a gap; 0: there is none
    bool mIs3D = false;            // the instrument has a 3D position of its own; see setPositioned

private:
    // The volume that the instrument has when the timeline's fade is at `gain`.
    float volumeForGain(float gain) const
    {
        constexpr float kLoudest = 100; // a limit, because curves may give any value, even NaN
        const float product = mVolume * gain * (isTransitionFadeAhead() ? 1 : mTransitionVolume);
        return product > 0 ? std::min(product, kLoudest) : 0;
    }
    // Whether a transition will fade the instrument later than its present volume applies.
    bool isTransitionFadeAhead() const
    {
        return mTransitionFadeStart > std::max({mParentClock, mVolumeClock, firstAudibleClock()});
    }
    PlaybackProperty *timelineGain() const; // the property through which curves on the timeline fade the instrument
    ZIRK_RESULT addTimelineFadePoints(ZIRK::ChannelControl &target, ClockTime firstPoint, bool *hasTimelineFade);

    // Factors of the volume: the instrument's own volume, fades by curves on the event's timeline, and the fade of a
    // transition.
    float mVolume = 1, mGain = 1, mTransitionVolume = 1;
    ClockTime mTransitionFadeStart = 0;   // mTransitionVolume applies from this clock on
    ClockTime mLastVolumeChangeClock = 0; // clock of the latest change that addVolumePoint has set
    bool mHasFadeIn = false; // mGain has differed from 1 at some time, so the instrument fades in at its start
    // Factors of the pitch: the instrument's own pitch, and that of the parameter which the pitch follows.
    float mPropertyPitch = 1, mAutoPitchMultiplier = 1;
    float mStartOffsetMs = 0, mStartOffsetPercent = 0;
};

// Ignores the error that a channel has ended or plays another sound by now. This is normal, because instruments outlive
// their channels.
inline ZIRK_RESULT ignoreIfEnded(ZIRK_RESULT result)
{
    return result == ZIRK_ERR_BAD_HANDLE || result == ZIRK_ERR_CHANNEL_REUSED ? ZIRK_OK : result;
}
