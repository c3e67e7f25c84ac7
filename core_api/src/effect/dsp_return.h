// Return: an entrance to the graph that sends reach by its number, wherever they are. What they send in one block comes
// out in the next, in whatever order the graph runs them.
#pragma once
#include "container/intrusivelist.h"
#include "effect/effect.h"

class DSPSend;

inline constexpr auto kReturnParameters = parameterTable(
    intParameter("ID", "", -1, 1000000, -1, "ID of this Return DSP (read-only). Used for connecting sends."),
    intParameter("In Speaker Mode", "", ZIRK_SPEAKERMODE_DEFAULT, ZIRK_SPEAKERMODE_7POINT1POINT4,
                 ZIRK_SPEAKERMODE_DEFAULT, "Input Speaker Mode"));

class DSPReturn final : public Effect<DSPReturn, kReturnParameters>, public ListNode<DSPReturn>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Return", ZIRK_DSP_TYPE_RETURN, 0x00020000, 1,
                                         DSP_EVENT_COMMAND | DSP_EVENT_MIXER_RELEASE};
    enum
    {
        ID,
        SPEAKER_MODE
    };

    ZIRK_RESULT prepare();
    ZIRK_RESULT start();
    ZIRK_RESULT refuse(int index, int value) const;
    ZIRK_RESULT event(uint32_t event, void *data1, void *data2);
    void clear();
    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation);

    // How loud the return's own group is: for the audibility of those who send.
    void setGain(float gain) { mGain = gain; }
    float gain() const { return mGain; }

    // For sends, on the mixer: where this block's sound is gathered, null before the return has run. `overwrite` says
    // that nobody has sent anything yet.
    float *gather(uint32_t frames, int *channels, bool *overwrite);
    IntrusiveList<DSPSend> mSends;

private:
    void beginBlock();
    ZIRK_RESULT layOut();

    struct Half
    {
        float *samples = nullptr;
        bool hasData = false;
    };
    OwnedArray<float> mMemory;
    Half mRead;
    Half mWrite;
    uint32_t mBlock = 0; // the mixer's count when the halves were exchanged
    int mChannels = 0;
    ZIRK_SPEAKERMODE mSpeakerMode = ZIRK_SPEAKERMODE_MAX; // that the halves were made for
    Relaxed<float> mGain = 1.0f;
};
