// The default output: plays the mix on a sound device, at the device's own sample rate and on its own speakers. On
// every system it has the type ZIRK_OUTPUTTYPE_WASAPI.
#include "core/speakers.h"
#include "output/deviceoutput.h"
#include "output/output.h"

// Two pairs of speakers, as bits of Output::mSpeakerMask.
constexpr uint32_t kSidePair = 1u << ZIRK_SPEAKER_SURROUND_LEFT | 1u << ZIRK_SPEAKER_SURROUND_RIGHT;
constexpr uint32_t kBackPair = 1u << ZIRK_SPEAKER_BACK_LEFT | 1u << ZIRK_SPEAKER_BACK_RIGHT;

namespace
{
class DefaultOutput final : public DeviceOutput
{
public:
    static ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *state, int id, char *name, int namelen, ZIRK_GUID *guid,
                                     int *systemRate, ZIRK_SPEAKERMODE *, int *speakerModeChannels)
    {
        ZIRK_ASSERT(systemRate, ZIRK_ERR_BAD_ARGUMENT);
        ZIRK_ASSERT(speakerModeChannels, ZIRK_ERR_BAD_ARGUMENT);
        AudioFormat format;
        ZIRK_TRY(from<DefaultOutput>(state)->mPlaybackDevices.getInfo(id, name, namelen, guid, &format));
        *systemRate = format.rate;
        *speakerModeChannels = format.channels;
        return ZIRK_OK;
    }

    static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int driver, ZIRK_INITFLAGS, int *rate, ZIRK_SPEAKERMODE *mode,
                            int *channels, ZIRK_SOUND_FORMAT *format, int blockLength, int *blocks, int *, void *)
    {
        auto *self = from<DefaultOutput>(state);
        ZIRK_REQUIRE(self, ZIRK_ERR_NO_DEVICE);
        ZIRK_TRY(self->open(driver, {{*rate, *channels},
                                     /*convertRate*/ false,
                                     uint32_t(blockLength),
                                     *blocks,
                                     /*isRaw*/ *mode == ZIRK_SPEAKERMODE_RAW}));
        *rate = self->mStream->format.rate;
        *channels = self->mStream->format.channels;
        *mode = speakerModeFromChannels(*channels);
        *format = ZIRK_SOUND_FORMAT_PCMFLOAT;
        ZIRK_REQUIRE(self->blockBuffer(), ZIRK_ERR_NO_MEMORY);

        Output *output = Output::from(state);
        output->mChannelOrder = ZIRK_CHANNELORDER_WAV;
        output->mSpeakerMask = 0;
        for (ZIRK_SPEAKER speaker : speakerConfiguration(*mode).speakers)
            output->mSpeakerMask |= 1u << speaker;
        // In most rooms, a single pair of surround speakers stands behind the listener. So the mask reports the side
        // pair as the back pair if there is no other pair.
        if ((output->mSpeakerMask & (kSidePair | kBackPair)) == kSidePair)
            output->mSpeakerMask ^= kSidePair | kBackPair;
        return ZIRK_OK;
    }

    static ZIRK_RESULT mixer(ZIRK_OUTPUT_STATE *state)
    {
        auto *self = from<DefaultOutput>(state);
        ZIRK_TRY(self->waitForRoom(state, 200));
        if (!self->hasRoom())
            return ZIRK_OK;
        ZIRK_TRY(state->readfrommixer(state, self->blockBuffer(), self->mBlockFrames));
        self->writeBlock(self->blockBuffer());
        return ZIRK_OK;
    }

private:
    float *blockBuffer() { return mBlock.get(uint64_t(mBlockFrames) * uint32_t(mStream->format.channels)); }

    WorkBuffer mBlock;
};

constexpr OutputDescription kDescription =
    DeviceOutput::describe<DefaultOutput>({ZIRK_OUTPUT_DESCRIPTION{.name = "ZIRK WASAPI Output",
                                                                   .version = 0x20000,
                                                                   .getdriverinfo = DefaultOutput::getDriverInfo,
                                                                   .init = DefaultOutput::init,
                                                                   .mixer = DefaultOutput::mixer},
                                           ZIRK_OUTPUTTYPE_WASAPI});
} // namespace

const OutputDescription *getDeviceOutputDescription()
{
    return &kDescription;
}
