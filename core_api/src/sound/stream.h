// A sound that is decoded while it plays. It owns a small ring of samples, which a voice plays and the stream thread
// keeps filled; here is what fills it, follows the loop and finds the end.
//
// A stream with subsounds has one child, which stands for all of them: it shares the codec, the ring and the voice, and
// switches between them.
#pragma once
#include "sound/sample.h"

class Stream final : public SoundI
{
public:
    bool isStream() const override { return true; }
    // The child, switched to this subsound.
    ZIRK_RESULT getSubSound(int index, SoundI **sound) override;
    ZIRK_RESULT setMode(uint32_t mode) override;
    ZIRK_RESULT setLoopCount(int count) override;
    ZIRK_RESULT keepData() override;

    // Decodes into the ring, in samples; what the stream no longer has becomes silence. It goes round by `loop`, which
    // has the rounds that are left, and learns an end that was a guess. With `playing` the mixer may be anywhere in
    // these samples. ZIRK_ERR_MEDIA_EJECTED when the data may come back later.
    ZIRK_RESULT fill(uint32_t offset, uint32_t samples, Loop &loop, bool playing = false);
    bool isMediumGone() const;
    // How many bytes of its file so many samples take, as far as is known: what must be there before they are decoded.
    uint32_t fileBytesFor(uint32_t samples) const;
    // Fills the whole ring from the current position on. A stream that fits into the ring is there from its beginning,
    // as a sample would be.
    ZIRK_RESULT flush(Loop &loop);
    ZIRK_RESULT flush()
    {
        Loop own = loop();
        return flush(own);
    }
    bool fitsIntoRing() const;
    // Else it is played once, from its beginning on.
    bool canSeek() const;
    // Then it waits for what is late, and loses nothing: a line that is just fast enough never makes up for lost time.
    bool comesInItsOwnTime() const;
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit);
    // Of a song: places, loop and length take `factor` times as long. The caller holds CRIT_STREAM_UPDATE.
    ZIRK_RESULT setSpeed(float speed, double factor);
    // The sample at which so many bytes of the file's data are passed: no decoder can begin at any byte. False when the
    // length is unknown, or the codec does not count bytes.
    bool bytesToSamples(uint32_t bytes, uint32_t *samples) const;
    Loop loop() const { return {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}; }
    // Where each play begins, in samples.
    uint32_t startPosition() const;
    // Has the loop changed since the ring was filled for a play from the start?
    bool hasNewLoop() const { return !(mFilledFor == loop()); }
    // Where the last fill began.
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);
    // Whether it loops: as the host wants, else as the file says.
    void setLoopMode(uint32_t hostMode, uint32_t fileMode);
    // The child plays another subsound from now on: its format, length and loop.
    ZIRK_RESULT updateSubSound(int index);
    // And stands where its plays begin.
    ZIRK_RESULT switchSubSound(int index);

    Sample *mRing = nullptr;
    StreamVoice *mVoice = nullptr;

    Relaxed<bool> mIsLengthGuessed;      // it ends with its data
    uint32_t mRingLength = 0;            // samples that the ring has room for
    uint32_t mBlockLength = 0;           // samples that one refill decodes
    uint32_t mInitialPosition = 0;       // where the host wants each play to start; ask startPosition
    int mHostChannelOrder = 0;           // in place of those that subsounds have; 0: none
    Relaxed<uint32_t> mPosition;         // of the codec, in samples
    Relaxed<uint32_t> mPreviousPosition; // before the last fill
    Relaxed<uint32_t> mUnbroken;         // samples up to mPosition that the ring has one after another, without a jump
    Relaxed<int> mLoopsLeft = -1;        // from mPosition on

protected:
    void releaseData() override;
    StreamVoice *streamVoice() override { return mVoice; }

private:
    uint32_t repeatLoop(uint32_t offset, uint32_t round, uint32_t samples, Loop &loop);
    ZIRK_RESULT returnToStart(Loop &loop);
    void countDown(Loop &loop);
    void markEnded(uint32_t offset); // in the ring
    ZIRK_RESULT decodeIntoRing(uint32_t offset, uint32_t samples, bool playing, uint32_t *got);
    bool isBusy() const;
    bool isReadElsewhere() const;
    bool canAnswer() const;
    void forgetEnd();

    Loop mFilledFor;
    bool mIsBrokenOff = false; // the data stopped in the midst of a frame, maybe: the codec returns to mPosition first
    uint32_t mBlockBytes = 0;  // the most that one of the latest blocks took of the file; 0 before the first
    Relaxed<uint32_t> mHostLoops; // ZIRK_LOOP_OFF or _NORMAL; 0: as the file says
};
