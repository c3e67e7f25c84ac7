// How an event creates its instruments.
#include "event/commandinstrument.h"
#include "event/eventinstrument.h"
#include "event/playbacksystem.h"
#include "instrument/playlist.h"
#include "instrument/silence.h"
#include "instrument/soundsource.h"
#include "model/eventapidata.h"
#include "model/registry.h"
#include "runtime/formatarg.h"

namespace
{
// Creates an instance of the kind that an instrument's model needs. The instance stays null if the instrument can't
// play.
class InstrumentMaker
{
public:
    InstrumentMaker(PlaybackSystem &system, EventInstance &event, const InstrumentParent &parent)
        : mSystem(system), mEvent(event), mParent(parent)
    {
    }

    ZIRK_RESULT create(const InstrumentModel &model, Owned<InstrumentInstance> *instance)
    {
        switch (model.mType)
        {
        case ModelType::WaveformInstrument:
            return createWaveform(static_cast<const WaveformInstrumentModel &>(model), instance);
        case ModelType::ProgrammerInstrument: // plays a sound that the host supplies
        {
            Owned<PlayedResource> resource;
            ZIRK_TRY(createProgrammerResource(static_cast<const ProgrammerInstrumentModel &>(model),
                                              mEvent.programmerSounds(), &resource));
            return resource ? createSoundSource(model, std::move(resource), instance) : ZIRK_OK;
        }
        case ModelType::EffectInstrument: // plays an effect that makes its own sound
            return createEffect(static_cast<const EffectInstrumentModel &>(model), instance);
        case ModelType::MultiInstrument: // plays its entries one after the other
            return createPlaylist<MultiInstrumentInstance>(model, instance);
        case ModelType::ScattererInstrument: // starts its entries at random times
            return createPlaylist<ScattererInstrumentInstance>(model, instance);
        case ModelType::EventInstrument: // plays a nested event
            return EventInstrumentInstance::create(mSystem, mEvent, static_cast<const EventInstrumentModel &>(model),
                                                   mParent, instance);
        case ModelType::CommandInstrument:
            if (static_cast<const CommandInstrumentModel &>(model).mCommand > CommandInstrumentModel::StartEvent)
                return ZIRK_OK; // unknown commands do nothing
            return finishCreation(
                make<CommandInstrumentInstance>(mSystem, mEvent, static_cast<const CommandInstrumentModel &>(model)),
                instance);
        default:
            return finishCreation(make<SilenceInstrumentInstance>(mSystem, mEvent, model, mParent), instance);
        }
    }

private:
    template <class Instance> ZIRK_RESULT finishCreation(Owned<Instance> created, Owned<InstrumentInstance> *instance)
    {
        ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
        if constexpr (std::is_base_of_v<SoundInstrumentInstance, Instance>)
            ZIRK_TRY(created->attachAutoPitchParameter());
        *instance = std::move(created);
        return ZIRK_OK;
    }

    ZIRK_RESULT createSoundSource(const InstrumentModel &model, Owned<PlayedResource> resource,
                                  Owned<InstrumentInstance> *instance)
    {
        return finishCreation(make<SoundSourceInstrumentInstance>(mSystem, mEvent, model, mParent, std::move(resource)),
                              instance);
    }

    ZIRK_RESULT createWaveform(const WaveformInstrumentModel &model, Owned<InstrumentInstance> *instance)
    {
        if (!model.mWaveform)
            return ZIRK_OK;
        const EventModel &event = mEvent.eventModel();
        // An event with the flag NoPreload only plays after the host has asked for its samples.
        if (event.mFlags & EventModel::NoPreload && event.mAPIData->sampleLoadReferenceCount() == 0)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "InstrumentInstanceCreationVisitor", "visitWaveformInstrumentModel",
                     "No samples loaded for event %s; instrument %s will not play\n", IDText(event.mID).text,
                     IDText(model.mID).text);
            return ZIRK_OK;
        }
        Owned<PlayedResource> resource;
        const ZIRK_RESULT result = createWaveformResource(mSystem, model.mWaveform, &resource);
        if (result == ZIRK_ERR_NOT_FOUND)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "InstrumentInstanceCreationVisitor", "visitWaveformInstrumentModel",
                     "Instrument %s has missing waveform resource!\n", IDText(model.mID).text);
            return ZIRK_OK;
        }
        ZIRK_TRY(result);
        return createSoundSource(model, std::move(resource), instance);
    }

    ZIRK_RESULT createEffect(const EffectInstrumentModel &model, Owned<InstrumentInstance> *instance);

    template <class Instance>
    ZIRK_RESULT createPlaylist(const InstrumentModel &instrument, Owned<InstrumentInstance> *instance)
    {
        const auto &model = static_cast<const PlaylistInstrumentModel &>(instrument);
        if (model.mEntries.isEmpty())
            return ZIRK_OK;
        PlaylistOrder *order;
        ZIRK_TRY((PlaylistOrder::isShared(model) ? mSystem.mPlaylistOrders : mEvent.mPlaylistOrders)
                     .getOrCreate(mSystem, model, &order));
        ZIRK::ChannelGroup *group;
        ZIRK_TRY(mSystem.mSystem->createChannelGroup("PlaylistInstrument", &group));
        Owned<Instance> created = make<Instance>(mSystem, mEvent, model, mParent, group, *order);
        if (!created)
            group->release();
        ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
        ZIRK_TRY(addGroupWithSubsampleStart(*mParent.group, *group));
        ZIRK_TRY(group->setPaused(true));
        ZIRK_TRY(created->init());
        return finishCreation(std::move(created), instance);
    }

    PlaybackSystem &mSystem;
    EventInstance &mEvent;
    const InstrumentParent &mParent;
};

// Creates the instrument first, and then its effect, because the effect uses the instrument's modulators.
ZIRK_RESULT InstrumentMaker::createEffect(const EffectInstrumentModel &model, Owned<InstrumentInstance> *instance)
{
    auto created = make<SoundSourceInstrumentInstance>(mSystem, mEvent, model, mParent, nullptr);
    ZIRK_ASSERT_TEXT(created, "_memory", ZIRK_ERR_NO_MEMORY);
    Owned<EffectInstance> effect;
    if (const ZIRK_RESULT result =
            EffectInstance::create(mSystem, model.mEffect, {&mEvent, *created, /*speakerMode*/ 0}, &effect))
    {
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "InstrumentInstanceCreationVisitor", "visitEffectInstrumentModel",
                 "Received error code %d when attempting to instantiate effect instrument, substituting an empty "
                 "instrument instance.\n",
                 int(result));
        return ZIRK_OK;
    }
    effect->reportPluginToHost(/*isCreated*/ true);
    Owned<PlayedResource> resource = createEffectResource(std::move(effect));
    ZIRK_ASSERT_TEXT(resource, "_memory", ZIRK_ERR_NO_MEMORY);
    created->setResource(std::move(resource));
    return finishCreation(std::move(created), instance);
}
} // namespace

int EventInstance::nestingDepth() const
{
    return mInstrument ? mInstrument->nestingDepth() + 1 : 0;
}

ZIRK_RESULT EventInstance::createInstrument(const InstrumentModel &model, const InstrumentParent &parent,
                                            Owned<InstrumentInstance> *instance)
{
    constexpr int kMaxNestingDepth = 32; // a limit, because events and playlists may contain themselves
    const bool hasRoom = parent.depth < kMaxNestingDepth && mSystem.hasRoomForInstrument(parent.depth);
    ++mSystem.mStartBudget.instrumentStarts;
    if (hasRoom)
        ZIRK_TRY(InstrumentMaker(mSystem, *this, parent).create(model, instance));
    else
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "EventInstance", "createInstrument",
                 "Instrument %s is not played: it contains itself, or there are too many.\n", IDText(model.mID).text);
    if (!*instance)
        *instance = make<EmptyInstrumentInstance>(mSystem, *this, model);
    ZIRK_ASSERT_TEXT(*instance, "_memory", ZIRK_ERR_NO_MEMORY);
    return hasRoom ? mFactory.createPropertyInstances(**instance) : ZIRK_OK;
}
