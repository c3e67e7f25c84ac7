// With ZIRK_NONBLOCKING, the host already has an empty sound. A background thread runs this code to fill that sound,
// and mFillsExistingSound is true. Otherwise the host waits for the new sound.
#include "system/soundcreation.h"
#include "codec/codec_tag.h"
#include "codec/decoders.h"
#include "core/systemcore.h"
#include "file/file_net.h"
#include "file/file_null.h"
#include "runtime/strings.h"
#include "sound/mode.h"
#include "system/pluginfactory.h"
#include "system/systemi.h"

#include <algorithm>

constexpr int kDefaultDecoderPoolSize = 32; // how many compressed samples of one format can play at the same time
// The mode bits that only 3D sounds have.
constexpr uint32_t k3DOptions = ZIRK_3D_HEADRELATIVE | ZIRK_3D_WORLDRELATIVE | kRolloffModes;

#define SYSTEM_LOG(level, ...) ZIRK_LOG(level, "SystemI", "createSoundInternal", __VA_ARGS__)
#define SCAN_LOG(...) SYSTEM_LOG(ZIRK_DEBUG_TYPE_CODEC, __VA_ARGS__)

SoundCreation::SoundCreation(SystemI *system, const char *nameOrData, uint32_t mode,
                             const ZIRK_CREATESOUNDEXINFO *exinfo)
    : mSystem(system), mNameOrData(nameOrData), mMode(mode), mHasInfo(exinfo)
{
    if (exinfo)
        mInfo = *exinfo;
}

SoundCreation::~SoundCreation()
{
    if (mCodec && mOwnsCodec)
        mCodec->release();
}

ZIRK_RESULT SoundCreation::createSound(uint32_t streamBufferSize, ZIRK_TIMEUNIT streamBufferUnit, SoundI **sound)
{
    ZIRK_REQUIRE(sound, ZIRK_ERR_BAD_ARGUMENT);
    mStreamBufferSize = streamBufferSize;
    mStreamBufferUnit = streamBufferUnit;
    mFillsExistingSound = mMode & ZIRK_NONBLOCKING && *sound;
    if (mFillsExistingSound)
        mSound = *sound;
    else
        *sound = nullptr;
    logArguments();

    const auto create = [&]() -> ZIRK_RESULT
    {
        ZIRK_TRY(checkMode());
        ZIRK_TRY(openFile());
        ZIRK_TRY(findCodec());
        ZIRK_TRY(countSubSounds());
        ZIRK_TRY(mergeTags());
        applyStreamDefault();
        if (mCodec->mType == ZIRK_SOUND_TYPE_PLAYLIST)
            ZIRK_TRY(buildPlaylist());
        else if (mMode & ZIRK_CREATESTREAM)
            ZIRK_TRY(buildStream());
        else
            ZIRK_TRY(buildSamples());
        ZIRK_TRY(mSystem->callInternalCallback(INTERNAL_SOUNDCREATED, mSound, nullptr));
        return setName();
    };
    const ZIRK_RESULT result = create();
    if (mFillsExistingSound)
        mSound->setOpeningFile(nullptr);
    if (result == ZIRK_OK)
    {
        *sound = mSound;
        return ZIRK_OK;
    }
    logFailure(result);
    if (mFillsExistingSound)
        mSound->releaseContents();
    else if (mSound)
        mSound->destroy();
    return result;
}

// Logs the failure as an error. If the host has already released the sound, logs it as a normal message.
void SoundCreation::logFailure(ZIRK_RESULT result) const
{
    const bool isSoundWanted = !mFillsExistingSound || !mSound->hasFlag(SOUND_RELEASED);
    const ZIRK_DEBUG_FLAGS level = isSoundWanted ? ZIRK_DEBUG_LEVEL_ERROR : ZIRK_DEBUG_LEVEL_LOG;
    ZIRK_LOG(level, "System", "createSoundInternal", "sound open failed with error %d\n", result);
    if (!fileName())
        return;
    char name[256];
    ZIRK_hideCredentials(name, mNameOrData, sizeof(name));
    ZIRK_LOG(level, "System", "createSoundInternal", "'%s': %s\n", name, resultMessage(result));
}

void SoundCreation::logArguments() const
{
    char name[256] = "(null)";
    if (isFromMemory())
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "Create data=%p, mode=0x%08X\n", static_cast<const void *>(mNameOrData),
                   mMode);
    else
    {
        if (mNameOrData)
            ZIRK_hideCredentials(name, mNameOrData, sizeof(name));
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "Create name='%s', mode=0x%08X\n", name, mMode);
    }
    // The encryption key is missing in this list, because it is secret.
#define LOG_FIELD(text, field, ...)                                                                                    \
    if (mInfo.field)                                                                                                   \
    SYSTEM_LOG(ZIRK_DEBUG_LEVEL_LOG, "exinfo->" text "\n", __VA_ARGS__)
#define LOG_NUMBER(text, field) LOG_FIELD(text, field, mInfo.field)
#define LOG_ADDRESS(text, field) LOG_FIELD(text " = %p", field, (const void *)(mInfo.field))
    LOG_NUMBER("cbsize             = %d", cbsize);
    LOG_NUMBER("length             = %u", length);
    LOG_NUMBER("fileoffset         = %u", fileoffset);
    LOG_NUMBER("numchannels        = %d", numchannels);
    LOG_NUMBER("defaultfrequency   = %d", defaultfrequency);
    LOG_NUMBER("format             = %d", format);
    LOG_NUMBER("decodebuffersize   = %u", decodebuffersize);
    LOG_NUMBER("initialsubsound    = %d", initialsubsound);
    LOG_NUMBER("numsubsounds       = %d", numsubsounds);
    LOG_ADDRESS("inclusionlist     ", inclusionlist);
    LOG_NUMBER("inclusionlistnum   = %d", inclusionlistnum);
    LOG_ADDRESS("pcmreadcallback   ", pcmreadcallback);
    LOG_ADDRESS("pcmsetposcallback ", pcmsetposcallback);
    LOG_ADDRESS("nonblockcallback  ", nonblockcallback);
    LOG_NUMBER("dlsname            = %s", dlsname);
    LOG_NUMBER("maxpolyphony       = %d", maxpolyphony);
    LOG_ADDRESS("userdata          ", userdata);
    LOG_NUMBER("suggestedsoundtype = %d", suggestedsoundtype);
    LOG_ADDRESS("useropen          ", useropen);
    LOG_ADDRESS("userclose         ", userclose);
    LOG_ADDRESS("userread          ", userread);
    LOG_ADDRESS("userseek          ", userseek);
    LOG_ADDRESS("userasyncread     ", userasyncread);
    LOG_ADDRESS("userasynccancel   ", userasynccancel);
    LOG_ADDRESS("fileuserdata      ", fileuserdata);
    LOG_NUMBER("channelorder       = %d", channelorder);
    LOG_ADDRESS("initialsoundgroup ", initialsoundgroup);
    LOG_NUMBER("initialseekposition = %u", initialseekposition);
    LOG_NUMBER("initialseekpostype = %u", initialseekpostype);
    LOG_NUMBER("ignoresetfilesystem = %d", ignoresetfilesystem);
    LOG_NUMBER("audioqueuepolicy    = %u", audioqueuepolicy);
    LOG_NUMBER("minmidigranularity  = %u", minmidigranularity);
#undef LOG_FIELD
#undef LOG_NUMBER
#undef LOG_ADDRESS
}

ZIRK_RESULT SoundCreation::checkMode()
{
    if (mMode & ZIRK_OPENMEMORY_POINT && mInfo.encryptionkey)
    {
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_ERROR, "Cannot ZIRK_OPENMEMORY_POINT encrypted data.");
        return ZIRK_ERR_POINT_NEEDS_PCM;
    }
    if (mMode & ZIRK_CREATESTREAM)
        mMode &= ~uint32_t(ZIRK_CREATESAMPLE | ZIRK_CREATECOMPRESSEDSAMPLE);
    else if (mMode & ZIRK_CREATECOMPRESSEDSAMPLE)
        mMode &= ~uint32_t(ZIRK_CREATESAMPLE);
    if (mMode & ZIRK_2D)
        mMode &= ~k3DOptions;
    if (mMode & k3DOptions)
        mMode |= ZIRK_3D;

    if (mMode & (ZIRK_OPENUSER | ZIRK_OPENRAW))
    {
        if (!mHasInfo)
        {
            SYSTEM_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ERROR - Tried to use ZIRK_OPENUSER or ZIRK_OPENRAW without setting "
                                               "format/numchannels/defaultfrequency with ZIRK_CREATESOUNDEXINFO\n");
            return ZIRK_ERR_BAD_ARGUMENT;
        }
        if (!mInfo.format || mInfo.numchannels <= 0 || !mInfo.defaultfrequency)
        {
            SYSTEM_LOG(ZIRK_DEBUG_LEVEL_ERROR,
                       "ERROR - Tried to use ZIRK_OPENUSER or ZIRK_OPENRAW without all 3 required parameters set "
                       "correctly - format = %d, numchannels = %d defaultfrequency = %d.\n",
                       mInfo.format, mInfo.numchannels, mInfo.defaultfrequency);
            return ZIRK_ERR_BAD_ARGUMENT;
        }
        if (mMode & ZIRK_OPENUSER && !mInfo.length)
        {
            SYSTEM_LOG(ZIRK_DEBUG_LEVEL_ERROR, "ERROR - Tried to use ZIRK_OPENUSER without setting length.\n");
            return ZIRK_ERR_BAD_ARGUMENT;
        }
    }
    if (isFromMemory() && !(mMode & ZIRK_OPENUSER) && !mInfo.length)
    {
        SYSTEM_LOG(ZIRK_DEBUG_LEVEL_ERROR,
                   mHasInfo ? "ERROR - Tried to use ZIRK_OPENMEMORY or ZIRK_OPENMEMORY_POINT without setting length "
                              "correctly - length = 0.\n"
                            : "ERROR - Tried to use ZIRK_OPENMEMORY or ZIRK_OPENMEMORY_POINT without setting length "
                              "with ZIRK_CREATESOUNDEXINFO.\n");
        return ZIRK_ERR_BAD_ARGUMENT;
    }
    return ZIRK_OK;
}

ZIRK_RESULT SoundCreation::openFile()
{
    bool isNetwork = false;
    File *file = nullptr;
    if (mMode & ZIRK_OPENUSER)
    {
        mFile = make<NullFile>();
        ZIRK_REQUIRE(mFile, ZIRK_ERR_NO_MEMORY);
        mFile->init(mSystem, 0, 0);
        mMode &= ~uint32_t(ZIRK_OPENRAW);
    }
    else
    {
        ZIRK_TRY(isFromMemory() ? mSystem->createMemoryFile(&file)
                                : mSystem->createDiskFile(mNameOrData, mHasInfo ? &mInfo : nullptr, &file, &isNetwork));
        mFile.reset(file);
        if (isNetwork && !(mMode & ZIRK_CREATESTREAM))
            static_cast<FileNet *>(file)->keepAllData(); // so that seeking works, even if the server can't seek
    }
    mFile->setFileCategory(mMode & ZIRK_CREATESTREAM ? FILE_CATEGORY_STREAM : FILE_CATEGORY_SAMPLE);
    if (mFillsExistingSound)
        mSound->setOpeningFile(mFile.get());
    if (mFillsExistingSound && isNetwork)
        mSound->setOpenState(ZIRK_OPENSTATE_CONNECTING);
    ZIRK_REQUIRE(!mFillsExistingSound || !mSound->hasFlag(SOUND_RELEASED), ZIRK_ERR_FILE_LOAD);

    // The file of a stream gets its final buffer later. Until then, a temporary buffer saves an allocation.
    const uint32_t blockBytes = mFile->blockSize();
    if (mMode & ZIRK_CREATESTREAM && blockBytes && 2 * blockBytes <= sizeof(mFileBuffer) &&
        !(mSystem->mInitFlags & ZIRK_INIT_STREAM_FROM_UPDATE))
        mFile->useTemporaryBuffer(mFileBuffer);
    ZIRK_TRY(mFile->open(mNameOrData, mInfo.length, mInfo.fileoffset, mInfo.encryptionkey));
    // Limits how far codecs can read. Without a limit, they could search an endless source of an unknown format
    // forever.
    mFile->limitUnplayableBytes();
    if (mFillsExistingSound && isNetwork)
        mSound->setOpenState(ZIRK_OPENSTATE_BUFFERING);
    return ZIRK_OK;
}

// --- The codec

// Returns the format that usually has this file name extension.
static ZIRK_SOUND_TYPE typeOfExtension(const char *name)
{
    static constexpr struct
    {
        const char *extension;
        ZIRK_SOUND_TYPE type;
    } kExtensions[] = {
        {"AIF", ZIRK_SOUND_TYPE_AIFF},     {"AIFF", ZIRK_SOUND_TYPE_AIFF},     {"WMA", ZIRK_SOUND_TYPE_ASF},
        {"ASF", ZIRK_SOUND_TYPE_ASF},      {"WMV", ZIRK_SOUND_TYPE_ASF},       {"DLS", ZIRK_SOUND_TYPE_DLS},
        {"FLAC", ZIRK_SOUND_TYPE_FLAC},    {"QPK", ZIRK_SOUND_TYPE_QPK},       {"IT", ZIRK_SOUND_TYPE_IT},
        {"MID", ZIRK_SOUND_TYPE_MIDI},     {"MOD", ZIRK_SOUND_TYPE_MOD},       {"MP2", ZIRK_SOUND_TYPE_MPEG},
        {"MP3", ZIRK_SOUND_TYPE_MPEG},     {"OGG", ZIRK_SOUND_TYPE_OGGVORBIS}, {"ASX", ZIRK_SOUND_TYPE_PLAYLIST},
        {"PLS", ZIRK_SOUND_TYPE_PLAYLIST}, {"M3U", ZIRK_SOUND_TYPE_PLAYLIST},  {"WAX", ZIRK_SOUND_TYPE_PLAYLIST},
        {"RAW", ZIRK_SOUND_TYPE_RAW},      {"S3M", ZIRK_SOUND_TYPE_S3M},       {"WAV", ZIRK_SOUND_TYPE_WAV},
        {"XM", ZIRK_SOUND_TYPE_XM},        {"XMA", ZIRK_SOUND_TYPE_XMA},       {"AT9", ZIRK_SOUND_TYPE_AT9},
    };
    const char *const dot = ZIRK_strrchr(name, '.');
    if (dot)
        for (const auto &row : kExtensions)
            if (ZIRK_stricmp(dot + 1, row.extension) == 0)
                return row.type;
    return ZIRK_SOUND_TYPE_UNKNOWN;
}

// First tries the codec for the type that the host or the file name suggests, then all others in the order of their
// priorities. The type from a file name is only a guess. So if a plugin codec of the host has a higher priority than
// the codec for this type, the plugin codec is tried first.
ZIRK_RESULT SoundCreation::findCodec()
{
    DynamicArray<ZIRK_CODEC_DESCRIPTION_EX> codecs;
    ZIRK_TRY(mSystem->mPluginFactory->getCodecs(&codecs));
    SCAN_LOG("%d codecs found.  Scan all until one succeeds\n", codecs.count());

    ZIRK_SOUND_TYPE preferredType = mInfo.suggestedsoundtype;
    const bool isGuessedFromName =
        preferredType == ZIRK_SOUND_TYPE_UNKNOWN && !isFromMemory() && !(mMode & ZIRK_OPENUSER);
    if (isGuessedFromName)
        preferredType = typeOfExtension(mNameOrData);
    const ZIRK_CODEC_DESCRIPTION_EX *preferredCodec = codecs.begin();
    if (preferredType != ZIRK_SOUND_TYPE_UNKNOWN)
        preferredCodec = std::find_if(codecs.begin(), codecs.end(),
                                      [&](const ZIRK_CODEC_DESCRIPTION_EX &codec) {
                                          return codec.mType == preferredType ||
                                                 (isGuessedFromName && codec.mType == ZIRK_SOUND_TYPE_UNKNOWN);
                                      });

    ZIRK_TRY(readTags());
    ZIRK_RESULT result = preferredCodec == codecs.end() ? ZIRK_ERR_FORMAT : tryCodec(*preferredCodec);
    for (const ZIRK_CODEC_DESCRIPTION_EX &codec : codecs)
        if (&codec != preferredCodec && result == ZIRK_ERR_FORMAT)
            result = tryCodec(codec);
    return result;
}

ZIRK_RESULT SoundCreation::tryCodec(const ZIRK_CODEC_DESCRIPTION_EX &description)
{
    ZIRK_REQUIRE(bool(mMode & ZIRK_OPENRAW) == (description.mType == ZIRK_SOUND_TYPE_RAW), ZIRK_ERR_FORMAT);
    ZIRK_REQUIRE(bool(mMode & ZIRK_OPENUSER) == (description.mType == ZIRK_SOUND_TYPE_USER), ZIRK_ERR_FORMAT);
    ZIRK_REQUIRE(description.open && description.read, ZIRK_ERR_FORMAT); // a plugin may lack them

    Codec *codec = nullptr;
    ZIRK_TRY(Codec::create(description, mSystem, &codec));
    codec->mFlags |= Codec::LENGTH_EXACT;
    codec->mFile = mFile.get();
    ZIRK_RESULT result = mFile->seek(0, SEEK_FROM_START);
    if (result == ZIRK_OK)
        result = description.open(codec, mMode, mHasInfo ? &mInfo : nullptr);
    if (result != ZIRK_OK)
    {
        codec->mFile = nullptr;
        codec->release();
        ZIRK_REQUIRE(result != ZIRK_ERR_FORMAT && result != ZIRK_ERR_FILE_EOF, ZIRK_ERR_FORMAT);
        ZIRK_LOG(mFile->failureLogLevel(), "SystemI", "createCodec",
                 "Fatal error (%d) scanning the codecs.  (ie not ZIRK_ERR_FORMAT or ZIRK_ERR_FILE_EOF)\n", result);
        return result;
    }
    mCodec = codec;
    mFile.release(); // the codec owns the file now
    if (codec->mType == ZIRK_SOUND_TYPE_UNKNOWN)
        codec->mType = description.mType;
    ZIRK_TRY(getWaveFormat(mInfo.initialsubsound, &mWaveFormat));
    ZIRK_TRY(checkWaveFormat());
    return prepareCodecOrPool();
}

// Gets the format of subsound `index`. If the host has set a channel order, this order replaces that of the file.
ZIRK_RESULT SoundCreation::getWaveFormat(int index, ZIRK_CODEC_WAVEFORMAT *format)
{
    ZIRK_TRY(mCodec->getWaveFormat(index, format));
    if (mInfo.channelorder)
        format->channelorder = mInfo.channelorder;
    return ZIRK_OK;
}

ZIRK_RESULT SoundCreation::checkWaveFormat()
{
    if (mCodec->mType == ZIRK_SOUND_TYPE_PLAYLIST)
        return ZIRK_OK;
    const char *const missing = mWaveFormat.format == ZIRK_SOUND_FORMAT_NONE             ? "format to decode to"
                                : mWaveFormat.channels <= 0                              ? "channel count to decode to"
                                : !mWaveFormat.lengthpcm && !(mMode & ZIRK_OPENUSER)     ? "length in samples"
                                : mWaveFormat.frequency <= 0 && !(mMode & ZIRK_OPENUSER) ? "frequency"
                                                                                         : nullptr;
    if (missing)
    {
        ZIRK_LOG(mCodec->mFile->failureLogLevel(), "SystemI", "createCodec",
                 "CODEC ERROR : Plugin (%s) did not return a valid %s.\n", mCodec->mDescription.name, missing);
        return ZIRK_ERR_PLUGIN_OTHER;
    }
    return ZIRK_OK;
}

// How many source units the pool for this kind of codec has. The host can set this number.
static int decoderPoolSize(const ZIRK_ADVANCEDSETTINGS &settings, CodecKind kind)
{
    const int hostSize = kind == CODEC_KIND_ADPCM    ? settings.maxADPCMCodecs
                         : kind == CODEC_KIND_MPEG   ? settings.maxMPEGCodecs
                         : kind == CODEC_KIND_VORBIS ? settings.maxVorbisCodecs
                                                     : settings.maxZADPCMCodecs;
    return hostSize ? hostSize : kDefaultDecoderPoolSize;
}

// For compressed samples, creates the pool of source units that decode the samples while they play. For other sounds,
// prepares the codec itself: the subsounds of a container need a decoder, and a codec that decodes in blocks needs a
// buffer for one block.
ZIRK_RESULT SoundCreation::prepareCodecOrPool()
{
    mWidestFormat = mWaveFormat; // prepareDecoding() raises its values to the highest ones of all subsounds
    if (mCodec->mType == ZIRK_SOUND_TYPE_PLAYLIST)
        return ZIRK_OK;
    const CodecKind kind = mCodec->mDescription.mKind;
    if (mWaveFormat.lengthpcm == kUnknownLength) // the sound must be decoded now, to find its end
        mMode &= ~uint32_t(ZIRK_CREATECOMPRESSEDSAMPLE);
    if (mMode & ZIRK_CREATECOMPRESSEDSAMPLE && kind != CODEC_KIND_PCM)
        return mSystem->DSPCodecPoolRegister(kind, getDecoderDescription(kind),
                                             decoderPoolSize(mSystem->mAdvancedSettings, kind),
                                             std::max(mWidestFormat.channels, 2));
    return prepareDecoding(*mCodec, &mWidestFormat);
}

// Sets mNumSubSounds. The host may ask for fewer subsounds than the file has. For sounds with ZIRK_OPENUSER, the host
// decides how many subsounds there are.
ZIRK_RESULT SoundCreation::countSubSounds()
{
    ZIRK_REQUIRE(mInfo.numsubsounds >= 0, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mWidestFormat.channels <= ZIRK_MAX_CHANNEL_WIDTH, ZIRK_ERR_CHANNEL_LIMIT);
    mNumSubSounds = mCodec->numsubsounds;
    if (mInfo.numsubsounds)
        mNumSubSounds = mMode & ZIRK_OPENUSER ? mInfo.numsubsounds : std::min(mInfo.numsubsounds, mNumSubSounds);
    return ZIRK_OK;
}

// Only the codecs of songs set `defaultasstream`.
bool SoundCreation::isTooLongForSample() const
{
    return mCodec->mDescription.defaultasstream &&
           mWaveFormat.lengthpcm > kLongestSongSeconds * uint64_t(std::max(mWaveFormat.frequency, 0));
}

// Some formats become streams unless the host asks for a sample. A sound that opens in the background can no longer
// become a stream here, because its object has already been created as a sample.
void SoundCreation::applyStreamDefault()
{
    constexpr uint32_t kHostChoices = ZIRK_NONBLOCKING | ZIRK_CREATESAMPLE | ZIRK_CREATECOMPRESSEDSAMPLE;
    if (!mCodec->mDescription.defaultasstream || mMode & kHostChoices)
        return;
    mCodec->mFile->setFileCategory(FILE_CATEGORY_STREAM);
    mMode |= ZIRK_CREATESTREAM;
}

// --- Tags

// Reads the tags that may come before and after the sound data. Files of all formats except banks may have them.
ZIRK_RESULT SoundCreation::readTags()
{
    const bool isBank = mInfo.suggestedsoundtype == ZIRK_SOUND_TYPE_QPK;
    if (mMode & ZIRK_OPENUSER || (mMode & ZIRK_NO_TAGS && isBank))
        return ZIRK_OK;
    SCAN_LOG("Scan for tags.\n");
    Codec *tagReader = nullptr;
    ZIRK_TRY(Codec::create(*CodecTag::getDescription(), mSystem, &tagReader));
    tagReader->mFile = mFile.get();
    const ZIRK_RESULT result = tagReader->mDescription.open(tagReader, mMode, nullptr);
    mTags = std::move(tagReader->mTags);
    tagReader->mFile = nullptr;
    tagReader->release();
    return result;
}

// Adds the tags that readTags() has read to the codec's own tags. The codec's tags come first.
ZIRK_RESULT SoundCreation::mergeTags()
{
    if (mTags && mCodec->mTags)
        ZIRK_TRY(mCodec->mTags->add(*mTags));
    else if (mTags)
        mCodec->mTags = std::move(mTags);
    return mCodec->getMetadataFromFile();
}
