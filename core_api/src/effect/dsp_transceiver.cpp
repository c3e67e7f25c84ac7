// Transceiver: one of 32 channels that all units of a system share. Transmitters mix their input into it, receivers
// hear the sum a block later. Everybody passes the own input on.
#include "dsp/decibels.h"
#include "dsp/dsp_connectioni.h"
#include "effect/carry_buffer.h"
#include "effect/effect.h"
#include "effect/units.h"
#include "runtime/global.h"

enum
{
    TRANSMIT,
    LEVEL,
    CHANNEL,
    SPEAKER_MODE,
    OVERALL_GAIN
};

enum Width
{
    AUTO = -1,
    MONO,
    STEREO,
    SURROUND, // as many channels as the system has
    FORMATS
};

constexpr int kChannels = 32;

static constexpr const char *kModes[] = {"Receive", "Transmit"};
static constexpr const char *kSpeakerModes[] = {"Auto", "Mono", "Stereo", "Surround"};

static constexpr auto kParameters =
    parameterTable(boolParameter("Transmit mode", "", false, "Receiver or transmitter", kModes),
                   floatParameter("Level", "dB", -80, 10, 0, "Receiving or transmitting gain"),
                   intParameter("Channel", "", 0, kChannels - 1, 0, "Transmit channel"),
                   intParameter("Speaker Mode", "", AUTO, SURROUND, AUTO, "Speaker mode", kSpeakerModes),
                   dataParameter("Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN, "Overall Gain"));

// The channels of one system: its mixer's alone.
struct SharedChannels
{
    CarryBuffer mCarried[kChannels][FORMATS];
};
static SharedChannels *gSharedChannels[ZIRK_SYSTEMI_MAX]; // the end of the process leaves them: systems may outlive it

class DSPTransceiver final : public Effect<DSPTransceiver, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Transceiver", ZIRK_DSP_TYPE_TRANSCEIVER, 0x00010000};

    static ZIRK_RESULT systemRegister(ZIRK_DSP_STATE *state)
    {
        gSharedChannels[state->systemobject] = make<SharedChannels>().release();
        return gSharedChannels[state->systemobject] ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    static ZIRK_RESULT systemDeregister(ZIRK_DSP_STATE *state)
    {
        Owned<SharedChannels>(std::exchange(gSharedChannels[state->systemobject], nullptr));
        return ZIRK_OK;
    }

    const char *format(int) const { return "%.1f dB"; }
    const char *word(int, bool value) const { return kModes[value]; }

    ZIRK_RESULT prepare()
    {
        mLevel = make<DSPConnectionI>(mSystem);
        return mLevel ? ZIRK_OK : ZIRK_ERR_NO_MEMORY;
    }
    void clear() { mLevel->snapToTarget(); }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const int channels = in->buffernumchannels[0];
        const bool transmits = value<bool>(TRANSMIT);
        CarryBuffer(&carried)[FORMATS] = gSharedChannels[mSystem->mSystemIndex]->mCarried[value<int>(CHANNEL)];
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            out->buffernumchannels[0] = channels;
            out->speakermode = in->speakermode;
            bool heard = !inputsIdle;
            for (CarryBuffer &format : carried)
                heard |= !transmits && format.read(mSystem->mMixerClock);
            return heard ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
        }

        std::copy_n(in->buffers[0], frames * channels, out->buffers[0]);
        if (const float level = decibelsToLinear(value<float>(LEVEL)); level != mLevel->mVolume)
            mLevel->setMixInternal(kRampSamples, false, level);
        mLevel->beginBlock(mSystem->mMixerClock);
        return transmits ? transmit(carried, in->buffers[0], frames, channels)
                         : receive(carried, out->buffers[0], frames, channels);
    }

    ZIRK_RESULT setData(int, const void *, uint32_t) { return ZIRK_OK; } // the gain only tells something
    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *)
    {
        mOverallGain.linear_gain_additive = decibelsToLinear(value<float>(LEVEL));
        *data = &mOverallGain;
        *length = sizeof mOverallGain;
        return ZIRK_OK;
    }

private:
    ZIRK_RESULT transmit(CarryBuffer (&carried)[FORMATS], const float *in, uint32_t frames, int channels)
    {
        const int surround = mSystem->getNumOutputChannels(), wanted = value<int>(SPEAKER_MODE);
        const int width = wanted == AUTO ? channels : wanted == SURROUND ? surround : wanted + 1;
        const int format = width == 1 ? MONO : width == 2 ? STEREO : SURROUND;
        ZIRK_TRY(carried[format].layOut(mSystem->mDSPBlockSize, format == SURROUND ? surround : format + 1));

        bool overwrite = false;
        float *const to = carried[format].gather(mSystem->mMixerClock, frames, &overwrite);
        ZIRK_ASSERT(to, ZIRK_ERR_INTERNAL_FAULT);
        return mLevel->mix(to, in, carried[format].channels(), channels, frames, overwrite);
    }

    ZIRK_RESULT receive(CarryBuffer (&carried)[FORMATS], float *out, uint32_t frames, int channels)
    {
        for (CarryBuffer &format : carried)
            if (const float *from = format.read(mSystem->mMixerClock))
                ZIRK_TRY(mLevel->mix(out, from, channels, format.channels(), frames, false));
        return ZIRK_OK;
    }

    Owned<DSPConnectionI> mLevel; // brings changes in as ramps
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {1, 1};
};

constinit const BuiltInUnit kTransceiverUnit = effectUnit<DSPTransceiver>();
