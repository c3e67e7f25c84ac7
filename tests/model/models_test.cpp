// Reads models from the bytes of a bank file: each value must arrive in its field, and writing the model must give the
// same bytes again. In these bytes, a chunk has a name and a length, a list is a chunk that contains chunks, an array
// stores the length of its elements, and an element is a group of values that stores its length.
#include "bank_writer/bytes.h"
#include "model/effect.h"
#include "model/event.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/snapshot.h"
#include "model/timeline.h"
#include "model/vca.h"
#include "support/bank_reader.h"

#include <gtest/gtest.h>

namespace
{
constexpr float kNoValue = 3.4028235e38f; // a parameter with this initial value starts at its minimum

std::string writeModel(ModelBase &model, uint32_t version)
{
    BankStream counter({}, version); // writes nothing, but counts the bytes
    model.serialize(counter);
    std::string image(counter.mPosition, '\xEE');
    BankStream s(std::span(reinterpret_cast<uint8_t *>(image.data()), image.size()), version);
    model.serialize(s);
    EXPECT_EQ(s.mResult, ZIRK_OK);
    return image;
}

// Makes a model and reads it from the bytes of a bank of this version.
template <class Model> ZIRK_RESULT read(const std::string &bytes, uint32_t version, Owned<Model> &model)
{
    model = make<Model>();
    return BankReader(bytes, version).read(*model);
}

// Reads a model, writes it again, and expects the same bytes.
template <class Model> Owned<Model> roundTrip(const std::string &bytes, uint32_t version = kNewestVersion)
{
    Owned<Model> model;
    EXPECT_EQ(read(bytes, version, model), ZIRK_OK);
    EXPECT_EQ(writeModel(*model, version), bytes);
    return model;
}

// The bytes that say where the output of a bus or an instrument goes. The last value (-1) is unused.
std::string routingBytes(uint32_t bus, uint32_t speakerMode = 3)
{
    return element(id(bus), speakerMode, -1);
}

// The chunk with the fields that all kinds of instruments have.
std::string instrumentBody(const std::string &conditions = bytes(0u))
{
    return chunk("INST", id(1), -6.0f, 2.0f, -1, 1u, 0.5f, 90.0f, 10.0f, 20.0f, 1u, 4, id(2), 3.0f, 100.0f, 5,
                 routingBytes(8), 2u, 480u, 25.0f, 0.5f, conditions);
}
} // namespace

TEST(Models, ReadTheTracksLimitsAndPropertiesOfAnEvent)
{
    const std::string property = chunk("PROP", 10u, uint16_t(4), uint16_t(1), id(30), array({id(31)}), array({id(32)}));
    const auto event = roundTrip<EventModel>(list(
        "EVNT",
        chunk("EVTB", id(1), id(0), id(2), id(3), id(4), 5u, 64u, false, 3u, array({id(5), id(6)}),
              array({bytes(text("size"), 1.5f)}, false), array({bytes(text("kind"), text("bird"))}, false), 50.0f, 3u,
              0.25f, 0x109u, array({id(7), id(8)}), array({bytes(1u, 2u), bytes(3u, 4u)}), array({id(9)}), 2.0f, 30.0f),
        list("PRPS", chunk("LCNT", 1), property)));
    EXPECT_EQ(event->mTimeline, guid(2));
    EXPECT_EQ(event->mInputBus, guid(3));
    EXPECT_EQ(event->mMasterTrack, guid(4));
    EXPECT_EQ(event->mMaxInstances, 5);
    EXPECT_EQ(event->mChannelPriority, 64u);
    EXPECT_EQ(event->mStealingMode, StealingMode_Quietest);
    EXPECT_EQ(event->mSchedulingMode, 3u);
    EXPECT_EQ(event->mCooldown, 0.25f);
    EXPECT_EQ(event->mFlags, EventModel::TopLevel | EventModel::PreloadWithBank | EventModel::Doppler);
    EXPECT_EQ(event->mParameterLayouts[1], guid(6));
    EXPECT_EQ(event->mTrackBuses[1], guid(8));
    EXPECT_EQ(event->mParameterIds[1].data2, 4u);
    EXPECT_EQ(event->mInstruments[0], guid(9));
    EXPECT_EQ(event->mFloatUserProperties[0].value, 1.5f);
    EXPECT_STREQ(event->mStringUserProperties[0].value.text(), "bird");
    float dopplerScale = 0, maximumDistance = 0;
    EXPECT_EQ(event->getDefaultValue(PropertyIndex::DopplerScale, &dopplerScale), ZIRK_OK);
    EXPECT_EQ(event->getDefaultValue(PropertyIndex::MaximumDistance, &maximumDistance), ZIRK_OK);
    EXPECT_EQ(dopplerScale, 50.0f);
    EXPECT_EQ(maximumDistance, 30.0f);
    const PropertyModel *automated = event->findProperty(PropertyIndex::DopplerScale);
    ASSERT_TRUE(automated);
    EXPECT_EQ(automated->mMethod, Resolution_Multiply);
    EXPECT_EQ(automated->mType, PropertyType_Volume);
    EXPECT_EQ(automated->mMapping, guid(30));
    EXPECT_EQ(automated->mAutomations[0], guid(31));
    EXPECT_EQ(automated->mModulators[0], guid(32));
}

TEST(Models, EventsOfOldBanksGetDefaultsForNewerFields)
{
    const auto fieldsOfAllVersions = [](bool isLimitHard, const std::string &rest)
    { return bytes(id(1), id(0), id(2), id(3), id(4), 5u, 64u, isLimitHard, 0u, array({}), rest); };
    // An array that only old versions store.
    const std::string unusedArray = array({"abc", "de"}, false);
    Owned<EventModel> event;
    ASSERT_EQ(read(chunk("EVNT", fieldsOfAllVersions(false, unusedArray), array({}), array({}), 50.0f), 48, event),
              ZIRK_OK);
    EXPECT_EQ(event->mStealingMode, StealingMode_Virtualize);
    EXPECT_EQ(event->mDopplerScale, 50.0f);
    ASSERT_EQ(read(list("EVNT", chunk("EVTB", fieldsOfAllVersions(true, unusedArray), array({}), array({}), 0.0f),
                        kNoProperties),
                   51, event),
              ZIRK_OK);
    EXPECT_EQ(event->mStealingMode, StealingMode_None);
    ASSERT_EQ(
        read(list("EVNT", chunk("EVTB", fieldsOfAllVersions(true, ""), array({}), array({}), 0.0f, 4u), kNoProperties),
             60, event),
        ZIRK_OK);
    EXPECT_EQ(event->mStealingMode, StealingMode_Furthest);
}

TEST(Models, RefuseAnEventWithoutATimelineOrTracks)
{
    // The numbers of the models to which the event refers; 0: none. Only the event of a snapshot needs no input bus.
    for (const auto &[snapshot, timeline, inputBus, masterTrack, expected] : {std::tuple{0, 2, 3, 4, ZIRK_OK},
                                                                              {9, 2, 0, 4, ZIRK_OK},
                                                                              {0, 0, 3, 4, ZIRK_ERR_FILE_LOAD},
                                                                              {0, 2, 0, 4, ZIRK_ERR_FILE_LOAD},
                                                                              {0, 2, 3, 0, ZIRK_ERR_FILE_LOAD}})
    {
        Owned<EventModel> event;
        const std::string item = chunk("EVNT", id(1), id(snapshot), id(timeline), id(inputBus), id(masterTrack), 5u,
                                       64u, false, 0u, array({}), array({}), array({}), array({}));
        EXPECT_EQ(read(item, 47, event), expected) << snapshot << timeline << inputBus << masterTrack;
    }
}

TEST(Models, ReadTheClipsMarkersAndTransitionsOfATimeline)
{
    const std::string firstClip = bytes(id(10), 100u, 50u), secondClip = bytes(id(11), 200u, 60u);
    const std::string transition = list(
        "TRAN", chunk("TRNB", id(20), id(21), 1000u, 2000u, bytes(4u, 0x0003u), 1u, 2, 75.0f, uint32_t(0x14)),
        chunk("TRTL", 480u, array({bytes(id(40), id(41))}), array({firstClip}), array({secondClip}), 100u, 200u,
              array({bytes(id(42), id(43))}), array({bytes(id(44), id(45))}), id(46), array({bytes(id(47), id(48))})));
    const auto timeline = roundTrip<TimelineModel>(
        list("TMLN",
             chunk("TLNB", id(1), array({firstClip}), array({secondClip}), array({bytes(300u, 0u)}, false),
                   array({bytes(id(21), 5000u, text("B"), 70u)}, false), array({bytes(id(3), 3u, 4u, 0u, 90.0f)})),
             list("TRNS", chunk("LCNT", 1), transition), chunk("CTRO", array({id(50), id(51)}))));
    EXPECT_EQ(timeline->triggered()[0].instrument, guid(10));
    EXPECT_EQ(timeline->timeLocked()[0].length, 60u);
    EXPECT_EQ(timeline->mSustainPoints[0].position, 300u);
    EXPECT_EQ(timeline->mControllers[1], guid(51));
    EXPECT_EQ(timeline->mTempoMarkers[0].timeSignature.upper, 3u);
    EXPECT_EQ(timeline->mTempoMarkers[0].tempo, 90.0f);
    ASSERT_TRUE(timeline->findMarker(guid(21)));
    EXPECT_STREQ(timeline->findMarker(guid(21))->name.text(), "B");
    const TransitionRegion *region = timeline->findTimelineRecord(guid(20));
    ASSERT_TRUE(region);
    EXPECT_TRUE(region->relativeOffset());
    EXPECT_EQ(region->mQuantization.unit, Quantization::Unit::Bar);
    EXPECT_EQ(region->mProbability, 75.0f);
    // A transition region stores its two lists of instruments in the opposite order.
    EXPECT_EQ(region->mTimeline.timeLocked()[0].instrument, guid(10));
    EXPECT_EQ(region->mTimeline.triggered()[0].instrument, guid(11));
    EXPECT_EQ(region->mTimeline.mLeadIn, 100u);
    EXPECT_EQ(region->mTimeline.mLeadOut, 200u);
    EXPECT_EQ(region->mTimeline.mFadeOut[0].track, guid(42));
    EXPECT_EQ(region->mTimeline.mFadeIn[0].curve, guid(45));
    EXPECT_EQ(region->mTimeline.mAbsoluteAutomations[0].controller, guid(47));
    EXPECT_EQ(timeline->getLength(), 5200u); // the destination marker at 5000, plus the transition's lead-out of 200
}

TEST(Models, ConvertTheConditionsAndFlagsOfOldTransitions)
{
    // An event whose parameters all have the value `value`.
    struct Event : EvaluatorInput
    {
        bool isStoppingByConditions() const override { return false; }
        bool getParameterValue(const Ref<ParameterModel> &, float &result) const override
        {
            result = value;
            return true;
        }
        float value;
    } event;
    // Old versions store a range for each parameter instead of conditions, and a byte for each flag.
    const std::string ranges = array({bytes(id(5), 0.0f, 1.0f), bytes(id(5), 0.5f, 2.0f)});
    const std::string flags = bytes(0u, true, false, true, true, false);
    Owned<TimelineModel> timeline;
    ASSERT_EQ(
        read(list("TMLN",
                  chunk("TLNB", id(1), array({}), array({}), array({bytes(100u), bytes(200u)}), array({}), array({})),
                  list("TRNS", chunk("LCNT", 1),
                       list("TRAN", chunk("TRNB", id(20), id(21), 0u, 10u, ranges, 0u, 0, 100.0f, flags),
                            chunk("TRTL"))),
                  chunk("CTRO", array({}))),
             125, timeline),
        ZIRK_OK);
    EXPECT_EQ(timeline->mSustainPoints[1].position, 200u);
    ASSERT_EQ(timeline->mTransitionRegions.count(), 1);
    const TransitionRegion &region = timeline->mTransitionRegions[0];
    EXPECT_EQ(region.mFlags, 0x5u); // old files store the last flag twice, and the second value counts
    for (const auto &[value, isTrue] : {std::pair{0.25f, false}, {0.5f, true}, {1.0f, true}, {1.5f, false}})
    {
        event.value = value;
        EXPECT_EQ(region.mConditions.evaluateParameters(event), isTrue) << value;
    }
}

TEST(Models, ReadTheFieldsThatAllKindsOfInstrumentsHave)
{
    const auto waveform = roundTrip<WaveformInstrumentModel>(
        list("WAIT", chunk("WAIB", id(1), id(7)), instrumentBody(bytes(4u, 0x0003u)), kNoProperties));
    EXPECT_EQ(waveform->mWaveform, guid(7));
    EXPECT_EQ(waveform->mTimeline, guid(1));
    EXPECT_EQ(waveform->mOutput.bus, guid(8));
    EXPECT_EQ(waveform->mOutput.speakerMode, 3u);
    EXPECT_EQ(waveform->mLoopCount, InstrumentModel::kEndless);
    EXPECT_EQ(waveform->mFlags, InstrumentModel::CutAtStop);
    EXPECT_EQ(waveform->mMaximumDelayMs, 20.0f);
    EXPECT_EQ(waveform->mAutoPitchReference, 3.0f);
    EXPECT_EQ(waveform->mAutoPitchAtMinimum, 0.5f);
    EXPECT_EQ(waveform->mMaxPolyphony, 5);
    EXPECT_EQ(waveform->mStealingMode, StealingMode_Oldest);
    EXPECT_EQ(waveform->mStartOffset, 480u);
    EXPECT_FALSE(waveform->mConditions.isEmpty());
    const std::pair<uint32_t, float> properties[] = {{0, -6},  {1, 2},  {4, 1},   {5, 0},
                                                     {7, 0.5}, {8, 90}, {9, 100}, {11, 25}};
    for (const auto &[index, expected] : properties)
    {
        float value = -1;
        EXPECT_TRUE(waveform->getPropertyInfo(index, value)) << index;
        EXPECT_EQ(value, expected) << index;
    }
    EXPECT_EQ(waveform->setProperty(4, 1), ZIRK_ERR_BAD_ARGUMENT);
}

TEST(Models, ReadTheFieldsOfEachKindOfInstrument)
{
    const std::string playlist = chunk("PLST", 1u, 1u, array({bytes(id(5), 2.0f), bytes(id(6), 1.0f)}));
    const std::string sharedChunks = instrumentBody() + kNoProperties;
    const auto multi = roundTrip<MultiInstrumentModel>(list("MUIT", chunk("MUIB", id(1)), playlist, sharedChunks));
    EXPECT_EQ(multi->mPlayMode, PlaylistPlayMode::Random);
    EXPECT_EQ(multi->mEntries[0].weight, 2.0f);

    const auto scatterer = roundTrip<ScattererInstrumentModel>(
        list("SPIT", chunk("SPIB", id(1), 4, 7, 0.5f, 1.5f, 2u, 200.0f, 2u, 3), playlist, sharedChunks));
    EXPECT_EQ(scatterer->mMaxSpawnPolyphony, 4);
    EXPECT_EQ(scatterer->mSpawnCount, 7);
    EXPECT_EQ(scatterer->mMaximumInterval, 1.5f);
    EXPECT_EQ(scatterer->mSpawnRate, 200.0f);
    EXPECT_EQ(scatterer->mSpawnGrid.count, 3);

    const auto programmer =
        roundTrip<ProgrammerInstrumentModel>(list("PRIT", chunk("PRIB", id(1), text("line")), sharedChunks));
    EXPECT_STREQ(programmer->mInstrumentName.text(), "line");

    const std::string emptyProperties = list("PRPS");
    const auto nested = roundTrip<EventInstrumentModel>(
        list("EVIT", chunk("EVIB", id(1), id(2), 80.0f, array({bytes(1001u, id(3), 0.5f)})), instrumentBody(),
             emptyProperties));
    float value = 0;
    EXPECT_TRUE(nested->getPropertyInfo(1001, value));
    EXPECT_EQ(value, 0.5f);
    EXPECT_TRUE(nested->findProperty(1001));

    const auto effect = roundTrip<EffectInstrumentModel>(list("EFIT", chunk("EFIB", id(1), id(2)), sharedChunks));
    EXPECT_EQ(effect->mEffect, guid(2));
    const auto command =
        roundTrip<CommandInstrumentModel>(list("CMDI", chunk("CMDB", id(1), 3u, id(2), 0.25f), sharedChunks));
    EXPECT_EQ(command->mCommand, CommandInstrumentModel::IncrementParameter);
    EXPECT_EQ(command->mValue, 0.25f);
    const auto silence = roundTrip<SilenceInstrumentModel>(list("SLNI", chunk("SLNB", id(1), 250.0f), sharedChunks));
    EXPECT_EQ(silence->mLengthMs, 250.0f);
}

TEST(Models, ConvertTheSpawnCountOfOldEndlessScatterers)
{
    const std::string otherChunks = chunk("PLST", 1u, 1u, array({})) +
                                    chunk("INST", id(1), 0.0f, 0.0f, 0, 0u, 0.0f, 0.0f, 0.0f, 0.0f, 0u, 0, id(0), 0.0f,
                                          0.0f, 5, routingBytes(8), 2u, 0u, 0.0f, 0.0f, 0u) +
                                    kNoProperties;
    // A count of 33 means that the scatterer never ends. For such a scatterer, older versions stored 0 or INT32_MAX.
    for (const auto &[version, stored, expected] :
         {std::tuple{137, 0, 33}, {138, 0, 0}, {141, INT32_MAX, 33}, {142, INT32_MAX, INT32_MAX}})
    {
        Owned<ScattererInstrumentModel> scatterer;
        const std::string body = chunk("SPIB", id(1), 4, stored, 0.5f, 1.5f, 2u, 200.0f, 2u, 3);
        ASSERT_EQ(read(list("SPIT", body, otherChunks), uint32_t(version), scatterer), ZIRK_OK);
        EXPECT_EQ(scatterer->mSpawnCount, expected) << version;
    }
}

TEST(Models, ReadTheRoutingEffectsAndLimitsOfABus)
{
    const std::string sharedFields =
        chunk("BUS ", 3u, 2u, array({id(5)}), array({id(6), id(7)}), element(-3.0f, 1.0f), array({id(8)}), 10, 2u,
              array({bytes(3u)}), array({bytes(2u), bytes(0u)}), -1, 4u);
    const auto bus =
        roundTrip<GroupBusModel>(list("GBUS", chunk("GBSB", id(1), routingBytes(2)), sharedFields, kNoProperties));
    EXPECT_TRUE(bus->isGlobal());
    EXPECT_EQ(bus->mOutput.bus, guid(2));
    EXPECT_EQ(bus->mSpeakerMode, 2u);
    EXPECT_EQ(bus->mPreFaderEffects[0], guid(5));
    EXPECT_EQ(bus->mPostFaderEffects[1], guid(7));
    EXPECT_EQ(bus->mVolume, -3.0f);
    EXPECT_EQ(bus->mVCAs[0], guid(8));
    EXPECT_EQ(bus->mMaxPolyphony, 10);
    EXPECT_EQ(bus->mPostFaderSpeakerModes[0], 2u);
    EXPECT_EQ(bus->mPortType, 4u);

    // Old versions store the master bus without an output, and have other numbers for the speaker modes.
    Owned<MasterBusModel> master;
    const std::string oldMasterBus =
        list("MBUS", chunk("MBSB", id(1)), chunk("BUS ", true, 1u, array({}), array({}), element(0.0f, 0.0f)),
             kNoProperties);
    ASSERT_EQ(read(oldMasterBus, 58, master), ZIRK_OK);
    EXPECT_TRUE(master->isGlobal());
    EXPECT_EQ(master->mSpeakerMode, uint32_t(ZIRK_SPEAKERMODE_STEREO));
    EXPECT_EQ(master->mMaxPolyphony, kUnlimited);

    const auto vca = roundTrip<VCAModel>(
        list("VCA ", chunk("VCAB", id(1), array({id(2)}), element(-6.0f, 0.0f), array({id(3)})), kNoProperties));
    EXPECT_EQ(vca->mStrips[0], guid(2));
    EXPECT_EQ(vca->mVCAs[0], guid(3));
}

TEST(Models, ReadTheParametersOfEachKindOfEffect)
{
    const std::string sharedChunks = chunk("EFFB", 3u, 50.0f, -1.0f, -2.0f, -3.0f) + kNoProperties;
    const std::string parameters =
        chunk("PMEF", 4u, 0u, 0.5f, 1u, 7, 2u, true, 3u, uint16_t(5), std::string("bytes"), true);
    const auto effect =
        roundTrip<BuiltInEffectModel>(list("BEFF", chunk("BEFB", id(1), 24u), parameters, sharedChunks));
    EXPECT_EQ(effect->mDSPType, 21u); // banks have their own numbers for effect types
    EXPECT_EQ(effect->mMix, 50.0f);
    EXPECT_EQ(effect->mInputLevel, -3.0f);
    EXPECT_TRUE(effect->mIsSideChainEnabled);
    float value = 0;
    EXPECT_TRUE(effect->getPropertyInfo(1000, value));
    EXPECT_EQ(value, 0.5f);
    EXPECT_FALSE(effect->getPropertyInfo(1001, value)); // only parameters with a float value are properties
    EXPECT_EQ(effect->mParameters[1].mInt, 7);
    EXPECT_EQ(std::string(static_cast<char *>(effect->mParameters[3].mData.data()), 5), "bytes");

    const auto plugin = roundTrip<PluginEffectModel>(
        list("PEFF", chunk("PEFB", id(1), text("Gain"), text("x")), chunk("PMEF", 0u, false), sharedChunks));
    EXPECT_STREQ(plugin->mPluginName.text(), "Gain");
    const auto send = roundTrip<SendEffectModel>(list("SEFF", chunk("SEFB", id(1), id(2), -6.0f), sharedChunks));
    EXPECT_EQ(send->mReturnBus, guid(2));
    EXPECT_EQ(send->mLevel, -6.0f);
    const auto sideChain = roundTrip<SideChainEffectModel>(
        list("SCFF", chunk("SCEF", id(1), true, array({id(2)}), array({id(3)}), -9.0f), sharedChunks));
    EXPECT_EQ(sideChain->mTargets[0], guid(2));
    EXPECT_EQ(sideChain->mModulators[0], guid(3));
    const auto spectral = roundTrip<SpectralSideChainEffectModel>(
        list("SSFF", chunk("SSEF", id(1), -6.0f, 20.0f, 200.0f, 0x102u, 0u, 0u, array({id(4)})), sharedChunks));
    EXPECT_EQ(spectral->downmix(), 1u);
    EXPECT_EQ(spectral->channel(), 2u);
    EXPECT_EQ(spectral->mAnalysisMaximum, 200.0f);

    Owned<BuiltInEffectModel> effectWithTooManyParameters;
    EXPECT_EQ(read(list("BEFF", chunk("BEFB", id(1), 24u), chunk("PMEF", 1024u, std::string(9000, '\0'))),
                   kNewestVersion, effectWithTooManyParameters),
              ZIRK_ERR_FILE_LOAD);
}

TEST(Models, ReadTheFieldsOfEachKindOfModulator)
{
    const auto readModulator = [](uint32_t kind, const std::string &ownFields)
    {
        const std::string item =
            list("MODU", chunk("MODB", element(id(1), id(2), 0u, kind, 1u, 1u), ownFields), kNoProperties);
        BankReader file(item);
        Owned<ModulatorModel> model = ModulatorModel::read(file.stream);
        EXPECT_TRUE(model) << kind;
        if (kind != 1) // 1: a random modulator, which always gets its owner's time base; so the written bytes differ
        {
            EXPECT_EQ(writeModel(*model, kNewestVersion), item) << kind;
        }
        return model;
    };
    const auto propertyOf = [](const ModulatorModel &model, uint32_t index)
    {
        float value = -1;
        return model.getPropertyInfo(index, value) ? value : NAN;
    };
    const auto envelope =
        readModulator(0, bytes(0.1f, 1.0f, 0.5f, 10.0f, 20.0f, 30.0f, 40.0f, 0.0f, 1.0f, -1.0f, 0.2f));
    EXPECT_EQ(propertyOf(*envelope, 19), 1.0f);
    EXPECT_EQ(propertyOf(*envelope, 15), 0.0f); // the peak level on the slider scale, which this envelope does not use
    EXPECT_EQ(propertyOf(*envelope, 21), 0.2f);
    EXPECT_EQ(propertyOf(*envelope, 26), 40.0f);
    EXPECT_TRUE(std::isnan(propertyOf(*envelope, 22)));
    EXPECT_EQ(modulatorAs<AHDSRModulatorModel>(*envelope).warpT(AHDSRModulatorModel::Attack, 0.25f), 0.25f);
    EXPECT_EQ(propertyOf(*readModulator(1, bytes(3.0f)), 13), 3.0f);
    const auto follower = readModulator(2, bytes(4.0f, -60.0f, 0.0f, 5.0f, 50.0f, true));
    EXPECT_TRUE(modulatorAs<SideChainModulatorModel>(*follower).mUseRMS);
    const auto oscillator = readModulator(3, bytes(2u, 1u, 0.5f, 6.0f, 90.0f, 100.0f));
    EXPECT_EQ(propertyOf(*oscillator, PropertyIndex::Phase), 90.0f);
    EXPECT_EQ(propertyOf(*readModulator(4, bytes(1u, 2.0f, 3.0f)), PropertyIndex::SeekSpeedDown), 3.0f);
    const auto spectral = readModulator(5, bytes(7.0f, 1u, 20.0f, 2000.0f, 5.0f, 6.0f, id(9)));
    EXPECT_EQ(modulatorAs<SpectralSideChainModulatorModel>(*spectral).mMapping, guid(9));

    const std::string item = list("MODU", chunk("MODB", element(id(1), id(2), 0u, 6u, 0u, 0u)));
    BankReader unknownKind(item);
    EXPECT_FALSE(ModulatorModel::read(unknownKind.stream));
    EXPECT_EQ(unknownKind.stream.mResult, ZIRK_ERR_FILE_LOAD);
}

TEST(Models, ReadTheRangeAndLabelsOfAParameter)
{
    const auto parameter =
        roundTrip<ParameterModel>(list("PARM",
                                       chunk("PRMB", id(1), 8u, 0u, text("Rain"), 0.0f, 3.0f, kNoValue, 0.0f,
                                             array({text("Low"), text("High")}, false)),
                                       kNoProperties));
    float value = -1;
    EXPECT_TRUE(parameter->getPropertyInfo(PropertyIndex::Value, value));
    EXPECT_EQ(value, 0.0f);
    char label[5];
    int length = 0;
    EXPECT_EQ(parameter->getLabel(1, label, 3, &length), ZIRK_ERR_TEXT_CUT);
    EXPECT_STREQ(label, "Hi");
    EXPECT_EQ(length, 3);
    EXPECT_EQ(parameter->getLabelIndex("High", &value), ZIRK_OK);
    EXPECT_EQ(value, 1.0f);
    EXPECT_EQ(parameter->getLabelIndex("high", &value), ZIRK_ERR_NOT_FOUND);
    EXPECT_EQ(parameter->clampValue(5), 3.0f);

    Owned<ParameterModel> oldParameter;
    ASSERT_EQ(
        read(list("PARM", chunk("PRMB", id(1), true, 0u, text("x"), 0.0f, 3.0f, 1.0f, 0.0f, 5.0f, false, 6.0f, true),
                  kNoProperties),
             111, oldParameter),
        ZIRK_OK);
    EXPECT_EQ(oldParameter->mFlags, 5u);
    EXPECT_EQ(oldParameter->mSeekSpeedDown, 6.0f);
    ASSERT_EQ(
        read(list("PARM", chunk("PRMB", id(1), 8u, 0u, text("x"), 0.0f, 4.0f, 1.0f, 0.0f, 5.0f, 6.0f), kNoProperties),
             120, oldParameter),
        ZIRK_OK);
    EXPECT_EQ(oldParameter->mMaximum, 3.0f); // old versions store the maximum of a discrete parameter plus 1

    Owned<ParameterLayoutModel> layout;
    ASSERT_EQ(read(list("PMLO", chunk("PMLB", id(1), id(2), id(0), array({bytes(id(3), 2.0f, 3.0f)})),
                        chunk("CTRO", array({id(4)}))),
                   105, layout),
              ZIRK_OK);
    EXPECT_EQ(layout->mInstruments[0], guid(3));
    EXPECT_EQ(layout->mLegacyRegions[0].end, 5.0f);
    EXPECT_TRUE(layout->mLegacyRegions[0].isEndInclusive);
    EXPECT_EQ(layout->mControllers[0], guid(4));
}

TEST(Models, ReadThePropertyValuesOfASnapshot)
{
    const auto snapshot = roundTrip<SnapshotModel>(list(
        "SNAP",
        chunk("SNAB", id(1), 5u, array({bytes(7u, id(2), 0u, -6.0f), bytes(9u, id(2), 1u, 3.0f)}), true, 3u, 80.0f),
        kNoProperties));
    float value = 0;
    EXPECT_TRUE(snapshot->getPropertyInfo(9, value));
    EXPECT_EQ(value, 3.0f);
    EXPECT_FALSE(snapshot->getPropertyInfo(8, value));
    ASSERT_TRUE(snapshot->findProperty(guid(2), 0));
    EXPECT_EQ(snapshot->findProperty(guid(2), 0)->value, -6.0f);
    EXPECT_FALSE(snapshot->findProperty(guid(3), 0));
    EXPECT_TRUE(snapshot->PropertyOwner::findProperty(7));
}
