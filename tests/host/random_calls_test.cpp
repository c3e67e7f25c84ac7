// Whatever a host calls, in whatever order and with whatever values, the library answers and goes on.
#include "host.h"
#include "support/stress.h"

#include <atomic>
#include <cmath>
#include <random>

namespace
{
std::mt19937 gRandom;

// The host's heap, which sometimes has nothing left.
std::atomic<bool> gScarce;
void *allocate(unsigned int size, ZIRK_MEMORY_TYPE, const char *)
{
    static std::atomic<unsigned> requests;
    return gScarce && ++requests * 2654435769u >> 25 == 0 ? nullptr : std::malloc(size); // one in 128
}
void release(void *memory, ZIRK_MEMORY_TYPE, const char *)
{
    std::free(memory);
}

class RandomCalls : public Host
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(ZIRK_Memory_Initialize(nullptr, 0, allocate, nullptr, ::release, 0xFFFFFFFF), ZIRK_OK);
        Host::SetUp();
    }
    void TearDown() override
    {
        Host::TearDown();
        EXPECT_EQ(ZIRK_Memory_Initialize(nullptr, 0, nullptr, nullptr, nullptr, 0xFFFFFFFF), ZIRK_OK);
    }
    void live(bool scarce);
};

template <class T, size_t N> T pick(const T (&values)[N])
{
    return values[gRandom() % N];
}

// All objects of a class that calls have given, gone ones too.
template <class T> std::vector<T *> gObjects;

// What a pointer parameter points to: room enough for every size that number() can give.
using Room = float[1 << 18];
Room gRooms[12];
size_t gNextRoom;

template <class T> T number()
{
    if constexpr (std::is_same_v<T, bool>)
        return gRandom() % 2;
    else if constexpr (std::is_floating_point_v<T>)
        return gRandom() % 4 ? T(gRandom() % 1001) / 500
                             : pick<T>({0, 1, -1, 90, 360, 1000, 48000, -1e30f, 1e30f, 1e-40f, NAN, INFINITY});
    else
        return gRandom() % 4 ? T(gRandom() % 8) : pick<T>({T(-1), T(8), T(31), T(32), T(33), T(100), T(4096)});
}

template <class T> constexpr bool isObject = false;
template <> constexpr bool isObject<ZIRK::Sound> = true;
template <> constexpr bool isObject<ZIRK::Channel> = true;
template <> constexpr bool isObject<ZIRK::ChannelGroup> = true;
template <> constexpr bool isObject<ZIRK::SoundGroup> = true;
template <> constexpr bool isObject<ZIRK::DSP> = true;
template <> constexpr bool isObject<ZIRK::DSPConnection> = true;
template <> constexpr bool isObject<ZIRK::Geometry> = true;
template <> constexpr bool isObject<ZIRK::Reverb3D> = true;

template <class T> T *object() // mostly a new one
{
    const std::vector<T *> &objects = gObjects<T>;
    const size_t from = gRandom() % 8 && objects.size() > 32 ? objects.size() - 32 : 0;
    return objects.empty() ? nullptr : objects[from + gRandom() % (objects.size() - from)];
}
template <> ZIRK::ChannelControl *object()
{
    return gRandom() % 2 ? static_cast<ZIRK::ChannelControl *>(object<ZIRK::Channel>()) : object<ZIRK::ChannelGroup>();
}

// An argument of any type, and what there is to keep after the call.
template <class T> struct Argument
{
    T value = number<T>();
};
template <class T> struct Argument<T *>
{
    Argument()
    {
        if constexpr (isObject<T>)
            value = gRandom() % 16 ? object<T>() : nullptr;
        else if (gRandom() % 16)
        {
            Room &room = gRooms[gNextRoom++ % std::size(gRooms)];
            for (int i = 0; i < 64; ++i)
                room[i] = std::is_same_v<std::remove_const_t<T>, char> ? 0 : number<float>();
            value = reinterpret_cast<T *>(room);
        }
    }
    T *value = nullptr;
};
template <class T> struct Argument<T **>
{
    ~Argument()
    {
        if constexpr (isObject<T>)
            if (given)
                gObjects<T>.push_back(given);
    }
    T *given = nullptr;
    T **value = &given;
};

template <class T, class... Types> ZIRK_RESULT call(T *object, ZIRK_RESULT (T::*method)(Types...))
{
    return std::apply([&](const auto &...arguments) { return (object->*method)(arguments.value...); },
                      std::tuple<Argument<Types>...>());
}

struct Call
{
    const char *name;
    ZIRK_RESULT (*make)(ZIRK::System *system);
};

template <auto method, class T> ZIRK_RESULT make(ZIRK::System *system)
{
    if constexpr (std::is_same_v<T, ZIRK::System>)
        return call(system, method);
    else
        return call(object<T>(), method);
}

// clang-format off
#define CALL(type, method) {#type "::" #method, make<&ZIRK::type::method, ZIRK::type>}
const Call kCalls[] = {
    CALL(System, update), CALL(System, getVersion), CALL(System, getOutput), CALL(System, getOutputByPlugin),
    CALL(System, getOutputHandle), CALL(System, getNumDrivers), CALL(System, getDriverInfo), CALL(System, getDriver),
    CALL(System, setSoftwareChannels), CALL(System, getSoftwareChannels), CALL(System, setSoftwareFormat),
    CALL(System, getSoftwareFormat), CALL(System, setDSPBufferSize), CALL(System, getDSPBufferSize),
    CALL(System, setStreamBufferSize), CALL(System, getStreamBufferSize), CALL(System, setAdvancedSettings),
    CALL(System, getAdvancedSettings), CALL(System, setNetworkProxy), CALL(System, getNetworkProxy),
    CALL(System, setNetworkTimeout), CALL(System, getNetworkTimeout),
    CALL(System, getUserData), CALL(System, getCPUUsage), CALL(System, getFileUsage), CALL(System, getChannelsPlaying),
    CALL(System, getNumNestedPlugins), CALL(System, getNestedPlugin), CALL(System, getNumPlugins),
    CALL(System, getPluginHandle), CALL(System, getPluginInfo), CALL(System, getDSPInfoByPlugin),
    CALL(System, createDSPByPlugin), CALL(System, createDSPByType),
    CALL(System, getDSPInfoByType), CALL(System, createDSPConnection), CALL(System, createChannelGroup),
    CALL(System, createSoundGroup), CALL(System, createReverb3D), CALL(System, createGeometry), CALL(System, playSound),
    CALL(System, playDSP), CALL(System, getChannel), CALL(System, getMasterChannelGroup),
    CALL(System, getMasterSoundGroup), CALL(System, attachChannelGroupToPort), CALL(System, detachChannelGroupFromPort),
    CALL(System, set3DSettings), CALL(System, get3DSettings), CALL(System, set3DNumListeners),
    CALL(System, get3DNumListeners), CALL(System, set3DListenerAttributes), CALL(System, get3DListenerAttributes),
    CALL(System, setReverbProperties), CALL(System, getReverbProperties), CALL(System, setGeometrySettings),
    CALL(System, getGeometrySettings), CALL(System, getGeometryOcclusion), CALL(System, setSpeakerPosition),
    CALL(System, getSpeakerPosition), CALL(System, getSpeakerModeChannels), CALL(System, getDefaultMixMatrix),
    CALL(System, getRecordNumDrivers), CALL(System, getRecordDriverInfo), CALL(System, getRecordPosition),
    CALL(System, recordStop), CALL(System, isRecording),
    CALL(Sound, release), CALL(Sound, setDefaults), CALL(Sound, getDefaults), CALL(Sound, set3DMinMaxDistance),
    CALL(Sound, get3DMinMaxDistance), CALL(Sound, set3DConeSettings), CALL(Sound, get3DConeSettings),
    CALL(Sound, set3DCustomRolloff), CALL(Sound, get3DCustomRolloff), CALL(Sound, getSubSound),
    CALL(Sound, getSubSoundParent), CALL(Sound, getNumSubSounds), CALL(Sound, getName), CALL(Sound, getLength),
    CALL(Sound, getFormat), CALL(Sound, getNumTags), CALL(Sound, getTag), CALL(Sound, getOpenState),
    CALL(Sound, seekData), CALL(Sound, setSoundGroup), CALL(Sound, getSoundGroup), CALL(Sound, getNumSyncPoints),
    CALL(Sound, getSyncPoint), CALL(Sound, getSyncPointInfo), CALL(Sound, addSyncPoint), CALL(Sound, deleteSyncPoint),
    CALL(Sound, setMode), CALL(Sound, getMode), CALL(Sound, setLoopCount), CALL(Sound, getLoopCount),
    CALL(Sound, setLoopPoints), CALL(Sound, getLoopPoints), CALL(Sound, getMusicNumChannels),
    CALL(Sound, setMusicChannelVolume), CALL(Sound, getMusicChannelVolume), CALL(Sound, setMusicSpeed),
    CALL(Sound, getMusicSpeed), CALL(Sound, setUserData), CALL(Sound, getUserData),
    CALL(ChannelControl, getSystemObject), CALL(ChannelControl, stop), CALL(ChannelControl, setPaused),
    CALL(ChannelControl, getPaused), CALL(ChannelControl, setVolume), CALL(ChannelControl, getVolume),
    CALL(ChannelControl, setVolumeRamp), CALL(ChannelControl, getVolumeRamp), CALL(ChannelControl, getAudibility),
    CALL(ChannelControl, setPitch), CALL(ChannelControl, getPitch), CALL(ChannelControl, setMute),
    CALL(ChannelControl, getMute), CALL(ChannelControl, setReverbProperties), CALL(ChannelControl, getReverbProperties),
    CALL(ChannelControl, setLowPassGain), CALL(ChannelControl, getLowPassGain), CALL(ChannelControl, setMode),
    CALL(ChannelControl, getMode), CALL(ChannelControl, isPlaying), CALL(ChannelControl, setPan),
    CALL(ChannelControl, setMixLevelsOutput), CALL(ChannelControl, setMixLevelsInput),
    CALL(ChannelControl, setMixMatrix), CALL(ChannelControl, getMixMatrix), CALL(ChannelControl, getDSPClock),
    CALL(ChannelControl, setDelay), CALL(ChannelControl, getDelay), CALL(ChannelControl, addFadePoint),
    CALL(ChannelControl, setFadePointRamp), CALL(ChannelControl, removeFadePoints), CALL(ChannelControl, getFadePoints),
    CALL(ChannelControl, addDSP), CALL(ChannelControl, removeDSP), CALL(ChannelControl, getDSP),
    CALL(ChannelControl, getNumDSPs), CALL(ChannelControl, setDSPIndex), CALL(ChannelControl, getDSPIndex),
    CALL(ChannelControl, set3DAttributes), CALL(ChannelControl, get3DAttributes),
    CALL(ChannelControl, set3DMinMaxDistance), CALL(ChannelControl, get3DMinMaxDistance),
    CALL(ChannelControl, set3DConeSettings), CALL(ChannelControl, get3DConeSettings),
    CALL(ChannelControl, set3DConeOrientation), CALL(ChannelControl, get3DConeOrientation),
    CALL(ChannelControl, set3DCustomRolloff), CALL(ChannelControl, get3DCustomRolloff),
    CALL(ChannelControl, set3DOcclusion), CALL(ChannelControl, get3DOcclusion), CALL(ChannelControl, set3DSpread),
    CALL(ChannelControl, get3DSpread), CALL(ChannelControl, set3DLevel), CALL(ChannelControl, get3DLevel),
    CALL(ChannelControl, set3DDopplerLevel), CALL(ChannelControl, get3DDopplerLevel),
    CALL(ChannelControl, set3DDistanceFilter), CALL(ChannelControl, get3DDistanceFilter),
    CALL(ChannelControl, setUserData), CALL(ChannelControl, getUserData),
    CALL(Channel, setFrequency), CALL(Channel, getFrequency), CALL(Channel, setPriority), CALL(Channel, getPriority),
    CALL(Channel, setPosition), CALL(Channel, getPosition), CALL(Channel, setChannelGroup),
    CALL(Channel, getChannelGroup), CALL(Channel, setLoopCount), CALL(Channel, getLoopCount),
    CALL(Channel, setLoopPoints), CALL(Channel, getLoopPoints), CALL(Channel, isVirtual),
    CALL(Channel, getCurrentSound), CALL(Channel, getIndex),
    CALL(ChannelGroup, release), CALL(ChannelGroup, addGroup), CALL(ChannelGroup, getNumGroups),
    CALL(ChannelGroup, getGroup), CALL(ChannelGroup, getParentGroup), CALL(ChannelGroup, getName),
    CALL(ChannelGroup, getNumChannels), CALL(ChannelGroup, getChannel),
    CALL(SoundGroup, release), CALL(SoundGroup, getSystemObject), CALL(SoundGroup, setMaxAudible),
    CALL(SoundGroup, getMaxAudible), CALL(SoundGroup, setMaxAudibleBehavior), CALL(SoundGroup, getMaxAudibleBehavior),
    CALL(SoundGroup, setMuteFadeSpeed), CALL(SoundGroup, getMuteFadeSpeed), CALL(SoundGroup, setVolume),
    CALL(SoundGroup, getVolume), CALL(SoundGroup, stop), CALL(SoundGroup, getName), CALL(SoundGroup, getNumSounds),
    CALL(SoundGroup, getSound), CALL(SoundGroup, getNumPlaying), CALL(SoundGroup, setUserData),
    CALL(SoundGroup, getUserData),
    CALL(DSP, release), CALL(DSP, getSystemObject), CALL(DSP, addInput), CALL(DSP, addInputPreallocated),
    CALL(DSP, disconnectFrom), CALL(DSP, disconnectAll), CALL(DSP, getNumInputs), CALL(DSP, getNumOutputs),
    CALL(DSP, getInput), CALL(DSP, getOutput), CALL(DSP, setActive), CALL(DSP, getActive), CALL(DSP, setBypass),
    CALL(DSP, getBypass), CALL(DSP, setWetDryMix), CALL(DSP, getWetDryMix), CALL(DSP, setChannelFormat),
    CALL(DSP, getChannelFormat), CALL(DSP, getOutputChannelFormat), CALL(DSP, reset), CALL(DSP, setParameterFloat),
    CALL(DSP, setParameterInt), CALL(DSP, setParameterBool), CALL(DSP, getParameterFloat), CALL(DSP, getParameterInt),
    CALL(DSP, getParameterBool), CALL(DSP, getParameterData), CALL(DSP, getNumParameters), CALL(DSP, getParameterInfo),
    CALL(DSP, getDataParameterIndex), CALL(DSP, getInfo), CALL(DSP, getType), CALL(DSP, getIdle),
    CALL(DSP, setUserData), CALL(DSP, getUserData), CALL(DSP, setMeteringEnabled), CALL(DSP, getMeteringEnabled),
    CALL(DSP, getMeteringInfo), CALL(DSP, getCPUUsage),
    CALL(DSPConnection, getInput), CALL(DSPConnection, getOutput), CALL(DSPConnection, setMix),
    CALL(DSPConnection, getMix), CALL(DSPConnection, setMixMatrix), CALL(DSPConnection, getMixMatrix),
    CALL(DSPConnection, getType), CALL(DSPConnection, setUserData), CALL(DSPConnection, getUserData),
    CALL(Geometry, release), CALL(Geometry, getNumPolygons), CALL(Geometry, getMaxPolygons),
    CALL(Geometry, getPolygonNumVertices), CALL(Geometry, setPolygonVertex), CALL(Geometry, getPolygonVertex),
    CALL(Geometry, setPolygonAttributes), CALL(Geometry, getPolygonAttributes), CALL(Geometry, setActive),
    CALL(Geometry, getActive), CALL(Geometry, setRotation), CALL(Geometry, getRotation), CALL(Geometry, setPosition),
    CALL(Geometry, getPosition), CALL(Geometry, setScale), CALL(Geometry, getScale), CALL(Geometry, setUserData),
    CALL(Geometry, getUserData),
    CALL(Reverb3D, release), CALL(Reverb3D, set3DAttributes), CALL(Reverb3D, get3DAttributes),
    CALL(Reverb3D, setProperties), CALL(Reverb3D, getProperties), CALL(Reverb3D, setActive), CALL(Reverb3D, getActive),
    CALL(Reverb3D, setUserData), CALL(Reverb3D, getUserData),
};
// clang-format on
} // namespace

static void makeCalls(ZIRK::System *system, int count)
{
    for (int i = 0; i < count; ++i)
    {
        const Call &call = pick(kCalls);
        const ZIRK_RESULT result = call.make(system);
        ASSERT_TRUE(result >= ZIRK_OK && result <= ZIRK_ERR_TOO_LONG) << call.name;
    }
}

template <class T> static void releaseAll()
{
    for (T *each : gObjects<T>)
    {
        const ZIRK_RESULT result = each->release();
        EXPECT_TRUE(result == ZIRK_OK || result == ZIRK_ERR_BAD_HANDLE || result == ZIRK_ERR_DSP_SYSTEM_OWNED)
            << result;
    }
    const size_t old = gObjects<T>.size() - std::min<size_t>(gObjects<T>.size(), 100); // some stay for the next life
    gObjects<T>.erase(gObjects<T>.begin(), gObjects<T>.begin() + old);
}

// From init to close.
void RandomCalls::live(bool scarce)
{
    reports.clear();
    makeCalls(system, 300); // with what is left from before
    init();
    for (int i = 0; i < 100; ++i)
    {
        gObjects<ZIRK::Sound>.push_back(sound(4800, 16384, pick<ZIRK_MODE>({ZIRK_2D, ZIRK_3D, ZIRK_LOOP_NORMAL})));
        gScarce = scarce;
        makeCalls(system, 50);
        gScarce = false;
    }
    for (ZIRK::ChannelGroup *group : gObjects<ZIRK::ChannelGroup>)
        group->removeDSP(nullptr);
    for (ZIRK::Channel *channel : gObjects<ZIRK::Channel>)
        channel->stop();
    releaseAll<ZIRK::ChannelGroup>();
    releaseAll<ZIRK::SoundGroup>();
    releaseAll<ZIRK::Sound>();
    releaseAll<ZIRK::DSP>();
    releaseAll<ZIRK::Geometry>();
    releaseAll<ZIRK::Reverb3D>();
    ASSERT_EQ(system->update(), ZIRK_OK);
    ASSERT_EQ(system->close(), ZIRK_OK);
}

TEST_F(RandomCalls, AreAllAnswered)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(unsigned(seed));
        live(false);
    }
}

TEST_F(RandomCalls, MayFindNoMemory)
{
    for (const int seed : Seeds(10))
    {
        SCOPED_TRACE(seed);
        gRandom.seed(unsigned(seed));
        live(true);
    }
}
