// What a unit is created from, and the events that it gets from the engine.
#pragma once
#include "zirk_dsp.h"

#include <cstddef>

class DSPI;

// Types of internal units, which a host cannot create, in addition to ZIRK_DSP_TYPE.
enum InternalDSPType : int32_t
{
    DSP_TYPE_WAVETABLE = 1000,
    DSP_TYPE_RESAMPLER = 1001,
    DSP_TYPE_EMULATED = 1002,
    DSP_TYPE_CODEC = 1010
};

// Events of a unit's event callback. A unit only gets the events that are set in DSPRegistration::mEventMask.
enum DSPEvent : uint32_t
{
    DSP_EVENT_CLOCK = 1,   // before each block, after the unit's clock and mBlockLength were updated
    DSP_EVENT_COMMAND = 2, // the mixer executes a command that the unit has posted (UnitEventCmd); data1 points to it
    DSP_EVENT_DIALOG = 8,  // shows or hides the settings dialog; data1: parent window, data2: 1 shows it
    DSP_EVENT_DISCONNECTED = 16, // all inputs or all outputs of the unit were disconnected
    // Asks for the size of the settings dialog; data1 and data2 point to its width and height (int).
    DSP_EVENT_CONFIG_SIZE = 32,
    // Called by each update while the unit is in the list PendingParameters: the unit then posts its changed parameters
    // to the mixer.
    DSP_EVENT_PARAMETERS = 64,
    DSP_EVENT_MIXER_RELEASE = 128, // the mixer no longer uses the released unit, and the next update frees it
    DSP_EVENT_LEVEL = 256          // data1 points to a float: the product of all fader levels from the unit to the mix
};
using DSPEventCallback = ZIRK_RESULT (*)(ZIRK_DSP_STATE *state, uint32_t event, void *data1, void *data2);

// What a unit is created from. Each built-in type has a registration, and a plugin library may contain its own. Every
// unit keeps a copy.
struct DSPRegistration
{
    const ZIRK_DSP_DESCRIPTION *mDescription;
    const char *mName;     // null: the name in the description
    int32_t mInstanceSize; // size of the unit's object in bytes
    uint32_t mHandle;      // handle of the plugin
    int32_t mType;         // ZIRK_DSP_TYPE or InternalDSPType; 0 for plugins
    const void *mSetup;    // the DSPResamplerSetup of a resampler; null for other units
    void *mLibrary;        // the shared library that contains the plugin; null for built-in units
    uint16_t mChannels;    // initial number of channels; 0: as many as the input has
    uint16_t mEventMask;   // the events that the unit wants to get (DSPEvent)
    DSPEventCallback mEvent;

    // Constructs the unit's object in mInstanceSize bytes; null for a plain DSPI. Registrations in plugin libraries
    // don't have this field.
    DSPI *(*mConstruct)(void *memory);
};
// Plugin libraries contain registrations in this layout.
static_assert(offsetof(DSPRegistration, mSetup) == 32 && offsetof(DSPRegistration, mChannels) == 48 &&
              offsetof(DSPRegistration, mEvent) == 56 && offsetof(DSPRegistration, mConstruct) == 64);

// Plugins with this `sdkversion` or a higher one get 3D attributes in left-handed axes. Older plugins get them in the
// host's axes.
constexpr uint32_t kFirstLeftHandedVersion = 109;
