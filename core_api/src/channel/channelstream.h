// The voice of a stream. It drives the channel's own voice over a small ring of samples that the stream thread keeps
// filled, and turns what that voice has consumed into the position in the stream.
//
// The stream thread reads and writes these fields under critical section 8, the API side under the API lock and 8.
#pragma once
#include "channel/channelreal.h"
#include "sound/player.h"

class ChannelStream final : public ChannelReal, public StreamVoice, public ListNode<ChannelStream>
{
public:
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
    ZIRK_RESULT setLowPassGain(float gain) override;
    ZIRK_RESULT setReverbWet(int instance, float wet) override;
    ZIRK_RESULT setMode(unsigned int mode) override;

    ZIRK_RESULT setPosition(uint64_t position) override;
    ZIRK_RESULT getPosition(uint64_t *position) override;
    ZIRK_RESULT setPosition(uint32_t position, unsigned int unit) override;
    ZIRK_RESULT getPosition(uint32_t *position, unsigned int unit) override;
    ZIRK_RESULT setLoopPoints(uint32_t start, uint32_t length) override;
    ZIRK_RESULT setLoopCount(int count) override;

    // Refills the ring by what was consumed since the last call. On the stream thread.
    ZIRK_RESULT updateStream();

    ZIRK_RESULT finishSeek(uint32_t position, unsigned int unit) override;
    ZIRK_RESULT finishRefill() override;
    bool isRefillPending() const override { return has(kVoiceRefill); }
    ZIRK_RESULT updateSubSound() override;

    ChannelReal *mDriven = nullptr; // the channel's own voice; null while nothing plays

private:
    uint32_t mLastRingPosition = 0;
    uint32_t mWritePosition = 0; // in the ring
    uint32_t mConsumed = 0;      // samples since the start or the last seek, as the next three
    uint32_t mRefilled = 0;
    uint32_t mPendingConsumed = 0; // while a refill is pending
    uint32_t mPendingStart = 0;
};
