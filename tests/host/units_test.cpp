// The places that the manual gives for the parameters of built-in units are the units' own.
#include "host.h"

#include <cstring>
#include <fstream>
#include <map>
#include <regex>

using Units = Host;

static std::string header(const std::string &name)
{
    std::ifstream file(ZIRK_TEST_DATA "/../../include/" + name);
    return {std::istreambuf_iterator<char>(file), {}};
}

// "Early/Late Mix" and EARLY_LATE_MIX are both EARLYLATEMIX.
static std::string letters(const std::string &name)
{
    std::string plain;
    for (const char c : name)
        if (isalnum(c))
            plain += char(toupper(c));
    return plain;
}

template <class Found> static void eachMatch(const std::string &text, const char *pattern, Found found)
{
    const std::regex regex(pattern);
    for (std::sregex_iterator match(text.begin(), text.end(), regex); match != std::sregex_iterator(); ++match)
        found(*match);
}

TEST_F(Units, ParametersHaveThePlacesThatTheHeaderNames)
{
    init();
    std::map<std::string, int> types;
    eachMatch(header("zirk_common.h"), "ZIRK_DSP_TYPE_(\\w+) = (\\d+)",
              [&](const std::smatch &match) { types[match[1]] = stoi(match[2]); });

    int units = 0;
    eachMatch(header("zirk_units.h"), "ZIRK_DSP_TYPE_(\\w+):[^{]*\\{([^}]*)\\}", [&](const std::smatch &unit) {
        const std::string name = unit[1];
        const auto type = ZIRK_DSP_TYPE(types.at(name));
        const ZIRK_DSP_DESCRIPTION *description = nullptr;
        if (system->getDSPInfoByType(type, &description) != ZIRK_OK)
            return; // counted below
        units++;
        int index = -1;
        eachMatch(unit[2], "ZIRK_DSP_(\\w+)(?: = (\\d+))?(?=,|\\n)", [&](const std::smatch &parameter) {
            if (!parameter.str(1).starts_with(name + "_"))
                return; // in a comment
            index = parameter[2].matched ? stoi(parameter[2]) : index + 1;
            const std::string documented = letters(parameter.str(1).substr(name.size()));
            if (documented == "NUMPARAMETERS")
            {
                EXPECT_EQ(description->numparameters, index) << name;
                return;
            }
            ASSERT_LT(index, description->numparameters) << name;
            const char *actual = description->paramdesc[index]->name;
            const bool cut = strlen(actual) == sizeof description->paramdesc[index]->name - 1;
            EXPECT_EQ(cut ? documented.substr(0, letters(actual).size()) : documented, letters(actual)) << name;
        });
    });
    int registered = 0;
    ASSERT_EQ(system->getNumPlugins(ZIRK_PLUGINTYPE_DSP, &registered), ZIRK_OK);
    EXPECT_EQ(units, registered);
}
