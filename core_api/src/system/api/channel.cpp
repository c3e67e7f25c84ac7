// The exported methods that only channels have. If the handle is no longer valid, getters set their results to 0.
#include "system/api/call.h"

using namespace ZIRK;

// clang-format off
ZIRK_RESULT Channel::setFrequency(float frequency) { return call<&ChannelI::setFrequency>(this, frequency); }
ZIRK_RESULT Channel::getFrequency(float *frequency) { return call<&ChannelI::getFrequency>(this, cleared(frequency)); }
ZIRK_RESULT Channel::setPriority(int priority) { return call<&ChannelI::setPriority>(this, priority); }
ZIRK_RESULT Channel::getPriority(int *priority)
{ return call<getMember<&ChannelI::mPriority>>(this, cleared(priority)); }
ZIRK_RESULT Channel::setPosition(unsigned int position, ZIRK_TIMEUNIT postype)
{ return call<&ChannelI::setPosition>(this, position, postype); }
ZIRK_RESULT Channel::getPosition(unsigned int *position, ZIRK_TIMEUNIT postype)
{ return call<&ChannelI::getPosition>(this, cleared(position), postype); }
ZIRK_RESULT Channel::setChannelGroup(ChannelGroup *channelgroup)
{ return call<&ChannelI::setChannelGroup>(this, channelgroup); }
ZIRK_RESULT Channel::getChannelGroup(ChannelGroup **channelgroup)
{ return call<&ChannelI::getChannelGroup>(this, cleared(channelgroup)); }
ZIRK_RESULT Channel::setLoopCount(int loopcount) { return call<&ChannelI::setLoopCount>(this, loopcount); }
ZIRK_RESULT Channel::getLoopCount(int *loopcount) { return call<&ChannelI::getLoopCount>(this, cleared(loopcount)); }
ZIRK_RESULT Channel::setLoopPoints(unsigned int loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int loopend,
                                   ZIRK_TIMEUNIT loopendtype)
{ return call<&ChannelI::setLoopPoints>(this, loopstart, loopstarttype, loopend, loopendtype); }
ZIRK_RESULT Channel::getLoopPoints(unsigned int *loopstart, ZIRK_TIMEUNIT loopstarttype, unsigned int *loopend,
                                   ZIRK_TIMEUNIT loopendtype)
{ return call<&ChannelI::getLoopPoints>(this, cleared(loopstart), loopstarttype, cleared(loopend), loopendtype); }
ZIRK_RESULT Channel::isVirtual(bool *isvirtual) { return call<&ChannelI::isVirtual>(this, cleared(isvirtual)); }
ZIRK_RESULT Channel::getCurrentSound(Sound **sound) { return call<&ChannelI::getCurrentSound>(this, cleared(sound)); }
ZIRK_RESULT Channel::getIndex(int *index) { return call<&ChannelI::getIndex>(this, cleared(index)); }
