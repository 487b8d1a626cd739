// Golden-template inspection; ovra/golden_template.h has the rules. Failures are thrown.
#pragma once

#include <vector>

#include "COMSupport/px_extra_info.h"
#include "geometry/rotated_outline.h"
#include "ovra/golden_template.h"
#include "platform/services/images/scratch_image.h"

namespace Inspection {

inline constexpr size_t kMostAlignmentPoints = 50;

// It never changes once it is attached. The golden pixels are those of the image that carries it.
struct Template {
  // Only carried through files.
  GoldenCompareOptions storedOptions{.alignmentMode = -1,
                                     .intensityCorrection = -1,
                                     .edgeThickness = 1,
                                     .brightThreshold = -1,
                                     .darkThreshold = -1,
                                     .thresholdDefects = -1};
  AutoGRImage mask{OVRA_IMAGE_U8, 0, 0, 3};
  std::vector<Point_struct> alignmentPoints;
  PointFloat originOffset{};

  void Exchange(PropertyExchange& exchange);
};

inline constexpr ExtraInfoClass kInspectionClass{
    .id = MakeGuid("8FE6F9A7-7D41-440B-8271-51566E990901"),
    .version = 0x80000,
    .tooNew = kGoldenDataTooNew,
    .learntFromPixels = true,
    .kind = kInfoGoldenTemplate};
using InspectionExtraInfo = PXExtraInfo<kInspectionClass, std::shared_ptr<Template>>;

// kNoGoldenTemplate also if the image's size or type are no longer the template's.
std::shared_ptr<const Template> GetGoldenTemplate(const GRImage_struct* golden);

void LearnGoldenTemplateImpl(GRImage_struct* golden, const GRImage_struct* mask,
                             PointFloat originOffset);

// Returns where the template lies in the image.
RotatedOutline CompareGoldenTemplateImpl(const GRImage_struct* image, const GRImage_struct* golden,
                                         GRImage_struct* bright, GRImage_struct* dark,
                                         const GoldenCompareOptions& options,
                                         const PatternMatchRecord& location);

}  // namespace Inspection
