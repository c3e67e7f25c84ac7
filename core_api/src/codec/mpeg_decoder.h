// Decodes MPEG audio, layers II and III, into 16-bit samples. Never allocates memory. In the MPEG decoder, a frame is
// always an MPEG frame: the data for 1152 or 576 samples of each channel.
//
//     MPEGHeader header;
//     if (header.read(bytes, false))
//     {
//         read(decoder.frameBody(), header.bodyBytes);
//         samples = decoder.decode(header, out, header.channels);
//     }
//
// A frame is decoded to 36 or 18 spectra, each with one value for each of 32 subbands. Layer II stores these values
// directly. Layer III stores one or two granules. A granule has 576 frequency lines for each channel, in Huffman codes.
// An inverse transform converts the lines to 18 values for each subband.
//
// The data of a layer III frame can begin in the frames before it. So the decoder keeps the end of each frame's data
// for the next frames. The place for this data is called the bit reservoir.
#pragma once
#include "codec/mpeg_frame.h"
#include "codec/mpeg_tables.h"
#include "runtime/os.h"

// 18 samples of each subband, first those of the left channel, then those of the right one. The block is aligned,
// because four values are loaded together.
struct alignas(16) SubbandBlock
{
    static constexpr int kStride = 2 * kValuesPerSubband; // length of a row in `values`
    float values[kSubbands][kStride];
};

struct Layer3Granule;

class MPEGDecoder
{
public:
    // Earlier frames contain at most this many bytes of a frame's data.
    static constexpr uint32_t kReservoirBytes = 511;

    // Empties the bit reservoir. Necessary after a seek, because the data in the reservoir don't belong to the next
    // frame.
    void clearReservoir() { mReservoirBytes = 0; }

    // Returns the address to which the caller must write a frame, without its header, before decode() or skip().
    uint8_t *frameBody() { return mData + kReservoirBytes; }
    // Decodes the frame in frameBody(). `stride` is the distance between two samples of the same channel in `out`. If
    // `out` is null, the samples are dropped, but the decoder is ready for the next frame. Returns the number of
    // samples in each channel. Damaged parts of a frame become silence.
    uint32_t decode(const MPEGHeader &header, int16_t *out, int stride);
    // Skips a frame without decoding it, but keeps the end of its data in the bit reservoir, because later frames may
    // need it.
    void skip(const MPEGHeader &header);

private:
    // The synthesis calculates cosine sums from each spectrum: see mpeg_synthesis.cpp.
    static constexpr int kEarlierSpectra = 15; // each sample also depends on the sums of so many earlier spectra
    static constexpr int kSumsPerSpectrum = 64;

    void decodeLayer2(const MPEGHeader &header, int16_t *out, int stride);
    void decodeLayer3(const MPEGHeader &header, int16_t *out, int stride);
    uint8_t *joinMainData(const MPEGHeader &header, uint32_t *bytes);
    void storeReservoir(const uint8_t *data, uint32_t bytes);
    // Reads the scale factors and the frequency lines of one channel. Returns false if they are damaged. `end` is the
    // position in bits where the lines end.
    bool readGranule(BitReader &bits, uint32_t end, const MPEGHeader &header, Layer3Granule &granule, int channel,
                     float *lines);
    void decodeJointStereo(const MPEGHeader &header, Layer3Granule *granules, float (*lines)[kSpectrumLines]);
    // The two steps after the frequency lines are decoded: transform() converts the lines of a channel to samples of
    // its subbands, and synthesise() converts these to the samples in `out`. On processors that have vectors of eight
    // floats, transform() calls transformWide(). On others, it calls transformWithLanes() with vectors of four floats.
    // synthesise() chooses in the same way.
    void transform(const Layer3Granule &granule, int activeLines, float *lines, int channel, SubbandBlock &block);
    void synthesise(const SubbandBlock &block, int channels, int16_t *out, int stride);
    template <class Floats>
    void transformWithLanes(const Layer3Granule &granule, int activeLines, float *lines, int channel,
                            SubbandBlock &block);
    template <class Floats> void synthesiseWithLanes(const SubbandBlock &block, int channels, int16_t *out, int stride);
    void transformWide(const Layer3Granule &granule, int activeLines, float *lines, int channel, SubbandBlock &block);
    void synthesiseWide(const SubbandBlock &block, int channels, int16_t *out, int stride);

    // True when the processor has vectors of eight floats.
    const bool mIsWide = ZIRK_OS_CpuHasFeature(kCpuFeatureWideVector);

    const MPEGTables *mTables = &MPEGTables::get();
    // For each channel and band. The second granule of a frame can use scale factors of the first one.
    uint8_t mScaleFactors[2][39] = {};
    // For each channel: the second half of the last block. It is added to the first half of the next block.
    float mOverlap[2][kSubbands * kValuesPerSubband] = {};
    float mSums[2][kEarlierSpectra][kSumsPerSpectrum] = {}; // for each channel: the cosine sums of the previous spectra
    uint32_t mReservoirBytes = 0;                           // bytes in the reservoir, which ends at frameBody()
    // The bit reservoir, and then the body of the frame.
    uint8_t mData[kReservoirBytes + MPEGHeader::kMaxBodyBytes + BitReader::kSlack] = {};
};
