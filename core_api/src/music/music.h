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
constexpr uint32_t kMusicClock = 14317056; // Hz; the playback rate of a note is kMusicClock / period

// The period of each note, the lowest note first. One unit is a quarter of the unit in MOD files.
extern const int kMusicPeriods[kMusicNotes];
// The first half of a sine wave in 32 steps: 0 to 255.
extern const uint8_t kMusicSine[32];
// A whole sine wave in 256 steps: -64 to 64.
int musicWave(int position);

// A sample that notes play. The record owns the frames; a sample without frames is silent.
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
template <> inline constexpr bool isBitwiseMovable<MusicSample> = true; // only while no voice plays the sample

// The position of a voice in one of its instrument's envelopes.
struct MusicEnvelope
{
    int tick = 0;
    int point = 0;
    int value = 0; // 16 bits of fraction
    int delta = 0; // change of `value` per tick
    int output = 0;
    bool finished = false;
};

// Flags for what a tick has changed in a voice. At the end of the tick the changes are passed to the voice's source.
enum MusicUpdate : uint8_t
{
    MUSIC_FREQUENCY = 0x1,
    MUSIC_VOLUME = 0x2,
    MUSIC_PAN = 0x4,
    MUSIC_START = 0x8,
    MUSIC_STOP = 0x20
};

// Plays one note of a channel. In most formats a voice stays with its channel after the sample has ended, because an
// effect may start the note again. Formats may derive from this record to add fields.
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
    bool isSilenced = false; // a seek backwards has silenced the voice; false again at its next start
};

// One column of the patterns. Formats derive from this record to store the last parameters of their effects, too.
struct MusicChannel
{
    int index = 0;
    MusicVoice *voice = nullptr; // the newest voice; null while there is none
    int initialPan = 0;
    int initialVolume = 0;
    int loopRow = 0;   // first row of the channel's pattern loop
    int loopsLeft = 0; // repetitions left of that loop; 0 while no loop runs
};

// An array of records: all are of type T, or all are of one type that a format derives from T.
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
    // Returns the new volume of a note that a retrigger effect starts again. `action`, 0 to 15, says how the volume
    // changes.
    static int retriggeredVolume(int volume, int action);

protected:
    // --- For the reader of a file.
    template <class Channel> ZIRK_RESULT createChannels(int count) { return mChannels.create<Channel>(count); }
    // Creates `count` voices and the idle voice. Channels without a voice use the idle voice, so that effects always
    // have a voice to change. The idle voice is never heard.
    template <class Voice> ZIRK_RESULT createVoices(int count)
    {
        ZIRK_TRY(mVoices.create<Voice>(count + 1));
        return createSources(2 * count);
    }
    ZIRK_RESULT tagChannels(int count);
    ZIRK_RESULT createPatterns(int count) { return mPatterns.resize(count); }
    // The last step of openInternal: measures the song's length if it is needed, and rewinds.
    ZIRK_RESULT openSong(ZIRK_MODE mode, const ZIRK_CREATESOUNDEXINFO *exinfo);

    // --- What a format implements. `heard` is false while only the song's length is measured: no voice plays then.
    // Carries out the first tick of a row. Effects may set mNextRow and mNextOrder to jump to another row.
    virtual void updateRow(bool heard) = 0;
    // Carries out a later tick of the row.
    virtual void updateEffects() = 0;
    // For formats whose list of orders also contains marks: if mOrder is at a mark, moves it to the next entry that
    // names a pattern.
    virtual void skipMarks() {}
    // Carries out one tick.
    virtual void update(bool heard);
    // Rewinds to the start of the song. `newSeed` is true when the song is opened: random effects get a new seed, and
    // the host's channel volumes go back to 1. Seeks and loops keep both.
    virtual void reset(bool newSeed);
    // Seeks to an order. If the song was measured and reaches the order by itself, the song plays silently up to that
    // order, so that tempo, volumes and sounding notes are right. Otherwise playback starts at the order with the
    // initial tempo and without notes.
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
    // Pattern loop: repeats the rows from the channel's loop mark to the current row `count` times. If `count` is 0,
    // sets the mark at the current row instead.
    void loopPattern(MusicChannel &channel, int count);
    // Chooses the next row, unless an effect in the current row has already chosen it.
    void advanceRow();
    // Called when playback jumps back from the end of the list of orders. A song that the host has started at a later
    // order ends then.
    void wrap() { mHasWrapped = mStartedAtOrder; }
    // Ends the tick: calculates its length in frames, and increments mTick. A new row begins after `ticksOfRow` ticks.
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
    uint8_t mInitialPan[kMaxMusicChannels] = {};    // 0 (left) to 255 (right); for IT modules the byte in the file
    uint8_t mInitialVolume[kMaxMusicChannels] = {}; // only for formats that store it
    bool mLoopsAtEnd = false;                       // the song plays on when mFinished is set; else it stops
    bool mMovesLoopMarks = false;                   // when a pattern loop ends, its mark moves to the next row
    bool mResetsLoopMarks = false;                  // loop marks return to row 0 when a new order begins
    MusicRecords<MusicChannel> mChannels;
    MusicRecords<MusicVoice> mVoices; // the last one is the idle voice

    // --- Playback state.
    bool mPlaying = false;
    bool mFinished = false; // a row was played again, or the song has ended by itself
    int mTick = 0;          // within the row
    int mSpeed = 6;         // ticks per row
    int mDelayRows = 0;     // pattern delay: by how many rows the current row is longer
    int mTempo = 125;       // beats per minute; the song has 0.4 * mTempo ticks per second
    int mNextRow = -1;      // -1 until an effect or advanceRow() chooses the next row
    int mNextOrder = -1;    // -1: the next row belongs to the same order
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
    // Applies a new speed that the host has set. Converts mPosition, as if the song had always played at this speed.
    void applySpeed();
    uint32_t positionAt(uint64_t time) const;
    // Has a song without an exact length ended? The length is no longer exact once the host has changed the speed or
    // started the song at a later order. While it is exact, the caller stops reading at that length.
    bool isAtEnd() const { return detectsRepeats() && !has(LENGTH_EXACT) && (mRepeats || !mPlaying); }
    void loopFromOrder();
    void renderTail();

    // A history of the rows that were played. The host asks for the row that is heard, but a stream has already decoded
    // later rows.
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

    OwnedArray<uint8_t> mVisited; // which rows were played: kMaxMusicRows flags per order; null: not recorded
    // The tick at which each order begins, counted from 1. 0 if the song never reaches the order, or was not measured.
    uint32_t mFirstTick[kMaxMusicOrders] = {};
    bool mRepeats = false;  // the current row was played before
    OwnedArray<float> mMix; // a block of stereo frames
    uint32_t mSamplesPerTick = 1;
    uint32_t mSamplesLeft = 0;    // frames left of this tick
    Relaxed<uint32_t> mPosition;  // frames from the start of the song to the end of this tick
    uint64_t mTime = 0;           // like mPosition, but at the file's own speed
    bool mStartedAtOrder = false; // the song was started at a later order, from which mPosition counts
    bool mHasWrapped = false;     // a song started at a later order has passed the end of the list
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
