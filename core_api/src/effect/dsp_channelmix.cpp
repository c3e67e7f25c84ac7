// Channel Mix: gives each input channel a gain and an output channel, in a layout that the host chooses.
#include "dsp/decibels.h"
#include "dsp/dsp_connectioni.h"
#include "effect/effect.h"
#include "effect/units.h"

// A value of the parameter "Output Format".
struct Layout
{
    const char *name;
    int channels; // 0 for the channel count of the input
    ZIRK_SPEAKERMODE speakermode;
};

static constexpr Layout kLayouts[] = {
    {"Default", 0, ZIRK_SPEAKERMODE_DEFAULT},   {"All Mono", 1, ZIRK_SPEAKERMODE_MONO},
    {"All Stereo", 2, ZIRK_SPEAKERMODE_STEREO}, {"All Quad", 4, ZIRK_SPEAKERMODE_QUAD},
    {"All 5.1", 6, ZIRK_SPEAKERMODE_5POINT1},   {"All 7.1", 8, ZIRK_SPEAKERMODE_7POINT1},
    {"All LFE", 6, ZIRK_SPEAKERMODE_5POINT1},   {"All 7.1.4", 12, ZIRK_SPEAKERMODE_7POINT1POINT4},
};
constexpr int kAllLFELayout = 6; // index in kLayouts; this layout plays all input channels on the LFE
constexpr int kLFEChannel = 3;   // index of the LFE in a 5.1 frame

static constexpr auto kParameters = []
{
    std::array<ParameterRow, ZIRK_DSP_CHANNELMIX_NUM_PARAMETERS> rows;
    rows[0] = intParameter(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT, "Output Format", "", 0, std::size(kLayouts) - 1, 0,
                           "Output Format.");
    for (int i = 0; i < ZIRK_MAX_CHANNEL_WIDTH; ++i)
    {
        const int gainIndex = ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN + i,
                  mappingIndex = ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING + i;
        rows[gainIndex] = floatParameter(gainIndex, "Channel Gain", "dB", -80, 10, 0, "Channel Gain.");
        rows[mappingIndex] =
            intParameter(mappingIndex, "Channel Mapping", "", 0, ZIRK_MAX_CHANNEL_WIDTH - 1, i, "Channel Mapping.");
    }
    return checkedTable(rows);
}();

class DSPChannelMix final : public Effect<DSPChannelMix, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Channel Mix", ZIRK_DSP_TYPE_CHANNELMIX, 0x00010000};

    const char *intText(int index, int value) const
    {
        return index == ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT ? kLayouts[value].name : nullptr;
    }

    ZIRK_RESULT prepare()
    {
        mMixConnection = make<DSPConnectionI>(mSystem);
        return mMixConnection ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    ZIRK_RESULT onParameterSet(int)
    {
        mHasParameterChanged = true;
        return ZIRK_OK;
    }
    void onSoundStart() { mInChannels = mOutChannels = 0; }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const int inChannels = in->buffernumchannels[0];
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            const Layout &layout = kLayouts[value<int>(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT)];
            out->buffernumchannels[0] = layout.channels ? layout.channels : inChannels;
            out->speakermode = layout.channels ? layout.speakermode : in->speakermode;
            return inputsIdle ? ZIRK_ERR_DSP_SILENCE : ZIRK_OK;
        }
        const int outChannels = out->buffernumchannels[0];
        if (mHasParameterChanged.exchange(false) || inChannels != mInChannels || outChannels != mOutChannels)
            ZIRK_TRY(updateMatrix(outChannels, inChannels));
        return mMixConnection->mix(out->buffers[0], in->buffers[0], outChannels, inChannels, frames,
                                   /*overwrite*/ true);
    }

private:
    ZIRK_RESULT updateMatrix(int outChannels, int inChannels)
    {
        const bool isAllLFE = value<int>(ZIRK_DSP_CHANNELMIX_OUTPUT_FORMAT) == kAllLFELayout;
        float matrix[ZIRK_MAX_CHANNEL_WIDTH * ZIRK_MAX_CHANNEL_WIDTH] = {};
        for (int i = 0; i < inChannels; ++i)
        {
            const int outChannel =
                isAllLFE ? kLFEChannel : value<int>(ZIRK_DSP_CHANNELMIX_CHANNEL_MAPPING + i) % outChannels;
            matrix[outChannel * inChannels + i] = decibelsToLinear(value<float>(ZIRK_DSP_CHANNELMIX_CHANNEL_GAIN + i));
        }
        const bool hasSameChannelCounts = inChannels == mInChannels && outChannels == mOutChannels;
        mInChannels = inChannels;
        mOutChannels = outChannels;
        return mMixConnection->setMixMatrix(matrix, outChannels, inChannels, inChannels,
                                            hasSameChannelCounts ? kRampSamples : 0, /*queued*/ false);
    }

    Owned<DSPConnectionI> mMixConnection; // mixes with a matrix, and ramps to new gains
    std::atomic<bool> mHasParameterChanged = true;
    int mInChannels = 0; // the channel counts of the current matrix
    int mOutChannels = 0;
};

constinit const BuiltInUnit kChannelMixUnit = effectUnit<DSPChannelMix>();
