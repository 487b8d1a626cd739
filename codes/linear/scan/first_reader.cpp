/*
 * Reads one barcode of a given type from an image or a region of it. The region first becomes an
 * upright rectangle, in the image itself or in a resampled copy. Attempts then turn that area into
 * bar and space widths, from averaged rows or from edges along a probed line. ReadArea normalises
 * and decodes the widths, keeps the most confident reading and stops at full confidence.
 */
#include "codes/linear/scan/first_reader.h"

#include "codes/code_search.h"
#include "codes/linear/decoders/symbologies.h"
#include "codes/linear/scan/profiles.h"
#include "codes/linear/scan/widths.h"
#include "frame/regions/roi_rectangle.h"
#include "gauging/edgesearch/segments.h"
#include "geometry/sampling/quadrilateral.h"
#include "platform/services/regions/rectangles.h"

namespace barcode {
namespace {

// An upright rectangle of an image.
struct Area {
  // Not owned: for a turned region this is the copy held by ReadBarcodeEngine, which must outlive
  // the area.
  const GRImage_struct* image;
  RectBounds rect;
  const ROI_struct* roi = nullptr;
};

// A turned rectangle is sampled into `upright` at twice its size.
Area AreaToRead(const GRImage_struct* image, const ROI_struct* roi, GRImage_struct* upright) {
  if (GetROIContourCount(roi) == 0) return {image, BoundsOf(image)};
  // The intersection may be empty, which Scan turns away before it samples anything.
  if (RectBounds rect; GetRectFromROI(roi, &rect) == kSuccess)
    return {image, Intersection(rect, BoundsOf(image)), roi};
  const TurnedBox box = BoxOfRegion(roi);
  ThrowIfError(ResampleQuadrilateral(image, upright, OutlineOf(box).data(), /*interpolation=*/0,
                                     Saturate<int32_t>(2 * WidthOf(box)),
                                     Saturate<int32_t>(2 * HeightOf(box)), /*frameWidth=*/0,
                                     WhiteLevel(image)));
  return {upright, BoundsOf(upright)};
}

void ScanProfile(const Area& area, BarSpaceWidths& scan) {
  const auto [left, top, right, bottom] = area.rect;
  std::vector<double> profile;
  AverageLineProfiles(area.image, left, std::min(right + 1, area.image->width),
                      {top, (bottom - top) / kProfileLines, kProfileLines}, profile);
  ScanAveragedProfile(profile, scan);
}

struct MainLine {
  PointFloat from, direction;
  float length;
};

// Square to the first bar if that is met near the top and near the bottom, otherwise level.
MainLine ProbeForMainLine(const Area& area, int reach) {
  const auto [left, top, right, bottom] = area.rect;
  const MainLine level{{float(left), float((top + bottom) / 2)}, {1, 0}, float(right - left)};
  // The probes lie a fifth of the height inside the area, so rows 0 to 49 are probed at 10 and 39.
  const int inset = std::max(1, (bottom - top + 1) / 5);
  const auto x = float(left + 2), lowerY = float(bottom - inset);
  EdgeSearch search = MakeScanSearch(area.image, /*kernelSize=*/5, /*width=*/3);
  search.relativeThreshold = 60;

  FindEdgesAlong(search, area.image, {x, float(top + inset)}, {1, 0}, float(reach), area.roi);
  if (search.edges.empty()) return level;
  const PointFloat upper = search.edges[0].point;
  // Both probes must meet the same side of the bar, so the lower one looks only for the polarity
  // found above.
  search.polarity = search.edges[0].rising ? OVRA_POLARITY_RISING : OVRA_POLARITY_FALLING;
  // The lower edge may lie to the right of the upper one by at most half the rows between them.
  // With x at 2, the upper edge at 40 and 100 rows between, the search covers 38 + 50 = 88 pixels,
  // or reach if that is less.
  const int lowerReach = std::min(reach, int((lowerY - upper.y) * 0.5 + (upper.x - x)));
  FindEdgesAlong(search, area.image, {x, lowerY}, {1, 0}, float(lowerReach), area.roi);
  if (search.edges.empty()) return level;
  const PointFloat lower = search.edges[0].point;

  const PointFloat down = upper == lower ? PointFloat{} : UnitDirection(upper, lower);
  // The reading direction is the direction down the bar after a quarter turn: (0.6, 0.8) becomes
  // (0.8, -0.6).
  return {{(upper.x + lower.x) / 2, (upper.y + lower.y) / 2},
          {down.y, -down.x},
          std::trunc(float(right) - upper.x)};
}

Status ExtractScanLineWidths(const Area& area, bool skipFirst, BarSpaceWidths& scan) {
  const int height = area.rect.bottom - area.rect.top + 1;
  const int halfWidth = (area.rect.right - area.rect.left + 1) / 2;
  if (halfWidth < 6) return kBarcodeRegionTooSmall;
  const auto [from, direction, length] = ProbeForMainLine(area, halfWidth);
  // This is the largest odd width that fits the area: a height of 40 gives 39, and 41 stays 41.
  EdgeSearch search = MakeScanSearch(area.image, /*kernelSize=*/3, (height - 1) | 1);
  // A probed line starts on the edge of the first bar, so the search begins 3 pixels earlier to
  // meet that edge too.
  FindEdgesAlong(search, area.image, MovedAlong(from, direction, -3), direction, length);
  WidthsBetweenEdges(search.edges, skipFirst, scan);
  return kSuccess;
}

enum Attempt { kByProfile, kByEdges, kByEdgesFromSecond };

std::vector<Attempt> AttemptsFor(const Symbology* symbology) {
  if (symbology && symbology->NeedsTrueWidths()) return {kByEdges, kByProfile};
  if (symbology && symbology->MayHaveLightBars()) return {kByProfile, kByEdges, kByEdgesFromSecond};
  return {kByProfile, kByEdges};
}

Status Scan(const Area& area, Attempt attempt, BarSpaceWidths& scan) {
  if (IsEmpty(area.rect)) return kBarcodeRegionTooSmall;
  if (attempt == kByProfile) {
    ScanProfile(area, scan);
  } else if (const Status status =
                 ExtractScanLineWidths(area, attempt == kByEdgesFromSecond, scan)) {
    return status;
  }
  if (scan.EndsInBar()) return kSuccess;
  return attempt == kByEdgesFromSecond ? kBarcodeBadDataBarLimited : kBarcodeTooFewBars;
}

Status ReadArea(const Area& area, uint32_t type, bool validate, std::optional<Reading>& reading) {
  const Symbology* const symbology = FindSymbology(type);

  BarSpaceWidths scan;
  UnitWidths units;
  std::optional<Reading> best;
  Status status = kSuccess;
  bool checkFailed = false;
  for (const Attempt attempt : AttemptsFor(symbology)) {
    status = Scan(area, attempt, scan);
    if (status == kSuccess)
      status =
          symbology ? NormalizeBarSpaceWidths(*symbology, scan.elements, units) : kBarcodeBadType;
    // An unknown type has become kBarcodeBadType by now, so symbology is not null here. Each
    // attempt decodes into a fresh reading.
    if (status == kSuccess) status = DecodeUnits(*symbology, units, validate, reading.emplace());
    // The attempt at light bars fails on any clean label, and would hide this.
    checkFailed |= status == kBarcodeBadChecksum && symbology->MayHaveLightBars();
    if (status == kSuccess && (!best || reading->confidence > best->confidence)) best = reading;
    if (best && best->confidence == kFullConfidence) break;
  }
  // Without a failed check the status is that of the last attempt. The reading may still hold a
  // rejected attempt, so callers must go by the status.
  if (!best) return checkFailed ? kBarcodeBadChecksum : status;
  reading = best;
  return kSuccess;
}

}  // namespace

Status ReadBarcodeEngine(const GRImage_struct* image, const ROI_struct* roi, uint32_t type,
                         bool validate, std::optional<Reading>& reading) {
  return StatusOf([&] {
    const AutoGRImage upright(image->type);
    return ReadArea(AreaToRead(image, roi, upright), type, validate, reading);
  });
}

}  // namespace barcode
