// Each call with which a host changes something in the event runtime is a command: a struct with the call's arguments
// and two functions, onCall and onUpdate. A command needs no more code: its name and fields determine how the command
// is queued, written into a capture, read from a capture, and shown in error reports.
//
//     struct SetPitch : Command<"EventInstance::setPitch">
//     {
//         float pitch;
//
//         // Runs in the host's thread, inside the call. Checks the arguments and stores them in the shadow (the host's
//         // copy of the object), so that getters return them immediately.
//         ZIRK_RESULT onCall(ShadowEventInstance &shadow) { ... }
//         // Runs in the next update pass. Changes the playing object.
//         ZIRK_RESULT onUpdate(EventInstance &instance) { return instance.setPitch(pitch); }
//     };
//
// A command without onUpdate is a query: it only reads something, so the update pass has nothing to do. A query is
// queued only while a capture runs, so that the capture contains it.
//
// Each command is defined in an unnamed namespace, next to the exported method that uses it. It has at most five fields
// of plain data; a text or a list must be the last. If the arguments of the call are not exactly these fields in this
// order, the command lists the arguments itself: `auto arguments() { return std::tie(name, value); }`.
//
// Replays find commands by name in a global list. A command joins this list when some code instantiates Queued<> for
// it. Usually, this is the exported method that uses the command. A command that only old captures contain has no such
// method, so its file must instantiate Queued<> itself: `template struct Queued<OldCommand>;`.
#pragma once
#include "command/arguments.h"
#include "command/asyncmanager.h"

#include <algorithm>
#include <string_view>

// A text that can be a template argument, such as in Command<"Bus::setVolume">.
template <size_t Size> struct CommandName
{
    consteval CommandName(const char (&name)[Size]) { std::copy_n(name, Size, text); }
    char text[Size];
};

// Returns the kind of object on which a command acts. The command's name begins with this kind.
consteval Kind kindOf(std::string_view name)
{
    constexpr std::pair<const char *, Kind> kNames[] = {{"System::", Kind::System},
                                                        {"EventDescription::", Kind::EventDescription},
                                                        {"EventInstance::", Kind::EventInstance},
                                                        {"ParameterInstance::", Kind::ParameterInstance},
                                                        {"Bus::", Kind::Bus},
                                                        {"VCA::", Kind::VCA},
                                                        {"Bank::", Kind::Bank}};
    for (const auto &[prefix, kind] : kNames)
        if (name.starts_with(prefix))
            return kind;
    return Kind::None;
}

// How a replay treats a command.
enum class ReplayRole : uint8_t
{
    Ordinary,      // executes the command
    NotReplayable, // can't execute the command, because a capture doesn't contain all that it needs
    // The markers of command/markers.h.
    Version,
    Frame,
    BankLoaded,
    // All others are executed like ordinary commands, but the replay does something more.
    LoadBank,
    FlushCommands,
    FlushSampleLoading,
    UnloadAll,
    GetItemOfBank, // gets an item from a list of a bank: an event, a bus or a VCA
    CreateInstance,
    Start,
    Release,
    LockChannelGroup,
    UnlockChannelGroup
};

// `Returned` is the kind of object that the command returns to the host, if it returns one. In this case, the last
// argument of the command is the object's handle.
template <CommandName Name, Kind Returned = Kind::None> struct Command
{
    static constexpr const char *kName = Name.text;
    static constexpr Kind kKind = kindOf(Name.text);
    static constexpr Kind kReturnedKind = Returned;
    static constexpr bool kIsCaptured = true; // captures contain the command
    static constexpr ReplayRole kRole = ReplayRole::Ordinary;
};

template <class C>
concept HasUpdate = requires
{
    &C::onUpdate;
};

// The arguments as a tuple of references.
template <class C> auto argumentsOf(C &command)
{
    if constexpr (requires { command.arguments(); })
        return command.arguments();
    else
        return fieldsOf(command);
}

constexpr uint32_t kMaxCommandSize = 768; // in bytes

// What the queue, captures and replays need to know of a command whose C++ type they don't know.
struct CommandType
{
    const char *name;
    Kind kind;         // of the object on which the command acts
    Kind returnedKind; // of the object that the command returns to the host; None if it returns no object
    bool isQuery;      // the command has no onUpdate
    bool isCaptured;   // captures contain the command
    ReplayRole role;

    void (*formatArguments)(const QueuedCommand &, ArgumentWriter &); // writes the arguments as text
    // Constructs a command in `memory`, which has room for kMaxCommandSize bytes. `line` is a line of a capture,
    // without the command's name. `version` is the version of the library that wrote the capture.
    ZIRK_RESULT (*parse)(void *memory, char *line, uint32_t version);
    // Returns the address of the argument that receives the returned object's handle; null if the command returns no
    // object.
    uint32_t *(*returnedHandle)(QueuedCommand &);
    // Older library versions expect a number before the arguments of a command with a parameter list: the size of their
    // own struct for this command, in bytes. Returns that number, or 0 for a command without a parameter list.
    int32_t (*oldCommandSize)(const QueuedCommand &);
    // Splits a command that is too long for a line of a capture. `secondHalf` must be a copy of the command. The copy
    // keeps the second half of the parameter list, and the command itself the first half. Returns false if the command
    // has no list, or one with fewer than two parameters.
    bool (*splitList)(QueuedCommand &, QueuedCommand &secondHalf);

    ZIRK_RESULT (*onCall)(QueuedCommand &);
    ZIRK_RESULT (*onUpdate)(QueuedCommand &);
};

// An entry of the global list of all command types, which is built when the library is loaded.
class RegisteredCommand
{
public:
    explicit RegisteredCommand(const CommandType &type) : mType(type), mNext(std::exchange(sFirst, this)) {}
    // Calls `step` with the CommandType of each command.
    template <class Step> static void forEach(Step step)
    {
        for (const RegisteredCommand *listed = sFirst; listed; listed = listed->mNext)
            step(listed->mType);
    }

private:
    const CommandType &mType;
    const RegisteredCommand *const mNext;
    static constinit inline const RegisteredCommand *sFirst = nullptr;
};

// Calls `step` (onCall or onUpdate) with the object that the handle belongs to. The parameter type of `step` decides
// which object: the shadow, or the playing object. For playing objects, findObject has specialisations. A command can
// define onBadHandle() to log that its object doesn't exist any more.
template <class C, class Object>
ZIRK_RESULT callWithObject(ZIRK_RESULT (C::*step)(Object &), C &command, uint32_t handle)
{
    Object *object = findObject<Object>(handle);
    if constexpr (requires { C::onBadHandle(); })
        if (!object)
            C::onBadHandle();
    return object ? (command.*step)(*object) : ZIRK_ERR_BAD_HANDLE;
}

// A command as it is stored in the queue: the header QueuedCommand, then the command's fields.
template <class C> struct Queued : QueuedCommand
{
    C fields;

    explicit Queued(uint32_t object) : QueuedCommand{&kType, sizeof(Queued), object}
    {
        static_assert(std::is_trivially_copyable_v<C> && sizeof(Queued) <= kMaxCommandSize);
        static_assert(sizeof(QueuedCommand) == 16);
        static_cast<void>(sRegistration); // instantiates sRegistration, which registers the command
    }
    // Returns the fields of a queued command, whose type must be C.
    static C &commandIn(QueuedCommand &command) { return static_cast<Queued &>(command).fields; }

    // If the last field is a text or a list, reduces `size` by the unused bytes at the end of this field.
    Queued &trim()
    {
        uint32_t unused = 0;
        std::apply([&](const auto &...each) { ((unused = unusedBytes(each)), ...); }, fieldsOf(fields));
        size = uint32_t(sizeof(Queued)) - unused;
        return *this;
    }

    static void formatArguments(const QueuedCommand &command, ArgumentWriter &text)
    {
        if (C::kKind > Kind::System)
            text.add(command.object);
        std::apply([&](const auto &...each) { (text.add(each), ...); },
                   argumentsOf(commandIn(const_cast<QueuedCommand &>(command))));
    }

    static ZIRK_RESULT parse(void *memory, char *line, uint32_t version)
    {
        Queued &command = *new (memory) Queued(0);
        command.fields = C();
        int32_t sizeInLine = 0; // see oldCommandSize
        if constexpr (kHasList)
            ZIRK_TRY(ZIRK_ParseArg(line, sizeInLine));
        if (C::kKind > Kind::System)
            ZIRK_TRY(ZIRK_ParseArg(line, command.object));
        ZIRK_TRY(parseArguments(command.fields, line, version));
        ZIRK_REQUIRE(sizeInLine >= oldCommandSize(command), ZIRK_ERR_FORMAT);
        command.trim();
        return ZIRK_OK;
    }

    static uint32_t *returnedHandle(QueuedCommand &command)
    {
        if constexpr (C::kReturnedKind == Kind::None)
            return nullptr;
        else
            return &std::get<kArgumentCount - 1>(argumentsOf(commandIn(command)));
    }

    static int32_t oldCommandSize(const QueuedCommand &command) // see CommandType::oldCommandSize
    {
        constexpr int32_t kOldHeaderSize = C::kKind == Kind::System ? 24 : 32;
        if constexpr (kHasList)
            return kOldHeaderSize + static_cast<const Queued &>(command).fields.parameters.bytes();
        return 0;
    }
    static bool splitList(QueuedCommand &command, QueuedCommand &secondHalf)
    {
        if constexpr (kHasList)
            return commandIn(command).parameters.splitList(commandIn(secondHalf).parameters);
        return false;
    }

    static ZIRK_RESULT onCall(QueuedCommand &command)
    {
        if constexpr (requires { &C::onCall; })
            return callWithObject(&C::onCall, commandIn(command), command.object);
        return ZIRK_OK;
    }
    static ZIRK_RESULT onUpdate(QueuedCommand &command)
    {
        if constexpr (HasUpdate<C>)
            return callWithObject(&C::onUpdate, commandIn(command), command.object);
        return ZIRK_OK;
    }

    static constexpr CommandType kType = {
        .name = C::kName,
        .kind = C::kKind,
        .returnedKind = C::kReturnedKind,
        .isQuery = !HasUpdate<C>,
        .isCaptured = C::kIsCaptured,
        .role = C::kRole,
        .formatArguments = formatArguments,
        .parse = parse,
        .returnedHandle = returnedHandle,
        .oldCommandSize = oldCommandSize,
        .splitList = splitList,
        .onCall = onCall,
        .onUpdate = onUpdate,
    };
    static inline const RegisteredCommand sRegistration{kType};

private:
    using Arguments = decltype(argumentsOf(std::declval<C &>()));
    static constexpr int kArgumentCount = std::tuple_size_v<Arguments>;
    static constexpr bool kHasList = requires(C command) { command.parameters.count; };

    // Whether a capture's line contains the argument with this index. Captures of older library versions lack some
    // arguments. A command with such arguments defines its own hasArgument(argument, version).
    static bool hasArgument([[maybe_unused]] const C &fields, [[maybe_unused]] int argument,
                            [[maybe_unused]] uint32_t version)
    {
        if constexpr (requires { fields.hasArgument(argument, version); })
            return fields.hasArgument(argument, version);
        return true;
    }

    // Commas separate the arguments, but a text may contain commas, too. So if a command has exactly one text, the
    // parser counts the other arguments, and the text is everything else in the line.
    static ZIRK_RESULT parseArguments(C &fields, char *line, uint32_t version)
    {
        ZIRK_RESULT result = ZIRK_OK;
        int index = -1;
        const auto read = [&](auto &field)
        {
            if (!hasArgument(fields, ++index, version))
                return true;
            if constexpr (countTexts<Arguments> == 1 && countTexts<std::tuple<decltype(field)>> == 1)
            {
                int fieldsAfter = 0;
                for (int i = index + 1; i < kArgumentCount; ++i)
                    fieldsAfter += hasArgument(fields, i, version);
                result = parseRawText(line, fieldsAfter, field);
            }
            else
                result = ZIRK_ParseArg(line, field);
            return result == ZIRK_OK;
        };
        std::apply([&](auto &...each) { static_cast<void>((... && read(each))); }, argumentsOf(fields));
        return result;
    }
};

// A command's onCall returns this if its onUpdate would have nothing to do. Such a call isn't queued, and the host gets
// ZIRK_OK.
constexpr ZIRK_RESULT kSkipUpdate = ZIRK_RESULT(-1);

// Calls onCall, and queues the command for the next update pass. The caller must hold the API lock.
ZIRK_RESULT runCommand(QueuedCommand &command);

// Makes a command with the arguments `values` for the object with this handle, and runs it with runCommand.
template <class C, class... Values> ZIRK_RESULT run(uint32_t object, const Values &...values)
{
    Queued<C> command(object);
    argumentsOf(command.fields) = std::tie(values...);
    return runCommand(command.trim());
}

// Adds a command without onUpdate to the running captures, if there are any: a marker (command/markers.h), or a call of
// a getter that has already returned its result to the host. `values` are then the getter's arguments and result.
template <class C, class... Values> ZIRK_RESULT addToCaptures(uint32_t object, const Values &...values)
{
    static_assert(!HasUpdate<C>);
    return runtimeOf(object)->mAsyncManager->isCapturing() ? run<C>(object, values...) : ZIRK_OK;
}

// Writes a command into a capture as if the host had just given it. When a capture starts in the middle of a game, such
// commands restore the current state.
template <class C, class... Values> void print(CommandPrinter &printer, uint32_t object, const Values &...values)
{
    Queued<C> command(object);
    argumentsOf(command.fields) = std::tie(values...);
    printer.print(command);
}
