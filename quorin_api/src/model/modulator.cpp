// The amount by which a modulator changes a property is stored in one of two forms (ValueMode): on the scale of the
// slider that the authoring tool shows for the property, or in the property's unit, such as dB. The same is true for
// the levels of an envelope. Each form has a PropertyIndex of its own.
#include "model/modulator.h"

#include "model/effect.h"
#include "runtime/debug.h"

bool ModulatorModel::getPropertyInfo(uint32_t index, float &value) const
{
    ValueMode mode = mValueMode;
    const float *field = const_cast<ModulatorModel *>(this)->findPropertyFieldAndMode(index, mode);
    if (!field)
        return false;
    // The amount and the levels are stored for one ValueMode only. The properties of the other mode exist, but are 0.
    value = mode == mValueMode ? *field : 0;
    return true;
}

ZIRK_RESULT ModulatorModel::setProperty(uint32_t index, float value)
{
    ValueMode mode = mValueMode;
    float *field = findPropertyFieldAndMode(index, mode);
    ZIRK_REQUIRE(field, ZIRK_ERR_BAD_ARGUMENT);
    *field = value;
    mValueMode = mode; // an amount or level is stored in the form in which it was set
    return ZIRK_OK;
}

float *ModulatorModel::findAmount(uint32_t index, ValueMode &mode, float &amountField)
{
    if (index != PropertyIndex::Amount && index != PropertyIndex::MappedAmount)
        return nullptr;
    mode = index == PropertyIndex::Amount ? ValueMode::SliderScale : ValueMode::Mapped;
    return &amountField;
}

struct ModulatorModel::CommonFields
{
    ZIRK_GUID id = {};
    Ref<PropertyOwner> target;
    uint32_t targetProperty = 0;
    Kind kind = Kind::AHDSR;
    ValueMode valueMode = ValueMode::SliderScale;
    TimeBase timeBase = TimeBase::TargetClock;

    void serialize(BankStream &s)
    {
        if (s.mVersion < 85)
            return s.serialize(id, target, targetProperty, kind);
        const BankScope element{s};
        s.serialize(id, target, targetProperty, kind, valueMode);
        s.serializeSince(144, timeBase);
    }
};

Owned<ModulatorModel> ModulatorModel::create(const CommonFields &fields)
{
    Owned<ModulatorModel> model =
        withModulatorClass(fields.kind, []<class Modulator>() -> Owned<ModulatorModel> { return make<Modulator>(); });
    if (!model)
        return nullptr;
    model->mID = fields.id;
    model->mTarget = fields.target;
    model->mTargetProperty = fields.targetProperty;
    model->mValueMode = fields.valueMode;
    // A random value is chosen only once and needs no clock, so the stored time base is ignored.
    model->mTimeBase = fields.kind == Kind::Random ? TimeBase::TargetClock : fields.timeBase;
    return model;
}

// Only handles the modulator's own fields. serializeItem also handles its properties, which only newer banks store.
void ModulatorModel::serializeBody(BankStream &s, const char *id, Owned<ModulatorModel> &created, ModulatorModel *model)
{
    const BankScope chunk{s, id};
    CommonFields fields;
    if (model)
        fields = {model->mID,   model->mTarget,    model->mTargetProperty,
                  model->mKind, model->mValueMode, model->mTimeBase};
    s.serialize(fields);
    if (s.mResult != ZIRK_OK)
        return;
    if (!model) // reading: the object doesn't exist yet
    {
        created = create(fields);
        s.check(created != nullptr, "_memory", ZIRK_ERR_NO_MEMORY);
        if (!created)
            return;
        model = created.get();
    }
    if (s.mVersion >= 85)
        return model->serializeKindFields(s);
    const BankScope element{s};
    model->serializeKindFields(s);
}

void ModulatorModel::serializeItem(BankStream &s, Owned<ModulatorModel> &created, ModulatorModel *model)
{
    if (s.mVersion < 85)
        return serializeBody(s, "MODU", created, model);
    const BankScope item{s, "LIST", "MODU"};
    serializeBody(s, "MODB", created, model);
    if (model || created)
        (model ? model : created.get())->serializeProperties(s);
}

Owned<ModulatorModel> ModulatorModel::read(BankStream &s)
{
    Owned<ModulatorModel> model;
    serializeItem(s, model, nullptr);
    return model;
}

void ModulatorModel::serialize(BankStream &s)
{
    Owned<ModulatorModel> unused;
    serializeItem(s, unused, this);
}

// --- The kinds of modulators

float *AHDSRModulatorModel::findPropertyFieldAndMode(uint32_t index, ValueMode &mode)
{
    using namespace PropertyIndex;
    float *const levels[] = {&mInitialValue, &mPeakValue, &mSustainValue, &mFinalValue};
    float *const times[] = {&mAttackTime, &mHoldTime, &mDecayTime, &mReleaseTime};
    if (index >= FirstTime && index < FirstTime + 4)
        return times[index - FirstTime];
    if (index < FirstLevel || index >= FirstMappedLevel + 4)
        return nullptr;
    mode = index < FirstMappedLevel ? ValueMode::SliderScale : ValueMode::Mapped;
    return levels[(index - FirstLevel) % 4];
}

void AHDSRModulatorModel::serializeKindFields(BankStream &s)
{
    s.serialize(mInitialValue, mPeakValue, mSustainValue, mAttackTime, mHoldTime, mDecayTime, mReleaseTime);
    s.serialize(mAttackShape, mDecayShape, mReleaseShape);
    s.serializeSince(116, mFinalValue);
    updateCurveWarps();
}

// A warp bends the straight line between two levels of the envelope into a curve.
void AHDSRModulatorModel::updateCurveWarps()
{
    mWarps[Attack].setShape(mAttackShape);
    mWarps[Decay].setShape(mDecayShape);
    mWarps[Release].setShape(mReleaseShape);
}

float AHDSRModulatorModel::warpT(int index, float t) const
{
    return ZIRK_CHECK(index < NumCurves) ? mWarps[index].warpT(t) : t;
}

void RandomModulatorModel::serializeKindFields(BankStream &s)
{
    if (s.mVersion < 85)
        return s.serialize(mOldMinimum, mOldAmount);
    s.serialize(mAmount);
}

void SideChainModulatorModel::serializeKindFields(BankStream &s)
{
    if (s.mVersion < 85)
        s.serialize(mUnusedOldWord, mOldAmount);
    s.serializeSince(85, mAmount);
    s.serialize(mMinimumLevel, mMaximumLevel);
    s.serializeSince(83, mAttackTime, mReleaseTime);
    s.serializeBefore(83, mSourceEffect);
    s.serializeSince(125, mUseRMS);
}

float *LFOModulatorModel::findPropertyFieldAndMode(uint32_t index, ValueMode &mode)
{
    switch (index)
    {
    case PropertyIndex::Rate:
        return &mRate;
    case PropertyIndex::Phase:
        return &mPhase;
    case PropertyIndex::Offset:
        return &mOffset;
    default:
        return findAmount(index, mode, mAmount);
    }
}

void LFOModulatorModel::serializeKindFields(BankStream &s)
{
    s.serialize(mShape, mLFOFlags, mRate, mAmount, mPhase, mOffset);
}

float *SeekModulatorModel::findPropertyFieldAndMode(uint32_t index, ValueMode &)
{
    return index == PropertyIndex::SeekSpeed       ? &mSeekSpeed
           : index == PropertyIndex::SeekSpeedDown ? &mSeekSpeedDown
                                                   : nullptr;
}

void SeekModulatorModel::serializeKindFields(BankStream &s)
{
    s.serialize(mSeekOptions, mSeekSpeed, mSeekSpeedDown);
}

void SpectralSideChainModulatorModel::serializeKindFields(BankStream &s)
{
    s.serialize(mAmount, mAnalysis, mMinimumValue, mMaximumValue, mAttackTime, mReleaseTime, mMapping);
}
