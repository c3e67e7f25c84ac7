// A speaker layout, and the panning of sounds to it. A layout knows which channels belong to speakers around the
// listener, and the angle of each speaker. It calculates the gains with which these channels play a source: from one
// direction, spread over an arc, or converted from another layout.
//
// Directions are in degrees: 0 is in front, positive is to the right. An extent is the width of the arc that a source
// covers, also in degrees. All functions add their gains to the matrix instead of replacing its content. `rowStride` is
// the distance between the gains of two output channels in the matrix.
#pragma once
#include "core/speakers.h"

class Pan
{
public:
    static constexpr int kMaxChannels = ZIRK_SPEAKER_MAX;

    // Sets the layout: a kind and an angle for each channel.
    ZIRK_RESULT init(std::span<const ChannelKind> kinds, std::span<const float> angles);
    // Sets the layout to a part of `source`: the channels whose bits are set in the mask. The speakers come from the
    // ring around the listener or, with `heightRing`, from the higher ring above it.
    ZIRK_RESULT initFromLayout(const Pan &source, uint32_t channelMask, bool heightRing);

    // Like initFromLayout(), for a sound with a 3D position: each selected stereo channel becomes a mono speaker, which
    // plays the whole sound.
    ZIRK_RESULT initFromActive(const Pan &source, uint32_t channelMask);

    int channels() const { return mChannels; }
    int ringCount() const { return mRing.count; }
    int lfeChannel() const { return mLfeChannel; } // -1 when there is none
    bool hasHeight() const { return mHeight.count != 0; }
    bool hasStereo() const { return mStereoLeft.count != 0; }
    bool hasMono() const { return mMono.count != 0; }

    // Pans one source channel to the speakers of this layout. `column` gets one gain for each channel of the layout.
    // With `normalised`, the power of all gains together is that of `level`.
    void panToDirection(bool normalised, int rowStride, float *column, float direction, float extent,
                        float level) const;
    // Mixes all channels of this layout to mono, with one gain for each of them.
    void sumMono(float *gains, float lfeGain, float level) const;
    // Like panToDirection(), and also plays the source channel on the low-frequency speaker.
    void sumMonoToSurround(int rowStride, float *matrix, float direction, float extent, float lfeGain,
                           float level) const;

    // Mixes all channels of this layout to stereo. `position` is from -100 (left) to 100 (right). The gains for the
    // left output start at gains[0], those for the right output at gains[offset].
    void sumStereo(int offset, float *gains, float position, float lfeGain, float level) const;
    // Pans two source channels to the speakers of this layout. The left one has column 0 of the matrix, the right one
    // column 1.
    void sumStereoToSurround(int rowStride, float *matrix, float direction, float extent, float rotation, float lfeGain,
                             float level) const;

    // Flag for sumSurround(): `rotation` turns all source speakers by the same angle. Without the flag, it turns each
    // speaker by the same number of speakers.
    static constexpr int kKeepSpeakerAngles = 1;
    // Pans the channels of `source` to `target`, one column each.
    static void sumSurround(const Pan &source, const Pan &target, int rowStride, float *matrix, int flags,
                            float direction, float extent, float rotation, float lfeGain, float level);
    // Calculates the gains that convert one layout to another without panning.
    static void getDefaultMatrix(const Pan &source, const Pan &target, int rowStride, float *matrix, float gain);

    // Curves for the gain of a source at a distance.
    enum Rolloff
    {
        LinearSquared,
        Linear,
        Inverse,
        InverseTapered,
        Custom // the host applies its own curve, so the gain is 1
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

    // The arc between two speakers, clockwise from `first` to `second`.
    struct Arc
    {
        Speaker first;
        Speaker second;
        float width;
    };
    struct Pair : Arc
    {
        float inverseDeterminant; // 0 if the two speakers are opposite each other
        float sign;               // that of the determinant: 1 or -1
    };

    static Speaker speakerAt(int channel, float angle);
    static ZIRK_RESULT makeSpeakerPair(Pair &pair, const Speaker &first, const Speaker &second);
    ZIRK_RESULT sortSpeakersAndCreateSpeakerPairs(List<Speaker> &speakers);
    ZIRK_RESULT createRing(List<Speaker> &speakers);
    static void panPair(bool normalised, const Pair &pair, float &first, float &second, float direction, float level);
    // Pans each ring speaker of this layout to `target`, one column each.
    void sumRing(const Pan &target, int rowStride, float *matrix, int flags, float direction, float extent,
                 float rotation, float level) const;
    void panArc(bool normalised, int rowStride, float *column, float direction, float extent, float level) const;

    int mChannels = 0;
    int mLfeChannel = -1;
    int mFrontLeft = -1; // the channels closest to -45 and 45 degrees; -1 if there is none on that side
    int mFrontRight = -1;
    List<Speaker> mRing; // the speakers around the listener, sorted by angle
    List<Speaker> mHeight;
    // Pair i starts at ring speaker i. If the next speaker is more than 180 degrees away, the pair consists of two
    // virtual speakers in this gap.
    List<Pair> mPairs;
    Arc mGapHalves[2] = {}; // the arcs between each side of the gap and the virtual speaker beside it
    bool mHasGap = false;
    List<int> mMono;
    List<int> mStereoLeft;
    List<int> mStereoRight;
};
