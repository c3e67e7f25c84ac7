// Converts each mixed block from the system's speaker mode to the channel count of the output device, if the two
// channel counts differ.
#pragma once
#include "dsp/dsp_connectioni.h"

class DownMix
{
public:
    explicit DownMix(SystemCore *system) : mConnection(system) {}

    // `bufferSize` and `rate` are only logged.
    ZIRK_RESULT init(uint32_t bufferSize, int rate, ZIRK_SPEAKERMODE inputMode, int inputChannels,
                     ZIRK_SPEAKERMODE outputMode, int outputChannels);
    ZIRK_RESULT process(const float *in, float *out, uint32_t frames);

    int getInputChannels() const { return mInputChannels; }
    int getOutputChannels() const { return mOutputChannels; }

private:
    int mInputChannels = 0;
    int mOutputChannels = 0;
    bool mIsRaw = false; // the channels of the input or output don't belong to speakers: channel n goes to channel n
    DSPConnectionI mConnection; // only applies its mix matrix; it connects no units
};
