// How the content of old bank versions is converted when the banks load.
#include "manager/bankfixups.h"
#include "model/effect.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/vca.h"
#include "support/event_runtime.h"
#include "zirk_units.h"

#include <gtest/gtest.h>

namespace
{
// The registry with the models of all loaded banks.
struct LoadedModels final : ModelRegistry::Owner
{
    // The fixture is its own registry owner. The three callbacks below accept each model and do
    // nothing else, so the results in these tests come from the registry and the conversion alone.
    LoadedModels() { EXPECT_EQ(registry.init(this), ZIRK_OK); }
    ZIRK_RESULT onRegistered(ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    // Returning ZIRK_OK lets two files bring models with the same ID into one registry, which the
    // tests with a first and a second file rely on.
    ZIRK_RESULT onDuplicateModel(ModelBase &, ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    void onModelUnload(ModelBase &) override {}

    ModelRegistry registry;
};

// The models of a bank with an old file version. Models of the same class must be added in ascending order of their
// numbers.
struct OldBankFile
{
    OldBankFile(LoadedModels &models, uint32_t version) : registry(models.registry) { bank.mFileVersion = version; }
    // Takes the models out of the registry before the bank member is destroyed. The registry must
    // still exist at that moment, so each test declares its LoadedModels before its files.
    ~OldBankFile() { registry.remove(bank.mModels); }

    template <class Model> Model &addModel(uint32_t number)
    {
        // The list gets the raw pointer and the caller a reference to the same object. That is how
        // a test can keep the reference and look at the model again after the conversion.
        Model *model = make<Model>().release();
        model->mID = guid(number);
        // The model goes to the end of the list for its class, without any sorting, so the order
        // of the calls is the order in the list. Numbers of different classes may be mixed freely.
        EXPECT_EQ(bank.mModels.mLists[int(Model::kTypes.first())].pushBack(model), ZIRK_OK);
        return *model;
    }
    BuiltInEffectModel &addEffect(uint32_t number, uint32_t type, std::initializer_list<std::pair<int, float>> values)
    {
        BuiltInEffectModel &effect = addModel<BuiltInEffectModel>(number);
        effect.mDSPType = type;
        // Each effect gets as many parameters as a panner, whatever its type, so the indices in
        // `values` must be below that count. The resize must come first because the loop writes to
        // existing elements.
        EXPECT_EQ(effect.mParameters.resize(ZIRK_DSP_PAN_NUM_PARAMETERS), ZIRK_OK);
        for (const auto &[index, value] : values)
            effect.mParameters[index].mFloat = value;
        return effect;
    }
    EventModel &addEvent(uint32_t number, uint32_t masterTrack)
    {
        EventModel &event = addModel<EventModel>(number);
        event.mMasterTrack = guid(masterTrack);
        // The master bus is created together with its event, so the master track numbers must also
        // ascend from one call to the next.
        addModel<MasterBusModel>(masterTrack);
        return event;
    }
    // Adds the models to the registry, and converts them to the newest version.
    ZIRK_RESULT loadAndConvert()
    {
        // The models must be registered first, because the conversion looks up IDs in the
        // registry, where it also finds the models of files that were loaded earlier. Its result
        // is returned unchecked since some tests expect an error.
        EXPECT_EQ(registry.add(bank.mModels, bank), ZIRK_OK);
        return fixUpBank(bank, registry);
    }

    RuntimeBankModel bank{1, 0};
    ModelRegistry &registry;
};

template <class Array, class Value> void append(Array &array, const Value &value)
{
    EXPECT_EQ(array.pushBack(value), ZIRK_OK);
}

PropertyModel &createProperty(PropertyOwner &owner, uint32_t index, uint16_t type = PropertyType_Normal)
{
    PropertyModel *created = nullptr;
    EXPECT_EQ(owner.findOrCreateProperty(index, &created), ZIRK_OK);
    created->mType = type;
    return *created;
}

template <class Kind> std::vector<uint32_t> getNumbers(const DynamicArray<Ref<Kind>> &ids)
{
    std::vector<uint32_t> all;
    // Data1 is the part of an ID that holds the number given to guid(), so the result can be
    // compared with plain numbers.
    for (const ZIRK_GUID &id : ids)
        all.push_back(id.Data1);
    return all;
}
using Numbers = std::vector<uint32_t>;
} // namespace

// An old bank has a parameter with a seek speed: the parameter needs time to reach a value that the host has set.
TEST(OldBank, ParameterRangesAndSpeedsAndEnvelopeTimesStillWork)
{
    EventRuntime runtime;
    // Unlike the other tests, this one loads a whole bank file of version 116 through the runtime
    // and judges the conversion by the sound.
    EventBank bank{116};
    EventItem event{.number = 100, .sustainPoints = {96000}}; // a long timeline, so that the event doesn't end
    const uint32_t instrument = bank.instrument(bank.waveform(constant(0.5f, 96000)), event);
    // The instrument plays while the parameter is between 0.5 and 1. At a seek speed of 2 per
    // second, the way from 0 to 0.5 takes 0.25 s, which is 12000 samples at 48000 Hz. The 20
    // blocks after the parameter is set must end before that, and the next 10 must go beyond it,
    // so a block must have between 400 and 600 samples.
    event.parameters = {bank.parameter({.name = "Power", .seekSpeed = 2}, {}, {instrument}, {0.5f, 1})};
    // The envelope rises from -80 dB to 0 dB within 2 seconds. If the 2 were taken for
    // milliseconds, the rise would be over almost at once, which the upper limit at the end of the
    // test would reveal.
    const uint32_t envelope = bank.envelope(event.masterTrack(), 0, -80, 0, 0, 2, 0, 0, 0, -80); // times in seconds
    event.trackProperties = {{.index = 0, .modulators = {envelope}}};
    bank.add(event);
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0); // the parameter is outside the instrument's range
    EXPECT_EQ(instance->setParameterByName("Power", 1), ZIRK_OK);
    // The parameter is still moving: it reaches the instrument's range only after 12000 samples.
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
    const Samples rising = runtime.renderBlocks(10).left();
    EXPECT_GT(peak(rising), 0);
    EXPECT_LT(peak(rising), 0.25f); // the envelope is still rising
}

TEST(OldBank, EnvelopesAreConvertedToMillisecondsAndEndInSilence)
{
    using enum ModulatorModel::ValueMode;
    struct Case
    {
        // The versions lie on both sides of two limits: 115 gets a new final value and new times,
        // 116 gets only new times (0.2 s become 200 ms), and 117 stays as it is.
        uint32_t version;
        ModulatorModel::ValueMode valueMode;
        float convertedAttack, convertedFinalValue; // after loading; each file contains 0.2 and -7
    };
    for (const Case &testCase :
         {Case{115, Mapped, 200, -80}, {115, SliderScale, 200, 0.25f}, {116, Mapped, 200, -7}, {117, Mapped, 0.2f, -7}})
    {
        LoadedModels models;
        const auto addModels = [&](OldBankFile &file)
        {
            createProperty(file.addModel<GroupBusModel>(1), PropertyIndex::Volume, PropertyType_Volume).mMapping =
                guid(3);
            auto &mapping = file.addModel<MappingModel>(3);
            // The slider reaches silence at 0.25 instead of 0. An envelope on the slider scale
            // must therefore end at 0.25, while one with mapped values ends at -80.
            append(mapping.mPoints, MappingModel::Point{0.25f, -80});
            append(mapping.mPoints, MappingModel::Point{1, 0});
            auto &envelope = file.addModel<AHDSRModulatorModel>(2);
            envelope.mValueMode = testCase.valueMode;
            envelope.mTarget = guid(1);
            envelope.mAttackTime = 0.2f;
            envelope.mFinalValue = -7;
        };
        OldBankFile firstFile(models, testCase.version), secondFile(models, testCase.version);
        addModels(firstFile);
        addModels(secondFile);
        EXPECT_EQ(firstFile.loadAndConvert(), ZIRK_OK);
        // Converting the shared envelope twice would turn 0.2 into 200000 instead of 200.
        EXPECT_EQ(secondFile.loadAndConvert(), ZIRK_OK); // contains the same envelope, which is already converted
        const auto *envelope = static_cast<AHDSRModulatorModel *>(models.registry.find<ModulatorModel>(guid(2)));
        EXPECT_FLOAT_EQ(envelope->mAttackTime, testCase.convertedAttack) << testCase.version;
        EXPECT_EQ(envelope->mFinalValue, testCase.convertedFinalValue) << testCase.version;
    }
}

TEST(OldBank, ASeekSpeedBecomesAModulatorOfItsParameter)
{
    LoadedModels models;
    const auto addModels = [](OldBankFile &file)
    {
        auto &parameter = file.addModel<ParameterModel>(1);
        // The speeds are in units of the parameter, whose mapping spreads 100 units over a slider
        // length of 1. The modulator works on the slider scale, so 20 becomes 20 / 100 = 0.2 and
        // 50 becomes 0.5.
        parameter.mSeekSpeed = 20;
        parameter.mSeekSpeedDown = 50;
        parameter.mFlags = ParameterModel::SeparateSeekSpeeds;
        createProperty(parameter, PropertyIndex::Value).mMapping = guid(2);
        auto &mapping = file.addModel<MappingModel>(2);
        append(mapping.mPoints, MappingModel::Point{0, 0});
        append(mapping.mPoints, MappingModel::Point{1, 100});
    };
    // Both files contain the same parameter. It must keep its modulator when the file that was loaded first is
    // unloaded.
    OldBankFile secondFile(models, 142);
    addModels(secondFile);
    {
        OldBankFile firstFile(models, 142);
        addModels(firstFile);
        EXPECT_EQ(firstFile.loadAndConvert(), ZIRK_OK);
        EXPECT_EQ(secondFile.loadAndConvert(), ZIRK_OK);
    }
    const ParameterModel *parameter = models.registry.find<ParameterModel>(guid(1));
    const auto &modulators = parameter->findProperty(PropertyIndex::Value)->mModulators;
    // The second conversion must reuse the modulator of the first one. A count of 2 would mean
    // that the parameter is slowed down twice.
    ASSERT_EQ(modulators.count(), 1);
    // Neither file contains the modulator, so its ID is known only from the property's list.
    const auto *modulator = static_cast<SeekModulatorModel *>(models.registry.find(modulators[0]));
    ASSERT_TRUE(modulator);
    // Both banks used the modulator, and the removal of the first file must take back just one of
    // these uses.
    EXPECT_EQ(modulator->mBankCount, 1u);
    EXPECT_EQ(modulator->mTarget, guid(1));
    EXPECT_FLOAT_EQ(modulator->mSeekSpeed, 0.2f);
    EXPECT_FLOAT_EQ(modulator->mSeekSpeedDown, 0.5f);
    EXPECT_EQ(modulator->mSeekOptions, uint32_t(SeekModulatorModel::SeparateSpeeds));
}

TEST(OldBank, AnEventTakesTheDistanceRangeOfItsPanners)
{
    LoadedModels models;
    OldBankFile file(models, 136);
    EventModel &event = file.addEvent(1, 2), &eventWithout3D = file.addEvent(3, 4);
    const auto addPanner = [&](uint32_t number, float blend, float minimumDistance, float maximumDistance)
    {
        file.addEffect(number, ZIRK_DSP_TYPE_PAN,
                       {{ZIRK_DSP_PAN_3D_PAN_BLEND, blend},
                        {ZIRK_DSP_PAN_3D_MIN_DISTANCE, minimumDistance},
                        {ZIRK_DSP_PAN_3D_MAX_DISTANCE, maximumDistance}});
    };
    // If this panner counted, the range would be 1 to 100. Its blend of 0 excludes it, so the
    // range spans the other two: the smaller minimum of 3 and 5, and the larger maximum of 30 and
    // 40.
    addPanner(10, 0, 1, 100); // a 2D panner
    addPanner(11, 1, 3, 30);
    file.addEffect(12, ZIRK_DSP_TYPE_OBJECTPAN,
                   {{ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE, 5}, {ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE, 40}});
    MasterBusModel &track = *file.bank.mModels.find(event.mMasterTrack);
    append(track.mPreFaderEffects, guid(10));
    append(track.mPreFaderEffects, guid(11));
    append(track.mPostFaderEffects, guid(12));
    // The only panner of this event is the 2D one, so its distances must stay 0.
    append(file.bank.mModels.find(eventWithout3D.mMasterTrack)->mPreFaderEffects, guid(10));
    EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
    EXPECT_EQ(event.mMinimumDistance, 3);
    EXPECT_EQ(event.mMaximumDistance, 40);
    EXPECT_EQ(eventWithout3D.mMinimumDistance, 0);
    EXPECT_EQ(eventWithout3D.mMaximumDistance, 0);
}

TEST(OldBank, EventsDropParametersThatAreMissingInTheBank)
{
    // With version 117 the conversion has to compute the public IDs itself. With 133 they are
    // already in the event, and the one that belongs to the dropped layout must go as well.
    for (uint32_t version : {117, 133}) // versions without and with public IDs
    {
        LoadedModels models;
        OldBankFile file(models, version);
        EventModel &event = file.addEvent(1, 2);
        const ParameterModel &parameter = file.addModel<ParameterModel>(5);
        file.addModel<ParameterLayoutModel>(6).mParameter = guid(99); // this parameter is missing
        file.addModel<ParameterLayoutModel>(7).mParameter = guid(5);
        for (uint32_t layout : {6, 7})
        {
            append(event.mParameterLayouts, guid(layout));
            // The IDs run parallel to the layouts: entry 0 belongs to layout 6 and entry 1 to
            // layout 7. The ID {1, 2} stands for the missing parameter, so a conversion that
            // removed the wrong entry would leave it behind.
            if (version >= 118)
                append(event.mParameterIds,
                       layout == 7 ? parameter.calculatePublicID() : ParameterModel::PublicID{1, 2});
        }
        EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
        EXPECT_EQ(getNumbers(event.mParameterLayouts), Numbers{7});
        ASSERT_EQ(event.mParameterIds.count(), 1);
        EXPECT_EQ(event.mParameterIds[0], parameter.calculatePublicID());
    }
}

TEST(OldBank, ATrackBelongsToTheEventIntoWhichItPlays)
{
    // In the first case, track 10 plays into 11, 11 into 12, and 12 into the event's master bus 2,
    // so all three belong to the event, even those that reach the bus indirectly. In the second
    // case 12 leads back to 10, and the search must end with an error instead of running in
    // circles.
    for (const auto &[outputOfLastTrack, result, tracks] :
         {std::tuple{2u, ZIRK_OK, Numbers{10, 11, 12}},
          {10u, ZIRK_ERR_INTERNAL_FAULT, {}},  // the tracks play into each other
          {99u, ZIRK_ERR_INTERNAL_FAULT, {}}}) // this bus is missing
    {
        LoadedModels models;
        OldBankFile file(models, 106);
        EventModel &event = file.addEvent(1, 2);
        file.addModel<GroupBusModel>(10).mOutput.bus = guid(11);
        file.addModel<GroupBusModel>(11).mOutput.bus = guid(12);
        file.addModel<GroupBusModel>(12).mOutput.bus = guid(outputOfLastTrack);
        EXPECT_EQ(file.loadAndConvert(), result);
        EXPECT_EQ(getNumbers(event.mTrackBuses), tracks);
    }
}

TEST(OldBank, TheLevelOfATrackIsMeasuredAtItsObjectPanner)
{
    const uint32_t otherEffect = 20, objectPanner = 21; // numbers of effects
    const struct
    {
        Numbers preFader, postFader;
        // The index counts the pre-fader effects first and continues with the post-fader ones. In
        // the first case, 3 pre-fader effects precede position 1 after the fader, which gives 3 +
        // 1 = 4. The object panner at index 1 doesn't count there, because a later one follows.
        int expectedIndex; // of the last object panner, among all effects of the track; -1: there is none
    } cases[] = {{{otherEffect, objectPanner, otherEffect}, {otherEffect, objectPanner}, 4},
                 {{otherEffect, objectPanner}, {otherEffect}, 1},
                 {{otherEffect}, {otherEffect}, -1}};
    for (const auto &testCase : cases)
    {
        LoadedModels models;
        OldBankFile file(models, 110);
        const EventModel &event = file.addEvent(1, 2);
        file.addEffect(otherEffect, ZIRK_DSP_TYPE_PAN, {});
        file.addEffect(objectPanner, ZIRK_DSP_TYPE_OBJECTPAN, {});
        MasterBusModel &track = *file.bank.mModels.find(event.mMasterTrack);
        for (uint32_t effect : testCase.preFader)
            append(track.mPreFaderEffects, guid(effect));
        for (uint32_t effect : testCase.postFader)
            append(track.mPostFaderEffects, guid(effect));
        EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
        EXPECT_EQ(track.mMeteringEffect, testCase.expectedIndex);
    }
}

TEST(OldBank, ABusTakesTheSpeakerModesOfItsEffects)
{
    LoadedModels models;
    OldBankFile file(models, 90);
    file.addEffect(20, ZIRK_DSP_TYPE_PAN, {}).mSpeakerMode = {ZIRK_SPEAKERMODE_QUAD};
    InputBusModel &bus = file.addModel<InputBusModel>(1);
    // The missing effect comes first on purpose. It still needs an entry in the list of speaker
    // modes, or the mode of effect 20 would move from index 1 to index 0.
    for (uint32_t effect : {99, 20}) // effect 99 is missing
        append(bus.mPostFaderEffects, guid(effect));
    EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
    ASSERT_EQ(bus.mPostFaderSpeakerModes.count(), 2);
    EXPECT_EQ(bus.mPostFaderSpeakerModes[1], uint32_t(ZIRK_SPEAKERMODE_QUAD));
}

TEST(OldBank, AnInstrumentDropsObsoleteProperties)
{
    LoadedModels models;
    OldBankFile file(models, 98);
    auto &waveform = file.addModel<WaveformInstrumentModel>(1);
    auto &multi = file.addModel<MultiInstrumentModel>(2); // keeps all of its properties
    for (uint32_t index : {0, 5, 6, 7, 8})
        for (InstrumentModel *instrument : std::initializer_list<InstrumentModel *>{&waveform, &multi})
            createProperty(*instrument, index);
    auto &parameter = file.addModel<ParameterLayoutModel>(3);
    for (uint32_t index : {7, 8})
    {
        // The curves get the numbers 17 and 18. Curve 17 controls property 7, which the waveform
        // instrument loses, so the curve must leave the parameter's list too. Curve 18 controls
        // property 8 and stays.
        auto &curve = file.addModel<ControllerModel>(10 + index);
        curve.mTarget = waveform.mID;
        curve.mPropertyIndex = index;
        append(parameter.mControllers, curve.mID);
    }
    EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
    EXPECT_EQ(getNumbers(parameter.mControllers), Numbers{18});
    Numbers remaining;
    for (const Owned<PropertyModel> &property : waveform.mProperties)
        remaining.push_back(property->mIndex);
    EXPECT_EQ(remaining, (Numbers{0, 8}));
    EXPECT_EQ(multi.mProperties.count(), 5);
}

TEST(OldBank, ABusListsTheVCAsOfAllBanks)
{
    LoadedModels models;
    // The file with VCA 8 has the newest version and is loaded first, so that this VCA is already
    // registered when the old bus is converted. The bus must list it after VCA 7 from its own
    // file, although VCA 8 was registered earlier.
    OldBankFile vcaFile(models, kNewestVersion), busFile(models, 107);
    append(vcaFile.addModel<VCAModel>(8).mStrips, guid(1));
    append(busFile.addModel<VCAModel>(7).mStrips, guid(1));
    const GroupBusModel &bus = busFile.addModel<GroupBusModel>(1);
    EXPECT_EQ(vcaFile.loadAndConvert(), ZIRK_OK);
    EXPECT_EQ(busFile.loadAndConvert(), ZIRK_OK);
    EXPECT_EQ(getNumbers(bus.mVCAs), (Numbers{7, 8}));
}

TEST(OldBank, ASideChainTargetsModulatorsInsteadOfEnvelopeFollowers)
{
    LoadedModels models;
    OldBankFile mixerFile(models, 82), eventFile(models, 82);
    SideChainEffectModel &sideChain = mixerFile.addModel<SideChainEffectModel>(1);
    append(sideChain.mTargets, guid(10));
    append(sideChain.mTargets, guid(20)); // number of a compressor
    // At this point the envelope follower with number 10 isn't loaded yet. The side chain can
    // therefore get its modulator only when the second file is converted, which has to change a
    // model of the first file.
    EXPECT_EQ(mixerFile.loadAndConvert(), ZIRK_OK);
    // An old envelope follower, with an attack of 15 ms and a release of 250 ms.
    eventFile.addEffect(10, ZIRK_DSP_TYPE_UNKNOWN, {{0, 15}, {1, 250}});
    createProperty(eventFile.addModel<InputBusModel>(2), PropertyIndex::Volume);
    auto &modulator = eventFile.addModel<SideChainModulatorModel>(3);
    modulator.mTarget = guid(2);
    modulator.mSourceEffect = guid(10);
    modulator.mOldAmount = -12;
    EXPECT_EQ(eventFile.loadAndConvert(), ZIRK_OK);
    // Target 10 is replaced by modulator 3, which refers to it as its source effect. Target 20 is
    // in neither file and must be kept.
    EXPECT_EQ(getNumbers(sideChain.mTargets), Numbers{20});
    EXPECT_EQ(getNumbers(sideChain.mModulators), Numbers{3});
    EXPECT_EQ(modulator.mAttackTime, 15);
    EXPECT_EQ(modulator.mReleaseTime, 250);
    EXPECT_EQ(modulator.mAmount, -12);
}

TEST(OldBank, VolumeCurvesIncludeTheVolumeOfTheirInstrument)
{
    LoadedModels models;
    OldBankFile file(models, 85);
    auto &instrument = file.addModel<WaveformInstrumentModel>(1);
    instrument.mVolume = -6;
    PropertyModel &volume = createProperty(instrument, PropertyIndex::Volume, PropertyType_Volume);
    volume.mMapping = guid(2);
    // The conversion finds the curve by way of the property: its automation is controller 3, which
    // refers to curve 4.
    append(volume.mAutomations, guid(3));
    auto &mapping = file.addModel<MappingModel>(2); // each decibel is half a unit on the slider
    append(mapping.mPoints, MappingModel::Point{-40, -80});
    append(mapping.mPoints, MappingModel::Point{0, 0});
    file.addModel<ControllerModel>(3).mCurve = guid(4);
    CurveModel &curve = file.addModel<CurveModel>(4);
    // The slider value -10 is -20 dB. With the instrument's -6 dB this makes -26 dB, which is -13
    // on the slider. The next point, -39, is -78 dB and would become -84 dB, so it stops at the
    // lower end of the mapping.
    append(curve.mPoints, CurvePoint{.value = -10});
    append(curve.mPoints, CurvePoint{.value = -39});
    EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
    EXPECT_FLOAT_EQ(curve.mPoints[0].value, -13);
    EXPECT_FLOAT_EQ(curve.mPoints[1].value, -40); // clamped to -80 dB, which is silence
}

TEST(OldBank, ADefaultSpeakerModeIsTakenFromTheMasterBus)
{
    LoadedModels models;
    OldBankFile file(models, 72);
    // This bus is neither in the file nor in the registry. It is handed straight to
    // fixUpSpeakerModes(), which runs as a separate step after the conversion.
    MasterBusModel masterBus;
    masterBus.mOutput.speakerMode = {ZIRK_SPEAKERMODE_5POINT1};
    const auto &multi = file.addModel<MultiInstrumentModel>(1);
    const auto &programmer = file.addModel<ProgrammerInstrumentModel>(2);
    auto &panner = file.addEffect(3, ZIRK_DSP_TYPE_PAN, {});
    panner.mSpeakerMode = {ZIRK_SPEAKERMODE_QUAD};
    EffectParameterValue &output = panner.mParameters[ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE];
    output.mType = EffectParameterValue::Type::Int;
    // The value 0 is the default mode, which must be replaced by the 5.1 mode of the master bus.
    output.mInt = 0;
    InputBusModel &bus = file.addModel<InputBusModel>(4);
    bus.mOutput.speakerMode = {ZIRK_SPEAKERMODE_STEREO};
    // The order matters here: side chain 5 comes before the panner and side chain 6 after it. The
    // side chains get no mode of their own in this test, so theirs must follow from their
    // neighbours.
    for (uint32_t effect : {5, 3, 6})
        append(bus.mPreFaderEffects, guid(effect));
    file.addModel<SideChainEffectModel>(5);
    file.addModel<SideChainEffectModel>(6);
    EXPECT_EQ(file.loadAndConvert(), ZIRK_OK);
    for (int repeat = 0; repeat < 2; ++repeat) // the second call must change nothing
        EXPECT_EQ(fixUpSpeakerModes(file.bank, models.registry, masterBus), ZIRK_OK);
    EXPECT_EQ(multi.mOutput.speakerMode, uint32_t(ZIRK_SPEAKERMODE_5POINT1));
    EXPECT_EQ(programmer.mOutput.speakerMode, uint32_t(ZIRK_SPEAKERMODE_MONO));
    EXPECT_EQ(output.mInt, ZIRK_SPEAKERMODE_5POINT1);
    ASSERT_EQ(bus.mPreFaderSpeakerModes.count(), 3);
    // Side chain 5 takes the mode of the panner that follows it. No panner follows side chain 6,
    // so it takes the output mode of the bus.
    EXPECT_EQ(bus.mPreFaderSpeakerModes[0], uint32_t(ZIRK_SPEAKERMODE_QUAD));
    EXPECT_EQ(bus.mPreFaderSpeakerModes[2], uint32_t(ZIRK_SPEAKERMODE_STEREO));
}
