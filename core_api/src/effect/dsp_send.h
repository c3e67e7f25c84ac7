// Send: passes its input on, and also mixes it into a return, which may be anywhere in the graph. The return plays this
// sound one block later: a carry buffer takes it into the next block.
#pragma once
#include "effect/carry_buffer.h"
#include "effect/effect.h"

class DSPReturn;

inline constexpr auto kSendParameters = parameterTable<ZIRK_DSP_SEND_NUM_PARAMETERS>(
    intParameter(ZIRK_DSP_SEND_RETURN_ID, "Return ID", "", -1, 1000000, -1,
                 "ID of the Return DSP this send is connected to (integer values only). -1 indicates no connected "
                 "Return DSP."),
    floatParameter(ZIRK_DSP_SEND_SEND_LEVEL, "Send Level", "", 0, 10, 1, "Send Level"),
    dataParameter(ZIRK_DSP_SEND_OVERALL_GAIN, "Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN,
                  "Overall Gain"));

class DSPSend final : public Effect<DSPSend, kSendParameters>, public ListNode<DSPSend>
{
public:
    // The last value lists the events that the mixer sends to onEvent(): DSP_EVENT_COMMAND when the host has chosen
    // another return, and DSP_EVENT_MIXER_RELEASE after the host has released the send.
    static constexpr EffectInfo kInfo = {"ZIRK Send", ZIRK_DSP_TYPE_SEND, 0x00020000, 1,
                                         DSP_EVENT_COMMAND | DSP_EVENT_MIXER_RELEASE};

    ZIRK_RESULT prepare() { return mWriter.prepare(mSystem); }
    ZIRK_RESULT onParameterSet(int index);
    ZIRK_RESULT onEvent(uint32_t event, void *data1, void *data2);
    void onReset();
    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation);
    ZIRK_RESULT setData(int, const void *, uint32_t) { return ZIRK_OK; } // hosts can only read the overall gain
    ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text);

    // Called by the mixer. Connects the send to another return, or to none if `newReturn` is null.
    void connect(DSPReturn *newReturn);
    DSPReturn *getReturn() const { return mReturn; }

private:
    // The buffer of mReturn, or null while the send is not connected.
    CarryBuffer *returnBuffer() const;

    DSPReturn *mReturn = nullptr;      // the return into which the send mixes; null for none
    CarryWriter mWriter;               // writes sound for the next block into the buffer of mReturn
    Relaxed<float> mReturnGain = 1.0f; // DSPReturn::gain() of mReturn in the last block; 1 without a return
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {1, 0};
};
