#include "instrument/playlistorder.h"
#include "model/registry.h"
#include "playback/playbackcore.h"

#include <cfloat>

ZIRK_RESULT PlaylistOrder::init()
{
    if (mPlaylist.mPlayMode != PlaylistPlayMode::Shuffle)
        return ZIRK_OK;
    ZIRK_TRY(mCards.reserve(mPlaylist.mEntries.count()));
    mSmallestWeight = FLT_MAX;
    for (const PlaylistEntry &entry : mPlaylist.mEntries)
    {
        const InstrumentModel *instrument = mCore.mLookup->get(entry.instrument);
        ZIRK_TRY(mCards.pushBack({entry.weight, 0, instrument && instrument->mType == ModelType::SilenceInstrument}));
        if (entry.weight > 0)
            mSmallestWeight = std::min(mSmallestWeight, entry.weight);
    }
    return ZIRK_OK;
}

int PlaylistOrder::chooseNextEntry()
{
    const int count = mPlaylist.mEntries.count();
    if (count == 0)
        return -1;
    // With the mode Once, an entry is chosen only one time, and always plays from then on.
    if (mPlaylist.mSelectionMode == PlaylistSelectionMode::Once && mLastChosenEntry >= 0)
        return mLastChosenEntry < count ? mLastChosenEntry : -1;
    int index = -1;
    switch (mPlaylist.mPlayMode)
    {
    case PlaylistPlayMode::SequentialLocalReset:
    case PlaylistPlayMode::SequentialGlobal:
    case PlaylistPlayMode::SequentialLocal:
        index = (mLastChosenEntry + 1) % count;
        break;
    case PlaylistPlayMode::Random:
        index = count > 1 ? drawByWeight(mPlaylist.mEntries) : 0;
        break;
    case PlaylistPlayMode::Shuffle:
        index = drawCard();
        break;
    default:
        ZIRK_CHECK_TEXT(false, "playlist->playMode() != PlaylistPlayMode_Undefined");
        return -1;
    }
    index = std::max(index, 0); // if no entry has a weight, the first one plays
    recordSelection(index);
    return index;
}

void PlaylistOrder::recordSelection(int index)
{
    mLastChosenEntry = index;
    if (index < mCards.count() && !mCards[index].isSilence)
        mLastChosenAudibleEntry = index;
}

void PlaylistOrder::undoSelections(int continueAfter, int lastCancelled)
{
    const PlaylistPlayMode mode = mPlaylist.mPlayMode;
    const bool playsInOrder = mode != PlaylistPlayMode::Random && mode != PlaylistPlayMode::Shuffle;
    if (playsInOrder && mPlaylist.mSelectionMode != PlaylistSelectionMode::Once && lastCancelled == mLastChosenEntry)
        mLastChosenEntry = continueAfter;
}

template <class Entries> static float totalWeight(const Entries &entries)
{
    float total = 0;
    for (const auto &entry : entries)
        total += std::max(entry.weight, 0.0f);
    return total;
}

template <class Entries> int PlaylistOrder::drawByWeight(const Entries &entries)
{
    float weightLeft = mCore.random(0, totalWeight(entries));
    int chosen = -1;
    for (int i = 0; i < entries.count(); ++i)
        if (entries[i].weight > 0)
        {
            chosen = i; // if `weightLeft` stays above 0 because of rounding errors, the last entry is chosen
            weightLeft -= entries[i].weight;
            if (weightLeft <= 0)
                break;
        }
    return chosen;
}

// Begins a new round: each card gets the weight of its entry again. If all weights are equal, each entry plays once in
// a round, and the entry that has just played can't be the first. Otherwise, that entry plays one time less.
void PlaylistOrder::beginRound()
{
    const auto &entries = mPlaylist.mEntries;
    // Entries without a weight never play. So all others play as if these entries did not exist.
    bool haveEqualWeights = true;
    int playingCards = 0, audibleCards = 0;
    for (int i = 0; i < mCards.count(); ++i)
        if (entries[i].weight > 0)
        {
            haveEqualWeights &= entries[i].weight == mSmallestWeight;
            ++playingCards;
            audibleCards += !mCards[i].isSilence;
        }
    for (int i = 0; i < mCards.count(); ++i)
    {
        Card &card = mCards[i];
        card.weight += entries[i].weight;
        const bool hasJustPlayed = i == mLastChosenEntry && playingCards > 1;
        const bool hasPlayedBeforeSilence = i == mLastChosenAudibleEntry && audibleCards > 1;
        if (haveEqualWeights && (hasJustPlayed || hasPlayedBeforeSilence))
            card.postponedWeight = std::exchange(card.weight, 0.0f);
        else if (hasJustPlayed)
            card.weight -= mSmallestWeight;
    }
}

// Returns the index of a random card.
int PlaylistOrder::drawCard()
{
    for (int i = 0; i < mCards.count(); ++i)
        if (i != mLastChosenEntry && i != mLastChosenAudibleEntry)
            mCards[i].weight += std::exchange(mCards[i].postponedWeight, 0.0f);
    if (totalWeight(mCards) <= 0)
        beginRound();
    const int chosen = drawByWeight(mCards);
    if (chosen >= 0)
        mCards[chosen].weight -= mSmallestWeight;
    return chosen;
}

// --- PlaylistOrders. Playlists that still play keep their order alive.

PlaylistOrders::~PlaylistOrders()
{
    for (auto order = mOrders.begin(); order.isValid(); order.advance())
        deleteWhenUnused(order->value);
}

ZIRK_RESULT PlaylistOrders::getOrCreate(PlaybackCore &core, const PlaylistInstrumentModel &playlist,
                                        PlaylistOrder **order)
{
    *order = mOrders.get(playlist.mID);
    if (*order)
        return ZIRK_OK;
    Owned<PlaylistOrder> created = make<PlaylistOrder>(core, playlist);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    ZIRK_TRY(created->init());
    ZIRK_TRY(mOrders.insert(playlist.mID, created.get()));
    *order = created.release();
    return ZIRK_OK;
}

void PlaylistOrders::remove(const ZIRK_GUID &playlist)
{
    if (auto order = mOrders.find(playlist); order.isValid())
    {
        deleteWhenUnused(order->value);
        order.removeAndAdvance();
    }
}

void PlaylistOrders::onEventStopped()
{
    for (auto order = mOrders.begin(); order.isValid(); order.advance())
        order->value->onEventStopped();
}
