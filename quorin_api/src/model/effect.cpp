// Reads and writes effects in bank files, and connects them with their DSP units.
#include "model/effect.h"

#include "runtime/convert.h"
#include "runtime/debug.h"
#include "zirk.hpp"
#include "zirk_dsp.h"

#include <cmath>

// Uses the same serialize methods for reading and writing, with the bank's version selecting the
// layout. An effect stores the fields of its own kind first. The DSP units add their parameters,
// and the part shared by all kinds follows where the version has it. A loaded unit still lacks
// ranges and defaults: `init` must run afterwards, look up the unit's description and hand it to
// `bind`. Float properties are found through a chain of overrides, in which a derived class
// answers for its own indices and passes the others to its base, down to the null returned here.
float *EffectModel::findPropertyField(uint32_t index)
{
    switch (index)
    {
    case PropertyIndex::Mix:
        return &mMix;
    case PropertyIndex::WetLevel:
        return &mWetLevel;
    case PropertyIndex::DryLevel:
        return &mDryLevel;
    case PropertyIndex::InputLevel:
        return &mInputLevel;
    default:
        return nullptr;
    }
}

void EffectModel::serializeBypass(BankStream &s)
{
    // Versions 61 to 145 keep this single flag in the effect's body. From 146 on, serializeEffect
    // stores all of mFlags instead, so handling the flag here too would shift the fields after it.
    if (s.mVersion >= 61 && s.mVersion < 146)
        s.serializeFlag(mFlags, Bypassed);
}

void EffectModel::serializeEffect(BankStream &s)
{
    // For older banks, the mix and the levels keep the defaults from their declarations.
    if (s.mVersion >= 146)
    {
        const BankScope chunk{s, "EFFB"};
        s.serialize(mFlags, mMix, mWetLevel, mDryLevel, mInputLevel);
    }
    serializeProperties(s);
}

// --- Parameters

ZIRK_RESULT EffectParameterData::allocate(uint32_t size)
{
    // Dropping the old block first lets a value be allocated again. If the new allocation fails,
    // the object is left empty, with size() 0.
    releaseReference();
    // One allocation holds the 16-byte Block and the data behind it. The sum is made in 64 bits
    // because a size such as 0xFFFFFFFF plus 16 would wrap around in 32 bits.
    void *memory = MemPool::global().allocAligned(uint64_t(size) + sizeof(Block), alignof(Block));
    ZIRK_ASSERT(memory, ZIRK_ERR_NO_MEMORY);
    mBlock = new (memory) Block{size, 1};
    return ZIRK_OK;
}

void EffectParameterData::releaseReference()
{
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last
    // reference. The acquire-release order makes what other threads did with the bytes before
    // their release visible before the memory is freed.
    if (mBlock && mBlock->references.fetch_sub(1, std::memory_order_acq_rel) == 1)
        MemPool::global().freeAligned(mBlock);
    mBlock = nullptr;
}

// `data` must be exactly the pointer that `lend` returned, and each loan may be returned once.
// Stepping back by one Block finds the header. The count isn't raised here, so the destructor
// removes the reference that `lend` added. Null, which `lend` returns for empty data, has no
// effect.
void EffectParameterData::takeBack(void *data)
{
    EffectParameterData reference; // its destructor removes the reference
    reference.mBlock = data ? static_cast<Block *>(data) - 1 : nullptr;
}

void EffectParameterValue::serialize(BankStream &s)
{
    // The type comes first because it determines what follows. For Count or an unknown number,
    // nothing more is stored, and `bind` later rejects the unknown number as a mismatch.
    s.serialize(mType);
    switch (mType)
    {
    case Type::Float:
        return s.serialize(mFloat);
    case Type::Int:
        return s.serialize(mInt);
    case Type::Bool:
        return s.serialize(mBool);
    case Type::Data:
    {
        uint32_t size = mData.size();
        s.serializeCompact(size);
        if (s.isReading() && size)
        {
            // The size comes from the bank, so it is compared with the remaining bytes before
            // memory is requested for it.
            s.require(s.mayHaveBytesLeft(size), ZIRK_ERR_CHUNK_END);
            if (s.mResult == ZIRK_OK)
                s.require(mData.allocate(size) == ZIRK_OK, ZIRK_ERR_NO_MEMORY);
        }
        // Uses mData.size() and not `size`: after a failed allocation the former is 0, while
        // `size` still holds the bank's number and would direct the copy to a null pointer.
        return s.serializeBytes(mData.data(), mData.size());
    }
    default:
        return;
    }
}

// A second call, after a plugin was loaded again, keeps the current value: mType is no longer
// Count by then, so the default isn't taken. A stored value isn't limited here either. With a
// range of 0 to 10, a 12 from the bank stays 12 until `setValue` is called.
ZIRK_RESULT EffectParameterValue::bind(const ZIRK_DSP_PARAMETER_DESC &description)
{
    ZIRK_ASSERT_TEXT(uint32_t(description.type) < uint32_t(Type::Count), "false", ZIRK_ERR_INTERNAL_FAULT);
    const bool isMissingInBank = mType == Type::Count;
    if (isMissingInBank)
        mType = Type(description.type);
    ZIRK_REQUIRE(mType == Type(description.type), ZIRK_ERR_PLUGIN_OTHER);
    switch (mType)
    {
    case Type::Float:
        mMinimum = description.floatdesc.min;
        mMaximum = description.floatdesc.max;
        mFloat = isMissingInBank ? description.floatdesc.defaultvalue : mFloat;
        break;
    case Type::Int:
        mMinimum = description.intdesc.min;
        mMaximum = description.intdesc.max;
        mInt = isMissingInBank ? description.intdesc.defaultvalue : mInt;
        break;
    case Type::Bool:
        mBool = isMissingInBank ? description.booldesc.defaultvalue : mBool;
        break;
    // Only Data gets here, since the type was checked above. It has no default, so data missing in
    // the bank stays empty.
    default:
        mDataType = description.datadesc.datatype;
        break;
    }
    mIsBound = true;
    return ZIRK_OK;
}

ZIRK_RESULT EffectParameterValue::setValue(int32_t value)
{
    ZIRK_ASSERT_TEXT(mType == Type::Int, "type() == ZIRK_DSP_PARAMETER_TYPE_INT", ZIRK_ERR_INTERNAL_FAULT);
    // Before `bind`, both limits are 0 and would turn any value into 0, so the value is stored
    // unchanged. With a range of 0 to 10, 15 becomes 10 and -3 becomes 0. A double holds every
    // int32_t exactly.
    mInt = mIsBound ? int32_t(std::min(std::max(double(value), mMinimum), mMaximum)) : value;
    return ZIRK_OK;
}

// The caller must make sure that the parameter is a float, because mFloat shares its memory with
// mInt and mBool. DSPEffectModel::setProperty does this with findPropertyField. NaN is stored as
// it is.
void EffectParameterValue::setValue(float value)
{
    mFloat = mIsBound && !std::isnan(value) ? float(std::min(std::max(double(value), mMinimum), mMaximum)) : value;
}

// --- Units

// Also finds the parameters of the unit that are floats: their indices begin with FirstGenericIndex.
float *DSPEffectModel::findPropertyField(uint32_t index)
{
    if (index < PropertyIndex::FirstGenericIndex)
        return EffectModel::findPropertyField(index);
    const uint32_t parameterIndex = index - PropertyIndex::FirstGenericIndex;
    const bool isFloat = parameterIndex < uint32_t(mParameters.count()) &&
                         mParameters[int(parameterIndex)].mType == EffectParameterValue::Type::Float;
    return isFloat ? &mParameters[int(parameterIndex)].mFloat : nullptr;
}

ZIRK_RESULT DSPEffectModel::setProperty(uint32_t index, float value)
{
    // Float parameters take the path below, so that `setValue` limits them to the unit's range.
    // Everything else is left to the base class.
    if (index < PropertyIndex::FirstGenericIndex || !findPropertyField(index))
        return EffectModel::setProperty(index, value);
    mParameters[int(index - PropertyIndex::FirstGenericIndex)].setValue(value);
    return ZIRK_OK;
}

void DSPEffectModel::serializeParameters(BankStream &s)
{
    const BankScope chunk{s, "PMEF"};
    uint32_t parameterCount = uint32_t(mParameters.count());
    s.serialize(parameterCount);
    s.check(parameterCount < 1024, "paramCount >= 0 && paramCount < 1024");
    s.resizeForReading(mParameters, parameterCount, 5); // a type has 4 bytes, and a value at least 1
    // Values are stored without names or indices: the position alone links a value to the unit's
    // parameter.
    for (EffectParameterValue &parameter : mParameters)
        s.serialize(parameter);
    s.serializeSince(110, mIsSideChainEnabled); // whether the unit uses its sidechain input
}

// `description` is null for a unit without parameters.
ZIRK_RESULT DSPEffectModel::bind(const ZIRK_DSP_DESCRIPTION *description)
{
    const int unitParameterCount = description ? description->numparameters : 0;
    const int storedCount = mParameters.count();
    // The array only grows. If the bank has 3 values and the unit 5, parameters 3 and 4 are added
    // and get defaults. If the bank has 5 and the unit 3, the last two stay unbound but are kept,
    // and are written again.
    if (storedCount < unitParameterCount)
        ZIRK_TRY(mParameters.resize(unitParameterCount));
    // Stays 0 until all parameters are bound, so after a failure getNumDSPParameters() reports
    // none, even if some were bound.
    mBoundCount = 0;
    for (int i = 0; i < unitParameterCount; ++i)
        ZIRK_TRY(mParameters[i].bind(*description->paramdesc[i]));
    mBoundCount = unitParameterCount;
    return ZIRK_OK;
}

// Banks refer to built-in units by numbers of their own. This is the ZIRK_DSP_TYPE for each of these numbers; 0 if the
// number isn't used.
static constexpr uint8_t kUnitTypes[] = {0,  1,  2,  3,  4, 5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 0,  0,  15, 16,
                                         17, 18, 19, 20, 0, 21, 22, 23, 24, 25, 26, 27, 0,  28, 29, 30, 31, 32, 33};
static_assert(kUnitTypes[std::size(kUnitTypes) - 1] == ZIRK_DSP_TYPE_MAX - 1, "banks need a number for the new unit");

void BuiltInEffectModel::serializeDSPType(BankStream &s)
{
    // The position in the table is the bank's number: type 15 is found at position 17. While a new
    // effect is read, mDSPType is still 0, which is found at position 0, so the check passes.
    const auto entry = std::find(std::begin(kUnitTypes), std::end(kUnitTypes), mDSPType);
    s.check(entry != std::end(kUnitTypes), "false", ZIRK_ERR_INTERNAL_FAULT);
    uint32_t bankNumber = uint32_t(entry - kUnitTypes);
    s.serialize(bankNumber);
    s.check(bankNumber < std::size(kUnitTypes), "value >= 0 && value < range");
    // The table is read only if the checks succeeded, because bankNumber could otherwise lie
    // beyond its end.
    mDSPType = s.mResult == ZIRK_OK ? kUnitTypes[bankNumber] : 0;
}

void BuiltInEffectModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "BEFF"};
    if (const BankScope body{s, "BEFB"})
    {
        s.serialize(mID);
        serializeSpeakerMode(s);
        serializeDSPType(s);
        serializeBypass(s);
    }
    serializeParameters(s);
    // Needs the type from the body and the parameters, so it comes after both. It must also
    // precede `init`, where a mode that is still a float would not match the unit's integer.
    if (s.isReading() && s.mVersion < 59 && mDSPType == ZIRK_DSP_TYPE_PAN)
        convertOldPanner(s);
    serializeEffect(s);
}

void BuiltInEffectModel::convertOldPanner(BankStream &s)
{
    using Type = EffectParameterValue::Type;
    s.check(mParameters.count() == 20, "mParameters.count() == LEGACY_PANNER_PARAMCOUNT");
    if (s.mResult != ZIRK_OK)
        return;
    EffectParameterValue &mode = mParameters[0];
    s.check(mode.mType == Type::Float, "parameter->type() == ZIRK_DSP_PARAMETER_TYPE_FLOAT");
    // Copied first because mFloat and mInt share their memory. Without the conversion, the bits of
    // 2.0 would be read as the integer 1073741824.
    const float value = mode.mFloat;
    mode.mType = Type::Int;
    mode.mInt = toInt32(value);
}

ZIRK_RESULT BuiltInEffectModel::init(ZIRK::System *system)
{
    const ZIRK_DSP_DESCRIPTION *description = nullptr;
    if (mDSPType > ZIRK_DSP_TYPE_MIXER) // the mixer unit has no parameters
        ZIRK_TRY(system->getDSPInfoByType(ZIRK_DSP_TYPE(mDSPType), &description));
    const ZIRK_RESULT result = bind(description);
    // `description` isn't null here: without one, `bind` has no parameters to compare and can't
    // return this error.
    if (result == ZIRK_ERR_PLUGIN_OTHER)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "BuiltInEffectModel", "init",
                 "DSP type '%s' (dsp index %d) has mismatched parameters to those in the bank\n", description->name,
                 int(mDSPType));
    return result;
}

// The parameters carry their own types, so they can be read while the plugin is still missing.
void PluginEffectModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "PEFF"};
    if (const BankScope body{s, "PEFB"})
    {
        s.serialize(mID);
        serializeSpeakerMode(s);
        s.serialize(mPluginName);
        s.serializeSince(54, mSecondName); // unused
        serializeBypass(s);
    }
    serializeParameters(s);
    serializeEffect(s);
}

ZIRK_RESULT PluginEffectModel::init(ZIRK::System *system, bool isQuiet)
{
    // getPluginHandle sets the handle only on success, so clearing it first marks the plugin as
    // missing if the search fails. After a parameter mismatch the handle stays set, and
    // updatePluginHandle doesn't search again.
    mPluginHandle = 0;
    const ZIRK_RESULT pluginResult = getPluginHandle(system, mPluginName.text(), &mPluginHandle);
    if (pluginResult == ZIRK_ERR_PLUGIN_UNAVAILABLE)
        ZIRK_LOG(isQuiet ? ZIRK_DEBUG_LEVEL_LOG : ZIRK_DEBUG_LEVEL_WARNING, "PluginEffectModel", "init",
                 "Missing DSP plugin '%s'\n", mPluginName.text());
    ZIRK_REQUIRE(pluginResult == ZIRK_OK, pluginResult);
    const ZIRK_DSP_DESCRIPTION *description;
    ZIRK_TRY(system->getDSPInfoByPlugin(mPluginHandle, &description));
    const ZIRK_RESULT result = bind(description);
    if (result == ZIRK_ERR_PLUGIN_OTHER)
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "PluginEffectModel", "init",
                 "DSP plugin '%s' has mismatched parameters to those in the bank\n", mPluginName.text());
    return result;
}

void PluginEffectModel::updatePluginHandle(ZIRK::System *system)
{
    const ZIRK_DSP_DESCRIPTION *description;
    // The description is requested only to test whether the handle is still valid. If the search
    // fails, the handle is 0 and the next call tries again, hence the quiet log.
    if (!mPluginHandle || system->getDSPInfoByPlugin(mPluginHandle, &description) != ZIRK_OK)
        init(system, true);
}

ZIRK_RESULT getPluginHandle(ZIRK::System *system, const char *name, uint32_t *handle)
{
    ZIRK_ASSERT_TEXT(system, "system != 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(name, "name != 0", ZIRK_ERR_INTERNAL_FAULT);
    ZIRK_ASSERT_TEXT(handle, "handle_out != 0", ZIRK_ERR_INTERNAL_FAULT);
    int pluginCount = 0;
    ZIRK_TRY(system->getNumPlugins(ZIRK_PLUGINTYPE_DSP, &pluginCount));
    for (int i = 0; i < pluginCount; ++i)
    {
        uint32_t plugin;
        const ZIRK_DSP_DESCRIPTION *description;
        ZIRK_TRY(system->getPluginHandle(ZIRK_PLUGINTYPE_DSP, i, &plugin));
        ZIRK_TRY(system->getDSPInfoByPlugin(plugin, &description));
        // The limit is the size of the name array, so a name that fills it without a terminator
        // isn't read past its end. The first match wins.
        if (std::strncmp(description->name, name, sizeof(description->name)) == 0)
            return *handle = plugin, ZIRK_OK;
    }
    return ZIRK_ERR_PLUGIN_UNAVAILABLE;
}

// --- Sends and sidechains

float *SendEffectModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Volume ? &mLevel : EffectModel::findPropertyField(index);
}

void SendEffectModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "SEFF"};
    if (const BankScope body{s, "SEFB"})
    {
        s.serialize(mID);
        serializeSpeakerMode(s);
        s.serialize(mReturnBus, mLevel);
        serializeBypass(s);
    }
    serializeEffect(s);
}

float *SideChainEffectModel::findPropertyField(uint32_t index)
{
    return index == PropertyIndex::Volume ? &mLevel : EffectModel::findPropertyField(index);
}

void SideChainEffectModel::serialize(BankStream &s)
{
    // Shared by both layouts. Its scope closes before serializeEffect runs, so the common chunks
    // lie beside SCEF and not inside it.
    const auto serializeBody = [&]
    {
        const BankScope body{s, "SCEF"};
        s.serialize(mID, mIsActive, mTargets);
        if (s.mVersion >= 74)
            serializeSpeakerMode(s);
        s.serializeSince(83, mModulators);
        s.serializeSince(136, mLevel);
    };
    // These banks have the body alone, without a list around it or common effect data. Version
    // 100, for example, has modulators but no level, which stays at 0 dB.
    if (s.mVersion < 136)
        return serializeBody();
    const BankScope item{s, "LIST", "SCFF"};
    serializeBody();
    serializeEffect(s);
}

uint32_t SpectralSideChainEffectModel::downmix() const
{
    // Bits 8 to 11 are tested in place: 0x103 gives 0x100 and thus 1, while 0x003 gives 0, so that
    // channel 3 is analysed.
    const uint32_t mode = mSettings & 0xF00;
    ZIRK_CHECK_TEXT(mode <= 0x100, "false");
    return mode != 0;
}

float *SpectralSideChainEffectModel::findPropertyField(uint32_t index)
{
    switch (index)
    {
    case PropertyIndex::Volume:
        return &mLevel;
    case PropertyIndex::AnalysisMinimum:
        return &mAnalysisMinimum;
    case PropertyIndex::AnalysisMaximum:
        return &mAnalysisMaximum;
    default:
        return EffectModel::findPropertyField(index);
    }
}

void SpectralSideChainEffectModel::serialize(BankStream &s)
{
    const BankScope item{s, "LIST", "SSFF"};
    if (const BankScope body{s, "SSEF"})
    {
        s.serialize(mID, mLevel, mAnalysisMinimum, mAnalysisMaximum, mSettings);
        // These 8 bytes lie between the settings and the modulators, so they must be passed over
        // at exactly this point.
        s.skipObsolete(8);
        s.serialize(mModulators);
    }
    serializeEffect(s);
}
