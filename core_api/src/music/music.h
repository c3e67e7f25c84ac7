// Songs of tracker modules: patterns (grids of rows by channels, each cell a note with its effect), a list of orders
// that strings them together, and the samples that play the notes. Time goes in ticks; a row takes some of them.
//
// MusicSong is what the formats share: voices, time, length, seeks and the mix. Each format's codec derives from it. It
// reads its file, and then does what a row or a tick asks for:
//
//     openInternal    recognise the file, read it, createChannels, createVoices, openSong
//     updateRow       the first tick of a row
//     updateEffects   the others
#pragma once
#include "codec/codec.h"
#include "container/array.h"
#include "music/module_reader.h"
#include "music/music_source.h"
#include "runtime/random.h"

constexpr int kMaxMusicChannels = 64;
constexpr int kMaxMusicOrders = 256;
constexpr int kMaxMusicRows = 256;         // of a pattern
constexpr int kMusicNotes = 132;           // 11 octaves
constexpr uint32_t kMusicClock = 14317056; // Hz, divided by a period: frames per second

// Of the notes from the lowest on, in quarters of the periods that the first modules had.
extern const int kMusicPeriods[kMusicNotes];
// Half a wave of a sine, for 32 steps: 0 to 255.
extern const uint8_t kMusicSine[32];
// A whole one, for 256 steps: -64 to 64.
int musicWave(int position);

// What a note plays. Its frames are the song's own; without any it is silent.
struct MusicSample : SoundData
{
    // Zeroed frames for the reader to fill. The loop is off.
    ZIRK_RESULT allocate(ZIRK_SOUND_FORMAT format, int channels, uint32_t frames);
    // ZIRK_LOOP_NORMAL, ZIRK_LOOP_BIDIRECTIONAL or 0. A loop that is not inside the sample is cut, or is none.
    void setLoop(uint32_t kind, uint32_t start, uint32_t length);
    uint8_t *data() { return mMemory.get(); }
    // Behind the last frame that plays.
    uint32_t end() const
    {
        return mMode & (ZIRK_LOOP_NORMAL | ZIRK_LOOP_BIDIRECTIONAL) ? uint32_t(LoopPoints(mLoopPoints).end()) : mLength;
    }

    uint32_t mMiddleCRate = 8363; // Hz
    uint32_t mFileRate = 8363;    // and at the start of the song, for formats that change it
    uint8_t mVolume = 255;        // of notes that bring none

private:
    AlignedArray<uint8_t> mMemory;
};

struct MusicPattern
{
    int rows = 64;
    OwnedArray<uint8_t> cells; // as the format keeps them
};
template <> inline constexpr bool isBitwiseMovable<MusicPattern> = true;
template <> inline constexpr bool isBitwiseMovable<MusicSample> = true; // while nothing plays it

struct MusicEnvelope
{
    int tick = 0;
    int point = 0;
    int value = 0; // 16 bits of fraction
    int delta = 0; // for each tick
    int output = 0;
    bool finished = false;
};

// What a tick has changed in a voice.
enum MusicUpdate : uint8_t
{
    MUSIC_FREQUENCY = 0x1,
    MUSIC_VOLUME = 0x2,
    MUSIC_PAN = 0x4,
    MUSIC_START = 0x8,
    MUSIC_STOP = 0x20
};

// A note that sounds or may sound again. Formats may derive records with more in them.
struct MusicVoice
{
    int index = 0;                 // of the song's voices
    bool isUsed = false;           // by a channel
    MusicVoice *next = nullptr;    // of the same channel, an older one
    MusicSource *source = nullptr; // that plays its sample; null before the first start
    MusicSample *sample = nullptr;
    uint8_t update = 0; // MusicUpdate
    int period = 0;
    int periodDelta = 0; // for this tick
    int volume = 0;
    int volumeDelta = 0; // for this tick
    int pan = 0;
    uint32_t startOffset = 0; // frames, for the next start
    MusicEnvelope volumeEnvelope;
    MusicEnvelope panEnvelope;
    MusicEnvelope pitchEnvelope;
    int fadeout = 0;
    bool isHushed = false; // by a seek back: nothing is heard of it until its next start
};

// A column of the patterns. Formats derive records with the memory of their effects.
struct MusicChannel
{
    int index = 0;
    MusicVoice *voice = nullptr; // the newest; null: none
    int initialPan = 0;
    int initialVolume = 0;
    int loopRow = 0; // where its loops begin
    int loopsLeft = 0;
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
    // All of them as they were made, but for their index.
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

    // The callbacks. A format adds openInternal.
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

    // The record of a format's codec.
    template <class T> static ZIRK_CODEC_DESCRIPTION_EX describe(const char *name, ZIRK_SOUND_TYPE type);

    // The middle-C rate of the first 16 values; 8363 Hz for all others.
    static ZIRK_RESULT finetuneToRate(uint8_t finetune, uint32_t *rate);
    // Effects that start a note again change its volume by one of 16 actions.
    static int retriggeredVolume(int volume, int action);

protected:
    // --- For the reader of a file.
    template <class Channel> ZIRK_RESULT createChannels(int count) { return mChannels.create<Channel>(count); }
    // And one more, idle, for channels without a voice: whatever happens to it is silent.
    template <class Voice> ZIRK_RESULT createVoices(int count)
    {
        ZIRK_TRY(mVoices.create<Voice>(count + 1));
        return createSources(2 * count);
    }
    ZIRK_RESULT tagChannels(int count);
    ZIRK_RESULT createPatterns(int count) { return mPatterns.resize(count); }
    // The last step: finds the length when somebody needs it, and stands at the start then.
    ZIRK_RESULT openSong(ZIRK_MODE mode, const ZIRK_CREATESOUNDEXINFO *exinfo);

    // --- What a format does. `heard` is false while only the order of things matters: no voice needs to play then.
    // A row that has just begun. It may set mNextRow and mNextOrder.
    virtual void updateRow(bool heard) = 0;
    // The later ticks of the row.
    virtual void updateEffects() = 0;
    // Looks for a pattern to play from mOrder on, where the list of orders has marks.
    virtual void skipMarks() {}
    // One whole tick.
    virtual void update(bool heard);
    // To the start of the song. `newSeed` is for a fresh start: seeks and loops keep what the host has set.
    virtual void reset(bool newSeed);
    // To the start of an order, as the song comes to it. Where nobody knows how it does, or when it belongs to another
    // song of the file, notes and tempo of those before it are left out.
    virtual ZIRK_RESULT seekOrder(int order);
    // Adds the next frames to a stereo mix, which is silent until then; a null one only moves on.
    virtual void render(float *mix, uint32_t frames);
    // After a seek back: what would sound at this place stays silent, but each voice keeps its place and volume.
    virtual void hush();

    // --- Tools for that.
    // False, and the song is finished, when this row was played before and somebody needs to know.
    bool enterRow();
    // Plays the rows from the channel's mark to this one so many times more. 0 sets the mark.
    void loopPattern(MusicChannel &channel, int count);
    // After a row that has not said what follows it.
    void advanceRow();
    // The list of orders begins anew. That is the end for who started in its middle.
    void wrap() { mHasWrapped = mStartsElsewhere; }
    // Counts this tick, and those of the row up to its end.
    void endTick(int ticksOfRow);
    // A whole tick, without its sound.
    void skipTick();
    // Does the song find out when it repeats itself?
    bool knowsEnd() const { return mVisited != nullptr; }
    void setTempo(int bpm) { mTempo = std::max(bpm, 1); }
    int rowsOfPattern(int order) const;
    // Of the current order; null when there is none, or it has no cells.
    MusicPattern *pattern();
    // The newest voice of a channel, or the idle one.
    MusicVoice &voiceOf(const MusicChannel &channel) { return channel.voice ? *channel.voice : idleVoice(); }
    MusicVoice &idleVoice() { return mVoices[mVoices.count() - 1]; }
    // A new one for the channel, in front of its others. ZIRK_ERR_INTERNAL_FAULT when all are in use.
    ZIRK_RESULT allocVoice(MusicChannel &channel, MusicVoice **voice);
    // Silences it and takes it from its channel.
    void releaseVoice(MusicChannel &channel, MusicVoice &voice);
    void releaseVoiceIfStopped(MusicChannel &channel, MusicVoice &voice);
    // From its start offset on. What it played before fades out.
    void playSample(MusicVoice &voice, MusicSample &sample);
    // Silence, and the song is over.
    void stopAll();
    float channelVolume(const MusicChannel &channel) const { return mChannelVolume[channel.index]; }

    // --- The song. The reader writes it.
    char mTitle[129] = "";
    DynamicArray<MusicPattern> mPatterns;
    uint8_t mOrders[kMaxMusicOrders] = {};
    int mNumOrders = 0;
    int mRestartOrder = 0;
    int mInitialSpeed = 6;
    int mInitialTempo = 125;
    int mInitialGlobalVolume = 64;
    uint8_t mInitialPan[kMaxMusicChannels] = {};    // 0 left to 255 right
    uint8_t mInitialVolume[kMaxMusicChannels] = {}; // for formats that have one
    bool mLoops = false;                            // goes on where others end
    bool mMovesLoopMarks = false;                   // a pattern loop that is over begins behind itself next time
    bool mForgetsLoopMarks = false;                 // each pattern begins without
    MusicRecords<MusicChannel> mChannels;
    MusicRecords<MusicVoice> mVoices; // the last one is the idle one

    // --- Where it is.
    bool mPlaying = false;
    bool mFinished = false; // a row was played again, or the song ended itself
    int mTick = 0;          // of the row
    int mSpeed = 6;         // ticks of a row
    int mDelayRows = 0;     // for which this one lasts longer
    int mTempo = 125;       // beats per minute: 2.5 times that many ticks per second
    int mNextRow = -1;      // -1: the one that follows
    int mNextOrder = -1;
    int mGlobalVolume = 0;
    // The host may ask while another thread plays.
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
    // Positions count at the host's speed from the start on.
    void followSpeed();
    uint32_t positionAt(uint64_t time) const;
    // Is this the end of a song whose length in frames is not known, as the host has changed its speed or start?
    bool isAtEnd() const { return knowsEnd() && !has(LENGTH_EXACT) && (mRepeats || !mPlaying); }
    void goRound();
    void keepTail();

    // Which rows the last frames belong to. The host asks for what it hears, and that was read a while ago.
    struct PlayedRow
    {
        uint64_t frame : 48 = 0; // of all that were read
        uint64_t order : 8 = 0;
        uint64_t row : 8 = 0;
    };
    void noteRow();
    PlayedRow heardRow() const;
    static constexpr uint32_t kPlayedRows = 256;
    Relaxed<PlayedRow> mPlayedRows[kPlayedRows];
    Relaxed<uint32_t> mNumPlayedRows;
    Relaxed<uint64_t> mFramesRead;

    OwnedArray<uint8_t> mVisited; // for each order kMaxMusicRows flags; null when nobody needs the end
    // The tick with which each order begins, counted from 1; 0 when the song does not come there, or nobody knows.
    uint32_t mFirstTick[kMaxMusicOrders] = {};
    bool mRepeats = false;  // this row was played before
    OwnedArray<float> mMix; // a block of stereo frames
    uint32_t mSamplesPerTick = 1;
    uint32_t mSamplesLeft = 0;     // of this tick
    Relaxed<uint32_t> mPosition;   // frames from the start to the end of this tick
    uint64_t mTime = 0;            // the same at the file's own speed
    bool mStartsElsewhere = false; // mPosition counts from another order
    bool mHasWrapped = false;
    MusicTail mTail;
    Relaxed<float> mSpeedFactor = 1.0f; // the host's
    float mTimedSpeed = 1;              // that mPosition goes by
    uint32_t mTickDelay = 0;            // frames, once the speed has changed again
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
