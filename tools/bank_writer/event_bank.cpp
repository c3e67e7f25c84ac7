#include "bank_writer/event_bank.h"

#include "runtime/hash.h"

// Returns the bytes of the ID that hosts use for a parameter: a hash of the GUID, calculated field by field.
std::string EventBank::publicId(uint32_t number)
{
    const ZIRK_GUID id = guid(number);
    uint32_t firstHash = 0, secondHash = 0;
    hashlittle2(&id.Data1, sizeof id.Data1, &firstHash, &secondHash);
    hashlittle2(&id.Data2, sizeof id.Data2, &firstHash, &secondHash);
    hashlittle2(&id.Data3, sizeof id.Data3, &firstHash, &secondHash);
    hashlittle2(&id.Data4, sizeof id.Data4, &firstHash, &secondHash);
    return ::bytes(firstHash, secondHash);
}

uint64_t EventBank::keyOf(const std::string &text)
{
    uint32_t low = 0, high = 0;
    hashlittle2(text.data(), uint32_t(text.size()), &low, &high);
    return uint64_t(high) << 32 | low;
}
