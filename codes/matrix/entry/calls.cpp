/*
 * Runs a 2D code reader for two kinds of caller and turns its results into their report formats.
 * Code2DCall returns newly allocated C structs, while GWCode2DCall fills a host array whose
 * elements are laid out as HostReport. Both put the reading and the copying in one lambda, so that
 * a failure in either goes through the same call wrapper, and both formats share FillNumbers for
 * the fields they have in common.
 */
#include "codes/matrix/entry/calls.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/points.h"

namespace {

// GW_Code2DReport, with its handles as arrays.
struct HostReport {
  uint32_t codeType, binaryData;
  TypedArray1D<char> data;
  TypedArray1D<PointFloat> corners;
  uint32_t correctedErrors, erasures, rows, columns;

  auto Arrays() { return std::tie(data, corners); }
};
// The host's array of GW_Code2DReport is accessed as HostReport, so the two must keep the same
// fields in the same order.
static_assert(sizeof(HostReport) == sizeof(GW_Code2DReport));

// All but the data. A fifth corner closes the outline.
void FillNumbers(const Code2DReadResult& result, auto& report) {
  report.codeType = result.codeType;
  report.binaryData = result.binaryData;
  for (size_t i = 0; i < std::size(report.corners); ++i) {
    report.corners[i] = ToFloat(PixelCentre(result.corners[i % 4]));
  }
  report.correctedErrors = result.correctedErrors;
  report.erasures = result.erasures;
  report.rows = result.rows;
  report.columns = result.columns;
}

CallerResult<Code2DReport_struct> Fill2DCodeReports(const Code2DReadResults& results) {
  auto reports = NewResult<Code2DReport_struct, &Code2DReport_struct::data>(results.size());
  for (Code2DReport_struct* report = reports.get(); const Code2DReadResult& result : results) {
    FillNumbers(result, *report);
    // Text takes the string's closing zero along, but `dataLength` leaves it out: 12 characters
    // copy 13 bytes and report 12. Binary data is copied without it.
    const size_t length = result.data.size(), closingZero = !result.binaryData;
    report->data = CopyToCaller<char>({result.data.c_str(), length + closingZero}).release();
    report->dataLength = uint32_t(length);
    ++report;
  }
  return reports;
}

void FillGW2DCodeReports(const Code2DReadResults& results, TypedArray1D<HostReport>& reports) try {
  reports.Resize(results.size());
  for (size_t i = 0; i < results.size(); ++i) {
    reports[i].data.Assign(results[i].data);
    reports[i].corners.Resize(5);
    FillNumbers(results[i], reports[i]);
  }
} catch (...) {
  // A failure part-way would leave some elements filled and others not, so the array is emptied
  // before the exception goes on.
  reports.Reset();
  throw;
}

}  // namespace

Code2DReport_struct* Code2DCall(uint32_t id, Code2DReader&& reader, const GRImage_struct* image,
                                const ROI_struct* roi, const Code2DReadOptions& options,
                                uint32_t* count, const char* name) {
  Code2DReadResults results;
  const auto read = [&] {
    results = Read2DCodesImpl(image, roi, options, reader);
    return Fill2DCodeReports(results);
  };
  Code2DReport_struct* reports = CCallReturning(id, {Read(image)}, read, name);
  // `results` may be filled although copying them failed, so the count follows `reports`.
  SetIfGiven(count, reports ? results.size() : 0);
  return reports;
}

void GWCode2DCall(uint32_t id, Code2DReader&& reader, const GW_GRImage_struct* image,
                  const GW_ROI* roi, const Code2DReadOptions* options, uint32_t* count,
                  GWHandle reports, GW_Error_struct* error, const char* name) {
  const auto read = [&](auto* source) {
    const auto results = Read2DCodesImpl(source, AutoROI::OrEmpty(roi), *options, reader);
    SetIfGiven(count, results.size());
    FillGW2DCodeReports(results, *CZRGWArray<HostReport>(reports));
  };
  GWCall(id, error, {Read(image), NotNull(options)}, read, name);
}
