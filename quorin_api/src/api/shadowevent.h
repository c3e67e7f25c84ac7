// The shadows of events and of their instances: copies for the host's threads. A value that the host sets is stored in
// the shadow immediately. The next update pass applies it to the playing instance, and writes what changes by itself,
// such as the timeline position, into the shadow.
#pragma once
#include "api/shadowof.h"
#include "event/eventinstance.h"
#include "manager/manager.h"

class ShadowEventInstance;

// A parameter of one event instance. It has a handle only because captures of older versions refer to parameters by
// handles.
struct ShadowParameter : Handled<Kind::ParameterInstance>
{
    ShadowEventInstance *instance = nullptr; // the instance that has this parameter
    // Shared, because the parameter's bank may be unloaded before the event's bank.
    SharedPtr<const ParameterModel> model;
    float value = 0; // what the host has set, or the default value
};

// The shadow of an event. It is created when it is needed first, and exists until the event's model is unloaded.
class ShadowEventDescription final : public ModelShadow, public ShadowOf<Kind::EventDescription, EventModel>
{
public:
    // Returns the shadow of an event. Creates the shadow on the first request.
    static ZIRK_RESULT get(Manager &manager, EventModel &event, ShadowEventDescription **description);
    using ShadowOf::ShadowOf;
    ~ShadowEventDescription() override;
    void hotswapModels() override;

    // When the host creates an instance, its call only adds a shadow. The next update pass creates the playing instance
    // for that shadow.
    ZIRK_RESULT addInstanceShadow(uint32_t *handle);
    ZIRK_RESULT createPlayingInstance(uint32_t handle);
    // Creates the shadow of an instance that another event has started.
    ZIRK_RESULT addShadowOfStartedInstance(EventInstance &instance, uint32_t *handle);

    ZIRK_RESULT getSampleLoadingState(ZIRK_QUORIN_LOADING_STATE &state);

    ZIRK_RESULT getLength(int &length);
    ZIRK_RESULT getMinMaxDistance(float *minimum, float *maximum);
    ZIRK_RESULT isSnapshot(bool &snapshot);
    ZIRK_RESULT isDopplerEnabled(bool &doppler);
    ZIRK_RESULT is3D(bool &is3D);
    ZIRK_RESULT isOneshot(bool &oneshot);
    ZIRK_RESULT isStream(bool &isStream);
    ZIRK_RESULT getSoundSize(float &size);
    ZIRK_RESULT hasSustainPoint(bool &sustainPoint);
    const TimelineModel *timeline() const;

    ZIRK_RESULT getParameterDescriptionCount(int &count);
    ZIRK_RESULT getParameterDescriptionByIndex(int index, ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter);
    ZIRK_RESULT getParameterDescriptionByName(const char *name, ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter);
    ZIRK_RESULT getParameterDescriptionByID(ZIRK_QUORIN_PARAMETER_ID id, ZIRK_QUORIN_PARAMETER_DESCRIPTION &parameter);
    ZIRK_RESULT getParameterLabelByIndex(int index, int labelIndex, char *label, int size, int *retrieved);
    ZIRK_RESULT getParameterLabelByName(const char *name, int labelIndex, char *label, int size, int *retrieved);
    ZIRK_RESULT getParameterLabelByID(ZIRK_QUORIN_PARAMETER_ID id, int labelIndex, char *label, int size,
                                      int *retrieved);
    // Both functions return the index of the parameter in the event, or -1. Upper and lower case are the same in names.
    // A name that begins with "parameter:" is a path.
    int findParameter(ZIRK_QUORIN_PARAMETER_ID id) const;
    int findParameter(const char *name) const;
    const ParameterModel *parameterAt(int index) const; // null if no loaded bank contains the parameter
    ZIRK_QUORIN_PARAMETER_ID parameterID(int index) const
    {
        const ParameterModel::PublicID id = mModel.mParameterIds[index];
        return {id.data1, id.data2};
    }

    ZIRK_RESULT getUserPropertyCount(int &count);
    ZIRK_RESULT getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY &property);
    ZIRK_RESULT getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY &property);

    // The API lock guards these fields, like everything in this class.
    IntrusiveList<ShadowEventInstance> mInstances; // owned, the oldest first
    int mInstanceCount = 0;
    // Each new instance gets a copy of the callback, its mask and the user data.
    ZIRK_QUORIN_EVENT_CALLBACK mCallback = nullptr;
    uint32_t mCallbackMask = 0;
    void *mUserData = nullptr;

private:
    ZIRK_RESULT
    createInstanceShadow(Owned<ShadowEventInstance> *instance); // creates the shadow of an instance, with a handle
};

// The shadow of an event instance. Its base class EventShadow is what the playing instance sees of the shadow.
class ShadowEventInstance final : public CallbackTarget, public EventShadow, public ListNode<ShadowEventInstance>
{
public:
    explicit ShadowEventInstance(ShadowEventDescription &description) : mDescription(description)
    {
        std::fill(std::begin(mProperties), std::end(mProperties), -1.0f);
    }
    ~ShadowEventInstance();
    ZIRK_RESULT init();          // copies the settings that the event has for new instances
    ZIRK_RESULT hotswapModels(); // called when a live update has changed the event's parameters

    ShadowEventDescription &description() const { return mDescription; }
    // Null until a pass has created the playing instance.
    EventInstance *playingInstance() const { return mPlayingInstance; }
    void linkPlayingInstance(EventInstance &instance); // connects the shadow with its new playing instance

    // --- Called by the playing instance. The base classes explain these functions.
    uint32_t handle() const override { return mHandle; }
    void setPlaybackState(uint32_t state) override { mState = state; }
    void unlink() override;
    void onDestroyed() override;
    uint32_t callbackMask() const override { return mCallbackMask; }
    // Calls the host's callback, or defers the call until the host's next System::update. executeCallback() always
    // calls the host immediately.
    ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) override;
    ZIRK_RESULT executeCallback(uint32_t type, void *parameters) override;

    // --- Called by the host.
    ZIRK_RESULT getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state);
    ZIRK_RESULT getTimelinePosition(int &position);
    ZIRK_RESULT isVirtual(bool &virtualState);
    ZIRK_RESULT getVolume(float *volume, float *finalVolume);
    ZIRK_RESULT getPitch(float *pitch, float *finalPitch);
    ZIRK_RESULT getReverbLevel(int index, float &level);
    ZIRK_RESULT getProperty(ZIRK_QUORIN_EVENT_PROPERTY index, float &value);
    ZIRK_RESULT getMinMaxDistance(float *minimum, float *maximum);
    ZIRK_RESULT getParameterByID(ZIRK_QUORIN_PARAMETER_ID id, float *value, float *finalValue);
    ZIRK_RESULT getParameterByName(const char *name, float *value, float *finalValue);
    ZIRK_RESULT getCPUUsage(unsigned int &exclusive, unsigned int &inclusive);
    ZIRK_RESULT getMemoryUsage(ZIRK_QUORIN_MEMORY_USAGE &usage);

    // Checks whether the host may set the parameter to `value`. Fails with ZIRK_ERR_BAD_ARGUMENT if the host can't set
    // this parameter, or can't set it for a single instance, and with ZIRK_ERR_BAD_FLOAT if `value` is not finite.
    // `commandName` is for the log.
    ZIRK_RESULT checkParameterChange(int index, float value, const char *commandName) const;
    // Clamps `value` to the parameter's range, and stores it. Fails like checkParameterChange.
    ZIRK_RESULT storeParameter(int index, float &value, const char *commandName);
    // `value` receives what the host has set, and `finalValue` includes the changes by curves and modulators.
    ZIRK_RESULT readParameter(int index, float *value, float *finalValue) const;

    // Counts the starts and stops of the host that the update pass hasn't finished yet. `count` is guarded by the API
    // lock. Only the thread of the update pass uses `executing`.
    struct
    {
        int count = 0; // all pending calls
        // The calls that the pass is executing now. In a callback of the host, getPlaybackState() doesn't treat these
        // calls as pending, and so returns the new state.
        int executing = 0;
    } mPendingStartsAndStops;
    bool mWasLastCallStart = false; // whether the host's newest start or stop was a start
    bool mIsPaused = false;
    float mVolume = 1, mPitch = 1;
    float mReverbLevels[kReverbInstances] = {};
    // The overrides of authored values. A property is -1 until the host sets it.
    float mProperties[ZIRK_QUORIN_EVENT_PROPERTY_MAX];
    ZIRK_3D_ATTRIBUTES m3DAttributes = kDefaultPosition;
    uint32_t mListenerMask = UINT32_MAX;       // one bit for each listener that can hear the event
    DynamicArray<ShadowParameter> mParameters; // in the event's order
    ZIRK_QUORIN_EVENT_CALLBACK mCallback = nullptr;
    Relaxed<uint32_t> mCallbackMask = 0u; // the update pass reads the mask without the lock
    void *mUserData = nullptr;

private:
    ShadowEventDescription &mDescription;
    EventInstance *mPlayingInstance = nullptr;
    // A ZIRK_QUORIN_PLAYBACK_STATE, written by the update pass.
    Relaxed<uint32_t> mState = uint32_t(ZIRK_QUORIN_PLAYBACK_STOPPED);
};

// Sets the callback of an event instance (ShadowEventInstance), or the callback for all future instances of an event
// (ShadowEventDescription).
template <class Shadow>
ZIRK_RESULT setCallback(Shadow &shadow, ZIRK_QUORIN_EVENT_CALLBACK callback, ZIRK_QUORIN_EVENT_CALLBACK_TYPE mask)
{
    shadow.mCallback = callback;
    shadow.mCallbackMask = callback ? mask : 0;
    return ZIRK_OK;
}

// Returns the playing instance that belongs to a handle; null until a pass has created the instance.
template <> inline EventInstance *findObject<EventInstance>(uint32_t handle)
{
    const ShadowEventInstance *shadow = findObject<ShadowEventInstance>(handle);
    return shadow ? shadow->playingInstance() : nullptr;
}

// When a getter fails, the host gets 0 as its value. For a loading state, 0 means "unloading". So this function changes
// the state of a failed getter to "unloaded".
inline ZIRK_RESULT setUnloadedIfFailed(ZIRK_RESULT result, ZIRK_QUORIN_LOADING_STATE *state)
{
    if (result != ZIRK_OK && state && *state == ZIRK_QUORIN_LOADING_STATE_UNLOADING)
        *state = ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    return result;
}

// Fills `description` from the parameter's model. `canSetGlobalParameters` is true for a description from System, and
// false for one from an event: an event can't set global parameters, so its description marks them as read-only.
ZIRK_RESULT describeParameter(const ParameterModel &model, ZIRK_QUORIN_PARAMETER_ID id, bool canSetGlobalParameters,
                              ZIRK_QUORIN_PARAMETER_DESCRIPTION &description);
