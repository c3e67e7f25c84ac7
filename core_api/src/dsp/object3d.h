// A mono voice that an output may place in space by itself. The unit that makes the voice fills one slot in each mixer
// block; the output reads the slots later, when the device needs that block. An output that cannot place voices, or has
// placed as many as it can, mixes the voice onto the speakers through its matrix.
#pragma once
#include "dsp/dsp_connectioni.h"

// Where the voice is and how loud, as its unit sets it. Values stay in force until the unit changes them.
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
    bool mIsEnd = false; // the slot is a fade-out that the output has made, since the unit stopped without one
    float *mBuffer = nullptr;
};

class Object3DVoice : public ListNode<Object3DVoice>
{
public:
    // Makes a voice with one slot for each block that the mixer may be ahead, and adds it to the system's list.
    static ZIRK_RESULT create(SystemCore *system, Object3DVoice **voice);
    // Replaces all slots by `count` new ones. Only while nothing is mixed.
    ZIRK_RESULT makeSlots(uint32_t count);
    explicit Object3DVoice(SystemCore *system) : mConnection(system) {}

    // --- The mixer.
    // The slot of the block that is being mixed; commit it in the same block.
    Object3DSlot *prepare();
    void commit(Object3DSlot *slot);
    // The unit needs the voice no more. The output frees it when it has read all committed slots.
    void finish() { mFinished = true; }

    // --- The output: CRIT_OBJECT3D.
    bool hasData() const;

    OwnedArray<Object3DSlot> mSlots;
    uint32_t mNumSlots = 0;
    void *mContext = nullptr; // the output's object
    bool mIsPlaced = false;   // the device placed the voice in the last read; else it was mixed onto the speakers
    std::atomic<bool> mFinished = false;
    float mRank = 0;            // sort key, while the output chooses which voices to place
    bool mWasHeard = false;     // in the output's last read; else there is no earlier place to ramp from
    LastFrame mLastFrame;       // the end of the last slot that the output has reached
    Object3DPlace mLastPlace;   // of the same slot
    DSPConnectionI mConnection; // mixes the voice onto the speakers

private:
    AlignedArray<float> mSamples; // the buffers of all slots
    Object3DPlace mPlace;         // as last committed
};
