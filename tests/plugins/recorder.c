/* An output of a library that also records: its record goes on behind the public one, in a layout that is fixed. */
#include "zirk_output.h"

/* Describes an output with two drivers that can be listed by number. The entry point returns a
   Recorder as an untyped pointer, with the public description at its start and the callbacks for
   listing drivers further back. init only chooses stereo floats and allocates nothing, so there is
   no close callback. */
struct Recorder
{
    /* Must stay the first member: the address of the record is then also the address of the public
       description. */
    ZIRK_OUTPUT_DESCRIPTION output;
    int type, size;
    void *library;
    unsigned int handle;
    int restart;
    ZIRK_RESULT (*mixersuspend)(ZIRK_OUTPUT_STATE *state, _Bool suspend);
    ZIRK_RESULT (*getnumdrivers)(ZIRK_OUTPUT_STATE *state, int *count, _Bool *changed);
    /* The members before this one fix its offset, so a change to their types or order would make a
       reader call the wrong address. */
    ZIRK_RESULT (*getdriverinfo)
    (ZIRK_OUTPUT_STATE *state, int id, char *name, int length, ZIRK_GUID *guid, int *rate, ZIRK_SPEAKERMODE *mode,
     int *channels);
    void *others[6]; /* start, stop, getposition, lock, unlock, suspend */
};

static ZIRK_RESULT init(ZIRK_OUTPUT_STATE *state, int selecteddriver, ZIRK_INITFLAGS flags, int *outputrate,
                        ZIRK_SPEAKERMODE *speakermode, int *speakermodechannels, ZIRK_SOUND_FORMAT *outputformat,
                        int dspbufferlength, int *dspnumbuffers, int *dspnumadditionalbuffers, void *extradriverdata)
{
    (void)state, (void)selecteddriver, (void)flags, (void)outputrate, (void)dspbufferlength, (void)dspnumbuffers,
        (void)dspnumadditionalbuffers, (void)extradriverdata;
    *speakermode = ZIRK_SPEAKERMODE_STEREO;
    *speakermodechannels = 2;
    *outputformat = ZIRK_SOUND_FORMAT_PCMFLOAT;
    return ZIRK_OK;
}

static ZIRK_RESULT getNumDrivers(ZIRK_OUTPUT_STATE *state, int *count, _Bool *changed)
{
    (void)state, (void)changed;
    *count = 2;
    return ZIRK_OK;
}

static ZIRK_RESULT getDriverInfo(ZIRK_OUTPUT_STATE *state, int id, char *name, int length, ZIRK_GUID *guid, int *rate,
                                 ZIRK_SPEAKERMODE *mode, int *channels)
{
    (void)state, (void)length;
    /* The name and the identifier both follow from the id: 0 gives "A" and 1, 1 gives "B" and 2.
       Adding 1 keeps the identifier of the first driver from being zero. */
    name[0] = (char)('A' + id);
    name[1] = 0;
    guid->Data1 = (unsigned int)id + 1;
    *rate = 44100;
    *mode = ZIRK_SPEAKERMODE_MONO;
    *channels = 1;
    return ZIRK_OK;
}

const void *ZIRKGetOutputDescriptionEx(void)
{
    /* Members that are not named here, such as mixersuspend and the others, are null. */
    static const struct Recorder recorder = {
        .output = {.apiversion = ZIRK_OUTPUT_PLUGIN_VERSION, .name = "Test Recorder", .init = init},
        .type = 1,
        .getnumdrivers = getNumDrivers,
        .getdriverinfo = getDriverInfo};
    return &recorder;
}
