#include "music/codec_midi.h"

const ZIRK_CODEC_DESCRIPTION_EX *CodecMIDI::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description = []
    {
        ZIRK_CODEC_DESCRIPTION_EX d =
            describeCodec<CodecMIDI>("ZIRK MIDI Codec", ZIRK_SOUND_TYPE_MIDI, ZIRK_TIMEUNIT_PCM);
        d.open = codecCallback<&CodecMIDI::openInternal>;
        return d;
    }();
    return &description;
}

ZIRK_RESULT CodecMIDI::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    return ZIRK_ERR_FORMAT;
}
