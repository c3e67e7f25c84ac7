// Renders a bed of twelve channels, and objects, which are single sounds with a position each, to the speakers of a
// device.
#pragma once
#include "dsp/mixmatrix.h"
#include "dsp/pan.h"
#include "runtime/memory.h"
#include "zirk_output.h"

class SpatialRenderer
{
public:
    static constexpr int kBedChannels = 12; // those of ZIRK_SPEAKERMODE_7POINT1POINT4
    static constexpr int kMaxObjects = 128;

    struct Object
    {
        bool used;
        bool hasPlayed;                // `gains` are those of the last block
        float gains[ZIRK_SPEAKER_MAX]; // into the device's channels
    };

    // `blockFrames` is the length of every block.
    ZIRK_RESULT init(const SpeakerConfiguration &speakers, uint32_t blockFrames);

    // Returns a free object; null when all objects are in use.
    Object *allocateObject();
    // Adds one block of an object's sound to the mix. Its gains glide from those of the last block.
    void mixObject(Object &object, const ZIRK_OUTPUT_OBJECT3DINFO &info);
    // Returns the finished block: the bed, and all objects that were played since the last call.
    float *finishBlock(const float *bed);

private:
    void computeGains(const ZIRK_OUTPUT_OBJECT3DINFO &info, float *gains) const;

    Pan mRing;
    Pan mHeightRing;
    int mChannels = 0;
    uint32_t mBlockFrames = 0;
    float mBedMatrix[kKernelSize] = {};
    Object mObjects[kMaxObjects] = {};
    OwnedArray<float> mMix; // the sum of the objects; finish() adds the bed
    OwnedArray<float> mFinishedBlock;
};
