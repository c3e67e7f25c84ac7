// Executes the small programs in which the conditions of instruments, sustain points and transitions are stored. The
// header shows an example.
#include "model/evaluatorprogram.h"

#include "runtime/debug.h"

#include <bit>
#include <cmath>

namespace
{
enum Argument : uint8_t // bits 0 to 7 of an instruction. Below 0x10, the argument is a boolean
{
    False = 0x00,
    True = 0x01,
    Group = 0x02,       // a group with a boolean result, up to the matching End
    Stopping = 0x03,    // whether the event is stopping
    Constant = 0x10,    // the number that follows the instruction
    Parameter = 0x11,   // the value of the parameter whose ID follows
    NumberGroup = 0x12, // a group with a number as its result, up to the matching End
    Range = 0x20,       // the minimum and maximum that follow
    End = 0x30          // ends a group; the operation of this instruction is ignored
};

enum Operation : uint8_t // bits 8 to 15 of an instruction
{
    Set = 0x00, // the argument becomes the new result
    Not = 0x01, // the negated argument becomes the new result
    And = 0x10,
    Or,
    Xor,
    Nand,
    Nor,
    Xnor,
    Equivalent, // for booleans, the same as Xnor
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
    InRangeHalfOpen, // like InRange, but the maximum is outside the range
    OutOfRangeHalfOpen
};

constexpr int kMaxGroupDepth = 64; // each group within a group takes space on the stack

// Returns the length of an instruction with its operands, in words. 0 if the instruction is invalid.
constexpr int instructionLength(uint32_t instruction)
{
    switch (instruction & 0xFF)
    {
    case False:
    case True:
    case Group:
    case Stopping:
    case NumberGroup:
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

constexpr uint32_t makeInstruction(Operation operation, Argument argument)
{
    return uint32_t(operation) << 8 | argument;
}

// The minimum and maximum of two numbers. If one of them is NaN, so is the result.
float smaller(float a, float b)
{
    return std::isnan(a) || a < b ? a : b;
}
float larger(float a, float b)
{
    return std::isnan(a) || a > b ? a : b;
}

// Executes a program once.
class ProgramRun
{
public:
    ProgramRun(const DynamicArray<uint32_t> &program, const EvaluatorInput &event)
        : mNextWord(program.begin()), mProgramEnd(program.end()), mEvent(event)
    {
    }

    // Executes the instructions up to the End of the group, or up to the end of the program. Returns whether the
    // conditions in the group hold.
    bool executeGroup()
    {
        GroupResult result;
        while (mNextWord < mProgramEnd)
        {
            const uint32_t instruction = *mNextWord;
            if ((instruction & 0xF0) == 0x00) // the argument is a boolean
            {
                ++mNextWord;
                if (!combineBooleans(result, Operation(instruction >> 8), evaluateBoolean(Argument(instruction))))
                    return false;
            }
            else if ((instruction & 0xFF) == End)
            {
                ++mNextWord;
                return result.boolean;
            }
            else
                executeNumberInstruction(result);
        }
        ZIRK_CHECK_TEXT(!result.isNumber, "!isValue");
        return result.boolean;
    }

private:
    // What the instructions of a group have calculated so far. An empty group is true as a condition, and 0 as a
    // number.
    struct GroupResult
    {
        bool boolean = true;
        float number = 0;
        bool isNumber = true; // the result is `number`, not `boolean`
    };

    bool evaluateBoolean(Argument argument)
    {
        if (argument == Group)
            return executeGroup();
        return argument == Stopping ? mEvent.isStoppingByConditions() : argument == True;
    }

    // Combines the result with the argument of an instruction. Returns false if the operation isn't one for booleans.
    static bool combineBooleans(GroupResult &result, Operation operation, bool argument)
    {
        bool &boolean = result.boolean;
        if (operation != Set && operation != Not)
            ZIRK_CHECK_TEXT(!result.isNumber, "operation == EVALUATOR_OPERATION_NOP || operation == "
                                              "EVALUATOR_OPERATION_NOT || !isValue");
        else
            result.isNumber = false;
        switch (operation)
        {
        case Set:
            boolean = argument;
            break;
        case Not:
            boolean = !argument;
            break;
        case And:
            boolean = boolean && argument;
            break;
        case Or:
            boolean = boolean || argument;
            break;
        case Xor:
            boolean = boolean != argument;
            break;
        case Nand:
            boolean = !(boolean && argument);
            break;
        case Nor:
            boolean = !(boolean || argument);
            break;
        case Xnor:
        case Equivalent:
            boolean = boolean == argument;
            break;
        default:
            return ZIRK_CHECK_TEXT(false, "false");
        }
        return true;
    }

    // Executes an instruction whose argument is a number or a range.
    void executeNumberInstruction(GroupResult &result)
    {
        const uint32_t *const operands = mNextWord + 1;
        const Argument argument = Argument(*mNextWord);
        Operation operation = Operation(*mNextWord >> 8);
        mNextWord += instructionLength(*mNextWord);
        if (argument == Range)
            return applyRange(result, operation, std::bit_cast<float>(operands[0]), std::bit_cast<float>(operands[1]));
        float number = 0;
        if (argument == Constant)
            number = std::bit_cast<float>(operands[0]);
        else if (argument == NumberGroup)
            number = executeNumberGroup();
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
        if (operation == Set)
        {
            result.number = number;
            result.isNumber = true;
            return;
        }
        ZIRK_CHECK_TEXT(result.isNumber, "isValue");
        combineNumbers(result, operation, number);
    }

    // Like executeGroup, for a group whose result is a number.
    float executeNumberGroup()
    {
        GroupResult result;
        while (mNextWord < mProgramEnd && (*mNextWord & 0xFF) != End)
        {
            if ((*mNextWord & 0xF0) == 0x00) // a boolean is invalid here, and is skipped
                ++mNextWord;
            else
                executeNumberInstruction(result);
            ZIRK_CHECK_TEXT(result.isNumber, "isValue");
        }
        mNextWord += mNextWord < mProgramEnd; // skips the End
        return result.number;
    }

    // Combines the result so far, which is a number, with the argument. A comparison turns the result into a boolean.
    static void combineNumbers(GroupResult &result, Operation operation, float argument)
    {
        float &number = result.number;
        const auto setResult = [&](bool boolean)
        {
            result.boolean = boolean;
            result.isNumber = false;
        };
        switch (operation)
        {
        case Equal:
            return setResult(number == argument);
        case NotEqual:
            return setResult(number != argument);
        case Greater:
            return setResult(number > argument);
        case GreaterEqual:
            return setResult(number >= argument);
        case Less:
            return setResult(number < argument);
        case LessEqual:
            return setResult(number <= argument);
        case Add:
            number += argument;
            break;
        case Subtract:
            number -= argument;
            break;
        case Multiply:
            number *= argument;
            break;
        case Minimum:
            number = smaller(number, argument);
            break;
        case Maximum:
            number = larger(number, argument);
            break;
        default:
            break;
        }
    }

    // Limits the result to a range, or turns it into a boolean: whether it lies in the range.
    static void applyRange(GroupResult &result, Operation operation, float minimum, float maximum)
    {
        ZIRK_CHECK_TEXT(result.isNumber, "isValue");
        const float number = result.number;
        if (operation == Clamp)
        {
            ZIRK_CHECK_TEXT(minimum <= maximum, "min <= max");
            result.number = number < minimum ? minimum : smaller(number, maximum);
            return;
        }
        switch (operation)
        {
        case InRange:
            result.boolean = minimum <= number && number <= maximum;
            break;
        case OutOfRange:
            result.boolean = number < minimum || number > maximum;
            break;
        case InRangeHalfOpen:
            result.boolean = minimum <= number && number < maximum;
            break;
        case OutOfRangeHalfOpen:
            result.boolean = number < minimum || number >= maximum;
            break;
        default: // an invalid program: this operation needs a number instead of a range, and gets the maximum
            ZIRK_CHECK_TEXT(false, "false");
            return combineNumbers(result, operation, maximum);
        }
        result.isNumber = false;
    }

    const uint32_t *mNextWord;
    const uint32_t *const mProgramEnd;
    const EvaluatorInput &mEvent;
};
} // namespace

bool EvaluatorProgram::evaluateParameters(const EvaluatorInput &event) const
{
    return isEmpty() || ProgramRun(mWords, event).executeGroup();
}

ZIRK_RESULT EvaluatorProgram::addParameterCondition(const Ref<ParameterModel> &parameter, float minimum, float maximum,
                                                    bool isMaximumInclusive)
{
    uint32_t id[4];
    std::memcpy(id, static_cast<const ZIRK_GUID *>(&parameter), sizeof(id));
    const uint32_t words[] = {makeInstruction(And, Group),
                              makeInstruction(Set, Parameter),
                              id[0],
                              id[1],
                              id[2],
                              id[3],
                              makeInstruction(isMaximumInclusive ? InRange : InRangeHalfOpen, Range),
                              std::bit_cast<uint32_t>(minimum),
                              std::bit_cast<uint32_t>(maximum),
                              makeInstruction(Set, End)};
    // The first condition needs no group, because no result exists yet with which it must be combined.
    const std::span<const uint32_t> added = isEmpty() ? std::span(words).subspan(1, 8) : std::span(words);
    const int oldCount = mWords.count();
    ZIRK_TRY(mWords.resize(oldCount + int(added.size())));
    std::copy(added.begin(), added.end(), mWords.begin() + oldCount);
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
    // ProgramRun relies on complete instructions and limited nesting, so both are checked here. An End without a group
    // does no harm.
    int depth = 0;
    for (int index = 0, length = 0; index < mWords.count(); index += length)
    {
        length = instructionLength(mWords[index]);
        s.check(length, "false", ZIRK_ERR_INTERNAL_FAULT);
        s.check(index + length <= mWords.count(), "size == 0", ZIRK_ERR_INTERNAL_FAULT);
        const uint8_t argument = uint8_t(mWords[index]);
        depth += argument == Group || argument == NumberGroup;
        depth -= argument == End && depth;
        s.check(depth <= kMaxGroupDepth, "size == 0", ZIRK_ERR_INTERNAL_FAULT);
        if (s.mResult != ZIRK_OK)
            return;
    }
}
