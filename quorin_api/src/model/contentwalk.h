// Visits the instruments and events that an event can play, including those in playlists and nested events. Each one is
// visited once, even if events play each other in a circle. Works with a list instead of recursion, because deep
// nesting could overflow the stack. Subclasses decide which parts of an event are searched.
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

    // Calls `visit` with each model until `visit` returns true. Returns whether it returned true for any model. A walk
    // can run only once.
    template <class Visit> bool visitUntil(EventModel &event, Visit visit)
    {
        add(event);
        for (int index = 0; index < mModelsToVisit.count(); ++index)
        {
            ModelBase &model = *mModelsToVisit[index];
            if (visit(model))
                return true;
            if (const auto *visitedEvent = modelAs<EventModel>(&model))
                addContent(*visitedEvent);
            else if (const auto *playlist = modelAs<PlaylistInstrumentModel>(&model))
                addEntriesOf(*playlist);
            else if (const auto *eventInstrument = modelAs<EventInstrumentModel>(&model))
                addEventOf(*eventInstrument);
        }
        return false;
    }
    // Records a failure; the walk continues. result() returns the first failure. A missing model counts as
    // ZIRK_ERR_INTERNAL_FAULT.
    void note(ZIRK_RESULT result) { mResult.note(result); }
    ZIRK_RESULT result() const { return mResult; }

protected:
    ~ContentWalk() = default;
    // Calls `add` with the instruments of the event that the search covers.
    virtual void addContent(const EventModel &event) = 0;
    // Calls `add` with the instruments of the playlist that the search covers.
    virtual void addEntriesOf(const PlaylistInstrumentModel &playlist)
    {
        for (const PlaylistEntry &entry : playlist.mEntries)
            add(entry.instrument);
    }
    // Calls `add` with the nested event that the instrument plays, if the search covers it.
    virtual void addEventOf(const EventInstrumentModel &instrument) = 0;

    // Adds an event or an instrument to the models that will be visited, unless it was added before.
    void add(ModelBase &model)
    {
        if (std::exchange(model.mLastWalk, mWalkNumber) != mWalkNumber)
            note(mModelsToVisit.pushBack(&model));
    }
    void add(const Ref<InstrumentModel> &id)
    {
        if (InstrumentModel *instrument = mModels.get(id))
            add(*instrument);
        else
            note(ZIRK_ERR_INTERNAL_FAULT);
    }
    // `Timeline` is TimelineModel or TransitionTimeline.
    template <class Timeline> void addInstrumentsOfClips(const Timeline &timeline)
    {
        for (const auto *clips : {&timeline.triggered(), &timeline.timeLocked()})
            for (const TriggerRecord &clip : *clips)
                add(clip.instrument);
    }
    // Adds the instruments whose conditions depend on the event's parameters.
    void addInstrumentsOfParameters(const EventModel &event)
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
    LocalArray<ModelBase *, 64> mModelsToVisit; // in this order. Visited models stay in the list
    FirstFailure mResult;
};
