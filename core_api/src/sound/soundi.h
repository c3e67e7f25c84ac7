// A sound: the object behind the host's Sound handle. It is a sample in memory (Sample), a stream that is decoded while
// it plays (Stream), or a container of subsounds. This base class stores the format, the loop, the sync points, the
// default settings for channels that play the sound, and the state of work in the background.
//
// A stream is decoded into its ring buffer, called the ring here.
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
    SOUND_PLAYED = 0x4,           // has been played; cleared when a stream seeks
    SOUND_ENDED = 0x8,            // stream: the codec has decoded the last sample
    SOUND_NEEDS_SEEK = 0x10,      // stream: the ring no longer holds the beginning, so the next play must seek there
    SOUND_RELEASED = 0x20,        // released, or its system is closing: threads stop their work on the sound
    SOUND_HAS_SYNCPOINTS = 0x100, // has, or once had, sync points
    SOUND_BEING_FREED = 0x200     // release() is freeing the sound, and may be invoking callbacks: a second call fails
};

// A sound is in the list of its sound group, in the system's list of all sounds (InSystem) and, if it is a stream, in
// the system's list of open streams (InStreams).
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

    // Finds the sound of a handle. If `scope` is given, takes the sound lock and holds it until the scope ends.
    static ZIRK_RESULT validate(const void *handle, SoundI **sound, SoundLockScope *scope);

    virtual bool isStream() const { return false; }
    // Stops all channels that play the sound, waits for the threads that work on the sound, and frees the sound. If
    // `isBusy` isn't null, release() doesn't wait: while a thread is still working on the sound, release() sets
    // `*isBusy` to true and returns, and the caller must try again later. If `memory` isn't null, the samples are moved
    // to `memory`, which frees them later.
    ZIRK_RESULT release(bool *isBusy = nullptr, LateFree *memory = nullptr);

    // Give the host access to the samples in memory: see Sound::lock in the public headers. Offsets and lengths are in
    // bytes. Only a Sample supports this.
    virtual ZIRK_RESULT lock(uint32_t, uint32_t, void **, void **, uint32_t *, uint32_t *)
    {
        return ZIRK_ERR_WRONG_TYPE;
    }
    virtual ZIRK_RESULT unlock(void *, void *, uint32_t, uint32_t) { return ZIRK_ERR_WRONG_TYPE; }

    // Copies the data that the sound plays from the host's memory, and continues with the copy. Called before the host
    // frees this memory.
    virtual ZIRK_RESULT copyDataFromHost() = 0;

    // Default settings for channels that play the sound. A channel copies these settings when it starts. During this
    // copy, it holds lockSettings(), so that it never gets only half of a change.
    SystemCrit lockSettings();
    ZIRK_RESULT setDefaults(float frequency, int priority);
    ZIRK_RESULT getDefaults(float *frequency, int *priority);
    ZIRK_RESULT set3DMinMaxDistance(float min, float max);
    ZIRK_RESULT get3DMinMaxDistance(float *min, float *max);
    ZIRK_RESULT set3DConeSettings(float insideAngle, float outsideAngle, float outsideVolume);
    ZIRK_RESULT get3DConeSettings(float *insideAngle, float *outsideAngle, float *outsideVolume);
    // The points stay in the host's memory.
    ZIRK_RESULT set3DCustomRolloff(ZIRK_VECTOR *points, int count);
    ZIRK_RESULT get3DCustomRolloff(ZIRK_VECTOR **points, int *count);

    virtual ZIRK_RESULT getSubSound(int index, SoundI **sound);
    ZIRK_RESULT getName(char *name, int length);
    ZIRK_RESULT getLength(uint32_t &length, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT getFormat(ZIRK_SOUND_TYPE *type, ZIRK_SOUND_FORMAT *format, int *channels, int *bits);
    ZIRK_RESULT getNumTags(int *count, int *updatedCount);
    ZIRK_RESULT getTag(const char *name, int index, ZIRK_TAG &tag);
    // Returns result(), and the state of the sound and its file.
    ZIRK_RESULT getOpenState(ZIRK_OPENSTATE *state, uint32_t *percentBuffered, bool *starving, bool *diskBusy);

    // readData() decodes the next samples into the host's buffer, and seekData() sets where the next call continues.
    // Both are called without the sound lock, because decoding a song may take seconds.
    ZIRK_RESULT readData(void *buffer, uint32_t length, uint32_t *read);
    ZIRK_RESULT seekData(uint32_t position);

    // Null stands for the master group.
    ZIRK_RESULT setSoundGroup(SoundGroupI *group);

    ZIRK_RESULT getNumSyncPoints(int &count);
    ZIRK_RESULT getSyncPoint(int index, ZIRK_SYNCPOINT *&point);
    ZIRK_RESULT getSyncPointInfo(ZIRK_SYNCPOINT *point, char *name, int nameLength, uint32_t *offset,
                                 ZIRK_TIMEUNIT unit);
    ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point);
    ZIRK_RESULT deleteSyncPoint(ZIRK_SYNCPOINT *point);
    // See SyncPointOwner.
    ZIRK_RESULT addSyncPoint(uint32_t offset, ZIRK_TIMEUNIT unit, const char *name, ZIRK_SYNCPOINT **point,
                             int subsound, bool shouldSort) override;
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

    // --- For other parts of the engine.

    // Makes the handle of the sound valid. Called once for each sound.
    ZIRK_RESULT setSystem(SystemCore *system);
    // Frees data, sync points, subsounds and codec. No channel may be playing the sound.
    void releaseContents();
    // Frees the sound without stopping it first: it must not be playing or recording. Needs no API lock.
    void destroy(LateFree *memory = nullptr);
    // A second user-data pointer, for libraries that come with the engine: the first one belongs to the host.
    ZIRK_EXPORT ZIRK_RESULT setUserDataInternal(void *userData);
    ZIRK_EXPORT ZIRK_RESULT getUserDataInternal(void **userData);
    // Decodes the codec's next samples, or reads the next bytes of compressed data. `length` and `read` count these
    // samples or bytes.
    ZIRK_RESULT decode(void *buffer, uint32_t length, uint32_t *read);
    // Sets the position at which the codec, and so readData(), continues. `position` is in samples, or in bytes of
    // compressed data.
    ZIRK_RESULT seek(uint32_t position);
    // Invokes the host's seek callback, if there is one.
    ZIRK_RESULT callSeekCallback(uint32_t position, ZIRK_TIMEUNIT unit);
    // The lock of this stream, for a StreamCrit. Null for other sounds, which need no such lock.
    ZIRK_OS_CRITICALSECTION *streamLock();
    // Tells the sound which file a background thread is opening for it. So a release can cancel the opening, and
    // getOpenState can show its progress.
    void setOpeningFile(File *file);
    // Makes all reads of the sound's file fail from now on, so that no thread waits for a slow file while the sound is
    // released.
    void abortFileReads();
    // Copies name, format, frequency, length and loop.
    ZIRK_RESULT setFormat(const ZIRK_CODEC_WAVEFORMAT &format);
    // `start` and `end` are the first and the last sample of the loop, and must lie inside the sound.
    void setLoop(uint32_t start, uint32_t end);
    ZIRK_RESULT setName(const char *name); // null removes the name
    const char *name() const { return mName ? mName.get() : ""; }
    void setOpenState(ZIRK_OPENSTATE state) { mOpenState.store(state, std::memory_order_seq_cst); }
    ZIRK_OPENSTATE openState() const { return mOpenState.load(std::memory_order_seq_cst); }
    // While this is true, only the background thread may use the codec.
    bool isOpening() const
    {
        const ZIRK_OPENSTATE state = openState();
        return state == ZIRK_OPENSTATE_LOADING || state == ZIRK_OPENSTATE_CONNECTING ||
               state == ZIRK_OPENSTATE_BUFFERING;
    }
    // Adds `change`, 1 or -1, to the number of background tasks for the sound, queued or running, and of calls that use
    // the sound without its lock. A release waits until this number is 0.
    void changeBusyCount(int change);
    bool isReleased() const
    {
        return hasFlag(SOUND_RELEASED) || (mSubSoundParent && mSubSoundParent->hasFlag(SOUND_RELEASED));
    }
    // The result of the last background task, or the error that has ended a stream.
    ZIRK_RESULT result() const;
    void setResult(ZIRK_RESULT result);
    bool hasFlag(SoundFlag flag) const { return mFlags.load(std::memory_order_acquire) & flag; }
    void setFlags(uint32_t flags) { mFlags.fetch_or(flags); }
    void clearFlags(uint32_t flags) { mFlags.fetch_and(~flags); }

    // Convert a number of samples to a time unit and back. The unit may be samples, milliseconds or bytes of decoded
    // samples. For other units they return false.
    bool fromSamples(uint32_t samples, ZIRK_TIMEUNIT unit, uint32_t *value) const;
    bool toSamples(uint32_t value, ZIRK_TIMEUNIT unit, uint32_t *samples) const;

    ZIRK_SOUND *handle() { return reinterpret_cast<ZIRK_SOUND *>(this); }
    uint32_t bytesPerFrame() const { return bytesPerSample(mFormat) * uint32_t(mChannels); }

    const uint64_t mSerial = ++gLastSerial; // identifies the object: see WeakRef
    SystemCore *mSystem = nullptr;
    ZIRK_SOUND_TYPE mType = ZIRK_SOUND_TYPE_UNKNOWN;
    std::atomic<uint32_t> mFlags = 0; // SoundFlag
    uint32_t mLengthBytes = 0;        // length of the data in the file
    float mPeakVolume = 0;            // the highest level of all samples; 0: unknown

    // Default settings for channels that play the sound. Guarded by CRIT_SETTINGS, as is mDefaultFrequency when the
    // host changes it.
    int mDefaultPriority = 128;
    float mMinDistance = 1;
    float mMaxDistance = 10000;
    float mConeInsideAngle = 360;
    float mConeOutsideAngle = 360;
    float mConeOutsideVolume = 1;
    ZIRK_VECTOR *mRolloffPoints = nullptr; // in the host's memory: x is a distance, y a volume
    int mNumRolloffPoints = 0;

    // The subsounds; null for those that were released, or that the host excluded. In a stream, all entries point to
    // the same object, which is switched between the subsounds.
    OwnedArray<SoundI *> mSubSound;
    int mNumSubSounds = 0;
    SoundI *mSubSoundParent = nullptr;
    bool mSharesCodec = false; // the parent owns the codec

    DynamicArray<ZIRK_SYNCPOINT *> mSyncPoints; // sorted by subsound, then by offset; guarded by CRIT_SOUND

    std::atomic<ZIRK_OPENSTATE> mOpenState = ZIRK_OPENSTATE_READY;
    std::atomic<int> mBusyCount = 0; // see changeBusyCount
    // The host's memory from which the sound was opened, or the host's data for its file callbacks.
    std::atomic<const void *> mHostData = nullptr;
    // Whether the sound needs mHostData until it is released. Other sounds only use mHostData while they are being
    // opened.
    bool playsInPlace() const { return mHostData && (mMode & ZIRK_OPENMEMORY_POINT || isStream()); }
    AsyncRecord *mAsyncData = nullptr;                // request and result of a non-blocking sound
    std::atomic<ZIRK_RESULT> mStreamResult = ZIRK_OK; // used by result() for sounds without mAsyncData

    SoundGroupI *mSoundGroup = nullptr;    // guarded by CRIT_SOUNDGROUP
    std::atomic<int> mNumPlaying = 0;      // channels that play the sound
    std::atomic<uint32_t> mLastPlayed = 0; // the system's mUpdateCount when a channel last stopped playing the sound

    ZIRK_SOUND_PCMREAD_CALLBACK mPCMReadCallback = nullptr;
    ZIRK_SOUND_PCMSETPOS_CALLBACK mPCMSetPosCallback = nullptr;
    // The sound whose handle these two callbacks get: normally this sound, but for the ring of a stream, the stream.
    SoundI *mCallbackSound = nullptr;
    Relaxed<void *> mUserData;

protected:
    // Frees what only a Sample or only a Stream has. No channel may be playing the sound.
    virtual void releaseData() {}
    // Passes the memory of the samples to `memory`, which frees it later.
    virtual void moveDataTo(LateFree &) {}
    virtual StreamVoice *streamVoice() { return nullptr; }

    OwnedArray<char> mName;

private:
    // Whether this object is the child of a stream. A stream has only one child object, which stands for all subsounds.
    bool isSharedSubSound() const { return mSubSoundParent && isStream(); }
    void leaveAsyncQueue();
    // Removes the sound from the queue of its background thread, and waits until no thread works on the sound.
    void ensureCanRelease();
    void leaveSoundGroup();
    // The open state of a sound that has been played, and whose file is `file`.
    ZIRK_OPENSTATE getPlayingState(const File *file);
    // Makes the next play of a stream fill the ring again from the beginning, if the stream can seek.
    void invalidateRing();

    // The unit in which readData() and seekData() count: samples, or bytes of compressed data.
    ZIRK_TIMEUNIT dataUnit() const
    {
        return mMode & ZIRK_CREATECOMPRESSEDSAMPLE ? ZIRK_TIMEUNIT_RAWBYTES : ZIRK_TIMEUNIT_PCM;
    }

    File *mOpeningFile = nullptr; // see setOpeningFile; guarded by CRIT_SOUND
    uint32_t mDataPosition = 0;   // where readData() continues, in dataUnit()
    void *mUserDataInternal = nullptr;
};
