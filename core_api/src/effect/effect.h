// The frame of the built-in effects. A unit derives from it, names itself, brings its table of parameters and the
// methods that it needs; the callbacks that the engine calls are made from those.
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
// What a unit may have:
//
//     ZIRK_RESULT prepare()             before the parameters get their defaults: rates, memory
//     ZIRK_RESULT start()               after that, at the end of creation
//     ZIRK_RESULT finish()              before the unit goes; what Owned members hold goes by itself
//     void begin()                      before the first block of each sound, which is the first one ever, or after a
//                                       reset or a rest: nothing is left of earlier sounds, and all settings are where
//                                       they are wanted, since nobody heard them elsewhere. The mixer
//     void clear()                      what a reset takes back beside that: the mixer
//     ZIRK_RESULT render(const float *in, float *out, uint32_t frames, int channels)      interleaved, in place or not
//     ZIRK_RESULT process(uint32_t frames, const ZIRK_DSP_BUFFER_ARRAY *in, ZIRK_DSP_BUFFER_ARRAY *out,
//                         bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
//                                       instead, when the unit chooses its own format
//     ZIRK_RESULT query(bool inputsIdle, uint32_t frames)      the answer before a block, when it is not the usual one:
//                                       ZIRK_ERR_DSP_SILENCE lets the unit rest
//     ZIRK_RESULT event(uint32_t event, void *data1, void *data2)      those of kInfo.events
//     T limit(int index, T value)      the value to keep, when the table's range is not all: float or int
//     ZIRK_RESULT refuse(int index, T value)   ZIRK_ERR_NOT_SUPPORTED for a parameter that only tells something
//     ZIRK_RESULT makeRoom(int index, T value)      makes what the mixer needs for a value, before the mixer gets that,
//                                       since it must not allocate: the thread that sets it
//     ZIRK_RESULT changed(int index)    a parameter has a new value: the thread that set it
//     ZIRK_RESULT setData(int index, void *data, uint32_t length)
//     ZIRK_RESULT getData(int index, void **data, uint32_t *length, char *text)
//     float reading(int index)          what a host gets for a float, when that is not the parameter's value
//     const char *word(int index, bool value)      for a truth value, without which it is "true" or "false"
//     const char *nameOf(int index, int value)     for a whole number, or null for its digits, without which it has the
//                                                  table's value names
//     const char *format(int index)     of a float's text, without which it is "%.02f"; "%d" for whole numbers
//
// The mixer reads parameters with value<float>(index), value<int>(index) and value<bool>(index) whenever it likes.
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

struct EffectInfo
{
    std::string_view name;
    ZIRK_DSP_TYPE type;
    uint32_t version = 0x00020000;
    int inputs = 1;        // 0 for a generator
    uint16_t events = 0;   // DSPEvent
    bool texts = true;     // parameter values can be read as text
    bool ringsOut = false; // its sound has no fixed end, as a filter's: it runs on until it is quiet
};

// What is no number, or a million times as loud as full scale, comes from a loop or from a broken unit.
inline bool isSound(const float *samples, uint32_t count)
{
    constexpr int32_t kNoSign = INT32_MAX, kLoudest = std::bit_cast<int32_t>(1e6f);
    int32_t excess = 0; // without an early end, and in whole numbers, this takes hardly any time
    for (uint32_t i = 0; i < count; ++i)
        excess |= -((std::bit_cast<int32_t>(samples[i]) & kNoSign) >= kLoudest);
    return excess == 0;
}

template <class Unit, const auto &kTable> class Effect : public DSPI
{
public:
    static constexpr auto &kParameterTable = kTable;

    template <class T> T value(int index) const
    {
        return std::bit_cast<std::conditional_t<std::is_same_v<T, bool>, int32_t, T>>(
            mValue[index].load(std::memory_order_relaxed));
    }
    template <class T> void setValue(int index, T value)
    {
        mValue[index].store(std::bit_cast<uint32_t>(value), std::memory_order_relaxed);
    }

    // --- Between rest and sound: the mixer.
    // The answer before each block, of a unit whose sound has no fixed end.
    ZIRK_RESULT ringOut(bool inputsIdle)
    {
        mInputsIdle = inputsIdle;
        return std::exchange(mRings, !inputsIdle) || !inputsIdle ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
    }
    void listen(const float *out, uint32_t samples)
    {
        constexpr float kQuiet = 1e-5f; // -100 dB
        if (mInputsIdle)
            mRings = std::any_of(out, out + samples, [](float sample) { return std::abs(sample) > kQuiet; });
    }
    ZIRK_RESULT restIfIdle(bool inputsIdle, ZIRK_RESULT answer)
    {
        if (inputsIdle && answer == ZIRK_ERR_DSP_SILENCE)
            rest();
        return answer;
    }
    void beginSound()
    {
        if constexpr (requires(Unit unit) { unit.begin(); })
            if (mRests)
                static_cast<Unit *>(this)->begin();
        mRests = false;
    }
    void startAnew()
    {
        if constexpr (requires(Unit unit) { unit.clear(); })
            static_cast<Unit *>(this)->clear();
        mRests = true;
        mRestsSince = kAlways;
    }

protected:
    // That sounds have, but for rare ones: a unit has memory for so many before it runs.
    int usualChannels() const { return std::max(mSystem->mSpeakerModeChannels, 2); }

    // Whatever comes in: the next block that the unit renders begins a sound.
    void rest()
    {
        if (!std::exchange(mRests, true))
            mRestsSince = mJob.mClock;
    }
    // In begin(): for how many frames nothing was heard, as far as that matters.
    float restedFrames() const
    {
        constexpr float kLongAgo = 1e9f;
        return mRestsSince == kAlways ? kLongAgo
                                      : std::min(float(mJob.mClock - mRestsSince) / DSPClock::kUnity, kLongAgo);
    }

private:
    static constexpr uint64_t kAlways = UINT64_MAX;

    std::atomic<uint32_t> mValue[kTable.size()] = {};
    uint64_t mRestsSince = kAlways; // the unit's clock
    bool mRests = true;
    bool mInputsIdle = false;
    bool mRings = false;
};

// How the engine's callbacks reach a unit's methods.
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
            if (result != ZIRK_ERR_NOT_SUPPORTED)
                ZIRK_TRY(result);
        }
        if constexpr (requires { self.start(); })
            ZIRK_TRY(self.start());
        return ZIRK_OK;
    }

    static ZIRK_RESULT release(ZIRK_DSP_STATE *state) { return unit(state).finish(); }
    static ZIRK_RESULT reset(ZIRK_DSP_STATE *state)
    {
        unit(state).startAnew();
        return ZIRK_OK;
    }
    static ZIRK_RESULT read(ZIRK_DSP_STATE *state, float *in, float *out, unsigned int frames, int channels, int *)
    {
        Unit &self = unit(state);
        if (!in)
            return ZIRK_OK;
        // What is no sound would stay in filters and loops of delays for ever. Where it comes in it counts as silence;
        // a unit that makes it itself forgets all it has heard.
        const uint32_t samples = frames * channels;
        if (!isSound(in, samples))
        {
            std::fill_n(out, samples, 0.0f);
            in = out;
        }
        self.beginSound();
        ZIRK_TRY(self.render(in, out, frames, channels));
        if (!isSound(out, samples))
        {
            std::fill_n(out, samples, 0.0f);
            self.startAnew();
        }
        if constexpr (Unit::kInfo.ringsOut)
            self.listen(out, samples);
        return ZIRK_OK;
    }
    static ZIRK_RESULT process(ZIRK_DSP_STATE *state, unsigned int frames, const ZIRK_DSP_BUFFER_ARRAY *in,
                               ZIRK_DSP_BUFFER_ARRAY *out, bool inputsIdle, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        Unit &self = unit(state);
        if (operation == ZIRK_DSP_PROCESS_QUERY)
            return self.restIfIdle(inputsIdle, self.process(frames, in, out, inputsIdle, operation));
        self.beginSound();
        return self.process(frames, in, out, inputsIdle, operation);
    }
    static ZIRK_RESULT query(ZIRK_DSP_STATE *state, bool inputsIdle, unsigned int frames, unsigned int, int,
                             ZIRK_SPEAKERMODE mode)
    {
        Unit &self = unit(state);
        if constexpr (requires { self.query(inputsIdle, frames); })
            return self.restIfIdle(inputsIdle, self.query(inputsIdle, frames));
        else if constexpr (Unit::kInfo.ringsOut)
            return self.restIfIdle(inputsIdle, self.ringOut(inputsIdle));
        else
            return self.restIfIdle(inputsIdle, DSPI::defaultProcessQuery(state, inputsIdle, frames, 0, 0, mode));
    }
    static ZIRK_RESULT event(ZIRK_DSP_STATE *state, uint32_t event, void *data1, void *data2)
    {
        return unit(state).event(event, data1, data2);
    }

    template <class T> static ZIRK_RESULT set(ZIRK_DSP_STATE *state, int index, T value)
    {
        Unit &self = unit(state);
        if constexpr (requires { self.refuse(index, value); })
            if (const ZIRK_RESULT result = self.refuse(index, value); result != ZIRK_OK)
                return result;
        if constexpr (requires {
                          {
                              self.limit(index, value)
                              } -> std::same_as<T>;
                      })
            value = self.limit(index, value);
        if constexpr (requires { self.makeRoom(index, value); })
        {
            const auto charge = self.chargeMemory();
            ZIRK_TRY(self.makeRoom(index, value));
        }
        self.setValue(index, value);
        if constexpr (requires { self.changed(index); })
            return self.changed(index);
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

    // Null when nobody gets a text.
    static char *textFor(char *text)
    {
        if (text)
            *text = 0;
        return Unit::kInfo.texts ? text : nullptr;
    }
    static ZIRK_RESULT getFloat(ZIRK_DSP_STATE *state, int index, float *value, char *text)
    {
        text = textFor(text);
        Unit &self = unit(state);
        *value = self.template value<float>(index);
        if constexpr (requires { self.reading(index); })
            *value = self.reading(index);
        const char *format = "%.02f";
        if constexpr (requires { self.format(index); })
            format = self.format(index);
        if (text && std::string_view(format) == "%d")
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, "%d", toInt32(*value));
        else if (text)
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, format, double(*value));
        return ZIRK_OK;
    }
    static ZIRK_RESULT getInt(ZIRK_DSP_STATE *state, int index, int *value, char *text)
    {
        text = textFor(text);
        Unit &self = unit(state);
        *value = self.template value<int>(index);
        const auto &range = Unit::kParameterTable[index].intdesc;
        const char *name = range.valuenames ? range.valuenames[*value - range.min] : nullptr;
        if constexpr (requires { self.nameOf(index, *value); })
            name = self.nameOf(index, *value);
        if (text && name)
            ZIRK_strcpy_safe(text, name, ZIRK_DSP_VALUESTR_LENGTH);
        else if (text)
            ZIRK_snprintf(text, ZIRK_DSP_VALUESTR_LENGTH, "%d", *value);
        return ZIRK_OK;
    }
    static ZIRK_RESULT getBool(ZIRK_DSP_STATE *state, int index, bool *value, char *text)
    {
        text = textFor(text);
        Unit &self = unit(state);
        *value = self.template value<bool>(index);
        const char *word = *value ? "true" : "false";
        if constexpr (requires { self.word(index, *value); })
            word = self.word(index, *value);
        if (text)
            ZIRK_strcpy_safe(text, word, ZIRK_DSP_VALUESTR_LENGTH);
        return ZIRK_OK;
    }
    static ZIRK_RESULT getData(ZIRK_DSP_STATE *state, int index, void **data, unsigned int *length, char *text)
    {
        return unit(state).getData(index, data, length, text);
    }
};

// The parameters of a description are an array of pointers.
template <class Unit>
constexpr auto kParameterPointers = []
{
    std::array<ZIRK_DSP_PARAMETER_DESC *, Unit::kParameterTable.size()> pointers = {};
    for (size_t i = 0; i < pointers.size(); ++i)
        pointers[i] = const_cast<ZIRK_DSP_PARAMETER_DESC *>(&Unit::kParameterTable[i]); // nobody writes there
    return pointers;
}();

template <class Unit>
constexpr ZIRK_DSP_DESCRIPTION kEffectDescription = []
{
    using Callbacks = EffectCallbacks<Unit>;
    const auto has = [](ZIRK_DSP_PARAMETER_TYPE type)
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
    if constexpr (requires(Unit unit) { unit.finish(); })
        description.release = Callbacks::release;
    description.reset = Callbacks::reset;
    if constexpr (requires { &Unit::process; })
        description.process = Callbacks::process;
    else
    {
        description.read = Callbacks::read;
        description.processquery = Callbacks::query;
    }

    description.numparameters = int(Unit::kParameterTable.size());
    description.paramdesc = const_cast<ZIRK_DSP_PARAMETER_DESC **>(kParameterPointers<Unit>.data());
    if (has(ZIRK_DSP_PARAMETER_TYPE_FLOAT))
    {
        description.setparameterfloat = Callbacks::setFloat;
        description.getparameterfloat = Callbacks::getFloat;
    }
    if (has(ZIRK_DSP_PARAMETER_TYPE_INT))
    {
        description.setparameterint = Callbacks::setInt;
        description.getparameterint = Callbacks::getInt;
    }
    if (has(ZIRK_DSP_PARAMETER_TYPE_BOOL))
    {
        description.setparameterbool = Callbacks::setBool;
        description.getparameterbool = Callbacks::getBool;
    }
    if constexpr (requires { &Unit::setData; })
        description.setparameterdata = Callbacks::setData;
    if constexpr (requires { &Unit::getData; })
        description.getparameterdata = Callbacks::getData;

    // What all units of one system share.
    if constexpr (requires { &Unit::systemRegister; })
        description.systemregister = Unit::systemRegister;
    if constexpr (requires { &Unit::systemDeregister; })
        description.systemderegister = Unit::systemDeregister;
    return description;
}();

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

// Runs a loop over interleaved frames with the channel count as a constant where it is a common one, so that the
// compiler can unroll it: forChannels(channels, [&](auto count) { ... for (int c = 0; c < count; c++) ... });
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
