// Return: plays the sound of its sends, which can be anywhere in the graph. A send chooses its return by the return's
// ID. The sound is heard one block after it was sent, in whatever order the mixer runs the units.
#pragma once
#include "effect/carry_buffer.h"
#include "effect/effect.h"
#include "runtime/handover.h"

class DSPSend;

inline constexpr auto kReturnParameters = parameterTable<ZIRK_DSP_RETURN_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_RETURN_ID, "ID", "", -1, 1000000, -1,
                 "ID of this Return DSP (read-only). Used for connecting sends."),
    intParameter(ZIRK_DSP_RETURN_IN_SPEAKER_MODE, "In Speaker Mode", "", ZIRK_SPEAKERMODE_DEFAULT,
                 ZIRK_SPEAKERMODE_7POINT1POINT4, ZIRK_SPEAKERMODE_DEFAULT, "Input Speaker Mode"));

class DSPReturn final : public Effect<DSPReturn, kReturnParameters>, public ListNode<DSPReturn>
{
public:
    // The last value lists the events that the mixer sends to onEvent(): DSP_EVENT_COMMAND when the return was created
    // or has a new buffer, and DSP_EVENT_MIXER_RELEASE after the host has released the return.
    static constexpr EffectInfo kInfo = {"ZIRK Return", ZIRK_DSP_TYPE_RETURN, 0x00020000, 1,
                                         DSP_EVENT_COMMAND | DSP_EVENT_MIXER_RELEASE};

    ZIRK_RESULT prepare();
    ZIRK_RESULT onCreated();
    ZIRK_RESULT checkValue(int index, int value) const;
    ZIRK_RESULT allocateFor(int index, int newValue);
    ZIRK_RESULT onEvent(uint32_t event, void *data1, void *data2);
    void onReset();
    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation);

    // How audible the return's channel group is, as a gain. A sound that is heard through a send is as audible as the
    // level of the send times this gain.
    void setGain(float gain) { mGain = gain; }
    float gain() const { return mGain; }

    // Used by the mixer.
    CarryBuffer &buffer() { return *mBuffer; }
    IntrusiveList<DSPSend> mSends; // the sends that mix into this return

private:
    // The buffer into which the sends mix their sound.
    struct Buffer : CarryBuffer
    {
        Buffer *mNext = nullptr; // link for Handover
        ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_DEFAULT;
    };
    ZIRK_RESULT makeBuffer(ZIRK_SPEAKERMODE mode, Owned<Buffer> *buffer) const;
    // --- Called by the mixer. A "turn" is a block in which the buffer is used: see carry_buffer.h.
    ZIRK_RESULT switchToBuffer(Buffer *newBuffer);
    void fadeAfterPause(uint32_t turn);

    Handover<Buffer> mNewBuffer; // for a new speaker mode: host threads allocate the buffer, and the mixer takes it
    Owned<Buffer> mBuffer;       // the current buffer
    // The last frames that the return has played. mLastFrames.mTick is the buffer's turn at that time.
    LastFrames mLastFrames;
    Relaxed<float> mGain = 1.0f; // see setGain()
};
