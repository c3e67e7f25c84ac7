// A curve while it plays: its input is a parameter or the position on a timeline, its output a property. In a
// transition of the timeline it also blends between the values at the source and the destination.
#pragma once
#include "model/curve.h"
#include "playback/automation.h"

class ModelRegistry;
class TimelineModel;

class ControllerInstance final : public AutomationInput, public ListNode<ControllerInstance, InController>
{
public:
    ControllerInstance(const ModelRegistry &models, const ControllerModel &model, const CurveModel &curve,
                       AutomationDistributor &distributor);
    ~ControllerInstance() override;

    const ControllerModel &controllerModel() const { return mModel; }
    // Called after a live update. `timeline`: the timeline that the curve belongs to, or null.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory, const TimelineModel *timeline);
    ZIRK_RESULT setActive(bool active);
    // `time` is the clock at which the change is to be heard, 0 at once.
    ZIRK_RESULT setParameterInput(ClockTime time, float value);
    ZIRK_RESULT setTimelineInput(const TimelinePoint &point);
    ZIRK_RESULT resetTransition();
    ZIRK_RESULT leaveTransition(const TransitionRegion &region);
    void clearInput();

    bool hasOutput() const override { return mHasOutput; }
    float currentValue(const TimelinePoint *context, float &intensity) const override;

private:
    enum class Input : uint8_t
    {
        None,
        Timeline,
        Parameter
    };
    // Where the value comes from during a transition.
    struct Transition
    {
        enum Kind : uint8_t
        {
            None,
            Entering, // from the source's value to the transition's own curve
            Leaving,  // from the transition's own curve to the destination's value
            Direct,   // the transition has no curve for it
            Absolute  // the transition's curve alone
        };
        Kind kind = None;
        float progress = 0; // 0 to 1
        float target = 0;
    };

    ZIRK_RESULT refreshOutput(ClockTime time);
    void calculateTransition(const TimelinePoint &point, Transition &transition) const;
    const CurveModel *findCurve(const DynamicArray<struct CurveOverride> &overrides) const;
    bool isFlatBetween(float a, float b) const;

    const ModelRegistry &mModels;
    const ControllerModel &mModel;
    const ModelReference mModelReference{&mModel};
    SharedPtr<const CurveModel> mCurve;
    AutomationDistributor *mDistributor;
    float mOutput = 0;
    bool mHasOutput = false;
    bool mIsActive = false;
    Input mInput = Input::None;
    float mParameterValue = 0;
    TimelinePoint mPoint;
    Transition mTransition;
};

// Finds the controller of that model; null if there is none.
ControllerInstance *findController(const IntrusiveList<ControllerInstance, InController> &controllers,
                                   const ZIRK_GUID &model);
