// A speaker layout, and the panning of sounds to it. A layout knows which channels belong to speakers around the
// listener, and the angle of each speaker. It calculates the gains with which these channels play a source: from one
// direction, spread over an arc, or converted from another layout.
//
// Directions are in degrees: 0 is in front, positive is to the right. An extent is the width of the arc that a source
// covers, also in degrees. `lfeGain` is an additional gain for the low-frequency channel (LFE). All functions add their
// gains to the matrix instead of replacing its content. `rowStride` is the distance between the gains of two output
// channels in the matrix.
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

    // Like initFromLayout(), for a sound with a 3D position that plays only on some speakers (the active ones): each
    // selected stereo channel becomes a mono speaker, which plays the whole sound.
    ZIRK_RESULT initFromActive(const Pan &source, uint32_t channelMask);

    int channels() const { return mChannels; }
    int ringSpeakerCount() const { return mRing.count; } // speakers around the listener, at ear height
    int lfeChannel() const { return mLfeChannel; }       // -1 when there is none
    // Whether the layout has channels of ChannelKind::Height, of StereoLeft and StereoRight, or of Mono.
    bool hasHeight() const { return mHeight.count != 0; }
    bool hasStereo() const { return mStereoLeft.count != 0; }
    bool hasMono() const { return mMono.count != 0; }

    // Pans one source channel to the speakers of this layout. `column` gets one gain for each channel of the layout.
    // With `normalised`, the gains are scaled, so that the total power is that of one speaker that plays at `level`.
    void panToDirection(bool normalised, int rowStride, float *column, float direction, float extent,
                        float level) const;
    // Mixes all channels of this layout to mono, with one gain for each of them.
    void sumMono(float *gains, float lfeGain, float level) const;
    // Like panToDirection(), and also plays the source channel on the low-frequency speaker.
    void sumMonoToSurround(int rowStride, float *matrix, float direction, float extent, float lfeGain,
                           float level) const;

    // Mixes all channels of this layout to stereo. `position` is from -100 (left) to 100 (right). The gains for the
    // left output start at gains[0], those for the right output at gains[rightOffset].
    void sumStereo(int rightOffset, float *gains, float position, float lfeGain, float level) const;
    // Pans two source channels to the speakers of this layout. The left one has column 0 of the matrix, the right one
    // column 1. Each of them covers one half of the extent. `rotation`, in degrees, turns the two halves clockwise.
    void sumStereoToSurround(int rowStride, float *matrix, float direction, float extent, float rotation, float lfeGain,
                             float level) const;

    // Flag for sumSurround(): `rotation` turns all source speakers by the same angle. Without the flag, each source
    // speaker moves towards the positions of the next ones: in a layout of 4 speakers, a rotation of 90 degrees moves
    // each speaker to the position of its neighbour, even if that is more or less than 90 degrees away.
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
    // Returns the gain at a distance. `mode` is a Rolloff. `rolloffScale` makes the gain fall faster (above 1) or more
    // slowly (below 1).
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
        // The direction of the speaker as a vector of length 1.
        float x; // to the right
        float z; // to the front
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
        // 1 divided by the determinant of the matrix whose columns are the directions of the two speakers. 0 if the
        // speakers are opposite each other.
        float inverseDeterminant;
        float sign; // sign of the determinant: 1 or -1
    };

    static Speaker speakerAt(int channel, float angle);
    static ZIRK_RESULT makeSpeakerPair(Pair &pair, const Speaker &first, const Speaker &second);
    ZIRK_RESULT sortSpeakersAndCreateSpeakerPairs(List<Speaker> &speakers);
    ZIRK_RESULT createRing(List<Speaker> &speakers);
    static void panPair(bool normalised, const Pair &pair, float &firstGain, float &secondGain, float direction,
                        float level);
    // Pans each ring speaker of this layout to `target`, one column each.
    void sumRing(const Pan &target, int rowStride, float *matrix, int flags, float direction, float extent,
                 float rotation, float level) const;
    void panArc(bool normalised, int rowStride, float *column, float direction, float extent, float level) const;

    int mChannels = 0;
    int mLfeChannel = -1;
    int mFrontLeft = -1; // the channels closest to -45 and 45 degrees; -1 if there is none on that side
    int mFrontRight = -1;
    List<Speaker> mRing;   // the speakers around the listener, sorted by angle
    List<Speaker> mHeight; // the speakers above the listener
    // Pair i starts at ring speaker i. If the next speaker is more than 180 degrees away, the pair consists of two
    // virtual speakers in this gap. Each has the channel of the closer one of the two real speakers.
    List<Pair> mPairs;
    // The two parts of the gap beside the virtual speakers: from the first real speaker to the first virtual one, and
    // from the second virtual one to the second real one.
    Arc mGapHalves[2] = {};
    bool mHasGap = false; // the ring has a gap of more than 180 degrees
    // The channels of ChannelKind::Mono, StereoLeft and StereoRight. The left and the right channel of a stereo pair
    // have the same index.
    List<int> mMono;
    List<int> mStereoLeft;
    List<int> mStereoRight;
};
