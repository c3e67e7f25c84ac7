// Speaker modes: how many channels each has, which speaker a channel feeds, and where that speaker stands. Angles are
// in degrees, 0 in front, positive to the right.
#pragma once
#include "runtime/relaxed.h"
#include "zirk_common.h"

#include <span>

// How a channel takes part in panning.
enum class ChannelKind : uint8_t
{
    Positioned, // stands on the ring around the listener
    Height,     // stands on the ring above
    LowFrequency,
    Mono, // the only speaker: plays sounds from all directions alike
    StereoLeft,
    StereoRight
};

struct SpeakerConfiguration
{
    std::span<const float> angles; // for panning with a layout; 3D sounds use SpeakerPositions
    std::span<const ZIRK_SPEAKER> speakers;
    std::span<const ChannelKind> kinds;

    int channels() const { return int(speakers.size()); }
};

// Empty for the modes that have no fixed channels.
const SpeakerConfiguration &speakerConfiguration(ZIRK_SPEAKERMODE mode);

// Two channels without a meaning, for units that mix music.
constexpr auto ZIRK_SPEAKERMODE_PLAIN_STEREO = ZIRK_SPEAKERMODE(1000);

// Channel orders of sounds, in addition to those of ZIRK_CHANNELORDER.
constexpr auto kOrderCentreSecond = ZIRK_CHANNELORDER(2); // FL C FR SL SR LFE
constexpr auto kOrderAllMono = ZIRK_CHANNELORDER(3);      // each channel is a mono sound
constexpr auto kOrderAllStereo = ZIRK_CHANNELORDER(4);    // each pair of channels is a stereo sound
constexpr auto kOrderBackCentre = ZIRK_CHANNELORDER(6);   // FL FR C LFE BC SL SR

// The number of channels; 0 for a mode that does not fix it.
int speakerModeChannels(ZIRK_SPEAKERMODE mode);
// The mode that has this number of channels; raw if there is none.
ZIRK_SPEAKERMODE speakerModeFromChannels(int channels);
// Converts a mask with one bit for each speaker to a mask with one bit for each channel of the mode.
uint32_t speakerMaskToChannelMask(uint32_t mask, ZIRK_SPEAKERMODE mode);

// Places a direction in the horizontal plane on a scale that grows clockwise from 0 (45 degrees to the left) to 8;
// 4 units are a half circle. Cheaper than an angle and as good for sorting.
float pseudoAngle(float x, float z);

// One speaker of the host's room, as 3D sounds are panned to it.
struct SpeakerPosition
{
    ZIRK_SPEAKER speaker;
    int slot; // the output channel
    ZIRK_VECTOR position;
    ZIRK_VECTOR direction; // of length 1 in the horizontal plane, or zero
    float pseudoAngle;
    float angle;
    bool active;
    bool vectorPair; // with the next speaker: pan by vectors. False for two opposite speakers: pan by equal power.
    float pairSign;
};

// Where the speakers stand around the listener. The host may move them.
class SpeakerPositions
{
public:
    // The usual places for a mode. `surroundsAtBack`: the device has its two surround speakers behind the listener.
    ZIRK_RESULT setMode(ZIRK_SPEAKERMODE mode, int channelCount, bool surroundsAtBack);
    // `x` to the right, `y` to the front.
    ZIRK_RESULT setPosition(ZIRK_SPEAKER speaker, float x, float y, bool active);
    ZIRK_RESULT getPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active) const;
    bool isActive(ZIRK_SPEAKER speaker) const;
    // One bit for each speaker around the listener that the host has switched off. Any thread.
    uint32_t switchedOff() const { return mSwitchedOff; }

    // Clockwise, without the low-frequency speaker and those that are off.
    std::span<const SpeakerPosition *const> sorted() const { return {mSorted, size_t(mSortedCount)}; }

private:
    int slotOf(ZIRK_SPEAKER speaker) const;
    void place(int slot, ZIRK_SPEAKER speaker, float x, float y, bool active);
    void sort();
    void preparePairs();

    ZIRK_SPEAKERMODE mMode = ZIRK_SPEAKERMODE_RAW;
    int mChannelCount = 0;
    int mSortedCount = 0;
    Relaxed<uint32_t> mSwitchedOff;
    SpeakerPosition mSpeakers[ZIRK_SPEAKER_MAX] = {};
    SpeakerPosition *mSorted[ZIRK_SPEAKER_MAX] = {};
};
