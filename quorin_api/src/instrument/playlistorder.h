// Which entry of a playlist comes next: in order, at random, or shuffled. The play mode decides whether a playlist has
// one order for the whole runtime, or one for each event instance.
#pragma once
#include "model/instrument.h"

class HotSwapLookup;
class PlaybackCore;

class SequentialPlaylistOrder : public RefCounted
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

    // Chooses the next entry and returns its index. -1 if the playlist is empty or its play mode is unknown.
    int getNextEntry();
    void recordSelection(int index);
    // Undoes the selection of entries that will not be heard: those chosen after `previous`, up to `last`. A playlist
    // that plays in order then continues after `previous`. Does nothing if another entry has been chosen since.
    void undoSelections(int previous, int last);
    int previousEntry() const { return mPrevious; }
    void onEventStopped()
    {
        if (mPlaylist.mPlayMode == PlaylistPlayMode::SequentialLocalReset)
            mPrevious = mLastAudible = -1;
    }

private:
    // Each entry of a shuffled playlist has a card. In each round, an entry is played as many times as the smallest
    // weight fits into the entry's weight.
    struct Card
    {
        float weight;   // weight that is left in this round
        float heldBack; // weight that comes back when another entry has played
        bool isSilence;
    };

    template <class Entries> int drawByWeight(const Entries &entries);
    int shuffle();
    void beginRound();

    PlaybackCore &mCore;
    const PlaylistInstrumentModel &mPlaylist;
    const ModelReference mModelReference{&mPlaylist};
    DynamicArray<Card> mCards; // one for each entry; empty if the playlist is not shuffled
    float mSmallestWeight = 0;
    int mPrevious = -1;
    int mLastAudible = -1;
};
