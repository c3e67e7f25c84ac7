// The list of the conversion steps for old banks, and the bank versions that need them. The steps are implemented and
// explained in bankfixups_events.cpp and bankfixups_instruments.cpp. Only the steps for speaker modes aren't in this
// list but in fixUpSpeakerModes (bankfixups_modes.cpp), because they must wait for the bank with the master bus.
#include "manager/bankfixups.h"

#include "manager/oldbank.h"
#include "runtime/debug.h"

namespace
{
struct VersionStep
{
    uint32_t version; // the first bank version that doesn't need the step
    ZIRK_RESULT (*apply)(const OldBank &);
};
// The steps run in this order. They aren't sorted by version, because some steps need the result of others.
constexpr VersionStep kSteps[] = {
    {70, BankStep::moveLoadingModes},          {80, BankStep::setAutoPitchAtMinimum},
    {83, BankStep::replacePlaceholderEffects}, {84, BankStep::loopTimeLockedInstruments},
    {85, BankStep::convertModulationAmounts},  {86, BankStep::addVolumesToCurves},
    {87, BankStep::makeEnvelopesLinear},       {88, BankStep::setCutFlagOfEndlessPlaylists},
    {89, BankStep::bypassLoudnessMeters},      {91, BankStep::moveSpeakerModes},
    {97, BankStep::markTopLevelEvents},        {100, BankStep::markSnapshotEvents},
    {107, BankStep::assignTracksToEvents},     {108, BankStep::linkVCAs},
    {110, BankStep::enableSideChainInputs},    {111, BankStep::setMeteringEffects},
    {114, BankStep::markReadOnlyParameters},   {116, BankStep::setEnvelopeFinalValues},
    {117, BankStep::convertEnvelopeTimesToMs}, {99, BankStep::removeOldProperties},
    {99, BankStep::removeOldCurves},           {134, BankStep::removeEmptyLayouts},
    {118, BankStep::calculateParameterIDs},    {130, BankStep::moveRangesIntoConditions},
    {137, BankStep::setEventDistances},        {141, BankStep::markLabeledParameters},
    {143, BankStep::createSeekModulators},
};
} // namespace

ZIRK_RESULT fixUpBank(RuntimeBankModel &bank, ModelRegistry &models, const HotSwapLookup *liveUpdate)
{
    const OldBank old{bank, models, liveUpdate};
    for (const VersionStep &step : kSteps)
        if (bank.mFileVersion < step.version)
            ZIRK_TRY(step.apply(old));
    return ZIRK_OK;
}
