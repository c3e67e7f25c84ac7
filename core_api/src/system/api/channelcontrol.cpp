// The exported methods that channels and channel groups share. Hosts measure clocks in samples. The clocks of the
// engine have 20 more bits for the fraction of a sample, so they are converted here.
#include "system/api/call.h"

// A clock that the host passes to the method.
struct Clock
{
    uint64_t samples;

    uint64_t methodArgument() const { return samples << DSPClock::kFraction; }
    void printTo(ArgumentText &text) const { text.add(samples); }
};

// The address to which the method writes a clock, or an array of `*count` clocks.
struct ClockOut
{
    uint64_t *samples;
    const unsigned int *count = nullptr;

    uint64_t *methodArgument() const { return samples; }
    void afterSuccess() const
    {
        for (unsigned int i = 0; samples && i < (count ? *count : 1); ++i)
            samples[i] >>= DSPClock::kFraction;
    }
    void printTo(ArgumentText &text) const { text.add(samples); }
};

using namespace ZIRK;

// clang-format off
ZIRK_RESULT ChannelControl::getSystemObject(System **system)
{ return callUnlocked<getMember<&ChannelControlI::mSystem>>(this, system); }

ZIRK_RESULT ChannelControl::stop() { return call<&ChannelControlI::stop>(this); }
ZIRK_RESULT ChannelControl::setPaused(bool paused) { return call<&ChannelControlI::setPaused>(this, paused); }
ZIRK_RESULT ChannelControl::getPaused(bool *paused) { return call<&ChannelControlI::getPaused>(this, paused); }
ZIRK_RESULT ChannelControl::setVolume(float volume)
{ return call<&ChannelControlI::setVolume>(this, hidden(false), volume); }
ZIRK_RESULT ChannelControl::getVolume(float *volume)
{ return call<getMember<&ChannelControlI::mVolume>>(this, volume); }
ZIRK_RESULT ChannelControl::setVolumeRamp(bool ramp) { return call<&ChannelControlI::setVolumeRamp>(this, ramp); }
ZIRK_RESULT ChannelControl::getVolumeRamp(bool *ramp) { return call<&ChannelControlI::getVolumeRamp>(this, ramp); }
ZIRK_RESULT ChannelControl::getAudibility(float *audibility)
{ return call<&ChannelControlI::getAudibility>(this, audibility); }
ZIRK_RESULT ChannelControl::setPitch(float pitch) { return call<&ChannelControlI::setPitch>(this, pitch); }
ZIRK_RESULT ChannelControl::getPitch(float *pitch) { return call<getMember<&ChannelControlI::mPitch>>(this, pitch); }
ZIRK_RESULT ChannelControl::setMute(bool mute) { return call<&ChannelControlI::setMute>(this, mute); }
ZIRK_RESULT ChannelControl::getMute(bool *mute) { return call<&ChannelControlI::getMute>(this, mute); }
ZIRK_RESULT ChannelControl::setReverbProperties(int instance, float wet)
{ return call<&ChannelControlI::setReverbProperties>(this, instance, wet); }
ZIRK_RESULT ChannelControl::getReverbProperties(int instance, float *wet)
{ return call<&ChannelControlI::getReverbProperties>(this, instance, wet); }
ZIRK_RESULT ChannelControl::setLowPassGain(float gain) { return call<&ChannelControlI::setLowPassGain>(this, gain); }
ZIRK_RESULT ChannelControl::getLowPassGain(float *gain) { return call<&ChannelControlI::getLowPassGain>(this, gain); }
ZIRK_RESULT ChannelControl::setMode(ZIRK_MODE mode) { return call<&ChannelControlI::setMode>(this, mode); }
ZIRK_RESULT ChannelControl::getMode(ZIRK_MODE *mode) { return call<&ChannelControlI::getMode>(this, mode); }
ZIRK_RESULT ChannelControl::setCallback(ZIRK_CHANNELCONTROL_CALLBACK callback)
{ return call<&ChannelControlI::setCallback>(this, callback); }
ZIRK_RESULT ChannelControl::isPlaying(bool *isplaying)
{ return call<&ChannelControlI::isPlaying>(this, cleared(isplaying)); }

ZIRK_RESULT ChannelControl::setPan(float pan) { return call<&ChannelControlI::setPan>(this, pan); }
ZIRK_RESULT ChannelControl::setMixLevelsOutput(float frontleft, float frontright, float center, float lfe,
                                               float surroundleft, float surroundright, float backleft, float backright)
{ return call<&ChannelControlI::setMixLevelsOutput>(this, frontleft, frontright, center, lfe, surroundleft,
                                                    surroundright, backleft, backright); }
ZIRK_RESULT ChannelControl::setMixLevelsInput(float *levels, int numlevels)
{ return call<&ChannelControlI::setMixLevelsInput>(this, levels, numlevels); }
ZIRK_RESULT ChannelControl::setMixMatrix(float *matrix, int outchannels, int inchannels, int inchannel_hop)
{ return call<&ChannelControlI::setMixMatrix>(this, matrix, outchannels, inchannels, inchannel_hop, hidden(true)); }
ZIRK_RESULT ChannelControl::getMixMatrix(float *matrix, int *outchannels, int *inchannels, int inchannel_hop)
{ return call<&ChannelControlI::getMixMatrix>(this, matrix, outchannels, inchannels, inchannel_hop); }

// Takes no API lock, so the channel may stop during the call. If the handle is no longer valid at the end, the call
// fails.
ZIRK_RESULT ChannelControl::getDSPClock(uint64_t *dspclock, uint64_t *parentclock)
{
    const ClockOut ownClock{dspclock};
    const ClockOut parentClock{parentclock};
    const ZIRK_RESULT result = callUnlocked<&ChannelControlI::getDSPClock>(this, ownClock, parentClock);
    ChannelControlI *control;
    const ZIRK_RESULT resultAtEnd = result == ZIRK_OK ? ChannelControlI::validate(this, &control, nullptr) : ZIRK_OK;
    return resultAtEnd == ZIRK_OK ? result : reportFailure<ChannelControlI>(resultAtEnd, this, ownClock, parentClock);
}

ZIRK_RESULT ChannelControl::setDelay(uint64_t dspclock_start, uint64_t dspclock_end, bool stopchannels)
{ return call<&ChannelControlI::setDelay>(this, Clock{dspclock_start}, Clock{dspclock_end}, stopchannels); }
ZIRK_RESULT ChannelControl::getDelay(uint64_t *dspclock_start, uint64_t *dspclock_end, bool *stopchannels)
{ return call<&ChannelControlI::getDelay>(this, ClockOut{dspclock_start}, ClockOut{dspclock_end}, stopchannels); }
ZIRK_RESULT ChannelControl::addFadePoint(uint64_t dspclock, float volume)
{ return call<&ChannelControlI::addFadePoint>(this, Clock{dspclock}, volume); }
ZIRK_RESULT ChannelControl::setFadePointRamp(uint64_t dspclock, float volume)
{ return call<&ChannelControlI::setFadePointRamp>(this, Clock{dspclock}, volume); }
ZIRK_RESULT ChannelControl::removeFadePoints(uint64_t dspclock_start, uint64_t dspclock_end)
{ return call<&ChannelControlI::removeFadePoints>(this, Clock{dspclock_start}, Clock{dspclock_end}); }
ZIRK_RESULT ChannelControl::getFadePoints(unsigned int *numpoints, uint64_t *point_dspclock, float *point_volume)
{ return call<&ChannelControlI::getFadePoints>(this, numpoints, ClockOut{point_dspclock, numpoints}, point_volume); }

ZIRK_RESULT ChannelControl::addDSP(int index, DSP *dsp) { return call<&ChannelControlI::addDSP>(this, index, dsp); }
ZIRK_RESULT ChannelControl::removeDSP(DSP *dsp) { return call<&ChannelControlI::removeDSP>(this, dsp); }
ZIRK_RESULT ChannelControl::getDSP(int index, DSP **dsp) { return call<&ChannelControlI::getDSP>(this, index, dsp); }
ZIRK_RESULT ChannelControl::getNumDSPs(int *numdsps) { return call<&ChannelControlI::getNumDSPs>(this, numdsps); }
ZIRK_RESULT ChannelControl::setDSPIndex(DSP *dsp, int index)
{ return call<&ChannelControlI::setDSPIndex>(this, dsp, index); }
ZIRK_RESULT ChannelControl::getDSPIndex(DSP *dsp, int *index)
{ return call<&ChannelControlI::getDSPIndex>(this, dsp, index); }

ZIRK_RESULT ChannelControl::set3DAttributes(const ZIRK_VECTOR *pos, const ZIRK_VECTOR *vel)
{ return call<&ChannelControlI::set3DAttributes>(this, pos, vel); }
ZIRK_RESULT ChannelControl::get3DAttributes(ZIRK_VECTOR *pos, ZIRK_VECTOR *vel)
{ return call<&ChannelControlI::get3DAttributes>(this, pos, vel); }
ZIRK_RESULT ChannelControl::set3DMinMaxDistance(float mindistance, float maxdistance)
{ return call<&ChannelControlI::set3DMinMaxDistance>(this, mindistance, maxdistance); }
ZIRK_RESULT ChannelControl::get3DMinMaxDistance(float *mindistance, float *maxdistance)
{ return call<&ChannelControlI::get3DMinMaxDistance>(this, mindistance, maxdistance); }
ZIRK_RESULT ChannelControl::set3DConeSettings(float insideconeangle, float outsideconeangle, float outsidevolume)
{ return call<&ChannelControlI::set3DConeSettings>(this, insideconeangle, outsideconeangle, outsidevolume); }
ZIRK_RESULT ChannelControl::get3DConeSettings(float *insideconeangle, float *outsideconeangle, float *outsidevolume)
{ return call<&ChannelControlI::get3DConeSettings>(this, insideconeangle, outsideconeangle, outsidevolume); }
ZIRK_RESULT ChannelControl::set3DConeOrientation(ZIRK_VECTOR *orientation)
{ return call<&ChannelControlI::set3DConeOrientation>(this, orientation); }
ZIRK_RESULT ChannelControl::get3DConeOrientation(ZIRK_VECTOR *orientation)
{ return call<&ChannelControlI::get3DConeOrientation>(this, orientation); }
ZIRK_RESULT ChannelControl::set3DCustomRolloff(ZIRK_VECTOR *points, int numpoints)
{ return call<&ChannelControlI::set3DCustomRolloff>(this, points, numpoints); }
ZIRK_RESULT ChannelControl::get3DCustomRolloff(ZIRK_VECTOR **points, int *numpoints)
{ return call<&ChannelControlI::get3DCustomRolloff>(this, points, numpoints); }
ZIRK_RESULT ChannelControl::set3DOcclusion(float directocclusion, float reverbocclusion)
{ return call<&ChannelControlI::set3DOcclusion>(this, directocclusion, reverbocclusion); }
ZIRK_RESULT ChannelControl::get3DOcclusion(float *directocclusion, float *reverbocclusion)
{ return call<&ChannelControlI::get3DOcclusion>(this, directocclusion, reverbocclusion); }
ZIRK_RESULT ChannelControl::set3DSpread(float angle) { return call<&ChannelControlI::set3DSpread>(this, angle); }
ZIRK_RESULT ChannelControl::get3DSpread(float *angle) { return call<&ChannelControlI::get3DSpread>(this, angle); }
ZIRK_RESULT ChannelControl::set3DLevel(float level) { return call<&ChannelControlI::set3DLevel>(this, level); }
ZIRK_RESULT ChannelControl::get3DLevel(float *level) { return call<&ChannelControlI::get3DLevel>(this, level); }
ZIRK_RESULT ChannelControl::set3DDopplerLevel(float level)
{ return call<&ChannelControlI::set3DDopplerLevel>(this, level); }
ZIRK_RESULT ChannelControl::get3DDopplerLevel(float *level)
{ return call<&ChannelControlI::get3DDopplerLevel>(this, level); }
ZIRK_RESULT ChannelControl::set3DDistanceFilter(bool custom, float customlevel, float centerfreq)
{ return call<&ChannelControlI::set3DDistanceFilter>(this, custom, customlevel, centerfreq); }
ZIRK_RESULT ChannelControl::get3DDistanceFilter(bool *custom, float *customlevel, float *centerfreq)
{ return call<&ChannelControlI::get3DDistanceFilter>(this, custom, customlevel, centerfreq); }
ZIRK_RESULT ChannelControl::setUserData(void *userdata)
{ return call<setMember<&ChannelControlI::mUserData>>(this, userdata); }
ZIRK_RESULT ChannelControl::getUserData(void **userdata)
{ return call<getMember<&ChannelControlI::mUserData>>(this, userdata); }
