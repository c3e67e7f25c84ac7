// The inverse MDCT of Vorbis blocks. A block of 2 n samples is calculated from n frequency values. Both halves of the
// block are symmetric, so all its samples can be taken from n results:
//
//     result[j] = -sum of value[k] * cos(pi / n * (j + 1/2) * (k + 1/2))
//
//     block[i]  = -result[n/2 + i]               for i from 0 to n/2
//                  result[3n/2 - 1 - i]          from n/2 to 3n/2
//                  result[i - 3n/2]              from 3n/2 to 2n
#pragma once

// Transforms `values` in place; `count` is 128 or 1024.
void vorbisInverseTransform(float *values, int count);

// The rising slope of the window, over the 128 or 1024 samples in which a block overlaps the previous one.
const float *vorbisWindow(int count);
