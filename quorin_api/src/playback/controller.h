// A controller changes a property along a curve while an event plays. The curve's input is a parameter or the position
// on a timeline. During a transition, the playhead moves from one position of the timeline (the source) to another one
// (the destination), and the property moves from the curve's value at the source to the one at the destination.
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
    // Called after a live update. `timeline`: the timeline that is the curve's input, or null if the input is a
    // parameter.
    ZIRK_RESULT hotswapModels(const HotSwapLookup &lookup, InstanceFactory &factory, const TimelineModel *timeline);
    // While the controller isn't active, it stores its input but changes no property.
    ZIRK_RESULT setActive(bool active);
    // `changeClock` is the clock at which the change must be heard; 0: immediately.
    ZIRK_RESULT setParameterInput(ClockTime changeClock, float value);
    ZIRK_RESULT setTimelineInput(const TimelinePoint &point);
    // Removes the effect of a transition: the property gets the curve's value for the position on the event's timeline.
    ZIRK_RESULT resetTransition();
    // Called when the transition timeline of `region` has played to its end. Does the same as resetTransition, except
    // if the transition's own curve has set the value without blending: the property then keeps the last value of that
    // curve.
    ZIRK_RESULT leaveTransition(const TransitionRegion &region);
    void clearInput(); // until the next input, the controller has no output

    bool hasOutput() const override { return mHasOutput; }
    float currentValue(const TimelinePoint *timelinePoint, float &intensity) const override;

private:
    // What the curve's input is.
    enum class Input : uint8_t
    {
        None,
        Timeline,
        Parameter
    };
    // How the value is calculated during a transition. The transition may have a curve of its own for this controller.
    struct Transition
    {
        enum Kind : uint8_t
        {
            None,
            Entering, // from the source's value to the transition's own curve, and then along this curve
            Leaving,  // from the transition's own curve to the destination's value
            // From the source's value to the destination's, because the transition has no curve for this controller.
            Direct,
            Absolute // the value of the transition's curve, without blending
        };
        Kind kind = None;
        float weight = 0;     // 0 to 1: weight of `curveValue` or, for Direct, of the destination's value
        float curveValue = 0; // value of the transition's own curve
    };

    ZIRK_RESULT refreshOutput(ClockTime changeClock); // calculates the curve's value and updates the property
    // Sets `transition` for a position of the playhead. Does nothing if no transition plays there.
    void calculateTransition(const TimelinePoint &point, Transition &transition) const;
    // Returns the transition's own curve for this controller, or null. `overrides`: all such curves of the transition.
    const CurveModel *findTransitionCurve(const DynamicArray<struct CurveOverride> &overrides) const;
    bool isFlatBetween(float a, float b) const;

    const ModelRegistry &mModels;
    const ControllerModel &mModel;
    const ModelReference mModelReference{&mModel};
    SharedPtr<const CurveModel> mCurve;
    AutomationDistributor *mDistributor;
    float mOutput = 0; // the curve's value for the present input, without a transition
    bool mHasOutput = false;
    bool mIsActive = false;
    Input mInput = Input::None;
    float mParameterValue = 0;
    TimelinePoint mTimelinePoint;
    Transition mTransition;
};

// Finds the controller that plays the ControllerModel with the ID `model`. Null if there is none.
ControllerInstance *findController(const IntrusiveList<ControllerInstance, InController> &controllers,
                                   const ZIRK_GUID &model);
