// Loads a capture, and answers the host's questions about its commands and frames.
#include "capture/asynccommandplayback.h"

#include "capture/asynccommandparser.h"
#include "command/markers.h"
#include "runtime/give.h"
#include "system/systemi.h"

static float secondsOf(uint64_t ticks)
{
    return float(double(ticks) / kTicksPerSecond);
}

// --- Loading

// Reads the file of a capture and adds its commands and frames to the replay.
class AsyncCommandPlayback::Loader
{
public:
    explicit Loader(AsyncCommandPlayback &replay) : mReplay(replay) {}
    ~Loader()
    {
        if (mFile)
            mFile->close();
    }

    ZIRK_RESULT open(const char *filename)
    {
        ::File *file = nullptr;
        bool isNetwork;
        ZIRK_TRY(mReplay.mManager.mEngine->createDiskFile(filename, nullptr, &file, &isNetwork));
        Owned<::File> openedFile(file);
        ZIRK_TRY(openedFile->open(filename, 0, 0, nullptr));
        mFile = std::move(openedFile);
        return ZIRK_OK;
    }

    // Reads the file in blocks, and parses all lines.
    ZIRK_RESULT readAll()
    {
        OwnedArray<char> buffer = makeArray<char>(kBlockSize);
        ZIRK_ASSERT_TEXT(buffer, "mBuffer", ZIRK_ERR_NO_MEMORY); // texts in the log must not change
        ZIRK_TRY(mParser.init());
        for (bool isLastBlock = false; !isLastBlock;)
        {
            uint32_t size = 0;
            const ZIRK_RESULT result = mFile->read(buffer.get(), 1, kBlockSize, &size);
            isLastBlock = result == ZIRK_ERR_FILE_EOF || size < kBlockSize;
            ZIRK_TRY(result == ZIRK_ERR_FILE_EOF ? ZIRK_OK : result);
            ZIRK_TRY(splitIntoLines(buffer.get(), buffer.get() + size));
        }
        return mLength > 0 ? parseCompleteLine() : ZIRK_OK;
    }

private:
    // Splits the next part of the file into lines. `text` may begin and end in the middle of a line.
    ZIRK_RESULT splitIntoLines(const char *text, const char *end)
    {
        while (text != end)
        {
            const void *lineFeed = std::memchr(text, '\n', size_t(end - text));
            const char *lineEnd = lineFeed ? static_cast<const char *>(lineFeed) : end;
            const size_t copiedLength = std::min(size_t(lineEnd - text), sizeof(mLine) - mLength);
            std::memcpy(mLine + mLength, text, copiedLength);
            mLength += copiedLength;
            if (!lineFeed)
                break;
            ZIRK_TRY(parseCompleteLine());
            text = lineEnd + 1;
        }
        return ZIRK_OK;
    }

    // Parses the text in mLine, which is a complete line now, and adds its command to the replay.
    ZIRK_RESULT parseCompleteLine()
    {
        ++mLineNumber;
        const size_t length = std::exchange(mLength, 0);
        if (length == sizeof(mLine))
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "load",
                     "Line %d is too long and has been skipped.\n", mLineNumber);
            return ZIRK_OK;
        }
        mLine[length] = 0;
        const char *name;
        QueuedCommand *command;
        const ZIRK_RESULT result = mParser.parse(mLine, &name, &command);
        if (result == ZIRK_ERR_TAG_MISSING || result == ZIRK_ERR_FORMAT)
        {
            ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPlayback", "load",
                     "Line %d is corrupted and has been skipped.\n", mLineNumber);
            return ZIRK_OK;
        }
        ZIRK_TRY(result);
        return command ? addCommand(name, *command) : ZIRK_OK;
    }

    // Adds the command to the replay. If an earlier command has returned the object that this command changes, the
    // entries of the two commands are connected.
    ZIRK_RESULT addCommand(const char *name, QueuedCommand &command)
    {
        const int commandIndex = mReplay.mCommandEntries.count();
        const ReplayRole role = command.type->role;
        if (role == ReplayRole::Version)
            ZIRK_TRY(checkVersion(Queued<VersionMarker>::commandIn(command)));
        if (role == ReplayRole::Frame)
            ZIRK_TRY(addFrame(commandIndex, Queued<FrameMarker>::commandIn(command).ticks));
        CommandEntry entry = {.name = name, .creatorIndex = kNone, .frame = mReplay.mFrames.count() - 1};
        if (command.type->kind > Kind::System)
            if (const auto found = mCreatorIndices.find(mapKeyOf(command.object)); found.isValid())
                entry.creatorIndex = found->value;
        if (const uint32_t *returnedHandle = command.type->returnedHandle(command))
            ZIRK_TRY(mCreatorIndices.forceInsert(mapKeyOf(*returnedHandle), commandIndex));
        if (entry.creatorIndex != kNone && role == ReplayRole::Release)
            mReplay.mCommandEntries[entry.creatorIndex].releaseIndex = commandIndex;
        entry.command = mReplay.mEmbeddedCommands.add(command);
        ZIRK_REQUIRE(entry.command, ZIRK_ERR_NO_MEMORY);
        return mReplay.mCommandEntries.pushBack(entry);
    }

    static ZIRK_RESULT checkVersion(const VersionMarker &version)
    {
        if (version.captureVersion <= VersionMarker::kNewestCaptureVersion)
            return ZIRK_OK;
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_ERROR, "AsyncCommandPlayback", "load",
                 "Command replay has unsupported version %u (zirk version %u)\n", uint32_t(version.captureVersion),
                 version.libraryVersion);
        return ZIRK_ERR_FILE_VERSION;
    }

    // `markerIndex` is the index of the FrameMarker, and `elapsedTicks` the time since the previous frame. The sum of
    // these times is limited, because it could overflow if the file is damaged.
    ZIRK_RESULT addFrame(int markerIndex, uint64_t elapsedTicks)
    {
        constexpr uint64_t kMaxTicks = uint64_t(1) << 60;
        const uint64_t previousTicks = mReplay.mFrames.isEmpty() ? 0 : mReplay.mFrames.last().ticks;
        return mReplay.mFrames.pushBack(
            {markerIndex, std::min(previousTicks + std::min(elapsedTicks, kMaxTicks), kMaxTicks)});
    }

    static constexpr uint32_t kBlockSize = 32768;
    AsyncCommandPlayback &mReplay;
    Owned<::File> mFile;
    CaptureParser mParser;
    // Key: mapKeyOf() of a handle; value: index of the last command that returned this handle.
    Map<uint32_t, int> mCreatorIndices;
    char mLine[kMaxLineLength + 1];
    size_t mLength = 0; // characters of mLine in use; if mLine is full, the line is too long
    int mLineNumber = 0;
};

ZIRK_RESULT AsyncCommandPlayback::load(const char *filename, uint32_t flags)
{
    ZIRK_ASSERT((flags & 0xFF000000) == 0, ZIRK_ERR_INTERNAL_FAULT);
    mFlags = flags;
    const uint32_t startMs = nowMs();
    Loader loader(*this);
    ZIRK_TRY(loader.open(filename));
    ZIRK_TRY(loader.readAll());
    ZIRK_LOG(ZIRK_DEBUG_LEVEL_LOG, "AsyncCommandPlayback", "load", "Loaded command replay in %.3f seconds\n",
             double(nowMs() - startMs) * 0.001);
    return ZIRK_OK;
}

// --- Getters for the host

ZIRK_RESULT AsyncCommandPlayback::getLength(float &length)
{
    length = mFrames.isEmpty() ? 0 : secondsOf(mFrames.last().ticks);
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::getCommandCount(int &count)
{
    count = mCommandEntries.count();
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::getCommand(int index, const CommandEntry **entry) const
{
    ZIRK_ASSERT_TEXT(isCommandIndex(index), "commandIndex >= 0 && commandIndex < mCommandEntries.count()",
                     ZIRK_ERR_BAD_ARGUMENT);
    *entry = &mCommandEntries[index];
    return ZIRK_OK;
}

// Returns the handle of the object that the command returned to the recorded host, or 0.
uint32_t AsyncCommandPlayback::returnedHandleOf(const CommandEntry &entry)
{
    const uint32_t *returnedHandle = entry.command->type->returnedHandle(*entry.command);
    return returnedHandle ? *returnedHandle : 0;
}

ZIRK_RESULT AsyncCommandPlayback::getCommandInfo(int index, ZIRK_QUORIN_COMMAND_INFO &info)
{
    const CommandEntry *entry;
    ZIRK_TRY(getCommand(index, &entry));
    const CommandType &type = *entry->command->type;
    info = {.commandname = entry->name,
            .parentcommandindex = entry->creatorIndex,
            .framenumber = std::max(entry->frame, 0),
            .frametime = secondsOf(ticksOf(*entry)),
            .instancetype = ZIRK_QUORIN_INSTANCETYPE(type.kind),
            .outputtype = ZIRK_QUORIN_INSTANCETYPE(type.returnedKind),
            .instancehandle = type.kind > Kind::System ? entry->command->object : 0,
            .outputhandle = returnedHandleOf(*entry)};
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::getCommandString(int index, char *buffer, int length)
{
    ZIRK_ASSERT(buffer, ZIRK_ERR_BAD_ARGUMENT);
    if (length > 0)
        buffer[0] = 0;
    const CommandEntry *entry;
    ZIRK_TRY(getCommand(index, &entry));
    char argumentText[512], text[1024];
    ArgumentWriter arguments(argumentText, sizeof(argumentText)), line(text, sizeof(text));
    entry->command->type->formatArguments(*entry->command, arguments);
    line.add(entry->command->type->name);
    if (arguments.length() > 0)
        line.add(arguments.text());
    ZIRK_REQUIRE(length > 0, ZIRK_ERR_TEXT_CUT);
    ZIRK_strcpy_safe(buffer, line.text(), length);
    return line.length() < length ? ZIRK_OK : ZIRK_ERR_TEXT_CUT;
}

int AsyncCommandPlayback::findFrame(float time) const
{
    const auto isBefore = [](const Frame &frame, float time) { return !(secondsOf(frame.ticks) >= time); };
    return int(std::lower_bound(mFrames.begin(), mFrames.end(), time, isBefore) - mFrames.begin());
}

ZIRK_RESULT AsyncCommandPlayback::findCommandAtTime(float time, int &index)
{
    const int frame = findFrame(time);
    ZIRK_REQUIRE(frame < mFrames.count(), ZIRK_ERR_NOT_FOUND);
    index = mFrames[frame].markerIndex;
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::getCurrentCommand(int *index, float *time)
{
    const bool isSeeking = mSeekTargetIndex != kNone; // the replay then moves to the requested command in an update
    give(index, isSeeking ? mSeekCommand : mCurrentCommand);
    give(time, secondsOf(isSeeking ? mSeekTicks : mCurrentTicks));
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandPlayback::getPlaybackState(ZIRK_QUORIN_PLAYBACK_STATE &state)
{
    state = mIsRunning ? ZIRK_QUORIN_PLAYBACK_PLAYING : ZIRK_QUORIN_PLAYBACK_STOPPED;
    return ZIRK_OK;
}
