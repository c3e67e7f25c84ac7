// Reads and writes the arguments of a call as text, for captures and error reports. This works for each plain struct
// without code of its own: fieldsOf() lists the fields in their order of declaration.
#pragma once
#include "command/parsearg.h"
#include "runtime/debug.h"
#include "runtime/formatarg.h"
#include "runtime/strings.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <type_traits>

// Converts to any type, so that countFields can initialise a field whose type it doesn't know. The conversion needs no
// definition, because it never runs.
struct AnyField
{
    template <class T> operator T() const;
};

template <class R>
concept IsCommand = requires
{
    R::kName;
};

// Counts the fields of an aggregate by trying how many initialisers its braces accept. The base class of a command
// takes one initialiser, which is subtracted.
template <class R, class... Fields> consteval int countFields()
{
    if constexpr (requires { R{Fields()..., AnyField()}; })
        return countFields<R, Fields..., AnyField>();
    else
        return int(sizeof...(Fields)) - IsCommand<R>;
}

// Returns references to the fields of a record, as a tuple.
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
    int usedLength = 0;
    const auto put = [&](const auto &value)
    { usedLength += ZIRK_FormatArg(buffer + usedLength, capacity - usedLength, value); };
    const char *separator = "{";
    std::apply([&](const auto &...fields) { ((put(separator), put(fields), separator = ","), ...); }, fieldsOf(record));
    put("}");
    return usedLength;
}
template <class R>
requires std::is_class_v<R> && std::is_aggregate_v<R> ZIRK_RESULT ZIRK_ParseArg(char *&cursor, R &record)
{
    char *textInBraces;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, textInBraces));
    ZIRK_RESULT result = ZIRK_OK;
    const auto parseField = [&](auto &field) { return (result = ZIRK_ParseArg(textInBraces, field)) == ZIRK_OK; };
    std::apply([&](auto &...fields) { static_cast<void>((... && parseField(fields))); }, fieldsOf(record));
    return result;
}

// A text of up to Size - 1 characters. Where it is the last field of a command, the queue stores only the bytes in use.
template <int Size> class Text
{
public:
    operator const char *() const { return mText; }
    const char *text() const { return mText; }
    void operator=(const char *text) { ZIRK_strcpy_safe(mText, text, Size); } // cuts off what is too long
    // Returns false, and copies nothing, if the text is null or too long.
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
template <int Size> ZIRK_RESULT ZIRK_ParseArg(char *&cursor, Text<Size> &text)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, field));
    ZIRK_ASSERT_TEXT(text.set(field), "ZIRK_strlen(field) < bufferLength", ZIRK_ERR_FORMAT);
    return ZIRK_OK;
}

// Parses a text that may itself contain commas, quotes or braces. `fieldsAfter` is the number of fields that follow the
// text in the line.
template <int Size> ZIRK_RESULT parseRawText(char *&cursor, int fieldsAfter, Text<Size> &text)
{
    char *field;
    ZIRK_TRY(ZIRK_ParseTextField(cursor, fieldsAfter, field));
    return text.set(field) ? ZIRK_OK : ZIRK_ERR_FORMAT;
}

// The number of Text fields in a tuple of references.
template <class Fields> constexpr int countTexts = 0;
template <int Size, class... Fields>
constexpr int countTexts<std::tuple<Text<Size> &, Fields...>> = 1 + countTexts<std::tuple<Fields...>>;
template <class Field, class... Fields>
constexpr int countTexts<std::tuple<Field, Fields...>> = countTexts<std::tuple<Fields...>>;

// Up to 32 event parameters with their values. The key of a parameter is its ID or its name. As text, the list is the
// number of parameters, then all keys, then all values: "2, {{1,2},{3,4}}, {0.5,1}".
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
    int32_t bytes() const { return count * int32_t(sizeof(Item)); } // size of the items in use
    // Moves the second half of the items to `secondHalf`. Returns false if there are fewer than two items.
    bool splitList(ParameterList &secondHalf)
    {
        secondHalf.count = count / 2;
        count -= secondHalf.count;
        std::copy_n(end(), secondHalf.count, secondHalf.items);
        return secondHalf.count > 0;
    }
    // Returns false, and changes nothing, if a pointer is null or the list would be too long.
    bool set(const Key *keys, const float *values, int parameterCount)
    {
        if (parameterCount < 0 || parameterCount > 32 || !keys || !values)
            return false;
        for (count = 0; count < parameterCount; ++count)
            items[count] = {keys[count], values[count]};
        return true;
    }
};
template <class Key> int ZIRK_FormatArg(char *buffer, int capacity, const ParameterList<Key> &list)
{
    int usedLength = ZIRK_FormatArg(buffer, capacity, list.count);
    const auto put = [&](const auto &value)
    { usedLength += ZIRK_FormatArg(buffer + usedLength, capacity - usedLength, value); };
    const auto putAll = [&](auto member) // `member`: &Item::key or &Item::value
    {
        put(", {");
        for (int i = 0; i < list.count; ++i)
        {
            put(i > 0 ? "," : "");
            put(list.items[i].*member);
        }
        put("}");
    };
    putAll(&ParameterList<Key>::Item::key);
    putAll(&ParameterList<Key>::Item::value);
    return usedLength;
}

template <class Key> ZIRK_RESULT ZIRK_ParseArg(char *&cursor, ParameterList<Key> &list)
{
    list.count = 0;
    int32_t count;
    ZIRK_TRY(ZIRK_ParseArg(cursor, count));
    ZIRK_REQUIRE(count >= 0 && count <= 32, ZIRK_ERR_FORMAT);
    char *keys, *values;
    ZIRK_TRY(ZIRK_ParseNextField(cursor, keys));
    ZIRK_TRY(ZIRK_ParseNextField(cursor, values));
    for (; list.count < count; ++list.count)
    {
        ZIRK_TRY(ZIRK_ParseArg(keys, list.items[list.count].key));
        ZIRK_TRY(ZIRK_ParseArg(values, list.items[list.count].value));
    }
    return ZIRK_OK;
}

// The number of bytes at the end of the field that the queue needn't store; 0 unless the field is a text or a list.
template <class Field> uint32_t unusedBytes(const Field &field)
{
    if constexpr (requires { field.unusedBytes(); })
        return field.unusedBytes();
    return 0;
}
