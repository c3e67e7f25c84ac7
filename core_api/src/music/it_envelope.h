// How the envelopes of IT instruments move, tick by tick.
#pragma once
#include "music/it_records.h"

// One tick on. valueOf(node) is what a node stands for, of 15 bits and a sign. False when the envelope stands still: at
// a node that holds it until the note is let go, or at its end.
template <class ValueOf>
bool stepEnvelope(const ITEnvelope &envelope, MusicEnvelope *state, bool isLetGo, ValueOf valueOf)
{
    const auto holds = [&](const ITEnvelope::Loop &loop)
    {
        if (!loop.isOn || state->point < loop.end)
            return false;
        const bool isOneNode = loop.begin >= loop.end;
        if (!isOneNode)
        {
            state->point = loop.begin;
            state->tick = envelope.nodes[loop.begin].tick - 1;
        }
        return isOneNode;
    };

    state->point = std::min(state->point, envelope.nodeCount - 1); // it may come from another envelope
    if (state->tick >= envelope.nodes[state->point].tick)
    {
        do
        {
            if (!isLetGo && holds(envelope.sustain))
            {
                state->output = valueOf(envelope.nodes[state->point].value);
                return false;
            }
            if (holds(envelope.loop))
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
        } while (state->tick >= envelope.nodes[state->point].tick); // nodes may share a tick
    }
    else
        state->value += state->delta;
    state->output = state->value >> 16;
    state->tick++;
    return true;
}
