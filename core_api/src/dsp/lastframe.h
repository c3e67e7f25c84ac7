// How sound ends where it is cut: it fades out from the last frame that was heard, whatever made it may go at once.
#pragma once
#include "zirk_dsp.h"

class DSPBufferHandle;
class MemPool;
class SystemCore;

// What was heard last through a connection, a unit or a send.
struct LastFrame
{
    LastFrame() = default;
    // Copies what was heard, not where it is kept.
    LastFrame(const LastFrame &other) { *this = other; }
    LastFrame &operator=(const LastFrame &other);
    // Null when there is no room: then the end clicks.
    static LastFrame *make(MemPool &pool);
    void free();

    // The sound that something is mixed into, before that and with it: the difference stays here.
    void leaveOut(const float *others, int channels, uint32_t length);
    void take(const float *mixed, int channels, uint32_t length);
    // All of a buffer, which may be empty.
    void keep(const DSPBufferHandle &buffer, uint32_t length, uint32_t tick);
    void scale(float gain);
    ZIRK_RESULT subtract(SystemCore *system, const LastFrame &other);
    ZIRK_RESULT convert(SystemCore *system, int channels, bool raw);
    // Adds the way from a frame to silence.
    static void fadeOut(const float *frame, float *samples, int channels, uint32_t length);
    ZIRK_RESULT fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length) const;

    uint32_t mTick = 0; // the block in which it was heard
    int mNumChannels = 0;
    float mSamples[ZIRK_MAX_CHANNEL_WIDTH] = {};

protected:
    friend class CutSounds;
    MemPool *mPool = nullptr; // that it is from
    LastFrame *mNext = nullptr;
};

// All that was cut in one place since the last block. It fades out there in the next one.
class CutSounds
{
public:
    CutSounds() = default;
    ~CutSounds() { clear(); }
    CutSounds(const CutSounds &) = delete;
    CutSounds &operator=(const CutSounds &) = delete;

    bool isEmpty() const { return !mFirst; }
    void clear();
    void add(LastFrame *frame);
    // The place itself goes, and what was heard there at such a level is heard elsewhere.
    void moveTo(CutSounds &other, float level);
    // The widest that was heard in the place's last block; 0 for none. What was cut before that has no part in it.
    int numChannels(uint32_t last) const;
    ZIRK_RESULT fadeInto(SystemCore *system, DSPBufferHandle &buffer, uint32_t length, uint32_t last);

private:
    LastFrame *mFirst = nullptr;
};

// What a unit of a chain gave last, and what had entered it. Hosts put other units before and behind it: then it hears
// another source than before, or leads the chain. The sound goes on from where it was: the difference fades out.
struct UnitEnds : LastFrame
{
    static UnitEnds *make(MemPool &pool);
    // It joins where this was heard.
    void begin(const LastFrame &last);
    // What the unit before it gave last.
    const LastFrame &source() const { return mHasNewSource ? mSource : mInput; }
    void setSource(const LastFrame &last, float level = 1);
    // It is the head now.
    void takeLead(UnitEnds &before);

    LastFrame mInput;
    LastFrame mSource;
    LastFrame mChain; // what the chain gave last, while another unit led it
    bool mHasNewSource = false;
    bool mIsNewHead = false;
};
