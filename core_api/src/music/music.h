// The base of the players for all tracker modules (MOD, S3M, XM, IT). A module contains patterns, a list of orders and
// samples. A pattern is a table: its rows play one after the other, and each column belongs to a channel. A cell of the
// table contains a note and an effect. Each order is the number of a pattern; the list of orders is the sequence in
// which the patterns play. Time is counted in ticks, and each row lasts several ticks.
//
// MusicSong does what all formats have in common: voices, time, length, seeking and mixing. The codec of each format
// derives from MusicSong and implements:
//
//     openInternal    checks and reads the file; calls createChannels, createVoices and openSong
//     updateRow       plays the first tick of a row
//     updateEffects   plays each later tick of the row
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

// The period of each note, from the lowest note to the highest. A period is the inverse of a frequency: see
// kMusicClock. These periods are four times as long as those in MOD files, for a finer pitch.
extern const int kMusicPeriods[kMusicNotes];
// The positive half of a sine wave, in 32 steps; values 0 to 255.
extern const uint8_t kMusicSine[32];
// A whole sine wave: `position` is 0 to 255, the result -64 to 64.
int musicWave(int position);

// A sample of the module, with its frames. A sample without frames is silent.
struct MusicSample : SoundData
{
    // Allocates frames of silence, which the codec then fills from the file. Removes the loop.
    ZIRK_RESULT allocate(ZIRK_SOUND_FORMAT format, int channels, uint32_t frames);
    // `kind` is ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL, or 0 for no loop. A loop that ends after the sample's end is
    // shortened; a loop that starts after the sample's end is ignored.
    void setLoop(uint32_t kind, uint32_t start, uint32_t length);
    uint8_t *data() { return mMemory.get(); }
    // The number of frames up to the end of the loop, or of the sample if it has no loop.
    uint32_t end() const
    {
        return mMode & (ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) ? uint32_t(LoopPoints(mLoopPoints).end()) : mLength;
    }

    uint32_t mMiddleCRate = 8363; // playback rate of middle C, in Hz
    uint32_t mFileRate = 8363;    // initial value of mMiddleCRate, which effects may change
    int mFinetuneRow = 0;         // rowNumber() of the row in which an effect has last changed the finetune
    uint8_t mVolume = 0;          // default volume of notes, for cells that don't set one

private:
    AlignedArray<uint8_t> mMemory;
};

// A table with `rows` rows, and a column for each channel.
struct MusicPattern
{
    int rows = 64;
    OwnedArray<uint8_t> cells; // the layout of a cell depends on the format
};
template <> inline constexpr bool isBitwiseMovable<MusicPattern> = true;
template <> inline constexpr bool isBitwiseMovable<MusicSample> = true; // only while no voice plays the sample

// The current state of one envelope of a voice.
struct MusicEnvelope
{
    int tick = 0;          // position in the envelope
    int point = 0;         // index of the point that comes next
    int value = 0;         // the current value as 16.16 fixed point
    int delta = 0;         // change of `value` per tick
    int output = 0;        // the current value as an integer
    bool finished = false; // the envelope has reached its last point
};

// Flags for the properties of a voice that the current tick has changed. At the end of the tick, they are passed to the
// voice's source.
enum MusicUpdate : uint8_t
{
    MUSIC_FREQUENCY = 0x1,
    MUSIC_VOLUME = 0x2,
    MUSIC_PAN = 0x4,
    MUSIC_START = 0x8, // starts the sample
    MUSIC_STOP = 0x20  // fades the sample out
};

// A voice plays one note of a channel. In most formats, a channel keeps its voice after the sample has ended, because
// an effect may start the note again. Formats may derive from this struct to add fields.
struct MusicVoice
{
    int index = 0;                 // index in MusicSong::mVoices
    bool isUsed = false;           // belongs to a channel
    MusicVoice *next = nullptr;    // the next older voice of the same channel
    MusicSource *source = nullptr; // plays the sample; null before the first start
    // The volume and pan that MOD, S3M and XM songs have last passed to the source.
    float sourceVolume = 0;
    float sourcePan = 0;
    MusicSample *sample = nullptr;
    uint8_t update = 0;       // MusicUpdate flags
    int period = 0;           // the pitch; the format sets the unit: see kMusicPeriods
    int periodDelta = 0;      // added to the period in this tick
    int volume = 0;           // 0 to 64; in some formats, a cell may set more
    int volumeDelta = 0;      // added to the volume in this tick
    int pan = 0;              // 0 (left) to 255 (right); in IT modules, 64 is right
    uint32_t startOffset = 0; // the frame at which the sample begins when playSample() starts it
    MusicEnvelope volumeEnvelope;
    MusicEnvelope panEnvelope;
    MusicEnvelope pitchEnvelope;
    int fadeout = 0;         // volume factor, which falls after the release of the note; the format sets its scale
    bool isSilenced = false; // a seek backwards has silenced the voice; reset when the voice starts again
};

// A channel of the module: a column of its patterns. Formats derive from this struct to store the parameters of their
// effects.
struct MusicChannel
{
    int index = 0;               // index in MusicSong::mChannels
    MusicVoice *voice = nullptr; // the newest voice; null while there is none
    int initialPan = 0;          // from mInitialPan
    int initialVolume = 0;       // from mInitialVolume
    int loopRow = 0;             // first row of this channel's pattern loop
    int loopsLeft = 0;           // remaining repetitions of that loop; 0 while no loop is active
};

// An array with elements of one type: T, or a type that a format derives from T.
template <class T> class MusicRecords
{
public:
    // Replaces the array by `count` new elements of the type Derived.
    template <class Derived> ZIRK_RESULT create(int count)
    {
        static_assert(std::is_base_of_v<T, Derived> && std::is_trivially_destructible_v<Derived>);
        mMemory = makeArray<uint8_t>(uint64_t(count) * sizeof(Derived));
        ZIRK_REQUIRE(mMemory, ZIRK_ERR_NO_MEMORY);
        mElementBytes = sizeof(Derived);
        mConstructElement = [](void *memory) { new (memory) Derived(); };
        mCount = count;
        clear();
        return ZIRK_OK;
    }
    // Resets all elements to their initial state, and sets their index.
    void clear()
    {
        for (int i = 0; i < mCount; ++i)
        {
            mConstructElement(&mMemory[i * mElementBytes]);
            (*this)[i].index = i;
        }
    }
    int count() const { return mCount; }
    T &operator[](int index) { return *reinterpret_cast<T *>(&mMemory[index * mElementBytes]); }

private:
    OwnedArray<uint8_t> mMemory;
    size_t mElementBytes = 0;
    int mCount = 0;
    void (*mConstructElement)(void *memory) = nullptr; // creates an element in its initial state at `memory`
};

// A tracker module that is open, and the state of its playback. See the top of this file.
class MusicSong : public Codec
{
public:
    MusicSong();
    virtual ~MusicSong() = default;

    // The callbacks of the codec interface. Each format adds openInternal.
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

    // Creates the description with which a format registers its codec.
    template <class T> static ZIRK_CODEC_DESCRIPTION_EX makeDescription(const char *name, ZIRK_SOUND_TYPE type);

    // Converts the finetune of a sample, 0 to 15, to the playback rate of middle C in Hz. For other values, the rate is
    // 8363 Hz.
    static ZIRK_RESULT finetuneToRate(uint8_t finetune, uint32_t *rate);
    // Returns the new volume of a note that a retrigger effect starts again. `action`, 0 to 15, selects how the effect
    // changes the volume.
    static int retriggeredVolume(int volume, int action);

protected:
    // --- For the code that reads a file.
    template <class Channel> ZIRK_RESULT createChannels(int count) { return mChannels.create<Channel>(count); }
    // Creates `count` voices, and one more: the idle voice, which is never heard. If a channel has no voice, its
    // effects change the idle voice. So the code of the effects need not check whether the channel has a voice.
    template <class Voice> ZIRK_RESULT createVoices(int count)
    {
        ZIRK_TRY(mVoices.create<Voice>(count + 1));
        return createSources(2 * count);
    }
    // Adds a tag with the number of channels to the metadata of the sound.
    ZIRK_RESULT tagChannels(int count);
    ZIRK_RESULT createPatterns(int count) { return mPatterns.resize(count); }
    // Measures the length of the song if the sound needs it, and goes to the start of the song. Must be the last step
    // of openInternal.
    ZIRK_RESULT openSong(ZIRK_MODE mode, const ZIRK_CREATESOUNDEXINFO *exinfo);

    // --- Functions that the formats implement. `isAudible` is false while the length of the song is measured.
    // Plays the first tick of a row. Effects may set mNextRow and mNextOrder to jump to another row.
    virtual void updateRow(bool isAudible) = 0;
    // Plays a later tick of the row.
    virtual void updateEffects() = 0;
    // If mOrder is at a marker, moves mOrder to the pattern that plays next. Only some formats have markers ("skip" and
    // "end") between the pattern numbers in their list of orders.
    virtual void skipMarkers() {}
    // Called when the song begins, and when it goes back to the same or an earlier order. Takes back how effects have
    // changed the finetunes of samples in `firstRow` or a later row (see rowNumber()).
    virtual void restoreFinetunes(int /*firstRow*/) {}
    // Plays one tick: starts notes, and changes volume and pitch. The samples of the tick are mixed later, by render().
    virtual void update(bool isAudible);
    // Goes to the start of the song and resets all voices. `newSeed` is only true when the song is opened. Then random
    // effects get a new seed, and the channel volumes that the host can set become 1.
    virtual void reset(bool newSeed);
    // Seeks to an order. The song starts there with its initial tempo and without notes, unless mPlaysUpToOrder is set.
    virtual ZIRK_RESULT seekOrder(int order);
    // Adds the next frames of all voices to the stereo buffer `mix`. If `mix` is null, only advances the voices.
    virtual void render(float *mix, uint32_t frames);
    // Called after a seek backwards to a frame. Silences all voices, so that the notes that began before the target are
    // not heard. The voices keep their pitch and volume. seekOrder() does not call this function: after a seek to an
    // order, notes that began earlier continue.
    virtual void silenceAfterSeek();

    // --- Helpers for the formats.
    // Marks the current row as visited. If it was visited before, finishes the song and returns false. If
    // tracksVisitedRows() is false, does nothing and returns true.
    bool markRowVisited();
    // The pattern loop effect. If `count` is 0, sets the start of the channel's loop to the current row. Otherwise
    // repeats the rows from the start of the loop to the current row `count` times.
    void loopPattern(MusicChannel &channel, int count);
    // Moves to mNextOrder, which must be set. The song ends if no pattern follows.
    void beginNextOrder();
    // Sets mNextRow and mNextOrder to the following row, unless an effect of the current row has set them.
    void advanceRow();
    // Called when playback jumps from the end of the list of orders to an earlier order. If the host has started the
    // song at a later order, the song ends at this jump.
    void onListRestart() { mHasRestartedList = mHasStartedAtOrder; }
    // Must be called at the end of each tick. Calculates the length of the tick in frames, and increments mTick.
    // `ticksOfRow` is the number of ticks in the current row.
    void endTick(int ticksOfRow);
    // Plays one tick, including its samples, without output.
    void skipTick();
    // Whether the song records which rows were played, and so detects when it repeats.
    bool tracksVisitedRows() const { return mVisited != nullptr; }
    void setTempo(int bpm) { mTempo = std::max(bpm, 1); }
    // Numbers the rows of the whole song: `row` is a row of the current order.
    int rowNumber(int row) const { return mOrder * kMaxMusicRows + row; }
    // The number of rows in the pattern of an order; 0 if the pattern doesn't exist.
    int rowsAtOrder(int order) const;
    // Returns `row`, or 0 if the current pattern doesn't have this row. Effects may jump to such rows.
    int existingRow(int row) const { return row < rowsAtOrder(mOrder) ? row : 0; }
    // The pattern of the current order; null if it doesn't exist or has no cells.
    MusicPattern *currentPattern();
    // The newest voice of a channel, or the idle voice.
    MusicVoice &voiceOf(const MusicChannel &channel) { return channel.voice ? *channel.voice : idleVoice(); }
    MusicVoice &idleVoice() { return mVoices[mVoices.count() - 1]; }
    // Takes a free voice and adds it to the channel as its newest voice. `voice` receives it, and may be null. Returns
    // ZIRK_ERR_INTERNAL_FAULT when no voice is free.
    ZIRK_RESULT allocVoice(MusicChannel &channel, MusicVoice **voice);
    // Fades the voice out and removes it from its channel.
    void releaseVoice(MusicChannel &channel, MusicVoice &voice);
    // Releases the voice if its sample has ended.
    void releaseVoiceIfStopped(MusicChannel &channel, MusicVoice &voice);
    // Starts a sample at voice.startOffset. The previous sample of the voice fades out.
    void playSample(MusicVoice &voice, MusicSample &sample);
    // Stops all voices without a fade, and ends the song.
    void stopAll();
    // The volume that the host has set with setMusicChannelVolume.
    float hostVolumeOf(const MusicChannel &channel) const { return mHostVolumes[channel.index]; }

    // --- Data of the song, set by the code that reads the file.
    char mTitle[129] = "";
    DynamicArray<MusicPattern> mPatterns;
    uint8_t mOrders[kMaxMusicOrders] = {}; // pattern numbers; in some formats also markers: see skipMarkers()
    int mNumOrders = 0;
    int mRestartOrder = 0;                          // the order that plays after the last one
    int mInitialSpeed = 6;                          // ticks per row
    int mInitialTempo = 125;                        // beats per minute
    int mInitialGlobalVolume = 64;                  // 0 to 64; for IT modules 0 to 128
    uint8_t mInitialPan[kMaxMusicChannels] = {};    // 0 (left) to 255 (right); for IT modules: the byte from the file
    uint8_t mInitialVolume[kMaxMusicChannels] = {}; // 0 for formats that don't store it
    bool mLoopsAtEnd = false; // true: the song continues after its end; false: it stops (see mFinished)
    // If true, a seek to an order plays silently from the start of the song up to this order. So tempo and volumes are
    // correct, and notes that began earlier continue. This is only possible if the length of the song was measured, and
    // the song reaches the order.
    bool mPlaysUpToOrder = false;
    // If true: when a pattern loop has ended, the start of the channel's loop moves to the following row, until the
    // module sets another start. At each new order, loops start at row 0 again.
    bool mMovesLoopStarts = false;
    MusicRecords<MusicChannel> mChannels;
    MusicRecords<MusicVoice> mVoices; // the last one is the idle voice: see createVoices()

    // --- Playback state.
    bool mIsPlaying = false; // false after stopAll(): no more ticks are played
    // The song has ended, or repeats a row. It stops before the next row, unless mLoopsAtEnd is set.
    bool mFinished = false;
    int mTick = 0;         // number of the current tick in the row
    int mSpeed = 6;        // ticks per row
    int mDelayTicks = 0;   // additional ticks of the current row, set by the pattern delay effect
    int mTempo = 125;      // beats per minute; the song has 0.4 * mTempo ticks per second
    int mNextRow = -1;     // -1 until an effect or advanceRow() sets it
    int mNextOrder = -1;   // -1: the next row is in the same order
    int mGlobalVolume = 0; // see mInitialGlobalVolume
    // The current order, an index in mOrders, and the current row. Relaxed, because the host may read them while
    // another thread decodes.
    Relaxed<int> mOrder;
    Relaxed<int> mRow;
    Random mRandom{1};

    // Two for each voice: the previous note fades out while the new one plays.
    DynamicArray<Owned<MusicSource>> mSources;
    OwnedArray<float> mScratch; // buffer for render(): mBlockLength stereo frames
    uint32_t mBlockLength = 0;  // the most frames that are rendered at a time

private:
    ZIRK_RESULT createSources(int count);
    // Plays the whole song without sound. Sets the length of the sound, and fills mFirstTickOfOrder.
    void measureLength();
    // Calls update() for the next tick, and sets mTickFramesLeft to the length of the tick. The caller then renders
    // these frames.
    void beginTick();
    // Applies the speed factor of the host if it has changed. mPosition becomes the position that the song would have
    // if it had always played at the new speed.
    void applyHostSpeed();
    // Converts `time`, in frames at normal speed, to a position at the current speed. After the second change of speed,
    // all ticks begin mTickDelay frames late. The reason is that each change rounds the loop points of the sound, so
    // they may miss the start of a row by a few frames. Because of the delay, a loop between two rows still contains
    // the first notes of its first row, and no notes of the row after the loop.
    uint32_t positionAt(uint64_t time) const;
    // The position of the next frame that is rendered.
    uint32_t currentFrame() const { return mPosition - mTickFramesLeft; }
    // Whether readInternal() must report the end of the song. Normally, the caller knows the exact length and stops
    // reading there. But the length is no longer exact after the host has changed the speed or started the song at a
    // later order.
    bool mustReportEnd() const { return tracksVisitedRows() && !has(LENGTH_EXACT) && (mIsRepeatedRow || !mIsPlaying); }
    // Loops a song that the host has started at a later order. A file may contain several songs, so playback must not
    // go to the start of the file. It continues at the row to which the song itself has jumped.
    void loopFromOrder();
    void fadeOutNotes();
    // Called when the song loops. Renders the fade-out of the notes that still sound into mTail.
    void renderTail();

    // kMaxMusicRows flags for each order: whether the row was played; null if rows are not tracked.
    OwnedArray<uint8_t> mVisited;
    // The tick at which each order begins, counted from 1. 0 if the song never reaches the order, or its length was not
    // measured.
    uint32_t mFirstTickOfOrder[kMaxMusicOrders] = {};
    // The frame at which all notes fade out, shortly before the end of a song that is decoded to memory. Otherwise, the
    // sound would click at its end, and whenever it loops. When a stream loops, mTail fades the notes out.
    uint32_t mFadeStart = UINT32_MAX;
    bool mIsRepeatedRow = false;        // the current row has been played before
    OwnedArray<float> mMix;             // buffer for readInternal(): mBlockLength stereo frames
    uint32_t mTickFrames = 1;           // length of the current tick
    uint32_t mTickFramesLeft = 0;       // frames of the current tick that were not rendered yet
    Relaxed<uint32_t> mPosition;        // frames from the start of the song to the end of the current tick
    uint64_t mTime = 0;                 // like mPosition, but without the speed factor of the host
    bool mHasStartedAtOrder = false;    // the host has started the song at a later order; mPosition is 0 there
    bool mHasRestartedList = false;     // a song with mHasStartedAtOrder has reached the end of the list of orders
    MusicTail mTail;                    // fades out the notes that still sound when the song loops
    Relaxed<float> mSpeedFactor = 1.0f; // set by the host; 1: normal speed
    float mAppliedSpeed = 1;            // the speed factor used for mPosition
    uint32_t mTickDelay = 0;            // frames; 0 until the host changes the speed a second time: see positionAt()
    Relaxed<float> mHostVolumes[kMaxMusicChannels]; // one for each channel, set by the host; 0 to 1
};

template <class T> ZIRK_CODEC_DESCRIPTION_EX MusicSong::makeDescription(const char *name, ZIRK_SOUND_TYPE type)
{
    constexpr ZIRK_TIMEUNIT kUnits =
        ZIRK_TIMEUNIT_PCM | ZIRK_TIMEUNIT_ORDER | ZIRK_TIMEUNIT_ROW | ZIRK_TIMEUNIT_PATTERN;
    ZIRK_CODEC_DESCRIPTION_EX d = describeCodec<T>(name, type, kUnits);
    d.defaultasstream = 1;
    return d;
}
