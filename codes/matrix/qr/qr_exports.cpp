/*
 * Two C entry points read one symbol through the same ReadOptions and ReadQRCodeImpl, and differ
 * in how they hand over the result. ovraReadQRCode returns a new report that owns copies of the
 * text and segments; GW_ReadQRCode fills a report and an array handle supplied by the caller. Both
 * set the scalars whether or not a symbol is found, but text and corners only after a successful
 * read.
 */
#include "gw/qr.h"

#include "codes/matrix/qr/reader.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"

namespace {

// Overlays the elements of the caller's segment array, so the fields must keep the order of
// GW_QRCodeSegment. The assertion below compares sizes only and would not notice two fields of
// equal size exchanged.
struct HostSegment {
  uint32_t type, value;
  TypedArray1D<char> text;

  auto Arrays() { return std::tie(text); }
};
static_assert(sizeof(HostSegment) == sizeof(GW_QRCodeSegment));

// Fills the numbers, which both reports have under the same names.
void FillReportScalars(auto& report, const qr::ReadOptions& options,
                       const std::optional<qr::Reading>& reading) {
  // Used when nothing was read: the report then repeats the requested model, polarity and
  // sampling, with auto left as auto, and has zero as size, version and error count.
  const qr::Reading unread{{options.model, options.finders.polarity, 0, {}},
                           options.sampling,
                           {options.model, 0, false, 0, {}}};
  const auto& [place, sampling, decoded] = reading ? *reading : unread;
  report.found = reading.has_value();
  report.errorCount = decoded.errorCount;
  report.symbolSize = place.size;
  report.version = decoded.version;
  report.model = decoded.model;
  report.dataType = decoded.message.dataType;
  report.polarity = place.polarity;
  report.mirrored = decoded.mirrored;
  report.appendPosition = decoded.message.appendPosition;
  report.appendTotal = decoded.message.appendTotal;
  report.applicationIndicator = decoded.message.applicationIndicator;
  report.eciDesignator = decoded.message.eciDesignator;
  report.appendParity = decoded.message.appendParity;
  report.contrast = place.contrast;
  report.samplingMethod = sampling.demodulationMode;
  report.samplesPerModule = sampling.cellSampleSize;
  report.cellFilter = sampling.cellFilterMode;
}

// The span views the reading, which must outlive it. It is empty without a reading, so both
// exports can copy segments before they test for one.
std::span<const qr::QRSegment> SegmentsOf(const std::optional<qr::Reading>& reading) {
  if (!reading) return {};
  return reading->decoded.message.segments;
}

CallerResult<QRCodeSegment_struct> CopyQRSegmentsToArray(std::span<const qr::QRSegment> segments) {
  auto array = NewResult<QRCodeSegment_struct, &QRCodeSegment_struct::data>(segments.size());
  // Each release() passes a copied text on to its array element. No terminator is added here, so
  // readers must go by the length stored beside it.
  for (QRCodeSegment_struct* copy = array.get(); const auto& [type, value, text] : segments)
    *copy++ = {type, value, CopyToCaller<char>(text).release(), uint32_t(text.size())};
  return array;
}

void CopyQRSegmentsToGWArray(std::span<const qr::QRSegment> segments, GWHandle handle) {
  const CZRGWArray<HostSegment> array(handle);
  // Without segments this leaves a length of zero, so a handle that is used again does not keep
  // those of an earlier read.
  array->Resize(segments.size());
  for (HostSegment* copy = array->begin(); const auto& [type, value, text] : segments) {
    copy->type = type;
    copy->value = value;
    copy++->text.Assign(text);
  }
}

}  // namespace

extern "C" QRCodeReport_struct* ovraReadQRCode(const GRImage_struct* image, const ROI_struct* roi,
                                               uint32_t reserved,
                                               const QRSymbolOptions_struct* symbolOptions,
                                               const QRSizeLimits_struct* sizeLimits,
                                               const QRSearchSettings_struct* searchSettings) {
  using Report = QRCodeReport_struct;
  return CCallReturning(618, {Read(image), Require(reserved == 0, kQrBadReservedArgument)}, [&] {
    const qr::ReadOptions options(image, roi, symbolOptions, sizeLimits, searchSettings);
    const auto reading = qr::ReadQRCodeImpl(image, roi, options);
    auto report = NewResult<Report, &Report::text, &Report::segments>();
    FillReportScalars(*report, options, reading);
    report->segments = CopyQRSegmentsToArray(SegmentsOf(reading)).release();
    report->segmentCount = uint32_t(SegmentsOf(reading).size());
    if (!reading) return report;
    const std::string text = reading->decoded.message.Text();
    // The extra byte is the terminator of c_str(), which textLength leaves out: a text of 5 bytes
    // is copied as 6 and reported as 5.
    report->text = CopyToCaller<char>({text.c_str(), text.size() + 1}).release();
    report->textLength = uint32_t(text.size());
    std::ranges::copy(reading->place.corners, report->corners);
    return report;
  });
}

extern "C" void GW_ReadQRCode(const GW_GRImage_struct* image, const GW_ROI* roi,
                              const QRSymbolOptions_struct* symbolOptions,
                              const QRSizeLimits_struct* sizeLimits,
                              const QRSearchSettings_struct* searchSettings, uint32_t /*reserved*/,
                              GW_QRMatrixCodeReport* report, GWHandle segments,
                              GW_Error_struct* error) {
  GWCall(612, error, {Read(image), NotNull(report)}, [&](auto* source) {
    const AutoROI region = AutoROI::OrEmpty(roi);
    const qr::ReadOptions options(source, region, symbolOptions, sizeLimits, searchSettings);
    const auto reading = qr::ReadQRCodeImpl(source, region, options);
    FillReportScalars(*report, options, reading);
    CopyQRSegmentsToGWArray(SegmentsOf(reading), segments);
    if (!reading) return;
    const auto [a, b, c, d] = reading->place.corners;
    CZRGWArray<char>(&report->text)->Assign(reading->decoded.message.Text());
    // Repeating the first corner closes the outline, so this report has five points where
    // ovraReadQRCode gives four.
    CZRGWArray<PointFloat>(&report->corners)->Assign(std::array{a, b, c, d, a});
  });
}
