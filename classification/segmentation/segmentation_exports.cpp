/*
 * Offers the segmentation and the distance proposal through two C interfaces. The ovra functions
 * take a session handle, plain pointers and a count, while the GW functions take a session number,
 * host handles and an error record. Each one lists what it holds and requires, then does its work
 * in a lambda that converts the arguments, calls SegmentByColour or ProposeMaxDistance and hands
 * back the result. Null options stand for the defaults in the ovra functions, whereas the GW
 * functions list them as required.
 */
#include "classification/segmentation/segmentation.h"
#include "classification/sessions/handles.h"
#include "classification/sessions/host_records.h"
#include "gw/colour_classifier.h"
#include "io/string_list.h"

using namespace Classification;

namespace {

using Options = ColorSegmentationOptions_struct;
using Label = ColorSegmentationLabel_struct;
using Report = ColorSegmentationReport_struct;

CallerResult<Report> ReportForCaller(std::span<const ClassLabel> found) {
  auto report = NewResult<Report, &Report::labels>();
  // Ownership of the array passes to the report's field with release(), and that of each text to
  // its entry in the same way.
  report->labels = NewResult<Label, &Label::className>(found.size()).release();
  // labelCount is also the write index, so it has to start at 0, and it ends as the number of
  // entries.
  for (const auto& [name, label] : found)
    report->labels[report->labelCount++] = {TextForCaller(name).release(), label};
  return report;
}

}  // namespace

extern "C" Report* ovraSupervisedColorSegmentation(const ClassificationSessionHandle* handle,
                                                   GRImage_struct* labelImage,
                                                   const GRImage_struct* source,
                                                   const ROI_struct* roi, const Label* labels,
                                                   uint32_t labelCount, uint32_t maxDistance,
                                                   uint32_t minimumScore, const Options* options) {
  return CCallReturning(
      40478, {HoldSession(handle, Access::kRead), Read(source), Write(labelImage)}, [&] {
        std::vector<ClassLabel> wanted;
        // A null name is taken as the empty one, which stands for unknown pixels. If there are no
        // entries, the list stays empty and SegmentByColour takes all classes.
        for (const auto [name, label] : CallerElements(labels, labelCount))
          wanted.push_back({name ? name : "", label});
        return ReportForCaller(SegmentByColour(
            *handle->session, source, labelImage, roi, wanted,
            {options ? *options : kDefaultSegmentationOptions, maxDistance, minimumScore}));
      });
}

extern "C" int ovraGetColorSegmentationMaxDistance(const ClassificationSessionHandle* handle,
                                                   const Options* options, uint32_t mode,
                                                   int32_t* maxDistance) {
  // The result is stored only after ProposeMaxDistance has returned, so a thrown failure leaves
  // the caller's value as it was.
  return CCall(40479, {HoldSession(handle, Access::kRead), NotNull(maxDistance)}, [&] {
    *maxDistance = ProposeMaxDistance(*handle->session,
                                      options ? *options : kDefaultSegmentationOptions, mode);
  });
}

extern "C" void GW_SupervisedColorSegmentation(const uint32_t* number,
                                               const GW_GRImage_struct* source,
                                               GW_GRImage_struct* labelImage, const GW_ROI* roi,
                                               GWHandle labels, uint32_t maxDistance,
                                               uint32_t minimumScore, const Options* options,
                                               GWHandle foundLabels, GW_Error_struct* error) {
  // The handle is looked up first because HoldSession needs it in the list below. The lambda uses
  // it only after that list has been built.
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40428, error,
         {Read(source), Write(labelImage), HoldSession(handle, Access::kRead), NotNull(options)},
         [&](auto* from, auto* to) {
           std::vector<ClassLabel> wanted;
           for (const auto [name, label] : HostElements<const GW_ClassLabel>(labels))
             wanted.push_back({std::string(HostString(name)), label});
           const std::vector<ClassLabel> found =
               SegmentByColour(*handle->session, from, to, AutoROI::OrEmpty(roi), wanted,
                               {*options, maxDistance, minimumScore});
           // The names are passed as views into the strings of `found`, so that list has to live
           // until the records are set.
           SetNamedRecords<uint32_t>(foundLabels, found, [](const ClassLabel& entry) {
             return std::pair(std::string_view(entry.className), entry.label);
           });
         });
}

extern "C" void GW_GetColorSegmentationMaxDistance(const uint32_t* number, const Options* options,
                                                   uint32_t mode, int32_t* maxDistance,
                                                   GW_Error_struct* error) {
  const ClassificationSessionHandle* handle = FindSession(number);
  GWCall(40429, error, {HoldSession(handle, Access::kRead), NotNull(options, maxDistance)},
         [&] { *maxDistance = ProposeMaxDistance(*handle->session, *options, mode); });
}
