/*
 * Splits an area of an integer image into wavelet bands by filtering along the rows and then down
 * the columns, without thinning out samples, so that a band keeps the size of the area. The first
 * level reads the pixels; when a band of the second level is wanted, the first also fills a
 * temporary plane with LL, which the second reads in turn. Rows leave through a sink as they are
 * finished. ExtractWaveletBands copies them into tables and may empty the weak ones, and
 * ChooseBands runs it on tables of its own to see which survive.
 */
#include "classification/texture/wavelet_bands.h"

#include <bitset>
#include <cmath>

#include "classification/texture/wavelet_filters.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/regions/rectangles.h"

namespace Classification {
namespace {

constexpr int kBandsOfLevel = 4;
constexpr int32_t kAllBands[kBandCount] = {0, 1, 2, 3, 4, 5, 6, 7};
constexpr float kAllEnergy = 100;

using BandSet = std::bitset<kBandCount>;
using LevelBands = std::bitset<kBandsOfLevel>;
using Taps = std::span<const double>;

BandSet SetOf(BandList bands) {
  BandSet set;
  for (const int32_t band : bands) set.set(band);
  return set;
}
// Bands 4 to 7 belong to the second level; the shift discards the four of the first.
bool NeedsSecondLevel(BandSet set) { return (set >> kBandsOfLevel).any(); }

int LongerLength(const WaveletFilters& filters) {
  return int(std::max(filters.low.size(), filters.high.size()));
}

// Every partial sum is rounded to a float.
KERNEL void AddTap(const float* in, double tap, std::span<float> sums) {
  LANES for (size_t x = 0; x < sums.size(); ++x) sums[x] = float(in[x] * tap + sums[x]);
}

// shifted(n) gives the samples that lie n places further on.
void Convolve(Taps taps, const auto& shifted, std::span<float> out) {
  std::ranges::fill(out, 0.0f);
  // The offset falls as the taps advance: four taps read the samples at +2, +1, 0 and -1, five
  // taps those from +2 to -2. No offset exceeds half the number of taps, which is what reach_
  // relies on.
  for (int ahead = int(taps.size() / 2); const double tap : taps)
    AddTap(shifted(ahead--), tap, out);
}

// Some rows of one level. Only the filtered rows that the columns still need are kept.
class LevelRows {
 public:
  // The taps are views, so the filters must outlive this object. RingSize() is called while the
  // members are being initialized, hence reach_ has to be declared before filtered_.
  LevelRows(const WaveletFilters& filters, LevelBands wanted, int width)
      : taps_{filters.low, filters.high},
        wanted_(wanted),
        width_(width),
        reach_(LongerLength(filters) / 2),
        padded_(width + 2 * reach_),
        filtered_(size_t(width) * RingSize() * 2),
        result_(width) {}

  template <class T>
  void Run(Plane<const T> source, int begin, int end, BandRowSink take) {
    // Starts reach_ rows early and ends as many late, because the columns of row y need the
    // filtered rows from y - reach_ to y + reach_. Rows beyond the source wrap around; adding the
    // height once is enough, as reach_ is at most half the least height that CheckDecomposition
    // admits.
    for (int y = begin - reach_; y < end + reach_; ++y) {
      std::ranges::copy(source.line((y + source.height) % source.height), &padded_[reach_]);
      FilterRow(y);
      if (y - reach_ >= begin) FilterColumns(y - reach_, take);
    }
  }

 private:
  int RingSize() const { return 2 * reach_ + 1; }
  // Row y takes the slot of row y - RingSize(), which no column needs any longer. With a reach of
  // 2, rows -2 to 2 fill slots 0 to 4, and row 3 then replaces row -2. Adding reach_ keeps the
  // index from being negative.
  std::span<float> Filtered(int pass, int y) {
    return {&filtered_[size_t(width_) * (2 * ((y + reach_) % RingSize()) + pass)], size_t(width_)};
  }

  void FilterRow(int y) {
    float* row = &padded_[reach_];
    // Wraps the row around: with a width of 8 and a reach of 2, samples 6 and 7 go before sample
    // 0, and samples 0 and 1 after sample 7.
    std::copy_n(row + width_ - reach_, reach_, row - reach_);
    std::copy_n(row, reach_, row + width_);
    const auto shifted = [&](int ahead) { return row + ahead; };
    for (const int pass : {0, 1}) {
      // A pass that neither of its two bands wants is skipped; its slots hold no valid row, and
      // FilterColumns does not read them.
      if (wanted_[2 * pass] || wanted_[2 * pass + 1])
        Convolve(taps_[pass], shifted, Filtered(pass, y));
    }
  }

  void FilterColumns(int y, BandRowSink take) {
    for (int band = 0; band < kBandsOfLevel; ++band) {
      if (!wanted_[band]) continue;
      // The band number encodes both filters: band / 2 is the pass along the rows, band % 2 the
      // one down the columns. Band 2 is thus high along the row and low down the column.
      const auto shifted = [&](int ahead) { return Filtered(band / 2, y + ahead).data(); };
      Convolve(taps_[band % 2], shifted, result_);
      // The next band overwrites result_, so the sink must use or copy the row before it returns.
      take(band, y, result_);
    }
  }

  Taps taps_[2];  // of the low and the high pass
  LevelBands wanted_;
  int width_, reach_;
  std::vector<float> padded_, filtered_, result_;
};

template <class T>
void DecomposeLevel(Plane<const T> source, const WaveletFilters& filters, LevelBands wanted,
                    BandRowSink take) {
  const size_t cost = source.width * sizeof(double) * LongerLength(filters) * wanted.count();
  // Each run of rows has its own ring and buffers, so threads share just the source, the filters
  // and the sink. The price is that rows near the border of two runs are filtered in both.
  ParallelRows(source.height, cost, [&](int begin, int end) {
    LevelRows(filters, wanted, source.width).Run(source, begin, end, take);
  });
}

float BandEnergy(const TypedArray2D<float>& band) {
  float sum = 0;
  for (const float cell : std::span(band.data(), band.size())) sum += std::abs(cell);
  return sum;
}

void DropWeakBands(const BandTables& tables, float percentage) {
  // A NaN passes this test, and as no share compares greater than it, the detail bands then all
  // stay.
  ThrowUnless(!(percentage < 0 || percentage > kAllEnergy), kTextureBadEnergyOrBands);
  float energies[kBandCount];
  double total = 0;
  std::vector<int32_t> details;
  for (const int32_t band : kAllBands) {
    if (IsDetailBand(band)) {
      total += energies[band] = BandEnergy(*tables[band]);
      details.push_back(band);
    } else {
      tables[band]->Reset();
    }
  }
  // Strongest first; bands of equal energy stay in ascending order.
  std::ranges::stable_sort(details, std::greater(), [&](int32_t band) { return energies[band]; });
  for (float share = 0; const int32_t band : details) {
    // The share is that of the stronger bands alone, so the band that crosses the percentage is
    // still kept, and the strongest always is. Energies of 60, 30 and 10 at 70 percent keep the
    // first two: the shares before them are 0 and 60, but 90 before the third. If all energies are
    // 0, the share becomes NaN and nothing is dropped.
    if (share > percentage) tables[band]->Reset();
    share = float(energies[band] / total * kAllEnergy + share);
  }
}

}  // namespace

void CheckDecomposition(const GRImage_struct* image, const RectBounds& area, uint32_t waveletType,
                        BandList bands) {
  const int length = LongerLength(LoadWaveletFilters(waveletType));
  // Must come before the bands are used as positions in a bit set or as indices of tables.
  ThrowUnless(std::ranges::all_of(bands, IsBand), kTextureBadWaveletBand);
  ThrowUnless(RectOf(area).width >= length && RectOf(area).height >= length, kNoPixels);
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
}

void Decompose(const GRImage_struct* image, const RectBounds& area, uint32_t waveletType,
               BandList bands, BandRowSink take) {
  CheckDecomposition(image, area, waveletType, bands);
  const WaveletFilters filters = LoadWaveletFilters(waveletType);
  const BandSet wanted = SetOf(bands);
  const bool twoLevels = NeedsSecondLevel(wanted);
  // Without a second level the height is 0, so the buffer holds no cells and the second pass gets
  // no rows.
  const int width = RectOf(area).width, height = twoLevels ? RectOf(area).height : 0;
  const PixelBuffer cells(sizeof(float) * width * height);
  const Plane<float> smooth{reinterpret_cast<float*>(cells.data()), width, width, height};

  const auto takeFirst = [&](int band, int y, std::span<const float> row) {
    // LL may be needed here as input although the caller did not ask for it; then it is not handed
    // on.
    if (band == OVRA_BAND_LL && twoLevels) std::ranges::copy(row, smooth.row(y));
    if (wanted[band]) take(band, y, row);
  };
  const auto takeSecond = [&](int band, int y, std::span<const float> row) {
    take(kBandsOfLevel + band, y, row);
  };
  ForIntegerType(image->type, [&]<class P>(P) {
    // The set for one level has four bits, so the bits of the second level fall away here. If just
    // band 5 is wanted, LL alone remains for this level, and the next one makes its band 1.
    DecomposeLevel(PartOf(PixelsOf<P>(image), area), filters,
                   wanted.to_ulong() | twoLevels << OVRA_BAND_LL, takeFirst);
  });
  DecomposeLevel<float>(smooth, filters, wanted.to_ulong() >> kBandsOfLevel, takeSecond);
}

void ExtractWaveletBands(const GRImage_struct* image, const RectBounds& area,
                         const WaveletOptions_struct& options, BandList bands,
                         const BandTables& tables) {
  CheckDecomposition(image, area, options.waveletType, bands);
  std::vector<int32_t> made(bands.begin(), bands.end());
  if (made.empty()) made.assign(std::begin(kAllBands), std::end(kAllBands));
  // LL may now be listed twice, which is harmless: the set ignores it and the second Resize asks
  // for the same size.
  if (NeedsSecondLevel(SetOf(made))) made.push_back(OVRA_BAND_LL);
  Plane<float> planes[kBandCount];
  for (const int32_t band : made) tables[band]->Resize(RectOf(area).height, RectOf(area).width);
  // The planes are taken after the last Resize, since resizing may move the cells they point to.
  for (const int32_t band : made) planes[band] = tables[band]->plane();
  Decompose(image, area, options.waveletType, made,
            [&](int band, int y, auto row) { std::ranges::copy(row, planes[band].row(y)); });
  if (bands.empty() && options.energyPercentage != kAllEnergy)
    DropWeakBands(tables, options.energyPercentage);
}

std::vector<int32_t> ChooseBands(const GRImage_struct* image, const RectBounds& area,
                                 const WaveletOptions_struct& options) {
  std::vector<int32_t> chosen(std::begin(kAllBands), std::end(kAllBands));
  // Nothing can be dropped at 100 percent, so the image is not even looked at.
  if (options.energyPercentage == kAllEnergy) return chosen;
  TypedArray2D<float> bands[kBandCount];
  BandTables tables;
  for (const int32_t band : kAllBands) tables[band] = &bands[band];
  ExtractWaveletBands(image, area, options, {}, tables);
  // The area is not empty, so an empty table means a band that DropWeakBands emptied.
  std::erase_if(chosen, [&](int32_t band) { return bands[band].empty(); });
  return chosen;
}

}  // namespace Classification
