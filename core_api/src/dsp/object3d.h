// A mono voice that the output, instead of the mixer, can position in 3D space. The unit that makes this voice
// fills one slot in each mixer block. The output reads the slot later, when the device needs that block. If the output
// can't position this voice, for example because there are too many voices, it mixes the voice to the speakers with the
// matrix in the slot.
#pragma once
#include "dsp/dsp_connectioni.h"

// Position and level of the voice. The unit sets them; they stay the same in later blocks until the unit changes them.
struct Object3DPlace
{
    float mGain = 0;                      // 0 to 1
    float mSpread = 0;                    // degrees, 0 to 360
    float mPriority = 0;                  // from 0 (the most important) to 1
    float mMatrix[ZIRK_SPEAKER_MAX] = {}; // the gain of each mixer channel
    ZIRK_VECTOR mPosition = {};           // relative to the listener
};

// One mixer block of the voice.
struct Object3DSlot : Object3DPlace
{
    std::atomic<bool> mValid = false; // the unit has committed the slot, and the output has not finished reading it
    bool mIsEnd = false;      // the voice ended without a fade-out, so the output has written a fade-out into this slot
    float *mBuffer = nullptr; // the mono samples of the block
};

class Object3DVoice : public ListNode<Object3DVoice>
{
public:
    // Creates a voice and adds it to the system's list. The voice has one slot for each block that the mixer may render
    // ahead of the output.
    static ZIRK_RESULT create(SystemCore *system, Object3DVoice **voice);
    // Replaces all slots by `count` new ones. Call this only while the mixer is not running.
    ZIRK_RESULT makeSlots(uint32_t count);
    explicit Object3DVoice(SystemCore *system) : mConnection(system) {}

    // --- Called by the mixer.
    // Returns the slot of the current mixer block. Call commit() for it in the same block.
    Object3DSlot *prepare();
    void commit(Object3DSlot *slot);
    // Called when the unit doesn't need the voice any more. The output deletes the voice after it has read all
    // committed slots.
    void finish() { mFinished = true; }

    // --- Called by the output, which holds the lock CRIT_OBJECT3D.
    // Whether a slot is committed that the output has not read yet.
    bool hasData() const;

    OwnedArray<Object3DSlot> mSlots;
    uint32_t mNumSlots = 0;
    void *mContext = nullptr;    // the voice's object of the device, as data of the output; null without an object
    bool mPlaysAsObject = false; // the device positioned the voice in the last read; false: it was on the speakers
    std::atomic<bool> mFinished = false;
    float mRank = 0;            // sort key with which the output chooses the voices to position
    bool mWasHeard = false;     // the voice was heard in the last read, so its gains ramp from mLastPlace
    LastFrames mLastFrames;     // the last frames of the last slot that the output has read
    Object3DPlace mLastPlace;   // position and level of the voice in that slot
    DSPConnectionI mConnection; // mixes the voice to the speakers

private:
    AlignedArray<float> mSamples;  // the buffers of all slots
    Object3DPlace mCommittedPlace; // the position and level that the unit has committed last
};
