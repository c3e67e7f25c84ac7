// Conditions on parameters. They decide whether an instrument triggers, a sustain point holds, or a transition is
// taken.
//
// A program is a sequence of instructions, run from left to right without precedence. Each is a word and its operands:
//
//     bits 0-7    the argument: a truth, a number, a range or the start of a group
//     bits 8-15   the operation that joins it to what stands there so far
//
// (speed in [0, 1]) and (speed in [0.5, 2]):
//
//     parameter speed | in range 0 1 | and group | parameter speed | in range 0.5 2 | end
#pragma once
#include "model/modelbase.h"

// The state of the playing event that a program reads.
class EvaluatorInput
{
public:
    virtual bool isStopping() const = 0;
    // False when the event has no such parameter.
    virtual bool getParameterValue(const Ref<class ParameterModel> &parameter, float &value) const = 0;

protected:
    ~EvaluatorInput() = default;
};

class EvaluatorProgram
{
public:
    // True if there are no conditions.
    bool isEmpty() const { return mWords.isEmpty(); }
    bool evaluateParameters(const EvaluatorInput &event) const;

    // Adds a condition, which must hold together with the others: the parameter's value is in this range.
    ZIRK_RESULT addParameterCondition(const Ref<ParameterModel> &parameter, float minimum, float maximum,
                                      bool isMaximumInclusive);
    void serialize(BankStream &s); // rejects invalid programs

private:
    DynamicArray<uint32_t> mWords;
};
