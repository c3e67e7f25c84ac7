// Chooses which entry of a playlist plays next: in order, at random, or shuffled. The playlist's play mode decides how.
// The mode also decides whether all events share one PlaylistOrder, or each event instance has its own.
#pragma once
#include "container/map.h"
#include "model/instrument.h"

class HotSwapLookup;
class PlaybackCore;

class PlaylistOrder : public RefCounted
{
public:
    PlaylistOrder(PlaybackCore &core, const PlaylistInstrumentModel &playlist) : mCore(core), mPlaylist(playlist) {}
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

    // Whether all events share one order for this playlist.
    static bool isShared(const PlaylistInstrumentModel &playlist)
    {
        return playlist.mPlayMode != PlaylistPlayMode::SequentialLocalReset &&
               playlist.mPlayMode != PlaylistPlayMode::SequentialLocal;
    }
    const PlaylistInstrumentModel &playlist() const { return mPlaylist; }

    // Chooses the next entry and returns its index. -1 if the playlist is empty or its play mode is unknown.
    int chooseNextEntry();
    // Called by chooseNextEntry, and when an entry continues after a halt without a new choice.
    void recordSelection(int index);
    // Called when entries that were chosen will not be heard: those after the entry `continueAfter`, up to the entry
    // `lastCancelled`. The next choice of a playlist that plays in order is then the entry after `continueAfter`. Does
    // nothing for other playlists, or if another entry has been chosen after `lastCancelled`.
    void undoSelections(int continueAfter, int lastCancelled);
    int lastChosenEntry() const { return mLastChosenEntry; } // index of the entry that was chosen last; -1: none
    void onEventStopped()
    {
        if (mPlaylist.mPlayMode == PlaylistPlayMode::SequentialLocalReset)
            mLastChosenEntry = mLastChosenAudibleEntry = -1;
    }

private:
    // Each entry of a shuffled playlist has a card. In each round, the entry with the smallest weight plays once, an
    // entry with twice this weight plays twice, and so on. A new round begins when no card has any weight left.
    struct Card
    {
        // What is left of the entry's weight in this round. Each play subtracts the smallest weight.
        float weight;
        // Added to `weight` after another entry has played, so that an entry doesn't play twice in a row, or again
        // after a mere silence.
        float postponedWeight;
        bool isSilence;
    };

    // Return the index of an entry that is chosen at random, or -1 if no entry has a weight.
    template <class Entries> int drawByWeight(const Entries &entries);
    int drawCard();

    void beginRound(); // gives the cards their weights again

    PlaybackCore &mCore;
    const PlaylistInstrumentModel &mPlaylist;
    const ModelReference mModelReference{&mPlaylist};
    DynamicArray<Card> mCards; // one for each entry; empty if the playlist is not shuffled
    float mSmallestWeight = 0; // of all entries that have a weight
    // Index of the entry that was chosen last, and in shuffled playlists, of the last one that isn't silence; -1: none.
    int mLastChosenEntry = -1;
    int mLastChosenAudibleEntry = -1;
};

// The orders of an event's own playlists, or of the playlists whose order all events share.
class PlaylistOrders
{
public:
    ~PlaylistOrders();
    ZIRK_RESULT getOrCreate(PlaybackCore &core, const PlaylistInstrumentModel &playlist, PlaylistOrder **order);
    void remove(const ZIRK_GUID &playlist); // called when the playlist is unloaded
    void onEventStopped();
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup);

private:
    Map<ZIRK_GUID, PlaylistOrder *> mOrders;
};
