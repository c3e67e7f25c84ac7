// A musical grid: instruments start, and transitions happen, only at its points.
#pragma once
#include "model/bankstream.h"

struct Quantization
{
    enum class Unit : uint32_t
    {
        None,
        Bar,
        Eighth, // an eighth note
        Count
    };

    Unit unit = Unit::None;
    int32_t count = 0; // number of units from one grid point to the next

    explicit operator bool() const { return unit != Unit::None; }
    void serialize(BankStream &s) { s.serialize(unit, count); }
};
