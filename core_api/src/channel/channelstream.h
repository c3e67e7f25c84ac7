// The voice of a stream. It drives the channel's own voice over a small ring of samples that the stream thread keeps
// filled, and turns what that voice has consumed into the position in the stream.
//
// Host threads hold the API lock. What the stream thread and the background threads touch too is guarded by
// CRIT_STREAM_CHANNEL; the ring and the stream's codec by CRIT_STREAM_UPDATE, which is taken first.
#pragma once
#include "channel/channelreal.h"
#include "sound/player.h"

class ChannelSoftware;
class Stream;
class SystemCrit;

class ChannelStream final : public ChannelReal, public StreamVoice, public ListNode<ChannelStream>
{
public:
    explicit ChannelStream(SystemCore *system) { mSystem = system; }
    ~ChannelStream() override;

    // Where each play of a stream begins, in samples.
    static uint32_t startOf(const Stream &stream);

    bool isStream() const override { return true; }
    ZIRK_RESULT alloc(SoundI *sound) override;
    ZIRK_RESULT start() override;
    ZIRK_RESULT stop() override;

    ZIRK_RESULT setVirtual(bool wanted) override;
    ZIRK_RESULT isVirtual(bool *isVirtual) override;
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
    ZIRK_RESULT setLoopPoints(uint32_t start, uint32_t length) override;
    ZIRK_RESULT setLoopCount(int count) override;
    ZIRK_RESULT getLoopCount(int *count) override;

    // On the stream thread, in CRIT_STREAM_UPDATE: refills the ring by what was consumed since the last call.
    ZIRK_RESULT updateStream();
    // Must it be refilled after each block that the mixer takes?
    bool hasShortRing() const;
    // On a background thread.
    ZIRK_RESULT finishSeek(uint32_t position, ZIRK_TIMEUNIT unit) override;
    ZIRK_RESULT finishRefill() override;
    bool isRefillPending() const override { return has(kVoiceRefill); }
    void destroy() override;

    ChannelSoftware *mDriven = nullptr; // the channel's own voice; null while nothing plays

private:
    Stream *stream() const;
    ZIRK_RESULT moveStream(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT seek(Stream &stream, uint32_t position, ZIRK_TIMEUNIT unit);
    ZIRK_RESULT moveWithinRing(Stream &stream, uint32_t position, bool *moved);
    bool refillsInBackground(const Stream &stream) const;
    bool isAhead(const Stream &stream, uint32_t position) const;
    bool hasWhatFollows(const Stream &stream);
    ZIRK_RESULT refill(Stream &stream);
    ZIRK_RESULT decodeAgain(Stream &stream);
    ZIRK_RESULT followVoice();
    bool followSound(const Stream &stream);
    void learnLoopEnd(const Stream &stream, uint32_t lengthBefore);
    bool isThroughLoop(uint64_t position, int loopsLeft) const;
    uint32_t enterLoop(uint32_t position, int *loopsLeft) const;
    struct Played;
    ZIRK_RESULT measure(const Stream &stream, Played *played) const;
    uint64_t positionAfter(const Stream &stream, uint32_t consumed, int *loopsLeft) const;
    ZIRK_RESULT followPosition(const Stream &stream);
    void restartRing(uint32_t ringPosition, uint32_t position);
    ZIRK_RESULT followSample(const Stream &stream, uint64_t position);
    ZIRK_RESULT replaceConsumed(Stream &stream, SystemCrit &lock);
    void clearConsumed(const Stream &stream);
    ZIRK_RESULT giveUp(Stream &stream, ZIRK_RESULT result);
    ZIRK_RESULT finish(Stream &stream);

    int mSoundLoopCount = -1;       // as the sound has it, where mLoopCount counts down
    uint32_t mPlay = 0;             // which play this is: the stream thread may come back to another
    uint32_t mLastRingPosition = 0; // of the driven voice, as last seen
    uint32_t mLastTurns = 0;        // round the ring
    uint32_t mWritePosition = 0;    // in the ring, of the next refill
    uint32_t mToRefill = 0;         // samples consumed and not replaced yet
    uint32_t mPace = 0;             // samples consumed between the last two looks
    uint32_t mSilence = 0;          // samples of the ring that stand for data of a station which was late: they don't
                                    // count as played
};
