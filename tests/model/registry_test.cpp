// The registry of models: which models exist while banks are loaded and unloaded, and which sample data an event keeps
// loaded.
#include "bank_writer/bytes.h"
#include "model/effect.h"
#include "model/eventapidata.h"
#include "model/instrument.h"
#include "model/registry.h"
#include "model/timeline.h"
#include "model/vca.h"
#include "support/bank_reader.h"

#include <gtest/gtest.h>
#include <map>

namespace
{
// A reference to a bank that the tests only pass on and never access.
RuntimeBankModel &unusedBank()
{
    static int bank;
    return reinterpret_cast<RuntimeBankModel &>(bank);
}

// Loaded sample data. `all` lists the sample data that is currently loaded, by the numbers of the waveforms.
struct Sample final : SampleReference
{
    Sample(const ZIRK_GUID &id, BankTag bank, std::multimap<uint32_t, Sample *> &all) : mID(id), mBank(bank), mAll(all)
    {
        all.emplace(id.Data1, this);
    }
    ZIRK_RESULT removeReference(bool) override
    {
        std::erase_if(mAll, [&](const auto &each) { return each.second == this; });
        delete this;
        return ZIRK_OK;
    }
    LoadingState getLoadingState() override { return mState; }
    void retryFailedLoad() override {}
    BankTag bankTag() const override { return mBank; }
    const ZIRK_GUID &waveform() const override { return mID; }

    const ZIRK_GUID mID;
    const BankTag mBank;
    LoadingState mState = LoadingState::Loaded;
    std::multimap<uint32_t, Sample *> &mAll;
};

// Stands for the event runtime: records what the registry and the events report, and "loads" samples.
struct FakeRuntime final : ModelRegistry::Owner, EventServices
{
    FakeRuntime() { registry.init(this); }

    ZIRK_RESULT onRegistered(ModelBase &model, RuntimeBankModel &) override
    {
        reportedModels += std::to_string(model.mID.Data1) + " ";
        return model.mID.Data1 == refusedModel ? ZIRK_ERR_BANK_LOADED : ZIRK_OK;
    }
    ZIRK_RESULT onDuplicateModel(ModelBase &, ModelBase &, RuntimeBankModel &) override
    {
        ++duplicateCount;
        return ZIRK_OK;
    }
    void onModelUnload(ModelBase &model) override { reportedModels += "-" + std::to_string(model.mID.Data1) + " "; }
    BankModels *findOtherBank(const ModelBase &model, const BankModels &) override
    {
        return otherBank && otherBank->has(model) ? otherBank : nullptr;
    }

    const ModelRegistry &models() const override { return registry; }
    std::optional<AsyncManager::EngineAndApiLockScope> enterLock() override { return {}; }
    ZIRK_RESULT loadSampleData(WaveformResourceModel &waveform, BankTag, SampleReference **sample) override
    {
        // The samples of the waveforms from 100 on are in bank 1, from 200 on in bank 2, and so on.
        *sample = new Sample(waveform.mID, waveform.mID.Data1 / 100, samples);
        return ZIRK_OK;
    }
    ZIRK_RESULT addBankDependentEvent(EventModel &, BankTag bank) override
    {
        dependencies += std::to_string(bank) + " ";
        return ZIRK_OK;
    }
    void removeBankDependentEvent(EventModel &, BankTag bank) override
    {
        dependencies += "-" + std::to_string(bank) + " ";
    }

    std::string loadedWaveforms() const
    {
        std::string all;
        for (const auto &[waveform, sample] : samples)
            all += std::to_string(waveform) + " ";
        return all;
    }

    ModelRegistry registry;
    // The numbers of the models, in the order in which they were registered. An unloaded model adds its negative
    // number.
    std::string reportedModels;
    // The numbers of the banks that contain samples of an event, so that the event depends on them. When the event no
    // longer depends on a bank, the negative number is added.
    std::string dependencies;
    int duplicateCount = 0;
    BankModels *otherBank = nullptr; // the bank that stays loaded
    uint32_t refusedModel = 0;       // registering the model with this number fails
    std::multimap<uint32_t, Sample *> samples;
};

// Adds a new model with this number to a bank.
template <class Model> Model *addModel(BankModels &bank, uint32_t number)
{
    Owned<Model> model = make<Model>();
    model->mID = guid(number);
    EXPECT_EQ(bank.mLists[int(model->mType)].pushBack(model.get()), ZIRK_OK);
    return model.release();
}

// Adds clips of these instruments to a timeline. `timelineNumber` is the model number of the timeline.
void addToTimeline(TimelineModel &timeline, uint32_t timelineNumber, std::vector<uint32_t> instruments)
{
    // A TimelineModel can only get its clips from a bank. So this function writes the bytes of a timeline, and reads
    // them.
    std::vector<std::string> clips;
    for (uint32_t each : instruments)
        clips.push_back(bytes(id(each), 0u, 1u));
    const std::string item =
        list("TMLN", chunk("TLNB", id(timelineNumber), array(clips), array({}), array({}), array({}), array({})),
             list("TRNS"), chunk("CTRO", array({})));
    EXPECT_EQ(BankReader(item).read(timeline), ZIRK_OK);
}
} // namespace

TEST(Registry, KeepsAModelAsLongAsAnyLoadedBankContainsIt)
{
    FakeRuntime runtime;
    BankModels firstBank, secondBank;
    addModel<GroupBusModel>(firstBank, 1);
    addModel<EventModel>(firstBank, 2);
    addModel<GroupBusModel>(secondBank, 1);
    addModel<VCAModel>(secondBank, 3);
    ASSERT_EQ(runtime.registry.add(firstBank, unusedBank()), ZIRK_OK);
    EXPECT_EQ(runtime.reportedModels, "1 2 "); // the event comes after everything that it uses
    BusModel *bus = runtime.registry.find<BusModel>(guid(1));
    ASSERT_TRUE(bus);
    EXPECT_FALSE(runtime.registry.find<MasterBusModel>(guid(1)));
    ASSERT_EQ(runtime.registry.add(secondBank, unusedBank()), ZIRK_OK);
    EXPECT_EQ(runtime.duplicateCount, 1);
    EXPECT_EQ(secondBank.find<BusModel>(guid(1)), bus); // the second bank now refers to the existing model
    EXPECT_EQ(bus->mBankCount, 2u);

    runtime.reportedModels.clear();
    runtime.registry.remove(firstBank);
    EXPECT_EQ(runtime.reportedModels, "-2 ");
    EXPECT_EQ(runtime.registry.find<BusModel>(guid(1)), bus);
    runtime.registry.remove(secondBank);
    EXPECT_FALSE(runtime.registry.find<BusModel>(guid(1)));
    EXPECT_FALSE(runtime.registry.find<MixerStripModel>(guid(3)));
}

TEST(Registry, RemovesTheModelsOfABankThatFailedToLoad)
{
    FakeRuntime runtime;
    BankModels validBank, refusedBank;
    addModel<GroupBusModel>(validBank, 1);
    ASSERT_EQ(runtime.registry.add(validBank, unusedBank()), ZIRK_OK);
    addModel<GroupBusModel>(refusedBank, 1);
    addModel<GroupBusModel>(refusedBank, 2);
    addModel<GroupBusModel>(refusedBank, 3);
    runtime.refusedModel = 2;
    EXPECT_EQ(runtime.registry.add(refusedBank, unusedBank()), ZIRK_ERR_BANK_LOADED);
    runtime.registry.remove(refusedBank);
    EXPECT_TRUE(runtime.registry.find<BusModel>(guid(1)));
    EXPECT_FALSE(runtime.registry.find<BusModel>(guid(2)));
    EXPECT_FALSE(runtime.registry.find<BusModel>(guid(3)));
    runtime.registry.remove(validBank);
}

// What plays a model that a live update has changed ends with the model's last bank, as for any other model. The model
// itself stays for the next bank that contains it.
TEST(Registry, UnloadsChangedModelsUnlessAnotherBankNeedsThem)
{
    FakeRuntime runtime;
    BankModels firstBank, secondBank, hotswapBank;
    hotswapBank.mIsHotswapBank = true;
    ModelBase *bus = addModel<GroupBusModel>(firstBank, 1), *effect = addModel<BuiltInEffectModel>(firstBank, 2);
    addModel<EffectInstrumentModel>(firstBank, 3)->mEffect = effect->mID;
    addModel<EffectInstrumentModel>(secondBank, 3)->mEffect = effect->mID;
    ASSERT_EQ(runtime.registry.add(firstBank, unusedBank()), ZIRK_OK);
    ASSERT_EQ(runtime.registry.add(secondBank, unusedBank()), ZIRK_OK);
    for (ModelBase *changed : {bus, effect})
        ASSERT_EQ(hotswapBank.addRegistered(*changed), ZIRK_OK);
    runtime.otherBank = &secondBank;
    runtime.reportedModels.clear();
    EXPECT_EQ(runtime.registry.keepModelsStillNeeded(firstBank), ZIRK_OK);
    runtime.registry.remove(firstBank);
    EXPECT_EQ(runtime.reportedModels, "-1 ");
    EXPECT_EQ(runtime.registry.find<BusModel>(bus->mID), bus);
    runtime.registry.removeHotswapBank(hotswapBank);
    EXPECT_FALSE(runtime.registry.find<BusModel>(guid(1)));
    EXPECT_EQ(runtime.registry.find<EffectModel>(guid(2)), effect);
    runtime.registry.remove(secondBank);
}

TEST(Registry, FreesItsMemoryWithTheLastModel)
{
    FakeRuntime runtime;
    const auto bytesBefore = MemPool::global().currentBytes();
    {
        BankModels bank;
        for (uint32_t number = 1; number < 100; ++number)
            addModel<VCAModel>(bank, number);
        ASSERT_EQ(runtime.registry.add(bank, unusedBank()), ZIRK_OK);
        runtime.registry.remove(bank);
    }
    EXPECT_EQ(MemPool::global().currentBytes(), bytesBefore);
}

TEST(EventData, SampleDataIsLoadedOnceForAllReferences)
{
    FakeRuntime runtime;
    BankModels bank;
    // Adds an instrument that plays this waveform, and returns its number.
    const auto addInstrument = [&](uint32_t number, uint32_t waveform)
    {
        addModel<WaveformInstrumentModel>(bank, number)->mWaveform = guid(waveform);
        return number;
    };
    // Event 1 plays the waveforms 100 and 300, a playlist, and event 2. The playlist plays itself and waveform 101.
    // Event 2 plays the waveforms 200 and 102, and event 1.
    auto *playlist = addModel<MultiInstrumentModel>(bank, 10);
    ASSERT_EQ(playlist->mEntries.pushBack({guid(10), 1}), ZIRK_OK);
    ASSERT_EQ(playlist->mEntries.pushBack({guid(addInstrument(11, 101)), 1}), ZIRK_OK);
    addModel<EventInstrumentModel>(bank, 12)->mEvent = guid(2);
    addModel<EventInstrumentModel>(bank, 13)->mEvent = guid(1);
    addToTimeline(*addModel<TimelineModel>(bank, 21), 21, {addInstrument(14, 100), 10, 12, addInstrument(16, 300)});
    addToTimeline(*addModel<TimelineModel>(bank, 22), 22, {addInstrument(15, 200), 13, addInstrument(17, 102)});
    EventModel *event = addModel<EventModel>(bank, 1);
    event->mTimeline = guid(21);
    addModel<EventModel>(bank, 2)->mTimeline = guid(22);
    for (uint32_t waveform : {100, 101, 200})
        addModel<BankWaveformResourceModel>(bank, waveform)->mLoadingMode = WaveformLoadingMode::Sample;
    addModel<BankWaveformResourceModel>(bank, 102)->mLoadingMode = WaveformLoadingMode::Stream;
    ASSERT_EQ(runtime.registry.add(bank, unusedBank()), ZIRK_OK);

    event->mAPIData = make<EventModelAPIData>(*event, runtime);
    EventModelAPIData &data = *event->mAPIData;
    ASSERT_EQ(data.addOwnerBank(1), ZIRK_OK);
    EXPECT_EQ(event->scheduleDelayMode(), 0u);         // EventModel::Immediately
    EXPECT_EQ(data.incrementInstanceCount(), ZIRK_OK); // succeeds although no bank contains waveform 300
    EXPECT_EQ(runtime.loadedWaveforms(), "100 101 200 ");
    EXPECT_EQ(runtime.dependencies, "2 ");
    EXPECT_EQ(event->scheduleDelayMode(), 2u); // EventModel::Streaming, because one of its waveforms is streamed
    EXPECT_EQ(data.incrementEventLoadCount(), ZIRK_OK);
    EXPECT_EQ(data.decrementInstanceCount(), ZIRK_OK);
    EXPECT_EQ(runtime.loadedWaveforms(), "100 101 200 ");

    // Another bank contains the missing waveform.
    BankModels sampleBank;
    addModel<BankWaveformResourceModel>(sampleBank, 300)->mLoadingMode = WaveformLoadingMode::Sample;
    ASSERT_EQ(runtime.registry.add(sampleBank, unusedBank()), ZIRK_OK);
    EXPECT_EQ(data.onBankLoaded(), ZIRK_OK);
    EXPECT_EQ(runtime.loadedWaveforms(), "100 101 200 300 ");

    EXPECT_EQ(data.getSampleLoadingState(), LoadingState::Loaded);
    runtime.samples.find(200)->second->mState = LoadingState::Loading;
    EXPECT_EQ(data.getSampleLoadingState(), LoadingState::Loading);

    EXPECT_EQ(data.decrementEventLoadCount(), ZIRK_OK);
    EXPECT_EQ(runtime.loadedWaveforms(), "");
    // The host may unload the data in a callback, while the call that loads them is still queued. In this case, the
    // unload is counted first, and the later call must load nothing.
    EXPECT_EQ(data.decrementEventLoadCount(), ZIRK_OK);
    EXPECT_EQ(data.incrementEventLoadCount(), ZIRK_OK);
    EXPECT_EQ(runtime.loadedWaveforms(), "");
    EXPECT_EQ(data.decrementEventLoadCountShadow(), ZIRK_ERR_RESOURCE_NOT_LOADED);
    runtime.registry.remove(sampleBank);
    runtime.registry.remove(bank);
    EXPECT_EQ(runtime.dependencies, "2 3 -2 -3 ");
}
