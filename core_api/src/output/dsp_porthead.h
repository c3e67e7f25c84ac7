// The port head: the unit that channel groups feed to play on an output port. It writes its input to a ring buffer,
// from which the output reads when the device asks for the port's sound.
#pragma once
#include "dsp/dspi.h"

class OutputRingBuffer;

const DSPRegistration *ZIRK_PortHead_GetDescription();
// Clears the unit's ring buffer, then writes `silentBlocks` blocks of silence.
void ZIRK_PortHead_ResetBuffer(DSPI *unit, int silentBlocks);
// Reads `frames` frames into `buffer`. Frames that the unit has not written yet are silent.
ZIRK_RESULT ZIRK_PortHead_Read(DSPI *unit, void *buffer, uint32_t frames);
// Fills `buffer` with silence, and warns that the device reads the port before the unit has written anything.
void ZIRK_PortHead_ReadSilence(DSPI *unit, void *buffer, uint32_t frames);
// Moves the unit's read position to that of the main ring buffer.
void ZIRK_PortHead_CopyReadCursor(DSPI *unit, const OutputRingBuffer &mainRing);
// Whether the unit has written as many blocks as the main ring buffer has received.
bool ZIRK_PortHead_HasSameWritePosition(DSPI *unit, const OutputRingBuffer &mainRing);
