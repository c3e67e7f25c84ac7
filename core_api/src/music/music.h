// The player that all tracker modules share. A module has patterns (grids of rows by channels, each cell a note with
// its effect), a list of orders, which says which pattern plays when, and the samples that play the notes. Time is
// counted in ticks; a row lasts several of them.
//
// MusicSong has what the formats have in common: voices, time, length, seeks and the mix. Each format's codec derives
// from MusicSong, reads its file, and implements what happens at each row and tick:
//
//     openInternal    recognises the file, reads it, calls createChannels, createVoices and openSong
//     updateRow       the first tick of a row
//     updateEffects   the later ticks
#pragma once
#include "codec/codec.h"
#include "container/array.h"
#include "music/module_reader.h"
#include "music/music_source.h"
#include "runtime/random.h"

constexpr int kMaxMusicChannels = 64;
constexpr int kMaxMusicOrders = 256;
constexpr int kMaxMusicRows = 256;         // per pattern
constexpr int kMusicNotes = 132;           // 11 octaves
constexpr uint32_t kMusicClock = 14317056; // Hz; divided by a period: frames per second

// Period of each note, from the lowest note on. Four times as fine as the periods in MOD files.
extern const int kMusicPeriods[kMusicNotes];
// The first half of a sine wave in 32 steps: 0 to 255.
extern const uint8_t kMusicSine[32];
// A whole sine wave in 256 steps: -64 to 64.
int musicWave(int position);

// A sample that notes play. It owns its frames; without any it is silent.
struct MusicSample : SoundData
{
    // Allocates zeroed frames, which the reader of the file fills, and switches the loop off.
    ZIRK_RESULT allocate(ZIRK_SOUND_FORMAT format, int channels, uint32_t frames);
    // `kind` is ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL, or 0 for no loop. A loop that reaches beyond the sample is
    // shortened; one that starts beyond it is ignored.
    void setLoop(uint32_t kind, uint32_t start, uint32_t length);
    uint8_t *data() { return mMemory.get(); }
    // One past the last frame that plays: the end of the loop, or of the sample.
    uint32_t end() const
    {
        return mMode & (ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) ? uint32_t(LoopPoints(mLoopPoints).end()) : mLength;
    }

    uint32_t mMiddleCRate = 8363; // playback rate of middle C, in Hz
    uint32_t mFileRate = 8363;    // mMiddleCRate at the start of the song, as effects may change it
    uint8_t mVolume = 255;        // of notes whose cell sets no volume

private:
    AlignedArray<uint8_t> mMemory;
};

struct MusicPattern
{
    int rows = 64;
    OwnedArray<uint8_t> cells; // in the format's own layout
};
template <> inline constexpr bool isBitwiseMovable<MusicPattern> = true;
template <> inline constexpr bool isBitwiseMovable<MusicSample> = true; // while nothing plays it

// Where a voice is in an envelope of its instrument.
struct MusicEnvelope
{
    int tick = 0;
    int point = 0;
    int value = 0; // 16 bits of fraction
    int delta = 0; // change of `value` per tick
    int output = 0;
    bool finished = false;
};

// Flags for what a tick has changed in a voice; the voice's source is told at the end of the tick.
enum MusicUpdate : uint8_t
{
    MUSIC_FREQUENCY = 0x1,
    MUSIC_VOLUME = 0x2,
    MUSIC_PAN = 0x4,
    MUSIC_START = 0x8,
    MUSIC_STOP = 0x20
};

// Plays one note of a channel. A voice stays with its channel when the sample has ended, as an effect may start the
// note again. Formats may derive records with more in them.
struct MusicVoice
{
    int index = 0;                 // in MusicSong::mVoices
    bool isUsed = false;           // belongs to a channel
    MusicVoice *next = nullptr;    // the next older voice of the same channel
    MusicSource *source = nullptr; // plays the sample; null before the first start
    MusicSample *sample = nullptr;
    uint8_t update = 0; // MusicUpdate flags
    int period = 0;
    int periodDelta = 0; // added to the period in this tick
    int volume = 0;
    int volumeDelta = 0; // added to the volume in this tick
    int pan = 0;
    uint32_t startOffset = 0; // frames that the next start skips
    MusicEnvelope volumeEnvelope;
    MusicEnvelope panEnvelope;
    MusicEnvelope pitchEnvelope;
    int fadeout = 0;
    bool isSilenced = false; // silenced by a seek backwards until the next start
};

// A column of the patterns. Formats derive records that also hold the last parameters of their effects.
struct MusicChannel
{
    int index = 0;
    MusicVoice *voice = nullptr; // the newest voice; null while there is none
    int initialPan = 0;
    int initialVolume = 0;
    int loopRow = 0;   // first row of the channel's pattern loop
    int loopsLeft = 0; // repetitions left of that loop; 0 while none runs
};

// An array of T, or of one type that a format derives from it.
template <class T> class MusicRecords
{
public:
    template <class Derived> ZIRK_RESULT create(int count)
    {
        static_assert(std::is_base_of_v<T, Derived> && std::is_trivially_destructible_v<Derived>);
        mMemory = makeArray<uint8_t>(uint64_t(count) * sizeof(Derived));
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        mSize = sizeof(Derived);
        mConstruct = [](void *memory) { new (memory) Derived(); };
        mCount = count;
        clear();
        return ZIRK_OK;
    }
    // Resets all records to their initial state; only the index is kept.
    void clear()
    {
        for (int i = 0; i < mCount; ++i)
        {
            mConstruct(&mMemory[i * mSize]);
            (*this)[i].index = i;
        }
    }
    int count() const { return mCount; }
    T &operator[](int index) { return *reinterpret_cast<T *>(&mMemory[index * mSize]); }

private:
    OwnedArray<uint8_t> mMemory;
    size_t mSize = 0;
    int mCount = 0;
    void (*mConstruct)(void *memory) = nullptr;
};

class MusicSong : public Codec
{
public:
    MusicSong();
    virtual ~MusicSong() = default;

    // The codec's callbacks. Each format adds openInternal.
    ZIRK_RESULT readInternal(void *buffer, unsigned int samples, unsigned int *samplesRead);
    ZIRK_RESULT setPositionInternal(int subsound, unsigned int position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT resetInternal();
    ZIRK_RESULT getLengthInternal(unsigned int *length, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getPositionInternal(unsigned int *position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getMusicNumChannels(int *count);
    ZIRK_RESULT setMusicChannelVolume(int channel, float volume);
    ZIRK_RESULT getMusicChannelVolume(int channel, float *volume);
    ZIRK_RESULT setMusicSpeed(float speed);
    ZIRK_RESULT getMusicSpeed(float *speed);

    // The description with which a format registers its codec.
    template <class T> static ZIRK_CODEC_DESCRIPTION_EX describe(const char *name, ZIRK_SOUND_TYPE type);

    // The rate of middle C, in Hz, for a finetune of 0 to 15; 8363 Hz for any other value.
    static ZIRK_RESULT finetuneToRate(uint8_t finetune, uint32_t *rate);
    // The volume after a retrigger effect: one of 16 actions (`action`) changes it when the note starts again.
    static int retriggeredVolume(int volume, int action);

protected:
    // --- For the reader of a file.
    template <class Channel> ZIRK_RESULT createChannels(int count) { return mChannels.create<Channel>(count); }
    // Creates `count` voices and the idle voice. Channels without a voice use the idle voice, so that effects always
    // have one to change; it is never heard.
    template <class Voice> ZIRK_RESULT createVoices(int count)
    {
        ZIRK_TRY(mVoices.create<Voice>(count + 1));
        return createSources(2 * count);
    }
    ZIRK_RESULT tagChannels(int count);
    ZIRK_RESULT createPatterns(int count) { return mPatterns.resize(count); }
    // The last step of openInternal: measures the song's length if it is needed, and rewinds.
    ZIRK_RESULT openSong(ZIRK_MODE mode, const ZIRK_CREATESOUNDEXINFO *exinfo);

    // --- What a format implements. `heard` is false while the song is only measured: no voice has to play then.
    // Carries out the first tick of a row. May set mNextRow and mNextOrder, to go on elsewhere.
    virtual void updateRow(bool heard) = 0;
    // Carries out a later tick of the row.
    virtual void updateEffects() = 0;
    // Moves mOrder on from a mark in the list of orders to the next entry that names a pattern, in formats with such
    // marks.
    virtual void skipMarks() {}
    // Carries out one tick.
    virtual void update(bool heard);
    // Rewinds to the start of the song. `newSeed` is true when the song is opened: random effects get a new seed, and
    // the host's channel volumes go back to 1. Seeks and loops keep both.
    virtual void reset(bool newSeed);
    // Seeks to an order. If the song was measured and reaches the order by itself, it plays silently up to there, so
    // that tempo, volumes and sounding notes are right. Otherwise it starts there with the initial tempo and without
    // notes.
    virtual ZIRK_RESULT seekOrder(int order);
    // Adds the next frames of all voices to the stereo `mix`, which the caller has cleared. With a null `mix` the
    // voices only advance.
    virtual void render(float *mix, uint32_t frames);
    // Silences all voices after a seek backwards, so that no note from before the target is heard. Their pitch and
    // volume stay as they are.
    virtual void silenceAfterSeek();

    // --- Helpers for the formats.
    // Marks the current row as played. Returns false, and finishes the song, if the row was played before. Only a song
    // that detectsRepeats() has these marks; for others the result is always true.
    bool enterRow();
    // Pattern loop: repeats the rows from the channel's loop mark to the current one `count` times. 0 sets the mark at
    // the current row.
    void loopPattern(MusicChannel &channel, int count);
    // Chooses the row that follows, unless an effect of the current row has done so.
    void advanceRow();
    // Called when the list of orders starts again. That ends a song which the host has started in the middle.
    void wrap() { mHasWrapped = mStartedAtOrder; }
    // Ends the tick: sets its length in frames, and counts it. A new row begins after `ticksOfRow` ticks.
    void endTick(int ticksOfRow);
    // Plays one tick silently.
    void skipTick();
    // Does the song remember the rows that were played, and so notice when it repeats itself?
    bool detectsRepeats() const { return mVisited != nullptr; }
    void setTempo(int bpm) { mTempo = std::max(bpm, 1); }
    int rowsOfPattern(int order) const;
    // The pattern of the current order; null if the file has no such pattern, or one without cells.
    MusicPattern *pattern();
    // The newest voice of a channel, or the idle voice.
    MusicVoice &voiceOf(const MusicChannel &channel) { return channel.voice ? *channel.voice : idleVoice(); }
    MusicVoice &idleVoice() { return mVoices[mVoices.count() - 1]; }
    // Takes a free voice and puts it first in the channel's list. ZIRK_ERR_INTERNAL_FAULT when all are in use.
    ZIRK_RESULT allocVoice(MusicChannel &channel, MusicVoice **voice);
    // Fades the voice out and removes it from its channel.
    void releaseVoice(MusicChannel &channel, MusicVoice &voice);
    void releaseVoiceIfStopped(MusicChannel &channel, MusicVoice &voice);
    // Starts a sample at the voice's start offset. The sample that the voice played before fades out.
    void playSample(MusicVoice &voice, MusicSample &sample);
    // Silences everything at once and ends the song.
    void stopAll();
    float channelVolume(const MusicChannel &channel) const { return mChannelVolume[channel.index]; }

    // --- The song, as the reader of the file fills it in.
    char mTitle[129] = "";
    DynamicArray<MusicPattern> mPatterns;
    uint8_t mOrders[kMaxMusicOrders] = {};
    int mNumOrders = 0;
    int mRestartOrder = 0;
    int mInitialSpeed = 6;
    int mInitialTempo = 125;
    int mInitialGlobalVolume = 64;
    uint8_t mInitialPan[kMaxMusicChannels] = {};    // 0 left to 255 right; of IT modules the byte in the file
    uint8_t mInitialVolume[kMaxMusicChannels] = {}; // for formats that have one
    bool mLoopsAtEnd = false;                       // plays on when mFinished is set, where other formats stop
    bool mMovesLoopMarks = false;                   // when a pattern loop ends, its mark moves to the next row
    bool mResetsLoopMarks = false;                  // loop marks return to row 0 when a new order begins
    MusicRecords<MusicChannel> mChannels;
    MusicRecords<MusicVoice> mVoices; // the last one is the idle voice

    // --- Playback state.
    bool mPlaying = false;
    bool mFinished = false; // a row has repeated, or the song has ended itself
    int mTick = 0;          // within the row
    int mSpeed = 6;         // ticks per row
    int mDelayRows = 0;     // pattern delay: rows for which this one lasts longer
    int mTempo = 125;       // beats per minute: 2.5 times that many ticks per second
    int mNextRow = -1;      // to which an effect has jumped; -1: the row that follows
    int mNextOrder = -1;    // -1: the order stays
    int mGlobalVolume = 0;
    // Relaxed, as the host may ask for the position while another thread decodes.
    Relaxed<int> mOrder;
    Relaxed<int> mRow;
    Random mRandom{1};

    DynamicArray<Owned<MusicSource>> mSources; // two for each voice: one may fade out while the other plays
    OwnedArray<float> mScratch;                // a block of stereo frames, for render
    uint32_t mBlockLength = 0;                 // frames that are rendered at a time

private:
    ZIRK_RESULT createSources(int count);
    void measure();
    void beginTick();
    // Takes over a speed that the host has changed: mPosition is converted, as if the song had always played at it.
    void applySpeed();
    uint32_t positionAt(uint64_t time) const;
    // Has a song of unknown length ended? The length is unknown once the host has changed the speed or started the song
    // at an order. Otherwise whoever reads the song stops at the exact length.
    bool isAtEnd() const { return detectsRepeats() && !has(LENGTH_EXACT) && (mRepeats || !mPlaying); }
    void loopFromOrder();
    void renderTail();

    // A history of the rows that were played. A stream decodes ahead of what is heard, and the host asks for the row
    // that is heard.
    struct PlayedRow
    {
        uint64_t frame : 48 = 0; // mFramesRead when the row began
        uint64_t order : 8 = 0;
        uint64_t row : 8 = 0;
    };
    void recordRow();
    PlayedRow heardRow() const;
    static constexpr uint32_t kPlayedRows = 256;
    Relaxed<PlayedRow> mPlayedRows[kPlayedRows];
    Relaxed<uint32_t> mNumPlayedRows;
    Relaxed<uint64_t> mFramesRead;

    OwnedArray<uint8_t> mVisited; // played rows: kMaxMusicRows flags per order; null: not remembered
    // The tick at which each order begins, counted from 1. 0 if the song never reaches the order, or was not measured.
    uint32_t mFirstTick[kMaxMusicOrders] = {};
    bool mRepeats = false;  // the current row was played before
    OwnedArray<float> mMix; // a block of stereo frames
    uint32_t mSamplesPerTick = 1;
    uint32_t mSamplesLeft = 0;    // frames left of this tick
    Relaxed<uint32_t> mPosition;  // frames from the start of the song to the end of this tick
    uint64_t mTime = 0;           // like mPosition, but at the file's own speed
    bool mStartedAtOrder = false; // the song was started at a later order, from which mPosition counts
    bool mHasWrapped = false;     // such a song has come to the end of the list of orders
    MusicTail mTail;
    Relaxed<float> mSpeedFactor = 1.0f; // as the host has set it; 1: the speed of the file
    float mAppliedSpeed = 1;            // the speed factor with which mPosition is calculated
    uint32_t mTickDelay = 0;            // frames by which ticks begin late; see positionAt
    Relaxed<float> mChannelVolume[kMaxMusicChannels];
};

template <class T> ZIRK_CODEC_DESCRIPTION_EX MusicSong::describe(const char *name, ZIRK_SOUND_TYPE type)
{
    constexpr ZIRK_TIMEUNIT kUnits =
        ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_ORDER | ZIRK_TIMEUNIT_ROW | ZIRK_TIMEUNIT_PATTERN;
    ZIRK_CODEC_DESCRIPTION_EX d = describeCodec<T>(name, type, kUnits);
    d.defaultasstream = 1;
    return d;
}
