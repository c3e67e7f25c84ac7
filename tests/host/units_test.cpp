// The parameter indices in the headers must match the parameters of the built-in units.
#include "host.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <map>

using Units = Host;

// Calls onEnumerator(name, value, unit) for each line "PREFIXname = value," of a header. `unit` comes from the last
// comment "/* ZIRK_DSP_TYPE_unit:" before that line.
template <class Callback>
static void forEachEnumerator(const std::string &header, const std::string &prefix, Callback onEnumerator)
{
    const std::string unitComment = "/* ZIRK_DSP_TYPE_";
    const std::string linePrefix = "    " + prefix;
    std::ifstream file(ZIRK_TEST_DATA "/../../include/" + header);
    std::string unit;
    int value = -1;
    for (std::string line; getline(file, line);)
    {
        if (line.starts_with(unitComment))
            unit = line.substr(unitComment.size(), line.find(':') - unitComment.size());
        if (line.starts_with("enum"))
            value = -1;
        if (!line.starts_with(linePrefix))
            continue;
        const size_t end = std::min(line.find_first_of(" ,", linePrefix.size()), line.size());
        value = line.find(" = ") == end ? atoi(line.c_str() + end + 3) : value + 1;
        onEnumerator(line.substr(linePrefix.size(), end - linePrefix.size()), value, unit);
    }
}

// Returns only the letters and digits, in upper case: "Early/Late Mix" and EARLY_LATE_MIX both become EARLYLATEMIX.
static std::string simplify(const std::string &name)
{
    std::string simplified;
    for (const char c : name)
        if (isalnum(c))
            simplified += char(toupper(c));
    return simplified;
}

TEST_F(Units, ParameterIndicesMatchTheHeader)
{
    initSystem();
    std::map<std::string, int> unitTypes; // the values of ZIRK_DSP_TYPE, by the names of the units
    forEachEnumerator("zirk_common.h", "ZIRK_DSP_TYPE_",
                      [&](const std::string &name, int value, const std::string &) { unitTypes[name] = value; });

    int unitCount = 0;
    forEachEnumerator("zirk_units.h", "ZIRK_DSP_",
                      [&](const std::string &name, int index, const std::string &unit)
                      {
                          const ZIRK_DSP_DESCRIPTION *description = nullptr;
                          if (system->getDSPInfoByType(ZIRK_DSP_TYPE(unitTypes.at(unit)), &description) != ZIRK_OK)
                              return; // if the engine lacks this unit, the comparison of counts below fails
                          ASSERT_TRUE(name.starts_with(unit + "_")) << name;
                          const std::string documentedName = simplify(name.substr(unit.size()));
                          if (documentedName == "NUMPARAMETERS")
                          {
                              unitCount++;
                              EXPECT_EQ(description->numparameters, index) << name;
                              return;
                          }
                          ASSERT_LT(index, description->numparameters) << name;
                          const char *actualName = description->paramdesc[index]->name;
                          // A parameter's description contains only the beginning of a long name.
                          const bool isNameCut = strlen(actualName) == sizeof description->paramdesc[index]->name - 1;
                          EXPECT_EQ(isNameCut ? documentedName.substr(0, simplify(actualName).size()) : documentedName,
                                    simplify(actualName))
                              << name;
                      });
    int registeredCount = 0;
    ASSERT_EQ(system->getNumPlugins(ZIRK_PLUGINTYPE_DSP, &registeredCount), ZIRK_OK);
    EXPECT_EQ(unitCount, registeredCount);
}
