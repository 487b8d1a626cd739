/*
 * Offers the feature vectors through two C interfaces, which take the bins and cells in a
 * different order and hand over the result differently. The first returns a new report that owns a
 * copy of the values; the second assigns them to an array the caller passes in.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/keypoints.h"
#include "keypoints/extraction/feature_vectors.h"
#include "platform/services/regions/roi.h"

using namespace Extraction;

extern "C" FeatureVectorReport_struct* ovraFeatureExtraction(const GRImage_struct* image,
                                                             const ROI_struct* roi, int32_t bins,
                                                             int32_t cellsX, int32_t cellsY,
                                                             int32_t method) {
  using Report = FeatureVectorReport_struct;
  // A negative count becomes a huge unsigned one, which the upper limits refuse: -1 cells turn
  // into 4294967295.
  const GridOptions options{uint32_t(cellsX), uint32_t(cellsY), uint32_t(bins)};
  return CCallReturning(40584, {Read(image)}, [&]() -> CallerResult<Report> {
    const std::vector<float> features = ExtractFeatureVector(image, roi, options, method);
    // Happens for an unknown method, as the known ones give at least one cell of 2 bins.
    if (features.empty()) return nullptr;
    auto report = NewResult<Report, &Report::features>();
    *report = {CopyToCaller<float>(features).release(), int32_t(features.size())};
    return report;
  });
}

extern "C" void GW_FeatureExtraction(const GW_GRImage_struct* image, const GW_ROI* roi,
                                     int32_t cellsX, int32_t cellsY, int32_t bins, int32_t method,
                                     GWHandle features, GW_Error_struct* error) {
  const GridOptions options{uint32_t(cellsX), uint32_t(cellsY), uint32_t(bins)};
  GWCall(40579, error, {Read(image)}, [&](auto* source) {
    CZRGWArray<float>(features)->Assign(
        ExtractFeatureVector(source, AutoROI::OrEmpty(roi), options, method));
  });
}
