/*
 * Exposes keypoint description and matching to callers through two families of entry points. The
 * plain C functions take raw pointers and hand back newly built reports, while the GW functions
 * write their results into arrays the caller passes as handles. Both turn their input into spans
 * or a FeatureSetView, run DescribeKeypoints or MatchFeatureSets inside a call wrapper, and
 * convert what comes back. A description report can be passed straight to ovraFeatureMatching,
 * since its keypoints and descriptors run in parallel under one count.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/keypoints.h"
#include "keypoints/description/matching.h"
#include "private/keypoints.h"

using namespace Description;

namespace {

// A null pointer is accepted only with a count of zero or less; null with a count of 5 throws
// kNullPointer.
std::span<const PointFloat> CallersKeypoints(const PointFloat* keypoints, int32_t count) {
  ThrowUnless(keypoints || count <= 0, kNullPointer);
  return CallerElements(keypoints, count);
}

CallerResult<FeatureDescriptionReport_struct> BuildDescriptionReport(const FeatureSet& set) {
  using Report = FeatureDescriptionReport_struct;
  using Entry = FeatureDescriptor_struct;
  auto report = NewResult<Report, &Report::keypoints, &Report::descriptors>();
  // One count serves both arrays, because DescribeKeypoints makes one descriptor for each keypoint
  // it keeps. It can be below the number passed in, as keypoints too near the image edge are
  // dropped.
  report->numKeypoints = int32_t(set.keypoints.size());
  report->keypoints = CopyToCaller<PointFloat>(set.keypoints).release();
  Entry* entry = NewResult<Entry, &Entry::descriptor>(set.descriptors.size()).release();
  // Attached before the loop fills it, so that if a copy throws midway the array already hangs on
  // the report instead of on a local pointer alone.
  report->descriptors = entry;
  for (const BinaryDescriptor& descriptor : set.descriptors)
    *entry++ = {CopyToCaller<uint8_t>(descriptor).release(), sizeof descriptor};
  return report;
}

CallerResult<FeatureMatchReport_struct> BuildMatchReport(const FeatureMatches& found) {
  using Report = FeatureMatchReport_struct;
  // No matches gives a null result, not a report with a count of zero.
  if (found.matches.empty()) return nullptr;
  auto report = NewResult<Report, &Report::matches, &Report::distances, &Report::transform>();
  report->numMatches = int32_t(found.matches.size());
  report->matches = CopyToCaller<FeatureMatch_struct>(found.matches).release();
  report->distances = CopyToCaller<double>(found.distances).release();
  report->transform = CopyToCaller<double>(found.transform).release();
  return report;
}

// The view keeps the report's own descriptor pointers, so the report must outlive it.
FeatureSetView ViewOf(const FeatureDescriptionReport_struct& set) {
  FeatureSetView view{CallersKeypoints(set.keypoints, set.numKeypoints), {}};
  for (const auto& entry : CallerElements(set.descriptors, set.numKeypoints))
    view.descriptors.push_back(entry.descriptor);
  return view;
}

FeatureSetView ViewOf(GWHandle keypoints, GWHandle descriptors) {
  FeatureSetView view{HostElements<const PointFloat>(keypoints), {}};
  for (const GWHandle entry : HostElements<const GWHandle>(descriptors)) {
    const auto bytes = HostElements<const uint8_t>(entry);
    // An entry shorter than 64 bytes becomes null instead of being skipped, so descriptor i still
    // belongs to keypoint i.
    view.descriptors.push_back(bytes.size() >= sizeof(BinaryDescriptor) ? bytes.data() : nullptr);
  }
  return view;
}

}  // namespace

extern "C" FeatureDescriptionReport_struct* ovraFeatureDescription(const GRImage_struct* image,
                                                                   const PointFloat* keypoints,
                                                                   int32_t numKeypoints,
                                                                   int32_t descriptorType) {
  return CCallReturning(40582, {Read(image)}, [&] {
    // Any descriptorType other than OVRA_DESCRIPTOR_FREAK selects the BRISK pattern.
    return BuildDescriptionReport(
        DescribeKeypoints(image, CallersKeypoints(keypoints, numKeypoints), descriptorType));
  });
}

extern "C" FeatureMatchReport_struct* ovraFeatureMatching(
    const FeatureDescriptionReport_struct* set1, const FeatureDescriptionReport_struct* set2,
    double distanceLimit, double tolerance) {
  return CCallReturning(40583, {NotNull(set1, set2)}, [&] {
    return BuildMatchReport(
        MatchFeatureSets(ViewOf(*set1), ViewOf(*set2), distanceLimit, tolerance));
  });
}

extern "C" void GW_FeatureDescription(const GW_GRImage_struct* image, GWHandle keypoints,
                                      int32_t descriptorType, GWHandle descriptors,
                                      GW_Error_struct* error) {
  GWCall(40577, error, {Read(image)}, [&](auto* source) {
    // The keypoints handle is both input and output. The whole set is computed before anything is
    // written, so a throw here leaves the caller's arrays as they were.
    const FeatureSet set =
        DescribeKeypoints(source, HostElements<const PointFloat>(keypoints), descriptorType);
    const CZRGWArray<TypedArray1D<uint8_t>> list(descriptors);
    list->Resize(set.descriptors.size());
    for (size_t i = 0; i < set.descriptors.size(); ++i) (*list)[i].Assign(set.descriptors[i]);
    // Replaces the input with the kept keypoints, to line up with the descriptors: of 5 keypoints
    // with 2 too near the edge, 3 remain beside 3 descriptors.
    CZRGWArray<PointFloat>(keypoints)->Assign(set.keypoints);
  });
}

extern "C" void GW_FeatureMatching(GWHandle keypoints1, GWHandle keypoints2, GWHandle descriptors1,
                                   GWHandle descriptors2, double distanceLimit, double tolerance,
                                   GWHandle matches, GWHandle distances, GWHandle transform,
                                   GW_Error_struct* error) {
  GWCall(40578, error, {}, [&] {
    const FeatureMatches found =
        MatchFeatureSets(ViewOf(keypoints1, descriptors1), ViewOf(keypoints2, descriptors2),
                         distanceLimit, tolerance);
    // Unlike the C function, an empty result is still assigned, which replaces earlier contents.
    CZRGWArray<FeatureMatch_struct>(matches)->Assign(found.matches);
    CZRGWArray<double>(distances)->Assign(found.distances);
    CZRGWArray2D<double>(transform)->AssignFrom(found.transform.data(), 3, 3);
  });
}

extern "C" void Priv_GW_MatchFeatures(const GW_GRImage_struct* image1,
                                      const GW_GRImage_struct* image2, const void*,
                                      GW_Error_struct* error) {
  GWCall(40181, error, {Read(image1), Read(image2)}, [] {});
}
