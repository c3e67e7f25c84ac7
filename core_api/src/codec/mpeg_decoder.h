// Decodes MPEG audio, layers II and III, frame by frame into 16-bit samples. It takes no memory while it works.
//
//     MPEGHeader header;
//     if (header.read(bytes, false))
//     {
//         read(decoder.frameBody(), header.bodyBytes);
//         samples = decoder.decode(header, out, header.channels);
//     }
//
// A frame becomes 36 or 18 spectra of 32 subbands. Layer II holds them as they are. Layer III holds 576 frequency
// lines, Huffman coded, which an inverse transform turns into 18 values for each subband; its frames may begin in the
// bytes of those before (the bit reservoir).
#pragma once
#include "codec/mpeg_frame.h"
#include "codec/mpeg_tables.h"
#include "runtime/os.h"

// 18 values in time for each subband, of one channel behind the other. Four of them are worked on at once.
struct alignas(16) SubbandBlock
{
    static constexpr int kStride = 2 * kLinesPerSubband;
    float values[kSubbands][kStride];
};

struct Layer3Granule;

class MPEGDecoder
{
public:
    static constexpr uint32_t kReservoir = 511; // the most that a frame may take from those before

    // For a jump: the bytes of the frames before are not those that the next one begins in.
    void forgetReservoir() { mKept = 0; }

    uint8_t *frameBody() { return mData + kReservoir; }
    // Puts each channel's samples `stride` apart; `out` may be null. Returns the samples of each channel. Damaged parts
    // of a frame are silent.
    uint32_t decode(const MPEGHeader &header, int16_t *out, int stride);
    // In place of decode: only keeps what later frames may begin in.
    void pass(const MPEGHeader &header);

private:
    static constexpr int kHistory = 15; // spectra that the synthesis looks back on
    static constexpr int kSums = 64;    // cosine sums of a spectrum

    void decodeLayer2(const MPEGHeader &header, int16_t *out, int stride);
    void decodeLayer3(const MPEGHeader &header, int16_t *out, int stride);
    uint8_t *joinMainData(const MPEGHeader &header, uint32_t *bytes);
    void keep(const uint8_t *data, uint32_t bytes);
    bool readGranule(BitReader &bits, uint32_t end, const MPEGHeader &header, Layer3Granule &granule, int channel,
                     float *lines);
    void joinStereo(const MPEGHeader &header, Layer3Granule *granules, float (*lines)[kSpectrumLines]);
    void transform(const Layer3Granule &granule, int activeLines, float *lines, int channel, SubbandBlock &block);
    void synthesise(const SubbandBlock &block, int channels, int16_t *out, int stride);
    template <class Floats>
    void transformBy(const Layer3Granule &granule, int activeLines, float *lines, int channel, SubbandBlock &block);
    template <class Floats> void synthesiseBy(const SubbandBlock &block, int channels, int16_t *out, int stride);
    void transformWide(const Layer3Granule &granule, int activeLines, float *lines, int channel, SubbandBlock &block);
    void synthesiseWide(const SubbandBlock &block, int channels, int16_t *out, int stride);

    const bool mIsWide = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector);

    const MPEGTables *mTables = &MPEGTables::get();
    uint8_t mScaleFactors[2][39] = {};
    float mOverlap[2][kSubbands * kLinesPerSubband] = {}; // the second half of the last transform
    float mSums[2][kHistory][kSums] = {};
    uint32_t mKept = 0; // bytes of the reservoir, which ends where the frame's body begins
    uint8_t mData[kReservoir + MPEGHeader::kLargestBody + BitReader::kSlack] = {};
};
