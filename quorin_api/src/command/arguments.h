// Arguments of calls: the fields of a record or a command in their order, and their text.
#pragma once
#include "runtime/formatarg.h"

#include <cstring>
#include <tuple>
#include <type_traits>

struct AnyField
{
    template <class T> operator T() const;
};

template <class R, class... Fields> consteval int countFields()
{
    if constexpr (requires { R{Fields()..., AnyField()}; })
        return countFields<R, Fields..., AnyField>();
    else
        return int(sizeof...(Fields)) - requires
        {
            R::kName;
        }; // the base of a command counts, but has no fields
}

// clang-format off
template <class R> constexpr auto fieldsOf(R &record)
{
    constexpr int count = countFields<std::remove_const_t<R>>();
    static_assert(count <= 5);
    if constexpr (count <= 0) return std::tuple<>();
    else if constexpr (count == 1) { auto &[a] = record; return std::tie(a); }
    else if constexpr (count == 2) { auto &[a, b] = record; return std::tie(a, b); }
    else if constexpr (count == 3) { auto &[a, b, c] = record; return std::tie(a, b, c); }
    else if constexpr (count == 4) { auto &[a, b, c, d] = record; return std::tie(a, b, c, d); }
    else { auto &[a, b, c, d, e] = record; return std::tie(a, b, c, d, e); }
}
// clang-format on

// As text, a record is its fields in braces: "{{1,2,3},{0,0,0},{0,0,1},{0,1,0}}".
template <class R>
requires std::is_class_v<R> && std::is_aggregate_v<R>
int ZIRK_FormatArg(char *buffer, int capacity, const R &record)
{
    int used = 0;
    const auto put = [&](const auto &value) { used += ZIRK_FormatArg(buffer + used, capacity - used, value); };
    const char *before = "{";
    std::apply([&](const auto &...fields) { ((put(before), put(fields), before = ","), ...); }, fieldsOf(record));
    put("}");
    return used;
}

// Less than Size characters. The queue does without what a text or a list at the end of a command doesn't use.
template <int Size> class Text
{
public:
    operator const char *() const { return mText; }
    bool set(const char *text)
    {
        if (!text || std::strlen(text) >= Size)
            return false;
        std::strcpy(mText, text);
        return true;
    }
    uint32_t unusedBytes() const { return uint32_t(Size - 1 - std::strlen(mText)); }

private:
    char mText[Size];
};
template <int Size> int ZIRK_FormatArg(char *buffer, int capacity, const Text<Size> &text)
{
    return ZIRK_FormatArg(buffer, capacity, static_cast<const char *>(text));
}

// Up to 32 parameters. As text "2, {{1,2},{3,4}}, {0.5,1}": their number, what names them, their values.
template <class Key> struct ParameterList
{
    struct Item
    {
        Key key;
        float value;
    };
    int count;
    Item items[32];

    Item *begin() { return items; }
    Item *end() { return items + count; }
    const Item *begin() const { return items; }
    const Item *end() const { return items + count; }
    uint32_t unusedBytes() const { return uint32_t(size_t(32 - count) * sizeof(Item)); }
    bool set(const Key *keys, const float *values, int number)
    {
        if (number < 0 || number > 32 || !keys || !values)
            return false;
        for (count = 0; count < number; ++count)
            items[count] = {keys[count], values[count]};
        return true;
    }
};
template <class Key> int ZIRK_FormatArg(char *buffer, int capacity, const ParameterList<Key> &list)
{
    int used = ZIRK_FormatArg(buffer, capacity, list.count);
    const auto put = [&](const auto &value) { used += ZIRK_FormatArg(buffer + used, capacity - used, value); };
    const auto putAll = [&](auto part)
    {
        put(", {");
        for (int i = 0; i < list.count; ++i)
        {
            put(i > 0 ? "," : "");
            put(list.items[i].*part);
        }
        put("}");
    };
    putAll(&ParameterList<Key>::Item::key);
    putAll(&ParameterList<Key>::Item::value);
    return used;
}

template <class Field> uint32_t unusedBytes(const Field &field)
{
    if constexpr (requires { field.unusedBytes(); })
        return field.unusedBytes();
    return 0;
}
