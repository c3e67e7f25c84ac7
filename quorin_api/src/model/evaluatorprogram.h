// Conditions on parameters. They decide whether an instrument plays, whether the playhead waits at a sustain point, and
// whether a transition begins.
//
// The conditions are stored as a small program. Its instructions run one after the other, and there is no operator
// precedence. Each instruction is a 32-bit word, followed by its operands:
//
//     bits 0-7    the argument: a boolean, a number, a parameter, a range, or a group (an expression in brackets)
//     bits 8-15   the operation that combines the argument with the result so far; "set" replaces the result
//
// The program for (speed in [0, 1]) and (speed in [0.5, 2]) follows. The first condition needs no group, because no
// result exists yet with which it must be combined.
//
//     operation   argument       operands
//     set         parameter      speed
//     in range    range          0, 1
//     and         group
//     set         parameter      speed
//     in range    range          0.5, 2
//     (ignored)   end of group
#pragma once
#include "model/modelbase.h"

// The state of the playing event that a program reads.
class EvaluatorInput
{
public:
    virtual bool isStoppingByConditions() const = 0; // whether the conditions of its instruments are ending the event
    // Returns false when the event doesn't have this parameter.
    virtual bool getParameterValue(const Ref<class ParameterModel> &parameter, float &value) const = 0;

protected:
    ~EvaluatorInput() = default;
};

// The program for the conditions of one instrument, sustain point or transition.
class EvaluatorProgram
{
public:
    bool isEmpty() const { return mWords.isEmpty(); }
    // Returns whether the conditions hold. An empty program returns true.
    bool evaluateParameters(const EvaluatorInput &event) const;

    // Adds the condition that the parameter's value is between `minimum` and `maximum`. Conditions that the program
    // already has must hold, too.
    ZIRK_RESULT addParameterCondition(const Ref<ParameterModel> &parameter, float minimum, float maximum,
                                      bool isMaximumInclusive);
    void serialize(BankStream &s); // fails for an invalid program

private:
    DynamicArray<uint32_t> mWords; // instructions and their operands
};
