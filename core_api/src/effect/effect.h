// The base class of the built-in effect units. A unit derives from Effect, describes itself in kInfo, lists its
// parameters in a table, and defines only those of the methods below that it needs. Effect turns the unit's methods
// into the plugin callbacks that the engine calls (ZIRK_DSP_DESCRIPTION).
//
//     static constexpr auto kParameters = parameterTable<ZIRK_DSP_DISTORTION_NUM_PARAMETERS>(
//         floatParameter(ZIRK_DSP_DISTORTION_LEVEL, "Level", "", 0, 1, 0.5f, "..."));
//
//     class DSPDistortion final : public Effect<DSPDistortion, kParameters>
//     {
//     public:
//         static constexpr EffectInfo kInfo = {"ZIRK Distortion", ZIRK_DSP_TYPE_DISTORTION};
//         ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels);
//     };
//     constinit const BuiltInUnit kDistortionUnit = effectUnit<DSPDistortion>();
//
// Methods that a unit may define. A misspelt name compiles, but is never called.
//
// Creation and destruction:
//     ZIRK_RESULT prepare()             before the parameters get their defaults: allocates memory
//     ZIRK_RESULT onCreated()           after the parameters have got their defaults
//     ZIRK_RESULT onDestroy()           before the destructor. Members such as OwnedArray free their memory themselves
//
// Sound, called by the mixer:
//     void onSoundStart()               before the first block of a sound, which is the first block ever, or the first
//                                       one after a reset or after the unit was idle. Clears what is left of earlier
//                                       sounds, and applies the current parameter values without ramps
//     void onReset()                    when the unit is reset. Clears the state that onSoundStart() keeps
//     ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)
//                                       processes a block of interleaved frames; `in` and `out` may be the same
//     ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out,
//                         bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
//                                       instead of render(), for a unit that chooses its own output format
//     ZIRK_RESULT processQuery(bool inputsIdle, uint32_t frames)
//                                       before each block: ZIRK_OK if the unit must run, ZIRK_ERR_DSP_DONTPROCESS if
//                                       its output would equal its input, or ZIRK_ERR_DSP_SILENCE to make it idle.
//                                       Without this method, the unit becomes idle one block after its inputs
//     ZIRK_RESULT onEvent(uint32_t event, void *data1, void *data2)
//                                       for each of the events in kInfo.events
//
// Setting a parameter, called by host threads in this order; T is float or int:
//     ZIRK_RESULT checkValue(int index, T value)
//                                       returns an error if the value can't be set: ZIRK_ERR_NOT_SUPPORTED for a
//                                       read-only parameter
//     T limitValue(int index, T value)  returns the value to store. Only needed if the limits in the table, which the
//                                       engine has already applied, are not enough
//     ZIRK_RESULT allocateFor(int index, T value)
//                                       allocates the memory that the mixer will need for the new value, because the
//                                       mixer itself must not allocate
//     ZIRK_RESULT onParameterSet(int index)
//                                       after the new value was stored
//     ZIRK_RESULT setData(int index, void *data, uint32_t length)
//                                       sets a data parameter
//
// Reading a parameter, called by host threads:
//     float reportedValue(int index)    the value of a float parameter that hosts read, if it can differ from the value
//                                       that was set
//     const char *floatFormat(int index)
//                                       the printf format for the text of a float parameter; "%.02f" by default,
//                                       "%d" for whole numbers
//     const char *intText(int index, int value)
//                                       the text of an int parameter, or null to print the number. Without this method,
//                                       the text comes from the value names in the table
//     const char *boolText(int index, bool value)
//                                       the text of a bool parameter: "true" or "false" without this method
//     ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text)
//                                       returns a data parameter
//
// A unit reads its own parameters with value<float>(index), value<int>(index) and value<bool>(index), in any thread. In
// the mixer, mJob has what the mixer knows about the unit in this block. For example, mJob.mTick is the number of the
// block, and mJob.mPreviousTick the number of the last block in which the unit ran.
#pragma once
#include "dsp/builtin_unit.h"
#include "effect/parameters.h"
#include "runtime/convert.h"
#include "runtime/debug.h"
#include "runtime/strings.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <concepts>
#include <type_traits>
#include <utility>

// What a unit type tells the engine about itself, apart from its parameters.
struct EffectInfo
{
    std::string_view name;
    ZIRK_DSP_TYPE type;
    uint32_t version = 0x00020000; // of the unit type; hosts can read it
    int inputs = 1;                // 0 for a generator
    uint16_t events = 0;           // DSPEvent bits that the unit handles
    bool hasValueTexts = true;     // parameter values can be read as text
};

// Returns false if any sample is NaN, infinite, or a million times as loud as full scale. Such samples come from
// feedback loops or from broken units. Compares the bits of the samples as integers: without the sign, a larger float
// also has larger bits.
inline bool isValidSignal(const float *samples, uint32_t count)
{
    constexpr int32_t kNoSign = INT32_MAX, kLoudest = std::bit_cast<int32_t>(1e6f);
    int32_t isTooLoud = 0; // -1 if any sample is too loud. The loop has no early exit, so that it can be vectorised
    for (uint32_t i = 0; i < count; ++i)
        isTooLoud |= -((std::bit_cast<int32_t>(samples[i]) & kNoSign) >= kLoudest);
    return isTooLoud == 0;
}

// `Unit` is the derived class, and `kTable` its parameter table.
template <class Unit, const auto &kTable> class Effect : public DSPI
{
public:
    static constexpr auto &kParameterTable = kTable;

    // If the unit reads a new value, it also sees what the host has set before this one.
    template <class T> T value(int index) const
    {
        return std::bit_cast<std::conditional_t<std::is_same_v<T, bool>, int32_t, T>>(
            mValueBits[index].load(std::memory_order_acquire));
    }
    // Only stores the value. The host sets parameters through EffectCallbacks::set().
    template <class T> void setValue(int index, T value)
    {
        mValueBits[index].store(std::bit_cast<uint32_t>(value), std::memory_order_release);
    }
    // Stores `newValue`, unless the host has set the parameter since the unit read `oldValue`.
    void replaceValue(int index, float oldValue, float newValue)
    {
        uint32_t expectedBits = std::bit_cast<uint32_t>(oldValue);
        mValueBits[index].compare_exchange_strong(expectedBits, std::bit_cast<uint32_t>(newValue));
    }

    // --- Idle detection, called by the mixer.
    // The default processQuery(): the unit becomes idle one block after its inputs.
    ZIRK_RESULT queryWithShortTail(bool inputsIdle, uint32_t frames)
    {
        const ZIRK_RESULT result = runUntilTailEnds(*this, inputsIdle, frames, mSystem->mDSPBlockSize);
        if (result == ZIRK_ERR_DSP_SILENCE)
            fadeOutTail();
        return result;
    }
    // Call this when the unit becomes idle although its output may still ring: the graph then fades it out.
    void fadeOutTail() { mMustCrossfadeOutput |= !mIsIdle && !mLastOutput.endsSilent(); }
    // Call this when the output jumps. If a sound is playing, the graph then crossfades the old output to the new one.
    void smoothJump() { mMustCrossfadeOutput |= mLastOutput.mNumChannels && mLastOutput.mTick == mJob.mPreviousTick; }
    // Makes the unit idle if its inputs are idle and its query before the block has returned ZIRK_ERR_DSP_SILENCE.
    // Returns `queryResult`.
    ZIRK_RESULT goIdleIfSilent(bool inputsIdle, ZIRK_RESULT queryResult)
    {
        if (inputsIdle && queryResult == ZIRK_ERR_DSP_SILENCE)
            goIdle();
        return queryResult;
    }
    // Call this before each block that the unit renders: a unit that was idle starts a new sound.
    void startSoundIfIdle()
    {
        if constexpr (requires(Unit unit) { unit.onSoundStart(); })
            if (mIsIdle)
                static_cast<Unit *>(this)->onSoundStart();
        mIsIdle = false;
    }
    // Resets the unit. The next block starts a new sound.
    void resetState()
    {
        if constexpr (requires(Unit unit) { unit.onReset(); })
            static_cast<Unit *>(this)->onReset();
        mIsIdle = true;
        mIdleSince = kSinceReset;
    }

protected:
    // The channel count for which a unit allocates memory before it runs; few sounds have more.
    int usualChannels() const { return std::max(mSystem->mSpeakerModeChannels, 2); }

    // Makes the unit idle even if its inputs are not. onSoundStart() runs before the next block that the unit renders.
    void goIdle()
    {
        if (!std::exchange(mIsIdle, true))
            mIdleSince = mJob.mClock;
    }
    // Returns how many frames the unit has been idle, at most 1e9. After a reset and before the first sound, the result
    // is 0. For use in onSoundStart().
    float idleFrames() const
    {
        return mIdleSince == kSinceReset ? 0 : std::min(float(mJob.mClock - mIdleSince) / DSPClock::kUnity, 1e9f);
    }

private:
    static constexpr uint64_t kSinceReset = UINT64_MAX;

    std::atomic<uint32_t> mValueBits[kTable.size()] = {}; // the bits of each parameter's value: float, int or bool
    uint64_t mIdleSince = kSinceReset; // DSPClock::mClock when the unit became idle; kSinceReset after a reset
    bool mIsIdle = true;               // the next block starts a new sound
};

// The plugin callbacks of a unit type, which call the methods of the unit.
template <class Unit> struct EffectCallbacks
{
    static Unit &unit(ZIRK_DSP_STATE *state) { return *static_cast<Unit *>(DSPI::from(state)); }

    static ZIRK_RESULT create(ZIRK_DSP_STATE *state)
    {
        Unit &self = unit(state);
        if constexpr (requires { self.prepare(); })
            ZIRK_TRY(self.prepare());
        for (int i = 0; i < int(Unit::kParameterTable.size()); ++i)
        {
            const ZIRK_DSP_PARAMETER_DESC &row = Unit::kParameterTable[i];
            const ZIRK_RESULT result =
                row.type == ZIRK_DSP_PARAMETER_TYPE_FLOAT  ? self.setParameterFloat(i, row.floatdesc.defaultvalue)
                : row.type == ZIRK_DSP_PARAMETER_TYPE_INT  ? self.setParameterInt(i, row.intdesc.defaultvalue)
                : row.type == ZIRK_DSP_PARAMETER_TYPE_BOOL ? self.setParameterBool(i, row.booldesc.defaultvalue)
                                                           : ZIRK_OK;
            if (result != ZIRK_ERR_NOT_SUPPORTED) // the result for a read-only parameter, which keeps its value
                ZIRK_TRY(result);
        }
        if constexpr (requires { self.onCreated(); })
            ZIRK_TRY(self.onCreated());
        return ZIRK_OK;
    }

    static ZIRK_RESULT release(ZIRK_DSP_STATE *state) { return unit(state).onDestroy(); }
    static ZIRK_RESULT reset(ZIRK_DSP_STATE *state)
    {
        unit(state).resetState();
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int frames, int channels, int *)
    {
        Unit &self = unit(state);
        if (!in)
            return ZIRK_OK;
        // NaN and infinity would stay in filters and feedback delays for ever. So an input block that contains such
        // samples is replaced by silence, and a unit whose output contains them is reset.
        const uint32_t samples = frames * channels;
        if (!isValidSignal(in, samples))
        {
            std::fill_n(out, samples, 0.0f);
            in = out;
        }
        self.startSoundIfIdle();
        ZIRK_TRY(self.render(in, out, frames, channels));
        if (!isValidSignal(out, samples))
        {
            std::fill_n(out, samples, 0.0f);
            self.resetState();
        }
        return ZIRK_OK;
    }
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int frames, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        Unit &self = unit(state);
        if (operation == ZIRK_DSP_PROCESS_QUERY)
            return self.goIdleIfSilent(inputsIdle, self.process(frames, in, out, inputsIdle, operation));
        self.startSoundIfIdle();
        return self.process(frames, in, out, inputsIdle, operation);
    }
    static ZIRK_RESULT processQuery(ZIRK_DSP_STATE *state, bool inputsIdle, unsigned int frames, unsigned int, int,
                                    ZIRK_SPEAKERMODE)
    {
        Unit &self = unit(state);
        if constexpr (requires { self.processQuery(inputsIdle, frames); })
            return self.goIdleIfSilent(inputsIdle, self.processQuery(inputsIdle, frames));
        else
            return self.goIdleIfSilent(inputsIdle, self.queryWithShortTail(inputsIdle, frames));
    }
    static ZIRK_RESULT event(ZIRK_DSP_STATE *state, uint32_t event, void *data1, void *data2)
    {
        return unit(state).onEvent(event, data1, data2);
    }

    template <class T> static ZIRK_RESULT set(ZIRK_DSP_STATE *state, int index, T value)
    {
        Unit &self = unit(state);
        if constexpr (requires { self.checkValue(index, value); })
            if (const ZIRK_RESULT result = self.checkValue(index, value); result != ZIRK_OK)
                return result;
        if constexpr (requires {
                          {
                              self.limitValue(index, value)
                              } -> std::same_as<T>;
                      })
            value = self.limitValue(index, value);
        if constexpr (requires { self.allocateFor(index, value); })
        {
            const auto memoryOwner = self.setMemoryOwner(); // the memory counts as used by this unit
            ZIRK_TRY(self.allocateFor(index, value));
        }
        self.setValue(index, value);
        if constexpr (requires { self.onParameterSet(index); })
            return self.onParameterSet(index);
        return ZIRK_OK;
    }
    static ZIRK_RESULT setFloat(ZIRK_DSP_STATE *state, int index, float value) { return set(state, index, value); }
    static ZIRK_RESULT setInt(ZIRK_DSP_STATE *state, int index, int value) { return set(state, index, value); }
    static ZIRK_RESULT setBool(ZIRK_DSP_STATE *state, int index, bool value)
    {
        return set<int32_t>(state, index, value);
    }
    static ZIRK_RESULT setData(ZIRK_DSP_STATE *state, int index, void *data, unsigned int length)
    {
        return unit(state).setData(index, data, length);
    }

    // Prepares the host's buffer for the text of a parameter value: empties the buffer and returns it. Returns null if
    // the host wants no text, or if the unit has no texts.
    static char *prepareText(char *text)
    {
        if (text)
            *text = 0;
        return Unit::kInfo.hasValueTexts ? text : nullptr;
    }
    static ZIRK_RESULT getFloat(ZIRK_DSP_STATE *state, int index, float *value, char *text)
    {
        text = prepareText(text);
        Unit &self = unit(state);
        *value = self.template value<float>(index);
        if constexpr (requires { self.reportedValue(index); })
            *value = self.reportedValue(index);
        const char *format = "%.02f";
        if constexpr (requires { self.floatFormat(index); })
            format = self.floatFormat(index);
        if (text && std::string_view(format) == "%d")
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, "%d", toInt32(*value));
        else if (text)
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, format, double(*value));
        return ZIRK_OK;
    }
    static ZIRK_RESULT getInt(ZIRK_DSP_STATE *state, int index, int *value, char *text)
    {
        text = prepareText(text);
        Unit &self = unit(state);
        *value = self.template value<int>(index);
        const auto &range = Unit::kParameterTable[index].intdesc;
        const char *valueText = range.valuenames ? range.valuenames[*value - range.min] : nullptr;
        if constexpr (requires { self.intText(index, *value); })
            valueText = self.intText(index, *value);
        if (text && valueText)
            ZIRK_strcpy_safe(text, valueText, ZIRK_DSP_VALUESTR_LENGTH);
        else if (text)
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, "%d", *value);
        return ZIRK_OK;
    }
    static ZIRK_RESULT getBool(ZIRK_DSP_STATE *state, int index, bool *value, char *text)
    {
        text = prepareText(text);
        Unit &self = unit(state);
        *value = self.template value<bool>(index);
        const char *valueText = *value ? "true" : "false";
        if constexpr (requires { self.boolText(index, *value); })
            valueText = self.boolText(index, *value);
        if (text)
            ZIRK_strcpy_safe(text, valueText, ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }
    static ZIRK_RESULT getData(ZIRK_DSP_STATE *state, int index, void **data, unsigned int *length, char *text)
    {
        return unit(state).getData(index, data, length, text);
    }
};

// Pointers to all rows of a unit's parameter table, because ZIRK_DSP_DESCRIPTION needs an array of pointers.
template <class Unit>
constexpr auto kParameterPointers = []
{
    std::array<ZIRK_DSP_PARAMETER_DESC *, Unit::kParameterTable.size()> pointers = {};
    for (size_t i = 0; i < pointers.size(); ++i)
        pointers[i] =
            const_cast<ZIRK_DSP_PARAMETER_DESC *>(&Unit::kParameterTable[i]); // the engine never writes to them
    return pointers;
}();

// The description of a unit type. It has a callback for each method that the unit defines.
template <class Unit>
constexpr ZIRK_DSP_DESCRIPTION kEffectDescription = []
{
    using Callbacks = EffectCallbacks<Unit>;
    const auto hasParameterOfType = [](ZIRK_DSP_PARAMETER_TYPE type)
    {
        for (const ZIRK_DSP_PARAMETER_DESC &row : Unit::kParameterTable)
            if (row.type == type)
                return true;
        return false;
    };

    ZIRK_DSP_DESCRIPTION description = {};
    description.sdkversion = ZIRK_DSP_SDK_VERSION;
    Unit::kInfo.name.copy(description.name, sizeof description.name - 1);
    description.version = Unit::kInfo.version;
    description.numinputbuffers = Unit::kInfo.inputs;
    description.numoutputbuffers = 1;

    description.create = Callbacks::create;
    if constexpr (requires(Unit unit) { unit.onDestroy(); })
        description.release = Callbacks::release;
    description.reset = Callbacks::reset;
    if constexpr (requires { &Unit::process; })
        description.process = Callbacks::process;
    else
    {
        description.read = Callbacks::read;
        description.processquery = Callbacks::processQuery;
    }

    description.numparameters = int(Unit::kParameterTable.size());
    description.paramdesc = const_cast<ZIRK_DSP_PARAMETER_DESC **>(kParameterPointers<Unit>.data());
    if (hasParameterOfType(ZIRK_DSP_PARAMETER_TYPE_FLOAT))
    {
        description.setparameterfloat = Callbacks::setFloat;
        description.getparameterfloat = Callbacks::getFloat;
    }
    if (hasParameterOfType(ZIRK_DSP_PARAMETER_TYPE_INT))
    {
        description.setparameterint = Callbacks::setInt;
        description.getparameterint = Callbacks::getInt;
    }
    if (hasParameterOfType(ZIRK_DSP_PARAMETER_TYPE_BOOL))
    {
        description.setparameterbool = Callbacks::setBool;
        description.getparameterbool = Callbacks::getBool;
    }
    if constexpr (requires { &Unit::setData; })
        description.setparameterdata = Callbacks::setData;
    if constexpr (requires { &Unit::getData; })
        description.getparameterdata = Callbacks::getData;

    // These callbacks create and free what all units of this type share in one system.
    if constexpr (requires { &Unit::systemRegister; })
        description.systemregister = Unit::systemRegister;
    if constexpr (requires { &Unit::systemDeregister; })
        description.systemderegister = Unit::systemDeregister;
    return description;
}();

// Makes the registration of a unit type, from which the engine creates the units.
template <class Unit> constexpr BuiltInUnit effectUnit()
{
    DSPRegistration registration = {};
    registration.mDescription = &kEffectDescription<Unit>;
    registration.mInstanceSize = sizeof(Unit);
    registration.mType = Unit::kInfo.type;
    registration.mEventMask = Unit::kInfo.events;
    if constexpr (Unit::kInfo.events != 0)
        registration.mEvent = EffectCallbacks<Unit>::event;
    registration.mConstruct = constructUnit<Unit>;
    return registration;
}

// Calls loop(channels). For common channel counts the argument is a compile-time constant, so that the compiler can
// unroll loops over the channels: forChannels(channels, [&](auto count) { ... for (int c = 0; c < count; c++) ... });
template <class Loop> auto forChannels(int channels, Loop loop)
{
    switch (channels)
    {
    case 1:
        return loop(std::integral_constant<int, 1>{});
    case 2:
        return loop(std::integral_constant<int, 2>{});
    case 6:
        return loop(std::integral_constant<int, 6>{});
    case 8:
        return loop(std::integral_constant<int, 8>{});
    default:
        return loop(channels);
    }
}
