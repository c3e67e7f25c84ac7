// Converts the arguments of an API call to text, for error reports and for captures of the event runtime's commands.
// ZIRK_FormatArg writes one value to `buffer`, at most `capacity` bytes with the terminator. It returns the length
// without the terminator, or `capacity` when the text was cut.
#pragma once
#include "zirk_common.h"

#include <type_traits>

int ZIRK_FormatArg(char *buffer, int capacity, int32_t value);
int ZIRK_FormatArg(char *buffer, int capacity, uint32_t value);
int ZIRK_FormatArg(char *buffer, int capacity, uint64_t value);
int ZIRK_FormatArg(char *buffer, int capacity, float value);
int ZIRK_FormatArg(char *buffer, int capacity, bool value);
int ZIRK_FormatArg(char *buffer, int capacity, char value);
int ZIRK_FormatArg(char *buffer, int capacity, const char *value);
int ZIRK_FormatArg(char *buffer, int capacity, const void *value);
int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_GUID &value);
int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_VECTOR &value);

// For out-parameters: writes the address, a colon, and the value at this address.
int ZIRK_FormatArg(char *buffer, int capacity, const int32_t *value);
int ZIRK_FormatArg(char *buffer, int capacity, const uint32_t *value);
int ZIRK_FormatArg(char *buffer, int capacity, const float *value);
int ZIRK_FormatArg(char *buffer, int capacity, const int64_t *value);
int ZIRK_FormatArg(char *buffer, int capacity, const uint64_t *value);
int ZIRK_FormatArg(char *buffer, int capacity, const bool *value);
int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_GUID *value);
int ZIRK_FormatArg(char *buffer, int capacity, const ZIRK_VECTOR *value);

// For arrays: writes "{1,22,3}".
int ZIRK_FormatArg(char *buffer, int capacity, const int32_t *values, int count);
int ZIRK_FormatArg(char *buffer, int capacity, const float *values, int count);

// A GUID as text, for the log.
struct IDText
{
    explicit IDText(const ZIRK_GUID &id) { ZIRK_FormatArg(text, sizeof(text), id); }
    char text[39];
};

// Writes the arguments of one call to the caller's buffer, with ", " between them.
class ArgumentWriter
{
public:
    ArgumentWriter(char *buffer, int capacity) : mText(buffer), mCapacity(capacity) { mText[0] = 0; }
    ArgumentWriter(const ArgumentWriter &) = delete;

    template <class T> void add(const T &value)
    {
        addSeparator();
        mUsed += ZIRK_FormatArg(mText + mUsed, mCapacity - mUsed, value);
    }
    // Adds the text in a buffer that may lack a terminator: at most `length` bytes are read. Null is written as "0".
    void add(const char *buffer, int length);

    const char *text() const { return mText; }
    int length() const { return isCut() ? mCapacity - 1 : mUsed; }
    bool isCut() const { return mUsed == mCapacity; }

private:
    void addSeparator()
    {
        if (mHasArguments)
            mUsed += ZIRK_FormatArg(mText + mUsed, mCapacity - mUsed, ", ");
        mHasArguments = true;
    }

    char *const mText;
    const int mCapacity;
    int mUsed = 0;              // length of the text; mCapacity when the text was cut
    bool mHasArguments = false; // also true if the only argument was an empty text
};

// The arguments of one call as text, in a buffer of its own.
class ArgumentText : public ArgumentWriter
{
public:
    template <class... Args> explicit ArgumentText(const Args &...args) : ArgumentWriter(mBuffer, sizeof(mBuffer))
    {
        addAll(args...);
    }

private:
    void addAll() {}
    // A struct can have a method that adds its value as the host has passed it.
    template <class Argument, class... Rest> void addAll(const Argument &argument, const Rest &...rest)
    {
        if constexpr (requires { argument.printTo(*this); })
            argument.printTo(*this);
        else if constexpr (std::is_function_v<std::remove_pointer_t<Argument>>)
            add(reinterpret_cast<const void *>(argument));
        else
            add(argument);
        addAll(rest...);
    }
    // For a text buffer of the host and its length: adds the text, not the buffer's address.
    template <class... Rest> void addAll(char *const &buffer, const int &length, const Rest &...rest)
    {
        add(buffer, length);
        add(length);
        addAll(rest...);
    }

    char mBuffer[256];
};
