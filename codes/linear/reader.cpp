#include "codes/linear/reader.h"

#include "codes/linear/locate/bounds.h"
#include "codes/linear/locate/locator.h"
#include "codes/linear/scan/region_search.h"
#include "frame/parallel.h"
#include "geometry/points.h"
#include "platform/services/regions/roi_shapes.h"

namespace barcode {
namespace {

using Barcodes = std::vector<DecodedBarcode>;

constexpr size_t kCostOfRegion = 2'000'000;  // as many bytes could be moved meanwhile

std::vector<const Symbology*> DistinctSymbologies(std::span<const uint32_t> types) {
  std::vector<const Symbology*> distinct;
  for (const uint32_t type : types) {
    const Symbology* const symbology = FindSymbology(type);
    if (symbology && std::ranges::count(distinct, symbology) == 0) distinct.push_back(symbology);
  }
  return distinct;
}

Barcodes ReadGivenRegion(const GRImage_struct* image, const ROI_struct* roi,
                         const ReadRequest& request) {
  const TurnedBox place = BoxOfRegion(roi);
  ThrowUnless(request.maxCount == 1, kBarcodeBadCount);
  std::optional<DecodedBarcode> barcode = RegionSearch(image, request).ReadExactly(roi);
  if (!barcode) return {};
  RefineBarcodeBounds(image, request, place, ShortSide(place), *barcode);
  return {*barcode};
}

// Whether a scratch along the label, no wider than a module, has cut its bars into these two.
bool AreHalvesOfOne(const DecodedBarcode& a, const DecodedBarcode& b) {
  if (a.symbology != b.symbology || a.text != b.text) return false;
  const PointDouble along = ScreenDirection(a.box.angle), apart = a.centre - b.centre;
  const double gap =
      std::abs(Dot(apart, QuarterTurnClockwise(along))) - (HeightOf(a.box) + HeightOf(b.box)) / 2;
  return gap <= std::max(a.moduleWidth, b.moduleWidth) &&
         std::abs(Dot(apart, along)) <= a.length / 10;
}

// Of readings in one place the most confident stays, and of equals the first. The very first may
// lie outside the region; half of any other must lie within.
void Admit(DecodedBarcode barcode, const ROI_struct* roi, Barcodes& accepted) {
  const bool tested = !accepted.empty() && GetROIContourCount(roi) > 0;
  if (tested && ShareWithin(barcode.box, BoxOfRegion(roi)) < 0.5) return;
  const auto overlaps = [&](const DecodedBarcode& other) {
    return ShareWithin(barcode.box, other.box) > 0.05 || AreHalvesOfOne(barcode, other);
  };
  for (const DecodedBarcode& other : accepted) {
    if (other.confidence >= barcode.confidence && overlaps(other)) return;
  }
  std::erase_if(accepted, overlaps);
  accepted.push_back(std::move(barcode));
}

// Whether a second reading has the bars of the first, and perhaps more, and is not of a label
// beside it.
bool HoldsBarsOf(const DecodedBarcode& reading, const DecodedBarcode& first) {
  return reading.symbology == first.symbology && reading.units.size() >= first.units.size() &&
         PointLength(reading.centre - first.centre) <= reading.length / 2;
}

// To a few pixels.
bool IsSamePlace(const TurnedBox& a, const TurnedBox& b) {
  constexpr int kNear = 10;
  return std::abs(a.left - b.left) <= kNear && std::abs(a.top - b.top) <= kNear &&
         std::abs(a.right - b.right) <= kNear && std::abs(a.bottom - b.bottom) <= kNear;
}

std::optional<DecodedBarcode> ReadPlace(const GRImage_struct* image, const ReadRequest& request,
                                        RegionSearch& search, const BarcodeRegion& region,
                                        bool wideBars) {
  // A value below 0 searches as 0 does, but gives a label whose ends are found at least the height
  // of its place.
  const double leastHeight =
      request.options.useRoiAsRegion == 0 ? kLeastBoxHeight : ShortSide(region.box);
  std::optional<DecodedBarcode> barcode = search.ReadLocated(region, wideBars);
  if (!barcode) return {};
  RefineBarcodeBounds(image, request, region.box, leastHeight, *barcode);
  // A part of a label may read as one, and the place may hold only a part or lie askew. So it is
  // read again along its own bars and farther, until it no longer grows.
  const auto isPart = [&] {
    return barcode->confidence == kFullConfidence && barcode->symbology->HasTwoWidths() &&
           HasBarsBeside(image, request, *barcode);
  };
  bool isWhole = !isPart(), grows = !isWhole || barcode->symbology->IsMadeOfAnyBars();
  while (grows) {
    std::optional<DecodedBarcode> longer =
        search.ReadLocated({barcode->box, 2 * barcode->length, region.slack}, /*wideBars=*/false);
    if (!longer || !HoldsBarsOf(*longer, *barcode)) break;
    grows = longer->units.size() > barcode->units.size();
    isWhole |= grows;
    barcode = std::move(longer);
    RefineBarcodeBounds(image, request, region.box, leastHeight, *barcode);
  }
  if (!isWhole || isPart()) return {};
  return barcode;
}

// While nothing was read surely, wider bars are sought, but not in a small area. Those searches
// leave out the places that were `tried` before, and take sure readings alone.
Barcodes SearchAndRead(const GRImage_struct* image, const ROI_struct* roi,
                       const ReadRequest& request, SearchFor bars = SearchFor::kAnyBars,
                       std::vector<BarcodeRegion> tried = {}) {
  const bool wideBars = bars != SearchFor::kAnyBars;
  auto [regions, smallArea] = LocateBarcodeRegions(image, roi, request, bars);
  const size_t wanted = smallArea ? 1 : std::max(request.maxCount, 0);
  regions.resize(std::min(regions.size(), wideBars ? wanted : std::max<size_t>(2 * wanted, 5)));
  std::erase_if(regions, [&](const BarcodeRegion& region) {
    return std::ranges::any_of(
        tried, [&](const BarcodeRegion& other) { return IsSamePlace(region.box, other.box); });
  });
  // Upright bars measure about 0 or almost 180 degrees.
  if (smallArea && request.WantsOnly(OVRA_BARCODE_PHARMACODE) && !regions.empty() &&
      std::abs(regions[0].box.angle - 178) <= 2) {
    regions[0].box.angle = 0;
  }

  Barcodes accepted;
  for (size_t next = 0; next < regions.size();) {
    const size_t sure = std::ranges::count(accepted, kFullConfidence, &Reading::confidence);
    if (sure >= wanted) break;
    // So many regions have to be read in any case.
    const auto together =
        std::span(regions).subspan(next, std::min(wanted - sure, regions.size() - next));
    std::vector<std::optional<DecodedBarcode>> barcodes(together.size());
    ParallelRowsIn([&] { return RegionSearch(image, request); }, int(together.size()),
                   kCostOfRegion,
                   [&](RegionSearch& search, int begin, int end) {
                     for (int i = begin; i < end; ++i)
                       barcodes[i] = ReadPlace(image, request, search, together[i], wideBars);
                   });
    for (auto& barcode : barcodes) {
      if (barcode) Admit(std::move(*barcode), roi, accepted);
    }
    next += together.size();
  }
  const auto isGuess = [](const DecodedBarcode& one) { return one.confidence < kFullConfidence; };
  const bool mayBeWider = bars != SearchFor::kWidestBars && !smallArea;
  if (mayBeWider && std::ranges::all_of(accepted, isGuess)) {
    tried.insert(tried.end(), regions.begin(), regions.end());
    const SearchFor wider = wideBars ? SearchFor::kWidestBars : SearchFor::kWideBars;
    for (DecodedBarcode& barcode : SearchAndRead(image, roi, request, wider, std::move(tried)))
      Admit(std::move(barcode), roi, accepted);
  }
  if (wideBars) std::erase_if(accepted, isGuess);
  std::ranges::stable_sort(accepted, std::greater{}, &Reading::confidence);
  accepted.resize(std::min(accepted.size(), wanted));
  std::ranges::stable_sort(accepted, {}, [](const DecodedBarcode& one) { return one.centre.y; });
  return accepted;
}

}  // namespace

std::vector<DecodedBarcode> ReadBarcode2Engine(const GRImage_struct* image, const ROI_struct* roi,
                                               const BarcodeReadOptions& options,
                                               std::span<const uint32_t> types, int32_t maxCount,
                                               bool validate) {
  ThrowUnless(image->type != OVRA_IMAGE_COMPLEX, kTypeNotSupported);
  ThrowUnless(int64_t{image->width} * image->height >= 16, kNoPixels);
  ThrowUnless(!types.empty(), kBarcodeBadType);
  ThrowUnless(maxCount != 0, kBarcodeBadCount);
  if (GetROIContourCount(roi) > 0) BoxOfRegion(roi);
  const ReadRequest request{options, DistinctSymbologies(types), maxCount, validate,
                            WhiteLevel(image)};
  return options.useRoiAsRegion > 0 ? ReadGivenRegion(image, roi, request)
                                    : SearchAndRead(image, roi, request);
}

}  // namespace barcode
