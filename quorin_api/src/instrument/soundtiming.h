// How long a sound lasts, and when it ends. Nothing here knows of channels.
#pragma once
#include "instrument/instrument.h"
#include "playback/resource.h"

#include <limits>

// How far a sound is when it begins somewhere in the middle, and how long it still lasts. Positions and lengths count
// in samples of the sound, unless something else is said.
struct SoundTiming
{
    uint32_t position = 0;
    int32_t loopCount = 0; // returns that are left, or InstrumentModel::kEndless

    // Passes the loop as often as the offset reaches over it.
    static SoundTiming from(const ResourceInfo &info, uint64_t offset, int32_t loopCount);
    // To the natural end; an endless loop counts as left now.
    uint64_t samplesLeft(const ResourceInfo &info) const;
};

// Where a sound ends: by itself, or where it is asked to. There it is cut off, or else it plays out: to its own end,
// and an endless loop leaves with the pass that it is in. Clocks are those of the group that it plays in.
class SoundEnd
{
public:
    void ask(ClockTime clock, bool cut)
    {
        mAsked = clock;
        mIsCut = cut;
        mIsJoined = false;
    }
    ClockTime asked() const { return mAsked; } // 0: nobody has
    bool isCut() const { return mAsked && mIsCut; }

    // It goes on from that clock, at that pace: clocks for each of its samples, 0 when it stands still. Positions are
    // whole samples, so what is measured at its start is exact, and holds as long as the pace does.
    void measure(double clock, const SoundTiming &timing, const ResourceInfo &info, double pace);
    void forget() { mIsMeasured = false; }
    void keepAt(double pace) { mIsMeasured &= pace == mPace; }
    bool isMeasured() const { return mIsMeasured; }

    // It comes to its own end where it is asked to, but for what rounding leaves: that belongs to what begins there.
    bool isPunctual() const;
    // The clock at which its channel stops; 0: not yet known, or never.
    ClockTime stop() const;
    bool couldGoOn() const;           // it is cut off before its own end
    bool goesRound() const;           // where a pass of its endless loop ends
    void join() { mIsJoined = true; } // the next one goes on from there
    bool fades() const { return couldGoOn() && !mIsJoined; }
    // When the next sound may follow. `Unknown` also for what never ends.
    EndTime time() const;

private:
    static constexpr double kNever = std::numeric_limits<double>::infinity();
    double own() const;

    ClockTime mAsked = 0;
    bool mIsCut = false;
    bool mIsJoined = false;
    bool mIsMeasured = false;
    double mPace = 0;
    double mLast = kNever; // its own end if it doesn't return to an endless loop any more
    double mLoopEnd = 0;   // of the pass that it is in
    double mPass = 0;      // how long each lasts; 0: no endless loop
};
