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
struct Models final : ModelRegistry::Owner
{
    Models() { EXPECT_EQ(registry.init(this), ZIRK_OK); }
    ZIRK_RESULT onRegistered(ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    ZIRK_RESULT onDuplicateModel(ModelBase &, ModelBase &, RuntimeBankModel &) override { return ZIRK_OK; }
    void onModelUnload(ModelBase &) override {}

    ModelRegistry registry;
};

// The models of a bank with an old file version. Models of the same class must be added in ascending order of their
// numbers.
struct OldFile
{
    OldFile(Models &models, uint32_t version) : registry(models.registry) { bank.mFileVersion = version; }
    ~OldFile() { registry.remove(bank.mModels); }

    template <class Model> Model &add(uint32_t number)
    {
        Model *model = make<Model>().release();
        model->mID = guid(number);
        EXPECT_EQ(bank.mModels.mLists[int(Model::kTypes.first())].pushBack(model), ZIRK_OK);
        return *model;
    }
    BuiltInEffectModel &addEffect(uint32_t number, uint32_t type, std::initializer_list<std::pair<int, float>> values)
    {
        BuiltInEffectModel &effect = add<BuiltInEffectModel>(number);
        effect.mDSPType = type;
        EXPECT_EQ(effect.mParameters.resize(ZIRK_DSP_PAN_NUM_PARAMETERS), ZIRK_OK);
        for (const auto &[index, value] : values)
            effect.mParameters[index].mFloat = value;
        return effect;
    }
    EventModel &addEvent(uint32_t number, uint32_t masterTrack)
    {
        EventModel &event = add<EventModel>(number);
        event.mMasterTrack = guid(masterTrack);
        add<MasterBusModel>(masterTrack);
        return event;
    }
    ZIRK_RESULT load()
    {
        EXPECT_EQ(registry.add(bank.mModels, bank), ZIRK_OK);
        return fixUpBank(bank, registry);
    }

    RuntimeBankModel bank{1, 0};
    ModelRegistry &registry;
};

template <class Array, class Value> void push(Array &array, const Value &value)
{
    EXPECT_EQ(array.pushBack(value), ZIRK_OK);
}

PropertyModel &property(PropertyOwner &owner, uint32_t index, uint16_t type = PropertyType_Normal)
{
    PropertyModel *created = nullptr;
    EXPECT_EQ(owner.findOrCreateProperty(index, &created), ZIRK_OK);
    created->mType = type;
    return *created;
}

template <class Kind> std::vector<uint32_t> numbers(const DynamicArray<Ref<Kind>> &ids)
{
    std::vector<uint32_t> all;
    for (const ZIRK_GUID &id : ids)
        all.push_back(id.Data1);
    return all;
}
using Numbers = std::vector<uint32_t>;
} // namespace

TEST(OldBank, RangesSeekSpeedsAndEnvelopesInSecondsStillWork)
{
    EventRuntime runtime;
    EventBank bank{116};
    EventItem event{.number = 100, .sustainPoints = {96000}}; // the timeline ends here
    const uint32_t instrument = bank.instrument(bank.waveform(constant(0.5f, 96000)), event);
    event.parameters = {bank.parameter({.name = "Power", .seekSpeed = 2}, {}, {instrument}, {0.5f, 1})};
    const uint32_t envelope = bank.envelope(event.masterTrack(), 0, -80, 0, 0, 2, 0, 0, 0, -80); // times in seconds
    event.trackProperties = {{.index = 0, .modulators = {envelope}}};
    bank.add(event);
    runtime.load(bank);
    ZIRK::Quorin::EventInstance *instance = runtime.create(100);
    EXPECT_EQ(instance->start(), ZIRK_OK);
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0); // the parameter is outside the instrument's range
    EXPECT_EQ(instance->setParameterByName("Power", 1), ZIRK_OK);
    // The parameter is still moving: it needs 12000 samples for half of its range.
    EXPECT_EQ(peak(runtime.renderBlocks(20).left()), 0);
    const Samples rising = runtime.renderBlocks(10).left();
    EXPECT_GT(peak(rising), 0);
    EXPECT_LT(peak(rising), 0.25f); // the envelope is still rising
}

TEST(OldBank, EnvelopesAreConvertedToMillisecondsAndEndInSilence)
{
    struct Case
    {
        uint32_t version;
        float attack, final;
    };
    for (const Case &each : {Case{115, 200, -80}, {116, 200, -7}, {117, 0.2f, -7}})
    {
        Models models;
        const auto fill = [](OldFile &file)
        {
            property(file.add<GroupBusModel>(1), PropertyIndex::Volume, PropertyType_Volume);
            auto &envelope = file.add<AHDSRModulatorModel>(2);
            envelope.mTarget = guid(1);
            envelope.mAttackTime = 0.2f;
            envelope.mFinalValue = -7;
        };
        OldFile first(models, each.version), second(models, each.version);
        fill(first);
        fill(second);
        EXPECT_EQ(first.load(), ZIRK_OK);
        EXPECT_EQ(second.load(), ZIRK_OK); // contains the same envelope, which is already converted
        const auto *envelope = static_cast<AHDSRModulatorModel *>(models.registry.find<ModulatorModel>(guid(2)));
        EXPECT_FLOAT_EQ(envelope->mAttackTime, each.attack) << each.version;
        EXPECT_EQ(envelope->mFinalValue, each.final) << each.version;
    }
}

TEST(OldBank, ASeekSpeedBecomesAModulatorOfItsParameter)
{
    Models models;
    const auto fill = [](OldFile &file)
    {
        auto &parameter = file.add<ParameterModel>(1);
        parameter.mSeekSpeed = 20;
        parameter.mSeekSpeedDown = 50;
        parameter.mFlags = ParameterModel::SeparateSeekSpeeds;
        property(parameter, PropertyIndex::Value).mMapping = guid(2);
        auto &mapping = file.add<MappingModel>(2);
        push(mapping.mPoints, MappingModel::Point{0, 0});
        push(mapping.mPoints, MappingModel::Point{1, 100});
    };
    OldFile second(models, 142);
    fill(second);
    {
        OldFile first(models, 142);
        fill(first);
        EXPECT_EQ(first.load(), ZIRK_OK);
        EXPECT_EQ(second.load(), ZIRK_OK);
    }
    const ParameterModel *parameter = models.registry.find<ParameterModel>(guid(1));
    const auto &modulators = parameter->findProperty(PropertyIndex::Value)->mModulators;
    ASSERT_EQ(modulators.count(), 1);
    const auto *seek = static_cast<SeekModulatorModel *>(models.registry.find(modulators[0]));
    ASSERT_TRUE(seek);
    EXPECT_EQ(seek->mBankCount, 1u);
    EXPECT_EQ(seek->mTarget, guid(1));
    EXPECT_FLOAT_EQ(seek->mSeekSpeed, 0.2f);
    EXPECT_FLOAT_EQ(seek->mSeekSpeedDown, 0.5f);
    EXPECT_EQ(seek->mSeekOptions, uint32_t(SeekModulatorModel::SeparateSpeeds));
}

TEST(OldBank, AnEventTakesTheDistanceRangeOfItsPanners)
{
    Models models;
    OldFile file(models, 136);
    EventModel &event = file.addEvent(1, 2), &flat = file.addEvent(3, 4);
    const auto panner = [&](uint32_t number, float blend, float from, float to)
    {
        file.addEffect(number, ZIRK_DSP_TYPE_PAN,
                       {{ZIRK_DSP_PAN_3D_PAN_BLEND, blend},
                        {ZIRK_DSP_PAN_3D_MIN_DISTANCE, from},
                        {ZIRK_DSP_PAN_3D_MAX_DISTANCE, to}});
    };
    panner(10, 0, 1, 100); // a 2D panner
    panner(11, 1, 3, 30);
    file.addEffect(12, ZIRK_DSP_TYPE_OBJECTPAN,
                   {{ZIRK_DSP_OBJECTPAN_3D_MIN_DISTANCE, 5}, {ZIRK_DSP_OBJECTPAN_3D_MAX_DISTANCE, 40}});
    MasterBusModel &track = *file.bank.mModels.find(event.mMasterTrack);
    push(track.mPreFaderEffects, guid(10));
    push(track.mPreFaderEffects, guid(11));
    push(track.mPostFaderEffects, guid(12));
    push(file.bank.mModels.find(flat.mMasterTrack)->mPreFaderEffects, guid(10));
    EXPECT_EQ(file.load(), ZIRK_OK);
    EXPECT_EQ(event.mMinimumDistance, 3);
    EXPECT_EQ(event.mMaximumDistance, 40);
    EXPECT_EQ(flat.mMinimumDistance, 0);
    EXPECT_EQ(flat.mMaximumDistance, 0);
}

TEST(OldBank, EventsDropParametersThatAreMissingInTheBank)
{
    for (uint32_t version : {117, 133}) // versions without and with public IDs
    {
        Models models;
        OldFile file(models, version);
        EventModel &event = file.addEvent(1, 2);
        const ParameterModel &parameter = file.add<ParameterModel>(5);
        file.add<ParameterLayoutModel>(6).mParameter = guid(99);
        file.add<ParameterLayoutModel>(7).mParameter = guid(5);
        for (uint32_t layout : {6, 7})
        {
            push(event.mParameterLayouts, guid(layout));
            if (version >= 118)
                push(event.mParameterIds, layout == 7 ? parameter.calculatePublicID() : ParameterModel::PublicID{1, 2});
        }
        EXPECT_EQ(file.load(), ZIRK_OK);
        EXPECT_EQ(numbers(event.mParameterLayouts), Numbers{7});
        ASSERT_EQ(event.mParameterIds.count(), 1);
        EXPECT_EQ(event.mParameterIds[0], parameter.calculatePublicID());
    }
}

TEST(OldBank, ATrackBelongsToTheEventIntoWhichItPlays)
{
    for (const auto &[lastOutput, result, tracks] :
         {std::tuple{2u, ZIRK_OK, Numbers{10, 11, 12}},
          {10u, ZIRK_ERR_INTERNAL_FAULT, {}}, // the tracks play into each other
          {99u, ZIRK_ERR_INTERNAL_FAULT, {}}})
    {
        Models models;
        OldFile file(models, 106);
        EventModel &event = file.addEvent(1, 2);
        file.add<GroupBusModel>(10).mOutput.bus = guid(11);
        file.add<GroupBusModel>(11).mOutput.bus = guid(12);
        file.add<GroupBusModel>(12).mOutput.bus = guid(lastOutput);
        EXPECT_EQ(file.load(), result);
        EXPECT_EQ(numbers(event.mTrackBuses), tracks);
    }
}

TEST(OldBank, ATrackIsMeteredAtItsObjectPanner)
{
    const uint32_t other = 20, panner = 21; // numbers of effects
    const struct
    {
        Numbers preFader, postFader;
        int expected;
    } cases[] = {{{other, panner, other}, {other, panner}, 4}, {{other, panner}, {other}, 1}, {{other}, {other}, -1}};
    for (const auto &each : cases)
    {
        Models models;
        OldFile file(models, 110);
        const EventModel &event = file.addEvent(1, 2);
        file.addEffect(other, ZIRK_DSP_TYPE_PAN, {});
        file.addEffect(panner, ZIRK_DSP_TYPE_OBJECTPAN, {});
        MasterBusModel &track = *file.bank.mModels.find(event.mMasterTrack);
        for (uint32_t effect : each.preFader)
            push(track.mPreFaderEffects, guid(effect));
        for (uint32_t effect : each.postFader)
            push(track.mPostFaderEffects, guid(effect));
        EXPECT_EQ(file.load(), ZIRK_OK);
        EXPECT_EQ(track.mMeteringEffect, each.expected);
    }
}

TEST(OldBank, ABusTakesTheSpeakerModesOfItsEffects)
{
    Models models;
    OldFile file(models, 90);
    file.addEffect(20, ZIRK_DSP_TYPE_PAN, {}).mSpeakerMode = {ZIRK_SPEAKERMODE_QUAD};
    InputBusModel &bus = file.add<InputBusModel>(1);
    for (uint32_t effect : {99, 20}) // effect 99 is missing
        push(bus.mPostFaderEffects, guid(effect));
    EXPECT_EQ(file.load(), ZIRK_OK);
    ASSERT_EQ(bus.mPostFaderSpeakerModes.count(), 2);
    EXPECT_EQ(bus.mPostFaderSpeakerModes[1], uint32_t(ZIRK_SPEAKERMODE_QUAD));
}

TEST(OldBank, AnInstrumentDropsObsoleteProperties)
{
    Models models;
    OldFile file(models, 98);
    auto &waveform = file.add<WaveformInstrumentModel>(1);
    auto &multi = file.add<MultiInstrumentModel>(2); // multi-instruments never had these properties
    for (uint32_t index : {0, 5, 6, 7, 8})
        for (InstrumentModel *instrument : std::initializer_list<InstrumentModel *>{&waveform, &multi})
            property(*instrument, index);
    EXPECT_EQ(file.load(), ZIRK_OK);
    Numbers remaining;
    for (const Owned<PropertyModel> &each : waveform.mProperties)
        remaining.push_back(each->mIndex);
    EXPECT_EQ(remaining, (Numbers{0, 8}));
    EXPECT_EQ(multi.mProperties.count(), 5);
}

TEST(OldBank, ABusListsTheVCAsOfAllBanks)
{
    Models models;
    OldFile vcas(models, kNewestVersion), buses(models, 107);
    push(vcas.add<VCAModel>(8).mStrips, guid(1));
    push(buses.add<VCAModel>(7).mStrips, guid(1));
    const GroupBusModel &bus = buses.add<GroupBusModel>(1);
    EXPECT_EQ(vcas.load(), ZIRK_OK);
    EXPECT_EQ(buses.load(), ZIRK_OK);
    EXPECT_EQ(numbers(bus.mVCAs), (Numbers{7, 8}));
}

TEST(OldBank, ASideChainTargetsModulatorsInsteadOfEnvelopeFollowers)
{
    Models models;
    OldFile mixer(models, 82), file(models, 82);
    SideChainEffectModel &sideChain = mixer.add<SideChainEffectModel>(1);
    push(sideChain.mTargets, guid(10));
    push(sideChain.mTargets, guid(20)); // number of a compressor
    EXPECT_EQ(mixer.load(), ZIRK_OK);
    file.addEffect(10, ZIRK_DSP_TYPE_UNKNOWN, {{0, 15}, {1, 250}});
    property(file.add<InputBusModel>(2), PropertyIndex::Volume);
    auto &modulator = file.add<SideChainModulatorModel>(3);
    modulator.mTarget = guid(2);
    modulator.mSourceEffect = guid(10);
    modulator.mOldAmount = -12;
    EXPECT_EQ(file.load(), ZIRK_OK);
    EXPECT_EQ(numbers(sideChain.mTargets), Numbers{20});
    EXPECT_EQ(numbers(sideChain.mModulators), Numbers{3});
    EXPECT_EQ(modulator.mAttackTime, 15);
    EXPECT_EQ(modulator.mReleaseTime, 250);
    EXPECT_EQ(modulator.mAmount, -12);
}

TEST(OldBank, VolumeCurvesIncludeTheVolumeOfTheirInstrument)
{
    Models models;
    OldFile file(models, 85);
    auto &instrument = file.add<WaveformInstrumentModel>(1);
    instrument.mVolume = -6;
    PropertyModel &volume = property(instrument, PropertyIndex::Volume, PropertyType_Volume);
    volume.mMapping = guid(2);
    push(volume.mAutomations, guid(3));
    auto &mapping = file.add<MappingModel>(2); // each decibel is half a unit on the slider
    push(mapping.mPoints, MappingModel::Point{-40, -80});
    push(mapping.mPoints, MappingModel::Point{0, 0});
    file.add<ControllerModel>(3).mCurve = guid(4);
    CurveModel &curve = file.add<CurveModel>(4);
    push(curve.mPoints, CurvePoint{.value = -10});
    push(curve.mPoints, CurvePoint{.value = -39});
    EXPECT_EQ(file.load(), ZIRK_OK);
    EXPECT_FLOAT_EQ(curve.mPoints[0].value, -13);
    EXPECT_FLOAT_EQ(curve.mPoints[1].value, -40); // clamped to -80 dB, which is silence
}

TEST(OldBank, ADefaultSpeakerModeIsTakenFromTheMasterBus)
{
    Models models;
    OldFile file(models, 72);
    MasterBusModel masterBus;
    masterBus.mOutput.speakerMode = {ZIRK_SPEAKERMODE_5POINT1};
    const auto &multi = file.add<MultiInstrumentModel>(1);
    const auto &programmer = file.add<ProgrammerInstrumentModel>(2);
    auto &panner = file.addEffect(3, ZIRK_DSP_TYPE_PAN, {});
    panner.mSpeakerMode = {ZIRK_SPEAKERMODE_QUAD};
    EffectParameterValue &output = panner.mParameters[ZIRK_DSP_PAN_OUTPUT_SPEAKER_MODE];
    output.mType = EffectParameterValue::Type::Int;
    output.mInt = 0;
    InputBusModel &bus = file.add<InputBusModel>(4);
    bus.mOutput.speakerMode = {ZIRK_SPEAKERMODE_STEREO};
    for (uint32_t effect : {5, 3, 6})
        push(bus.mPreFaderEffects, guid(effect));
    file.add<SideChainEffectModel>(5);
    file.add<SideChainEffectModel>(6);
    EXPECT_EQ(file.load(), ZIRK_OK);
    for (int repeat = 0; repeat < 2; ++repeat) // runs again for each bank that contains a master bus
        EXPECT_EQ(fixUpSpeakerModes(file.bank, models.registry, masterBus), ZIRK_OK);
    EXPECT_EQ(multi.mOutput.speakerMode, uint32_t(ZIRK_SPEAKERMODE_5POINT1));
    EXPECT_EQ(programmer.mOutput.speakerMode, uint32_t(ZIRK_SPEAKERMODE_MONO));
    EXPECT_EQ(output.mInt, ZIRK_SPEAKERMODE_5POINT1);
    ASSERT_EQ(bus.mPreFaderSpeakerModes.count(), 3);
    EXPECT_EQ(bus.mPreFaderSpeakerModes[0], uint32_t(ZIRK_SPEAKERMODE_QUAD));
    EXPECT_EQ(bus.mPreFaderSpeakerModes[2], uint32_t(ZIRK_SPEAKERMODE_STEREO));
}
