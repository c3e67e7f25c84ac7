// The voice of a stream. It drives the channel's own voice over a small ring of samples that the stream thread keeps
// filled, and turns what that voice has consumed into the position in the stream.
//
// Places in the ring are counted on from turn to turn: the voice is at one, and the ring is filled up to another, never
// more than its length ahead. What is missing there when the voice comes to it is silence, and time goes on.
//
// Host threads hold the API lock. What the stream thread and the background threads touch too is guarded by
// CRIT_STREAM_CHANNEL; the ring and the stream's codec by CRIT_STREAM_UPDATE, which is taken first.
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

    // In CRIT_STREAM_UPDATE: refills the ring by what was consumed since the last call.
    ZIRK_RESULT updateStream();
    // Must it be refilled after each block that the mixer takes?
    bool hasShortRing() const;
    // Would it be heard if it did not seek in the background? Servers and hosts, which may take any time, don't count.
    bool isHeldUpBySeek() const;
    // On a background thread.
    ZIRK_RESULT finishSeek() override;
    ZIRK_RESULT finishRefill() override;
    bool isRefillPending() const override { return mSupply == Supply::Stale; }
    ZIRK_RESULT setMusicSpeed(SoundI &sound, float speed, double factor) override;
    void destroy() override;

    ChannelSoftware *mDriven = nullptr; // the channel's own voice; null while nothing plays
    uint32_t mLastRound = 0;            // CRIT_STREAM_LIST: of SystemI::refillStreams that has waited for it

private:
    // What holds it back, beside a pause.
    enum class Hold : uint8_t
    {
        None,
        Seek,  // in the background
        Layers // it is in its place, and waits for the other layers of its song
    };
    // What its ring has, the worst last.
    enum class Supply : uint8_t
    {
        Flows, // what comes next
        Late,  // a gap in that: the file had nothing in time
        Stale, // something else
        Off    // nothing that matters: the voice is virtual
    };

    Stream *stream() const;
    Stream *playedStream() const; // null once it has been stopped; takes CRIT_STREAM_CHANNEL
    ZIRK_RESULT moveWithinRing(Stream &stream, uint32_t position, bool *moved);
    ZIRK_RESULT seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit);
    void joinFrame();
    bool waitsForLayers() const;
    bool isAnyLayerSeeking(bool orPaused) const;
    ZIRK_RESULT goOnWithLayers();

    // channelstream_ring.cpp
    ZIRK_RESULT measure(const Stream &stream, uint64_t *place) const;
    StreamPlace here() const;
    StreamPlace placeAt(const Stream &stream, uint64_t inRing) const;
    bool waitsForData(const Stream &stream) const;
    ZIRK_RESULT followPosition(const Stream &stream);
    ZIRK_RESULT followVoice();
    void restartRing(const Stream &stream, uint64_t place, uint32_t position);
    void worsen(Supply supply);
    void recover();
    uint64_t readTo(const Stream &stream, uint32_t position) const;
    uint32_t framesAhead(const Stream &stream, uint32_t position) const;
    bool isAhead(const Stream &stream, uint32_t position) const;
    bool hasWhatFollows(const Stream &stream);
    bool refillsInBackground(const Stream &stream) const;
    ZIRK_RESULT refill(Stream &stream);
    ZIRK_RESULT decodeAgain(Stream &stream);
    ZIRK_RESULT replaceConsumed(Stream &stream, SystemCrit &lock);
    ZIRK_RESULT followSample(const Stream &stream, uint64_t position);
    bool followSound(const Stream &stream);
    void learnLoopEnd(LoopPoints guessed, LoopPoints learned);
    bool isOver(const Stream &stream) const;
    ZIRK_RESULT finish();
    ZIRK_RESULT giveUp(Stream &stream, ZIRK_RESULT result);

    // Once the stream thread may see it, all that follows changes under CRIT_STREAM_CHANNEL.
    Hold mHold = Hold::None;
    Relaxed<Supply> mSupply = Supply::Flows;
    bool mIsWhole = false; // the ring has all of the stream, and plays like a sample; the API lock is enough to read it
    Loop mSoundLoop;       // as the sound had it when last seen
    uint32_t mPlay = 0;    // which play this is: the stream thread may come back to another
    uint64_t mPlace = 0;   // in the ring, of the driven voice, as last seen: there it was at mPosition of the stream
    // Until this place in the ring mPosition stands at 0: more of a song was decoded than its new time has.
    uint64_t mStandsUntil = 0;
    uint64_t mLastLook = 0;   // mPlace, when the ring was last refilled
    uint64_t mSoughtFrom = 0; // mPosition, before a seek in the background

    // When the host last moved it, or let it go on while its layers seek.
    uint32_t mFrame = 0; // by the system's updates; 0 when it has a time of its own
    uint32_t mMovedMs = 0;
};
