#include "instrument/playlistorder.h"
#include "model/registry.h"
#include "playback/playbackcore.h"

#include <cfloat>

ZIRK_RESULT SequentialPlaylistOrder::init()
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

int SequentialPlaylistOrder::getNextEntry()
{
    const int count = mPlaylist.mEntries.count();
    if (count == 0)
        return -1;
    if (mPlaylist.mSelectionMode == PlaylistSelectionMode::Once && mPrevious >= 0)
        return mPrevious < count ? mPrevious : -1;
    int index = -1;
    switch (mPlaylist.mPlayMode)
    {
    case PlaylistPlayMode::SequentialLocalReset:
    case PlaylistPlayMode::SequentialGlobal:
    case PlaylistPlayMode::SequentialLocal:
        index = (mPrevious + 1) % count;
        break;
    case PlaylistPlayMode::Random:
        index = count > 1 ? chooseByWeight() : 0;
        break;
    case PlaylistPlayMode::Shuffle:
        index = shuffle();
        break;
    default:
        ZIRK_CHECK_TEXT(false, "playlist->playMode() != PlaylistPlayMode_Undefined");
        return -1;
    }
    recordSelection(index);
    return index;
}

void SequentialPlaylistOrder::recordSelection(int index)
{
    mPrevious = index;
    if (index < mCards.count() && !mCards[index].isSilence)
        mLastAudible = index;
}

int SequentialPlaylistOrder::chooseByWeight()
{
    float total = 0;
    for (const PlaylistEntry &entry : mPlaylist.mEntries)
        total += std::max(entry.weight, 0.0f);
    float rest = mCore.random(0, total);
    int chosen = 0;
    for (int i = 0; i < mPlaylist.mEntries.count(); ++i)
        if (const float weight = mPlaylist.mEntries[i].weight; weight > 0)
        {
            chosen = i; // rounding may leave something at the end
            rest -= weight;
            if (rest <= 0)
                break;
        }
    return chosen;
}

float SequentialPlaylistOrder::weightLeft() const
{
    float total = 0;
    for (const Card &card : mCards)
        total += std::max(card.weight, 0.0f);
    return total;
}

// What has just played doesn't open the new round.
void SequentialPlaylistOrder::beginRound()
{
    const auto &entries = mPlaylist.mEntries;
    const bool areEqual = std::all_of(entries.begin(), entries.end(),
                                      [&](const PlaylistEntry &each) { return each.weight == entries[0].weight; });
    const auto audible = std::count_if(mCards.begin(), mCards.end(), [](const Card &card) { return !card.isSilence; });
    for (int i = 0; i < mCards.count(); ++i)
    {
        Card &card = mCards[i];
        card.weight += entries[i].weight;
        if (i == mPrevious && mCards.count() > 1)
            card.weight -= mSmallestWeight;
        else if (i == mLastAudible && areEqual && audible > 1)
            card.heldBack = std::exchange(card.weight, 0.0f);
    }
}

int SequentialPlaylistOrder::shuffle()
{
    for (int i = 0; i < mCards.count(); ++i)
        if (i != mPrevious && i != mLastAudible)
            mCards[i].weight += std::exchange(mCards[i].heldBack, 0.0f);
    if (weightLeft() <= 0)
        beginRound();
    float rest = mCore.random(0, weightLeft());
    int chosen = -1;
    for (int i = 0; i < mCards.count(); ++i)
        if (mCards[i].weight > 0)
        {
            chosen = i;
            rest -= mCards[i].weight;
            if (rest <= 0)
                break;
        }
    if (chosen < 0)
        return 0;
    mCards[chosen].weight -= mSmallestWeight;
    return chosen;
}
