// The built-in unit types. Each is defined in a file of its own. Hosts see them as plugins, in the order of
// kBuiltInUnits.
#pragma once
#include "dsp/builtin_unit.h"

extern const BuiltInUnit kOscillatorUnit;
extern const BuiltInUnit kThreeEQUnit;
extern const BuiltInUnit kLowpassUnit;
extern const BuiltInUnit kLowpassITUnit;
extern const BuiltInUnit kLowpassSimpleUnit;
extern const BuiltInUnit kHighpassUnit;
extern const BuiltInUnit kHighpassSimpleUnit;
extern const BuiltInUnit kEchoUnit;
extern const BuiltInUnit kDelayUnit;
extern const BuiltInUnit kFlangeUnit;
extern const BuiltInUnit kTremoloUnit;
extern const BuiltInUnit kTransceiverUnit;
extern const BuiltInUnit kDistortionUnit;
extern const BuiltInUnit kNormalizeUnit;
extern const BuiltInUnit kLimiterUnit;
extern const BuiltInUnit kParamEQUnit;
extern const BuiltInUnit kMultibandDynamicsUnit;
extern const BuiltInUnit kMultibandEQUnit;
extern const BuiltInUnit kPitchShiftUnit;
extern const BuiltInUnit kChorusUnit;
extern const BuiltInUnit kITEchoUnit;
extern const BuiltInUnit kCompressorUnit;
extern const BuiltInUnit kSfxReverbUnit;
extern const BuiltInUnit kConvolutionReverbUnit;
extern const BuiltInUnit kSendUnit;
extern const BuiltInUnit kReturnUnit;
extern const BuiltInUnit kFaderUnit;
extern const BuiltInUnit kPanUnit;
extern const BuiltInUnit kFFTUnit;
extern const BuiltInUnit kLoudnessMeterUnit;
extern const BuiltInUnit kChannelMixUnit;
extern const BuiltInUnit kObjectPanUnit;

// clang-format off
inline constexpr const BuiltInUnit *kBuiltInUnits[] = {
    &kOscillatorUnit,
    &kThreeEQUnit,
    &kLowpassUnit,
    &kLowpassITUnit,
    &kLowpassSimpleUnit,
    &kHighpassUnit,
    &kHighpassSimpleUnit,
    &kEchoUnit,
    &kDelayUnit,
    &kFlangeUnit,
    &kTremoloUnit,
    &kTransceiverUnit,
    &kDistortionUnit,
    &kNormalizeUnit,
    &kLimiterUnit,
    &kParamEQUnit,
    &kMultibandDynamicsUnit,
    &kMultibandEQUnit,
    &kPitchShiftUnit,
    &kChorusUnit,
    &kITEchoUnit,
    &kCompressorUnit,
    &kSfxReverbUnit,
    &kConvolutionReverbUnit,
    &kSendUnit,
    &kReturnUnit,
    &kFaderUnit,
    &kPanUnit,
    &kFFTUnit,
    &kLoudnessMeterUnit,
    &kChannelMixUnit,
    &kObjectPanUnit,
};
// clang-format on
