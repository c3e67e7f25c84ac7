// The interfaces through which sounds and sound groups see the channels that play them.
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
    // Does the channel count for the limit of its group? Not while it waits for a planned start, or was paused before
    // its first block.
    virtual bool countsForLimit() const = 0;
    // Applies a new mSoundGroupGain, or a new volume of the group.
    virtual ZIRK_RESULT applyVolume() = 0;
    // Computes the channel's importance again, before the update gives voices to the most important channels.
    virtual ZIRK_RESULT updateSortKey() = 0;

    static constexpr uint32_t kNotStarted = UINT32_MAX; // not started yet: the group doesn't change the channel's gain
    uint32_t mAudibilityKey = kNotStarted;
    float mSoundGroupGain = 1; // 0 while the group mutes the channel; the update pass fades between 0 and 1

protected:
    ~SoundGroupChannel() = default;
};

// The voice of a stream. It exists as long as the stream does.
class StreamVoice
{
public:
    virtual ~StreamVoice() = default;
    // Frees the object. No channel may play on it any more.
    virtual void destroy() = 0;

    // The slow part of a seek or refill of a non-blocking stream, called on the thread that opens sounds in the
    // background: seek, refill, and let the voice play again. If the voice has stopped meanwhile, there is nothing to
    // do, and the call succeeds.
    virtual ZIRK_RESULT finishSeek() = 0;
    virtual ZIRK_RESULT finishRefill() = 0;
    virtual bool isRefillPending() const = 0;
    // Changes the speed of a song, which takes `factor` times as long from now on.
    virtual ZIRK_RESULT setMusicSpeed(SoundI &stream, float speed, double factor) = 0;

    std::atomic<bool> mFinished = true; // the play has ended: no refills any more
    std::atomic<bool> mIsIdle = true;   // ... and no thread works on the stream any more
    OwnedCrit mUpdateCrit;              // CRIT_STREAM_UPDATE of this stream and its subsounds
};
