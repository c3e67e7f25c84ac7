// A speaker layout and every panning law. A layout knows which channels stand around the listener at which angle, and
// works out the gains with which a source reaches them: from a direction, over an arc, or as one layout into another.
//
// Directions are in degrees, 0 in front, positive to the right. An extent is the arc that a source covers. All gains
// are added to what the matrix holds; `hop` is the distance between two output channels in it.
#pragma once
#include "core/speakers.h"

class Pan
{
public:
    static constexpr int kMaxChannels = ZIRK_SPEAKER_MAX;

    // Makes the layout from a kind and an angle for each channel.
    ZIRK_RESULT init(std::span<const ChannelKind> kinds, std::span<const float> angles);
    // Keeps only the channels of `source` that the mask selects, from its ring or from the height ring above it.
    ZIRK_RESULT initFromLayout(const Pan &source, uint32_t channelMask, bool heightRing);

    // Like initFromLayout(), for a sound with a position: each selected stereo channel plays the whole sound, as a mono
    // speaker does.
    ZIRK_RESULT initFromActive(const Pan &source, uint32_t channelMask);

    int channels() const { return mChannels; }
    int ringCount() const { return mRing.count; }
    int lfeChannel() const { return mLfeChannel; } // -1 when there is none
    bool hasHeight() const { return mHeight.count != 0; }
    bool hasStereo() const { return mStereoLeft.count != 0; }
    bool hasMono() const { return mMono.count != 0; }

    // One source channel. `column` has one gain for each channel of the layout, `hop` apart.
    void panToDirection(bool normalised, int hop, float *column, float direction, float extent, float level) const;
    void sumMono(float *gains, float lfeGain, float level) const;
    void sumMonoToSurround(int hop, float *matrix, float direction, float extent, float lfeGain, float level) const;

    // Two source channels. `position` goes from -100, left, to 100; the right channel's gains start at `offset`.
    void sumStereo(int offset, float *gains, float position, float lfeGain, float level) const;
    // The left and the right source channel, in columns 0 and 1 of the matrix.
    void sumStereoToSurround(int hop, float *matrix, float direction, float extent, float rotation, float lfeGain,
                             float level) const;

    // Pans the channels of `source`, one column each, onto `target`.
    static constexpr int kKeepSpeakerAngles = 1; // rotate by the angle alone, not from speaker to speaker
    static void sumSurround(const Pan &source, const Pan &target, int hop, float *matrix, int flags, float direction,
                            float extent, float rotation, float lfeGain, float level);
    // The gains that convert one layout into another when no panning is set.
    static void getDefaultMatrix(const Pan &source, const Pan &target, int hop, float *matrix, float gain);

    // How loud a source is at a distance.
    enum Rolloff
    {
        LinearSquared,
        Linear,
        Inverse,
        InverseTapered,
        Custom // the host's own curve
    };
    static ZIRK_RESULT calculateRolloff(int mode, float *gain, float distance, float minDistance, float maxDistance,
                                        float rolloffScale);

private:
    template <class T> struct List
    {
        T items[kMaxChannels];
        int count = 0;
        void add(const T &item) { items[count++] = item; }
        const T *begin() const { return items; }
        const T *end() const { return items + count; }
        const T &operator[](int index) const { return items[index]; }
        T &operator[](int index) { return items[index]; }
    };

    struct Speaker
    {
        int channel;
        float angle; // from -180 up to 180
        float x;
        float z;
    };

    // Two neighbours, the second clockwise from the first.
    struct Arc
    {
        Speaker first;
        Speaker second;
        float width;
    };
    struct Pair : Arc
    {
        float inverseDeterminant; // 0 when the two stand opposite each other
        float sign;
    };

    static Speaker speakerAt(int channel, float angle);
    static ZIRK_RESULT makeSpeakerPair(Pair &pair, const Speaker &first, const Speaker &second);
    ZIRK_RESULT sortSpeakersAndCreateSpeakerPairs(List<Speaker> &speakers);
    ZIRK_RESULT createRing(List<Speaker> &speakers);
    static void panPair(bool normalised, const Pair &pair, float &first, float &second, float direction, float level);
    // Pans each ring speaker of this layout, one column each, onto `target`.
    void sumRing(const Pan &target, int hop, float *matrix, int flags, float direction, float extent, float rotation,
                 float level) const;
    void panArc(bool normalised, int hop, float *column, float direction, float extent, float level) const;

    int mChannels = 0;
    int mLfeChannel = -1;
    int mFrontLeft = -1; // the channels closest to 45 degrees on either side
    int mFrontRight = -1;
    List<Speaker> mRing; // by angle
    List<Speaker> mHeight;
    List<Pair> mPairs; // pair i starts at ring speaker i; a gap of more than a half circle has virtual speakers
    Arc mGapHalves[2] = {};
    bool mHasGap = false;
    List<int> mMono;
    List<int> mStereoLeft;
    List<int> mStereoRight;
};
