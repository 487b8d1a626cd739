#include "codes/linear/reader.h"

#include "codes/linear/locate/bounds.h"
#include "codes/linear/locate/locator.h"
#include "codes/linear/scan/region_search.h"
#include "frame/parallel.h"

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
  const double breadth = ShortSide(BoxOfRegion(roi));
  ThrowUnless(request.maxCount == 1, kBarcodeBadCount);
  std::optional<DecodedBarcode> barcode = RegionSearch(image, request).ReadExactly(roi);
  if (!barcode) return {};
  RefineBarcodeBounds(image, *barcode, breadth, breadth);
  return {*barcode};
}

// Of readings in one place the most confident stays, and of equals the first. The very first may
// lie outside the region; half of any other must lie within.
void Admit(DecodedBarcode barcode, const ROI_struct* roi, Barcodes& accepted) {
  const bool tested = !accepted.empty() && GetROIContourCount(roi) > 0;
  if (tested && ShareWithin(barcode.box, BoxOfRegion(roi)) < 0.5) return;
  const auto overlaps = [&](const DecodedBarcode& other) {
    return ShareWithin(barcode.box, other.box) > 0.05;
  };
  for (const DecodedBarcode& other : accepted) {
    if (other.confidence >= barcode.confidence && overlaps(other)) return;
  }
  std::erase_if(accepted, overlaps);
  accepted.push_back(std::move(barcode));
}

// To a few pixels.
bool IsSamePlace(const TurnedBox& a, const TurnedBox& b) {
  constexpr int kNear = 10;
  return std::abs(a.left - b.left) <= kNear && std::abs(a.top - b.top) <= kNear &&
         std::abs(a.right - b.right) <= kNear && std::abs(a.bottom - b.bottom) <= kNear;
}

// Labels of wide bars are sought in a second search, as that joins labels beside each other. It
// follows where the first has read nothing, leaves out the places that were `tried` in that, and
// takes sure readings alone.
Barcodes SearchAndRead(const GRImage_struct* image, const ROI_struct* roi,
                       const ReadRequest& request,
                       const std::vector<BarcodeRegion>* tried = nullptr) {
  auto [regions, smallArea] = LocateBarcodeRegions(
      image, roi, request.options, /*several=*/request.maxCount > 1, /*wideBars=*/tried != nullptr);
  const size_t wanted = smallArea ? 1 : std::max(request.maxCount, 0);
  regions.resize(std::min(regions.size(), tried ? wanted : std::max<size_t>(2 * wanted, 5)));
  if (tried) {
    std::erase_if(regions, [&](const BarcodeRegion& region) {
      return std::ranges::any_of(
          *tried, [&](const BarcodeRegion& other) { return IsSamePlace(region.box, other.box); });
    });
  }
  const bool onlyPharmacode =
      request.symbologies.size() == 1 && request.Wants(OVRA_BARCODE_PHARMACODE);
  // Upright bars measure about 0 or almost 180 degrees.
  if (smallArea && onlyPharmacode && std::abs(regions[0].box.angle - 178) <= 2)
    regions[0].box.angle = 0;

  const int bandsOfRegion = tried ? 4 : 15;  // such large labels are read by one of the first
  const auto read = [&](RegionSearch& search, const BarcodeRegion& region) {
    std::optional<DecodedBarcode> barcode = search.ReadLocated(region, bandsOfRegion);
    if (!barcode) return barcode;
    const double breadth = ShortSide(region.box);
    // A value below 0 searches as 0 does, but gives a label at least the height of its place.
    RefineBarcodeBounds(image, *barcode, breadth,
                        request.options.useRoiAsRegion == 0 ? kLeastBoxHeight : breadth);
    return barcode;
  };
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
                     for (int i = begin; i < end; ++i) barcodes[i] = read(search, together[i]);
                   });
    for (auto& barcode : barcodes) {
      if (barcode) Admit(std::move(*barcode), roi, accepted);
    }
    next += together.size();
  }
  if (accepted.empty() && !smallArea && !tried) return SearchAndRead(image, roi, request, &regions);
  if (tried) {
    std::erase_if(accepted,
                  [](const DecodedBarcode& one) { return one.confidence < kFullConfidence; });
  }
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
  const ReadRequest request{options, DistinctSymbologies(types), maxCount, validate};
  return options.useRoiAsRegion > 0 ? ReadGivenRegion(image, roi, request)
                                    : SearchAndRead(image, roi, request);
}

}  // namespace barcode
