// The unit through which channel groups feed an output port: it writes its input to a ring buffer, from which the
// output reads when the device asks for the port's sound.
#pragma once
#include "dsp/dspi.h"

class OutputRingBuffer;

const DSPRegistration *ZIRK_PortHead_GetDescription();
// Empties the unit's ring buffer, then writes `silentBlocks` blocks of silence.
void ZIRK_PortHead_ResetBuffer(DSPI *unit, int silentBlocks);
// Reads `frames` frames into the buffer; missing ones are silent.
ZIRK_RESULT ZIRK_PortHead_Read(DSPI *unit, void *buffer, uint32_t frames);
void ZIRK_PortHead_CopyReadCursor(DSPI *unit, const OutputRingBuffer &main);
// Has the unit written as many blocks as there are in the main ring buffer?
bool ZIRK_PortHead_IsInStep(DSPI *unit, const OutputRingBuffer &main);
