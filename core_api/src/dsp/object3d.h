// A mono voice that an output may place in space by itself. The unit that makes the voice fills one slot in each mixer
// block; the output reads the slots later, when the device takes that time. Outputs that cannot place voices, or no
// more of them, mix the voice onto the speakers through its matrix.
#pragma once
#include "dsp/dsp_connectioni.h"

// What the unit says of the voice. It stays until the unit says something else.
struct Object3DPlace
{
    float mGain = 0;                      // 0 to 1
    float mSpread = 0;                    // degrees, 0 to 360
    float mPriority = 0;                  // 0, the most important, to 1
    float mMatrix[ZIRK_SPEAKER_MAX] = {}; // the gain of each mixer channel
    ZIRK_VECTOR mPosition = {};           // seen from the listener
};

// One mixer block of the voice.
struct Object3DSlot : Object3DPlace
{
    std::atomic<bool> mValid = false; // committed, and not read to its end yet
    bool mIsEnd = false;              // the output has filled it, as nobody went on
    float *mBuffer = nullptr;
};

class Object3DVoice : public ListNode<Object3DVoice>
{
public:
    // With a slot for each block that the mixer may be ahead. Then it is in the system's list.
    static ZIRK_RESULT create(SystemCore *system, Object3DVoice **voice);
    // New ones in place of those that there are. Only while nothing is mixed.
    ZIRK_RESULT makeSlots(uint32_t count);
    explicit Object3DVoice(SystemCore *system) : mConnection(system) {}

    // --- The mixer.
    // The slot of the block that is being mixed; commit it in the same block.
    Object3DSlot *prepare();
    void commit(Object3DSlot *slot);
    // The output frees the voice when it has read what is committed.
    void finish() { mFinished = true; }

    // --- The output: CRIT_OBJECT3D.
    bool hasData() const;

    OwnedArray<Object3DSlot> mSlots;
    uint32_t mNumSlots = 0;
    void *mContext = nullptr; // the output's object
    bool mIsPlaced = false;   // by that, in the last read; else it is on the speakers
    std::atomic<bool> mFinished = false;
    float mRank = 0;            // while the output sorts
    bool mWasHeard = false;     // in the last frames that the output read: else there is no place to glide from
    LastFrame mLastFrame;       // of the last slot that the output has come to
    Object3DPlace mLastPlace;   // and its place
    DSPConnectionI mConnection; // onto the speakers

private:
    AlignedArray<float> mSamples; // of all slots
    Object3DPlace mPlace;         // as of the last block
};
