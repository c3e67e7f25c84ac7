#include "channel/lateends.h"

#include "dsp/dspi.h"
#include "sound/soundi.h"

// What a host may ask about an ended channel in its end callback.
struct LateEnds::End : ListNode<End>
{
    // Reads through mRealChannel, so the ended channel must still have its voice here.
    explicit End(const ChannelI &channel)
        : mHandle(channel.mHandle),
          mIndex(channel.mIndex),
          mPlace(channel),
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

    void giveTo(ChannelI &channel) const
    {
        ChannelReal &voice = channel.mOwnVoice;
        channel.mHandle = mHandle;
        channel.mIndex = mIndex;
        static_cast<Spatial &>(channel) = mPlace;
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
    const uint32_t mIndex;
    const Spatial mPlace;
    const float mVolume;
    const float mPitch;
    const int mPriority;
    const uint32_t mMode;
    const WeakRef<SoundI> mSound;
    const WeakRef<DSPI> mUnit;
    const ZIRK_CHANNELCONTROL_CALLBACK mCallback;
    void *const mUserData;
};

ZIRK_RESULT LateEnds::init(SystemCore *system)
{
    mSystem = system;
    ZIRK_TRY(mStandIn.init(0, system));
    mStandIn.mHandle = 0;
    return ZIRK_OK;
}

ZIRK_RESULT LateEnds::close()
{
    // Destroying an entry must also unlink it, or first() would return it again.
    while (End *end = mEnds.first())
        Owned<End>{end};
    return mStandIn.close();
}

ZIRK_RESULT LateEnds::add(const ChannelI &ended)
{
    End *const end = make<End>(ended).release();
    ZIRK_REQUIRE(end, ZIRK_ERR_NO_MEMORY);
    return mEnds.pushBack(end);
}

void LateEnds::tell()
{
    if (mTells || mEnds.isEmpty() || mSystem->isInUserCallback())
        return;
    mTells = true;
    // The count is taken once: with 2 ends waiting, a third added by the first callback stays
    // queued.
    for (int left = mEnds.count(); left > 0; --left)
    {
        const Owned<End> end{mEnds.first()};
        IntrusiveList<End>::unlink(end.get());
        end->giveTo(mStandIn);
        mStandIn.tellEnd();
        mStandIn.releaseVoice();
        // From here on, find() no longer matches the ended channel's handle.
        mStandIn.mHandle = 0;
    }
    mTells = false;
}
