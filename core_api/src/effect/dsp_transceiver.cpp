// Transceiver: sends sound through one of 32 transceiver channels, which all units of a system share. Transmitters mix
// their input into the channel. Receivers add the sound of the channel to their own input one block later. Both pass
// their input on. A carry buffer (carry_buffer.h) takes the sound into the next block.
#include "dsp/decibels.h"
#include "effect/carry_buffer.h"
#include "effect/effect.h"
#include "effect/units.h"
#include "runtime/global.h"

// Each transceiver channel has a buffer for each of these formats, except AUTO.
enum BufferFormat
{
    AUTO = -1, // the channel count of the input decides which of the buffers is used
    MONO,
    STEREO,
    SURROUND,    // as many audio channels as the speaker mode of the system has
    FORMAT_COUNT // the number of buffers
};

constexpr int kTransceiverChannels = 32;

static constexpr const char *kModes[] = {"Receive", "Transmit"};
static constexpr const char *kSpeakerModes[] = {"Auto", "Mono", "Stereo", "Surround"};

static constexpr auto kParameters = parameterTable<ZIRK_DSP_TRANSCEIVER_NUM_PARAMETERS>(
    boolParameter(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE, "Transmit mode", "", false, "Receiver or transmitter", kModes),
    floatParameter(ZIRK_DSP_TRANSCEIVER_LEVEL, "Level", "dB", -80, 10, 0, "Receiving or transmitting gain"),
    intParameter(ZIRK_DSP_TRANSCEIVER_CHANNEL, "Channel", "", 0, kTransceiverChannels - 1, 0, "Transmit channel"),
    intParameter(ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE, "Speaker Mode", "", AUTO, SURROUND, AUTO, "Speaker mode",
                 kSpeakerModes),
    dataParameter(ZIRK_DSP_TRANSCEIVER_OVERALL_GAIN, "Overall Gain", "", ZIRK_DSP_PARAMETER_DATA_TYPE_OVERALLGAIN,
                  "Overall Gain"));

// The transceiver channels of one system. A host thread allocates the buffers of a channel when the first transmitter
// uses it. They stay until the system closes. Only the mixer reads and writes their samples.
struct SharedChannels
{
    ~SharedChannels()
    {
        for (auto &channel : mBuffer)
            for (std::atomic<CarryBuffer *> &format : channel)
                Owned<CarryBuffer>(format.load());
    }
    // Allocates those buffers of a transceiver channel that do not exist yet. `frames` is the length of a mixer block,
    // and `surroundChannels` the channel count for SURROUND.
    ZIRK_RESULT allocateBuffers(int channel, uint32_t frames, int surroundChannels)
    {
        for (int format = MONO; format < FORMAT_COUNT; ++format)
        {
            std::atomic<CarryBuffer *> &buffer = mBuffer[channel][format];
            if (buffer.load(std::memory_order_relaxed))
                continue;
            Owned<CarryBuffer> newBuffer = make<CarryBuffer>();
            ZIRK_REQUIRE(newBuffer, ZIRK_ERR_NO_MEMORY);
            ZIRK_TRY(newBuffer->allocate(frames, format == SURROUND ? surroundChannels : format + 1));
            CarryBuffer *expected = nullptr;
            if (buffer.compare_exchange_strong(expected, newBuffer.get(), std::memory_order_release))
                newBuffer.release();
        }
        return ZIRK_OK;
    }
    // Returns null if no unit has transmitted on this channel so far.
    CarryBuffer *findBuffer(int channel, int format) const
    {
        return mBuffer[channel][format].load(std::memory_order_acquire);
    }

private:
    std::atomic<CarryBuffer *> mBuffer[kTransceiverChannels][FORMAT_COUNT] = {};
};
// Plain pointers: they remain valid while static objects are destroyed at the end of the process, because a system may
// still exist at that time.
static SharedChannels *gSharedChannels[ZIRK_SYSTEMI_MAX];

class DSPTransceiver final : public Effect<DSPTransceiver, kParameters>
{
public:
    static constexpr EffectInfo kInfo = {"ZIRK Transceiver", ZIRK_DSP_TYPE_TRANSCEIVER, 0x00010000, 1,
                                         DSP_EVENT_MIXER_RELEASE};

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

    const char *floatFormat(int) const { return "%.1f dB"; }
    const char *boolText(int, bool value) const { return kModes[value]; }

    ZIRK_RESULT prepare() { return mWriter.prepare(mSystem); }
    // When the unit becomes a transmitter, or a transmitter changes its channel, the buffers of the new channel must
    // exist.
    ZIRK_RESULT allocateFor(int index, int newValue) const
    {
        const bool transmits =
            index == ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE ? newValue : value<bool>(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE);
        if (!transmits || (index != ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE && index != ZIRK_DSP_TRANSCEIVER_CHANNEL))
            return ZIRK_OK;
        return sharedChannels().allocateBuffers(
            index == ZIRK_DSP_TRANSCEIVER_CHANNEL ? newValue : value<int>(ZIRK_DSP_TRANSCEIVER_CHANNEL),
            mSystem->mDSPBlockSize, mSystem->getNumOutputChannels());
    }
    void onReset()
    {
        mWriter.endSoundBetweenBlocks(mTarget);
        mLastReceived.mTick = 0;
    }
    // DSP_EVENT_MIXER_RELEASE: the sound of a transmitter fades out in its receivers.
    ZIRK_RESULT onEvent(uint32_t, void *, void *)
    {
        mWriter.endSoundBetweenBlocks(std::exchange(mTarget, nullptr));
        return ZIRK_OK;
    }

    ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle,
                        ZIRK_DSP_PROCESS_OPERATION operation)
    {
        const int channels = in->buffernumchannels[0];
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            if (frames > 0)
                updateTarget(value<bool>(ZIRK_DSP_TRANSCEIVER_TRANSMIT_MODE), value<int>(ZIRK_DSP_TRANSCEIVER_CHANNEL),
                             inputsIdle ? 0 : channels);
            out->buffernumchannels[0] = channels;
            out->speakermode = in->speakermode;
            int receivedChannels = 0; // channel count of the widest buffer that is received
            bool continuesSound = false;
            for (int format = MONO; format < FORMAT_COUNT && !mTransmits; ++format)
                if (readBuffer(format))
                {
                    receivedChannels = sharedChannels().findBuffer(mChannel, format)->channels();
                    continuesSound |= sharedChannels().findBuffer(mChannel, format)->continuesSound();
                }
            const float level = decibelsToLinear(value<float>(ZIRK_DSP_TRANSCEIVER_LEVEL));
            // A receiver that starts in the middle of a sound ramps up its level. mJob.mPreviousTick is the last block
            // in which this unit ran.
            if (frames > 0 && continuesSound && mLastReceived.mTick != mJob.mPreviousTick)
                mWriter.levelConnection().setMixInternal(kRampSamples, /*fromSilence*/ true, level);
            mWriter.beginBlock(mTarget, *this, level, mTransmits && inputsIdle ? 0 : frames);
            if (!mTransmits && !receivedChannels) // the next sound starts at full level, so that its attack is heard
                mWriter.levelConnection().snapToTarget();
            receivedChannels = std::max(receivedChannels, channelsToFadeOut());
            // Without an input, the received sound decides the format of the output.
            if (inputsIdle && receivedChannels > channels)
            {
                out->buffernumchannels[0] = receivedChannels;
                out->speakermode = speakerModeFromChannels(receivedChannels);
            }
            return receivedChannels || !inputsIdle ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
        }

        std::copy_n(in->buffers[0], frames * channels, out->buffers[0]);
        if (channelsToFadeOut() == channels)
            mLastReceived.fadeOut(out->buffers[0], frames);
        mMustFadeOut = false;
        if (mTransmits)
            return mTarget ? mWriter.mix(*mTarget, *this, in->buffers[0], channels, frames) : ZIRK_OK;
        return receive(out->buffers[0], frames, channels);
    }

    ZIRK_RESULT setData(int, const void *, uint32_t) { return ZIRK_OK; } // hosts can only read the overall gain
    ZIRK_RESULT getData(int, void **data, uint32_t *length, char *)
    {
        mOverallGain.linear_gain_additive = decibelsToLinear(value<float>(ZIRK_DSP_TRANSCEIVER_LEVEL));
        *data = &mOverallGain;
        *length = sizeof mOverallGain;
        return ZIRK_OK;
    }

private:
    // The transceiver channels of this unit's system.
    SharedChannels &sharedChannels() const { return *gSharedChannels[mSystem->mSystemIndex]; }

    // Makes the unit transmit or receive on the transceiver channel `channel`. If that is a change, the old sound fades
    // out. `inputChannels` is the channel count of the input, or 0 if the input is silent: the unit then keeps its
    // current buffer.
    void updateTarget(bool transmits, int channel, int inputChannels)
    {
        const bool isSameRoleAndChannel = transmits == mTransmits && channel == mChannel;
        CarryBuffer *newTarget = isSameRoleAndChannel ? mTarget : nullptr;
        if (transmits && inputChannels)
        {
            const int format = value<int>(ZIRK_DSP_TRANSCEIVER_SPEAKER_MODE);
            const int bufferChannels = format == AUTO       ? inputChannels
                                       : format == SURROUND ? mSystem->getNumOutputChannels()
                                                            : format + 1;
            newTarget = sharedChannels().findBuffer(channel, bufferChannels == 1   ? MONO
                                                             : bufferChannels == 2 ? STEREO
                                                                                   : SURROUND);
        }
        if (isSameRoleAndChannel && newTarget == mTarget)
            return;
        // The buffer swaps its halves once per block, and the fade-out must be written after the swap.
        if (mTarget)
            mTarget->updateTurn(mSystem->mMixerBlockNumber);
        mWriter.endSoundInBlock(mTarget);
        mMustFadeOut = true;
        mTarget = newTarget;
        mTransmits = transmits;
        mChannel = channel;
    }

    // Returns the channel count of the sound that must fade out, or 0 if there is none. Sound must fade out if the unit
    // received it in the last block, but no longer does.
    int channelsToFadeOut() const
    {
        return mMustFadeOut && mLastReceived.mTick == mJob.mPreviousTick ? mLastReceived.mNumChannels : 0;
    }

    // Returns the sound to receive from one buffer of the current transceiver channel, or null for silence.
    const float *readBuffer(int format) const
    {
        CarryBuffer *const buffer = sharedChannels().findBuffer(mChannel, format);
        return buffer ? buffer->read(mSystem->mMixerBlockNumber) : nullptr;
    }
    // Adds the received sound of all buffers to `out`. Stores the last frames of this sound in mLastReceived.
    ZIRK_RESULT receive(float *out, uint32_t frames, int channels)
    {
        // The last frames of the received sound alone are the difference between `out` before and after mixing.
        mLastReceived.setNegated(out, channels, frames);
        for (int format = MONO; format < FORMAT_COUNT; ++format)
            if (const float *received = readBuffer(format))
                ZIRK_TRY(mWriter.levelConnection().mix(out, received, channels,
                                                       sharedChannels().findBuffer(mChannel, format)->channels(),
                                                       frames, /*overwrite*/ false));
        mLastReceived.addSamples(out, channels, frames);
        mLastReceived.mTick = mJob.mTick;
        return ZIRK_OK;
    }

    CarryWriter mWriter;            // its level also applies to received sound
    CarryBuffer *mTarget = nullptr; // the buffer to which a transmitter writes
    LastFrames mLastReceived;       // the last frames that a receiver has added to its output
    bool mMustFadeOut = false;      // mLastReceived must fade out in this block
    bool mTransmits = false;        // the transmit mode at the start of the block
    int mChannel = 0;               // index of the transceiver channel
    ZIRK_DSP_PARAMETER_OVERALLGAIN mOverallGain = {1, 1};
};

constinit const BuiltInUnit kTransceiverUnit = effectUnit<DSPTransceiver>();
