// Whatever a host asks the event runtime to do is a command: a struct of its arguments with two steps, onCall and
// onUpdate. Its place in the queue, its line in a capture, the parser for that line and the text in error reports all
// follow from its name and its fields.
//
//     struct SetPitch : Command<"EventInstance::setPitch">
//     {
//         float pitch;
//
//         // In the host's call: checks the arguments and shows their effect at once.
//         ZIRK_RESULT onCall(ShadowEventInstance &shadow) { ... }
//         // In the next update pass: does it.
//         ZIRK_RESULT onUpdate(EventInstance &instance) { return instance.setPitch(pitch); }
//     };
//
// A command without onUpdate is a question: onCall answers it at once, and it is queued only for a capture to record.
//
// Commands stand in unnamed namespaces, beside the exported methods that are their only users. Their fields are plain
// data, at most five; a text or a list comes last. If the arguments in a command's line or call have another order than
// the fields, or leave some out, the command lists them itself: `auto arguments() { return std::tie(name, value); }`. A
// command that no exported method uses, only captures, is registered by `template struct Queued<SetPitch>;`.
#pragma once
#include "command/arguments.h"
#include "command/asyncmanager.h"

#include <algorithm>
#include <string_view>

template <size_t Size> struct CommandName
{
    consteval CommandName(const char (&name)[Size]) { std::copy_n(name, Size, text); }
    char text[Size];
};

consteval Kind kindOf(std::string_view name)
{
    constexpr std::pair<const char *, Kind> kNames[] = {{"System::", Kind::System},
                                                        {"EventDescription::", Kind::EventDescription},
                                                        {"EventInstance::", Kind::EventInstance},
                                                        {"ParameterInstance::", Kind::ParameterInstance},
                                                        {"Bus::", Kind::Bus},
                                                        {"VCA::", Kind::VCA},
                                                        {"Bank::", Kind::Bank}};
    for (const auto &[start, kind] : kNames)
        if (name.starts_with(start))
            return kind;
    return Kind::None;
}

// `Output` is the kind of object that the command finds or creates. The last argument is then that object's handle.
template <CommandName Name, Kind Output = Kind::None> struct Command
{
    static constexpr const char *kName = Name.text;
    static constexpr Kind kKind = kindOf(Name.text);
    static constexpr Kind kOutputKind = Output;
    static constexpr bool kIsCaptured = true;
    static constexpr bool kIsReplayable = true;
};

template <class C>
concept HasUpdate = requires
{
    &C::onUpdate;
};

template <class C> auto argumentsOf(C &command)
{
    if constexpr (requires { command.arguments(); })
        return command.arguments();
    else
        return fieldsOf(command);
}

constexpr uint32_t kMaxCommandSize = 768;

struct CommandType
{
    const char *name;
    Kind kind;
    Kind outputKind;
    bool isQuestion;
    bool isCaptured;
    bool isReplayable;

    void (*show)(const QueuedCommand &, ArgumentWriter &);
    // Constructs a command in `memory`, which has room for kMaxCommandSize bytes, from the arguments in a capture's
    // line. `version` is that of the library that wrote the capture.
    ZIRK_RESULT (*parse)(void *memory, char *line, uint32_t version);
    // Points to the handle of the object that the command returns; null if it returns none.
    uint32_t *(*output)(QueuedCommand &);
    // A capture's line starts with the size in bytes that a command with a list had in older versions. 0 for other
    // commands.
    int32_t (*listSize)(const QueuedCommand &);
    // Moves the second half of the command's list to `rest`, a copy of the command. False if there is nothing to split.
    bool (*split)(QueuedCommand &, QueuedCommand &rest);

    ZIRK_RESULT (*onCall)(QueuedCommand &);
    ZIRK_RESULT (*onUpdate)(QueuedCommand &);
};

// The list of all commands, in which replays look up a command by its name.
class ListedCommand
{
public:
    explicit ListedCommand(const CommandType &type) : mType(type), mNext(std::exchange(sFirst, this)) {}
    template <class Step> static void each(Step step)
    {
        for (const ListedCommand *listed = sFirst; listed; listed = listed->mNext)
            step(listed->mType);
    }

private:
    const CommandType &mType;
    const ListedCommand *const mNext;
    static constinit inline const ListedCommand *sFirst = nullptr;
};

// Calls a step with the object that the handle names. The type of the step's parameter selects the object: the shadow,
// or the playing object behind it, for which findObject is specialised.
template <class C, class Object> ZIRK_RESULT take(ZIRK_RESULT (C::*step)(Object &), C &command, uint32_t handle)
{
    Object *object = findObject<Object>(handle);
    return object ? (command.*step)(*object) : ZIRK_ERR_BAD_HANDLE;
}

// A command as it lies in the queue: head and arguments as plain bytes.
template <class C> struct Queued : QueuedCommand
{
    C fields;

    explicit Queued(uint32_t object) : QueuedCommand{&kType, sizeof(Queued), object}
    {
        static_assert(std::is_trivially_copyable_v<C> && sizeof(Queued) <= kMaxCommandSize);
        static_assert(sizeof(QueuedCommand) == 16);
        static_cast<void>(sListed); // instantiates sListed, which registers the command
    }
    static C &in(QueuedCommand &command) { return static_cast<Queued &>(command).fields; }

    // Reduces `size` by the bytes that the last field doesn't use.
    Queued &trimmed()
    {
        uint32_t unused = 0;
        std::apply([&](const auto &...each) { ((unused = unusedBytes(each)), ...); }, fieldsOf(fields));
        size = uint32_t(sizeof(Queued)) - unused;
        return *this;
    }

    static void show(const QueuedCommand &command, ArgumentWriter &text)
    {
        if (C::kKind > Kind::System)
            text.add(command.object);
        std::apply([&](const auto &...each) { (text.add(each), ...); },
                   argumentsOf(in(const_cast<QueuedCommand &>(command))));
    }

    static ZIRK_RESULT parse(void *memory, char *line, uint32_t version)
    {
        Queued &command = *new (memory) Queued(0);
        command.fields = C();
        int32_t size = 0;
        if constexpr (kHasList)
            ZIRK_TRY(ZIRK_ParseArg(line, size));
        if (C::kKind > Kind::System)
            ZIRK_TRY(ZIRK_ParseArg(line, command.object));
        ZIRK_TRY(parseArguments(command.fields, line, version));
        ZIRK_REQUIRE(size >= listSize(command), ZIRK_ERR_FORMAT);
        command.trimmed();
        return ZIRK_OK;
    }

    static uint32_t *output(QueuedCommand &command)
    {
        if constexpr (C::kOutputKind == Kind::None)
            return nullptr;
        else
            return &std::get<kArguments - 1>(argumentsOf(in(command)));
    }

    static int32_t listSize(const QueuedCommand &command)
    {
        constexpr int32_t kHead = C::kKind == Kind::System ? 24 : 32;
        if constexpr (kHasList)
            return kHead + static_cast<const Queued &>(command).fields.parameters.bytes();
        return 0;
    }
    static bool split(QueuedCommand &command, QueuedCommand &rest)
    {
        if constexpr (kHasList)
            return in(command).parameters.split(in(rest).parameters);
        return false;
    }

    static ZIRK_RESULT onCall(QueuedCommand &command)
    {
        if constexpr (requires { &C::onCall; })
            return take(&C::onCall, in(command), command.object);
        return ZIRK_OK;
    }
    static ZIRK_RESULT onUpdate(QueuedCommand &command)
    {
        if constexpr (HasUpdate<C>)
            return take(&C::onUpdate, in(command), command.object);
        return ZIRK_OK;
    }

    static constexpr CommandType kType = {
        .name = C::kName,
        .kind = C::kKind,
        .outputKind = C::kOutputKind,
        .isQuestion = !HasUpdate<C>,
        .isCaptured = C::kIsCaptured,
        .isReplayable = C::kIsReplayable,
        .show = show,
        .parse = parse,
        .output = output,
        .listSize = listSize,
        .split = split,
        .onCall = onCall,
        .onUpdate = onUpdate,
    };
    static inline const ListedCommand sListed{kType};

private:
    using Arguments = decltype(argumentsOf(std::declval<C &>()));
    static constexpr int kArguments = std::tuple_size_v<Arguments>;
    static constexpr bool kHasList = requires(C command) { command.parameters.count; };

    // Lines of older captures lack some arguments. A command with such arguments defines its own isGiven(argument,
    // version).
    static bool isGiven([[maybe_unused]] const C &fields, [[maybe_unused]] int argument,
                        [[maybe_unused]] uint32_t version)
    {
        if constexpr (requires { fields.isGiven(argument, version); })
            return fields.isGiven(argument, version);
        return true;
    }

    // A text may contain the characters that end a field. So if a command has only one text, that text is whatever
    // remains of the line without the other arguments.
    static ZIRK_RESULT parseArguments(C &fields, char *line, uint32_t version)
    {
        ZIRK_RESULT result = ZIRK_OK;
        int index = -1;
        const auto read = [&](auto &field)
        {
            if (!isGiven(fields, ++index, version))
                return true;
            if constexpr (countTexts<Arguments> == 1 && countTexts<std::tuple<decltype(field)>> == 1)
            {
                int behind = 0;
                for (int i = index + 1; i < kArguments; ++i)
                    behind += isGiven(fields, i, version);
                result = parseOnlyText(line, behind, field);
            }
            else
                result = ZIRK_ParseArg(line, field);
            return result == ZIRK_OK;
        };
        std::apply([&](auto &...each) { static_cast<void>((... && read(each))); }, argumentsOf(fields));
        return result;
    }
};

// A command's onCall returns this when nothing is left to do for its onUpdate. Then the command is not queued.
constexpr ZIRK_RESULT kSkipUpdate = ZIRK_RESULT(-1);

// Calls onCall, and queues the command for the next pass. The caller holds the API lock.
ZIRK_RESULT runCommand(QueuedCommand &command);

template <class C, class... Values> ZIRK_RESULT run(uint32_t object, const Values &...values)
{
    Queued<C> command(object);
    argumentsOf(command.fields) = std::tie(values...);
    return runCommand(command.trimmed());
}

// Lets a capture record a question that the caller has answered already.
template <class C, class... Values> ZIRK_RESULT record(uint32_t object, const Values &...values)
{
    static_assert(!HasUpdate<C>);
    return runtimeOf(object)->mAsyncManager->isCaptured() ? run<C>(object, values...) : ZIRK_OK;
}

// Writes a command to a capture as if the host had just called it. A capture that starts late uses this to record the
// current state.
template <class C, class... Values> void print(CommandPrinter &printer, uint32_t object, const Values &...values)
{
    Queued<C> command(object);
    argumentsOf(command.fields) = std::tie(values...);
    printer.print(command);
}
