// Loads damaged banks of any version, and calls the functions of their models that calculate with the loaded values.
//
//     tests/fuzz/run bank_fuzz [seconds] [corpus folder]
#include "bank/runtimebank.h"
#include "file/file_memory.h"
#include "model/effect.h"
#include "model/event.h"
#include "model/instrument.h"
#include "model/modulator.h"
#include "model/snapshot.h"
#include "model/timeline.h"
#include "model/vca.h"
#include "runtime/global.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace
{
// Fills each reference in the written banks that must not be zero. All of them share this one id.
constexpr ZIRK_GUID kSomeId = {1, 2, 3, {4}};

template <class T> void addEmptyElement(DynamicArray<T> &array)
{
    // Callers go on to use element 0 of the list, so a failed allocation ends the program here.
    if (array.resize(1) != ZIRK_OK)
        abort();
}

// Puts at least one element into each list of a model, so that the bank contains all parts of the format.
void addContents(ModelBase &) {}
// writeList() picks the overload by the class of its model. A class without its own overload gets
// that of a base class, in the end the empty one for ModelBase. New overloads must stand above
// writeList(): further down they would not be found, and the bank would lack the contents without
// any compile error.
void addContents(EventModel &event)
{
    event.mTimeline = event.mInputBus = event.mMasterTrack = kSomeId;
    addEmptyElement(event.mFloatUserProperties);
    addEmptyElement(event.mStringUserProperties);
    addEmptyElement(event.mParameterIds);
    PropertyModel *property;
    // Modulators hang on a property, so the event needs a property before it can hold one.
    event.findOrCreateProperty(PropertyIndex::DopplerScale, &property);
    addEmptyElement(property->mModulators);
}
void addContents(TimelineModel &timeline)
{
    addEmptyElement(timeline.mSustainPoints);
    // Gives runCalculations() a condition to evaluate on this sustain point.
    timeline.mSustainPoints[0].conditions.addParameterCondition(kSomeId, 0, 1, true);
    addEmptyElement(timeline.mTransitionRegions);
    timeline.mTransitionRegions[0].mTimeline.mLength = 100;
    addEmptyElement(timeline.mMarkers);
    addEmptyElement(timeline.mTempoMarkers);
}
void addContents(BuiltInEffectModel &effect)
{
    addEmptyElement(effect.mParameters);
    effect.mParameters[0].mType = EffectParameterValue::Type::Data;
    effect.mParameters[0].mData.allocate(5);
}
void addContents(MultiInstrumentModel &multi)
{
    addEmptyElement(multi.mEntries);
    multi.mConditions.addParameterCondition(kSomeId, 0, 1, true);
}
void addContents(EventInstrumentModel &instrument)
{
    addEmptyElement(instrument.mParameterValues);
}
void addContents(SnapshotModel &snapshot)
{
    addEmptyElement(snapshot.mEntries);
}
void addContents(CurveModel &curve)
{
    addEmptyElement(curve.mPoints);
}
void addContents(ParameterModel &parameter)
{
    addEmptyElement(parameter.mLabels);
}

// Writes a list of one model: first the count, then the model itself. The scope object lives until
// the function returns, so both land inside the chunk. The count is a variable because
// serializeCount() also serves for loading and takes a reference.
template <class Model> void writeList(BankStream &s, const char *listId)
{
    const BankScope list{s, "LIST", listId};
    Model model;
    addContents(model);
    uint32_t count = 1;
    s.serializeCount(count);
    model.serialize(s);
}

// Writes a bank with one model of each class.
void writeBank(BankStream &s)
{
    // Stays open until the function returns and so encloses all other chunks. Its id, size and
    // form type take 4 bytes each, which are the 12 bytes that LLVMFuzzerTestOneInput() skips.
    const BankScope riff{s, "RIFF", "QBN "};
    {
        const BankScope format{s, "FMT "};
        s.serialize(s.mVersion, s.mVersion);
    }
    const BankScope body{s, "LIST", "PROJ"};
    {
        const BankScope info{s, "BNKI"};
        s.skipObsolete(32);
    }
    writeList<InputBusModel>(s, "IBSS");
    writeList<GroupBusModel>(s, "GBSS");
    writeList<ReturnBusModel>(s, "RBSS");
    // A list is written only for versions whose format has it. Version 139 of the corpus, for
    // example, is just too old for this one.
    if (s.mVersion >= 140)
        writeList<OutputPortModel>(s, "PRTS");
    writeList<MasterBusModel>(s, "MBSS");
    writeList<BuiltInEffectModel>(s, "BEFX");
    writeList<PluginEffectModel>(s, "PEFX");
    writeList<SendEffectModel>(s, "SEFX");
    writeList<SideChainEffectModel>(s, "SCFX");
    if (s.mVersion >= 145)
        writeList<SpectralSideChainEffectModel>(s, "SSFX");
    writeList<VCAModel>(s, "VCAS");
    writeList<EventModel>(s, "EVTS");
    writeList<TimelineModel>(s, "TLNS");
    writeList<ParameterLayoutModel>(s, "PMLS");
    writeList<ParameterModel>(s, "PRMS");
    writeList<ControllerModel>(s, "CTRS");
    writeList<CurveModel>(s, "CRVS");
    writeList<MappingModel>(s, "MPGS");
    writeList<MultiInstrumentModel>(s, "MUIS");
    writeList<ScattererInstrumentModel>(s, "SPIS");
    writeList<ProgrammerInstrumentModel>(s, "PRIS");
    writeList<EventInstrumentModel>(s, "EVIS");
    writeList<WaveformInstrumentModel>(s, "WAIS");
    writeList<EffectInstrumentModel>(s, "EFIS");
    if (s.mVersion >= 119)
        writeList<CommandInstrumentModel>(s, "CMDS");
    if (s.mVersion >= 129)
        writeList<SilenceInstrumentModel>(s, "SLNS");
    // Here the limit works the other way round: only old banks, such as versions 44 and 58 of the
    // corpus, get this chunk. The scope ends at once, so the list is empty.
    if (s.mVersion < 60)
        const BankScope obsolete{s, "LIST", "SUBS"};
    if (s.mVersion >= 81)
        writeList<LooseWaveformResourceModel>(s, "LWVS");
    writeList<BankWaveformResourceModel>(s, "WAVS");
    writeList<SnapshotModel>(s, "SNAS");
    writeList<AHDSRModulatorModel>(s, "MODS");
    {
        const BankScope offsets{s, "SNDH"};
        s.skipObsolete(2);
    }
    {
        // A string table with the paths "a" and "ab".
        const BankScope paths{s, "STDT"};
        const uint8_t bytes[] = {
            1,    0, 0,   0, 9, 0, 8, 0, 0xFF, 0xFF, 0xFF, 0, 1, 0, 0,    1,    0,    0, 0, 'a', 2, 0, 0, 2, 0xFF, 0xFF,
            0xFF, 0, 0,   0, 0, 0, 2, 0, 0,    'b',  1,    0, 0, 0, 5,    0,    16,   0, 1, 0,   0, 0, 0, 0, 0,    0,
            0,    0, 0,   0, 0, 0, 0, 0, 2,    0,    0,    0, 0, 0, 0,    0,    0,    0, 0, 0,   0, 0, 0, 0, 4,    0,
            'a',  0, 'b', 0, 2, 0, 2, 0, 0,    3,    0,    0, 4, 0, 0xFF, 0xFF, 0xFF, 0, 0, 0,   1, 0, 0, 1, 0,    0};
        for (uint8_t byte : bytes)
            s.serialize(byte);
    }
    // Adds empty chunks, each from the version that introduced it. A bank of version 100 gets the
    // first five but not PLAT, and one of version 44 gets none.
    for (const auto &[chunkId, firstVersion] :
         {std::pair{"STBL", 45u}, {"HASH", 89u}, {"DEL ", 93u}, {"MUTE", 95u}, {"REFI", 98u}, {"PLAT", 120u}})
        if (s.mVersion >= firstVersion)
            const BankScope chunk{s, chunkId};
}

// Stands for the event whose parameters a condition reads. Each parameter has the value 0.5.
class FixedEvaluatorInput final : public EvaluatorInput
{
    bool isStoppingByConditions() const override { return false; }
    // Ignores the reference, so the answer does not depend on whether the damaged bank contains
    // the parameter.
    bool getParameterValue(const Ref<ParameterModel> &, float &value) const override
    {
        value = 0.5f;
        return true;
    }
};

// Calls the functions that calculate with the loaded values. The results are ignored, because only faults that a
// sanitizer finds matter here.
void runCalculations(const RuntimeBankModel &bank)
{
    for (const TimelineModel *timeline : bank.mModels.all<TimelineModel>())
    {
        uint64_t position;
        double bars;
        uint32_t time;
        timeline->getLength();
        timeline->quantize(123456, {Quantization::Unit::Bar, 1}, &position);
        timeline->timeToBars(1000, 500000, &bars);
        timeline->barsToTime(1000, &time, bars);
        for (const SustainPoint &point : timeline->mSustainPoints)
            point.conditions.evaluateParameters(FixedEvaluatorInput());
    }
    for (const MultiInstrumentModel *multi : bank.mModels.all<MultiInstrumentModel>())
        multi->mConditions.evaluateParameters(FixedEvaluatorInput());
    for (const CurveModel *curve : bank.mModels.all<CurveModel>())
        curve->transform(curve->transform(uint64_t(5)));
    for (const MappingModel *mapping : bank.mModels.all<MappingModel>())
        mapping->inverseTransform(mapping->transform(0.5f));
    const RadixTree *paths = bank.mStringTable.get();
    // A bank may have no string table, so the pointer is tested before guidCount() is called. The
    // limit of 1000 keeps a damaged, huge count from stalling the fuzzer on one input.
    for (int i = 0; paths && i < std::min(paths->guidCount(), 1000); ++i)
    {
        char path[64];
        ZIRK_GUID id;
        if (paths->getStringInfo(i, &id, path, sizeof(path), nullptr) == ZIRK_OK)
            paths->find(path, &id);
        // Passes a size of 5 although the buffer has 64 bytes, so that longer paths run into the
        // limit.
        paths->findPath(id, path, 5, nullptr);
    }
}
} // namespace

// Writes an undamaged bank of each version into the corpus folder. The fuzzer starts from these files.
extern "C" int LLVMFuzzerInitialize(int *argumentCount, char ***arguments)
{
    // This reference is held until the process ends, so that every input finds the shared state
    // ready.
    gGlobal.incRef();
    // The first argument is taken as the folder without a check, so options must come after it.
    const std::string folder = *argumentCount > 1 ? (*arguments)[1] : ".";
    // The versions lie on both sides of limits in writeBank(): 44 comes before STBL at 45, 58
    // before the end of SUBS at 60, 118 before CMDS at 119 and 139 before PRTS at 140.
    for (uint32_t version : {44u, 58u, 68u, 84u, 100u, 118u, 131u, 139u, kBankVersion})
    {
        BankStream sizeCounter({}, version); // without a buffer, the stream only counts the bytes
        writeBank(sizeCounter);
        std::vector<uint8_t> bank(sizeCounter.mPosition);
        BankStream s(bank, version);
        // This pass must write exactly as many bytes as the counting pass, so the output of
        // writeBank() may depend on nothing but the version.
        writeBank(s);
        FILE *file = fopen((folder + "/version" + std::to_string(version)).c_str(), "wb");
        // If the folder can't be written to, the fuzzer still starts, only without these files.
        if (!file)
            continue;
        fwrite(bank.data(), 1, bank.size(), file);
        fclose(file);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    if (size < 12)
        return 0;
    MemoryFile file;
    file.init(nullptr, 0, 0);
    if (file.open(reinterpret_cast<const char *>(data), uint32_t(size), 0, nullptr) != ZIRK_OK)
        return 0;
    // Skips the RIFF header without looking at it, so damage there does not end the test early.
    // The stream below is given the same start position.
    file.goTo(12);
    BankStream s(file, uint32_t(size), 12);
    {
        const BankScope format{s, "FMT "};
        s.serialize(s.mVersion);
    }
    // Only versions that are too old are turned away here. Numbers above kBankVersion go on to the
    // loader.
    if (s.mVersion < kOldestBankVersion)
        return 0;
    RuntimeBankModel bank(1, RuntimeBankModel::LiveUpdate | RuntimeBankModel::KeepHashes);
    bank.serialize(s);
    // Runs even if loading stopped with an error, so the calculations also meet models that are
    // only partly filled.
    runCalculations(bank);
    // With the environment variable BANK_FUZZ_RESULT, the program shows how much of each bank was read.
    static const bool printsResults = getenv("BANK_FUZZ_RESULT");
    // The variable is looked up once, at the first input that gets this far, and any value turns
    // the output on. A position below the size shows that loading stopped early.
    if (printsResults)
        fprintf(stdout, "version %u: result %d at %llu of %zu\n", s.mVersion, s.mResult,
                (unsigned long long)s.mPosition, size);
    return 0;
}
