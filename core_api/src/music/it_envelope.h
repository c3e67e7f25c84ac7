// Calculates the envelopes of IT instruments.
#pragma once
#include "music/it_records.h"

// Advances an envelope by one tick. `valueOf` converts the value of a node to the unit of the output, -32768 to 32767.
// Returns false if the value stays constant: at the end of the envelope, or in a loop of a single node. The sustain
// loop is only active until the note is released.
template <class ValueOf>
bool stepEnvelope(const ITEnvelope &envelope, MusicEnvelope *state, bool isReleased, ValueOf valueOf)
{
    // Goes back to the start of the loop if its end is reached. A loop of a single node can't do so: then returns true,
    // and the envelope stays at that node.
    const auto applyLoopOrStay = [&](const ITEnvelope::Loop &loop)
    {
        if (!loop.isOn || state->point < loop.end)
            return false;
        const bool isSingleNode = loop.begin >= loop.end;
        if (!isSingleNode)
        {
            state->point = loop.begin;
            state->tick = envelope.nodes[loop.begin].tick - 1;
        }
        return isSingleNode;
    };

    // The state may come from the previous note, whose envelope may be longer.
    state->point = std::min(state->point, envelope.nodeCount - 1);
    if (state->tick >= envelope.nodes[state->point].tick)
    {
        do
        {
            if (!isReleased && applyLoopOrStay(envelope.sustain))
            {
                state->output = valueOf(envelope.nodes[state->point].value);
                return false;
            }
            if (applyLoopOrStay(envelope.loop))
            {
                state->output = valueOf(envelope.nodes[envelope.loop.begin].value);
                return false;
            }
            const ITEnvelope::Node &node = envelope.nodes[state->point];
            const int value = valueOf(node.value);
            if (state->point == envelope.nodeCount - 1)
            {
                state->output = value;
                state->finished = true;
                return false;
            }
            const ITEnvelope::Node &next = envelope.nodes[++state->point];
            const int ticks = next.tick - node.tick;
            state->delta = ticks ? (valueOf(next.value) - value) * 65536 / ticks : 0;
            state->value = value * 65536;
        } while (state->tick >= envelope.nodes[state->point].tick); // several nodes may have the same tick
    }
    else
        state->value += state->delta;
    state->output = state->value >> 16;
    state->tick++;
    return true;
}
