// Invokes end callbacks that had to wait for another callback. By then, the slot of the ended channel may play another
// sound. So the host's calls reach mStandIn, which gets the values of the ended channel.
#include "channel/deferredendcallbacks.h"

#include "dsp/dspi.h"
#include "sound/soundi.h"

// The values of an ended channel that the host may ask for in the end callback.
struct DeferredEndCallbacks::EndedChannel : ListNode<EndedChannel>
{
    explicit EndedChannel(const ChannelI &channel)
        : mHandle(channel.mHandle),
          mIndex(channel.mIndex),
          mSpatial(channel),
          mVolume(channel.mVolume),
          mPitch(channel.mPitch),
          mPriority(channel.mPriority),
          mMode(channel.mRealChannel->mMode),
          mSound(channel.mRealChannel->mSound),
          mUnit(channel.mRealChannel->mDSP),
          mCallback(channel.mCallback),
          mUserData(channel.mUserData)
    {
    }

    // Gives `channel` the values of the ended channel, so that the host's calls see these values.
    void restoreTo(ChannelI &channel) const
    {
        ChannelReal &voice = channel.mOwnVoice;
        channel.mHandle = mHandle;
        channel.mIndex = mIndex;
        static_cast<Spatial &>(channel) = mSpatial;
        channel.mVolume = mVolume;
        channel.mPitch = mPitch;
        channel.mPriority = mPriority;
        channel.mRealChannel = &voice;
        voice.mChannel = &channel;
        voice.mMode = mMode;
        voice.mSound = mSound.get();
        voice.mDSP = mUnit.get();
        channel.mCallback = mCallback;
        channel.mUserData = mUserData;
    }

    const uint64_t mHandle;
    const uint32_t mIndex;  // index of the channel's slot in the pool
    const Spatial mSpatial; // the 3D settings
    const float mVolume;
    const float mPitch;
    const int mPriority;
    const uint32_t mMode;
    const WeakRef<SoundI> mSound; // null if the sound has been released meanwhile
    const WeakRef<DSPI> mUnit;    // the unit that the channel played; null if it has been released meanwhile
    const ZIRK_CHANNELCONTROL_CALLBACK mCallback;
    void *const mUserData;
};

ZIRK_RESULT DeferredEndCallbacks::init(SystemCore *system)
{
    mSystem = system;
    ZIRK_TRY(mStandIn.init(0, system));
    mStandIn.mHandle = 0;
    return ZIRK_OK;
}

ZIRK_RESULT DeferredEndCallbacks::close()
{
    while (EndedChannel *ended = mEndedChannels.first())
        Owned<EndedChannel>{ended};
    return mStandIn.close();
}

ZIRK_RESULT DeferredEndCallbacks::add(const ChannelI &ended)
{
    EndedChannel *const copy = make<EndedChannel>(ended).release();
    ZIRK_REQUIRE(copy, ZIRK_ERR_NO_MEMORY);
    return mEndedChannels.pushBack(copy);
}

void DeferredEndCallbacks::invokeAll()
{
    if (mIsInvoking || mEndedChannels.isEmpty() || mSystem->isInUserCallback())
        return;
    mIsInvoking = true;
    for (int callbacksLeft = mEndedChannels.count(); callbacksLeft > 0; --callbacksLeft)
    {
        const Owned<EndedChannel> ended{mEndedChannels.first()};
        IntrusiveList<EndedChannel>::unlink(ended.get());
        ended->restoreTo(mStandIn);
        mStandIn.invokeEndCallback();
        mStandIn.detachVoice();
        mStandIn.mHandle = 0;
    }
    mIsInvoking = false;
}
