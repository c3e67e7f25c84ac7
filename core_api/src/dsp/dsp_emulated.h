// The source of a virtual channel: it makes no sound but moves through the sound as the real source would, with pitch,
// loops and end, so that the channel can be heard again at the right place.
//
// Thousands of channels may be virtual. Once nothing sounds in the branch of one any more, the branch rests: the mixer
// leaves it out of the graph, and only moves its clock and its position on. Any change of the branch wakes it.
#pragma once
#include "dsp/dsp_wavetable.h"

class DSPFader;

class DSPEmulated final : public DSPWaveTable
{
public:
    static const DSPRegistration *getDescription();

    bool isResting() const { return mJob.mRestsWith != nullptr; }
    // That of the branch's head, which has none of its own while it rests. Any thread.
    const Relaxed<uint64_t> &restClock() const { return mRestClock; }

private:
    friend class RestingVoices;

    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    void moveOn(uint32_t frames, uint32_t clockIncrement);

    Relaxed<uint64_t> mRestClock;
    const DSPClock *mRestParent = nullptr; // whose time the branch follows
    DSPI *mRestHead = nullptr;
    uint32_t mRestRate = 0; // the head's pitch
    int mRestIndex = -1;    // in RestingVoices; -1 when nothing moves on any more

    std::atomic<bool> mAwake = false; // on the list of RestingVoices
    DSPEmulated *mNextAwake = nullptr;
};

// The branches that rest: the mixer's, but for takeAwake.
class RestingVoices
{
public:
    ZIRK_RESULT init(int capacity);

    // The branch from `source` up to `head`, which feeds a group. One that has anything else to do goes on running.
    void rest(DSPEmulated &source, DSPFader &head);
    void wake(DSPEmulated &source);
    // One block on, after the clocks of the graph.
    void moveOn(uint32_t tick);

    // The update hears of each voice whose rest, or sound, has ended since it asked last.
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
