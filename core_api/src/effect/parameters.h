// The rows of a unit's parameter table.
#pragma once
#include "zirk_dsp.h"

#include <array>
#include <string_view>

// Names and labels have 15 characters at most; longer ones are cut.
constexpr ZIRK_DSP_PARAMETER_DESC parameter(ZIRK_DSP_PARAMETER_TYPE type, std::string_view name, std::string_view label,
                                            const char *description)
{
    ZIRK_DSP_PARAMETER_DESC row = {};
    row.type = type;
    name.copy(row.name, sizeof row.name - 1);
    label.copy(row.label, sizeof row.label - 1);
    row.description = description;
    return row;
}

constexpr ZIRK_DSP_PARAMETER_DESC floatParameter(std::string_view name, std::string_view label, float min, float max,
                                                 float defaultValue, const char *description)
{
    ZIRK_DSP_PARAMETER_DESC row = parameter(ZIRK_DSP_PARAMETER_TYPE_FLOAT, name, label, description);
    row.floatdesc = {min, max, defaultValue, {ZIRK_DSP_PARAMETER_MAPPING_AUTO, {}}};
    return row;
}

constexpr ZIRK_DSP_PARAMETER_DESC intParameter(std::string_view name, std::string_view label, int min, int max,
                                               int defaultValue, const char *description,
                                               const char *const *valueNames = nullptr)
{
    ZIRK_DSP_PARAMETER_DESC row = parameter(ZIRK_DSP_PARAMETER_TYPE_INT, name, label, description);
    row.intdesc = {min, max, defaultValue, false, valueNames};
    return row;
}

constexpr ZIRK_DSP_PARAMETER_DESC boolParameter(std::string_view name, std::string_view label, bool defaultValue,
                                                const char *description, const char *const *valueNames = nullptr)
{
    ZIRK_DSP_PARAMETER_DESC row = parameter(ZIRK_DSP_PARAMETER_TYPE_BOOL, name, label, description);
    row.booldesc = {defaultValue, valueNames};
    return row;
}

constexpr ZIRK_DSP_PARAMETER_DESC dataParameter(std::string_view name, std::string_view label,
                                                ZIRK_DSP_PARAMETER_DATA_TYPE datatype, const char *description)
{
    ZIRK_DSP_PARAMETER_DESC row = parameter(ZIRK_DSP_PARAMETER_TYPE_DATA, name, label, description);
    row.datadesc = {datatype};
    return row;
}

template <class... Rows> constexpr std::array<ZIRK_DSP_PARAMETER_DESC, sizeof...(Rows)> parameterTable(Rows... rows)
{
    return {rows...};
}
