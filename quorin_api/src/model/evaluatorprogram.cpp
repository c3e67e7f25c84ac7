#include "model/evaluatorprogram.h"

#include "runtime/debug.h"

#include <bit>
#include <cmath>

namespace
{
enum Argument : uint8_t
{
    False = 0x00,
    True = 0x01,
    Group = 0x02, // a group of booleans, up to the next End
    Stopping = 0x03,
    Constant = 0x10,
    Parameter = 0x11,
    ValueGroup = 0x12, // a group of numbers, up to the next End
    Range = 0x20,
    End = 0x30
};

enum Operation : uint8_t
{
    Start = 0x00,
    Not = 0x01,
    And = 0x10,
    Or,
    Xor,
    Nand,
    Nor,
    Xnor,
    Equivalent,
    Equal = 0x20,
    NotEqual,
    Greater,
    GreaterEqual,
    Less,
    LessEqual,
    Add = 0x30,
    Subtract,
    Multiply,
    Minimum,
    Maximum,
    Clamp = 0x40,
    InRange = 0x50,
    OutOfRange,
    InRangeHalfOpen, // the range doesn't include its maximum
    OutOfRangeHalfOpen
};

constexpr int kMaxGroupDepth = 64;

// The length of an instruction in words, with its operands; 0 for an invalid one.
constexpr int wordsOf(uint32_t instruction)
{
    switch (instruction & 0xFF)
    {
    case False:
    case True:
    case Group:
    case Stopping:
    case ValueGroup:
    case End:
        return 1;
    case Constant:
        return 2;
    case Range:
        return 3;
    case Parameter:
        return 5;
    default:
        return 0;
    }
}

constexpr uint32_t word(Operation operation, Argument argument)
{
    return uint32_t(operation) << 8 | argument;
}

// Minimum and maximum of two numbers, NaN if either of them is.
float smaller(float a, float b)
{
    return std::isnan(a) || a < b ? a : b;
}
float larger(float a, float b)
{
    return std::isnan(a) || a > b ? a : b;
}

class Run
{
public:
    Run(const DynamicArray<uint32_t> &program, const EvaluatorInput &event)
        : mAt(program.begin()), mEnd(program.end()), mEvent(event)
    {
    }

    // Evaluates the instructions of a group, and moves past the group's End.
    bool group()
    {
        State state;
        while (mAt < mEnd)
        {
            const uint32_t instruction = *mAt;
            if ((instruction & 0xF0) == 0x00)
            {
                ++mAt;
                if (!join(state, Operation(instruction >> 8), truth(Argument(instruction))))
                    return false;
            }
            else if ((instruction & 0xFF) == End)
            {
                ++mAt;
                return state.truth;
            }
            else
                step(state);
        }
        ZIRK_CHECK_TEXT(!state.isValue, "!isValue");
        return state.truth;
    }

private:
    struct State
    {
        bool truth = true;
        float value = 0;
        bool isValue = true; // `value` waits for a comparison, or nothing was read yet
    };

    bool truth(Argument argument)
    {
        return argument == Group ? group() : argument == Stopping ? mEvent.isStopping() : argument == True;
    }

    static bool join(State &state, Operation operation, bool other)
    {
        bool &truth = state.truth;
        if (operation != Start && operation != Not)
            ZIRK_CHECK_TEXT(!state.isValue, "operation == EVALUATOR_OPERATION_NOP || operation == "
                                            "EVALUATOR_OPERATION_NOT || !isValue");
        else
            state.isValue = false;
        switch (operation)
        {
        case Start:
            truth = other;
            break;
        case Not:
            truth = !other;
            break;
        case And:
            truth = truth && other;
            break;
        case Or:
            truth = truth || other;
            break;
        case Xor:
            truth = truth != other;
            break;
        case Nand:
            truth = !(truth && other);
            break;
        case Nor:
            truth = !(truth || other);
            break;
        case Xnor:
        case Equivalent:
            truth = truth == other;
            break;
        default:
            return ZIRK_CHECK_TEXT(false, "false");
        }
        return true;
    }

    // Executes an instruction with a number or a range.
    void step(State &state)
    {
        const uint32_t *const operands = mAt + 1;
        const Argument argument = Argument(*mAt);
        Operation operation = Operation(*mAt >> 8);
        mAt += wordsOf(*mAt);
        if (argument == Range)
            return test(state, operation, std::bit_cast<float>(operands[0]), std::bit_cast<float>(operands[1]));
        float number = 0;
        if (argument == Constant)
            number = std::bit_cast<float>(operands[0]);
        else if (argument == ValueGroup)
            number = valueGroup();
        else
        {
            ZIRK_GUID id;
            std::memcpy(&id, operands, sizeof(id));
            if (!mEvent.getParameterValue(id, number))
            {
                number = 0;
                ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "BaseEvaluator", "evaluateValueArgument",
                         "Parameter not found for evaluation, defaulting to 0.\n");
            }
        }
        if (operation == Start)
        {
            state.value = number;
            state.isValue = true;
            return;
        }
        ZIRK_CHECK_TEXT(state.isValue, "isValue");
        calculate(state, operation, number);
    }

    float valueGroup()
    {
        State state;
        while (mAt < mEnd && (*mAt & 0xFF) != End)
        {
            if ((*mAt & 0xF0) == 0x00) // skips booleans, which are invalid here
                ++mAt;
            else
                step(state);
            ZIRK_CHECK_TEXT(state.isValue, "isValue");
        }
        mAt += mAt < mEnd;
        return state.value;
    }

    static void calculate(State &state, Operation operation, float number)
    {
        float &value = state.value;
        const auto decide = [&](bool truth)
        {
            state.truth = truth;
            state.isValue = false;
        };
        switch (operation)
        {
        case Equal:
            return decide(value == number);
        case NotEqual:
            return decide(value != number);
        case Greater:
            return decide(value > number);
        case GreaterEqual:
            return decide(value >= number);
        case Less:
            return decide(value < number);
        case LessEqual:
            return decide(value <= number);
        case Add:
            value += number;
            break;
        case Subtract:
            value -= number;
            break;
        case Multiply:
            value *= number;
            break;
        case Minimum:
            value = smaller(value, number);
            break;
        case Maximum:
            value = larger(value, number);
            break;
        default:
            break;
        }
    }

    static void test(State &state, Operation operation, float minimum, float maximum)
    {
        ZIRK_CHECK_TEXT(state.isValue, "isValue");
        const float value = state.value;
        if (operation == Clamp)
        {
            ZIRK_CHECK_TEXT(minimum <= maximum, "min <= max");
            state.value = value < minimum ? minimum : smaller(value, maximum);
            return;
        }
        switch (operation)
        {
        case InRange:
            state.truth = minimum <= value && value <= maximum;
            break;
        case OutOfRange:
            state.truth = value < minimum || value > maximum;
            break;
        case InRangeHalfOpen:
            state.truth = minimum <= value && value < maximum;
            break;
        case OutOfRangeHalfOpen:
            state.truth = value < minimum || value >= maximum;
            break;
        default:
            ZIRK_CHECK_TEXT(false, "false");
            return calculate(state, operation, maximum);
        }
        state.isValue = false;
    }

    const uint32_t *mAt;
    const uint32_t *const mEnd;
    const EvaluatorInput &mEvent;
};
} // namespace

bool EvaluatorProgram::evaluateParameters(const EvaluatorInput &event) const
{
    return isEmpty() || Run(mWords, event).group();
}

ZIRK_RESULT EvaluatorProgram::addParameterCondition(const Ref<ParameterModel> &parameter, float minimum, float maximum,
                                                    bool isMaximumInclusive)
{
    uint32_t id[4];
    std::memcpy(id, static_cast<const ZIRK_GUID *>(&parameter), sizeof(id));
    const uint32_t words[] = {word(And, Group),
                              word(Start, Parameter),
                              id[0],
                              id[1],
                              id[2],
                              id[3],
                              word(isMaximumInclusive ? InRange : InRangeHalfOpen, Range),
                              std::bit_cast<uint32_t>(minimum),
                              std::bit_cast<uint32_t>(maximum),
                              word(Start, End)};
    // The first condition needs no group.
    const std::span<const uint32_t> added = isEmpty() ? std::span(words).subspan(1, 8) : std::span(words);
    const int before = mWords.count();
    ZIRK_TRY(mWords.resize(before + int(added.size())));
    std::copy(added.begin(), added.end(), mWords.begin() + before);
    return ZIRK_OK;
}

void EvaluatorProgram::serialize(BankStream &s)
{
    uint32_t size = uint32_t(mWords.count()) * 4;
    s.serialize(size);
    s.check(size % 4 == 0, "size == 0", ZIRK_ERR_INTERNAL_FAULT);
    s.resizeForReading(mWords, size / 4, 4);
    s.serializeBytes(mWords.data(), uint32_t(mWords.count()) * 4);
    if (!s.isReading() || s.mResult != ZIRK_OK)
        return;
    // Accepts only complete instructions, as Run checks for nothing but the end of the program. Surplus Ends do no
    // harm: Run never nests groups deeper than the depth that is counted here.
    int depth = 0;
    for (int at = 0, words = 0; at < mWords.count(); at += words)
    {
        words = wordsOf(mWords[at]);
        s.check(words, "false", ZIRK_ERR_INTERNAL_FAULT);
        s.check(at + words <= mWords.count(), "size == 0", ZIRK_ERR_INTERNAL_FAULT);
        const uint8_t argument = uint8_t(mWords[at]);
        depth += argument == Group || argument == ValueGroup;
        depth -= argument == End && depth;
        s.check(depth <= kMaxGroupDepth, "size == 0", ZIRK_ERR_INTERNAL_FAULT);
        if (s.mResult != ZIRK_OK)
            return;
    }
}
