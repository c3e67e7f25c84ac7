// Loads whole banks from each kind of source, and checks their paths, sound tables and sample data. Damaged banks must
// be refused.
#include "bank/bankloader.h"
#include "bank/resourceloader.h"
#include "bank_writer/bank.h"
#include "model/curve.h"
#include "model/effect.h"
#include "support/host_bank.h"
#include "support/offline_engine.h"
#include "support/wait_until.h"
#include "system/systemi.h"

#include <cmath>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace
{
constexpr int kFrames = 3000;

// A signal that rises from 0 by 1 / 32768 in each frame, so that a sample's value tells its position.
Signal ramp()
{
    Signal signal{{}, 1};
    for (int i = 0; i < kFrames; ++i)
        signal.samples.push_back(float(i) / 32768);
    return signal;
}

// Makes the chunk of a waveform. The model `number` plays the sound `subsoundIndex` of the sample bank
// `soundBankIndex`. `mode`: 0 keeps the sound compressed in memory, 1 decodes the sound while it is loaded, 2 streams
// it.
std::string makeWaveform(uint32_t number, uint32_t subsoundIndex, uint32_t mode = 1, uint32_t soundBankIndex = 0)
{
    return chunk("WAV ", id(number), element(soundBankIndex, subsoundIndex, mode));
}

// Encrypts bytes as the authoring tool does. To decrypt a byte, the engine reverses its bits and then applies the key.
std::string encrypt(std::string bytes, const std::string &key)
{
    for (size_t i = 0; i < bytes.size(); ++i)
    {
        const uint8_t maskedByte = uint8_t(bytes[i] ^ key[i % key.size()]);
        uint8_t reversedByte = 0;
        for (int bit = 0; bit < 8; ++bit)
            reversedByte |= uint8_t((maskedByte >> bit & 1) << (7 - bit));
        bytes[i] = char(reversedByte);
    }
    return bytes;
}

// Makes a bank with two sounds: a short constant signal and ramp(). Waveform 21 plays the constant signal, the others
// play ramp(): 20 decoded, 22 compressed, 23 as a stream. With an `encryptionKey`, the sounds are encrypted.
BankBytes makeBankWithSounds(const char *encryptionKey = nullptr)
{
    SampleBank sampleBank{SampleBank::PCM16};
    sampleBank.guid = std::string(15, 'x') + "y";
    sampleBank.sounds = {pcmBankSound(mono(constant(0.5f, 100)), 48000), pcmBankSound(ramp(), 48000)};
    BankBytes bank;
    bank.lists["WAVS"] = {makeWaveform(20, 1), makeWaveform(21, 0), makeWaveform(22, 1, 0), makeWaveform(23, 1, 2)};
    bank.sampleBanks = {encryptionKey ? encrypt(sampleBank.bytes(), encryptionKey) : sampleBank.bytes()};
    return bank;
}

BankSource sourceInMemory(const std::string &file)
{
    BankSource source;
    source.location = BankSource::MemoryPoint;
    source.memory = file.data();
    source.length = uint32_t(file.size());
    return source;
}

// `file` must outlive the bank: the user data, which the bank copies, is a pointer to `file`.
BankSource sourceWithCallbacks(const std::string &file)
{
    const std::string *text = &file;
    BankSource source;
    source.location = BankSource::Custom;
    source.custom = {BankSource::copyUserData(&text, sizeof(text)),
                     sizeof(text),
                     HostFile::open,
                     HostFile::close,
                     HostFile::read,
                     HostFile::seek};
    return source;
}

Samples readSamples(ZIRK::Sound *sound)
{
    void *data = nullptr, *rest = nullptr;
    unsigned int bytes = 0, restBytes = 0;
    Samples samples;
    EXPECT_EQ(sound->lock(0, kFrames * 2, &data, &rest, &bytes, &restBytes), ZIRK_OK);
    for (unsigned i = 0; i < bytes / 2; ++i)
        samples.push_back(float(static_cast<int16_t *>(data)[i]) / 32768);
    sound->unlock(data, rest, bytes, restBytes);
    return samples;
}

ZIRK_RESULT loadBank(ZIRK::System *system, const std::string &file, RuntimeBankModel &bank)
{
    EXPECT_EQ(bank.mFile.setSource(sourceInMemory(file), nullptr), ZIRK_OK);
    return BankLoader::serializeBank(bank, system);
}
BankWaveformResourceModel &waveformOf(const RuntimeBankModel &bank, uint32_t number)
{
    return *bank.mModels.find(Ref<BankWaveformResourceModel>(guid(number)));
}

// Requests the samples of a waveform. The caller must remove the returned reference.
SampleInstance *requestSamples(const RuntimeBankModel &bank, uint32_t number, ResourceLoader &loader)
{
    SampleInstance *sample = nullptr;
    EXPECT_EQ(make<WaveformSamples>(waveformOf(bank, number), loader).release()->loadSampleData(bank.mBankTag, &sample),
              ZIRK_OK);
    return sample;
}
} // namespace

// The parameters are: the location of the bank, whether another thread loads the samples, and the key with which the
// sounds are encrypted, or null.
class BankSources : public testing::TestWithParam<std::tuple<BankSource::Location, bool, const char *>>
{
};

TEST_P(BankSources, GiveTheSameSampleData)
{
    const auto &[location, isAsynchronous, key] = GetParam();
    OfflineEngine engine;
    const std::string file = makeBankWithSounds(key).bytes();
    const std::string path = testing::TempDir() + "sounds.bank";
    std::ofstream(path, std::ios::binary) << file;

    BankSource source = sourceInMemory(file);
    source.location = location;
    source.path = path.c_str();
    if (location == BankSource::Memory)
        source.memory = BankSource::copyMemory(file.data(), uint32_t(file.size()));
    if (location == BankSource::Custom)
        source = sourceWithCallbacks(file);
    {
        RuntimeBankModel bank(2, 0);
        ASSERT_EQ(bank.mFile.setSource(source, key), ZIRK_OK);
        ASSERT_EQ(BankLoader::serializeBank(bank, engine.system()), ZIRK_OK);
        SoundLoader sounds;
        ResourceLoader loader;
        ASSERT_EQ(sounds.init(engine.system()), ZIRK_OK);
        ASSERT_EQ(loader.init(engine.system(), &sounds, 0, isAsynchronous), ZIRK_OK);
        SampleInstance *sample = requestSamples(bank, 20, loader), *compressedSample = requestSamples(bank, 22, loader);
        EXPECT_EQ(sample->getLoadingState(), LoadingState::Loading);
        EXPECT_EQ(loader.flush(), ZIRK_OK);
        ASSERT_EQ(sample->getLoadingState(), LoadingState::Loaded);
        ASSERT_EQ(compressedSample->getLoadingState(), LoadingState::Loaded);
        EXPECT_EQ(readSamples(sample->sound()), ramp().samples);
        EXPECT_EQ(sample->removeReference(true), ZIRK_OK);
        EXPECT_EQ(compressedSample->removeReference(true), ZIRK_OK);
        EXPECT_EQ(loader.usedBytes(), 0u);
        EXPECT_FALSE(waveformOf(bank, 20).mInstance); // the samples were freed with their last reference
        EXPECT_EQ(loader.close(), ZIRK_OK);
    }
    EXPECT_EQ(HostFile::openCount, 0);
}

INSTANTIATE_TEST_SUITE_P(All, BankSources,
                         testing::Combine(testing::Values(BankSource::File, BankSource::Memory, BankSource::MemoryPoint,
                                                          BankSource::Custom),
                                          testing::Bool(), testing::Values(nullptr, "secret")));

TEST(Banks, EveryVersionLoads)
{
    OfflineEngine engine;
    for (uint32_t version = 44; version <= kNewestVersion; ++version)
    {
        BankBytes bytes;
        bytes.version = version;
        bytes.lists["MPGS"] = {chunk("MAP ", id(9), array({})), chunk("MAP ", id(7), array({}))};
        const std::string file = bytes.bytes();
        RuntimeBankModel bank(2, 0);
        EXPECT_EQ(loadBank(engine.system(), file, bank), ZIRK_OK) << version;
        EXPECT_EQ(bank.mID, guid(1));
        ASSERT_EQ(bank.mModels.all<MappingModel>().size(), 2);
        EXPECT_EQ(bank.mModels.all<MappingModel>()[0]->mID, guid(7)); // sorted by ID
    }
}

TEST(Banks, InvalidBanksAreRefusedWithTheMatchingError)
{
    const auto makeChangedBank = [](auto change)
    {
        BankBytes bank;
        change(bank);
        return bank.bytes();
    };
    const std::string validFile = BankBytes().bytes();
    const struct
    {
        std::string file;
        ZIRK_RESULT expected;
    } cases[] = {
        // In this order: the file is too old; the file is too new; the file is new, but older runtimes can read it.
        {makeChangedBank([](BankBytes &bank) { bank.version = 43; }), ZIRK_ERR_FILE_VERSION},
        {makeChangedBank([](BankBytes &bank) { bank.compatVersion = 147; }), ZIRK_ERR_FILE_VERSION},
        {makeChangedBank([](BankBytes &bank) { bank.version = 150, bank.compatVersion = kNewestVersion; }), ZIRK_OK},
        // The file is no bank, or ends too early.
        {"RIFF" + validFile.substr(4, 4) + "WAVE" + validFile.substr(12), ZIRK_ERR_FORMAT},
        {validFile.substr(0, validFile.size() - 2), ZIRK_ERR_FILE_LOAD},
        {validFile.substr(0, 5), ZIRK_ERR_FILE_LOAD},
        // The bank ends after its version. What follows in the file doesn't belong to it.
        {"RIFF" + bytes(20u) + validFile.substr(8), ZIRK_ERR_FILE_LOAD},
        // In this order: two models have the same ID; a list contains a chunk of another kind; the sound table has a
        // key without a sound.
        {makeChangedBank(
             [](BankBytes &bank) {
                 bank.lists["MPGS"] = {chunk("MAP ", id(7), array({})), chunk("MAP ", id(7), array({}))};
             }),
         ZIRK_ERR_INTERNAL_FAULT},
        {makeChangedBank([](BankBytes &bank) { bank.lists["MPGS"] = {chunk("MIP ", id(7), array({}))}; }),
         ZIRK_ERR_FILE_LOAD},
        {makeChangedBank([](BankBytes &bank)
                         { bank.soundTable = bytes(1u, 0u, uint16_t(1), uint64_t(5), uint16_t(0), 0u); }),
         ZIRK_ERR_FILE_LOAD},
    };
    OfflineEngine engine;
    for (const auto &each : cases)
    {
        RuntimeBankModel bank(2, 0);
        EXPECT_EQ(loadBank(engine.system(), each.file, bank), each.expected) << &each - cases;
    }
}

TEST(Banks, PathsAndSoundsAreFound)
{
    // The bank has the paths "bus:/a", "bus:/ab" and "bus:/Music". They form a tree: "bus:/" has the children "a" and
    // "Music". "a" has two children: an empty one, which ends the path "bus:/a", and "b". Searches ignore case. The
    // layout of the bytes is that of RadixTree.
    const auto makeNode = [](uint32_t keyOffset, char firstCharacter, uint32_t firstChildOrID, uint32_t childCount)
    { return bytes(keyOffset | uint32_t(uint8_t(firstCharacter)) << 24, firstChildOrID | childCount << 24); };
    const std::string keys = std::string("bus:/\0a\0b\0Music", 16);
    // Writes the number of values, and 3 bytes for each value.
    const auto packIndices = [](std::vector<uint32_t> values)
    {
        std::string all = bytes(uint16_t(values.size()));
        for (uint32_t value : values)
            all += bytes(value).substr(0, 3);
        return all;
    };
    BankBytes bytesOfBank;
    bytesOfBank.paths = bytes(1u,
                              array({makeNode(0xFFFFFF, 0, 1, 1), makeNode(0, 'b', 2, 2), makeNode(6, 'a', 4, 2),
                                     makeNode(10, 'm', 2, 0), makeNode(0xFFFFFF, 0, 0, 0), makeNode(8, 'b', 1, 0)}),
                              array({id(1), id(2), id(3)}), uint16_t(keys.size()), keys, packIndices({4, 5, 3}),
                              packIndices({0xFFFFFF, 0, 1, 1, 2, 2}));
    bytesOfBank.sampleBanks = {"data"};
    bytesOfBank.soundTable = bytes(1u, 0u, uint16_t(1), SoundTable::hashKey("hello"), packIndices({70000}), 1u);
    const std::string file = bytesOfBank.bytes();
    OfflineEngine engine;
    RuntimeBankModel bank(2, 0);
    ASSERT_EQ(loadBank(engine.system(), file, bank), ZIRK_OK);

    const std::pair<const char *, uint32_t> paths[] = {
        {"bus:/a", 1}, {"BUS:/AB", 2}, {"bus:/music", 3}, {"bus:/", 0}, {"bus:/abc", 0}, {"bus:/mus", 0}, {"", 0}};
    for (const auto &[path, expected] : paths) // `expected` is the first field of the ID; 0 if the path doesn't exist
    {
        ZIRK_GUID found = {};
        EXPECT_EQ(bank.mStringTable->find(path, &found), expected ? ZIRK_OK : ZIRK_ERR_NOT_FOUND) << path;
        EXPECT_EQ(found, guid(expected)) << path;
    }
    char text[16];
    int length = 0;
    EXPECT_EQ(bank.mStringTable->findPath(guid(3), text, sizeof(text), &length), ZIRK_OK);
    EXPECT_STREQ(text, "bus:/Music");
    EXPECT_EQ(length, 11);
    EXPECT_EQ(bank.mStringTable->findPath(guid(3), text, 10, &length), ZIRK_ERR_TEXT_CUT);
    EXPECT_STREQ(text, "bus:/Musi");
    EXPECT_EQ(length, 11);
    EXPECT_EQ(bank.mStringTable->getStringInfo(3, nullptr, text, 10, nullptr), ZIRK_ERR_BAD_ARGUMENT);

    EXPECT_EQ(bank.mSoundTable->find(SoundTable::hashKey("hello")), 70000);
    EXPECT_EQ(bank.mSoundTable->find(SoundTable::hashKey("Hello")), -1);
    SoundInfo info;
    EXPECT_EQ(bank.getSoundInfo(SoundTable::hashKey("hello"), &info), ZIRK_OK);
    EXPECT_EQ(info.mode, ZIRK_MODE(ZIRK_CREATESTREAM | ZIRK_OPENMEMORY_POINT));
    EXPECT_EQ(info.nameOrData + info.exinfo.fileoffset, std::string("data"));
    EXPECT_EQ(bank.getSoundInfo(SoundTable::hashKey("Hello"), &info), ZIRK_ERR_NOT_FOUND);
}

TEST(Banks, SampleDataBeyondTheEndOfTheFileIsRefused)
{
    OfflineEngine engine;
    const std::string validFile = makeBankWithSounds().bytes();
    const size_t firstEntry = validFile.find("SNDH") + 12; // after the headers of the chunk and of the array
    for (const auto &[offset, length] :
         {std::pair{0xFFFFFF00u, 0x200u}, {uint32_t(validFile.size()), 1u}, {0u, 0xFFFFFFFFu}})
    {
        const std::string file = std::string(validFile).replace(firstEntry, 8, bytes(offset, length));
        RuntimeBankModel bank(2, 0);
        ASSERT_EQ(loadBank(engine.system(), file, bank), ZIRK_OK);
        SoundInfo info;
        EXPECT_EQ(bank.mFile.getSoundInfo(nullptr, ZIRK_CREATESAMPLE, 0, 0, BankFile::Host, &info), ZIRK_ERR_FILE_LOAD);
        // A sample bank with index 1 does not exist.
        EXPECT_EQ(bank.mFile.getSoundInfo(nullptr, ZIRK_CREATESAMPLE, 1, 0, BankFile::Host, &info),
                  ZIRK_ERR_INTERNAL_FAULT);
    }
}

TEST(BankLoader, HandlesRequestsInOrder)
{
    for (const bool isAsynchronous : {false, true})
    {
        OfflineEngine engine;
        const std::string file = BankBytes().bytes();
        RuntimeBankModel first(2, 0), second(3, 0), bankToUnload(4, 0);
        first.mFile.setSource(sourceInMemory(file), nullptr);
        second.mFile.setSource(sourceInMemory(file), nullptr);
        BankLoader loader;
        ASSERT_EQ(loader.init(engine.system(), isAsynchronous), ZIRK_OK);
        EXPECT_EQ(loader.queueBank({BankLoadEntry::Load, &first}), ZIRK_OK);
        EXPECT_EQ(loader.queueBank({BankLoadEntry::Load, &second}), ZIRK_OK);
        EXPECT_EQ(loader.queueBank({BankLoadEntry::Unload, &bankToUnload}), ZIRK_OK);
        for (RuntimeBankModel *expected : {&first, &second, &bankToUnload})
        {
            BankLoadEntry finished;
            EXPECT_TRUE(loader.isBusy());
            loader.update();
            ASSERT_TRUE(waitUntil([&] { return loader.popResult(&finished) == ZIRK_OK; }));
            EXPECT_EQ(finished.bank, expected);
            EXPECT_EQ(finished.result, ZIRK_OK);
            loader.decrementPendingCount();
        }
        EXPECT_FALSE(loader.isBusy());
        EXPECT_EQ(loader.release(), ZIRK_OK);
    }
}

// Events may release their samples at any time: before the loading thread has seen the request, while the thread loads
// the samples, or afterwards. The thread that releases the samples holds the engine's lock. So it must not wait for the
// loading thread, which may be waiting for this lock.
TEST(ResourceLoader, SamplesCanBeReleasedWhileTheyLoad)
{
    OfflineEngine engine;
    const std::string file = makeBankWithSounds().bytes();
    RuntimeBankModel bank(2, 0);
    ASSERT_EQ(loadBank(engine.system(), file, bank), ZIRK_OK);
    SoundLoader sounds;
    ResourceLoader loader;
    sounds.init(engine.system());
    ASSERT_EQ(loader.init(engine.system(), &sounds, 0, true), ZIRK_OK);
    SystemI *core = nullptr;
    ASSERT_EQ(SystemI::validate(engine.system(), &core, nullptr), ZIRK_OK);
    for (int i = 0; i < 300; ++i)
    {
        SampleInstance *samples[] = {requestSamples(bank, 20, loader), requestSamples(bank, 21, loader),
                                     requestSamples(bank, 22, loader)};
        loader.update();
        // The samples are released a little later in each round, to reach all states of the loading thread.
        for (int yieldCount = 0; yieldCount < i; ++yieldCount)
            std::this_thread::yield();
        SystemLockScope lock;
        ASSERT_EQ(lock.lockSystem(core), ZIRK_OK);
        for (SampleInstance *sample : samples)
            ASSERT_EQ(sample->removeReference(false), ZIRK_OK);
        EXPECT_EQ(loader.usedBytes(), 0u);
    }
    EXPECT_EQ(loader.close(), ZIRK_OK);
}

TEST(ResourceLoader, KeepsUnusedSamplesWithinItsBudget)
{
    OfflineEngine engine;
    BankBytes bytes = makeBankWithSounds();
    const std::string file = bytes.bytes();
    RuntimeBankModel bank(2, 0);
    ASSERT_EQ(loadBank(engine.system(), file, bank), ZIRK_OK);
    SoundLoader sounds;
    ResourceLoader loader;
    sounds.init(engine.system());
    constexpr uint32_t kStoredBytes =
        (kFrames * 2 + 31) / 32 * 32; // the bank pads each sound to a multiple of 32 bytes
    ASSERT_EQ(loader.init(engine.system(), &sounds, kStoredBytes, false), ZIRK_OK);

    SampleInstance *samples[] = {requestSamples(bank, 20, loader), requestSamples(bank, 21, loader)};
    loader.update(true);
    ASSERT_EQ(samples[0]->getLoadingState(), LoadingState::Loaded);
    EXPECT_EQ(samples[0]->removeReference(true), ZIRK_OK); // fits the budget exactly
    EXPECT_EQ(loader.idleBytes(), kStoredBytes);
    EXPECT_EQ(samples[1]->removeReference(true), ZIRK_OK); // above the budget: the older sample is freed
    EXPECT_EQ(loader.idleBytes(), 224u);                   // 200 bytes, padded
    EXPECT_EQ(loader.usedBytes(), 0u);
    auto *idleSamples = static_cast<WaveformSamples *>(waveformOf(bank, 21).mInstance);
    ASSERT_TRUE(idleSamples);
    SampleInstance *sampleFromMemory = nullptr;
    EXPECT_EQ(idleSamples->loadSampleData(2, &sampleFromMemory), ZIRK_OK); // still in memory, so nothing is loaded
    EXPECT_EQ(sampleFromMemory->getLoadingState(), LoadingState::Loaded);
    EXPECT_EQ(sampleFromMemory->removeReference(false), ZIRK_OK);
    EXPECT_EQ(loader.close(), ZIRK_OK);
}

// A stream continues to read from its bank's file after the bank has been unloaded. So the runtime must not call the
// host's close callback before the stream ends, and the user data must exist until then.
TEST(SoundLoader, StreamsContinueAfterTheirBankIsUnloaded)
{
    OfflineEngine engine;
    const std::string file = makeBankWithSounds().bytes();
    SoundLoader loader;
    loader.init(engine.system());
    ZIRK::Sound *stream = nullptr;
    {
        RuntimeBankModel bank(2, 0);
        ASSERT_EQ(bank.mFile.setSource(sourceWithCallbacks(file), nullptr), ZIRK_OK);
        ASSERT_EQ(BankLoader::serializeBank(bank, engine.system()), ZIRK_OK);
        const BankWaveformResourceModel &waveform = waveformOf(bank, 23);
        ASSERT_EQ(loader.loadSound(waveform, &waveform.mSource, nullptr, 480, true, &stream), ZIRK_OK);
        ZIRK_OPENSTATE state = ZIRK_OPENSTATE_LOADING;
        EXPECT_TRUE(waitUntil(
            [&] { return stream->getOpenState(&state, nullptr, nullptr, nullptr), state == ZIRK_OPENSTATE_READY; }));
    }
    ZIRK::Sound *subsound = nullptr;
    ASSERT_EQ(stream->getSubSound(0, &subsound), ZIRK_OK);
    engine.play(subsound);
    const Samples heard = engine.renderBlocks(4).left();
    const float centreGain = std::sqrt(0.5f); // the gain of a mono sound in each stereo speaker
    // The stream starts at frame 480 of the sound.
    EXPECT_NEAR(heard[100], ramp().samples[580] * centreGain, 1e-4);
    EXPECT_NEAR(heard[2000], ramp().samples[2480] * centreGain, 1e-4);
    EXPECT_EQ(loader.releaseSound(stream), ZIRK_OK);
    loader.close(); // ends the stream, which was still playing
    EXPECT_EQ(HostFile::openCount, 0);
}

TEST(Effects, ParametersAreClampedToTheRangeOfTheirUnit)
{
    OfflineEngine engine;
    BuiltInEffectModel effect;
    effect.mDSPType = ZIRK_DSP_TYPE_LOWPASS;
    ASSERT_EQ(effect.init(engine.system()),
              ZIRK_OK); // no bank has set the parameters, so they get the defaults of the unit
    EXPECT_GT(effect.getNumDSPParameters(), 0);
    EXPECT_EQ(effect.setProperty(PropertyIndex::FirstGenericIndex, 1e9f), ZIRK_OK);
    EXPECT_EQ(effect.getParameter(0)->mFloat, float(effect.getParameter(0)->mMaximum));
    // The bank's parameter gets another type than the unit's parameter.
    effect.getParameter(0)->mType = EffectParameterValue::Type::Bool;
    EXPECT_EQ(effect.init(engine.system()), ZIRK_ERR_PLUGIN_OTHER);

    PluginEffectModel plugin;
    ASSERT_EQ(plugin.mPluginName.set("No such plugin"), ZIRK_OK);
    EXPECT_EQ(plugin.init(engine.system(), true), ZIRK_ERR_PLUGIN_UNAVAILABLE);
    EXPECT_TRUE(plugin.allowsMissingProperties());
}
