// The packet is a list of objects: events, buses, and the engine's channels and channel groups on which these play.
// Each entry refers to its parent, the object to which it belongs.
#include "monitor/profile_quoringroups.h"
#include "channel/channeli.h"
#include "instrument/playlist.h"
#include "manager/manager.h"
#include "playback/bus.h"
#include "runtime/strings.h"

#include <cstring>

constexpr uint32_t kInitialEntryCapacity = 300;
constexpr uint32_t kEventPrefixLength = 7; // "event:/"
constexpr uint32_t kBusPrefixLength = 5;   // "bus:/"

// An entry of the list in the format of the packet.
struct [[gnu::packed]] ProfileQuorinGroups::Entry
{
    uint64_t object;                  // address of the object, by which tools recognise it
    uint64_t parent;                  // address of the parent, to which the object belongs; 0: no parent
    uint8_t model[sizeof(ZIRK_GUID)]; // ID of the event or bus; zero for a channel or channel group
    uint32_t unused;
    char name[256];
    uint32_t padding;

    // Joins the parts to a name. Cuts off the end of the name if it is too long.
    void setName(std::initializer_list<const char *> parts)
    {
        int length = 0;
        for (const char *part : parts)
            while (*part && length < int(sizeof name) - 1)
                name[length++] = *part++;
    }
};

// --- The list

// Returns null if there is not enough memory. Then the list is incomplete.
ProfileQuorinGroups::Entry *ProfileQuorinGroups::add(const void *object, const void *parent, const ZIRK_GUID &modelID)
{
    static_assert(sizeof(Entry) == 296);
    if (mCount == mCapacity)
    {
        const uint32_t capacity = std::max(kInitialEntryCapacity, mCapacity * 2);
        void *const grown =
            MemPool::global().realloc(mPacket.get(), sizeof(ProfilePacketHeader) + uint64_t(capacity) * sizeof(Entry));
        if (!grown)
            return nullptr;
        static_cast<void>(mPacket.release());
        mPacket.reset(static_cast<uint8_t *>(grown));
        mCapacity = capacity;
    }
    auto *const entry = reinterpret_cast<Entry *>(mPacket.get() + sizeof(ProfilePacketHeader)) + mCount++;
    *entry = {.object = uint64_t(object), .parent = uint64_t(parent)};
    memcpy(entry->model, &modelID, sizeof entry->model);
    return entry;
}

// Returns -1 if the audibility is unknown.
static float audibilityOf(ChannelControlI *control)
{
    float audibility = -1;
    return control && control->getAudibility(&audibility) == ZIRK_OK ? audibility : -1;
}

void ProfileQuorinGroups::addBus(BusInstance &bus)
{
    static constexpr const char *kBusKinds[] = {"Input", "Group", "Return", "Master", "Port"};
    const BusModel &model = bus.busModel();
    Entry *const entry = add(&bus, nullptr, model.mID);
    if (!entry)
        return;
    const bool isGlobal = model.isGlobal() || !bus.event();
    const char *const path = pathOf(isGlobal ? model.mID : bus.event()->eventModel().mID);
    const uint32_t prefixLength = isGlobal ? kBusPrefixLength : kEventPrefixLength;
    const bool hasPath = ZIRK_strlen(path) > prefixLength;
    auto *const channelGroup = reinterpret_cast<ChannelControlI *>(bus.channelGroup());
    char audibility[16] = "";
    if (mShowsAudibility && channelGroup)
        ZIRK_snprintf(audibility, sizeof audibility, " [%.3f]", double(audibilityOf(channelGroup)));
    entry->setName({isGlobal ? "Global " : "", kBusKinds[int(model.getBusType())], " Bus", hasPath ? ": " : "",
                    hasPath ? path + prefixLength : "", audibility});
    if (channelGroup)
        add(channelGroup, &bus);
}

// Adds an event, the channels on which its instruments play, and its nested events.
void ProfileQuorinGroups::addEvent(EventInstance &event, const EventInstance *parent)
{
    const ZIRK_GUID &modelID = event.eventModel().mID;
    Entry *const entry = add(&event, parent, modelID);
    if (!entry)
        return;
    const char *const path = pathOf(modelID);
    const bool hasPath = ZIRK_strlen(path) > kEventPrefixLength;
    entry->setName({"Event", hasPath ? ": " : "", hasPath ? path + kEventPrefixLength : ""});
    addInstruments(event.triggers().triggered(), event);
    addInstruments(event.triggers().timeLocked(), event);
    for (EventInstance *nested : event.mNestedEvents)
        addEvent(*nested, &event);
}

// Adds all channels on which instruments of the event play. Entries of playlists are listed directly under the event,
// too.
void ProfileQuorinGroups::addInstruments(InstrumentInstanceManager &instruments, const EventInstance &event)
{
    for (InstrumentInstance *instrument : instruments.instances())
    {
        ChannelI *channel;
        if (ZIRK::Channel *const handle = instrument->channel();
            handle && ChannelI::validate(handle, &channel, nullptr) == ZIRK_OK)
            if (Entry *const entry = add(static_cast<ChannelControlI *>(channel), &event))
            {
                char audibility[16] = "";
                if (mShowsAudibility)
                    ZIRK_snprintf(audibility, sizeof audibility, " [%.3f]", double(audibilityOf(channel)));
                entry->setName({"Instrument", audibility});
            }
        if (PlaylistInstrumentInstance *const playlist = instrument->asPlaylist())
            addInstruments(playlist->children(), event);
    }
}

// Returns the path of a model, or "" if no loaded bank contains the path.
const char *ProfileQuorinGroups::pathOf(const ZIRK_GUID &modelID)
{
    if (const auto cached = mPathIndices.find(modelID); cached.isValid())
        return mPaths[cached->value].text;
    Path path;
    const AsyncManager::EngineAndApiLockScope lock(*mManager.mAsyncManager);
    const ZIRK_RESULT result = mManager.lookupPath(modelID, path.text, sizeof path.text, nullptr);
    const bool isKnown = result == ZIRK_OK || result == ZIRK_ERR_TEXT_CUT;
    if (!isKnown || mPaths.pushBack(path) != ZIRK_OK || mPathIndices.insert(modelID, mPaths.count() - 1) != ZIRK_OK)
        return "";
    return mPaths.last().text;
}

// --- Called by Profile, the engine's connection to the tools

ZIRK_RESULT ProfileQuorinGroups::writePackets(ProfilePacketWriter &writer)
{
    mCount = 0;
    PlaybackSystem &playback = *mManager.mPlayback;
    for (const auto *buses : {&playback.mGlobalBuses, &playback.mInputBuses, &playback.mEventBuses})
        for (BusInstance *bus : *buses)
            addBus(*bus);
    playback.eachContainer(
        [this](EventContainer &container)
        {
            for (EventInstance *event : container.mInstances)
                if (!event->parentEvent())
                    addEvent(*event, nullptr);
        });
    if (!mPacket)
        return ZIRK_OK;
    auto *const header = reinterpret_cast<ProfilePacketHeader *>(mPacket.get());
    *header = {.size = uint32_t(sizeof *header + mCount * sizeof(Entry)), .type = getDataType()};
    return writer.writePacket(header);
}

ZIRK_RESULT ProfileQuorinGroups::readPacket(const ProfilePacketHeader *packet, ProfileClient *)
{
    if (packet->subtype != 1) // 1: a command, as text
        return ZIRK_OK;
    char text[20] = {};
    memcpy(text, packet + 1, std::min<size_t>(packet->size - sizeof *packet, sizeof text - 1));
    if (ZIRK_stricmp(text, "Show Audibility") == 0)
        mShowsAudibility = true;
    else if (ZIRK_stricmp(text, "Show Off") == 0 || ZIRK_stricmp(text, "Show None") == 0)
        mShowsAudibility = false;
    return ZIRK_OK;
}

// Deletes the stored paths, because other banks may be loaded when the next tool connects.
ZIRK_RESULT ProfileQuorinGroups::clientDisconnected(ProfileClient *)
{
    mPathIndices.clear();
    return mPaths.clear();
}
