// Routes channel groups to output ports. Groups that feed the same port share one unit, the port head. The port head is
// connected to the master group at level 0, so that the graph runs it in every block without adding it to the main mix.
#include "channel/channelgroupi.h"
#include "dsp/dsp_connectioni.h"
#include "dsp/dsp_fader.h"
#include "output/dsp_porthead.h"
#include "output/output.h"
#include "runtime/firstfailure.h"
#include "system/systemi.h"

// Sets the level at which the group feeds its parent.
static ZIRK_RESULT setLevelToParent(ChannelGroupI *group, float level)
{
    // The connection through which the group feeds its parent. Normally the engine has made this connection. If the
    // host has replaced it, this is the host's connection.
    DSPConnectionI *feed = nullptr;
    int count = 0;
    ZIRK_TRY(group->mDSPHead->getNumOutputs(count));
    for (int i = 0; i < count; ++i)
    {
        DSPI *output = nullptr;
        DSPConnectionI *connection = nullptr;
        ZIRK_TRY(group->mDSPHead->getOutput(i, &output, &connection));
        if (output == group->mChannelGroupParent->mDSPTail && (!feed || connection->isInTree()))
            feed = connection;
    }
    return feed ? feed->setMix(level) : ZIRK_OK;
}

static OutputPort *findPort(SystemCore *system, ZIRK_PORT_TYPE type, uint64_t index)
{
    for (OutputPort *port : system->mPortList)
        if (port->portType == type && port->portIndex == index)
            return port;
    return nullptr;
}

// Creates a port that no group uses yet, and opens it on the output if the output plays.
ZIRK_RESULT SystemI::openPort(ZIRK_PORT_TYPE type, uint64_t index, OutputPort **port)
{
    Owned<OutputPort> created = make<OutputPort>();
    ZIRK_REQUIRE(created, ZIRK_ERR_NO_MEMORY);
    created->portType = type;
    created->portIndex = index;
    DSPRegistration registration = *ZIRK_PortHead_GetDescription();
    registration.mName = "Output Port Head";
    ZIRK_TRY(createDSP(&registration, nullptr, &created->head));

    DSPConnectionI *connection = nullptr;
    // The port head feeds the master fader, because the master fader is never removed from the graph.
    ZIRK_RESULT result = mMasterChannelGroup->mFader->addInput(created->head, &connection);
    if (result == ZIRK_OK)
        result = connection->setMix(0.0f);
    // The device may take long to open, and the main mix keeps playing meanwhile. If the device already asks for this
    // port's signal, that request waits until mIsOpeningPort is false.
    mIsOpeningPort = true;
    if (result == ZIRK_OK && mOutput->isStarted())
        result = mOutput->openport(created.get());
    {
        const SystemCrit portsLock{this, CRIT_PORTS};
        if (result == ZIRK_OK)
            result = mPortList.pushBack(created.get());
        mIsOpeningPort = false;
    }
    if (result != ZIRK_OK)
        created->head->release();
    ZIRK_TRY(result);
    *port = created.release();
    return ZIRK_OK;
}

// Closes a port unless other groups still use it. Must be called when a group no longer uses the port.
ZIRK_RESULT SystemI::releasePort(OutputPort *port)
{
    if (--port->references > 0)
        return ZIRK_OK;
    FirstFailure result;
    result.note(mOutput->closeport(port));
    {
        SystemCrit portsLock{this, CRIT_PORTS};
        IntrusiveList<OutputPort>::unlink(port);
    }
    const Owned<OutputPort> freedPort(port);
    result.note(Output::disconnectPort(port));
    result.note(port->head->release());
    return result;
}

ZIRK_RESULT SystemI::attachChannelGroupToPort(ZIRK_PORT_TYPE portType, uint64_t portIndex, ChannelGroupI *channelgroup,
                                              bool passThru)
{
    ZIRK_REQUIRE(channelgroup && !channelgroup->mPort && channelgroup->mChannelGroupParent, ZIRK_ERR_BAD_ARGUMENT);
    ZIRK_REQUIRE(mOutput && mOutput->mDescription.openport, ZIRK_ERR_NOT_SUPPORTED);
    OutputPort *port = findPort(this, portType, portIndex);
    if (!port)
        ZIRK_TRY(openPort(portType, portIndex, &port));
    ++port->references;

    // Connects the group to the port, and mutes its connection to the parent group unless `passThru` is true. Because
    // of the lock, both changes reach the mixer in the same block. So a group that is already playing crossfades from
    // its parent to the port.
    SystemCrit lock(this, CRIT_DSP_QUEUE);
    DSPConnectionI *feed = nullptr;
    ZIRK_RESULT result = port->head->addInputInTree(channelgroup->mDSPHead, &feed, ZIRK_DSPCONNECTION_TYPE_SEND);
    if (result == ZIRK_OK)
    {
        if (!passThru)
            result = setLevelToParent(channelgroup, 0.0f);
        if (result != ZIRK_OK)
            port->head->disconnectFrom(channelgroup->mDSPHead);
    }
    lock.leave();
    if (result != ZIRK_OK)
        releasePort(port);
    ZIRK_TRY(result);
    channelgroup->mPort = port;
    channelgroup->mPortPassThrough = passThru;
    return ZIRK_OK;
}

ZIRK_RESULT SystemI::detachChannelGroupFromPort(ChannelGroupI *channelgroup)
{
    ZIRK_REQUIRE(channelgroup && channelgroup->mPort, ZIRK_ERR_BAD_ARGUMENT);
    OutputPort *port = std::exchange(channelgroup->mPort, nullptr);
    const bool passThrough = std::exchange(channelgroup->mPortPassThrough, false);
    {
        const SystemCrit lock(this, CRIT_DSP_QUEUE); // so that both changes reach the mixer in the same block
        ZIRK_TRY(port->head->disconnectFrom(channelgroup->mDSPHead));
        if (!passThrough)
            ZIRK_TRY(setLevelToParent(channelgroup, 1.0f));
    }
    return releasePort(port);
}
