/*
 * Stores and loads a contour together with its searched region, and hangs it on an image or
 * fetches it from there. The same exchange code serves both directions, so the order of its calls
 * is the stored layout and must stay as it is. Loading a region adds its parts to the ROI one at a
 * time, while saving walks through the parts that are there. Lengths that must agree are checked
 * right after the points and curvatures are exchanged.
 */
#include "geometricmatching/contours/contour.h"

#include "platform/services/regions/roi_shapes.h"

namespace GeometricMatching {
namespace {

// In this order; a calibration stores the colours of its region the other way round.
void ExchangeRedGreenBlue(PropertyExchange& exchange, RGB_struct& colour) {
  exchange(colour.red, colour.green, colour.blue, colour.alpha);
}

void ExchangeROIContour(PropertyExchange& exchange, ROIContour_struct& head,
                        std::vector<int32_t>& words) {
  exchange(head.reserved[1]);
  ExchangeRedGreenBlue(exchange, head.colour);
  exchange(head.id, head.excluded, head.reserved[0], head.kind, words);
}

// Kind and words have to be read before the part can be added, so the whole head goes into a local
// first and is copied over the added part at the end.
void LoadROIContour(PropertyExchange& exchange, ROI_struct* roi) {
  ROIContour_struct head{}, *added;
  std::vector<int32_t> words;
  ExchangeROIContour(exchange, head, words);
  ThrowIfError(AddROIContour(roi, head.kind, words, &added));
  ThrowIfError(ValidateROIContour(added));
  // The local head started out zeroed. Without these two lines the final assignment would wipe the
  // added part's pointer to its words and their count.
  head.words = added->words;
  head.wordCount = added->wordCount;
  *added = head;
}

bool IsEmptyOrAsLong(const auto& list, const auto& other) {
  return list.empty() || list.size() == other.size();
}

}  // namespace

void ContourRegion::Exchange(PropertyExchange& exchange) {
  // Works on a copy because adding parts while loading changes the region itself. The copy also
  // keeps the stored count steady as the loop's limit.
  ROI_struct head = *roi;
  exchange(head.bounds.left, head.bounds.top, head.bounds.right, head.bounds.bottom);
  ExchangeRedGreenBlue(exchange, head.colour);
  exchange(head.lastId, head.contourCount);
  if (exchange.IsLoading()) {
    for (uint32_t i = 0; i < head.contourCount; ++i) LoadROIContour(exchange, roi);
    // The copy still has the list ends from before the additions, so the current ones are taken
    // over before it replaces the region's head.
    head.first = roi->first;
    head.last = roi->last;
    *roi = head;
    return;
  }
  for (ROIContour_struct& contour : WritableContoursOf(roi)) {
    std::vector words(ContourWords(&contour).begin(), ContourWords(&contour).end());
    ExchangeROIContour(exchange, contour, words);
  }
}

void Contour::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kContourVersion, kContourDataTooNew);
  exchange(pixel.points, realWorld.points, pixel.curvature, realWorld.curvature);
  // For 100 pixel points, for example, the pixel curvature must have 0 or 100 values, so that one
  // index serves both lists.
  ThrowUnless(IsEmptyOrAsLong(realWorld.points, pixel.points) &&
                  IsEmptyOrAsLong(pixel.curvature, pixel.points) &&
                  IsEmptyOrAsLong(realWorld.curvature, realWorld.points),
              kDataEndEarly);
  exchange(pixel.fit, realWorld.fit, region);
  // The binding must name every field of the parameters, so a field added to them stops the build
  // here until the stored layout is considered.
  auto& [mode, threshold, filterSize, minimumLength, step, endGap, subpixel] = curveParameters;
  exchange(mode, threshold, filterSize, minimumLength, step, endGap, subpixel, offset);
}

void ContourPayload::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kContourVersion, kContourDataTooNew);
  exchange(contour);
}

std::shared_ptr<const Contour> GetContour(const GRImage_struct* image) {
  const ContourPayload payload = ContourExtraInfo::PayloadOf(image);
  ThrowUnless(bool(payload), kContourNotExtracted);
  return payload.contour;
}

std::shared_ptr<const Contour> AttachContourToImage(GRImage_struct* image, Contour contour) {
  const auto shared = std::make_shared<Contour>(std::move(contour));
  // This call may have written the pixels that the contour belongs to.
  ThrowIfError(SuspendDisposeOnImageWrite(image, ContourExtraInfo::kClassId));
  ContourExtraInfo::Attach(image, {shared});
  return shared;
}

}  // namespace GeometricMatching
