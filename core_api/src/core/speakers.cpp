// The speakers and channels of each speaker mode, and the positions of the speakers in the room.
//
// 3D sounds are panned between two neighbours in the circle of speakers around the listener. So sort() puts the
// speakers in clockwise order, and preparePairs() then decides how sounds are panned between each speaker and the next
// one.
#include "core/speakers.h"

#include "core/vector.h"
#include "runtime/debug.h"
#include "runtime/give.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace
{
using enum ChannelKind;

constexpr ZIRK_SPEAKER kSpeakers[] = {
    ZIRK_SPEAKER_FRONT_LEFT,     ZIRK_SPEAKER_FRONT_RIGHT,     ZIRK_SPEAKER_FRONT_CENTER,  ZIRK_SPEAKER_LOW_FREQUENCY,
    ZIRK_SPEAKER_SURROUND_LEFT,  ZIRK_SPEAKER_SURROUND_RIGHT,  ZIRK_SPEAKER_BACK_LEFT,     ZIRK_SPEAKER_BACK_RIGHT,
    ZIRK_SPEAKER_TOP_FRONT_LEFT, ZIRK_SPEAKER_TOP_FRONT_RIGHT, ZIRK_SPEAKER_TOP_BACK_LEFT, ZIRK_SPEAKER_TOP_BACK_RIGHT};
constexpr ZIRK_SPEAKER kQuadSpeakers[] = {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_RIGHT, ZIRK_SPEAKER_SURROUND_LEFT,
                                          ZIRK_SPEAKER_SURROUND_RIGHT};
constexpr ZIRK_SPEAKER kSurroundSpeakers[] = {ZIRK_SPEAKER_FRONT_LEFT, ZIRK_SPEAKER_FRONT_RIGHT,
                                              ZIRK_SPEAKER_FRONT_CENTER, ZIRK_SPEAKER_SURROUND_LEFT,
                                              ZIRK_SPEAKER_SURROUND_RIGHT};

constexpr ChannelKind kMonoKinds[] = {Mono};
constexpr ChannelKind kStereoKinds[] = {StereoLeft, StereoRight};
constexpr ChannelKind kPositionedKinds[] = {Positioned, Positioned, Positioned, Positioned, Positioned};
// The kinds of the channels in 7.1.4; smaller modes use the first ones.
constexpr ChannelKind kAllChannelKinds[] = {Positioned, Positioned, Positioned, LowFrequency, Positioned, Positioned,
                                            Positioned, Positioned, Height,     Height,       Height,     Height};

// The angles for SpeakerConfiguration::angles, in degrees.
constexpr float kMonoAngles[] = {0};
constexpr float kStereoAngles[] = {-90, 90};
constexpr float kQuadAngles[] = {-45, 45, -135, 135};
constexpr float kSurroundAngles[] = {-30, 30, 0, -110, 110};
constexpr float k5Point1Angles[] = {-30, 30, 0, 0, -110, 110};
constexpr float k7Point1Point4Angles[] = {-30, 30, 0, 0, -90, 90, -150, 150, -45, 45, -135, 135};

// The speakers, kinds and angles of 7.1.4. Most other modes use the first speakers and kinds.
const std::span<const ZIRK_SPEAKER> k7Point1Point4Speakers = kSpeakers;
const std::span<const ChannelKind> kAllKinds = kAllChannelKinds;
const std::span<const float> kAllAngles = k7Point1Point4Angles;

const SpeakerConfiguration kConfigurations[ZIRK_SPEAKERMODE_MAX] = {
    {}, // default
    {}, // raw
    {kMonoAngles, k7Point1Point4Speakers.first(1), kMonoKinds},
    {kStereoAngles, k7Point1Point4Speakers.first(2), kStereoKinds},
    {kQuadAngles, kQuadSpeakers, std::span(kPositionedKinds).first(4)},
    {kSurroundAngles, kSurroundSpeakers, kPositionedKinds},
    {k5Point1Angles, k7Point1Point4Speakers.first(6), kAllKinds.first(6)},
    {kAllAngles.first(8), k7Point1Point4Speakers.first(8), kAllKinds.first(8)},
    {kAllAngles, k7Point1Point4Speakers, kAllKinds},
};
} // namespace

const SpeakerConfiguration &speakerConfiguration(ZIRK_SPEAKERMODE mode)
{
    const bool isKnown = unsigned(mode) < std::size(kConfigurations);
    return kConfigurations[isKnown ? mode : ZIRK_SPEAKERMODE_RAW];
}

int speakerModeChannels(ZIRK_SPEAKERMODE mode)
{
    return mode == ZIRK_SPEAKERMODE_PLAIN_STEREO ? 2 : speakerConfiguration(mode).channels();
}

ZIRK_SPEAKERMODE speakerModeFromChannels(int channels)
{
    for (int mode = ZIRK_SPEAKERMODE_MONO; mode < ZIRK_SPEAKERMODE_MAX; ++mode)
        if (kConfigurations[mode].channels() == channels)
            return ZIRK_SPEAKERMODE(mode);
    return ZIRK_SPEAKERMODE_RAW;
}

uint32_t speakerMaskToChannelMask(uint32_t mask, ZIRK_SPEAKERMODE mode)
{
    if (mode == ZIRK_SPEAKERMODE_QUAD)
        // Without centre and low frequency: the surround bits 4 and 5 become channels 2 and 3.
        return (mask >> 2 & 12) | (mask & 3);
    if (mode == ZIRK_SPEAKERMODE_SURROUND)
        // Without low frequency: the surround bits 4 and 5 become channels 3 and 4.
        return (mask >> 1 & 24) | (mask & 7);
    return mask;
}

float pseudoAngle(float x, float z)
{
    if (x == 0 && z == 0)
        return 0;
    // A direction to the front has the pseudo-angle `front`, and a direction to the right has the pseudo-angle `right`.
    // A direction to the back or to the left is first mirrored to the opposite side.
    if (std::fabs(x) <= std::fabs(z))
    {
        const float front = x / std::fabs(z) + 1;
        return z < 0 ? 6 - front : front;
    }
    const float right = 3 - z / std::fabs(x);
    return x < 0 ? 10 - right : right;
}

// Sets the direction of a speaker, and its angles. The length of (x, z) doesn't matter.
static void setDirection(SpeakerPosition &speaker, float x, float z)
{
    const float length = std::sqrt(x * x + z * z);
    speaker.direction = length > 0 ? ZIRK_VECTOR{x / length, 0, z / length} : ZIRK_VECTOR{0, 0, 0};
    speaker.pseudoAngle = pseudoAngle(speaker.direction.x, speaker.direction.z);
    speaker.angle = std::atan2(speaker.direction.x, speaker.direction.z) * kDegreesPerRadian;
}

ZIRK_RESULT SpeakerPositions::setMode(ZIRK_SPEAKERMODE mode, int channelCount, bool surroundsAtBack)
{
    mMode = mode;
    mChannelCount = channelCount;

    // The angles are those of speakerConfiguration(), with these exceptions: A stereo pair is in front, not at the
    // sides. The surround speakers of 5.1 can be at the back. Height speakers are inactive, so 3D sounds are not panned
    // to them, until the host gives them a position and activates them.
    const SpeakerConfiguration &layout = speakerConfiguration(mode);
    for (int channel = 0; channel < layout.channels(); ++channel)
    {
        float angle = layout.angles[channel];
        const bool isHeight = layout.kinds[channel] == ChannelKind::Height;
        if (mode == ZIRK_SPEAKERMODE_STEREO)
            angle = angle < 0 ? -30 : 30;
        else if (mode == ZIRK_SPEAKERMODE_5POINT1 && surroundsAtBack && std::fabs(angle) > 90)
            angle = angle < 0 ? -150 : 150;
        else if (isHeight)
            angle = 0;
        angle *= kRadiansPerDegree;
        setSpeaker(channel, layout.speakers[channel], std::sin(angle), std::cos(angle), !isHeight);
    }
    sort();
    return ZIRK_OK;
}

int SpeakerPositions::channelOf(ZIRK_SPEAKER speaker) const
{
    if (speaker < 0 || speaker >= ZIRK_SPEAKER_MAX)
        return -1;
    int channel = speaker;
    if (mMode == ZIRK_SPEAKERMODE_QUAD || mMode == ZIRK_SPEAKERMODE_SURROUND)
    {
        const auto &speakers = speakerConfiguration(mMode).speakers;
        channel = int(std::find(speakers.begin(), speakers.end(), speaker) - speakers.begin());
    }
    return channel < mChannelCount ? channel : -1;
}

void SpeakerPositions::setSpeaker(int channel, ZIRK_SPEAKER speaker, float x, float y, bool active)
{
    SpeakerPosition &position = mSpeakers[channel];
    position.speaker = speaker;
    position.outputChannel = channel;
    position.position = {x, 0, y};
    position.active = active;
}

ZIRK_RESULT SpeakerPositions::setPosition(ZIRK_SPEAKER speaker, float x, float y, bool active)
{
    ZIRK_REQUIRE(std::isfinite(x) && std::isfinite(y), ZIRK_ERR_BAD_FLOAT);
    const int channel = channelOf(speaker);
    ZIRK_REQUIRE(channel >= 0, ZIRK_ERR_BAD_ARGUMENT);
    setSpeaker(channel, speaker, x, y, active);
    sort();
    return ZIRK_OK;
}

ZIRK_RESULT SpeakerPositions::getPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active) const
{
    const int channel = channelOf(speaker);
    ZIRK_REQUIRE(channel >= 0, ZIRK_ERR_BAD_ARGUMENT);
    give(x, mSpeakers[channel].position.x);
    give(y, mSpeakers[channel].position.z);
    give(active, mSpeakers[channel].active);
    return ZIRK_OK;
}

bool SpeakerPositions::isActive(ZIRK_SPEAKER speaker) const
{
    const int channel = channelOf(speaker);
    return channel >= 0 && mSpeakers[channel].active;
}

void SpeakerPositions::sort()
{
    mSortedCount = 0;
    uint32_t switchedOffMask = 0;
    const int channelCount = mMode == ZIRK_SPEAKERMODE_RAW ? 0 : std::min(mChannelCount, int(ZIRK_SPEAKER_MAX));
    for (SpeakerPosition &speaker : std::span(mSpeakers, size_t(channelCount)))
    {
        if (!speaker.active)
        {
            if (speaker.speaker < ZIRK_SPEAKER_TOP_FRONT_LEFT)
                switchedOffMask |= 1u << speaker.speaker;
            continue;
        }
        setDirection(speaker, speaker.position.x, speaker.position.z);
        if (speaker.speaker == ZIRK_SPEAKER_LOW_FREQUENCY)
            continue;
        int insertIndex = mSortedCount++;
        for (; insertIndex > 0 && mSorted[insertIndex - 1]->pseudoAngle > speaker.pseudoAngle; --insertIndex)
            mSorted[insertIndex] = mSorted[insertIndex - 1];
        mSorted[insertIndex] = &speaker;
    }
    mSwitchedOffMask = switchedOffMask;
    preparePairs();
}

void SpeakerPositions::preparePairs()
{
    // The speaker that follows the one at index `i` clockwise. The first speaker follows the last one.
    const auto next = [this](int i) { return mSorted[(i + 1) % mSortedCount]; };

    // Vectors can't be used for panning between two neighbours that are more than half a circle apart. This loop makes
    // the directions of such a pair exactly opposite, parallel to the line between the two speakers. The loop below
    // recognises opposite directions, and chooses panning with equal power for them.
    for (int i = 0; i < mSortedCount; ++i)
    {
        SpeakerPosition &a = *mSorted[i];
        SpeakerPosition &b = *next(i);
        // In pseudo-angles, half a circle is 4. From the last speaker to the first, the difference is negative.
        const float gap = b.pseudoAngle - a.pseudoAngle;
        if (!(gap > 4 || (gap < 0 && gap > -4)))
            continue;
        const float x = a.direction.x - b.direction.x;
        const float z = a.direction.z - b.direction.z;
        setDirection(a, x, z);
        setDirection(b, -x, -z);
        break;
    }

    for (int i = 0; i < mSortedCount; ++i)
    {
        SpeakerPosition &a = *mSorted[i];
        const SpeakerPosition &b = *next(i);
        // Vectors can't be used for panning between two speakers in the same or in opposite directions.
        a.pansWithVectors =
            a.pseudoAngle != b.pseudoAngle && std::fabs(std::fabs(b.pseudoAngle - a.pseudoAngle) - 4) > 0.002f;
        if (a.pansWithVectors)
            a.gainSign = a.direction.x * b.direction.z - b.direction.x * a.direction.z > 0 ? 1.0f : -1.0f;
    }
}
