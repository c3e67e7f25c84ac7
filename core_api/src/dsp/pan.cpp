// The speakers around the listener form a ring. Two neighbours are a pair, which plays the sources in the arc between
// them: from the first speaker clockwise to the second. If neighbours are more than 180 degrees apart, the arc between
// them is a gap. Two virtual speakers in the gap then form a pair instead. A source that covers a wide arc (its extent)
// is played by several pairs.
//
// In a matrix, each row has the gains of one output channel, and each column those of one source channel.
#include "dsp/pan.h"

#include "core/vector.h"
#include "runtime/debug.h"

#include <algorithm>
#include <cmath>

constexpr float kHalfPower = 0.70710677f; // the gain that halves the power of a signal

// Converts an angle to the range from -180 up to 180 degrees.
static float wrapAngle(float angle)
{
    if (!std::isfinite(angle))
        return 0;
    if (std::fabs(angle) > 3600)
        angle = std::fmod(angle, 360.0f);
    while (angle < -180)
        angle += 360;
    while (angle >= 180)
        angle -= 360;
    return angle;
}

// Returns the width of an arc. The arcs in this file go clockwise from `from` to `to`.
static float clockwiseWidth(float from, float to)
{
    return from <= to ? to - from : 360 - (from - to);
}

// The angle in the middle of an arc.
static float middleOfArc(float from, float to)
{
    const float half = (from + to) / 2;
    if (from <= to)
        return half;
    return half >= 0 ? half - 180 : half + 180;
}

// The smaller angle between two directions, from 0 to 180.
static float angularDistance(float a, float b)
{
    const float width = clockwiseWidth(a, b);
    return width > 180 ? 360 - width : width;
}

// Is the angle in the arc that goes clockwise from `from` to `to`?
static bool isInArc(float angle, float from, float to)
{
    if (from < to)
        return angle >= from && angle <= to;
    return angle >= 0 ? angle >= from && angle <= to + 360 : angle >= from - 360 && angle <= to;
}

namespace
{
// The parts of the first arc that a second arc also covers, in degrees from the start of the first. If the arcs are
// wide, there may be two such parts.
struct Overlap
{
    struct
    {
        float from;
        float to;
    } parts[2];
    int count = 0;

    Overlap(float start, float width, float otherStart, float otherWidth)
    {
        const float otherFrom = clockwiseWidth(start, otherStart);
        add(otherFrom, std::min(width, otherFrom + otherWidth));
        // If the other arc is so wide that it reaches `start` again, it also covers a part that begins at `start`.
        add(0, std::min(width, otherFrom - 360 + otherWidth));
    }
    void add(float from, float to)
    {
        if (to > from)
            parts[count++] = {from, to};
    }
};
} // namespace

Pan::Speaker Pan::speakerAt(int channel, float angle)
{
    angle = wrapAngle(angle);
    return {channel, angle, std::sin(angle * kRadiansPerDegree), std::cos(angle * kRadiansPerDegree)};
}

// Fails if the arc from the first speaker clockwise to the second is wider than a half circle.
ZIRK_RESULT Pan::makeSpeakerPair(Pair &pair, const Speaker &first, const Speaker &second)
{
    const float difference = second.angle - first.angle;
    ZIRK_REQUIRE(difference <= 181 && !(difference < 0 && difference > -179), ZIRK_ERR_BAD_ARGUMENT);
    pair = {{first, second, clockwiseWidth(first.angle, second.angle)}, 0, 0};
    if (pair.width > 0 && pair.width <= 179)
    {
        pair.inverseDeterminant = 1 / (first.x * second.z - first.z * second.x);
        pair.sign = pair.inverseDeterminant > 0 ? 1.0f : -1.0f;
    }
    return ZIRK_OK;
}

ZIRK_RESULT Pan::init(std::span<const ChannelKind> kinds, std::span<const float> angles)
{
    *this = Pan();
    ZIRK_ASSERT_TEXT(kinds.size() <= kMaxChannels, "channelCount >= 0 && channelCount <= ZIRK_SPEAKER_MAX",
                     ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT_TEXT(angles.size() >= kinds.size(), "speakerDirections", ZIRK_ERR_BAD_ARGUMENT);
    mChannels = int(kinds.size());
    List<Speaker> ring;
    for (int channel = 0; channel < mChannels; ++channel)
    {
        switch (kinds[channel])
        {
        case ChannelKind::Positioned:
            ring.add(speakerAt(channel, angles[channel]));
            break;
        case ChannelKind::Height:
            mHeight.add(speakerAt(channel, angles[channel]));
            break;
        case ChannelKind::LowFrequency:
            ZIRK_CHECK_TEXT(mLfeChannel < 0, "lfeCount <= 1");
            mLfeChannel = channel;
            break;
        case ChannelKind::Mono:
            mMono.add(channel);
            break;
        case ChannelKind::StereoLeft:
            mStereoLeft.add(channel);
            break;
        case ChannelKind::StereoRight:
            mStereoRight.add(channel);
            break;
        }
    }
    ZIRK_ASSERT_TEXT(mStereoLeft.count == mStereoRight.count, "stereoLeftCount == stereoRightCount",
                     ZIRK_ERR_BAD_ARGUMENT);
    return createRing(ring);
}

ZIRK_RESULT Pan::initFromLayout(const Pan &source, uint32_t channelMask, bool heightRing)
{
    ZIRK_CHECK_TEXT(source.mChannels > 0, "layout->isValid()");
    const auto isSelected = [channelMask](int channel) { return channel >= 0 && channelMask >> channel & 1; };

    List<Speaker> ring;
    for (const Speaker &speaker : heightRing ? source.mHeight : source.mRing)
        if (isSelected(speaker.channel))
            ring.add(speaker);
    Pan layout;
    layout.mChannels = source.mChannels;
    layout.mLfeChannel = isSelected(source.mLfeChannel) ? source.mLfeChannel : -1;
    if (!heightRing)
        layout.mHeight = source.mHeight;
    layout.mMono = source.mMono;
    layout.mStereoLeft = source.mStereoLeft;
    layout.mStereoRight = source.mStereoRight;
    *this = layout;
    return createRing(ring);
}

ZIRK_RESULT Pan::initFromActive(const Pan &source, uint32_t channelMask)
{
    ZIRK_TRY(initFromLayout(source, channelMask, false));
    for (const List<int> &side : {mStereoLeft, mStereoRight})
        for (const int channel : side)
            if (channelMask >> channel & 1)
                mMono.add(channel);
    mStereoLeft = mStereoRight = {};
    return ZIRK_OK;
}

ZIRK_RESULT Pan::createRing(List<Speaker> &speakers)
{
    if (speakers.count)
        return sortSpeakersAndCreateSpeakerPairs(speakers);
    if (!hasStereo())
        return ZIRK_OK;
    // There are only stereo channels: a speaker on each side.
    mPairs.count = 1;
    return makeSpeakerPair(mPairs[0], speakerAt(mStereoLeft[0], -90), speakerAt(mStereoRight[0], 90));
}

// Sets mRing, mPairs, and everything that follows from them.
ZIRK_RESULT Pan::sortSpeakersAndCreateSpeakerPairs(List<Speaker> &speakers)
{
    mRing = speakers;
    const int count = mRing.count;
    std::sort(mRing.items, mRing.items + count, [](const Speaker &a, const Speaker &b) { return a.angle < b.angle; });
    for (int i = 1; i < count; ++i)
    {
        if (mRing[i - 1].angle != mRing[i].angle)
            continue;
        *this = Pan(); // two speakers have the same angle
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    if (count < 2)
        return ZIRK_OK;

    mPairs.count = count;
    const Speaker *frontLeft = nullptr;
    const Speaker *frontRight = nullptr;
    // Replaces `closest` by `speaker` if `speaker` is closer to the angle. If two speakers are equally close, the one
    // with the larger angle is used.
    const auto updateClosest = [](const Speaker *&closest, const Speaker &speaker, float angle)
    {
        const float distance = angularDistance(speaker.angle, angle);
        if (!closest || distance <= angularDistance(closest->angle, angle))
            closest = &speaker;
    };
    for (int i = 0; i < count; ++i)
    {
        const Speaker &current = mRing[i];
        const Speaker &next = mRing[(i + 1) % count];
        if (clockwiseWidth(current.angle, next.angle) > 180)
        {
            // The gap is too wide to pan between its speakers. So two virtual speakers, opposite each other, are placed
            // inside the gap.
            const float centre = middleOfArc(current.angle, next.angle);
            const Speaker virtual1 = speakerAt(current.channel, centre - 90);
            const Speaker virtual2 = speakerAt(next.channel, centre + 90);
            ZIRK_TRY(makeSpeakerPair(mPairs[i], virtual1, virtual2));
            mGapHalves[0] = {current, virtual1, clockwiseWidth(current.angle, virtual1.angle)};
            mGapHalves[1] = {virtual2, next, clockwiseWidth(virtual2.angle, next.angle)};
            mHasGap = true;
        }
        else
            ZIRK_TRY(makeSpeakerPair(mPairs[i], current, next));

        if (current.angle >= -90 && current.angle < 0)
            updateClosest(frontLeft, current, -45);
        else if (current.angle > 0 && current.angle <= 90)
            updateClosest(frontRight, current, 45);
    }
    mFrontLeft = frontLeft ? frontLeft->channel : -1;
    mFrontRight = frontRight ? frontRight->channel : -1;
    return ZIRK_OK;
}

// Pans between opposite speakers, with constant power over the half circle between them. `cosine`: the cosine of the
// angle between the source and the first speaker.
static void panOpposite(float cosine, float &firstGain, float &secondGain, float level)
{
    const float root = std::sqrt(2 - cosine * cosine);
    firstGain += (root + cosine) / 2 * level;
    secondGain += (root - cosine) / 2 * level;
}

// Adds the gains with which two speakers together play a sound from a direction. `normalised`: see panToDirection().
void Pan::panPair(bool normalised, const Pair &pair, float &firstGain, float &secondGain, float direction, float level)
{
    const Speaker &a = pair.first;
    const Speaker &b = pair.second;
    const float x = std::sin(direction * kRadiansPerDegree);
    const float z = std::cos(direction * kRadiansPerDegree);
    if (pair.inverseDeterminant == 0)
        return panOpposite(a.x * x + a.z * z, firstGain, secondGain, level);
    const float gainA = b.z * x - b.x * z;
    const float gainB = a.x * z - a.z * x;
    const float scale = normalised ? pair.sign / std::sqrt(gainA * gainA + gainB * gainB) : pair.inverseDeterminant;
    firstGain += gainA * scale * level;
    secondGain += gainB * scale * level;
}

void Pan::panToDirection(bool normalised, int rowStride, float *column, float direction, float extent,
                         float level) const
{
    direction = wrapAngle(direction);
    if (mRing.count == 0)
    {
        if (!hasStereo())
        {
            for (int channel : mMono)
                column[channel * rowStride] += level;
            return;
        }
        // A wider source is panned closer to the middle.
        const float halfExtent = extent * kRadiansPerDegree / 2;
        const float narrowing = std::fabs(extent) < 0.00001f ? 1 : std::sin(halfExtent) / halfExtent;
        float left = 0;
        float right = 0;
        panPair(false, mPairs[0], left, right,
                std::asin(std::sin(direction * kRadiansPerDegree) * narrowing) * kDegreesPerRadian, level);
        for (int channel : mStereoLeft)
            column[channel * rowStride] += left;
        for (int channel : mStereoRight)
            column[channel * rowStride] += right;
        return;
    }
    if (mRing.count == 1)
    {
        column[mRing[0].channel * rowStride] += level;
        return;
    }
    if (extent >= 360)
    {
        for (const Speaker &speaker : mRing)
            column[speaker.channel * rowStride] += level / std::sqrt(float(mRing.count));
        return;
    }
    if (extent > 0)
        return panArc(normalised, rowStride, column, direction, extent, level);

    for (const Pair &pair : mPairs)
    {
        if (!isInArc(direction, pair.first.angle, pair.second.angle))
            continue;
        return panPair(normalised, pair, column[pair.first.channel * rowStride],
                       column[pair.second.channel * rowStride], direction, level);
    }
    if (!mHasGap)
        return;
    // The source is between a speaker and the virtual speaker beside it: only the real one plays it.
    for (const Arc &half : mGapHalves)
        if (isInArc(direction, half.first.angle, half.second.angle))
            column[half.first.channel * rowStride] += level;
}

// Pans a source that covers an arc. Each pair of speakers plays the part of the arc that lies between them.
void Pan::panArc(bool normalised, int rowStride, float *column, float direction, float extent, float level) const
{
    float gains[kMaxChannels] = {};
    const float start = wrapAngle(direction - extent / 2);
    bool isInAnyPair = false; // a part of the source is between the two speakers of a pair
    for (const Pair &pair : mPairs)
    {
        const Overlap overlap(pair.first.angle, pair.width, start, extent);
        for (int i = 0; i < overlap.count; ++i)
        {
            const auto &part = overlap.parts[i];
            panPair(true, pair, gains[pair.first.channel], gains[pair.second.channel],
                    pair.first.angle + (part.from + part.to) / 2, (part.to - part.from) / pair.width);
            isInAnyPair = true;
        }
    }
    if (!isInAnyPair && mHasGap)
    {
        // The whole source is between a speaker and the virtual speaker beside it: only the real one plays it.
        const Arc &half = mGapHalves[0];
        const bool isInFirstHalf = Overlap(half.first.angle, half.width, start, extent).count != 0;
        gains[mGapHalves[isInFirstHalf ? 0 : 1].first.channel] += 1;
    }

    if (normalised)
    {
        float power = 0;
        for (const Speaker &speaker : mRing)
            power += gains[speaker.channel] * gains[speaker.channel];
        if (power > 0)
            level /= std::sqrt(power);
    }
    for (const Speaker &speaker : mRing)
        column[speaker.channel * rowStride] += gains[speaker.channel] * level;
}

void Pan::sumMono(float *gains, float lfeGain, float level) const
{
    if (hasMono())
    {
        for (int channel : mMono)
            gains[channel] += level;
    }
    else if (hasStereo())
    {
        for (int channel : mStereoLeft)
            gains[channel] += level * kHalfPower;
        for (int channel : mStereoRight)
            gains[channel] += level * kHalfPower;
    }
    else
    {
        for (const Speaker &speaker : mRing)
            gains[speaker.channel] += level / std::sqrt(float(mRing.count));
    }
    if (mLfeChannel >= 0)
        gains[mLfeChannel] += lfeGain * level;
}

void Pan::sumMonoToSurround(int rowStride, float *matrix, float direction, float extent, float lfeGain,
                            float level) const
{
    panToDirection(true, rowStride, matrix, direction, extent, level);
    if (mLfeChannel >= 0)
        matrix[mLfeChannel * rowStride] += lfeGain * level;
}

void Pan::sumStereo(int rightOffset, float *gains, float position, float lfeGain, float level) const
{
    float *const left = gains;
    float *const right = gains + rightOffset;
    // Constant power: while the position moves from left to right, the levels are the cosine and sine of an angle from
    // 0 to 90 degrees.
    const float leftLevel = std::cos((position + 100) * 0.007853982f) * level;
    const float rightLevel = std::cos((100 - position) * 0.007853982f) * level;
    if (mLfeChannel >= 0)
    {
        left[mLfeChannel] += leftLevel * lfeGain;
        right[mLfeChannel] += rightLevel * lfeGain;
    }
    if (hasStereo())
    {
        for (int channel : mStereoLeft)
            left[channel] += leftLevel * 1.4142135f;
        for (int channel : mStereoRight)
            right[channel] += rightLevel * 1.4142135f;
        return;
    }
    if (hasMono() || mRing.count == 1)
    {
        const auto add = [&](int channel)
        {
            left[channel] += leftLevel;
            right[channel] += rightLevel;
        };
        for (int channel : mMono)
            add(channel);
        if (!hasMono())
            add(mRing[0].channel);
        return;
    }
    if (mRing.count == 0)
        return;
    // The left output gets the channels on the left half of the circle, the right output those on the right half.
    float leftAndRight[kMaxChannels * 2] = {};
    panToDirection(true, 2, leftAndRight, -90, 180, leftLevel * 1.4142135f);
    panToDirection(true, 2, leftAndRight + 1, 90, 180, rightLevel * 1.4142135f);
    for (int channel = 0; channel < mChannels; ++channel)
    {
        left[channel] += leftAndRight[channel * 2];
        right[channel] += leftAndRight[channel * 2 + 1];
    }
}

// Scales the gains so that their total power is that of `level`, and adds them to the column.
static void addNormalizedGains(int count, const float *gains, int rowStride, float *column, float level)
{
    float power = 0;
    for (int i = 0; i < count; ++i)
        power += gains[i] * gains[i];
    if (power == 0)
        return;
    level /= std::sqrt(power);
    for (int i = 0; i < count; ++i)
        column[i * rowStride] += gains[i] * level;
}

void Pan::sumStereoToSurround(int rowStride, float *matrix, float direction, float extent, float rotation,
                              float lfeGain, float level) const
{
    float *const left = matrix;
    float *const right = matrix + 1;
    if (mRing.count == 0 && !hasStereo())
    {
        for (int channel : mMono)
        {
            left[channel * rowStride] += level * kHalfPower;
            right[channel * rowStride] += level * kHalfPower;
        }
    }
    else
    {
        // All angles are relative to the source's direction. First, each channel covers a half circle: the half circle
        // of the left channel ends at `leftEnd`, and that of the right channel starts there. Then `scale` narrows the
        // whole circle to the extent of the source. This moves angles just before 180 degrees to one end of the source,
        // and angles just after it to the other end. So a half circle that contains 180 degrees is split there into two
        // parts.
        const float leftEnd = wrapAngle(rotation - direction);
        const float scale = extent / 360;
        const auto panHalfCircle = [&](float *column, float centre)
        { panToDirection(true, rowStride, column, direction + scale * centre, 180 * scale, level); };
        const auto panSplitHalfCircle = [&](float *column, float centre1, float width1, float centre2, float width2)
        {
            float gains[kMaxChannels] = {};
            panToDirection(false, 1, gains, direction + scale * centre1, scale * width1, level * width1 / 180);
            panToDirection(false, 1, gains, direction + scale * centre2, scale * width2, level * width2 / 180);
            addNormalizedGains(mChannels, gains, rowStride, column, level);
        };
        if (leftEnd < 0)
        {
            panSplitHalfCircle(left, (leftEnd - 180) / 2, leftEnd + 180, leftEnd / 2 + 180, -leftEnd);
            panHalfCircle(right, leftEnd + 90);
        }
        else
        {
            panHalfCircle(left, leftEnd - 90);
            if (leftEnd == 0)
                panHalfCircle(right, 90);
            else
                panSplitHalfCircle(right, leftEnd / 2 + 90, 180 - leftEnd, leftEnd / 2 - 180, leftEnd);
        }
    }
    if (mLfeChannel >= 0)
    {
        left[mLfeChannel * rowStride] += lfeGain * level * kHalfPower;
        right[mLfeChannel * rowStride] += lfeGain * level * kHalfPower;
    }
}

void Pan::sumRing(const Pan &target, int rowStride, float *matrix, int flags, float direction, float extent,
                  float rotation, float level) const
{
    const int count = mRing.count;
    const float scale = extent / 360;
    rotation = wrapAngle(rotation);
    const float rotatedSpeakers = rotation / 360 * float(count); // the rotation as a number of speakers
    const int wholeSpeakers = int(std::floor(rotatedSpeakers));
    // The level for addNormalizedGains(). That function distributes the power of one speaker at this level to all
    // channels. But if the target consists of stereo pairs, each pair must play the source at the full level.
    const float normalizedLevel = target.mRing.count ? level : level * std::sqrt(float(target.mStereoLeft.count));

    for (int i = 0; i < count; ++i)
    {
        // The source speaker's angle relative to `direction`, before the circle is narrowed to the extent.
        float angle = 0;
        if (count == 1)
            angle = wrapAngle(mRing[0].angle - direction + rotation);
        else if (flags & kKeepSpeakerAngles)
            angle = wrapAngle(mPairs[i].first.angle - direction + rotation);
        else
        {
            // The speaker is rotated by a whole number of speakers, and by a part of the arc to the next speaker.
            const int rotatedIndex = ((i + wholeSpeakers) % count + count) % count;
            float arcWidth = mPairs[rotatedIndex].width;
            if (arcWidth >= 180)
                arcWidth = clockwiseWidth(mRing[rotatedIndex].angle, mRing[(rotatedIndex + 1) % count].angle);
            angle =
                wrapAngle(mRing[rotatedIndex].angle - direction + arcWidth * (rotatedSpeakers - float(wholeSpeakers)));
        }

        float *column = matrix + mRing[i].channel;
        if (std::fabs(angle) <= 150)
        {
            target.panToDirection(true, rowStride, column, direction + scale * angle, 0, level);
            continue;
        }
        // An angle of 180 degrees corresponds to both ends of the narrowed source. So the channel of a source speaker
        // that is close to 180 degrees is played at both ends. Otherwise the channel would jump from one end to the
        // other when the source turns.
        const float nearEndGain = (210 - std::fabs(angle)) / 60; // 1 at 150 degrees, 0.5 at 180 degrees
        const float farEndAngle = angle < 0 ? angle + 360 : angle - 360;
        float gains[kMaxChannels] = {};
        target.panToDirection(false, 1, gains, direction + scale * angle, 0, nearEndGain);
        target.panToDirection(false, 1, gains, direction + scale * farEndAngle, 0, 1 - nearEndGain);
        addNormalizedGains(target.mChannels, gains, rowStride, column, normalizedLevel);
    }
}

void Pan::sumSurround(const Pan &source, const Pan &target, int rowStride, float *matrix, int flags, float direction,
                      float extent, float rotation, float lfeGain, float level)
{
    const int sourceLfe = source.mLfeChannel;
    const int targetLfe = target.mLfeChannel;
    // If the source has no low-frequency channel: the gain from its other channels to the low-frequency speaker.
    const float lfeUpmixGain = sourceLfe < 0 && targetLfe >= 0 ? lfeGain : 0;

    if (target.mRing.count == 0 && !target.hasStereo())
    {
        for (int channel : target.mMono)
            source.sumMono(matrix + channel * rowStride, 0, level);
        if (lfeUpmixGain != 0)
            source.sumMono(matrix + targetLfe * rowStride, 0, lfeUpmixGain * level);
    }
    else if (source.mRing.count)
    {
        source.sumRing(target, rowStride, matrix, flags, direction, extent, rotation, level);
        if (lfeUpmixGain != 0)
            source.sumMono(matrix + targetLfe * rowStride, 0, lfeUpmixGain * level);
    }
    else if (source.hasStereo())
    {
        for (int i = 0; i < source.mStereoLeft.count; ++i)
        {
            const int left = source.mStereoLeft[i];
            target.sumStereoToSurround((source.mStereoRight[i] - left) * rowStride, matrix + left, direction, extent,
                                       rotation, lfeUpmixGain, level);
        }
    }
    else
    {
        for (int channel : source.mMono)
        {
            target.panToDirection(true, rowStride, matrix + channel, direction, extent, level);
            if (targetLfe >= 0)
                matrix[targetLfe * rowStride + channel] += lfeUpmixGain * level;
        }
    }

    if (sourceLfe < 0)
        return;
    if (targetLfe >= 0)
        matrix[targetLfe * rowStride + sourceLfe] += lfeGain * level;
    else
        target.panToDirection(true, rowStride, matrix + sourceLfe, direction, extent, lfeGain * level);
}

void Pan::getDefaultMatrix(const Pan &source, const Pan &target, int rowStride, float *matrix, float gain)
{
    if (&source == &target)
    {
        for (int channel = 0; channel < source.mChannels; ++channel)
            matrix[channel * rowStride + channel] += gain;
    }
    else if (target.mRing.count == 0 && !target.hasStereo())
    {
        for (int channel : target.mMono)
            source.sumMono(matrix + channel * rowStride, 1, gain);
    }
    else if (target.mRing.count == 0)
    {
        for (int i = 0; i < target.mStereoLeft.count; ++i)
        {
            const int left = target.mStereoLeft[i];
            source.sumStereo((target.mStereoRight[i] - left) * rowStride, matrix + left * rowStride, 0, 1, gain);
        }
    }
    else if (source.mRing.count == 0 && source.hasStereo() && target.mFrontLeft >= 0 && target.mFrontRight >= 0)
    {
        for (int i = 0; i < source.mStereoLeft.count; ++i)
        {
            matrix[target.mFrontLeft * rowStride + source.mStereoLeft[i]] += gain;
            matrix[target.mFrontRight * rowStride + source.mStereoRight[i]] += gain;
        }
    }
    else
    {
        const bool bothHaveLfe = source.mLfeChannel >= 0 && target.mLfeChannel >= 0;
        sumSurround(source, target, rowStride, matrix, 0, 0, 360, 0, bothHaveLfe ? 1 : 0, gain);
    }

    if (target.hasHeight())
        return;
    // Each height channel is played like the channel of the speaker below it.
    for (const Speaker &height : source.mHeight)
    {
        const auto isCloser = [&height](const Speaker &a, const Speaker &b)
        { return angularDistance(a.angle, height.angle) < angularDistance(b.angle, height.angle); };
        const Speaker &below = *std::min_element(source.mRing.begin(), source.mRing.end(), isCloser);
        for (int channel = 0; channel < target.mChannels; ++channel)
            matrix[channel * rowStride + height.channel] += matrix[channel * rowStride + below.channel];
    }
}

ZIRK_RESULT Pan::calculateRolloff(int mode, float *gain, float distance, float minDistance, float maxDistance,
                                  float rolloffScale)
{
    ZIRK_REQUIRE(gain, ZIRK_ERR_BAD_ARGUMENT);
    const float start = std::min(minDistance, maxDistance);
    if (distance <= start || rolloffScale <= 0)
    {
        *gain = 1;
        return ZIRK_OK;
    }
    if (rolloffScale != 1)
        distance = (distance - start) * rolloffScale + start;

    const float remainingRange = distance >= maxDistance ? 0 : (maxDistance - distance) / (maxDistance - start);
    switch (mode)
    {
    case LinearSquared:
        *gain = remainingRange * remainingRange;
        break;
    case Linear:
        *gain = remainingRange;
        break;
    case Inverse:
        *gain = start > 0 ? start / std::min(distance, maxDistance) : 0;
        break;
    case InverseTapered:
        *gain = std::min(start / distance, remainingRange * remainingRange);
        break;
    case Custom:
        *gain = 1;
        break;
    }
    return ZIRK_OK;
}
