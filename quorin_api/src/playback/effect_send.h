// A send: copies the signal of its bus to a return bus.
#pragma once
#include "playback/effect.h"

class BusInstance;
struct InReturnBus;

class SendEffectInstance final : public EffectInstance, public ListNode<SendEffectInstance, InReturnBus>
{
public:
    SendEffectInstance(PlaybackCore &core, const SendEffectModel &model, const EffectContext &context)
        : EffectInstance(core, model, context), mSendModel(model), mLevel(model.mLevel)
    {
    }
    ~SendEffectInstance() override;

    ZIRK_RESULT setMuted(bool muted) override;
    ZIRK_RESULT connectMissingBus() override;
    bool feedsSideChain() const override { return mFeedsSideChain; }
    void accumulateOverallGain(float &gain, bool followsSideChains) const override;
    void onReturnVolumeChanged();                   // called when the volume of the return bus has changed
    void clearReturnBus() { mReturnBus = nullptr; } // the return bus is being destroyed

private:
    ZIRK_RESULT createDSP() override { return createUnit(ZIRK_DSP_TYPE_SEND); }
    ZIRK_RESULT connect() override;
    ZIRK_RESULT applyModelChange(const EffectModel &oldModel) override;
    void disconnect(); // removes the reference to the return bus
    ZIRK_RESULT onOwnPropertyChanged(uint32_t index, float value) override;
    ZIRK_RESULT applyLevel(); // gives the unit the gain for mLevel or, while the bus is muted, 0

    const SendEffectModel &mSendModel;
    float mLevel;                      // dB
    BusInstance *mReturnBus = nullptr; // null while the send isn't connected
    bool mFeedsSideChain = false;      // see EffectInstance::feedsSideChain
};
