#include "codec/codec_oggvorbis.h"
#include "codec/bytes.h"
#include "codec/vorbis_comment.h"
#include "codec/vorbis_floor_probe.h"
#include "core/speakers.h"
#include "file/file.h"
#include "runtime/convert.h"

#include <algorithm>

constexpr uint32_t kMaxFramesPerByte = 4096; // one byte can't decode to more than half of the longest block

#define CODEC_LOG(level, ...) ZIRK_LOG(level, "CodecOggVorbis", __func__, __VA_ARGS__)

const ZIRK_CODEC_DESCRIPTION_EX *CodecOggVorbis::getDescription()
{
    static const ZIRK_CODEC_DESCRIPTION_EX description =
        describeCodec<CodecOggVorbis>("ZIRK Ogg Vorbis Codec", ZIRK_SOUND_TYPE_OGGVORBIS, ZIRK_TIMEUNIT_PCM);
    return &description;
}

// --- The callbacks of libvorbisfile. Their parameter `data` is the CodecOggVorbis object. Their positions count from
// the first Ogg page, also inside a WAV file.

struct CodecOggVorbis::Callbacks
{
    static CodecOggVorbis &codec(void *data) { return *static_cast<CodecOggVorbis *>(data); }

    static long tell(void *data)
    {
        uint32_t position = 0;
        return codec(data).mFile->tell(&position) == ZIRK_OK ? long(position) - long(codec(data).mOggStart) : -1;
    }

    static size_t read(void *buffer, size_t size, size_t count, void *data)
    {
        constexpr size_t failed = size_t(-1);
        CodecOggVorbis &self = codec(data);
        const long position = tell(data);
        if (position < 0)
            return failed;
        const uint64_t bytesLeft =
            self.mOggEnd - std::min(uint64_t(self.mOggStart) + uint64_t(position), uint64_t(self.mOggEnd));
        uint32_t bytesRead = 0;
        const ZIRK_RESULT result =
            self.mFile->read(buffer, 1, uint32_t(std::min<uint64_t>(size * count, bytesLeft)), &bytesRead);
        // libvorbisfile searches backwards for a page. When reads no longer give any data (after File::abortReads(), or
        // when the file was shortened), it would search at position 0 forever. So report an error in this case.
        const bool hasNoData = !bytesRead && bytesLeft && position == 0;
        if (hasNoData || (result != ZIRK_OK && result != ZIRK_ERR_FILE_EOF))
            return failed;
        if (self.mFloorProbe)
            self.mFloorProbe->feed(buffer, bytesRead);
        return bytesRead;
    }

    static int seek(void *data, ogg_int64_t offset, int origin)
    {
        const CodecOggVorbis &self = codec(data);
        if (!self.mFile->has(File::SEEKABLE) || self.mOggEnd == kUnknownLength)
            return -1;
        const int64_t length = int64_t(self.mOggEnd) - self.mOggStart;
        const int64_t target = offset + (origin == SEEK_SET ? 0 : origin == SEEK_CUR ? tell(data) : length);
        const bool isInside = target >= 0 && target <= length && self.mOggStart + target <= kLastPosition;
        return isInside && self.mFile->seek(self.mOggStart + target, SEEK_FROM_START) == ZIRK_OK ? 0 : -1;
    }
};

// --- Open and close

ZIRK_RESULT CodecOggVorbis::openInternal(ZIRK_MODE, ZIRK_CREATESOUNDEXINFO *)
{
    CODEC_LOG(ZIRK_DEBUG_TYPE_CODEC, "attempting to open as OGG..\n");
    mType = ZIRK_SOUND_TYPE_OGGVORBIS;
    numsubsounds = 0;
    waveformat = &mWaveFormat;
    ZIRK_TRY(mFile->getSize(&mOggEnd));
    ZIRK_REQUIRE_OK(findDataInWave());
    char magic[4] = {};
    ZIRK_REQUIRE_OK(mFile->seek(mOggStart, SEEK_FROM_START));
    ZIRK_REQUIRE_OK(mFile->read(magic, 1, sizeof(magic), nullptr));
    if (!hasId(magic, "OggS"))
    {
        CODEC_LOG(mFile->failureLogLevel(), "failed to open as ogg\n");
        return ZIRK_ERR_FORMAT;
    }
    ZIRK_TRY(mFile->seek(mOggStart, SEEK_FROM_START));
    ZIRK_REQUIRE_OK(openStream());

    ZIRK_TRY(addComments(true));
    const vorbis_info &info = *ov_info(&mVorbis, -1);
    mWaveFormat.format = ZIRK_SOUND_FORMAT_PCM16;
    mWaveFormat.channels = info.channels;
    mWaveFormat.frequency = int(info.rate);
    mWaveFormat.channelorder = info.channels == 7 ? kOrderBackCentre : ZIRK_CHANNELORDER_WAV;
    mWaveFormat.lengthbytes = mOggEnd == kUnknownLength ? kUnknownLength : mOggEnd - mOggStart;
    mDataOffset = mOggStart ? mOggStart : uint32_t(ov_raw_tell(&mVorbis));
    ZIRK_TRY(findLength());
    mWave.applyLoop(&mWaveFormat);
    return ZIRK_OK;
}

// Finds the Ogg pages in a RIFF/WAVE file. Does nothing for other files.
ZIRK_RESULT CodecOggVorbis::findDataInWave()
{
    const ZIRK_RESULT result = mWave.read(mFile);
    if (result != ZIRK_OK || !mWave.mHasFormat || !mWave.mHasData)
        return ZIRK_OK;
    ZIRK_REQUIRE(mWave.mFormat.tag == WaveFormat::OGG_VORBIS, ZIRK_ERR_FORMAT);
    mOggStart = mWave.mDataOffset;
    mOggEnd = uint32_t(std::min<uint64_t>(uint64_t(mOggStart) + mWave.mDataBytes, kUnknownLength));
    return ZIRK_OK;
}

ZIRK_RESULT CodecOggVorbis::openStream()
{
    VorbisFloorProbe probe;
    mFloorProbe = &probe;
    const int status =
        ov_open_callbacks(this, &mVorbis, nullptr, 0, {Callbacks::read, Callbacks::seek, nullptr, Callbacks::tell});
    mFloorProbe = nullptr;
    if (status >= 0 && !probe.isFloor0() && canDecode())
        return ZIRK_OK;
    CODEC_LOG(mFile->failureLogLevel(), "failed to open as ogg, format error.\n");
    if (probe.isFloor0())
        CODEC_LOG(ZIRK_DEBUG_LEVEL_ERROR, "OLD FLOOR0 TYPE OGG FILE.  Please re-encode sound with a newer encoder.\n");
    return ZIRK_ERR_FORMAT;
}

// Tries to create a decoder for each link of the file. If one fails, the file must be refused: with damaged codebooks,
// libvorbis reports an error only at the first try, and divides by zero at the second one. This test costs little time,
// because the codebooks that are built here are used again for decoding.
bool CodecOggVorbis::canDecode()
{
    for (int i = 0; i < int(ov_streams(&mVorbis)); ++i)
    {
        vorbis_dsp_state trial;
        if (vorbis_synthesis_init(&trial, ov_info(&mVorbis, i)))
            return false;
        vorbis_dsp_clear(&trial);
    }
    return true;
}

ZIRK_RESULT CodecOggVorbis::findLength()
{
    mWaveFormat.lengthpcm = kUnknownLength;
    if (!ov_seekable(&mVorbis))
        return ZIRK_OK;
    uint64_t length = 0;
    for (int i = 0; i < int(ov_streams(&mVorbis)); ++i)
        length += toSoundRate(i, uint64_t(std::max<ogg_int64_t>(ov_pcm_total(&mVorbis, i), 0)));
    if (!length)
    {
        CODEC_LOG(mFile->failureLogLevel(), "failed to open as ogg\n");
        return ZIRK_ERR_FORMAT;
    }
    // A damaged file may state any length. Without this limit, the engine could allocate far more memory than the file
    // has samples for.
    const uint64_t maxFrames = uint64_t(mWaveFormat.lengthbytes) * kMaxFramesPerByte;
    mWaveFormat.lengthpcm = uint32_t(std::min({length, maxFrames, uint64_t(kUnknownLength - 1)}));
    return ZIRK_OK;
}

uint64_t CodecOggVorbis::toSoundRate(int link, uint64_t frames)
{
    const uint64_t linkRate = uint64_t(ov_info(&mVorbis, link)->rate), soundRate = uint32_t(mWaveFormat.frequency);
    return linkRate == soundRate || !linkRate
               ? frames
               : frames / linkRate * soundRate + frames % linkRate * soundRate / linkRate;
}

ZIRK_RESULT CodecOggVorbis::soundCreateInternal(int subsound, ZIRK_SOUND *sound)
{
    return mWave.moveCuePoints(sound, subsound);
}

ZIRK_RESULT CodecOggVorbis::closeInternal()
{
    ov_clear(&mVorbis);
    return ZIRK_OK;
}

// --- Read and seek

// kVorbisChannels[number of channels][channel in WAV order] is the index of the channel in Vorbis order, where the
// centre is the second channel, and the LFE channel the last one.
constexpr uint8_t kVorbisChannels[9][8] = {{},
                                           {0},
                                           {0, 1},
                                           {0, 2, 1},
                                           {0, 1, 2, 3},
                                           {0, 2, 1, 3, 4},
                                           {0, 2, 1, 5, 3, 4},
                                           {0, 2, 1, 6, 5, 3, 4},
                                           {0, 2, 1, 7, 5, 6, 3, 4}};

// Converts a float sample to 16 bits.
static int16_t toSample(float value)
{
    return toInt16(value * 32768.0f + (value < 0 ? -0.5f : 0.5f));
}

// Writes one channel into the interleaved samples at `out`, where its samples are `stride` values apart. Writes silence
// if `in` is null.
static void storeChannel(const float *in, uint32_t frames, uint32_t stride, int16_t *out)
{
    for (uint32_t i = 0; i < frames; ++i)
        out[i * stride] = in ? toSample(in[i]) : int16_t(0);
}

// Returns the samples for one channel of the sound; null for silence. `linkSamples` has the channels of the present
// link. Links may have different numbers of channels: a mono link plays on the left and on the right, and surplus
// channels are dropped.
static const float *getChannelSamples(float **linkSamples, int numLinkChannels, int channel)
{
    const int linkChannel = numLinkChannels == 1 && channel < 2 ? 0 : channel;
    return linkChannel >= numLinkChannels
               ? nullptr
               : linkSamples[numLinkChannels <= 8 ? kVorbisChannels[numLinkChannels][linkChannel] : linkChannel];
}

ZIRK_RESULT CodecOggVorbis::decodeLink(uint32_t samples, uint32_t *decoded, float ***linkSamples)
{
    ZIRK_REQUIRE(!mIsBroken, ZIRK_ERR_FILE_EOF);
    long framesOrError = OV_HOLE;
    while (framesOrError == OV_HOLE) // skips damaged data
        framesOrError =
            ov_read_float(&mVorbis, linkSamples, int(std::min(samples, RateConverter::kMaxFrames)), nullptr);
    mIsBroken = framesOrError == OV_EBADLINK;
    ZIRK_REQUIRE(framesOrError != OV_EINVAL, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(framesOrError > 0, ZIRK_ERR_FILE_EOF);
    *decoded = uint32_t(framesOrError);
    return ZIRK_OK;
}

ZIRK_RESULT CodecOggVorbis::readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead)
{
    const int channels = mWaveFormat.channels;
    int16_t *const out = static_cast<int16_t *>(buffer);
    const auto store = [=](int channel, uint32_t frame, float value)
    { out[frame * channels + channel] = toSample(value); };
    // First reads the frames that the converter has not returned yet. There are none if the link has the sound's sample
    // rate.
    for (*samplesRead = mConverter.readOutput(samples, store); !*samplesRead;)
    {
        float **linkSamples = nullptr;
        uint32_t frames = 0;
        ZIRK_REQUIRE_OK(decodeLink(samples, &frames, &linkSamples));
        const vorbis_info &link = *ov_info(&mVorbis, -1);
        if (link.rate == mWaveFormat.frequency)
        {
            mConverter.stop();
            for (int channel = 0; channel < channels; ++channel)
                storeChannel(getChannelSamples(linkSamples, link.channels, channel), frames, uint32_t(channels),
                             out + channel);
            *samplesRead = frames;
            break;
        }
        if (mConverter.fromRate() != link.rate)
            ZIRK_TRY(mConverter.start(channels, int(link.rate), mWaveFormat.frequency));
        mConverter.addInput(frames,
                            [&](int channel, float *to)
                            {
                                if (const float *const from = getChannelSamples(linkSamples, link.channels, channel))
                                    std::copy_n(from, frames, to);
                                else
                                    std::fill_n(to, frames, 0.0f);
                            });
        *samplesRead = mConverter.readOutput(samples, store);
    }
    return addComments(false);
}

// Seeks to a page before the frame, and then decodes up to the frame. ov_pcm_seek_page() is always right. ov_pcm_seek()
// can be wrong by up to a block: in files that were cut out of longer ones, so that their positions don't begin at 0,
// and in files where a later link has other block lengths than the first one.
int CodecOggVorbis::seekToFrame(uint64_t position)
{
    mConverter.stop();
    if (!ov_seekable(&mVorbis))
        return ov_pcm_seek(&mVorbis, ogg_int64_t(position));
    // Converts the position, which is at the sound's sample rate. libvorbisfile counts the frames of each link at the
    // link's own rate.
    uint64_t targetFrame = 0;
    for (int i = 0; i < int(ov_streams(&mVorbis)); ++i)
    {
        const uint64_t linkFrames = uint64_t(std::max<ogg_int64_t>(ov_pcm_total(&mVorbis, i), 0));
        const uint64_t framesAtSoundRate = toSoundRate(i, linkFrames);
        if (position < framesAtSoundRate)
        {
            targetFrame += position * linkFrames / framesAtSoundRate;
            break;
        }
        targetFrame += linkFrames;
        position -= framesAtSoundRate;
    }
    // In a file with one link, whose positions begin at 0, ov_pcm_seek() is right.
    if (!mVorbis.pcmlengths[0] && ov_streams(&mVorbis) == 1)
        return ov_pcm_seek(&mVorbis, ogg_int64_t(targetFrame));
    const int status = ov_pcm_seek_page(&mVorbis, ogg_int64_t(targetFrame));
    ogg_int64_t framesLeft = status ? 0 : ogg_int64_t(targetFrame) - ov_pcm_tell(&mVorbis);
    while (framesLeft > 0)
    {
        float **droppedSamples = nullptr;
        const long framesOrError =
            ov_read_float(&mVorbis, &droppedSamples, int(std::min<ogg_int64_t>(framesLeft, INT32_MAX)), nullptr);
        if (framesOrError <= 0 && framesOrError != OV_HOLE)
            break;
        framesLeft -= std::max(framesOrError, 0l);
    }
    return status;
}

// A seek to the start also succeeds in a stream that can't seek, if nothing was read yet.
ZIRK_RESULT CodecOggVorbis::setPositionInternal(int, unsigned int position, ZIRK_TIMEUNIT)
{
    const bool isAtStart = position == 0 && ov_pcm_tell(&mVorbis) == 0;
    if (seekToFrame(position) == 0 || isAtStart)
        return ZIRK_OK;
    if (mVorbis.ready_state == OPENED) // without this, libvorbisfile refuses all seeks until the next read
        mVorbis.current_link = -1;
    return ZIRK_ERR_SEEK_FAILED;
}

// Adds the comments of the present link as tags. Each link of a chained file has its own comments: radio streams send
// the titles of their songs in this way. Comments without a name are only added after the first read.
ZIRK_RESULT CodecOggVorbis::addComments(bool isOpening)
{
    const vorbis_comment &comments = *ov_comment(&mVorbis, -1);
    for (int i = 0; i < std::min(comments.comments, Metadata::kMaxTags); ++i)
    {
        const std::string_view comment(comments.user_comments[i], size_t(comments.comment_lengths[i]));
        const bool hasName = comment.find('=') != comment.npos;
        if (comment.empty() || (isOpening && !hasName))
            continue;
        comments.comment_lengths[i] = 0; // marks the comment as added
        if (hasName)
            ZIRK_TRY(addVorbisComment(*this, comment, !isOpening));
        else
            ZIRK_TRY(metaData(ZIRK_TAGTYPE_VORBISCOMMENT, "NONAME", comment.data(), uint32_t(comment.size() + 1),
                              ZIRK_TAGDATATYPE_UTF8, true));
    }
    return ZIRK_OK;
}
