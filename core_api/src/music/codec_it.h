// IT modules.
#pragma once
#include "music/music.h"

class CodecIT final : public MusicSong
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);

private:
    void updateRow(bool heard) override;
    void updateEffects() override;
};
