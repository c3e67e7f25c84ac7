#include "capture/asynccommandprinter.h"

#include "command/markers.h"
#include "system/systemi.h"

// --- Frames

uint64_t AsyncCommandPrinter::readTicks()
{
    ZIRK::ChannelGroup *master;
    uint64_t clock = 0;
    storeFailure(mManager.mSystem->getMasterChannelGroup(&master));
    if (mResult == ZIRK_OK)
        storeFailure(master->getDSPClock(&clock, nullptr));
    return mManager.mPlayback->mRate.toTicks(clock);
}

void AsyncCommandPrinter::startFrame(bool hasCommands)
{
    constexpr uint64_t kMaxTicksBetweenFrames = 48000; // frames without commands are written only once in a second
    mInFrame = true;
    mFrameTime = readTicks();
    if (hasCommands || !mHasWrittenFrame || mFrameTime - mLastFrameTime >= kMaxTicksBetweenFrames)
        printFrameMarker();
}

void AsyncCommandPrinter::printFrameMarker()
{
    Queued<FrameMarker> marker(0);
    marker.fields.ticks = mHasWrittenFrame ? mFrameTime - mLastFrameTime : 0;
    mLastFrameTime = mFrameTime;
    mHasWrittenFrame = true;
    printLine(marker);
}

void AsyncCommandPrinter::finishFrame()
{
    storeFailure(finishFrameInternal());
    mInFrame = false;
}

// --- Commands

void AsyncCommandPrinter::print(const QueuedCommand &command)
{
    // True if the host gives the command in a callback, or if it is a marker, for example for a loaded bank. Markers
    // are of Kind::None, and always get a frame of their own.
    const bool isOutsideFrame = !mInFrame;
    if (isOutsideFrame)
        startFrame(/*hasCommands*/ command.type->kind == Kind::None);
    // All commands with the same time share a frame. A replay only executes ten frames in each update, so it would be
    // too slow if each call in a callback had its own frame.
    if (mFrameTime != mLastFrameTime)
        printFrameMarker();
    printLine(command);
    if (isOutsideFrame)
        finishFrame();
}

void AsyncCommandPrinter::printLine(const QueuedCommand &command)
{
    char buffer[1024];
    // Leaves space for "# " at the start and a line break at the end.
    ArgumentWriter line(buffer + 2, sizeof(buffer) - 3);
    line.add(command.type->name);
    if (const int32_t oldSize = command.type->oldCommandSize(command)) // only older library versions need this number
        line.add(oldSize);
    command.type->formatArguments(command, line);
    int length = line.length();
    char *text = buffer + 2;
    // Replays can't read lines that are too long. A command with a long list becomes two commands. Any other long
    // command becomes a comment.
    if (length > kMaxLineLength)
    {
        alignas(QueuedCommand) char halves[2][kMaxCommandSize];
        for (char *half : halves)
            std::memcpy(half, &command, command.size);
        QueuedCommand &firstHalf = *reinterpret_cast<QueuedCommand *>(halves[0]);
        QueuedCommand &secondHalf = *reinterpret_cast<QueuedCommand *>(halves[1]);
        if (command.type->splitList(firstHalf, secondHalf))
        {
            printLine(firstHalf);
            return printLine(secondHalf);
        }
        ZIRK_LOG(ZIRK_DEBUG_LEVEL_WARNING, "AsyncCommandPrinter", "print",
                 "%s is too long for a line of the capture, and no replay will do it.\n", command.type->name);
        storeFailure(ZIRK_ERR_TEXT_CUT);
        *--text = ' ';
        *--text = '#';
        length += 2;
    }
    std::replace_if(
        text, text + length, [](char c) { return c == '\n' || c == '\r'; }, ' '); // texts may contain line breaks
    text[length] = '\n';
    storeFailure(write(text, length + 1));
}

// --- The header

void AsyncCommandPrinter::printComment(const char *format, ...)
{
    char text[1024];
    va_list values;
    va_start(values, format);
    const int length = ZIRK_vsnprintf(text, sizeof(text), format, values);
    va_end(values);
    storeFailure(write(text, length));
}

ZIRK_RESULT AsyncCommandPrinter::printHeader()
{
    Queued<VersionMarker> version(0);
    version.fields.captureVersion = VersionMarker::kNewestCaptureVersion;
    version.fields.libraryVersion = ZIRK_VERSION;
    print(version);

    ZIRK::System &engine = *mManager.mSystem;
    int channelCount, sampleRate, rawSpeakerCount, bufferCount;
    unsigned int blockLength;
    ZIRK_SPEAKERMODE speakerMode;
    ZIRK_ADVANCEDSETTINGS engineSettings = {.cbSize = sizeof(engineSettings)};
    ZIRK_QUORIN_ADVANCEDSETTINGS quorinSettings = {.cbsize = sizeof(quorinSettings)};
    ZIRK_TRY(engine.getSoftwareChannels(&channelCount));
    ZIRK_TRY(engine.getDSPBufferSize(&blockLength, &bufferCount));
    ZIRK_TRY(engine.getSoftwareFormat(&sampleRate, &speakerMode, &rawSpeakerCount));
    ZIRK_TRY(engine.getAdvancedSettings(&engineSettings));
    ZIRK_TRY(mManager.getAdvancedSettings(&quorinSettings));

    printComment("#\n");
    printComment("# ZIRK v%x.%02x.%02x command capture\n", ZIRK_VERSION >> 16, ZIRK_VERSION >> 8 & 0xFF,
                 ZIRK_VERSION & 0xFF);
    printComment("#   System::setSoftwareChannels(numsoftwarechannels: %d)\n", channelCount);
    printComment("#   System::setDSPBufferSize(bufferlength: %d, numbuffers: %d)\n", blockLength, bufferCount);
    printComment("#   System::setSoftwareFormat(samplerate: %d, speakermode: %u, numrawspeakers: %d)\n", sampleRate,
                 speakerMode, rawSpeakerCount);
    printComment("#   System::setAdvancedSettings(settings: {maxMPEGCodecs: %d, maxADPCMCodecs: %d, maxXMACodecs: %d, "
                 "maxVorbisCodecs: %d, maxAT9Codecs: %d, maxZADPCMCodecs: %d, maxOpusCodecs: %d\n",
                 engineSettings.maxMPEGCodecs, engineSettings.maxADPCMCodecs, engineSettings.maxXMACodecs,
                 engineSettings.maxVorbisCodecs, engineSettings.maxAT9Codecs, engineSettings.maxZADPCMCodecs,
                 engineSettings.maxOpusCodecs);
    printComment(
        "#       ASIONumChannels: %d, vol0virtualvol: %s, defaultDecodeBufferSize: %u, geometryMaxFadeTime: %u,\n",
        engineSettings.ASIONumChannels, ArgumentText(engineSettings.vol0virtualvol).text(),
        engineSettings.defaultDecodeBufferSize, engineSettings.geometryMaxFadeTime);
    printComment(
        "#       distanceFilterCenterFreq: %s, reverb3Dinstance: %d, DSPBufferPoolSize: %d, resamplerMethod: %d, "
        "randomSeed: %u})\n",
        ArgumentText(engineSettings.distanceFilterCenterFreq).text(), engineSettings.reverb3Dinstance,
        engineSettings.DSPBufferPoolSize, engineSettings.resamplerMethod, engineSettings.randomSeed);
    printComment("#   Quorin::System::setAdvancedSettings(settings: {commandqueuesize: %u, handleinitialsize: %u, "
                 "quorinupdateperiod: %d, idlesampledatapoolsize: %d})\n",
                 quorinSettings.commandqueuesize, quorinSettings.handleinitialsize, quorinSettings.quorinupdateperiod,
                 quorinSettings.idlesampledatapoolsize);
    printComment("#   Quorin::System::initialize(maxchannels: %d, quorinflags: 0x%08x, flags: 0x%08x)\n",
                 mManager.maxChannels(), mManager.mFlags, mManager.mEngine->mInitFlags);
    printComment("#\n");
    return mResult;
}

// --- Files

ZIRK_RESULT AsyncCommandFilePrinter::open(const char *fileName, bool writesImmediately)
{
    mWritesImmediately = writesImmediately;
    mBuffer = makeArray<char>(kBufferSize);
    ZIRK_REQUIRE(mBuffer, ZIRK_ERR_NO_MEMORY);
    unsigned int size;
    if (ZIRK_OS_File_Open(fileName, ZIRK_OS_FILE_WRITE, &size, &mFile) != ZIRK_OK)
        mFile = nullptr;
    ZIRK_ASSERT(mFile, ZIRK_ERR_FILE_LOAD);
    return ZIRK_OK;
}

ZIRK_RESULT AsyncCommandFilePrinter::close()
{
    if (mFile)
    {
        flush();
        mHasFailed |= ZIRK_OS_File_Close(std::exchange(mFile, nullptr)) != ZIRK_OK;
    }
    return mHasFailed ? ZIRK_ERR_FILE_LOAD : result();
}

// Writes nothing more after a failure: the replay of a capture with a gap would be wrong.
void AsyncCommandFilePrinter::flush()
{
    const unsigned int size = unsigned(std::exchange(mUsedBytes, 0));
    if (!mHasFailed && size > 0)
        mHasFailed = ZIRK_OS_File_Write(mFile, mBuffer.get(), size, /*flush*/ false) != ZIRK_OK;
}

ZIRK_RESULT AsyncCommandFilePrinter::write(const char *text, int length)
{
    if (mUsedBytes + length > kBufferSize)
        flush();
    std::memcpy(mBuffer.get() + mUsedBytes, text, size_t(length));
    mUsedBytes += length;
    if (mWritesImmediately)
        flush();
    return ZIRK_OK;
}
