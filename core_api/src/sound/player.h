// The interfaces through which sounds and sound groups see the channels that play them.
#pragma once
#include "container/intrusivelist.h"
#include "runtime/lock.h"
#include "zirk_common.h"

#include <atomic>

class SoundI;

// What a sound group knows of a channel that plays one of its sounds. Guarded by the API lock and CRIT_SOUNDGROUP.
class SoundGroupChannel : public ListNode<SoundGroupChannel>
{
public:
    // Whether the channel is playing this sound, and not another one of the group.
    virtual bool plays(const SoundI &sound) const = 0;
    // Whether the channel counts towards the group's limit of audible channels. A channel doesn't count before the
    // start time that setDelay has set, nor while it is paused and has not played any of its sound yet.
    virtual bool countsForLimit() const = 0;
    // Sends the channel's level to the mixer again. Called after mSoundGroupGain or the group's volume has changed.
    virtual ZIRK_RESULT applyVolume() = 0;
    // Calculates the channel's sort key again. The next update sorts all channels by their keys, and gives the real
    // voices to the channels with the lowest keys.
    virtual ZIRK_RESULT updateSortKey() = 0;

    // The channel's rank in its sound group: the lower, the more important. Before the first unpause, the key is
    // kNotStarted, and the group neither counts nor mutes the channel.
    static constexpr uint32_t kNotStarted = UINT32_MAX;
    uint32_t mAudibilityKey = kNotStarted;
    float mSoundGroupGain = 1; // 0 while the group mutes the channel; updates fade it from 0 to 1 or back

protected:
    ~SoundGroupChannel() = default;
};

// The voice that plays a stream. It exists as long as the stream does.
class StreamVoice
{
public:
    virtual ~StreamVoice() = default;
    // Frees the object. No channel may still be playing the stream.
    virtual void destroy() = 0;

    // These two functions do the slow part of a seek, or of a refill of the ring buffer, in a non-blocking stream. A
    // background thread calls them. Afterwards the voice plays again. If the voice has been stopped meanwhile, they do
    // nothing and succeed.
    virtual ZIRK_RESULT finishSeek() = 0;
    virtual ZIRK_RESULT finishRefill() = 0;
    // Whether the ring buffer needs a refill, because its samples must not be played any more.
    virtual bool isRefillPending() const = 0;
    // Sets the speed of a song. `factor` is the old speed divided by the new one: the song takes `factor` times as
    // long.
    virtual ZIRK_RESULT setMusicSpeed(SoundI &stream, float speed, double factor) = 0;

    std::atomic<bool> mIsStopped = true; // the stream does not play, so its ring buffer gets no refills
    std::atomic<bool> mIsIdle = true;    // mIsStopped is true, and no thread works on the stream any more
    OwnedCrit mUpdateCrit;               // CRIT_STREAM_UPDATE of this stream and its subsounds
};
