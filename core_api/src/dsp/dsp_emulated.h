// The source of a virtual voice. It makes no sound, but moves the play position as a real source would, with pitch,
// loops and end, so that the voice can become real again at the right place.
//
// Thousands of voices may be virtual. Once all units of such a voice's branch, from this source to the head of the
// channel's chain, are silent, the branch rests: the mixer takes it out of the graph and only advances its clock and
// play position. Any change of the branch wakes it.
#pragma once
#include "dsp/dsp_wavetable.h"

class DSPFader;

class DSPEmulated final : public DSPWaveTable
{
public:
    static const DSPRegistration *getDescription();

    bool isResting() const { return mJob.mRestsWith != nullptr; }
    // The clock of the branch's head, whose own clock stands still while the branch rests. Any thread.
    const Relaxed<uint64_t> &restClock() const { return mRestClock; }

private:
    friend class RestingVoices;

    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    void moveOn(uint32_t frames, uint32_t clockIncrement);

    Relaxed<uint64_t> mRestClock;
    const DSPClock *mRestParent = nullptr; // the unit that the branch feeds, whose clock it follows
    DSPI *mRestHead = nullptr;
    uint32_t mRestRate = 0; // the head's pitch
    int mRestIndex = -1;    // index in RestingVoices::mVoices; -1 when the voice is awake or its sound has ended

    std::atomic<bool> mAwake = false; // listed in RestingVoices::mAwake, for takeAwake()
    DSPEmulated *mNextAwake = nullptr;
};

// All branches that rest. For the mixer alone, except takeAwake().
class RestingVoices
{
public:
    ZIRK_RESULT init(int capacity);

    // Lets the branch from `source` up to `head`, which feeds a group, rest. Does nothing if a unit in it still has
    // work to do, such as a tail, a fade or a second output.
    void rest(DSPEmulated &source, DSPFader &head);
    void wake(DSPEmulated &source);
    // Advances all resting voices by one block, after the clocks of the graph have moved.
    void moveOn(uint32_t tick);

    // For the update: calls `action` for each voice that has woken, or whose sound has ended, since the last call.
    template <class Action> void takeAwake(Action action)
    {
        for (DSPEmulated *voice = mAwake.exchange(nullptr); voice;)
        {
            DSPEmulated &taken = *std::exchange(voice, voice->mNextAwake);
            taken.mAwake = false;
            action(taken);
        }
    }

private:
    void remove(DSPEmulated &source);

    OwnedArray<DSPEmulated *> mVoices;
    int mCount = 0;
    std::atomic<DSPEmulated *> mAwake = nullptr;
};
