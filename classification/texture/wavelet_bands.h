// Two levels of wavelet bands, each of the size of an area of an integer image. The area lies
// inside the image, and the filters wrap around its edges. Failures are thrown.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "frame/objects/typed_array.h"
#include "ovra/texture.h"
#include "platform/function_ref.h"
#include "platform/services/images/images.h"

namespace Classification {

inline constexpr int kBandCount = 8;
inline constexpr WaveletOptions_struct kDefaultWaveletOptions{OVRA_WAVELET_BIORTHOGONAL_3_1, 100};

using BandList = std::span<const int32_t>;  // of WaveletBand_enum

constexpr bool IsBand(int32_t code) { return code >= 0 && code < kBandCount; }
constexpr bool IsDetailBand(int32_t band) { return band != OVRA_BAND_LL && band != OVRA_BAND_LLLL; }

// Whether the wavelet, the bands, the size and the pixel type allow Decompose, in this order.
void CheckDecomposition(const GRImage_struct* image, const RectBounds& area, uint32_t waveletType,
                        BandList bands);

// Hands each row of the bands to take(band, y, row) once, from several threads at a time.
using BandRowSink = FunctionRef<void(int, int, std::span<const float>)>;
void Decompose(const GRImage_struct* image, const RectBounds& area, uint32_t waveletType,
               BandList bands, BandRowSink take);

// Fills the tables of the listed bands, and that of LL when one is made from it. An empty list
// stands for the bands that the options choose; the other tables are then emptied.
using BandTables = std::array<TypedArray2D<float>*, kBandCount>;
void ExtractWaveletBands(const GRImage_struct* image, const RectBounds& area,
                         const WaveletOptions_struct& options, BandList bands,
                         const BandTables& tables);

// The bands that an empty list stands for, in ascending order.
std::vector<int32_t> ChooseBands(const GRImage_struct* image, const RectBounds& area,
                                 const WaveletOptions_struct& options);

}  // namespace Classification
