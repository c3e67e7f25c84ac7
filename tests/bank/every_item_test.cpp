// Writes a bank with every kind of item, and checks that each value arrives in the models that the runtime loads. An
// item (bank_writer/items.h) contains the settings from which the bank writer makes a model.
#include "bank/bankloader.h"
#include "bank_writer/event_bank.h"
#include "model/effect.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/snapshot.h"
#include "model/timeline.h"
#include "model/vca.h"
#include "support/offline_engine.h"

#include <gtest/gtest.h>

namespace
{
// The fixture of the tests that load a bank. Google Test makes a new object for each test, so a
// test starts with an empty bank and an unloaded model. A test first adds its items to `bank`,
// fills in `event`, then calls load(), and afterwards compares the fields of the models in
// `loaded` with the numbers it wrote.
class EveryItem : public testing::Test
{
protected:
    // Writes `bank` with `event`, and loads the file into `loaded`.
    void load()
    {
        // The event is added last because the tests go on changing it after they have made the
        // items that belong to it. What is set in `event` after this line doesn't reach the file.
        bank.add(event);
        file = bank.bytes();
        BankSource source;
        source.location = BankSource::MemoryPoint;
        // The source gets a pointer into `file`. That is why `file` is a member and not a local
        // variable of load(): the bytes must still be there when load() has returned.
        source.memory = file.data();
        source.length = uint32_t(file.size());
        // A failed ASSERT_EQ leaves load() but not the test that called it. The test then goes on
        // with a failure recorded, and findModel() reports the models that are missing.
        ASSERT_EQ(loaded.mFile.setSource(source, nullptr), ZIRK_OK);
        ASSERT_EQ(BankLoader::serializeBank(loaded, engine.system()), ZIRK_OK);
    }
    // Finds a model by its type and by the number that the bank writer returned for the item.
    // guid() turns this number into the ID under which the model is stored. The result is a
    // reference, so the tests can read fields without checking for null.
    template <class Model> const Model &findModel(uint32_t number)
    {
        // Stands in for a model that wasn't found. It is static because the function returns a
        // reference to it, which must stay valid after the return. There is one for each type of
        // model that the tests ask for.
        static const Model emptyModel;
        const Model *model = loaded.mModels.find(Ref<Model>(guid(number)));
        // This can't be an ASSERT_TRUE, because Google Test allows the ASSERT macros only in
        // functions that return void. The message names the kind and the number of the model, as
        // the line of the failure is the same for all callers.
        EXPECT_TRUE(model) << Model::kName << ' ' << number;
        return model ? *model : emptyModel;
    }

    // Members are destroyed in reverse order, so `loaded` goes first, while the bytes in `file`
    // and the system of `engine` still exist. Keep `loaded` below both of them.
    OfflineEngine engine;
    EventBank bank;
    // The number is fixed so that a test can use it before the event is written: the curve and the
    // modulators of the event's property are made with 100 as their first argument, and the model
    // is later looked up as 100.
    EventItem event{.number = 100};
    std::string file;
    RuntimeBankModel loaded{1, 0};
};

// Returns a property's value; NAN if the model has no property with this index.
float propertyValue(const PropertyOwner &model, uint32_t index)
{
    // NAN is unequal to all numbers, so EXPECT_EQ fails for a missing property whatever value is
    // expected. With 0 as the fallback, a missing property could pass for one whose value is 0.
    float value = NAN;
    return model.getPropertyInfo(index, value) ? value : NAN;
}
} // namespace

// Items refer to each other by the numbers that the writer returns, so an item is made before
// those that use it: `hall` comes before the send that feeds it, and the effects come before the
// group bus that lists them. The event itself is written with its default settings here.
TEST_F(EveryItem, EachValueOfTheMixerIsLoaded)
{
    const uint32_t vca = bank.vca("vca:/All");
    // No output is given, and the test expects the master bus as the output. The output port below
    // must have no output bus at all.
    const uint32_t hall = bank.returnBus("bus:/Hall", {.volume = -3, .pitch = 1});
    const uint32_t pad = bank.outputPort("bus:/Pad", 4);
    // Both followers are made for `hall`, but they are also listed in the side chains further
    // down. The checks look for them there, in mModulators.
    const uint32_t follower = bank.follower(hall, 0, -12, -50, -10, 5, 60, true);
    const uint32_t spectralFollower = bank.spectralFollower(hall, 0, 6, 1, 100, 900, 7, 70, 55);
    const uint32_t lowpass =
        bank.effect(3, {bytes(0u, 700.0f), bytes(0u, 2.0f)}, {.flags = 1, .mix = 40, .hasSideChain = true});
    const uint32_t plugin = bank.plugin("Crusher", {bytes(1u, 9)}, {.inputLevel = -4});
    const uint32_t send = bank.send(hall, -7, {.wetLevel = -1, .dryLevel = -2});
    const uint32_t sideChain = bank.sideChain({lowpass}, {follower}, -5);
    // 0x102 has a bit set above the channel number: channel() must return 2, not 258.
    const uint32_t spectralSideChain = bank.spectralSideChain({spectralFollower}, 20, 200, 0x102, -6);
    const uint32_t groupBus = bank.groupBus("bus:/Group", {.output = hall,
                                                           .effects = {lowpass, plugin},
                                                           .postEffects = {send, sideChain, spectralSideChain},
                                                           .vcas = {vca},
                                                           .maxPolyphony = 8,
                                                           .stealingMode = 2,
                                                           .speakerMode = 3});
    // The two entries differ both in their bus and in their property index, so the search for
    // property 1 of `groupBus` must return 5 and not the -20 of `hall`.
    const uint32_t snapshot = bank.snapshot({.entries = {{hall, 0, -20}, {groupBus, 1, 5}},
                                             .priority = 7,
                                             .scalesVolumes = true,
                                             .blendMethod = 3,
                                             .intensity = 60});
    load();

    EXPECT_TRUE(loaded.mHasGlobalMasterBus);
    const auto &returnBus = findModel<ReturnBusModel>(hall);
    EXPECT_TRUE(returnBus.isGlobal());
    EXPECT_EQ(returnBus.mOutput.bus, guid(EventBank::kMasterBus));
    EXPECT_EQ(returnBus.mVolume, -3);
    EXPECT_EQ(returnBus.mPitch, 1);
    EXPECT_EQ(findModel<OutputPortModel>(pad).mPortType, 4u);
    EXPECT_FALSE(findModel<OutputPortModel>(pad).mOutput.bus);
    const auto &bus = findModel<GroupBusModel>(groupBus);
    EXPECT_EQ(bus.mOutput.bus, guid(hall));
    // The counts are asserted before the elements are read, since an index beyond the end of a
    // shorter list must not be used.
    ASSERT_EQ(bus.mPreFaderEffects.count(), 2);
    EXPECT_EQ(bus.mPreFaderEffects[1], guid(plugin));
    ASSERT_EQ(bus.mPostFaderEffects.count(), 3);
    // One speaker mode is expected for each of the three post-fader effects: the send, the side
    // chain and the spectral side chain.
    EXPECT_EQ(bus.mPostFaderSpeakerModes.count(), 3);
    EXPECT_EQ(bus.mMaxPolyphony, 8);
    EXPECT_EQ(bus.mStealingMode, StealingMode_Oldest);
    EXPECT_EQ(bus.mSpeakerMode, 3u);
    // The link is written in one direction and read in the other: the item of the bus names its
    // VCAs, while the model of the VCA lists the buses it controls.
    ASSERT_EQ(findModel<VCAModel>(vca).mStrips.count(), 1);
    EXPECT_EQ(findModel<VCAModel>(vca).mStrips[0], guid(groupBus));

    // The effect was made with the type number 3, which must arrive as the low-pass type of the
    // engine.
    EXPECT_EQ(findModel<BuiltInEffectModel>(lowpass).mDSPType, uint32_t(ZIRK_DSP_TYPE_LOWPASS));
    // Index 1000 reads the first parameter, which was written as 700. The second one, 2, isn't
    // read here.
    EXPECT_EQ(propertyValue(findModel<BuiltInEffectModel>(lowpass), 1000), 700);
    EXPECT_EQ(findModel<BuiltInEffectModel>(lowpass).mFlags, EffectModel::Bypassed);
    EXPECT_EQ(findModel<BuiltInEffectModel>(lowpass).mMix, 40);
    EXPECT_TRUE(findModel<BuiltInEffectModel>(lowpass).mIsSideChainEnabled);
    EXPECT_STREQ(findModel<PluginEffectModel>(plugin).mPluginName.text(), "Crusher");
    EXPECT_EQ(findModel<PluginEffectModel>(plugin).mInputLevel, -4);
    EXPECT_EQ(findModel<SendEffectModel>(send).mReturnBus, guid(hall));
    EXPECT_EQ(findModel<SendEffectModel>(send).mLevel, -7);
    EXPECT_EQ(findModel<SendEffectModel>(send).mDryLevel, -2);
    ASSERT_EQ(findModel<SideChainEffectModel>(sideChain).mModulators.count(), 1);
    EXPECT_EQ(findModel<SideChainEffectModel>(sideChain).mTargets[0], guid(lowpass));
    EXPECT_EQ(findModel<SideChainEffectModel>(sideChain).mLevel, -5);
    EXPECT_EQ(findModel<SpectralSideChainEffectModel>(spectralSideChain).mAnalysisMaximum, 200);
    EXPECT_EQ(findModel<SpectralSideChainEffectModel>(spectralSideChain).channel(), 2u);
    EXPECT_EQ(findModel<SpectralSideChainEffectModel>(spectralSideChain).mModulators[0], guid(spectralFollower));

    const auto &snapshotModel = findModel<SnapshotModel>(snapshot);
    // Asserted because the next line dereferences the pointer.
    ASSERT_TRUE(snapshotModel.findProperty(guid(groupBus), 1));
    EXPECT_EQ(snapshotModel.findProperty(guid(groupBus), 1)->value, 5);
    EXPECT_EQ(snapshotModel.mPriority, 7u);
    EXPECT_TRUE(snapshotModel.mScalesVolumes);
    EXPECT_EQ(snapshotModel.mBlendMethod, uint32_t(Resolution_Average));
    EXPECT_EQ(snapshotModel.mIntensity, 60);
}

// Items that belong to the event are made first and get `event` as an argument. Their numbers are
// then put into the event's lists, and load() writes the event at the end. Many settings have a
// number of their own, so that a value read into the wrong field is noticed.
TEST_F(EveryItem, EachValueOfAnEventIsLoaded)
{
    const uint32_t track = bank.track(event, {.volume = -2});
    // The last argument is the loading mode. The checks expect 2 to arrive as Stream and 0 as
    // CompressedSample.
    const uint32_t waveform = bank.waveform(constant(0.5f, 480), 2), looseWaveform = bank.looseWaveform("rain.wav", 0);
    const uint32_t layout = bank.parameter({.name = "Rain",
                                            .minimum = 1,
                                            .maximum = 3,
                                            .value = 2,
                                            .kind = 1,
                                            .flags = 8,
                                            .labels = {"a", "bc"},
                                            .velocity = 4});
    // A parameter has two numbers here. The event lists `layout`, whereas conditions, commands,
    // nested events and the search for the ParameterModel use the number that parameterOf()
    // returns.
    const uint32_t parameter = bank.parameterOf(layout);
    const uint32_t instrument = bank.instrument(waveform, event,
                                                {.volume = -6,
                                                 .pitch = 2,
                                                 .loopCount = 3,
                                                 .flags = 1,
                                                 .probability = 90,
                                                 .startOffset = 480,
                                                 .conditions = EventBank::within(parameter, 1, 2),
                                                 .track = track,
                                                 .distance = 0.5f,
                                                 .minimumDelay = 10,
                                                 .maximumDelay = 20,
                                                 .quantizationUnit = 1,
                                                 .quantizationCount = 4,
                                                 .pitchParameter = parameter,
                                                 .pitchReference = 3,
                                                 .pitchAtMinimum = 0.25f,
                                                 .startOffsetMs = 100,
                                                 .startOffsetPercent = 25,
                                                 .maxPolyphony = 5,
                                                 .stealingMode = 2});
    // An entry of a playlist, not an instrument on the timeline. The multi instrument and the
    // scatterer share it, and its weight of 3 is checked in the playlist of the multi instrument.
    const uint32_t entry = bank.instrument(looseWaveform, event, {.isEntry = true, .weight = 3});
    const uint32_t multi = bank.multi({entry}, event, 2);
    // The checks show what some of these numbers are: 1.5 is the maximum interval, 9 the spawn
    // count, 4 the spawn polyphony, 150 the spawn rate and 6 the count of the spawn grid.
    const uint32_t scatterer = bank.scatterer({entry}, {0.5f, 1.5f, 9, 4, 2, 150, 2, 6, 1}, event);
    const uint32_t programmer = bank.programmer("line", event);
    // The test makes no item with the number 777, and the bank must load nevertheless.
    const uint32_t nested = bank.nested(777, event, {}, 80, {{parameter, 2.5f}});
    const uint32_t effect = bank.effectInstrument(bank.effect(3, {}), event);
    const uint32_t silence = bank.silence(40, event), command = bank.command(2, parameter, 1.5f, event);
    const uint32_t fade = bank.shape({{0, 0}, {480, 1}}, true), mapping = bank.mapping({{0, -80}, {1, 0}});
    // An instrument is followed by its start and its length. The second one starts at 30 and is 40
    // long, so its end() must be 70.
    event.triggered = {{instrument, 10, 20}, {multi, 30, 40}};
    event.timeLocked = {{scatterer, 50, 60}};
    event.sustainPoints = {{70, EventBank::within(parameter, 2, 3)}};
    // The marker has the number 50, which the transition below names as its destination. The last
    // value, 90, is the marker's length.
    event.markers = {{50, 80, "verse", 90}};
    event.tempos = {{100, 90, 3, 8}};
    // A transition has a timeline of its own, with the same kinds of lists as the event's
    // timeline. The numbers differ from those of the outer timeline, so a mix-up of the two shows
    // in the checks.
    event.transitions = {{.number = 51,
                          .destination = 50,
                          .start = 110,
                          .end = 120,
                          .flags = 3,
                          .quantizationUnit = 2,
                          .quantizationCount = 5,
                          .probability = 70,
                          .timeline = {.length = 960,
                                       .leadIn = 130,
                                       .leadOut = 140,
                                       .triggered = {{silence, 1, 2}},
                                       .timeLocked = {{command, 3, 4}, {effect, 5, 6}},
                                       .fadeOut = {{track, fade}},
                                       .fadeMapping = mapping,
                                       .absoluteAutomations = {{60, fade}}}}};
    event.parameters = {layout};
    event.instruments = {programmer};
    event.userNumbers = {{"size", 1.5f}};
    event.userTexts = {{"kind", "bird"}, {"", "x"}};
    event.priority = 64;
    event.schedulingMode = 3;
    event.dopplerScale = 50;
    event.maximumDistance = 30;
    // The property adds automation to the plain value 50 that dopplerScale has set above. The
    // order of the modulators matters, because the checks read them by index: 0 is the oscillator,
    // 1 the random modulator, 2 the envelope.
    event.properties = {{.index = PropertyIndex::DopplerScale,
                         .curves = {bank.curve(100, 10, {{1, 0}, {3, 100, 0.5f, 1}})},
                         .modulators = {bank.oscillator(100, 10, 2, 0.5f, 6, 90, 100, 1), bank.random(100, 10, 8),
                                        bank.envelope(100, 10, 1, 2, 3, 4, 5, 6, 7, 8)},
                         .method = 4,
                         .mapping = mapping}};
    load();

    const auto &model = findModel<EventModel>(100);
    EXPECT_EQ(model.mTrackBuses[0], guid(track));
    EXPECT_EQ(model.mInstruments[0], guid(programmer));
    EXPECT_EQ(model.mFloatUserProperties[0].value, 1.5f);
    EXPECT_STREQ(model.mStringUserProperties[0].value.text(), "bird");
    EXPECT_STREQ(model.mStringUserProperties[1].value.text(), "x");
    EXPECT_EQ(model.mChannelPriority, 64u);
    EXPECT_EQ(model.mSchedulingMode, 3u);
    EXPECT_EQ(model.mDopplerScale, 50);
    EXPECT_EQ(model.mMaximumDistance, 30);
    // The ID that the event has stored must equal the one that the parameter's model calculates
    // for itself, or the two wouldn't match at runtime.
    EXPECT_EQ(model.mParameterIds[0], findModel<ParameterModel>(parameter).calculatePublicID());
    const PropertyModel *dopplerProperty = model.findProperty(PropertyIndex::DopplerScale);
    ASSERT_TRUE(dopplerProperty);
    EXPECT_EQ(dopplerProperty->mMethod, Resolution_Multiply);
    EXPECT_EQ(dopplerProperty->mMapping, guid(mapping));
    ASSERT_EQ(dopplerProperty->mModulators.count(), 3);
    // Follows the reference at `index` to the loaded model. The return type is spelled out because
    // the lambda would otherwise return a copy instead of the model itself.
    const auto modulator = [&](int index) -> const ModulatorModel &
    { return *loaded.mModels.find(dopplerProperty->mModulators[index]); };
    EXPECT_EQ(propertyValue(modulator(0), PropertyIndex::Phase), 90);
    EXPECT_EQ(propertyValue(modulator(0), PropertyIndex::Rate), 0.5f);
    EXPECT_EQ(propertyValue(modulator(1), PropertyIndex::Amount), 8);
    // The envelope was made with the values 1 to 8, where times and levels alternate. So the
    // fourth level, at offset 3, is the last value, 8, and the fourth time is the one before it,
    // 7.
    EXPECT_EQ(propertyValue(modulator(2), PropertyIndex::FirstLevel + 3), 8);
    EXPECT_EQ(propertyValue(modulator(2), PropertyIndex::FirstTime + 3), 7);
    // Unlike the buses of the mixer, a track belongs to its event: it isn't global, and it leads
    // to the event's master track.
    EXPECT_FALSE(findModel<GroupBusModel>(track).isGlobal());
    EXPECT_EQ(findModel<GroupBusModel>(track).mOutput.bus, guid(event.masterTrack()));

    const auto &rain = findModel<ParameterModel>(parameter);
    EXPECT_EQ(rain.mMinimum, 1);
    EXPECT_EQ(rain.mMaximum, 3);
    EXPECT_EQ(rain.mDefaultValue, 2);
    EXPECT_EQ(rain.mKind, 1u);
    EXPECT_EQ(rain.mVelocity, 4);
    EXPECT_STREQ(rain.mLabels[1].text(), "bc");

    const auto &instrumentModel = findModel<WaveformInstrumentModel>(instrument);
    EXPECT_EQ(instrumentModel.mWaveform, guid(waveform));
    // The item got no timeline of its own. The writer takes it from the event that was passed to
    // instrument().
    EXPECT_EQ(instrumentModel.mTimeline, guid(event.timeline()));
    EXPECT_EQ(instrumentModel.mOutput.bus, guid(track));
    EXPECT_FALSE(instrumentModel.mConditions.isEmpty());
    // Fields of different types are converted to float so that one loop can compare them. The
    // expected numbers are small integers or fractions such as 0.25, which a float holds exactly,
    // so EXPECT_EQ needs no tolerance.
    const std::pair<float, float> values[] = {{instrumentModel.mVolume, -6},
                                              {instrumentModel.mPitch, 2},
                                              {instrumentModel.mLoopCount, 3},
                                              {instrumentModel.mFlags, 1},
                                              {instrumentModel.mTriggerProbability, 90},
                                              {instrumentModel.mStartOffset, 480},
                                              {instrumentModel.mDistance, 0.5f},
                                              {instrumentModel.mMinimumDelayMs, 10},
                                              {instrumentModel.mMaximumDelayMs, 20},
                                              {instrumentModel.mQuantization.count, 4},
                                              {instrumentModel.mAutoPitchReference, 3},
                                              {instrumentModel.mAutoPitchAtMinimum, 0.25f},
                                              {instrumentModel.mStartOffsetMs, 100},
                                              {instrumentModel.mStartOffsetPercent, 25},
                                              {instrumentModel.mMaxPolyphony, 5},
                                              {instrumentModel.mStealingMode, 2}};
    // The index in the message tells which row of the table failed: 0 is the volume, 3 the flags.
    for (size_t i = 0; i < std::size(values); ++i)
        EXPECT_EQ(values[i].first, values[i].second) << i;
    EXPECT_EQ(instrumentModel.mAutoPitchParameter, guid(parameter));

    EXPECT_EQ(findModel<LooseWaveformResourceModel>(looseWaveform).mLoadingMode, WaveformLoadingMode::CompressedSample);
    EXPECT_EQ(findModel<BankWaveformResourceModel>(waveform).mLoadingMode, WaveformLoadingMode::Stream);
    EXPECT_EQ(findModel<MultiInstrumentModel>(multi).mPlayMode, PlaylistPlayMode::Shuffle);
    EXPECT_EQ(findModel<MultiInstrumentModel>(multi).mEntries[0].weight, 3);
    const auto &scattererModel = findModel<ScattererInstrumentModel>(scatterer);
    EXPECT_EQ(scattererModel.mMaxSpawnPolyphony, 4);
    EXPECT_EQ(scattererModel.mSpawnCount, 9);
    EXPECT_EQ(scattererModel.mMaximumInterval, 1.5f);
    EXPECT_EQ(scattererModel.mSpawnStealingMode, StealingMode_Oldest);
    EXPECT_EQ(scattererModel.mSpawnRate, 150);
    EXPECT_EQ(scattererModel.mSpawnGrid.count, 6);
    EXPECT_EQ(scattererModel.mPlayMode, PlaylistPlayMode::Random);
    EXPECT_STREQ(findModel<ProgrammerInstrumentModel>(programmer).mInstrumentName.text(), "line");
    EXPECT_EQ(findModel<EventInstrumentModel>(nested).mIntensity, 80);
    EXPECT_EQ(propertyValue(findModel<EventInstrumentModel>(nested), 1000), 2.5f);
    EXPECT_TRUE(findModel<EffectInstrumentModel>(effect).mEffect);
    EXPECT_EQ(findModel<SilenceInstrumentModel>(silence).mLengthMs, 40);
    EXPECT_EQ(findModel<CommandInstrumentModel>(command).mTarget, guid(parameter));
    EXPECT_EQ(findModel<CommandInstrumentModel>(command).mValue, 1.5f);

    const auto &timeline = findModel<TimelineModel>(event.timeline());
    EXPECT_EQ(timeline.triggered()[1].end(), 70u);
    EXPECT_EQ(timeline.timeLocked()[0].instrument, guid(scatterer));
    EXPECT_EQ(timeline.mSustainPoints[0].position, 70u);
    EXPECT_FALSE(timeline.mSustainPoints[0].conditions.isEmpty());
    EXPECT_EQ(timeline.mMarkers[0].length, 90u);
    EXPECT_EQ(timeline.mTempoMarkers[0].tempo, 90);
    EXPECT_EQ(timeline.mTempoMarkers[0].timeSignature.lower, 8u);
    const TransitionRegion &region = timeline.mTransitionRegions[0];
    EXPECT_EQ(region.mEnd, 120u);
    EXPECT_EQ(region.mProbability, 70);
    EXPECT_EQ(region.mQuantization.count, 5);
    EXPECT_EQ(region.mFlags, 3u);
    EXPECT_EQ(region.mTimeline.mLength, 960u);
    EXPECT_EQ(region.mTimeline.mLeadIn, 130u);
    EXPECT_EQ(region.mTimeline.mLeadOut, 140u);
    EXPECT_EQ(region.mTimeline.triggered().count(), 1);
    EXPECT_EQ(region.mTimeline.timeLocked().count(), 2);
    EXPECT_EQ(region.mTimeline.mFadeOut[0].track, guid(track));
    EXPECT_EQ(region.mTimeline.mFadeMapping, guid(mapping));
    EXPECT_EQ(region.mTimeline.mAbsoluteAutomations[0].curve, guid(fade));
    // The transition was written with a fade-out and an absolute automation, but with no fade-in
    // and no other automation. These two lists must stay empty, which shows that neighbouring
    // lists aren't confused.
    EXPECT_TRUE(region.mTimeline.mFadeIn.isEmpty() && region.mTimeline.mAutomations.isEmpty());
}

TEST_F(EveryItem, SoundsAreFoundByKey)
{
    // This waveform has no key but takes index 0 among the sounds. So "hello" must be found at 1
    // and "more", the fourth key, at 4.
    bank.waveform(constant(0.1f, 48));
    for (const char *key : {"hello", "bye", "again", "more"}) // the sound table sorts the keys by their hashes
        bank.sound(key, stereo(constant(0.2f, 48), constant(0.3f, 48)));
    load();
    ASSERT_TRUE(loaded.mSoundTable);
    // find() must return the index of the sound in the order in which the sounds were added, not
    // the position of the key in the sorted table. For an unknown key it returns -1.
    EXPECT_EQ(loaded.mSoundTable->find(SoundTable::hashKey("hello")), 1);
    EXPECT_EQ(loaded.mSoundTable->find(SoundTable::hashKey("more")), 4);
    EXPECT_EQ(loaded.mSoundTable->find(SoundTable::hashKey("nobody")), -1);
}

// If two banks have sections with the same name, the items in these sections get the same numbers. Items in sections
// with different names get different numbers.
TEST(Sections, ItemsInEquallyNamedSectionsHaveTheSameIDs)
{
    // No bank is written here, as it is enough to compare the numbers that the writer gives out.
    EventBank first, second;
    first.section("only in the first");
    const uint32_t onlyInFirst = first.next();
    second.section("only in the second");
    EXPECT_NE(onlyInFirst, second.next());
    // Both banks have already used a number in a section with another name. After the change to
    // "mixer", the first item must get the same number in both.
    first.section("mixer");
    second.section("mixer");
    EXPECT_EQ(first.groupBus("bus:/Music"), second.groupBus("bus:/Music"));
}
