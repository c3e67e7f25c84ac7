// The source of a virtual voice. It makes no sound, but advances the play position as a real source would, with pitch,
// loops and the end of the sound. So the voice can become real again at the right position.
//
// Thousands of voices may be virtual. When all units of the channel, from this source up to the head of the chain, are
// silent, the voice is put to sleep: the mixer does not run its units any more, and only advances its clock and play
// position. Any change of these units wakes the voice.
#pragma once
#include "dsp/dsp_wavetable.h"

class DSPFader;

class DSPEmulated final : public DSPWaveTable
{
public:
    static const DSPRegistration *getDescription();

    bool isAsleep() const { return mJob.mSleepingVoice != nullptr; }
    // Returns the clock of the head of the voice's chain, while the voice sleeps and the head doesn't update its own
    // clock. Any thread may call this.
    const Relaxed<uint64_t> &sleepClock() const { return mSleepClock; }

private:
    friend class SleepingVoices;

    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation);
    void advance(uint32_t frames, uint32_t clockIncrement);

    Relaxed<uint64_t> mSleepClock;
    const DSPClock *mSleepParent = nullptr; // clock of the unit that the head feeds
    DSPI *mSleepHead = nullptr;             // head of the voice's chain
    uint32_t mSleepPitch = 0;               // pitch of the head, as fixed point
    int mSleepIndex = -1; // index in SleepingVoices::mVoices; -1 while the voice is awake, or if its sound has ended

    std::atomic<bool> mIsInWokenList = false; // the voice is in the list SleepingVoices::mWoken
    DSPEmulated *mNextWoken = nullptr;        // the next voice in that list
};

// All sleeping voices. Only the mixer uses this, except for takeWokenVoices().
class SleepingVoices
{
public:
    ZIRK_RESULT init(int capacity);

    // Puts a virtual voice to sleep. `head` is the head of its chain. Does nothing if a unit of the chain must still
    // run, because of a tail, a fade or a second output.
    void putToSleep(DSPEmulated &source, DSPFader &head);
    void wake(DSPEmulated &source);
    // Advances all sleeping voices by one block, after the clocks of the graph have moved.
    void advance(uint32_t tick);

    // Calls `action` for each voice that has woken, or whose sound has ended, since the last call of this function.
    // System::update calls this function.
    template <class Action> void takeWokenVoices(Action action)
    {
        for (DSPEmulated *voice = mWoken.exchange(nullptr); voice;)
        {
            DSPEmulated &taken = *std::exchange(voice, voice->mNextWoken);
            taken.mIsInWokenList = false;
            action(taken);
        }
    }

private:
    // Takes the voice out of mVoices, and puts it into the list for takeWokenVoices().
    void stopAdvancing(DSPEmulated &source);

    OwnedArray<DSPEmulated *> mVoices;
    int mCount = 0;                              // number of voices in mVoices
    std::atomic<DSPEmulated *> mWoken = nullptr; // first voice of the list for takeWokenVoices()
};
