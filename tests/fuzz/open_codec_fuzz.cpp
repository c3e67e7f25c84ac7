// Opens the input of the fuzzer with one of the codecs that read files, and then reads and seeks as a stream does. The
// first two bytes choose the codec and the settings.
//
//     tests/fuzz/run open_codec_fuzz [seconds] [corpus folder]
//
// When the fuzzer finds a fault, add a small test case to the tests of the codec.
#include "codec/codec_aiff.h"
#include "codec/codec_flac.h"
#include "codec/codec_mpeg.h"
#include "codec/codec_oggvorbis.h"
#include "codec/codec_playlist.h"
#include "codec/codec_qpk5.h"
#include "codec/codec_tag.h"
#include "codec/codec_wav.h"
#include "codec/decoders.h"
#include "codec/syncpoint.h"
#include "file/file_memory.h"
#include "music/codec_dls.h"
#include "music/codec_it.h"
#include "music/codec_mod.h"
#include "music/codec_s3m.h"
#include "music/codec_xm.h"

#include <cstdlib>
#include <cstring>
#include <vector>

namespace
{
// Reads the name of each sync point, so that sanitizers catch invalid pointers.
struct SyncPointReader : SyncPointOwner
{
    ZIRK_RESULT addSyncPoint(uint32_t, ZIRK_TIMEUNIT, const char *name, ZIRK_SYNCPOINT **, int, bool) override
    {
        mNameBytes += name ? strlen(name) : 0;
        return ZIRK_OK;
    }
    size_t mNameBytes = 0;
};

// Corrects the checksum of each Ogg page. Otherwise libogg would drop nearly every page that the fuzzer has changed.
void repairOggChecksums(std::vector<uint8_t> &file)
{
    constexpr size_t kHeaderBytes = 27; // the last byte is the number of segments; their lengths follow
    for (size_t offset = 0; offset + kHeaderBytes <= file.size(); ++offset)
    {
        uint8_t *const header = &file[offset];
        const size_t segmentCount = header[kHeaderBytes - 1];
        if (std::memcmp(header, "OggS", 4) || offset + kHeaderBytes + segmentCount > file.size())
            continue;
        size_t bodyBytes = 0;
        for (size_t i = 0; i < segmentCount; ++i)
            bodyBytes += header[kHeaderBytes + i];
        if (offset + kHeaderBytes + segmentCount + bodyBytes > file.size())
            continue;
        ogg_page page = {header, long(kHeaderBytes + segmentCount), header + kHeaderBytes + segmentCount,
                         long(bodyBytes)};
        ogg_page_checksum_set(&page);
    }
}
} // namespace

// libvorbisfile 1.3.7 leaks 8 bytes when a file contains several streams, one after the other, and the headers of a
// later one are damaged.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libvorbisfile.so";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static const ZIRK_CODEC_DESCRIPTION_EX *const kCodecs[] = {
        CodecWav::getDescription(),      CodecTag::getDescription(),       CodecMPEG::getDescription(),
        CodecPlaylist::getDescription(), CodecQPK5::getDescription(),      CodecAIFF::getDescription(),
        CodecFLAC::getDescription(),     CodecOggVorbis::getDescription(), CodecMOD::getDescription(),
        CodecS3M::getDescription(),      CodecXM::getDescription(),        CodecIT::getDescription(),
        CodecDLS::getDescription()};
    if (size < 2)
        return 0;
    const ZIRK_CODEC_DESCRIPTION_EX &description = *kCodecs[data[0] % std::size(kCodecs)];
    const uint32_t framesPerRead = data[1] * 7u + 1; // an odd number also sets ZIRK_ACCURATE_LENGTH
    std::vector<uint8_t> file(data + 2, data + size);
    if (description.mType == ZIRK_SOUND_TYPE_OGGVORBIS)
        repairOggChecksums(file);

    Codec *codec = nullptr;
    Codec::create(description, nullptr, &codec);
    codec->mFile = make<MemoryFile>().release();
    codec->mFile->init(nullptr, 0, 0);
    if (!file.empty() &&
        codec->mFile->open(reinterpret_cast<const char *>(file.data()), uint32_t(file.size()), 0, nullptr) == ZIRK_OK &&
        description.open(codec, framesPerRead % 2 ? ZIRK_ACCURATE_LENGTH : 0, nullptr) == ZIRK_OK && description.read)
    {
        ZIRK_CODEC_WAVEFORMAT format;
        codec->getWaveFormat(0, &format);
        const bool isPlayable = format.channels > 0 && format.channels <= ZIRK_MAX_CHANNEL_WIDTH && format.lengthpcm;
        if (isPlayable && prepareDecoding(*codec, &format) == ZIRK_OK)
        {
            SyncPointReader points;
            for (uint32_t i = 0; i < 8; ++i)
            {
                const int subSound = codec->numsubsounds ? int(i) % codec->numsubsounds : 0;
                codec->getWaveFormat(subSound, &format);
                // A song may be endless, and a seek in a song decodes everything up to the new position. So positions
                // in songs stay below 2^20 frames.
                const uint32_t length = description.getmusicspeed ? 1 << 20 : format.lengthpcm;
                if (i && codec->setPosition(subSound, uint32_t(uint64_t(length) * (i - 1) / 7), ZIRK_TIMEUNIT_PCM) !=
                             ZIRK_OK)
                    continue;
                if (description.soundcreate)
                    description.soundcreate(codec, subSound, reinterpret_cast<ZIRK_SOUND *>(&points));
                // The memory has exactly the requested size, so that sanitizers catch each access beyond its end.
                void *const samples =
                    malloc(size_t(framesPerRead) * bytesPerSample(format.format) * uint32_t(format.channels));
                uint32_t got = 0;
                codec->read(samples, framesPerRead, &got);
                if (got > framesPerRead)
                    abort();
                free(samples);
            }
        }
    }
    codec->release();
    return 0;
}
