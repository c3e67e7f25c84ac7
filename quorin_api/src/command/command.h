// Whatever a host asks of the event runtime to do is a command: a record of its arguments with two steps. All else
// follows from its name and its fields.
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
// Commands stand in unnamed namespaces, beside the exported methods that are their only users. Their fields are plain
// data, at most five; a text or a list comes last.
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
                                                        {"Bus::", Kind::Bus},
                                                        {"VCA::", Kind::VCA},
                                                        {"Bank::", Kind::Bank}};
    for (const auto &[start, kind] : kNames)
        if (name.starts_with(start))
            return kind;
    return Kind::None;
}

template <CommandName Name> struct Command
{
    static constexpr const char *kName = Name.text;
    static constexpr Kind kKind = kindOf(Name.text);
};

struct CommandType
{
    const char *name;
    Kind kind;
    void (*show)(const QueuedCommand &, ArgumentText &);
    ZIRK_RESULT (*onCall)(QueuedCommand &);
    ZIRK_RESULT (*onUpdate)(QueuedCommand &);
};

// A step names in its parameter what it works on. What plays has a findObject of its own, beside its shadow.
template <class C, class Object> ZIRK_RESULT take(ZIRK_RESULT (C::*step)(Object &), C &command, uint32_t handle)
{
    Object *object = findObject<Object>(handle);
    return object ? (command.*step)(*object) : ZIRK_ERR_BAD_HANDLE;
}

// A command on its way: plain bytes.
template <class C> struct Queued : QueuedCommand
{
    C fields;

    explicit Queued(uint32_t object) : QueuedCommand{&kType, sizeof(Queued), object}
    {
        static_assert(std::is_trivially_copyable_v<C> && sizeof(Queued) <= 768 && sizeof(QueuedCommand) == 16);
    }
    static C &in(QueuedCommand &command) { return static_cast<Queued &>(command).fields; }

    Queued &trimmed()
    {
        uint32_t unused = 0;
        std::apply([&](const auto &...each) { ((unused = unusedBytes(each)), ...); }, fieldsOf(fields));
        size = uint32_t(sizeof(Queued)) - unused;
        return *this;
    }

    static void show(const QueuedCommand &command, ArgumentText &text)
    {
        std::apply([&](const auto &...each) { (text.add(each), ...); },
                   fieldsOf(static_cast<const Queued &>(command).fields));
    }
    static ZIRK_RESULT onCall(QueuedCommand &command)
    {
        if constexpr (requires { &C::onCall; })
            return take(&C::onCall, in(command), command.object);
        return ZIRK_OK;
    }
    static ZIRK_RESULT onUpdate(QueuedCommand &command) { return take(&C::onUpdate, in(command), command.object); }

    static constexpr CommandType kType = {C::kName, C::kKind, show, onCall, onUpdate};
};

constexpr ZIRK_RESULT kNothingLeft = ZIRK_RESULT(-1); // from an onCall that makes onUpdate needless

// Under the API lock.
ZIRK_RESULT runCommand(QueuedCommand &command);

template <class C, class... Values> ZIRK_RESULT run(uint32_t object, const Values &...values)
{
    Queued<C> command(object);
    fieldsOf(command.fields) = std::tie(values...);
    return runCommand(command.trimmed());
}
