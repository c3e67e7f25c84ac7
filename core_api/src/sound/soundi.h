// A sound: what the host's Sound handle stands for. It is a sample in memory (Sample), a stream that is decoded while
// it plays (Stream), or a container of subsounds. It keeps the format, the loop, the defaults that channels take over
// when they start, sync points, and how far a background open has got.
#pragma once
#include "codec/codec.h"
#include "codec/syncpoint.h"
#include "container/array.h"
#include "core/systemcore.h"
#include "dsp/dsp_source.h"
#include "runtime/live_objects.h"

class LateFree;
class SoundGroupI;
class SoundLockScope;
class Stream;
class StreamVoice;
struct AsyncRecord;

// Bits of SoundI::mFlags, shared with the stream thread.
enum SoundFlag : uint32_t
{
    SOUND_PLAYED = 0x4,
    SOUND_ENDED = 0x8,            // a stream that has no more data
    SOUND_RING_MOVED = 0x10,      // the ring no longer starts with the stream's beginning
    SOUND_RELEASED = 0x20,        // nobody waits for it any more
    SOUND_HAS_SYNCPOINTS = 0x100, // or had some
    SOUND_FREED = 0x200           // its release is on the way, and may be calling the host
};

class SoundI : public SyncPointOwner,
               public SoundData,
               public ListNode<SoundI>,
               public ListNode<SoundI, InStreams>,
               public ListNode<SoundI, InSystem>
{
public:
    SoundI() = default;
    virtual ~SoundI();
    SoundI(const SoundI &) = delete;
    SoundI &operator=(const SoundI &) = delete;

    // With a scope it takes the sound lock, which the scope gives back.
    static ZIRK_RESULT validate(const void *handle, SoundI **sound, SoundLockScope *scope);

    virtual bool isStream() const { return false; }
    // Stops all that plays it, waits for the threads that work on it, and frees it. With `isBusy` it doesn't wait: the
    // caller comes back for it. Its samples go with `memory`.
    ZIRK_RESULT release(bool *isBusy = nullptr, LateFree *memory = nullptr);

    // Samples as they lie in memory; a region that passes the end comes in two parts. In bytes. A sound that is no
    // sample refuses with ZIRK_ERR_WRONG_TYPE.
    virtual ZIRK_RESULT lock(uint32_t, uint32_t, void **, void **, uint32_t *, uint32_t *)
    {
        return ZIRK_ERR_WRONG_TYPE;
    }
    virtual ZIRK_RESULT unlock(void *, void *, uint32_t, uint32_t) { return ZIRK_ERR_WRONG_TYPE; }

    // The host's memory, in which it plays, is about to go: what plays it goes on from a copy of its own.
    virtual ZIRK_RESULT keepData() = 0;

    // What channels start with. They take it over as a whole, inside this lock.
    SystemCrit lockSettings();
    ZIRK_RESULT setDefaults(float frequency, int priority);
    ZIRK_RESULT getDefaults(float *frequency, int *priority);
    ZIRK_RESULT set3DMinMaxDistance(float min, float max);
    ZIRK_RESULT get3DMinMaxDistance(float *min, float *max);
    ZIRK_RESULT set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume);
    ZIRK_RESULT get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume);
    // The points stay the host's.
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int count);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *count);

    virtual ZIRK_RESULT getSubSound(int index, SoundI **sound);
    ZIRK_RESULT getName(char *name, int length);
    ZIRK_RESULT getLength(uint32_t &length, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits);
    ZIRK_RESULT getNumTags(int *count, int *updated);
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG &tag);
    // The result is that of the last operation in the background, or of what ended a stream.
    ZIRK_RESULT getOpenState(ZIRK_OPENSTATE *state, uint32_t *percentBuffered, bool *starving, bool *diskBusy);

    // Decodes at the sound's data position, which seekData moves. A song takes seconds, so both are called without the
    // sound lock.
    ZIRK_RESULT readData(void *buffer, uint32_t length, uint32_t *read);
    ZIRK_RESULT seekData(uint32_t position);

    // Null is the master group.
    ZIRK_RESULT setSoundGroup(SoundGroupI *group);

    ZIRK_RESULT getNumSyncPoints(int &count);
    ZIRK_RESULT getSyncPoint(int index, ZIRK_SYNCPOINT *&point);
    ZIRK_RESULT getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int nameLength, uint32_t *offset,
                                 ZIRK_TIMEUNIT unit);
    ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point);
    ZIRK_RESULT deleteSyncPoint(ZIRK_SYNCPOINT *point);
    ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point,
                             int subsound, bool sort) override;
    void sortSyncPoints();

    virtual ZIRK_RESULT setMode(uint32_t mode);
    virtual ZIRK_RESULT setLoopCount(int count);
    ZIRK_RESULT setLoopPoints(uint32_t start, ZIRK_TIMEUNIT startUnit, uint32_t end, ZIRK_TIMEUNIT endUnit);
    ZIRK_RESULT getLoopPoints(uint32_t *start, ZIRK_TIMEUNIT startUnit, uint32_t *end, ZIRK_TIMEUNIT endUnit);

    ZIRK_RESULT getMusicNumChannels(int &count);
    ZIRK_RESULT setMusicChannelVolume(int channel, float volume);
    ZIRK_RESULT getMusicChannelVolume(int channel, float &volume);
    ZIRK_RESULT setMusicSpeed(float speed);
    ZIRK_RESULT getMusicSpeed(float &speed);

    // --- Within the engine.
    // Once. Its handle counts from then on.
    ZIRK_RESULT setSystem(SystemCore *system);
    // All that belongs to the sound and came with its data. Nothing plays it.
    void releaseContents();
    // Frees a sound that nothing plays or records any more, or that no host has got. Takes no API lock.
    void destroy(LateFree *memory = nullptr);
    // Exported for companion libraries, which leave the host's own user data alone.
    ZIRK_EXPORT ZIRK_RESULT setUserDataInternal(void *userData);
    ZIRK_EXPORT ZIRK_RESULT getUserDataInternal(void **userData);
    // Decodes the codec's next samples, or reads the next bytes of compressed data.
    ZIRK_RESULT decode(void *buffer, uint32_t length, uint32_t *read);
    ZIRK_RESULT seek(uint32_t position);
    // For the host's callback, if it has one.
    ZIRK_RESULT tellOfSeek(uint32_t position, ZIRK_TIMEUNIT unit);
    // For a StreamCrit; null where there is nothing to refill.
    ZIRK_OS_CRITICALSECTION *streamLock();
    // That a background thread opens: who releases the sound cancels it, and the host sees how far it is.
    void setOpeningFile(File *file);
    // Before the sound goes: whoever waits for its file, which may be slow, goes on with a failure.
    void giveUpFile();
    // Takes over name, format, frequency, length and loop.
    ZIRK_RESULT setFormat(const ZIRK_CODEC_WAVEFORMAT &format);
    // In samples, both inside the sound.
    void setLoop(uint32_t start, uint32_t end);
    ZIRK_RESULT setName(const char *name); // null: none
    const char *name() const { return mName ? mName.get() : ""; }
    void setOpenState(ZIRK_OPENSTATE state) { mOpenState.store(state, std::memory_order_seq_cst); }
    ZIRK_OPENSTATE openState() const { return mOpenState.load(std::memory_order_seq_cst); }
    // Its codec is still the background thread's.
    bool isOpening() const
    {
        const ZIRK_OPENSTATE state = openState();
        return state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_CONNECTING ||
               state == ZIRK_OPENSTATE_BUFFERING;
    }
    // Of threads that work on it without the sound lock: a release waits for them.
    void countBusy(int change);
    bool isReleased() const
    {
        return hasFlag(SOUND_RELEASED) || (mSubSoundParent && mSubSoundParent->hasFlag(SOUND_RELEASED));
    }
    ZIRK_RESULT result() const;
    void setResult(ZIRK_RESULT result);
    bool hasFlag(SoundFlag flag) const { return mFlags.load(std::memory_order_acquire) & flag; }
    void setFlags(uint32_t flags) { mFlags.fetch_or(flags); }
    void clearFlags(uint32_t flags) { mFlags.fetch_and(~flags); }

    // False for a unit that is not a count of time, samples or bytes of samples.
    bool fromSamples(uint32_t samples, ZIRK_TIMEUNIT unit, uint32_t *value) const;
    bool toSamples(uint32_t value, ZIRK_TIMEUNIT unit, uint32_t *samples) const;

    ZIRK_SOUND *handle() { return reinterpret_cast<ZIRK_SOUND *>(this); }
    uint32_t bytesPerFrame() const { return bytesPerSample(mFormat) * uint32_t(mChannels); }

    const uint64_t mBirth = ++gBirths;
    SystemCore *mSystem = nullptr;
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN;
    std::atomic<uint32_t> mFlags = 0; // SoundFlag
    uint32_t mLengthBytes = 0;        // of the source's data
    float mPeakVolume = 0;

    // What channels start with: CRIT_SETTINGS, as is a change of mDefaultFrequency by the host.
    int mDefaultPriority = 128;
    float mMinDistance = 1;
    float mMaxDistance = 10000;
    float mConeInsideAngle = 360;
    float mConeOutsideAngle = 360;
    float mConeOutsideVolume = 1;
    ZIRK_VECTOR *mRolloffPoints = nullptr; // distance, volume; the host's
    int mNumRolloffPoints = 0;

    // A stream has one object for all subsounds: it stands in every place of the array.
    OwnedArray<SoundI *> mSubSound;
    int mNumSubSounds = 0;
    SoundI *mSubSoundParent = nullptr;
    bool mSharesCodec = false; // the parent owns the codec

    DynamicArray<ZIRK_SYNCPOINT *> mSyncPoints; // by subsound, then by offset: CRIT_SOUND

    std::atomic<ZIRK_OPENSTATE> mOpenState = ZIRK_OPENSTATE_READY;
    std::atomic<int> mAsyncBusy = 0; // see countBusy
    // What it was opened from: the host's memory, or the data for its file callbacks.
    std::atomic<const void *> mHostData = nullptr;
    // Whether it reads there as long as it exists. Others are done with it once they are open.
    bool playsInPlace() const { return mHostData && (mMode & ZIRK_OPENMEMORY_POINT || isStream()); }
    AsyncRecord *mAsyncData = nullptr;                // of a non-blocking sound
    std::atomic<ZIRK_RESULT> mStreamResult = ZIRK_OK; // of a blocking one

    SoundGroupI *mSoundGroup = nullptr;    // CRIT_SOUNDGROUP, with the node in the group's list
    std::atomic<int> mNumPlaying = 0;      // channels
    std::atomic<uint32_t> mLastPlayed = 0; // the system's update count when the last channel stopped

    ZIRK_SOUND_PCMREAD_CALLBACK mPCMReadCallback = nullptr;
    ZIRK_SOUND_PCMSETPOS_CALLBACK mPCMSetPosCallback = nullptr;
    SoundI *mCallbackSound = nullptr; // what they get
    Relaxed<void *> mUserData;

protected:
    // What a kind of sound has beyond the common parts. Nothing plays it any more.
    virtual void releaseData() {}
    virtual void passMemory(LateFree &) {}
    virtual StreamVoice *streamVoice() { return nullptr; }

    OwnedArray<char> mName;

private:
    bool isSharedSubSound() const { return mSubSoundParent && isStream(); }
    void leaveQueue();
    void ensureCanRelease();
    void leaveSoundGroup();
    ZIRK_OPENSTATE playingState(const File *file);
    void leaveRingBehind();

    // What readData and seekData count: samples, or bytes of compressed data.
    ZIRK_TIMEUNIT dataUnit() const
    {
        return mMode & ZIRK_CREATECOMPRESSEDSAMPLE ? ZIRK_TIMEUNIT_RAWBYTES : ZIRK_TIMEUNIT_PCM;
    }

    File *mOpeningFile = nullptr; // CRIT_SOUND
    uint32_t mDataPosition = 0;   // in dataUnit
    void *mUserDataInternal = nullptr;
};
