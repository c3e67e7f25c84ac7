// Builds the bytes of bank files from their parts.
//
//     chunk("MAP ", id(7), array({bytes(0.0f, -80.0f), bytes(1.0f, 0.0f)}))
#pragma once
#include "bank_writer/sample_bank.h"
#include "zirk_common.h"

#include <vector>

constexpr uint32_t kNewestVersion = 146; // of bank files

// Returns the bytes of one field: a string unchanged, and a number in the byte order of this machine.
inline std::string field(const std::string &bytes)
{
    return bytes;
}
template <class T>
requires std::is_arithmetic_v<T> std::string field(T number)
{
    return bytesOf(number);
}
// Joins fields.
template <class... T> std::string bytes(const T &...parts)
{
    return (std::string() + ... + field(parts));
}

// Both functions return the ID of the model with this number. The first field of the ID is the number, and all other
// fields are 0. id() returns the ID as bytes, guid() as a structure.
inline std::string id(uint32_t number)
{
    return bytesOf(number) + std::string(12, '\0');
}
inline ZIRK_GUID guid(uint32_t number)
{
    return {number, 0, 0, {}};
}

// A chunk of a RIFF file: a name of four characters, the size in bytes, the data, and a zero byte if the size is odd.
template <class... T> std::string chunk(const std::string &name, const T &...parts)
{
    const std::string data = bytes(parts...);
    return name + bytesOf(uint32_t(data.size())) + data + std::string(data.size() % 2, '\0');
}
// A chunk that contains other chunks.
template <class... T> std::string list(const std::string &name, const T &...parts)
{
    return chunk("LIST", name, parts...);
}
// A part of an array or chunk: the size in bytes (16 bits), then the data.
template <class... T> std::string element(const T &...parts)
{
    const std::string data = bytes(parts...);
    return bytesOf(uint16_t(data.size())) + data;
}
// An array begins with a 16-bit number: twice the number of its elements, plus 1 if all elements share one size
// (`isShared`). A shared size is written once, before the first element. Otherwise each element begins with its own
// size.
inline std::string array(const std::vector<std::string> &elements, bool isShared = true)
{
    std::string all = bytesOf(uint16_t(elements.size() * 2 + (isShared && !elements.empty())));
    for (size_t i = 0; i < elements.size(); ++i)
        all += isShared && i > 0 ? elements[i] : element(elements[i]);
    return all;
}
// The number of characters (16 bits), then the characters.
inline std::string text(const std::string &characters)
{
    return bytesOf(uint16_t(characters.size())) + characters;
}

const std::string kNoProperties = list("PRPS"); // for a model whose properties have no curves and modulators
