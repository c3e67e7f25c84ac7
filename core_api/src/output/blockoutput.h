// The base class of outputs without a device: no sound, and WAV files. Each takes whole blocks from the mixer: either
// in real time, or one block in each system update. In the second case, the host decides how fast time passes.
#pragma once
#include "output/output_description.h"

class BlockOutput
{
public:
    virtual ~BlockOutput() = default;

    // Chooses the parts of the format that the mixer has not set, and allocates one block.
    ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, const int *outputRate, ZIRK_SPEAKERMODE *speakerMode,
                     int *speakerModeChannels, const ZIRK_SOUND_FORMAT *outputFormat, int blockLength);

    // For real-time outputs. startClock() is called once, when the output starts. isBlockDue() then returns whether it
    // is time for the next block. After a stall of the thread, the missed blocks are skipped.
    void startClock(uint32_t nowMs) { mLastMs = nowMs; }
    bool isBlockDue(uint32_t nowMs);

    // Creates the description of an output that derives from this class. Only a real-time output has a thread.
    static constexpr OutputDescription describe(const char *name, ZIRK_OUTPUTTYPE type, bool realTime,
                                                ZIRK_OUTPUT_GETNUMDRIVERS_CALLBACK getnumdrivers,
                                                ZIRK_OUTPUT_GETDRIVERINFO_CALLBACK getdriverinfo,
                                                ZIRK_OUTPUT_INIT_CALLBACK init)
    {
        return {ZIRK_OUTPUT_DESCRIPTION{.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION,
                                        .name = name,
                                        .version = 0x20000,
                                        .getnumdrivers = getnumdrivers,
                                        .getdriverinfo = getdriverinfo,
                                        .init = init,
                                        .start = realTime ? start : nullptr,
                                        .close = close,
                                        .update = realTime ? nullptr : update,
                                        .mixer = realTime ? mixer : nullptr},
                type};
    }

protected:
    // Called after each block has been mixed into mBuffer.
    virtual ZIRK_RESULT writeBlock() { return ZIRK_OK; }
    virtual ZIRK_RESULT finishOutput() { return ZIRK_OK; } // called when the output closes
    virtual const char *threadName() const = 0;            // name of the output's thread, for the log

    int mRate = 0;
    int mChannels = 0;
    uint32_t mBlockBytes = 0;
    OwnedArray<char> mBuffer;

private:
    static ZIRK_RESULT start(ZIRK_OUTPUT_STATE *state);
    static ZIRK_RESULT close(ZIRK_OUTPUT_STATE *state);
    static ZIRK_RESULT update(ZIRK_OUTPUT_STATE *state);
    static ZIRK_RESULT mixer(ZIRK_OUTPUT_STATE *state);

    uint32_t mBlockLength = 0; // frames
    uint32_t mSleepMs = 0;     // pause of the output's thread when no block is due
    uint32_t mLastMs = 0;      // time of the last call of isBlockDue(), or of startClock()
    uint32_t mFramesMixed = 0; // frames mixed since the start; wraps around
    uint32_t mFramesDue = 0;   // frames that a device would have played since the start; wraps around
    uint32_t mDueFraction = 0; // fraction of a frame to add to mFramesDue, in thousandths
};
