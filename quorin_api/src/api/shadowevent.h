// The host's view of events and their instances. A value that the host sets is stored here at once, and the playing
// instance follows in the next pass. Values that the host queries are written here by the pass.
#pragma once
#include "api/call.h"
#include "event/eventinstance.h"
#include "manager/manager.h"

class ShadowEventInstance;

// A parameter of one event instance. It has a handle because captures of older versions refer to it by one.
struct ShadowParameter : Handled<Kind::ParameterInstance>
{
    ShadowEventInstance *instance = nullptr;
    SharedPtr<const ParameterModel> model; // held, as the event may lose the parameter with a bank
    float value = 0;
};

class ShadowEventDescription final : public ModelShadow, public Handled<Kind::EventDescription>
{
public:
    // Returns the view of an event, and creates it on the first request.
    static ZIRK_RESULT get(Manager &manager, EventModel &event, ShadowEventDescription **description);
    ShadowEventDescription(Manager &manager, EventModel &event) : mManager(manager), mEvent(event) {}
    ~ShadowEventDescription() override;
    void hotswapModels() override;

    const EventModel &event() const { return mEvent; }
    Manager &manager() const { return mManager; }

    ZIRK_RESULT addInstance(uint32_t *handle);
    ZIRK_RESULT createPlayingInstance(uint32_t instance); // in a pass
    // Creates the view of an instance that another event has started.
    ZIRK_RESULT addStartedInstance(EventInstance &instance, uint32_t *handle);

    ZIRK_RESULT getID(ZIRK_GUID &id);
    ZIRK_RESULT getPath(char *path, int size, int *retrieved);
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
    // Index among the event's parameters, or -1. A name is compared without case; "parameter:/..." is a path.
    int findParameter(ZIRK_QUORIN_PARAMETER_ID id) const;
    int findParameter(const char *name) const;
    const ParameterModel *parameterAt(int index) const;
    ZIRK_QUORIN_PARAMETER_ID parameterID(int index) const
    {
        const ParameterModel::PublicID id = mEvent.mParameterIds[index];
        return {id.data1, id.data2};
    }

    ZIRK_RESULT getUserPropertyCount(int &count);
    ZIRK_RESULT getUserPropertyByIndex(int index, ZIRK_QUORIN_USER_PROPERTY &property);
    ZIRK_RESULT getUserProperty(const char *name, ZIRK_QUORIN_USER_PROPERTY &property);

    // Guarded by the API lock, like everything here.
    IntrusiveList<ShadowEventInstance> mInstances; // owned, the oldest first
    int mInstanceCount = 0;
    ZIRK_QUORIN_EVENT_CALLBACK mCallback = nullptr;
    uint32_t mCallbackMask = 0;
    void *mUserData = nullptr;

private:
    ZIRK_RESULT makeInstance(Owned<ShadowEventInstance> *instance);

    Manager &mManager;
    EventModel &mEvent;
};

class ShadowEventInstance final : public CallbackTarget, public EventShadow, public ListNode<ShadowEventInstance>
{
public:
    explicit ShadowEventInstance(ShadowEventDescription &description) : mDescription(description)
    {
        std::fill(std::begin(mProperties), std::end(mProperties), -1.0f);
    }
    ~ShadowEventInstance();
    ZIRK_RESULT init();
    ZIRK_RESULT hotswapModels(); // adapts to changed parameters of the event

    ShadowEventDescription &description() const { return mDescription; }
    // Null until a pass has created the playing instance.
    EventInstance *playingInstance() const { return mPlaying; }
    void link(EventInstance &instance);

    // --- For the event that plays.
    uint32_t handle() const override { return mHandle; }
    void setPlaybackState(uint32_t state) override { mState = state; }
    void unlink() override;
    void onDestroyed() override;
    uint32_t callbackMask() const override { return mCallbackMask; }
    ZIRK_RESULT onEventCallback(uint32_t type, void *parameter) override;
    ZIRK_RESULT createProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound **sound,
                                      int *subsound) override;
    ZIRK_RESULT destroyProgrammerSound(const ZIRK_GUID &instrument, const char *name, ZIRK::Sound *sound,
                                       int subsound) override;
    ZIRK_RESULT pluginDSPCreated(const char *name, ZIRK::DSP *dsp) override;
    ZIRK_RESULT pluginDSPDestroyed(const char *name, ZIRK::DSP *dsp) override;
    ZIRK_RESULT executeCallback(uint32_t type, void *parameters) override;

    // --- For the host.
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

    // ZIRK_ERR_BAD_ARGUMENT if the host can't set this parameter on an instance.
    ZIRK_RESULT checkParameter(int index, float value) const;
    ZIRK_RESULT storeParameter(int index, float &value); // clamps `value` to the parameter's range
    ZIRK_RESULT readParameter(int index, float *value, float *finalValue) const;

    // Guarded by the API lock, except for `executing`, which only the pass uses.
    struct PendingCalls
    {
        int count = 0;     // calls that no pass has finished yet
        int executing = 0; // the part of them that a pass has executing: callbacks during these calls see their effect
    };
    PendingCalls mPendingStartsAndStops; // starts and stops
    bool mWasStartLast = false;
    PendingCalls mPendingSeeks; // seeks on the timeline; the last one leads to mSeekPosition, in ms
    int mSeekPosition = 0;
    bool mIsPaused = false;
    float mVolume = 1, mPitch = 1;
    float mReverbLevels[kReverbInstances] = {};
    float mProperties[ZIRK_QUORIN_EVENT_PROPERTY_MAX]; // -1: the author's value applies
    ZIRK_3D_ATTRIBUTES m3DAttributes = kDefaultPosition;
    uint32_t mListenerMask = UINT32_MAX;
    DynamicArray<ShadowParameter> mParameters; // in the event's order
    ZIRK_QUORIN_EVENT_CALLBACK mCallback = nullptr;
    Relaxed<uint32_t> mCallbackMask = 0u; // the pass reads it without the lock
    void *mUserData = nullptr;

private:
    ShadowEventDescription &mDescription;
    EventInstance *mPlaying = nullptr;
    Relaxed<uint32_t> mState = uint32_t(ZIRK_QUORIN_PLAYBACK_STOPPED);
};

// Sets the callback of one instance, or of an event for its future instances.
template <class Shadow>
ZIRK_RESULT setCallback(Shadow &shadow, ZIRK_QUORIN_EVENT_CALLBACK callback, ZIRK_QUORIN_EVENT_CALLBACK_TYPE mask)
{
    shadow.mCallback = callback;
    shadow.mCallbackMask = callback ? mask : 0;
    return ZIRK_OK;
}

// The playing instance behind a handle; null until a pass has created it.
template <> inline EventInstance *findObject<EventInstance>(uint32_t handle)
{
    const ShadowEventInstance *shadow = findObject<ShadowEventInstance>(handle);
    return shadow ? shadow->playingInstance() : nullptr;
}

// A failed query has set its output to 0, which means "unloading". Corrects this to "unloaded", as the object doesn't
// exist any more.
inline ZIRK_RESULT correctLoadingState(ZIRK_RESULT result, ZIRK_QUORIN_LOADING_STATE *state)
{
    if (result != ZIRK_OK && state && *state == ZIRK_QUORIN_LOADING_STATE_UNLOADING)
        *state = ZIRK_QUORIN_LOADING_STATE_UNLOADED;
    return result;
}

ZIRK_RESULT describeParameter(const ParameterModel &model, ZIRK_QUORIN_PARAMETER_ID id, bool isGlobal,
                              ZIRK_QUORIN_PARAMETER_DESCRIPTION &description);
