// Builds the bytes of bank files from their parts.
//
//     chunk("MAP ", id(7), array({bytes(0.0f, -80.0f), bytes(1.0f, 0.0f)}))
#pragma once
#include "bank_writer/sample_bank.h"
#include "zirk_common.h"

#include <vector>

constexpr uint32_t kNewestVersion = 146; // of bank files

inline std::string field(const std::string &bytes)
{
    return bytes;
}
template <class T>
requires std::is_arithmetic_v<T> std::string field(T number)
{
    return bytesOf(number);
}
template <class... T> std::string bytes(const T &...parts)
{
    return (std::string() + ... + field(parts));
}

// IDs whose first field is `number` and whose other fields are 0: as bytes, and as a ZIRK_GUID.
inline std::string id(uint32_t number)
{
    return bytesOf(number) + std::string(12, '\0');
}
inline ZIRK_GUID guid(uint32_t number)
{
    return {number, 0, 0, {}};
}

template <class... T> std::string chunk(const std::string &name, const T &...parts)
{
    const std::string data = bytes(parts...);
    return name + bytesOf(uint32_t(data.size())) + data + std::string(data.size() % 2, '\0');
}
template <class... T> std::string list(const std::string &name, const T &...parts)
{
    return chunk("LIST", name, parts...);
}
// Data with its size before it.
template <class... T> std::string element(const T &...parts)
{
    const std::string data = bytes(parts...);
    return bytesOf(uint16_t(data.size())) + data;
}
// If all elements have the same size (`isShared`), the array states this size once, before the elements. Otherwise each
// element begins with its own size.
inline std::string array(const std::vector<std::string> &elements, bool isShared = true)
{
    std::string all = bytesOf(uint16_t(elements.size() * 2 + (isShared && !elements.empty())));
    for (size_t i = 0; i < elements.size(); ++i)
        all += isShared && i > 0 ? elements[i] : element(elements[i]);
    return all;
}
inline std::string text(const std::string &characters)
{
    return bytesOf(uint16_t(characters.size())) + characters;
}

const std::string kNoProperties = list("PRPS");
