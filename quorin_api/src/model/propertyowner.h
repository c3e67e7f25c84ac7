// The base class of models with properties. A property is a value that curves, modulators and snapshots may change
// while the model plays, such as a volume. The authored value of a property is an ordinary field of the model's class
// (findPropertyField). If curves or modulators change the property, the model also has a PropertyModel, which lists
// them.
#pragma once
#include "model/modelbase.h"

// The numbers by which bank files refer to properties. Each class of models has only some of them. A few numbers mean
// different things in different classes.
namespace PropertyIndex
{
enum : uint32_t
{
    Volume = 0,              // dB; also the level of sends and sidechains
    Pitch = 1,               // semitones
    Value = 2,               // of a parameter, or the value that a command instrument sets
    Intensity = 3,           // of a snapshot, percent
    Gain = 4,                // of an instrument: a linear factor, which timelines use for fades
    Azimuth = 5,             // of an instrument in a playlist, as seen from the event; degrees
    Elevation = 6,           // degrees
    Distance = 7,            // of an instrument from the event; if not 0, the instrument has a 3D position of its own
    TriggerProbability = 8,  // percent
    StartOffsetMs = 9,       // of an instrument
    DopplerScale = 10,       // of an event, percent
    StartOffsetPercent = 11, // of an instrument
    Phase = 11,              // of an LFO, degrees
    Amount = 12,             // of a modulator: how far it changes the property, on the slider scale
    MappedAmount = 13,       // like Amount, but in the property's unit (ModulatorModel::ValueMode::Mapped)
    FirstLevel = 14,         // 14 to 17: initial, peak, sustain and final level of an envelope, on the slider scale
    FirstMappedLevel = 18,   // 18 to 21: these four levels in the property's unit
    SpawnRate = 22,          // of a scatterer, percent
    FirstTime = 23,          // 23 to 26: attack, hold, decay and release time of an envelope, ms
    Rate = 27,               // of an LFO, see LFOModulatorModel::mRate
    Offset = 28,             // of an LFO, percent
    Length = 29,             // of a silence, ms
    MinimumDistance = 30,    // of an event
    MaximumDistance = 31,
    SpawnCount = 32,      // of a scatterer: how many sounds it starts
    SeekSpeed = 33,       // of a seek modulator: the largest change per second
    SeekSpeedDown = 34,   // the same for falling values
    AnalysisMinimum = 35, // 35 and 36: the limits of the frequency band that a spectral sidechain analyses, Hz
    AnalysisMaximum = 36,
    Mix = 37,        // of an effect, percent
    WetLevel = 38,   // dB
    DryLevel = 39,   // dB
    InputLevel = 40, // dB
    // 1000 + n: parameter n of an effect, or value n of an event instrument (see its mParameterValues).
    FirstGenericIndex = 1000
};
}

// How the values of several curves on one property are combined.
enum Resolution : uint16_t
{
    Resolution_Minimum,
    Resolution_Maximum,
    Resolution_Additive,
    Resolution_Average,
    Resolution_Multiply,
    Resolution_Override, // the last curve of the list sets the value
    Resolution_Max = 7   // all numbers in banks are lower than this; 6 is not used
};

// Whether the values of curves and modulators are combined as decibels or as plain numbers.
enum PropertyType : uint16_t
{
    PropertyType_Normal,
    PropertyType_Volume // a level in decibels
};

// Lists the curves and modulators that change one property of a model.
class PropertyModel
{
public:
    void serialize(BankStream &s);

    uint32_t mIndex = 0;                    // a PropertyIndex
    uint16_t mMethod = Resolution_Additive; // a Resolution; playback fails for other numbers
    uint16_t mType = PropertyType_Normal;   // a PropertyType
    Ref<class MappingModel> mMapping;       // null if curves and modulators work with the property's value itself
    DynamicArray<Ref<class ControllerModel>> mAutomations; // one controller for each curve that changes the property
    DynamicArray<Ref<class ModulatorModel>> mModulators;
    // False if the property isn't in the bank file. The loader has created it to convert an old bank, or for a value of
    // a snapshot or an event instrument.
    bool mFromBank = false;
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

    // Returns whether the model has this property, and puts its authored value into `value`.
    virtual bool getPropertyInfo(uint32_t index, float &value) const;
    // Sets the authored value. Fails with ZIRK_ERR_BAD_ARGUMENT if the model doesn't have this property.
    virtual ZIRK_RESULT setProperty(uint32_t index, float value);
    // Returns whether curves may refer to properties that the model doesn't have. Normally, such a curve is a fault.
    // But if the plugin of an effect is missing, the properties of the effect are unknown.
    virtual bool allowsMissingProperties() const { return false; }

    // Like getPropertyInfo, but fails and logs if the model doesn't have this property.
    ZIRK_RESULT getDefaultValue(uint32_t index, float *value) const;

    // Returns the curves and modulators of a property. Null if the property has no PropertyModel.
    const PropertyModel *findProperty(uint32_t index) const
    {
        return const_cast<PropertyOwner *>(this)->findMutableProperty(index);
    }
    PropertyModel *findMutableProperty(uint32_t index);
    ZIRK_RESULT findOrCreateProperty(uint32_t index, PropertyModel **property);
    ZIRK_RESULT removeProperty(uint32_t index);
    bool hasAutomation(uint32_t index) const; // whether curves change the property; modulators don't count
    bool hasCurvesOrModulators(uint32_t index) const;

    DynamicArray<Owned<PropertyModel>> mProperties; // sorted by mIndex

protected:
    // Returns a pointer to the field with the property's authored value; null if the class doesn't have the property.
    // Most classes override only this function.
    virtual float *findPropertyField(uint32_t) { return nullptr; }
    void serializeProperties(BankStream &s); // the list of PropertyModels, the last part of a model in a bank
};
