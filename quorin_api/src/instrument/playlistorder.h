// Which entry of a playlist comes next: in order, by chance, or shuffled. By its play mode a playlist has one order for
// the whole runtime, or one for each event instance.
#pragma once
#include "model/instrument.h"

class HotSwapLookup;
class PlaybackCore;

class SequentialPlaylistOrder : public Holdable
{
public:
    SequentialPlaylistOrder(PlaybackCore &core, const PlaylistInstrumentModel &playlist)
        : mCore(core), mPlaylist(playlist)
    {
    }
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    static bool isShared(const PlaylistInstrumentModel &playlist)
    {
        return playlist.mPlayMode != PlaylistPlayMode::SequentialLocalReset &&
               playlist.mPlayMode != PlaylistPlayMode::SequentialLocal;
    }
    const PlaylistInstrumentModel &playlist() const { return mPlaylist; }

    // -1 when the playlist is empty, or broken.
    int getNextEntry();
    void recordSelection(int index);
    // Takes back entries that were chosen after `previous`, if `last` is the latest of them, as they are not heard. A
    // playlist that plays in order continues there.
    void undoSelections(int previous, int last);
    int previousEntry() const { return mPrevious; }
    void onEventStopped()
    {
        if (mPlaylist.mPlayMode == PlaylistPlayMode::SequentialLocalReset)
            mPrevious = mLastAudible = -1;
    }

private:
    // In each round a shuffle plays an entry as often as its weight contains the smallest weight.
    struct Card
    {
        float weight;   // left in this round
        float heldBack; // kept back until another entry has played
        bool isSilence;
    };

    template <class Entries> int drawByWeight(const Entries &entries);
    int shuffle();
    void beginRound();

    PlaybackCore &mCore;
    const PlaylistInstrumentModel &mPlaylist;
    const HeldModel mHeld{&mPlaylist};
    DynamicArray<Card> mCards;
    float mSmallestWeight = 0;
    int mPrevious = -1;
    int mLastAudible = -1;
};
