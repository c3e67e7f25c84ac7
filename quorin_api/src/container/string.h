// A text in a model. Banks contain tens of thousands of texts, and most are empty. So an empty text allocates no
// memory.
#pragma once
#include "container/array.h"

class String
{
public:
    const char *text() const { return mCharacters.isEmpty() ? "" : mCharacters.data(); } // never null
    int length() const { return std::max(mCharacters.count() - 1, 0); }
    bool isEmpty() const { return mCharacters.isEmpty(); }
    bool operator==(const char *other) const { return std::strcmp(text(), other) == 0; }

    // Copies `text`; null means an empty text.
    ZIRK_RESULT set(const char *text)
    {
        const size_t length = text ? std::strlen(text) : 0;
        ZIRK_ASSERT_TEXT(length < 1024 * 1024 - 1, "count < (1024 * 1024)", ZIRK_ERR_INTERNAL_FAULT);
        ZIRK_TRY(resize(int(length)));
        std::copy_n(text, length, mCharacters.data());
        return ZIRK_OK;
    }
    // Allocates `length` characters, which the caller must fill, and a terminator.
    ZIRK_RESULT resize(int length)
    {
        ZIRK_TRY(mCharacters.clear());
        if (length > 0)
            ZIRK_TRY(mCharacters.resize(length + 1));
        return ZIRK_OK;
    }
    char *data() { return mCharacters.data(); } // where the caller writes the characters after resize()

private:
    DynamicArray<char> mCharacters; // with the terminator
};
