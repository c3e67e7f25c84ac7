// Opens a playlist as a sound without audio. The entries of the list become the tags of the sound, in the same order.
// The host reads the tags, and opens the files itself.
//
//     #EXTM3U            [playlist]       <asx version="3.0">     <?wpl version="1.0"?>
//     #EXTINF:123,Song   File1=song.mp3   <entry>                 <seq>
//     song.mp3           Title1=Song      <ref href="song.mp3"/>  <media src="song.mp3"/>
//                        Length1=123      <title>Song</title>
//
//     <?xml version="1.0"?> <entry playstring="file:song.mp3"> <name>Song</name>
//
// All other files with an ending such as ".m3u" are read as a list of file names, one in each line.
#pragma once
#include "codec/codec.h"

class PlaylistText;

class CodecPlaylist final : public Codec
{
public:
    static const ZIRK_CODEC_DESCRIPTION_EX *getDescription();

    // The callbacks of the codec: see ZIRK_CODEC_DESCRIPTION.
    ZIRK_RESULT openInternal(ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *exinfo);
    ZIRK_RESULT readInternal(void *, unsigned int, unsigned int *) { return ZIRK_OK; }
    ZIRK_RESULT setPositionInternal(int, unsigned int, ZIRK_TIMEUNIT) { return ZIRK_OK; }

private:
    ZIRK_RESULT readM3U(PlaylistText &text);
    ZIRK_RESULT readPLS(PlaylistText &text);
    ZIRK_RESULT readFileNames(PlaylistText &text);
    ZIRK_RESULT readASX(PlaylistText &text);
    ZIRK_RESULT readWPL(PlaylistText &text);
    ZIRK_RESULT readXML(PlaylistText &text);

    // Add a tag to the sound: a text, or the length of an entry. `secondsText` is the length as the file states it.
    ZIRK_RESULT addText(const char *name, const char *value, ZIRK_TAGDATATYPE type = ZIRK_TAGDATATYPE_STRING);
    ZIRK_RESULT addLength(const char *secondsText);
};
