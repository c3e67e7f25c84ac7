// Speaker modes: the number of channels, the speaker for each channel, and the speaker's position. Angles are in
// degrees, 0 in front, positive to the right.
#pragma once
#include "runtime/relaxed.h"
#include "zirk_common.h"

#include <span>

// How a channel takes part in panning.
enum class ChannelKind : uint8_t
{
    Positioned, // a speaker at ear height around the listener
    Height,     // a speaker above the listener
    LowFrequency,
    Mono, // the only speaker: gets sounds from all directions at equal level
    StereoLeft,
    StereoRight
};

// The channels of a speaker mode: each span has one element for each channel.
struct SpeakerConfiguration
{
    std::span<const float> angles; // used for panning by angle; 3D sounds use SpeakerPositions
    std::span<const ZIRK_SPEAKER> speakers;
    std::span<const ChannelKind> kinds;

    int channels() const { return int(speakers.size()); }
};

// Returns the speakers of a mode. ZIRK_SPEAKERMODE_DEFAULT and _RAW have no fixed number of channels: the result is
// then empty.
const SpeakerConfiguration &speakerConfiguration(ZIRK_SPEAKERMODE mode);

// Two channels that don't belong to speakers. The engine itself never chooses this mode: only hosts and their units use
// it.
constexpr auto ZIRK_SPEAKERMODE_PLAIN_STEREO = ZIRK_SPEAKERMODE(1000);

// Channel orders that sounds can have besides the public values of ZIRK_CHANNELORDER.
constexpr auto kOrderCentreSecond = ZIRK_CHANNELORDER(2); // FL C FR SL SR LFE
constexpr auto kOrderAllMono = ZIRK_CHANNELORDER(3);      // each channel is a separate mono signal
constexpr auto kOrderAllStereo = ZIRK_CHANNELORDER(4);    // each pair of channels is a separate stereo signal
constexpr auto kOrderBackCentre = ZIRK_CHANNELORDER(6);   // FL FR C LFE BC SL SR

// The number of channels of a mode; 0 for ZIRK_SPEAKERMODE_DEFAULT and _RAW.
int speakerModeChannels(ZIRK_SPEAKERMODE mode);
// The mode that has this number of channels; ZIRK_SPEAKERMODE_RAW if there is none.
ZIRK_SPEAKERMODE speakerModeFromChannels(int channels);
// Converts a mask with one bit for each speaker to a mask with one bit for each channel of the mode.
uint32_t speakerMaskToChannelMask(uint32_t mask, ZIRK_SPEAKERMODE mode);

// Converts a horizontal direction to a number that sorts like its angle, but costs less. The number is 0 at 45 degrees
// to the left of the front, and grows clockwise, by 2 for each quarter of a circle. `x` points to the right, `z` to the
// front.
float pseudoAngle(float x, float z);

// A speaker of the real room, to which 3D sounds are panned.
struct SpeakerPosition
{
    ZIRK_SPEAKER speaker;
    int outputChannel;     // index of the channel to which the speaker is connected
    ZIRK_VECTOR position;  // relative to the listener: x to the right, z to the front
    ZIRK_VECTOR direction; // horizontal direction, a vector of length 1; zero if the speaker is directly above
    float pseudoAngle;     // of `direction`: see the function pseudoAngle()
    float angle;           // of `direction`, in degrees
    bool active;           // false: 3D sounds are not panned to this speaker
    // True: sounds between this speaker and the next one clockwise are panned with vectors. False: they are panned with
    // equal power, because the two speakers are in the same or in opposite directions.
    bool pansWithVectors;
    float gainSign; // 1 or -1: makes the gains of both speakers positive for a direction between them
};

// The positions of the speakers around the listener. The host may change them.
class SpeakerPositions
{
public:
    // Sets the standard positions for a mode. With `surroundsAtBack`, the two surround speakers of a 5.1 device stand
    // behind the listener instead of at the sides.
    ZIRK_RESULT setMode(ZIRK_SPEAKERMODE mode, int channelCount, bool surroundsAtBack);
    // `x` to the right, `y` to the front.
    ZIRK_RESULT setPosition(ZIRK_SPEAKER speaker, float x, float y, bool active);
    ZIRK_RESULT getPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active) const;
    bool isActive(ZIRK_SPEAKER speaker) const;
    // A bit mask of the speakers at ear height that the host has switched off. Any thread may call this.
    uint32_t switchedOffMask() const { return mSwitchedOffMask; }

    // The speakers in clockwise order, without the low-frequency speaker and those that are switched off.
    std::span<const SpeakerPosition *const> sorted() const { return {mSorted, size_t(mSortedCount)}; }

private:
    // Returns the speaker's output channel, which is its index in mSpeakers; -1 if the mode has no such speaker.
    int channelOf(ZIRK_SPEAKER speaker) const;
    void setSpeaker(int channel, ZIRK_SPEAKER speaker, float x, float y, bool active);
    // Updates mSorted, and everything that is derived from the positions.
    void sort();
    void preparePairs(); // sets `pansWithVectors` and `gainSign` of the sorted speakers

    ZIRK_SPEAKERMODE mMode = ZIRK_SPEAKERMODE_RAW;
    int mChannelCount = 0;
    int mSortedCount = 0;
    Relaxed<uint32_t> mSwitchedOffMask;
    SpeakerPosition mSpeakers[ZIRK_SPEAKER_MAX] = {}; // index: the output channel
    SpeakerPosition *mSorted[ZIRK_SPEAKER_MAX] = {};  // see sorted()
};
