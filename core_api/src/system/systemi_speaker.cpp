// The system's speaker mode, the positions of its speakers, and the channel layouts of all modes.
#include "output/output.h"
#include "system/systemi.h"

ZIRK_RESULT SystemI::setSpeakerMode(ZIRK_SPEAKERMODE speakermode, int rawSpeakers)
{
    ZIRK_ASSERT(mOutput, ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_CHECK(speakermode < ZIRK_SPEAKERMODE_MAX);
    int channels = speakermode == ZIRK_SPEAKERMODE_RAW ? rawSpeakers : speakerModeChannels(speakermode);
    if (speakermode == ZIRK_SPEAKERMODE_DEFAULT)
    {
        // Raw and mono are only used if the host asks for them: they have no panning, and a headset that is mono during
        // a phone call becomes a stereo device afterwards.
        const bool hasNoPanning =
            mOutput->mSpeakerMode == ZIRK_SPEAKERMODE_RAW || mOutput->mSpeakerMode == ZIRK_SPEAKERMODE_MONO;
        speakermode = hasNoPanning ? ZIRK_SPEAKERMODE_STEREO : mOutput->mSpeakerMode;
        channels = hasNoPanning ? 2 : mOutput->mChannels;
    }
    // After init, any thread may be reading these values, which then never change. So values that stay the same must
    // not be written again.
    if (speakermode != mSpeakerMode || channels != mSpeakerModeChannels)
    {
        mSpeakerMode = speakermode;
        mSpeakerModeChannels = channels;
    }
    // The surround speakers of a 5.1 device may be at the sides or behind the listener: mSpeakerMask says where.
    constexpr uint32_t kBackSpeakers = 1 << ZIRK_SPEAKER_BACK_LEFT | 1 << ZIRK_SPEAKER_BACK_RIGHT;
    const bool surroundsAtBack =
        mOutput->mSpeakerMode == ZIRK_SPEAKERMODE_5POINT1 && mOutput->mSpeakerMask & kBackSpeakers;
    mListener[0].mMoved = true; // so that the next update pans all sounds again
    return mSpeakers.setMode(mSpeakerMode, mSpeakerModeChannels, surroundsAtBack);
}

ZIRK_RESULT SystemI::setSpeakerPosition(ZIRK_SPEAKER speaker, float x, float y, bool active)
{
    mListener[0].mMoved = true; // so that the next update pans all sounds again
    return mSpeakers.setPosition(speaker, x, y, active);
}

ZIRK_RESULT SystemI::getSpeakerPosition(ZIRK_SPEAKER speaker, float *x, float *y, bool *active)
{
    return mSpeakers.getPosition(speaker, x, y, active);
}

ZIRK_RESULT SystemI::initSpeakerLayouts()
{
    for (int mode = ZIRK_SPEAKERMODE_RAW; mode < ZIRK_SPEAKERMODE_MAX; ++mode)
    {
        const SpeakerConfiguration &configuration = speakerConfiguration(ZIRK_SPEAKERMODE(mode));
        ZIRK_TRY(mSpeakerLayouts[mode].init(configuration.kinds, configuration.angles));
    }
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getChannelLayout(ZIRK_SPEAKERMODE mode, const Pan **layout)
{
    ZIRK_ASSERT(mInitialized, ZIRK_ERR_NOT_INITIALISED);
    ZIRK_ASSERT(layout, ZIRK_ERR_BAD_ARGUMENT);
    const ZIRK_SPEAKERMODE resolvedMode = mode == ZIRK_SPEAKERMODE_DEFAULT ? mSpeakerMode : mode;
    ZIRK_ASSERT(resolvedMode > ZIRK_SPEAKERMODE_DEFAULT && resolvedMode < ZIRK_SPEAKERMODE_MAX, ZIRK_ERR_BAD_ARGUMENT);
    *layout = &mSpeakerLayouts[resolvedMode];
    return ZIRK_OK;
}

ZIRK_RESULT SystemCore::getSpeakerModeChannels(ZIRK_SPEAKERMODE mode, int *channels)
{
    ZIRK_ASSERT(channels, ZIRK_ERR_BAD_ARGUMENT);
    if (mode == ZIRK_SPEAKERMODE_DEFAULT)
    {
        *channels = mSpeakerModeChannels;
        return ZIRK_OK;
    }
    const Pan *layout = nullptr;
    ZIRK_TRY(getChannelLayout(mode, &layout));
    *channels = layout->channels();
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::getDefaultMixMatrix(ZIRK_SPEAKERMODE sourceSpeakerMode, ZIRK_SPEAKERMODE targetSpeakerMode,
                                         float *matrix, int matrixHop)
{
    ZIRK_ASSERT(matrix, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(matrixHop >= 0 && matrixHop <= 32, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_ASSERT(sourceSpeakerMode != ZIRK_SPEAKERMODE_RAW && targetSpeakerMode != ZIRK_SPEAKERMODE_RAW,
                ZIRK_ERR_BAD_ARGUMENT);
    const Pan *source = nullptr;
    const Pan *target = nullptr;
    ZIRK_TRY(getChannelLayout(sourceSpeakerMode, &source));
    ZIRK_TRY(getChannelLayout(targetSpeakerMode, &target));
    if (matrixHop == 0)
        matrixHop = source->channels();
    ZIRK_REQUIRE(matrixHop >= source->channels(), ZIRK_ERR_BAD_ARGUMENT);
    std::fill_n(matrix, target->channels() * matrixHop, 0.0f);
    Pan::getDefaultMatrix(*source, *target, matrixHop, matrix, 1);
    return ZIRK_OK;
}
