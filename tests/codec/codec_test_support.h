// Opens bytes or a file with a codec, without an engine.
#pragma once
#include "codec/decoders.h"
#include "file/file_disk.h"
#include "file/file_memory.h"

#include <string>
#include <vector>

// Returns arbitrary bytes, which the tests use as samples. A format without compression must return them unchanged.
inline std::string someBytes(int count)
{
    std::string bytes;
    for (int i = 0; i < count; ++i)
        bytes += char(i * 37 + i / 7);
    return bytes;
}

// Returns a WAV file whose data chunk contains `data`, which is a whole file of another format. The next chunk contains
// only bytes with the value `filler`.
inline std::string wrapInWav(int formatTag, const std::string &data, char filler)
{
    const auto littleEndian = [](uint32_t value, int bytes)
    { return std::string(reinterpret_cast<char *>(&value), bytes); };
    const std::string format = littleEndian(formatTag, 2) + littleEndian(2, 2) + littleEndian(44100, 4) +
                               littleEndian(16000, 4) + littleEndian(1, 2) + littleEndian(0, 2);
    const std::string chunks = "WAVEfmt " + littleEndian(uint32_t(format.size()), 4) + format + "data" +
                               littleEndian(uint32_t(data.size()), 4) + data + std::string(data.size() % 2, '\0') +
                               "junk" + littleEndian(3000, 4) + std::string(3000, filler);
    return "RIFF" + littleEndian(uint32_t(chunks.size()), 4) + chunks;
}

// A codec with an open file. `result` tells whether the codec could open the file.
class OpenCodec
{
public:
    OpenCodec(const std::string &bytes, const ZIRK_CODEC_DESCRIPTION_EX *description, ZIRK_MODE mode = 0,
              ZIRK_CREATESOUNDEXINFO *info = nullptr)
        : mBytes(new char[bytes.size()])
    {
        // The copy has exactly the size of the file, so that sanitizers detect every access behind the end.
        std::copy(bytes.begin(), bytes.end(), mBytes.get());
        File *file = make<MemoryFile>().release();
        file->init(nullptr, 0, 0);
        result = file->open(mBytes.get(), uint32_t(bytes.size()), 0, nullptr);
        open(file, description, mode, info);
    }
    // Opens a file on disk.
    OpenCodec(const char *path, const ZIRK_CODEC_DESCRIPTION_EX *description, ZIRK_MODE mode = 0, bool canSeek = true)
    {
        File *file = make<DiskFile>().release();
        file->init(nullptr, 0, 2048);
        if (!canSeek)
            file->unset(File::SEEKABLE);
        result = file->open(path, 0, 0, nullptr);
        open(file, description, mode, nullptr);
    }
    // Reads a file that is already open. The codec releases the file in the end.
    OpenCodec(File *file, const ZIRK_CODEC_DESCRIPTION_EX *description) { open(file, description, 0, nullptr); }
    ~OpenCodec() { mCodec->release(); }

    // Reads from the current position, `framesPerCall` frames per call, until the end or until there are `count`
    // frames.
    std::string read(uint32_t framesPerCall, uint32_t count = UINT32_MAX)
    {
        const uint32_t frameBytes = bytesPerSample(format.format) * uint32_t(format.channels);
        std::string bytes;
        std::vector<char> buffer(size_t(framesPerCall) * frameBytes);
        for (uint32_t framesRead = 0, newFrames = 1; framesRead < count && newFrames; framesRead += newFrames)
        {
            newFrames = 0;
            readResult = mCodec->read(buffer.data(), std::min(framesPerCall, count - framesRead), &newFrames);
            bytes.append(buffer.data(), size_t(newFrames) * frameBytes);
            if (readResult != ZIRK_OK)
                break;
        }
        return bytes;
    }
    Codec *operator->() { return mCodec; }

    ZIRK_RESULT result = ZIRK_OK;      // of opening the file
    ZIRK_RESULT readResult = ZIRK_OK;  // of the last call of Codec::read
    ZIRK_CODEC_WAVEFORMAT format = {}; // of the first sound

private:
    // Opens the codec like the engine does for a sound that is decoded into memory.
    void open(File *file, const ZIRK_CODEC_DESCRIPTION_EX *description, ZIRK_MODE mode, ZIRK_CREATESOUNDEXINFO *info)
    {
        Codec::create(*description, nullptr, &mCodec);
        mCodec->mFlags |= Codec::LENGTH_EXACT;
        mCodec->mFile = file;
        if (result == ZIRK_OK)
            result = description->open(mCodec, mode, info);
        if (result != ZIRK_OK || !description->read)
            return;
        mCodec->getWaveFormat(0, &format);
        ZIRK_CODEC_WAVEFORMAT widestFormat = format;
        result = prepareDecoding(*mCodec, &widestFormat);
    }

    std::unique_ptr<char[]> mBytes; // copy of a file in memory, or null
    Codec *mCodec = nullptr;
};
