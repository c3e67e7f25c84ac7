// Renders a bed, which is a mix with twelve channels, and objects, which are mono sounds with a position each, to the
// speakers of a device.
#pragma once
#include "dsp/mixmatrix.h"
#include "dsp/pan.h"
#include "runtime/memory.h"
#include "zirk_output.h"

class SpatialRenderer
{
public:
    static constexpr int kBedChannels = 12; // the channels of ZIRK_SPEAKERMODE_7POINT1POINT4
    static constexpr int kMaxObjects = 128;

    struct Object
    {
        bool isUsed;
        bool hasPlayed;                // false until the object has played its first block
        float gains[ZIRK_SPEAKER_MAX]; // at the end of the last block; one for each channel of the device
    };

    // `blockFrames` is the length of every block.
    ZIRK_RESULT init(const SpeakerConfiguration &speakers, uint32_t blockFrames);

    // Returns a free object, or null if all objects are in use.
    Object *allocateObject();
    // Adds one block of an object to the mix. Ramps from the gains at the end of the object's previous block to the new
    // ones.
    void mixObject(Object &object, const ZIRK_OUTPUT_OBJECT3DINFO &info);
    // Returns the finished block: the bed, and all objects that were mixed since the last call.
    float *finishBlock(const float *bed);

private:
    // Calculates one gain for each channel of the device.
    void computeGains(const ZIRK_OUTPUT_OBJECT3DINFO &info, float *gains) const;

    Pan mSpeakerRing;       // pans to the speakers around the listener
    Pan mHeightSpeakerRing; // pans to the speakers above; used if the device has some
    int mChannels = 0;      // of the device
    uint32_t mBlockFrames = 0;
    float mBedMatrix[kKernelSize] = {}; // mixes the bed to the channels of the device
    Object mObjects[kMaxObjects] = {};
    OwnedArray<float> mMix; // sum of the objects; finishBlock() adds the bed
    OwnedArray<float> mFinishedBlock;
};
