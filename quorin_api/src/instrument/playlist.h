// A playlist is an instrument that plays other instruments, which are called its entries. An instance that plays an
// entry is a child of the playlist. The children play in the playlist's own channel group. The clock of this group runs
// at the playlist's pitch, and is stopped until the playlist starts. "Local" clocks are clocks of this group. "Parent"
// clocks are those of the group that the playlist plays in.
#pragma once
#include "instrument/playlistorder.h"
#include "instrument/soundinstrument.h"

// What both kinds of playlists share.
class PlaylistInstrumentInstance : public SoundInstrumentInstance
{
public:
    PlaylistInstrumentInstance(PlaybackCore &core, EventContext &event, const PlaylistInstrumentModel &model,
                               const InstrumentParent &parent, ZIRK::ChannelGroup *group, PlaylistOrder &order);
    ~PlaylistInstrumentInstance() override;
    ZIRK_RESULT init() { return setupChannelFormat(); }
    GroupClock clockInEvent() const { return localClock().within(mParent.clockInEvent()); }

    ZIRK_RESULT crossfadeIntoSuccessor(const InstrumentModel *successor, Ticks successorOffset) override;
    EndTime getEndTime() override;
    ZIRK_RESULT endWhereSuccessorBegins(ClockTime clock) override;
    bool hasReleaseAtEnd() const override;
    ZIRK_RESULT releaseAtEnd() override;
    bool isReleasing() const override;
    ZIRK_RESULT fadeOut(bool exceptReleasing) override;
    ZIRK_RESULT cacheClocks() override;
    PlaylistInstrumentInstance *asPlaylist() override { return this; }
    InstrumentInstanceManager &children() { return mChildren; }
    ZIRK_RESULT collectSampleData(SampleDataSet &samples) override { return mChildren.collectSampleData(samples); }
    void reportPluginsDestroyed() override { mChildren.reportPluginsDestroyed(); }
    ZIRK_RESULT scheduleUpTo(ClockTime clock) override;
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;

protected:
    // Sets the properties that only this kind of playlist has. Called at the start, and after the model has changed.
    virtual ZIRK_RESULT resetOwnProperties() = 0;
    // Plays the first entry, or the first few. The playlist starts at mStart and mLocalStart, which are the same time.
    virtual ZIRK_RESULT startPlaylist(const InstrumentStart &start) = 0;
    // Schedules all entries that begin before a clock of the parent.
    virtual ZIRK_RESULT scheduleEntriesUpTo(ClockTime parentClock) = 0;
    // Whether the entry may begin in this playlist, and in the playlists that contain this one.
    virtual bool mayBegin(const InstrumentModel &entry) const
    {
        return !mParent.playlist || mParent.playlist->mayBegin(entry);
    }
    // When the last entry ends, on the local clock. getEndTime returns this end on the parent's clock. A scatterer only
    // takes the entries into account that are scheduled so far.
    virtual EndTime lastEntryEnd() { return mScheduledEntriesEnd; }

    const PlaylistInstrumentModel &playlist() const { return static_cast<const PlaylistInstrumentModel &>(mModel); }
    // Chooses the next entry and schedules its start. Returns ZIRK_ERR_NOT_FOUND if there is no next entry.
    ZIRK_RESULT scheduleNext(const InstrumentStart &start);
    // Schedules the start of an entry. The clocks in `start` are local ones.
    ZIRK_RESULT scheduleEntry(int entryIndex, const InstrumentStart &start);
    void cancelEntriesFrom(ClockTime localClock); // cancels entries that were to begin at `localClock` or later
    // The first local clock that is not mixed yet, or 0 if nothing of the playlist has been heard.
    ClockTime firstUnheardClock() const { return hasBeenHeard() ? mLocalClock + 1 : 0; }
    GroupClock localClock() const; // relates the local clock to the parent's clock

    ZIRK::ChannelGroup *const mGroup;
    PlaylistOrder &mOrder;                                   // chooses the next entry
    const SharedPtr<PlaylistOrder> mOrderReference{&mOrder}; // keeps mOrder alive
    // Index of the entry that mOrder had chosen last when this playlist was created; -1: none.
    const int mEntryChosenBeforeStart = mOrder.lastChosenEntry();
    InstrumentInstanceManager mChildren;
    ClockTime mLocalClock = 0; // present local clock
    ClockTime mLocalStart = 0; // the local clock when the playlist begins
    ClockTime mLocalStop = 0;  // no entry begins from this local clock on; 0: no stop is planned
    // End of the entries that are scheduled so far, on the local clock.
    EndTime mScheduledEntriesEnd = {EndTime::Unknown, 0};
    bool mIsFinished = false; // no further entry will begin

private:
    ZIRK_RESULT startHook(const InstrumentStart &requested) override;
    ZIRK_RESULT updateHook(ClockTime now, ClockTime horizon) override;
    bool isPlaying() override;
    void stopNow() override;
    ZIRK_RESULT applyStop() override;
    ZIRK_RESULT undoStop(ClockTime clock) override;
    ZIRK_RESULT applyPitch() override;
    ZIRK_RESULT applyVolume() override;
    ZIRK_RESULT cutGroupIfEndless();
    ZIRK_RESULT cutGroup(); // ends the whole group at the planned stop
    ZIRK_RESULT fadeOutGroupAtStop();
    ZIRK_RESULT onPositionedChanged() override;
    ZIRK_SPEAKERMODE sourceSpeakerMode() override;
    ZIRK_RESULT setMixMatrix(float *matrix, int outChannels, int inChannels) override;
    ZIRK_RESULT moveToGroup(ZIRK::ChannelGroup &group) override { return group.addGroup(mGroup, false); }
    void refreshScheduledEntriesEnd(); // reads mScheduledEntriesEnd from the entries again

    bool mFadesGroupAtStop = false; // the whole group fades out before the cut, not each entry
};

// Plays one entry, or several in sequence. Each entry begins on the exact sample at which the previous entry ends.
class MultiInstrumentInstance final : public PlaylistInstrumentInstance
{
public:
    using PlaylistInstrumentInstance::PlaylistInstrumentInstance;
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup) override;
    ZIRK_RESULT savePlaylistPositions(ClockTime clock, PlaylistPositions &positions) override;
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes) override;

private:
    ZIRK_RESULT resetOwnProperties() override;
    ZIRK_RESULT startPlaylist(const InstrumentStart &start) override;
    ZIRK_RESULT scheduleEntriesUpTo(ClockTime parentClock) override;
    // Once the playlist is being stopped, an endless loop would keep it from ending.
    bool mayBegin(const InstrumentModel &entry) const override
    {
        return (!mStop.clock || entry.mLoopCount != InstrumentModel::kEndless) &&
               PlaylistInstrumentInstance::mayBegin(entry);
    }
    // Unknown until the last entry is scheduled.
    EndTime lastEntryEnd() override { return mIsFinished ? mScheduledEntriesEnd : EndTime{EndTime::Unknown, 0}; }
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    void refreshLatestEntryEnd(); // reads the end of the latest entry into mScheduledEntriesEnd again
    // Schedules the sounds inside the latest entry, if the end of this entry isn't known otherwise.
    ZIRK_RESULT scheduleInsideLatestEntry(ClockTime localHorizon);
    void skipWholeRounds(); // skips entries that are over already, if the playlist starts very late
    // Schedules the next entries, one after the other, up to the local clock `localHorizon`.
    ZIRK_RESULT scheduleSequence(ClockTime localHorizon);

    int32_t mEntriesLeft = 0;    // how many entries follow the latest one, or InstrumentModel::kEndless
    int mLatestEntryIndex = -1;  // index of the entry that was scheduled last; -1: none
    int mFailedEntries = 0;      // entries in a row that could not play
    int mSkippedEntries = 0;     // entries in a row that were over before they could begin
    double mFirstSkippedEnd = 0; // local clock at which the first skipped entry ended
    // Where the playlist is heard, relative to the event; angles in degrees.
    float mAzimuth = 0, mElevation = 0, mDistance = 0;
    ZIRK_3D_ATTRIBUTES m3DAttributes = kDefaultPosition; // the event's position
};

// Starts (spawns) entries at random times, or on a musical grid.
class ScattererInstrumentInstance final : public PlaylistInstrumentInstance
{
public:
    using PlaylistInstrumentInstance::PlaylistInstrumentInstance;
    ZIRK_RESULT set3DAttributes(const ZIRK_3D_ATTRIBUTES &attributes) override
    {
        return mChildren.set3DAttributes(attributes);
    }

private:
    ZIRK_RESULT resetOwnProperties() override;
    ZIRK_RESULT startPlaylist(const InstrumentStart &start) override;
    ZIRK_RESULT scheduleEntriesUpTo(ClockTime parentClock) override;
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, ClockTime changeClock, float value) override;
    // Call `addSpawnTime` with the parent clock of each entry that must begin before `until`. `stopsThere`: the
    // scatterer stops at `until`.
    template <class Add> void findSpawnTimesByInterval(ClockTime until, Add addSpawnTime);
    template <class Add> void findSpawnTimesOnGrid(ClockTime until, bool stopsThere, Add addSpawnTime);
    ClockTime toEventClock(ClockTime parentClock, bool isStartOrStop) const;
    ZIRK_RESULT spawn(ClockTime parentClock); // chooses an entry, and starts it at `parentClock` if there is room
    bool isEndless() const { return mSpawnLimit >= ScattererInstrumentModel::kUnlimitedSpawnCount; }
    bool isCountReached() const { return !isEndless() && mSpawnedEntries >= mSpawnLimit; } // no further entry may start
    const ScattererInstrumentModel &scatterer() const { return static_cast<const ScattererInstrumentModel &>(mModel); }

    ClockTime mSpawnedUpTo = 0;     // parent clock up to which entries are scheduled
    ClockTime mGridSpawnedUpTo = 0; // event clock up to which entries are scheduled on a grid
    double mSecondsToNext = 0;      // time from mSpawnedUpTo to the next entry, in seconds at a rate of 100 %
    // On a grid, each grid point adds the spawn rate to this sum: 1 for 100 %. While the sum is 1 or more, an entry
    // starts, and 1 is subtracted.
    double mSpawnRateSum = 0;
    float mSpawnRate = 100;      // percent
    int32_t mSpawnLimit = 0;     // how many entries the scatterer starts; from kUnlimitedSpawnCount on: no limit
    int32_t mSpawnedEntries = 0; // how many entries have been started
};
