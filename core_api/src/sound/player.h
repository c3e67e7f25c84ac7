// What sounds and sound groups use of the channels that play them.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "zirk_common.h"

#include <atomic>

class SoundI;

// A channel that plays a sound of a group. The lower its key, the more important it is to the group.
// Guarded by the API lock and CRIT_SOUNDGROUP.
class SoundGroupChannel : public ListNode<SoundGroupChannel>
{
public:
    virtual bool plays(const SoundI &sound) const = 0;
    // From its first block on. What is planned, or has paused before that, keeps nobody silent.
    virtual bool takesPlace() const = 0;
    // Lets a new gain or a new volume of the group be heard.
    virtual ZIRK_RESULT applyVolume() = 0;
    // Before the update gives voices to those that matter most.
    virtual ZIRK_RESULT updateSortKey() = 0;

    static constexpr uint32_t kNotStarted = UINT32_MAX; // and keeps the gain that it has
    uint32_t mAudibilityKey = kNotStarted;
    float mSoundGroupGain = 1; // 0 while the group mutes the channel; the update pass fades it

protected:
    ~SoundGroupChannel() = default;
};

// The voice that plays a stream and lives as long as it.
class StreamVoice
{
public:
    virtual ~StreamVoice() = default;
    // Frees the object. Nothing plays on it any more.
    virtual void destroy() = 0;

    // The slow half of what a non-blocking stream was asked for, on the thread that opens sounds in the background:
    // seek, refill, and let the voice go on as before. A voice that has stopped meanwhile needs nothing: success.
    virtual ZIRK_RESULT finishSeek() = 0;
    virtual ZIRK_RESULT finishRefill() = 0;
    virtual bool isRefillPending() const = 0;
    // Of a song, which takes `factor` times as long from now on.
    virtual ZIRK_RESULT setMusicSpeed(SoundI &stream, float speed, double factor) = 0;

    std::atomic<bool> mFinished = true; // nothing is left to refill
    std::atomic<bool> mIsLetGo = true;  // and no thread is at it any more
    OwnedCrit mUpdating;                // CRIT_STREAM_UPDATE of this stream and its subsounds
};
