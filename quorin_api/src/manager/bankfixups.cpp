// Says which bank versions need which conversion steps. The steps are in bankfixups_events.cpp and
// bankfixups_instruments.cpp.
#include "manager/bankfixups.h"

#include "manager/oldbank.h"
#include "runtime/debug.h"

namespace
{
struct VersionStep
{
    uint32_t version; // the first one that doesn't need the step
    ZIRK_RESULT (*apply)(const OldBank &);
};
// In the order in which they run. Each builds on those before it, so they aren't sorted by version.
constexpr VersionStep kSteps[] = {
    {70, BankStep::moveLoadingModes},
    {80, BankStep::findAutoPitchAtMinimum},
    {83, BankStep::replaceEnvelopeFollowers},
    {84, BankStep::repeatTimeLocked},
    {85, BankStep::convertAmounts},
    {86, BankStep::moveVolumesIntoCurves},
    {87, BankStep::straightenEnvelopes},
    {88, BankStep::cutEndlessPlaylists},
    {89, BankStep::bypassLoudnessMeters},
    {91, BankStep::moveSpeakerModes},
    {97, BankStep::findTopLevelEvents},
    {100, BankStep::markSnapshotEvents},
    {107, BankStep::assignTracksToEvents},
    {108, BankStep::linkVCAs},
    {110, BankStep::findSideChainInputs},
    {111, BankStep::findMeteringEffects},
    {114, BankStep::markReadOnlyParameters},
    {116, BankStep::findFinalValues},
    {117, BankStep::convertSecondsToMs},
    {99, BankStep::removeOldProperties},
    {134, BankStep::removeEmptyLayouts},
    {118, BankStep::calculateParameterIDs},
    {130, BankStep::moveRangesIntoConditions},
    {137, BankStep::findDistances},
    {141, BankStep::markLabeledParameters},
    {143, BankStep::makeSeekModulators},
};
} // namespace

ZIRK_RESULT fixUpBank(RuntimeBankModel &bank, ModelRegistry &models, const HotSwapLookup *update)
{
    const OldBank old{bank, models, update};
    for (const VersionStep &step : kSteps)
        if (bank.mFileVersion < step.version)
            ZIRK_TRY(step.apply(old));
    return ZIRK_OK;
}
