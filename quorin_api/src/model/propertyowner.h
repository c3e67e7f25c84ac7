// Models with properties: values that curves, modulators and snapshots may change while the model plays. The model's
// class stores the authored value of each property; a PropertyModel holds the curves and modulators that change one
// property.
#pragma once
#include "model/modelbase.h"

// Numbers of properties, as bank files have them. A class has a few of them; some numbers mean different things in
// different classes.
namespace PropertyIndex
{
enum : uint32_t
{
    Volume = 0, // dB; also the level of sends and side chains
    Pitch = 1,  // semitones
    Value = 2,  // of a parameter, or the value that a command instrument sets
    Intensity = 3,
    Gain = 4,                // of an instrument: a factor, by which timelines fade it in and out
    Azimuth = 5,             // of a playlist's entries as seen from the event, degrees
    Elevation = 6,           // degrees
    Distance = 7,            // of an instrument from the event; if not 0, the instrument has a 3D position of its own
    TriggerProbability = 8,  // percent
    StartOffsetMs = 9,       // of an instrument
    DopplerScale = 10,       // of an event, percent
    StartOffsetPercent = 11, // of an instrument
    Phase = 11,              // of an LFO, degrees
    Amount = 12,             // of a modulator, in units of the property that it changes
    MappedAmount = 13,       // the same, in units that the author's tool displays
    FirstLevel = 14,         // of an envelope: initial, peak, sustain, final
    FirstMappedLevel = 18,
    SpawnRate = 22, // of a scatterer, percent
    FirstTime = 23, // of an envelope: attack, hold, decay, release
    Rate = 27,      // of an LFO
    Offset = 28,    // of an LFO, percent
    Length = 29,    // of a silence, ms
    MinimumDistance = 30,
    MaximumDistance = 31,
    SpawnCount = 32, // of a scatterer
    SeekSpeed = 33,
    SeekSpeedDown = 34,
    AnalysisMinimum = 35, // of a spectral side chain
    AnalysisMaximum = 36,
    Mix = 37,                // of an effect, percent
    WetLevel = 38,           // dB
    DryLevel = 39,           // dB
    InputLevel = 40,         // dB
    FirstGenericIndex = 1000 // 1000 + n: parameter n of an effect, or a value that an event instrument passes on
};
}

// How several curves on one property combine.
enum Resolution : uint16_t
{
    Resolution_Minimum,
    Resolution_Maximum,
    Resolution_Additive,
    Resolution_Average,
    Resolution_Multiply,
    Resolution_Override,
    Resolution_Max = 7
};

enum PropertyType : uint16_t
{
    PropertyType_Normal,
    PropertyType_Volume // decibels
};

// The curves and modulators on one property of a model. A property without a PropertyModel keeps its authored value.
class PropertyModel
{
public:
    void serialize(BankStream &s);

    uint32_t mIndex = 0;
    uint16_t mMethod = Resolution_Additive; // a Resolution; playback refuses other numbers
    uint16_t mType = PropertyType_Normal;
    Ref<class MappingModel> mMapping; // to the units that the author's tool displays
    DynamicArray<Ref<class ControllerModel>> mAutomations;
    DynamicArray<Ref<class ModulatorModel>> mModulators;
    bool mFromBank = false; // false: created by the loader for an old bank or an entry's value
};

class PropertyOwner : public ModelBase
{
public:
    using ModelBase::ModelBase;
    static constexpr TypeSet kTypes = {ModelType::InputBus,
                                       ModelType::GroupBus,
                                       ModelType::ReturnBus,
                                       ModelType::MasterBus,
                                       ModelType::OutputPort,
                                       ModelType::VCA,
                                       ModelType::BuiltInEffect,
                                       ModelType::PluginEffect,
                                       ModelType::SendEffect,
                                       ModelType::SideChainEffect,
                                       ModelType::SpectralSideChainEffect,
                                       ModelType::ProgrammerInstrument,
                                       ModelType::EffectInstrument,
                                       ModelType::MultiInstrument,
                                       ModelType::ScattererInstrument,
                                       ModelType::EventInstrument,
                                       ModelType::WaveformInstrument,
                                       ModelType::CommandInstrument,
                                       ModelType::SilenceInstrument,
                                       ModelType::Modulator,
                                       ModelType::Event,
                                       ModelType::Snapshot,
                                       ModelType::Parameter};
    static constexpr const char *kName = "PropertyOwner";

    // True if the class has such a property; then `value` is its authored value.
    virtual bool getPropertyInfo(uint32_t index, float &value) const;
    // ZIRK_ERR_BAD_ARGUMENT when the class has no such property.
    virtual ZIRK_RESULT setProperty(uint32_t index, float value);
    // True for an effect whose plugin is missing, as its properties are unknown then.
    virtual bool allowsMissingProperties() const { return false; }

    // For a property that must exist.
    ZIRK_RESULT getDefaultValue(uint32_t index, float *value) const;

    // Null if no curve or modulator changes that property.
    const PropertyModel *findProperty(uint32_t index) const
    {
        return const_cast<PropertyOwner *>(this)->findMutableProperty(index);
    }
    PropertyModel *findMutableProperty(uint32_t index);
    ZIRK_RESULT findOrCreateProperty(uint32_t index, PropertyModel **property);
    ZIRK_RESULT removeProperty(uint32_t index);
    bool hasAutomation(uint32_t index) const;
    bool hasInputs(uint32_t index) const; // has curves or modulators

    DynamicArray<Owned<PropertyModel>> mProperties; // in the order of their indices

protected:
    // Where the class stores the authored value of a property, or null. Most classes override nothing else for their
    // properties.
    virtual float *findValue(uint32_t) { return nullptr; }
    void serializeProperties(BankStream &s); // the list at the end of most items
};
