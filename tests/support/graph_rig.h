// Renders units and their connections block by block, without the rest of an engine: no channels, sounds or output.
//
//     GraphRig rig;
//     DSPI *head = rig.effect(), *source = rig.source(stereo(left, right));
//     head->addInput(source);
//     EXPECT_EQ(rig.render(head).left(), left);
#pragma once
#include "bank_writer/signal.h"
#include "dsp/builtin_unit.h"
#include "dsp/connectionpool.h"
#include "dsp/dsp_connectioni.h"

#include <gtest/gtest.h>
#include <list>

class GraphRig : public SystemCore
{
public:
    explicit GraphRig(uint32_t blockLength = 64, ZIRK_SPEAKERMODE mode = ZIRK_SPEAKERMODE_STEREO, uint32_t flags = 0)
    {
        EXPECT_EQ(createLocks(), ZIRK_OK);
        mInitFlags = flags;
        mDSPBlockSize = blockLength;
        mSpeakerMode = mode;
        mSpeakerModeChannels = mDSPBufferChannels = speakerModeChannels(mode);
        mConnectionPool = &mConnections;
        mConnections.init(this, 1024, 512);
        mDSPBufferPool.init(mDSPLevelsPool, uint64_t(mDSPBufferChannels) * blockLength, 8);
        mDSPJobList = &mJobs;
        mJobs.init(this, 1024, 1024);
        mInitialized = true;
    }
    ~GraphRig() override
    {
        for (DSPI *unit : mUnits)
            if (isAlive(unit))
                unit->release();
        flushDSPQueueCmd(true);
        flushDSPReleaseList();
        int used = -1;
        mConnections.getUsedCount(&used);
        EXPECT_EQ(used, 0) << "connections that nobody gave back";
        mDSPBufferPool.close();
        mConnections.close();
        EXPECT_EQ(mDSPLevelsPool.currentBytes(), 0u) << "mixer memory that nobody gave back";
        mDSPLevelsPool.close();
    }

    // Makes an active unit. The description must outlive the rig. `type` is a ZIRK_DSP_TYPE, or 0 for a unit of the
    // host.
    DSPI *unit(const ZIRK_DSP_DESCRIPTION *description, int type = 0)
    {
        DSPI *made = make<DSPI>().release();
        made->mSystem = this;
        const DSPRegistration registration = {description, nullptr, sizeof(DSPI), 0, type};
        EXPECT_EQ(made->init(&registration), ZIRK_OK);
        EXPECT_EQ(made->setActive(true), ZIRK_OK);
        mUnits.push_back(made);
        return made;
    }
    // Makes one of the engine's own units.
    template <class Unit> Unit *builtIn(const DSPRegistration *registration = Unit::getDescription())
    {
        DSPI *made = nullptr;
        EXPECT_EQ(createDSP(registration, nullptr, &made, true), ZIRK_OK);
        EXPECT_EQ(made->setActive(true), ZIRK_OK);
        mUnits.push_back(made);
        return static_cast<Unit *>(made);
    }
    // Makes a unit that copies its input to its output.
    DSPI *effect(const char *name = "pass")
    {
        mDescriptions.push_back(describe(name));
        return unit(&mDescriptions.back());
    }
    // Makes a unit that plays the signal once, and then is silent.
    DSPI *source(const Signal &signal)
    {
        mSourceSignals.push_back({signal});
        mDescriptions.push_back(describe("source"));
        ZIRK_DSP_DESCRIPTION &description = mDescriptions.back();
        description.numinputbuffers = 0;
        description.process = play;
        description.userdata = &mSourceSignals.back();
        return unit(&description);
    }
    // Returns the description of a unit with one input and one output. Without callbacks, the unit copies its input.
    static ZIRK_DSP_DESCRIPTION describe(const char *name)
    {
        ZIRK_DSP_DESCRIPTION description = {};
        description.sdkversion = ZIRK_DSP_SDK_VERSION;
        std::snprintf(description.name, sizeof description.name, "%s", name);
        description.numinputbuffers = description.numoutputbuffers = 1;
        return description;
    }

    // A `processquery` callback, with which a unit runs for one more block after its input has ended.
    static ZIRK_RESULT runOneMoreBlock(ZIRK_DSP_STATE *state, bool inputsIdle, uint32_t length, uint32_t, int,
                                       ZIRK_SPEAKERMODE)
    {
        DSPI &unit = *DSPI::from(state);
        return runUntilTailEnds(unit, inputsIdle, length, unit.mSystem->mDSPBlockSize);
    }

    // Mixes one block as the mixer thread does, and passes the mixed samples to the function `use`.
    template <class Use> void renderBlock(DSPI *head, Use use)
    {
        SystemCrit user(this, CRIT_DSP_USER), premix(this, CRIT_DSP_PREMIX);
        flushDSPQueueCmd(false);
        SystemCrit graph(this, CRIT_DSP_GRAPH);
        const uint32_t tick = mMixerBlockNumber++;
        mJobs.prepare(head, mDSPBlockSize, tick);
        premix.leave();
        DSPBufferHandle mixed;
        EXPECT_EQ(DSPI::read(mJobs, mDSPBlockSize, mSpeakerMode, mSpeakerModeChannels, tick, &mixed), ZIRK_OK);
        use(mixed.get());
    }
    // Mixes `blocks` blocks and returns their samples.
    Signal render(DSPI *head, int blocks = 1)
    {
        Signal out{{}, mSpeakerModeChannels};
        for (int i = 0; i < blocks; ++i)
            renderBlock(
                head, [&](const float *samples)
                { out.samples.insert(out.samples.end(), samples, samples + mDSPBlockSize * mSpeakerModeChannels); });
        return out;
    }

    DSPJobList mJobs; // the units that the mixer runs for a block, in their order

    // The functions that units expect from an engine. Functions that the tested units don't need do nothing, or fail.
    ZIRK_RESULT getChannelLayout(ZIRK_SPEAKERMODE, const Pan **) override { return ZIRK_ERR_NOT_BUILT; }
    ZIRK_RESULT createDSP(const DSPRegistration *registration, const ZIRK_DSP_DESCRIPTION *, DSPI **unit, bool) override
    {
        void *memory = MemPool::global().calloc(registration->mInstanceSize);
        *unit = registration->mConstruct(memory);
        (*unit)->mMemory = memory;
        (*unit)->mSystem = this;
        return (*unit)->init(registration);
    }
    ZIRK_RESULT createDSPByType(ZIRK_DSP_TYPE, DSPI **) override { return ZIRK_ERR_NOT_BUILT; }
    ZIRK_RESULT stopDSP(DSPI *) override { return ZIRK_OK; }
    void onPluginDSPFreed(uint32_t) override {}
    ZIRK_RESULT stopSound(SoundI *) override { return ZIRK_OK; }
    ZIRK_RESULT getChannelsPlaying(int *, int *) override { return ZIRK_OK; }
    ZIRK_RESULT createSoundInternal(const char *, uint32_t, uint32_t, uint32_t, ZIRK_CREATESOUNDEXINFO *,
                                    SoundI **) override
    {
        return ZIRK_ERR_NOT_BUILT;
    }
    ZIRK_RESULT createDiskFile(const char *, const ZIRK_CREATESOUNDEXINFO *, File **, bool *) override
    {
        return ZIRK_ERR_NOT_BUILT;
    }
    ZIRK_RESULT update() override { return flushDSPReleaseList(); }
    ZIRK_RESULT update3DReverbs() override { return ZIRK_OK; }
    ZIRK_RESULT updateRecordings() override { return ZIRK_OK; }
    ZIRK_RESULT detachChannelGroupFromPort(ChannelGroupI *) override { return ZIRK_OK; }
    ZIRK_RESULT getFFT(int, FFT **) override { return ZIRK_ERR_NOT_BUILT; }
    ZIRK_RESULT getHeadUnit(DSPI **) override { return ZIRK_ERR_NOT_BUILT; }
    ZIRK_RESULT notifyMixStage(int) override { return ZIRK_OK; }
    void passGraphToProfiler(DSPI *) override {}

private:
    // The signal that a unit made by source() plays.
    struct SourceSignal
    {
        Signal signal;
        size_t position = 0; // index of the next sample in `signal.samples`
    };

    // False if the test has already released the unit.
    static bool isAlive(DSPI *unit)
    {
        DSPI *valid = nullptr;
        return DSPI::validate(unit, &valid, nullptr) == ZIRK_OK;
    }

    // The process callback of the units that source() makes.
    static ZIRK_RESULT play(ZIRK_DSP_STATE *state, unsigned int length, const ZIRK_DSP_BUFFER_ARRAY *,
                            ZIRK_DSP_BUFFER_ARRAY *out, bool, ZIRK_DSP_PROCESS_OPERATION operation)
    {
        SourceSignal &sourceSignal = *static_cast<SourceSignal *>(static_cast<void *>(DSPI::from(state)->mUserData));
        const std::vector<float> &samples = sourceSignal.signal.samples;
        if (operation == ZIRK_DSP_PROCESS_QUERY)
        {
            out->buffernumchannels[0] = sourceSignal.signal.channels;
            out->speakermode = speakerModeFromChannels(sourceSignal.signal.channels);
            return sourceSignal.position < samples.size() ? ZIRK_OK : ZIRK_ERR_DSP_SILENCE;
        }
        for (size_t i = 0; i < size_t(length) * sourceSignal.signal.channels; ++i, ++sourceSignal.position)
            out->buffers[0][i] = sourceSignal.position < samples.size() ? samples[sourceSignal.position] : 0.0f;
        return ZIRK_OK;
    }

    ConnectionPool mConnections;
    std::list<DSPI *> mUnits;
    std::list<ZIRK_DSP_DESCRIPTION> mDescriptions;
    std::list<SourceSignal> mSourceSignals;
};
