// Visits each instrument and event that an event can play, also those in playlists and nested events. Each is visited
// once, so cycles end. Models wait in a list, so deep nesting needs no stack. What counts as an event's content depends
// on the question, so a subclass decides it.
#pragma once
#include "model/event.h"
#include "model/instrument.h"
#include "model/registry.h"
#include "model/timeline.h"
#include "runtime/firstfailure.h"

class ContentWalk
{
public:
    explicit ContentWalk(const ModelRegistry &models) : mModels(models), mWalkNumber(models.beginWalk()) {}

    // May be called once. Ends as soon as `visit` returns true, and then returns true itself.
    template <class Visit> bool run(EventModel &event, Visit visit)
    {
        add(event);
        for (int next = 0; next < mPending.count(); ++next)
        {
            ModelBase &model = *mPending[next];
            if (visit(model))
                return true;
            if (const auto *inner = modelAs<EventModel>(&model))
                addContent(*inner);
            else if (const auto *playlist = modelAs<PlaylistInstrumentModel>(&model))
                for (const PlaylistEntry &entry : playlist->mEntries)
                    add(entry.instrument);
            else if (const auto *nested = modelAs<EventInstrumentModel>(&model))
                addNested(*nested);
        }
        return false;
    }
    // Notes a failure, which doesn't end the walk. result() is the first one: ZIRK_ERR_INTERNAL_FAULT if a model was
    // missing.
    void note(ZIRK_RESULT result) { mResult.note(result); }
    ZIRK_RESULT result() const { return mResult; }

protected:
    ~ContentWalk() = default;
    virtual void addContent(const EventModel &event) = 0;
    virtual void addNested(const EventInstrumentModel &instrument) = 0;

    void add(ModelBase &model)
    {
        if (std::exchange(model.mLastWalk, mWalkNumber) != mWalkNumber)
            note(mPending.pushBack(&model));
    }
    void add(const Ref<InstrumentModel> &id)
    {
        if (InstrumentModel *instrument = mModels.get(id))
            add(*instrument);
        else
            note(ZIRK_ERR_INTERNAL_FAULT);
    }
    template <class Timeline> void addTriggers(const Timeline &timeline) // of a TimelineModel or a TransitionTimeline
    {
        for (const auto *triggers : {&timeline.triggered(), &timeline.timeLocked()})
            for (const TriggerRecord &trigger : *triggers)
                add(trigger.instrument);
    }
    void addTriggersOfParameters(const EventModel &event)
    {
        for (const Ref<ParameterLayoutModel> &id : event.mParameterLayouts)
            if (const ParameterLayoutModel *layout = mModels.get(id))
                for (const Ref<InstrumentModel> &instrument : layout->mInstruments)
                    add(instrument);
            else
                note(ZIRK_ERR_INTERNAL_FAULT);
    }

    const ModelRegistry &mModels;

private:
    const uint32_t mWalkNumber;
    LocalArray<ModelBase *, 64> mPending;
    FirstFailure mResult;
};
