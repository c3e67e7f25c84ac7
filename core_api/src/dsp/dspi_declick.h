// Prevents clicks when the graph changes.
//
// Between two blocks, the inputs of a unit may change: a connection is made or cut, a unit is inserted into a chain or
// removed, the clock of a group is stopped. The unit's mixed input would then jump, which is heard as a click. So each
// unit stores the last frames of its output (mLastOutput), and each connection stores in which block and with which
// gains it carried them. From these, the graph calculates the jump. It is stored as the declick frames (mDeclickFrames)
// of the unit that receives the input:
//
//     declick frames = last frames of the inputs that were cut - last frames of the new inputs that are already playing
//
// Before the unit runs, the continued waveform of these frames is added to its input, and fades out over 64 samples.
// This works like a crossfade from the old inputs to the new ones. If the new inputs sound the same as the old ones,
// for example when a sound moves between two groups of equal level, the declick frames are 0, and no sample changes. A
// new input whose sound only starts now is not subtracted, and keeps its attack.
//
// A sound that is stopped, or reaches its end, stops on the exact sample, without a fade-out. But if an effect is cut
// off while it still outputs the tail of such a sound, the tail fades out. If the host resets a unit, or if a sound
// continues with another number of channels, the unit crossfades from its last output to the new one.
//
// A unit whose clock was stopped resumes as if no time had passed: its "last block" is then the last one before the
// stop. Code that cuts a connection only has to call fadeOutInput for it; everything else happens here.
//
// In this file, the source is the unit whose output a connection carries, and the receiver the unit that gets it. The
// words chain, head, tree, above and below are explained in dspi.h.
#pragma once
#include "dsp/dsp_connectioni.h"

// --- Code that changes the graph.
// Fades out the sound that the receiver got through the connection in the block `lastTick`, by default the receiver's
// last block. Called when the connection is cut, or when its source does not run in this block.
void fadeOutInput(DSPConnectionI &connection, uint32_t lastTick);
void fadeOutInput(DSPConnectionI &connection);
// Like fadeOutInput(), but the source may continue to play in another place of the graph. So its level in the mix is
// stored, for the case that it was softer here than it will be there.
void fadeOutInputThatMayMove(DSPConnectionI &connection);
// Lets a sound fade in that is new in the connection, although it is already playing. `source` is the unit whose last
// frames were heard through another connection. They are converted to `channels` channels; 0: the connection decides.
ZIRK_RESULT fadeInInput(const DSPConnectionI &connection, const DSPI &source, uint32_t tick, int channels = 0);
// Adds frames to the declick frames of a unit (`sign` is 1), or subtracts them (-1). They fade out in the block after
// `lastTick`.
ZIRK_RESULT addDeclickFrames(DSPI &unit, const LastFrames &frames, uint32_t lastTick, float sign = 1);

// --- The mixer, in the order of a block.
// Called for each unit that has lost an input, when the job list is ready. If the unit does not run in this block, it
// can't fade the input out. Then the first unit above that runs in this block fades it out.
ZIRK_RESULT moveDeclickFramesUp(DSPI &receiver, uint32_t tick);
// Handles the inputs of a unit that are still connected, but do not run in this block.
ZIRK_RESULT fadeOutMissingInputs(DSPI &unit, uint32_t tick);
// Adds the declick frames to the unit's input, where they fade out.
ZIRK_RESULT applyDeclickFrames(DSPI &unit, uint32_t length, uint32_t tick);
// Crossfades from the unit's last output to its output in this block: the new output fades in, and the last one fades
// out in all units that got it. If the unit is the head of the graph, `headDeclickFrames` gets the last output, which
// then fades out in the mix. For all other units, `headDeclickFrames` is null.
ZIRK_RESULT crossfadeOutput(DSPI &unit, uint32_t length, uint32_t tick, LastFrames *headDeclickFrames);
// Called when the unit has no output. Keeps a sound that has stopped after the last block, by a pause or at its end,
// from fading out.
ZIRK_RESULT cancelFadeOutOfEndedSound(DSPI &unit, uint32_t tick);
// Decides how a sound starts in the connection, and prepares the connection's level. Called before
// DSPConnectionI::beginBlock, if the connection did not carry the sound in the last block, or if the clock of the
// source was stopped. Returns whether the sound crossfades from another connection to this one: then fadeInInput() must
// follow.
bool startSound(DSPConnectionI &connection, uint32_t length, uint32_t tick);

// --- What was heard before.
// Is the sound of the source already playing, but new in this connection?
bool entersMidSound(const DSPConnectionI &connection, uint32_t tick);
// Was the unit's output in block `lastTick` only the tail of an effect, after the sound below had ended?
bool hadOnlyEffectTail(const DSPI &unit, uint32_t lastTick);
// Is the unit itself a return, or is there a return below it in its chain? (A return outputs what sends send to it.)
bool hasReturnInChain(const DSPI &unit);
// Was the unit inaudible at the end of its last block, because a fader above it was at 0?
bool wasMutedByFader(const DSPI &unit);
// Returns how many frames at the start of this block meters and analysers must ignore. These are the frames in which
// old fade-outs and ramps finish unheard, in the first block after the unit's clock was stopped. In all other blocks,
// the result is 0.
uint32_t settlingFrames(const DSPI &unit, uint32_t length);
