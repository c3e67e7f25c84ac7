// Builds the parameter table of a unit. Each row starts with the index of the parameter, as in zirk_units.h, for
// example ZIRK_DSP_ECHO_DELAY.
#pragma once
#include "zirk_dsp.h"
#include "zirk_units.h"

#include <array>
#include <string_view>

// One row of the table: a parameter and its index.
struct ParameterRow
{
    int index = -1;
    ZIRK_DSP_PARAMETER_DESC description = {};
};

// Makes a row of any type. `label` is the unit of measurement, such as "Hz". Names and labels are cut after 15
// characters.
constexpr ParameterRow parameter(int index, ZIRK_DSP_PARAMETER_TYPE type, std::string_view name, std::string_view label,
                                 const char *description)
{
    ParameterRow row = {index};
    row.description.type = type;
    name.copy(row.description.name, sizeof row.description.name - 1);
    label.copy(row.description.label, sizeof row.description.label - 1);
    row.description.description = description;
    return row;
}

constexpr ParameterRow floatParameter(int index, std::string_view name, std::string_view label, float min, float max,
                                      float defaultValue, const char *description)
{
    ParameterRow row = parameter(index, ZIRK_DSP_PARAMETER_TYPE_FLOAT, name, label, description);
    row.description.floatdesc = {min, max, defaultValue, {ZIRK_DSP_PARAMETER_MAPPING_AUTO, {}}};
    return row;
}

constexpr ParameterRow intParameter(int index, std::string_view name, std::string_view label, int min, int max,
                                    int defaultValue, const char *description, const char *const *valueNames = nullptr)
{
    ParameterRow row = parameter(index, ZIRK_DSP_PARAMETER_TYPE_INT, name, label, description);
    row.description.intdesc = {min, max, defaultValue, false, valueNames};
    return row;
}

constexpr ParameterRow boolParameter(int index, std::string_view name, std::string_view label, bool defaultValue,
                                     const char *description, const char *const *valueNames = nullptr)
{
    ParameterRow row = parameter(index, ZIRK_DSP_PARAMETER_TYPE_BOOL, name, label, description);
    row.description.booldesc = {defaultValue, valueNames};
    return row;
}

constexpr ParameterRow dataParameter(int index, std::string_view name, std::string_view label,
                                     ZIRK_DSP_PARAMETER_DATA_TYPE datatype, const char *description)
{
    ParameterRow row = parameter(index, ZIRK_DSP_PARAMETER_TYPE_DATA, name, label, description);
    row.description.datadesc = {datatype};
    return row;
}

// checkedTable() calls this function if a row is out of order. Such a table does not compile, because the function is
// not constexpr.
void parameterRowIsOutOfOrder();

// Returns the descriptions of all rows. Does not compile if a row is not at its index.
template <size_t kCount>
constexpr std::array<ZIRK_DSP_PARAMETER_DESC, kCount> checkedTable(const std::array<ParameterRow, kCount> &rows)
{
    std::array<ZIRK_DSP_PARAMETER_DESC, kCount> table = {};
    for (size_t i = 0; i < kCount; ++i)
    {
        if (rows[i].index != int(i))
            parameterRowIsOutOfOrder();
        table[i] = rows[i].description;
    }
    return table;
}
// The parameter table of a unit with `kCount` parameters, from one row for each of them.
template <size_t kCount, class... Rows> constexpr auto parameterTable(Rows... rows)
{
    static_assert(sizeof...(Rows) == kCount);
    return checkedTable<kCount>({rows...});
}
