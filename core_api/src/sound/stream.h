// A sound that is decoded while it plays. It owns a small ring buffer of samples, which a voice plays and the stream
// thread keeps filled. This class decodes into the ring, follows the loop and finds the end.
//
// A stream with subsounds has one child object for all of them. The child shares the codec, the ring and the voice with
// its parent, and can be switched to any subsound.
#pragma once
#include "sound/sample.h"

class Stream final : public SoundI
{
public:
    bool isStream() const override { return true; }
    // Switches the one child object of this stream to subsound `index`, and returns the child.
    ZIRK_RESULT getSubSound(int index, SoundI **sound) override;
    ZIRK_RESULT setMode(uint32_t mode) override;
    ZIRK_RESULT setLoopCount(int count) override;
    ZIRK_RESULT copyHostData() override;

    // Decodes into the ring, and writes silence after the end of the stream. `offset` and `samples` count in frames.
    // `loop` is updated: its count goes down with each loop, and an estimated end is replaced by the real one. With
    // `playing`, the mixer may be reading these samples. Returns ZIRK_ERR_MEDIA_EJECTED when the data is missing but
    // may come back later.
    ZIRK_RESULT fill(uint32_t offset, uint32_t samples, Loop &loop, bool playing = false);
    bool isMediumGone() const;
    // Estimates how many bytes of the file must have arrived before this number of samples can be decoded.
    uint32_t fileBytesFor(uint32_t samples) const;
    // Fills the whole ring from the current position on; for a stream that fits into the ring, from the beginning.
    ZIRK_RESULT flush(Loop &loop);
    ZIRK_RESULT flush()
    {
        Loop own = loop();
        return flush(own);
    }
    bool fitsIntoRing() const;
    // A stream that can't seek is played once, from its beginning on.
    bool canSeek() const;
    // True for streams from a network or without seek. On an underrun they wait for the data and skip nothing: a
    // connection that is just fast enough could never catch up.
    bool waitsOnUnderrun() const;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit);
    // Sets the speed of a song, and stretches positions, loop and length by `factor`. The caller holds
    // CRIT_STREAM_UPDATE.
    ZIRK_RESULT setSpeed(float speed, double factor);
    // Converts a position in bytes of the file's data to samples, as decoders can't start at every byte. False when the
    // length is unknown, or the codec does not count bytes.
    bool bytesToSamples(uint32_t bytes, uint32_t *samples) const;
    Loop loop() const { return {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}; }
    // The position at which each play begins, in samples.
    uint32_t startPosition() const;
    // Has the loop changed since the ring was filled for a play from the start?
    bool hasNewLoop() const { return !(mFilledLoop == loop()); }
    // The position at which the last fill began.
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);
    // Switches the loop on or off: as the host has set it, else as the file says.
    void setLoopMode(uint32_t hostMode, uint32_t fileMode);
    // Copies the format, length and loop of subsound `index` to the child object.
    ZIRK_RESULT updateSubSound(int index);
    // Like updateSubSound, but also seeks to the position where plays of the subsound begin.
    ZIRK_RESULT switchSubSound(int index);

    Sample *mRing = nullptr;
    StreamVoice *mVoice = nullptr;

    Relaxed<bool> mIsLengthGuessed; // mLength is an estimate: the stream ends with its data
    uint32_t mRingLength = 0;       // samples that the ring has room for
    uint32_t mBlockLength = 0;      // samples that one refill decodes
    uint32_t mInitialPosition = 0;  // start of each play as set by the host; startPosition() fits it to the subsound
    int mHostChannelOrder = 0;      // set by the host, and used instead of the order of each subsound; 0: none
    Relaxed<uint32_t> mPosition;    // of the codec, in samples
    Relaxed<uint32_t> mPreviousPosition;  // mPosition before the last fill
    Relaxed<uint32_t> mContiguousSamples; // samples before mPosition that lie in the ring without a jump
    Relaxed<int> mLoopsLeft = -1;         // loops still to decode from mPosition on

protected:
    void releaseData() override;
    StreamVoice *streamVoice() override { return mVoice; }

private:
    uint32_t repeatLoop(uint32_t offset, uint32_t round, uint32_t samples, Loop &loop);
    ZIRK_RESULT returnToLoopStart(Loop &loop);
    void countLoop(Loop &loop);
    void markEnded(uint32_t offset); // `offset` of the end in the ring
    ZIRK_RESULT decodeIntoRing(uint32_t offset, uint32_t samples, bool playing, uint32_t *got);
    bool isBusy() const;
    bool isReadInBackground() const;
    bool canReadSettings() const;
    void clearEndMark();

    Loop mFilledLoop;
    bool mNeedsResync = false;    // the data may have stopped within a frame: the codec must seek to mPosition first
    uint32_t mBlockBytes = 0;     // most bytes of the file that a recent block needed; 0 before the first block
    Relaxed<uint32_t> mHostLoops; // ZIRK_LOOP_OFF or _NORMAL as set by the host; 0: as the file says
};
