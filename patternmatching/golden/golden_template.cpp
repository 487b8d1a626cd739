/*
 * Builds the template that comparisons need, attaches it to the golden image, fetches it back and
 * carries it through files. Learning completes the template before attaching it, and both fetching
 * and file exchange check it again, as the image may have changed since or the file may hold
 * unusable data.
 */
#include "patternmatching/golden/alignment.h"
#include "patternmatching/golden/golden.h"
#include "platform/services/regions/rectangles.h"

namespace Inspection {

void Template::Exchange(PropertyExchange& exchange) {
  const PropertyExchangeVersionScope scope(exchange, kInspectionClass.version, kGoldenDataTooNew);
  auto& [alignment, correction, thickness, bright, dark, labels] = storedOptions;
  // These exchanges fix the order of the data in a file, so a changed sequence would no longer
  // read older files.
  exchange(alignment, correction, thickness, bright, dark, labels);
  ThrowIfError(DoImagePropertyExchange(mask, exchange));
  exchange(alignmentPoints, originOffset);
  const auto isInside = [&](Point_struct point) { return IsInside(mask, point); };
  ThrowUnless(mask->type == OVRA_IMAGE_U8 && alignmentPoints.size() <= kMostAlignmentPoints &&
                  std::ranges::all_of(alignmentPoints, isInside),
              kNoGoldenTemplate);
}

std::shared_ptr<const Template> GetGoldenTemplate(const GRImage_struct* golden) {
  const auto learnt = InspectionExtraInfo::PayloadOf(golden);
  ThrowUnless(learnt && golden->type == OVRA_IMAGE_U8 && HasPixels(golden) &&
                  SameSize(learnt->mask, golden),
              kNoGoldenTemplate);
  return learnt;
}

void LearnGoldenTemplateImpl(GRImage_struct* golden, const GRImage_struct* mask,
                             PointFloat originOffset) {
  constexpr int kShortestSide = 5;
  ThrowUnless(golden->type == OVRA_IMAGE_U8 && (!mask || mask->type == OVRA_IMAGE_U8),
              kTypeNotSupported);
  ThrowUnless(!mask || SameSize(mask, golden), kSizesDiffer);
  ThrowUnless(std::min(golden->width, golden->height) >= kShortestSide, kSizesDiffer);
  const auto learnt = std::make_shared<Template>();
  // Even without a mask the template gets one of the golden image's size, since GetGoldenTemplate
  // tests that size.
  ThrowIfError(mask ? CopyImagePixels(mask, learnt->mask)
                    : ResizeImage(learnt->mask, golden->width, golden->height));
  learnt->alignmentPoints = ChooseAlignmentPoints(golden);
  learnt->originOffset = originOffset;
  // A failure further up leaves an earlier template in place.
  InspectionExtraInfo::Attach(golden, learnt);
}

}  // namespace Inspection
