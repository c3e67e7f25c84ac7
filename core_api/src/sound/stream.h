// A sound that is decoded while it plays. It owns a small ring buffer of samples (the ring), which a voice plays and
// the stream thread keeps filled. This class decodes into the ring, goes back at the end of each loop, and notices the
// end of the stream.
//
// Positions and lengths are in samples if no other unit is named. As in the public headers, one sample contains the
// values of all channels.
//
// A stream with subsounds has only one child object for all of them, which stands for one subsound at a time. The child
// shares the codec, the ring and the voice with its parent.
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
    ZIRK_RESULT copyDataFromHost() override;

    // Decodes the next part of the stream, which is `samples` long, and writes it to the ring at `ringOffset`. After
    // the end of the stream, writes silence. Updates `loop`: its count goes down with each repeat, and the real end
    // replaces a guessed one. `isPlaying` must be true if the mixer may be reading this part of the ring meanwhile.
    // Returns ZIRK_ERR_MEDIA_EJECTED if data is missing because the disk or other medium was removed.
    ZIRK_RESULT fill(uint32_t ringOffset, uint32_t samples, Loop &loop, bool isPlaying = false);
    // Whether the last read failed because the disk or other medium was removed.
    bool isMediumGone() const;
    // Estimates how many bytes of the file must have arrived before the next block of `samples` samples can be decoded.
    uint32_t fileBytesForBlock(uint32_t samples) const;
    // Replaces the whole contents of the ring: fills it from the current position on. If the ring can hold the whole
    // stream, fills it from the beginning of the stream instead.
    ZIRK_RESULT flush(Loop &loop);
    ZIRK_RESULT flush()
    {
        Loop currentLoop = loop();
        return flush(currentLoop);
    }
    // Whether the ring can hold the whole stream. The stream is then decoded only once, and plays from the ring like a
    // sample. Returns false while the length is only a guess, and always for songs and for data that the host
    // generates.
    bool fitsIntoRing() const;
    // Whether the stream can change its position. If not, it can only be played once, from its beginning on.
    bool canSeek() const;
    // Whether the position of the stream stops on an underrun, until new data arrives. True for streams that come from
    // a network or can't seek. For all other streams, the position advances, and the late samples are skipped. A
    // network connection that is only just fast enough could never catch up with a position that advances.
    bool waitsOnUnderrun() const;
    // Seeks in the file. The ring doesn't change: call flush() or fill() afterwards.
    ZIRK_RESULT setPosition(uint32_t position, ZIRK_TIMEUNIT unit);
    // Sets the speed of a song (a tracker or MIDI file), and multiplies positions, loop points and length by `factor`.
    // The caller holds CRIT_STREAM_UPDATE.
    ZIRK_RESULT setSpeed(float speed, double factor);
    // Converts a position in bytes of the file's data to samples, because decoders can't start at every byte. Returns
    // false if the length is unknown, or if the codec does not support byte positions.
    bool bytesToSamples(uint32_t bytes, uint32_t *samples) const;
    Loop loop() const { return {(mMode & ZIRK_LOOP_NORMAL) != 0, mLoopPoints, mLoopCount}; }
    // The position at which each play begins, in samples.
    uint32_t startPosition() const { return startPosition(loop()); }
    // The frame from which flush() filled the ring. The loop may have changed since.
    uint32_t flushedPosition() const { return startPosition(mLoopAtFlush); }
    // Whether the loop has changed since flush() filled the ring.
    bool hasNewLoop() const { return !(mLoopAtFlush == loop()); }
    // Returns the position in the file at which the last fill() began.
    ZIRK_RESULT getPosition(uint32_t *position, ZIRK_TIMEUNIT unit);
    // Called on the child object: makes it stand for subsound `index`, with the format, length and loop of this
    // subsound.
    ZIRK_RESULT updateSubSound(int index);
    // Like updateSubSound, but also seeks to the position at which each play of the subsound begins, and fills the
    // ring.
    ZIRK_RESULT switchSubSound(int index);

    Sample *mRing = nullptr;       // the ring buffer
    StreamVoice *mVoice = nullptr; // plays the ring

    Relaxed<bool> mIsLengthGuessed; // mLength is an estimate: the stream ends where its data ends
    uint32_t mRingLength = 0;       // capacity of the ring in samples
    uint32_t mBlockLength = 0;      // length of a block: the samples that the stream thread decodes at a time
    uint32_t mInitialPosition = 0;  // where each play begins, as set by the host; see startPosition()
    int mHostChannelOrder = 0; // channel order set by the host, which replaces that of each subsound; 0 if none is set
    Relaxed<uint32_t> mPosition;         // position of the codec in samples: the next fill() continues there
    Relaxed<uint32_t> mPreviousPosition; // mPosition before the last fill
    // How many samples before mPosition are in the ring, with no seek or loop between them.
    Relaxed<uint32_t> mContiguousSamples;
    Relaxed<int> mLoopsLeft = -1; // how often the decoder will still repeat the loop; -1: for ever

protected:
    void releaseData() override;
    StreamVoice *streamVoice() override { return mVoice; }

private:
    uint32_t repeatLoop(uint32_t ringOffset, uint32_t loopLength, uint32_t samples, Loop &loop);
    ZIRK_RESULT returnToLoopStart(Loop &loop);
    void countRepeat(Loop &loop); // subtracts one repeat from the count of `loop`, unless the loop is infinite
    void markEnded(uint32_t ringOffset);
    ZIRK_RESULT decodeIntoRing(uint32_t ringOffset, uint32_t samples, bool isPlaying, uint32_t *decoded);
    bool isBusy() const;
    bool isReadInBackground() const;
    bool canUseSettings() const;
    void clearPlayedAndEnded();

    uint32_t startPosition(const Loop &currentLoop) const;

    Loop mLoopAtFlush; // the loop that was set when flush() filled the ring
    // The last read was cut off, perhaps within an encoded frame: seek before the next read.
    bool mNeedsSeekBeforeRead = false;
    uint32_t mBlockBytes = 0; // bytes of the file that a block needs, as measured; 0 before the first block
};
