// The voice of a stream. The stream thread decodes the stream into a small ring buffer of samples (the ring). The
// channel's own voice, called the ring voice here, plays the ring in an endless loop. This class controls the ring
// voice, and computes the position in the stream from the position of the ring voice.
//
// A "place" in the ring is a frame number that doesn't start again at 0 when playback returns to the start of the ring.
// So of two places, the larger one is always played later. The ring voice is at one place (mRingPlace), and the ring is
// filled up to another (mFilledTo), which is at most one ring length ahead. On an underrun the ring voice plays
// silence, and its place still moves on, except for streams that must wait for the data (Stream::waitsOnUnderrun).
//
// Host threads call this class under the API lock. CRIT_STREAM_CHANNEL guards the fields that the stream thread and the
// background threads also use. CRIT_STREAM_UPDATE guards the ring and the stream's codec. A thread that needs both
// locks enters CRIT_STREAM_UPDATE first.
#pragma once
#include "channel/channelreal.h"
#include "channel/streamposition.h"
#include "sound/player.h"

class ChannelSoftware;
class Stream;
class SystemCrit;

class ChannelStream final : public ChannelReal, public StreamVoice, public ListNode<ChannelStream>
{
public:
    explicit ChannelStream(SystemCore *system) { mSystem = system; }
    ~ChannelStream() override;

    bool isStream() const override { return true; }
    ZIRK_RESULT alloc(SoundI *sound) override;
    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;

    ZIRK_RESULT setVirtual(bool makeVirtual) override;
    bool isVirtual() const override;
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT isPlaying(bool *playing) override;

    ZIRK_RESULT setMode(unsigned int mode) override;

    ZIRK_RESULT setPosition(uint64_t position) override;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint64_t *position) override;
    ZIRK_RESULT setLoopPoints(LoopPoints points) override;
    ZIRK_RESULT setLoopCount(int count) override;
    int getLoopCount() const override;

    // Called again and again by the stream thread: refills the part of the ring that was played since the last call,
    // and notices the end of the stream. The caller holds CRIT_STREAM_UPDATE.
    ZIRK_RESULT updateStream();
    // Whether the ring is so short that it must be refilled after each mixer block.
    bool hasShortRing() const;
    // Whether the stream is silent only because of a seek in the background. Always false if the data comes from a
    // server or from the host: such a seek may take very long, and nobody should wait for it.
    bool isWaitingForSeek() const;
    // Called on a background thread: finishSeek() does the seek for which the stream waits, finishRefill() fills a
    // stale ring.
    ZIRK_RESULT finishSeek() override;
    ZIRK_RESULT finishRefill() override;
    bool isRefillPending() const override { return mRingState == RingState::Stale; }
    ZIRK_RESULT setMusicSpeed(SoundI &sound, float speed, double factor) override;
    void destroy() override;

    ChannelSoftware *mRingVoice = nullptr; // the channel's own voice; null while nothing plays
    uint32_t mLastRound = 0; // last SystemI::mRefillRound that refilled the stream; guarded by CRIT_STREAM_LIST

private:
    // Why the stream doesn't play, apart from a pause.
    enum class WaitReason : uint8_t
    {
        None,
        Seek,  // a background thread is still seeking in this stream
        Layers // the stream is ready, but waits for other layers of the same song: see joinLayerGroup()
    };
    // What the ring contains, from best to worst.
    enum class RingState : uint8_t
    {
        Valid,    // the samples that must be played next
        Underrun, // the same, but some are missing, because the file had no data in time
        Stale,    // samples that must not be played any more, for example after a change of the loop
        Off       // nothing: the voice is virtual, and the stream is not decoded
    };

    Stream *stream() const;
    Stream *playedStream() const; // like stream(), but null if the voice was stopped; takes CRIT_STREAM_CHANNEL
    // Sets the position without a seek, if the ring already contains this position. Otherwise sets `*hasMoved` to
    // false.
    ZIRK_RESULT moveWithinRing(Stream &stream, uint32_t position, bool *hasMoved);
    ZIRK_RESULT seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit);
    void joinLayerGroup();
    bool waitsForLayers() const; // whether the stream must still wait for other layers of its song
    // Whether a layer of the same song still seeks. Paused layers only count if `includePaused` is true.
    bool isAnyLayerSeeking(bool includePaused) const;
    ZIRK_RESULT startLayers();

    // --- The functions from here to endWithError() are in channelstream_ring.cpp.

    // Measures the present place of the ring voice.
    ZIRK_RESULT measureRingPlace(const Stream &stream, uint64_t *place) const;
    StreamPosition measuredPosition() const; // the position that was last measured
    // Converts a place in the ring to the position in the stream.
    StreamPosition positionAt(const Stream &stream, uint64_t ringPlace) const;
    // Whether the position stops on an underrun until data arrives.
    bool waitsForData(const Stream &stream) const;
    // Measures the position, and stores it in mPosition and mRingPlace.
    ZIRK_RESULT updatePosition(const Stream &stream);
    // Like updatePosition(), but also ends the play if the stream has reached its end.
    ZIRK_RESULT updatePositionOrEndPlay();
    // Called when the whole ring has been filled: stores where playback begins. The next sample to be played is at
    // `place` in the ring, and at `position` in the stream.
    void markRingFilled(const Stream &stream, uint64_t place, uint32_t position);
    // Sets mRingState, unless the present state is already worse.
    void setRingStateIfWorse(RingState state);
    void markRingValid();
    // The frame of the stream up to which the ring is filled, if playback is at `position`.
    uint64_t ringEndFrame(const Stream &stream, uint32_t position) const;
    // The number of frames in the ring that are still to be played, if playback is at `position`.
    uint32_t continuousFramesAhead(const Stream &stream, uint32_t position) const;
    bool hasHalfRingAhead(const Stream &stream, uint32_t position) const;
    bool isRingStillValid(const Stream &stream);
    bool refillsInBackground(const Stream &stream) const;
    ZIRK_RESULT refill(Stream &stream);
    ZIRK_RESULT refillAfterChange(Stream &stream); // called when the loop or speed has changed
    ZIRK_RESULT overwritePlayedSamples(Stream &stream, SystemCrit &lock);
    ZIRK_RESULT updateStreamThatFits(const Stream &stream, uint64_t position); // for a stream that fits into the ring
    // If the host has changed the loop on the sound instead of the channel, copies this loop to the channel and returns
    // true.
    bool adoptSoundLoop(const Stream &stream);
    // Called when the real length of the stream, and so of its loop, has replaced a guessed one.
    void correctLoopEnd(LoopPoints guessedLoop, LoopPoints realLoop);
    bool hasReachedEnd(const Stream &stream) const;
    ZIRK_RESULT endPlay();
    ZIRK_RESULT endWithError(Stream &stream, ZIRK_RESULT result);

    // From alloc() on, these fields only change under CRIT_STREAM_CHANNEL.
    WaitReason mWaitReason = WaitReason::None;
    Relaxed<RingState> mRingState = RingState::Valid;
    // The stream is so short that the ring contains all of it, and plays like a sample. Threads that hold the API lock
    // may read this without CRIT_STREAM_CHANNEL.
    bool mFitsIntoRing = false;
    Loop mLastSoundLoop; // the loop of the Stream object when last read, to notice changes by the host
    // Counts the plays. So a thread that released the lock for a while can see that another play has begun.
    uint32_t mPlayCount = 0;
    // The place of the ring voice when last measured. mPosition is the position in the stream at the same moment.
    uint64_t mRingPlace = 0;
    // mPosition stays at 0 until the ring voice reaches this place. Needed when the host makes a song faster near its
    // beginning: the ring still contains samples that were decoded at the old speed, and there are more of them than
    // this part of the song has at the new speed.
    uint64_t mZeroPositionUntil = 0;
    uint64_t mLastRefillPlace = 0;    // mRingPlace at the last refill
    uint64_t mPositionBeforeSeek = 0; // mPosition before the present seek in the background: restored if the seek fails

    // Streams with the same number are layers of one song: see joinLayerGroup(). 0 for a stream that waits for no
    // others.
    uint32_t mLayerGroup = 0;
    uint32_t mLayerGroupMs = 0; // time at which the stream joined the group
};
