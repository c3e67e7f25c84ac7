// Getters that answer questions such as "does this event end by itself?". The answers depend on everything that the
// event plays, also in its nested events, and are cached in the event's model.
#include "api/shadowevent.h"
#include "model/contentwalk.h"
#include "model/effect.h"
#include "runtime/formatarg.h"

#include <cfloat>

using APIData = EventModelAPIData;

namespace
{
// A question about events: the flags of its cached answer, and two names that warnings about missing events show. Log
// texts are fixed, so the names aren't those of this file.
struct Question
{
    uint32_t validFlag, answerFlag; // of EventModelAPIData::CachedFact
    const char *visitorName, *getterName;
};
constexpr Question kIs3D = {APIData::Is3DValid, APIData::Is3D, "NestedEventVisitor", "is3D"};
constexpr Question kIsStream = {APIData::IsStreamValid, APIData::IsStream, "IsStreamVisitor", "isStream"};
constexpr Question kIsOneshot = {APIData::IsOneshotValid, APIData::IsOneshot, "IsOneShotVisitor", "isOneShot"};

// Visits the event, its nested events, and the instruments that parameters and timelines trigger. For kIsOneshot, the
// instruments on timelines and in scatterers don't count.
class AnswerWalk final : public ContentWalk
{
public:
    AnswerWalk(const ModelRegistry &models, const Question &question) : ContentWalk(models), mQuestion(question) {}

    // Returns whether the answer for this event is cached.
    bool isAnswered(const EventModel &event) const
    {
        return event.mAPIData && event.mAPIData->mCachedFacts & mQuestion.validFlag;
    }

private:
    void addContent(const EventModel &event) override
    {
        if (isAnswered(event))
            return;
        addInstrumentsOfParameters(event);
        if (const TimelineModel *timeline = isAboutOneshots() ? nullptr : mModels.get(event.mTimeline))
            addInstrumentsOfClips(*timeline);
    }
    void addEntriesOf(const PlaylistInstrumentModel &playlist) override
    {
        if (!isAboutOneshots() || playlist.mType != ModelType::ScattererInstrument)
            ContentWalk::addEntriesOf(playlist);
    }
    void addEventOf(const EventInstrumentModel &instrument) override
    {
        if (EventModel *event = mModels.find(instrument.mEvent))
            return add(*event);
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, mQuestion.visitorName, "visitEventInstrumentModel",
                 "Nested event model %s not found, %s determination may be incorrect.\n",
                 IDText(instrument.mEvent).text, mQuestion.getterName);
    }
    bool isAboutOneshots() const { return &mQuestion == &kIsOneshot; }

    const Question &mQuestion;
};

// Returns the answer for an event, from the cache if possible. Otherwise, searches the content of the event for a model
// that decides the question: the answer is `answerIfFound` if there is one. The answers that are already cached for
// nested events count, too.
template <class Decides>
bool findAnswer(const ModelRegistry &models, EventModel &event, const Question &question, bool answerIfFound,
                Decides decides)
{
    std::atomic<uint32_t> &facts = event.mAPIData->mCachedFacts;
    if (!(facts & question.validFlag))
    {
        AnswerWalk walk(models, question);
        const auto isDecided = [&](const ModelBase &model)
        {
            const auto *nested = modelAs<const EventModel>(&model);
            return nested && walk.isAnswered(*nested)
                       ? bool(nested->mAPIData->mCachedFacts & question.answerFlag) == answerIfFound
                       : decides(model);
        };
        const bool answer = walk.visitUntil(event, isDecided) == answerIfFound;
        facts |= question.validFlag | (answer ? question.answerFlag : 0);
    }
    return facts & question.answerFlag;
}

// A type of panner unit in the engine, and the indices of some of its parameters.
struct Panner
{
    uint32_t type; // a ZIRK_DSP_TYPE
    // Index of the parameter "3D blend", or -1 for a panner without this parameter, which always works in 3D. If the
    // parameter's value is 0, the panner works in 2D.
    int blendIndex;
    int extentModeIndex, soundSizeIndex, minimumDistanceIndex;
};
constexpr Panner kPanners[] = {{ZIRK_DSP_TYPE_PAN, ZIRK_DSP_PAN_3D_PAN_BLEND, ZIRK_DSP_PAN_3D_EXTENT_MODE,
                                ZIRK_DSP_PAN_3D_SOUND_SIZE, ZIRK_DSP_PAN_3D_MIN_DISTANCE},
                               {ZIRK_DSP_TYPE_OBJECTPAN, -1, ZIRK_DSP_OBJECTPAN_3D_EXTENT_MODE,
                                ZIRK_DSP_OBJECTPAN_3D_SOUND_SIZE, ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE}};

float floatParameterOf(DSPEffectModel &effect, int index)
{
    const EffectParameterValue *parameter = effect.getParameter(index);
    return parameter ? parameter->mFloat : 0;
}
int intParameterOf(DSPEffectModel &effect, int index)
{
    const EffectParameterValue *parameter = effect.getParameter(index);
    return parameter ? parameter->mInt : 0;
}

// Calls `step` for each effect unit on a bus. Each track of an event is a bus.
template <class Step> void eachEffect(const ModelRegistry &models, const Ref<BusModel> &busID, Step step)
{
    const BusModel *bus = models.get(busID);
    if (!bus)
        return;
    for (const auto *effects : {&bus->mPreFaderEffects, &bus->mPostFaderEffects})
        for (const Ref<EffectModel> &effect : *effects)
            if (auto *unit = modelAs<DSPEffectModel>(models.get(effect)))
                step(*unit);
}

// Returns whether the unit depends on the event's 3D position. The ordinary panner only depends on this position if its
// 3D blend is above 0. Any other unit depends on the position if the unit has a parameter for 3D attributes.
bool is3DEffect(DSPEffectModel &effect)
{
    const auto *builtIn = modelAs<BuiltInEffectModel>(&effect);
    if (builtIn && builtIn->mDSPType == ZIRK_DSP_TYPE_PAN)
        return floatParameterOf(effect, ZIRK_DSP_PAN_3D_PAN_BLEND) > 0;
    for (const EffectParameterValue &parameter : effect.mParameters)
        if (parameter.mType == EffectParameterValue::Type::Data &&
            (parameter.mDataType == ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES ||
             parameter.mDataType == ZIRK_DSP_PARAMETER_DATA_TYPE_3DATTRIBUTES_MULTI))
            return true;
    return false;
}

// Returns whether a unit or a parameter of the event itself depends on a 3D position. Ignores instruments.
bool is3DEvent(const ModelRegistry &models, const EventModel &event)
{
    bool isSpatial = false;
    const auto checkEffect = [&](DSPEffectModel &effect) { isSpatial |= is3DEffect(effect); };
    eachEffect(models, Ref<BusModel>(event.mMasterTrack), checkEffect);
    for (const Ref<BusModel> &track : event.mTrackBuses)
        eachEffect(models, track, checkEffect);
    for (const Ref<ParameterLayoutModel> &id : event.mParameterLayouts)
        if (const ParameterLayoutModel *layout = models.get(id))
            if (const ParameterModel *parameter = models.get(layout->mParameter))
                isSpatial |= parameter->isSpatialKind();
    return isSpatial;
}

// Returns whether the event itself never ends, whatever its instruments do. Such an event has the flag DoesNotEnd, or
// its timeline loops (a transition leads backwards), or its timeline waits at a sustain point.
bool isEndless(const ModelRegistry &models, const EventModel &event)
{
    if (event.mFlags & EventModel::DoesNotEnd)
        return true;
    const TimelineModel *timeline = models.get(event.mTimeline);
    if (!timeline)
        return false;
    for (const TransitionRegion &region : timeline->mTransitionRegions)
        if (const NamedMarker *destination = timeline->findMarker(region.mDestination))
            if (destination->position < region.mStart)
                return true;
    return !timeline->mSustainPoints.isEmpty();
}
} // namespace

ZIRK_RESULT ShadowEventDescription::is3D(bool &is3D)
{
    const ModelRegistry &models = mManager.mModels;
    const CritScope lock(models.mLock);
    const auto isSpatial = [&](const ModelBase &model)
    {
        if (const auto *event = modelAs<const EventModel>(&model))
            return is3DEvent(models, *event);
        // An instrument at a distance from the event has a 3D position of its own. An instrument that plays silence
        // doesn't count, because nobody hears where it is.
        return model.mType != ModelType::SilenceInstrument &&
               static_cast<const InstrumentModel &>(model).mDistance > FLT_EPSILON;
    };
    is3D = findAnswer(models, mModel, kIs3D, true, isSpatial);
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::isOneshot(bool &oneshot)
{
    const ModelRegistry &models = mManager.mModels;
    const CritScope lock(models.mLock);
    const auto neverEnds = [&](const ModelBase &model)
    {
        if (const auto *event = modelAs<const EventModel>(&model))
            return isEndless(models, *event);
        return static_cast<const InstrumentModel &>(model).isEndless();
    };
    oneshot = findAnswer(models, mModel, kIsOneshot, false, neverEnds);
    return ZIRK_OK;
}

ZIRK_RESULT ShadowEventDescription::isStream(bool &isStream)
{
    const ModelRegistry &models = mManager.mModels;
    const CritScope lock(models.mLock);
    const auto playsStream = [&](const ModelBase &model)
    {
        const auto *instrument = modelAs<const WaveformInstrumentModel>(&model);
        if (!instrument || !instrument->mWaveform)
            return false;
        const WaveformResourceModel *waveform = models.get(instrument->mWaveform);
        return waveform && waveform->mLoadingMode == WaveformLoadingMode::Stream;
    };
    isStream = findAnswer(models, mModel, kIsStream, true, playsStream);
    return ZIRK_OK;
}

// Returns the largest size among the panners on the master track, or 0 if none of them works in 3D. `size` must be 0
// before the call.
ZIRK_RESULT ShadowEventDescription::getSoundSize(float &size)
{
    const CritScope lock(mManager.mModels.mLock);
    eachEffect(mManager.mModels, Ref<BusModel>(mModel.mMasterTrack),
               [&](DSPEffectModel &effect)
               {
                   const auto *builtIn = modelAs<BuiltInEffectModel>(&effect);
                   for (const Panner &panner : kPanners)
                   {
                       if (!builtIn || builtIn->mDSPType != panner.type)
                           continue;
                       if (panner.blendIndex >= 0 && !(floatParameterOf(effect, panner.blendIndex) > 0))
                           continue;
                       // In mode 0, the size of the sound is twice the minimum distance. In mode 1, the size is a
                       // parameter.
                       const int mode = intParameterOf(effect, panner.extentModeIndex);
                       if (mode == 0)
                           size = std::fmax(size, 2 * floatParameterOf(effect, panner.minimumDistanceIndex));
                       else if (mode == 1)
                           size = std::fmax(size, floatParameterOf(effect, panner.soundSizeIndex));
                   }
               });
    return ZIRK_OK;
}
