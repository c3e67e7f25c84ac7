// The voice of a stream. The channel's own voice, called the ring voice here, plays a small ring buffer of samples in a
// loop, and the stream thread keeps the ring filled. This class controls the ring voice, and turns the samples it has
// consumed into a position in the stream.
//
// Places in the ring never wrap: they keep counting up when playback returns to the ring's start. The ring voice is at
// one place, and the ring is filled up to another, which is at most one ring length ahead. On an underrun the voice
// plays silence, and its position keeps moving.
//
// Host threads hold the API lock. CRIT_STREAM_CHANNEL guards what the stream thread and the background threads use too;
// CRIT_STREAM_UPDATE, which is taken first, guards the ring and the stream's codec.
#pragma once
#include "channel/channelreal.h"
#include "channel/streamplace.h"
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

    ZIRK_RESULT setVirtual(bool wanted) override;
    bool isVirtual() const override;
    ZIRK_RESULT setPaused(bool paused) override;
    ZIRK_RESULT isPlaying(bool *playing) override;

    ZIRK_RESULT setVolume(float volume) override;
    ZIRK_RESULT setFrequency(float frequency) override;
    ZIRK_RESULT setReverbWet(int instance, float wet) override;
    ZIRK_RESULT setMode(unsigned int mode) override;

    ZIRK_RESULT setPosition(uint64_t position) override;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT getPosition(uint64_t *position) override;
    ZIRK_RESULT setLoopPoints(LoopPoints points) override;
    ZIRK_RESULT setLoopCount(int count) override;
    int getLoopCount() const override;

    // Refills the ring by what was consumed since the last call. The caller holds CRIT_STREAM_UPDATE.
    ZIRK_RESULT updateStream();
    // Is the ring so short that it must be refilled after each block of the mixer?
    bool hasShortRing() const;
    // Is the stream silent only because of a seek in the background? False if the data comes from a server or from the
    // host, as such a seek may take any time.
    bool isWaitingForSeek() const;
    // Called on a background thread.
    ZIRK_RESULT finishSeek() override;
    ZIRK_RESULT finishRefill() override;
    bool isRefillPending() const override { return mRingState == RingState::Stale; }
    ZIRK_RESULT setMusicSpeed(SoundI &sound, float speed, double factor) override;
    void destroy() override;

    ChannelSoftware *mRingVoice = nullptr; // the channel's own voice; null while nothing plays
    uint32_t mLastRound = 0; // last SystemI::mRefillRound in which the stream was refilled; under CRIT_STREAM_LIST

private:
    // Why the stream waits, apart from a pause.
    enum class WaitReason : uint8_t
    {
        None,
        Seek,  // for its seek in the background
        Layers // for other streams that are layers of the same song and still seek; its own seek is done
    };
    // What the ring holds, from good to bad.
    enum class RingState : uint8_t
    {
        Valid,    // the samples that are played next
        Underrun, // the same with a gap, because the file had no data in time
        Stale,    // samples that must not be played any more, for example after a change of the loop
        Off       // nothing of use: the voice is virtual, and the stream is not decoded
    };

    Stream *stream() const;
    Stream *playedStream() const; // null once it has been stopped; takes CRIT_STREAM_CHANNEL
    ZIRK_RESULT moveWithinRing(Stream &stream, uint32_t position, bool *moved);
    ZIRK_RESULT seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit);
    void joinLayerGroup();
    bool waitsForLayers() const;
    bool isAnyLayerSeeking(bool orPaused) const;
    ZIRK_RESULT startLayers();

    // channelstream_ring.cpp
    ZIRK_RESULT measureRingPlace(const Stream &stream, uint64_t *place) const;
    StreamPlace lastPosition() const;
    StreamPlace positionAt(const Stream &stream, uint64_t inRing) const;
    bool waitsForData(const Stream &stream) const;
    ZIRK_RESULT updatePosition(const Stream &stream);
    ZIRK_RESULT updateProgress();
    void restartRing(const Stream &stream, uint64_t place, uint32_t position);
    void degradeRing(RingState state);
    void markRingValid();
    uint64_t ringEndFrame(const Stream &stream, uint32_t position) const;
    uint32_t framesAhead(const Stream &stream, uint32_t position) const;
    bool hasHalfRingAhead(const Stream &stream, uint32_t position) const;
    bool isRingStillValid(const Stream &stream);
    bool refillsInBackground(const Stream &stream) const;
    ZIRK_RESULT refill(Stream &stream);
    ZIRK_RESULT refillAfterChange(Stream &stream);
    ZIRK_RESULT replaceConsumed(Stream &stream, SystemCrit &lock);
    ZIRK_RESULT updateLikeSample(const Stream &stream, uint64_t position);
    bool adoptSoundLoop(const Stream &stream);
    void correctLoopEnd(LoopPoints guessed, LoopPoints learned);
    bool hasReachedEnd(const Stream &stream) const;
    ZIRK_RESULT endPlay();
    ZIRK_RESULT endWithError(Stream &stream, ZIRK_RESULT result);

    // Once a play has started, these fields only change under CRIT_STREAM_CHANNEL.
    WaitReason mWaitReason = WaitReason::None;
    Relaxed<RingState> mRingState = RingState::Valid;
    // The ring holds the whole stream and plays like a sample; may be read with the API lock alone.
    bool mFitsIntoRing = false;
    Loop mSoundLoop;         // loop of the stream's sound when last compared
    uint32_t mPlayCount = 0; // counts plays: shows the stream thread whether a new one began while it held no lock
    // Place of the ring voice in the ring when last measured; mPosition is the position in the stream there.
    uint64_t mRingPlace = 0;
    // mPosition stays at 0 until the voice reaches this place in the ring. This is needed when the host makes a song
    // faster near its beginning: the ring still holds more samples, decoded at the old speed, than the same part of the
    // song has at the new speed.
    uint64_t mZeroPositionUntil = 0;
    uint64_t mLastRefillPlace = 0;    // mRingPlace at the last refill
    uint64_t mPositionBeforeSeek = 0; // mPosition before the seek in the background

    // When the host last moved the stream, or unpaused it while other layers of its song were seeking: as the system's
    // update count, and as a time. The count is 0 for a stream with a planned start or end, which waits for no layers.
    uint32_t mLayerGroup = 0;
    uint32_t mLayerGroupMs = 0;
};
