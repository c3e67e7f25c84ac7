// The unit through which channel groups feed an output port: it keeps what it is given in a ring of its own, from which
// the output reads when the device asks for the port's sound.
#pragma once
#include "dsp/dspi.h"

class OutputRingBuffer;

const DSPRegistration *ZIRK_PortHead_GetDescription();
// It then starts with so much silence.
void ZIRK_PortHead_ResetBuffer(DSPI *unit, int silentBlocks);
// Fills the buffer, with silence where data is missing.
ZIRK_RESULT ZIRK_PortHead_Read(DSPI *unit, void *buffer, uint32_t frames);
void ZIRK_PortHead_CopyReadCursor(DSPI *unit, const OutputRingBuffer &main);
// Has it written what belongs to the main ring's last block?
bool ZIRK_PortHead_IsInStep(DSPI *unit, const OutputRingBuffer &main);
