// The exported methods that only channel groups have.
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT ChannelGroup::release() { return call<&ChannelGroupI::release>(this); }
ZIRK_RESULT ChannelGroup::addGroup(ChannelGroup *group, bool propagatedspclock, DSPConnection **connection)
{ return call<&ChannelGroupI::addGroup>(this, group, propagatedspclock, hidden(connection)); }
ZIRK_RESULT ChannelGroup::getNumGroups(int *numgroups) { return call<&ChannelGroupI::getNumGroups>(this, numgroups); }
ZIRK_RESULT ChannelGroup::getGroup(int index, ChannelGroup **group)
{ return call<&ChannelGroupI::getGroup>(this, index, group); }
ZIRK_RESULT ChannelGroup::getParentGroup(ChannelGroup **group)
{ return call<&ChannelGroupI::getParentGroup>(this, group); }
ZIRK_RESULT ChannelGroup::getName(char *name, int namelen)
{ return call<&ChannelGroupI::getName>(this, name, namelen); }
ZIRK_RESULT ChannelGroup::getNumChannels(int *numchannels)
{ return call<getMember<&ChannelGroupI::mNumChannels>>(this, numchannels); }
ZIRK_RESULT ChannelGroup::getChannel(int index, Channel **channel)
{ return call<&ChannelGroupI::getChannel>(this, index, channel); }
