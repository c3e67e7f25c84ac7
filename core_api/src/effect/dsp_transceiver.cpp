// Transceiver: one of 32 channels that all units of a system share. Transmitters mix their input into it, receivers
// hear the sum a block later. Everybody passes the own input on.
#include "dsp/decibels.h"
#include "dsp/dsp_connectioni.h"
#include "effect/carry_buffer.h"
#include "effect/effect.h"
#include "effect/units.h"
#include "runtime/global.h"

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

static constexpr auto kParameters = parameterTable<ZIRK_DSP_TRANSCEIVER_NUM_PARAMETERS>(
    boolParameter(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, "Transmit mode", "", false, "Receiver or transmitter", kModes),
    floatParameter(ZIRK_DSP_TRANSCEIVER_LEVEL, "Level", "dB", -80, 10, 0, "Receiving or transmitting gain"),
    intParameter(ZIRK_DSP_TRANSCEIVER_CHANNEL, "Channel", "", 0, kChannels - 1, 0, "Transmit channel"),
    intParameter(ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE, "Speaker Mode", "", AUTO, SURROUND, AUTO, "Speaker mode",
                 kSpeakerModes),
    dataParameter(ZIRK_DSP_TRANSCEIVER_OVERALL_GAIN, "Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN,
                  "Overall Gain"));

// The channels of one system. Whoever wants to transmit makes the buffers, which then stay; what they hold is the
// mixer's.
struct SharedChannels
{
    ~SharedChannels()
    {
        for (auto &channel : mCarried)
            for (std::atomic<CarryBuffer *> &format : channel)
                Owned<CarryBuffer>(format.load());
    }
    ZIRK_RESULT open(int channel, uint32_t frames, int surround)
    {
        for (int format = MONO; format < FORMATS; ++format)
        {
            std::atomic<CarryBuffer *> &carried = mCarried[channel][format];
            if (carried.load(std::memory_order_relaxed))
                continue;
            Owned<CarryBuffer> made = make<CarryBuffer>();
            ZIRK_REQUIRE(made, ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(made->layOut(frames, format == SURROUND ? surround : format + 1));
            CarryBuffer *nobodys = nullptr;
            if (carried.compare_exchange_strong(nobodys, made.get(), std::memory_order_release))
                made.release();
        }
        return ZIRK_OK;
    }
    // Null while nobody transmits there.
    CarryBuffer *find(int channel, int format) const
    {
        return mCarried[channel][format].load(std::memory_order_acquire);
    }

private:
    std::atomic<CarryBuffer *> mCarried[kChannels][FORMATS] = {};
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
    ZIRK_RESULT makeRoom(int index, int wanted) const
    {
        const bool transmits =
            index == ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE ? wanted : value<bool>(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE);
        if (!transmits || (index != ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE && index != ZIRK_DSP_TRANSCEIVER_CHANNEL))
            return ZIRK_OK;
        return shared().open(index == ZIRK_DSP_TRANSCEIVER_CHANNEL ? wanted : value<int>(ZIRK_DSP_TRANSCEIVER_CHANNEL),
                             mSystem->mDSPBlockSize, mSystem->getNumOutputChannels());
    }
    void clear() { mLevel->reset(false, false); }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const int channels = in->buffernumchannels[0];
        const bool transmits = value<bool>(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE);
        const int channel = value<int>(ZIRK_DSP_TRANSCEIVER_CHANNEL);
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            out->buffernumchannels[0] = channels;
            out->speakermode = in->speakermode;
            int heard = 0; // channels of the widest that is received
            for (int format = MONO; format < FORMATS && !transmits; ++format)
                if (received(channel, format))
                    heard = shared().find(channel, format)->channels();
            if (inputsIdle && heard > channels) // without an input nothing else says how many
            {
                out->buffernumchannels[0] = heard;
                out->speakermode = speakerModeFromChannels(heard);
            }
            return heard || !inputsIdle ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
        }

        std::copy_n(in->buffers[0], frames * channels, out->buffers[0]);
        if (const float level = decibelsToLinear(value<float>(ZIRK_DSP_TRANSCEIVER_LEVEL)); level != mLevel->mVolume)
            mLevel->setMixInternal(kRampSamples, false, level);
        mLevel->beginBlock(mJob.mTick, mJob);
        return transmits ? transmit(channel, in->buffers[0], frames, channels)
                         : receive(channel, out->buffers[0], frames, channels);
    }

    ZIRK_RESULT setData(int, const void *, uint32_t) { return ZIRK_OK; } // the gain only tells something
    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *)
    {
        mOverallGain.linear_gain_additive = decibelsToLinear(value<float>(ZIRK_DSP_TRANSCEIVER_LEVEL));
        *data = &mOverallGain;
        *length = sizeof mOverallGain;
        return ZIRK_OK;
    }

private:
    SharedChannels &shared() const { return *gSharedChannels[mSystem->mSystemIndex]; }

    ZIRK_RESULT transmit(int channel, const float *in, uint32_t frames, int channels)
    {
        const int surround = mSystem->getNumOutputChannels(), wanted = value<int>(ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE);
        const int width = wanted == AUTO ? channels : wanted == SURROUND ? surround : wanted + 1;
        CarryBuffer *const carried = shared().find(channel, width == 1 ? MONO : width == 2 ? STEREO : SURROUND);
        if (!carried)
            return ZIRK_OK;

        bool overwrite = false;
        float *const to = carried->gather(mSystem->mMixerClock, frames, &overwrite);
        ZIRK_ASSERT(to, ZIRK_ERR_INTERNAL_FAULT);
        return mLevel->mix(to, in, carried->channels(), channels, frames, overwrite);
    }

    const float *received(int channel, int format) const
    {
        CarryBuffer *const carried = shared().find(channel, format);
        return carried ? carried->read(mSystem->mMixerClock) : nullptr;
    }
    ZIRK_RESULT receive(int channel, float *out, uint32_t frames, int channels)
    {
        for (int format = MONO; format < FORMATS; ++format)
            if (const float *from = received(channel, format))
                ZIRK_TRY(mLevel->mix(out, from, channels, shared().find(channel, format)->channels(), frames, false));
        return ZIRK_OK;
    }

    Owned<DSPConnectionI> mLevel; // brings changes in as ramps
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {1, 1};
};

constinit const BuiltInUnit kTransceiverUnit = effectUnit<DSPTransceiver>();
