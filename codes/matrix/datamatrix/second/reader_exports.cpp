/*
 * Offers the reader to C callers and to the host, in three versions each. The exported functions
 * just gather their arguments into a DataMatrixRequest; ReadForCaller and ReadForHost then build
 * the state, run the read and fill the report. The C side gets a newly allocated report, while the
 * host side has its own report and arrays filled. Versions 3 and 4 take advanced options, and
 * version 4 also leaves the grade for later and hands out the mean light.
 */
#include "codes/matrix/datamatrix/second/stages.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/data_matrix.h"
#include "platform/services/attachments/extra_info.h"

namespace {

using AdvancedOption = DataMatrixAdvancedOption_struct;

// The fields that both kinds of report have.
void FillReportScalars(auto& report, const DataMatrixReadState& state) {
  // Gives a zero of the same type when nothing was found. The fields set without it are reported
  // even then, and show the options or what the last settled values were.
  const auto ifFound = [&](auto value) { return state.found ? value : decltype(value){}; };
  const DataMatrixAttempt& result = state.result;
  const GradedSymbol& symbol = result.symbol;
  report.found = state.found;
  report.binaryData = ifFound(result.binaryData);
  // ECC 200 counts corrected errors in the symbol, the older levels in `correctedBits`.
  report.correctedErrors = ifFound(symbol.ecc == 200 ? symbol.errorCount : result.correctedBits);
  report.erasures = ifFound(symbol.erasureCount);
  report.aspectRatio = result.aspectRatio;
  report.rows = ifFound(symbol.rows);
  report.columns = ifFound(symbol.columns);
  report.ecc = symbol.ecc;
  report.polarity = symbol.polarity;
  report.cellFill = result.cellFill;
  report.borderIntegrity = ifFound(result.borderScore);
  // Compared with 1, so that an automatic setting does not count as mirrored.
  report.mirrored = ifFound(result.mirror == 1);
  report.minEdgeStrength = ifFound(result.minEdgeStrength);
  report.demodulationMode = result.sampling.demodulationMode;
  report.cellSampleSize = result.sampling.cellSampleSize;
  report.cellFilterMode = result.sampling.cellFilterMode;
  report.iterations = state.attempts;
}

// The default of `name` is evaluated at the call, so it is the name of the exported function. A
// helper put between the two would change it.
DataMatrixReport_struct* ReadForCaller(GRImage_struct* image, const ROI_struct* roi,
                                       const DataMatrixRequest& request, float* meanLight = nullptr,
                                       const char* name = __builtin_FUNCTION()) {
  const auto read = [&] {
    DataMatrixReadState state(image, roi, request);
    ReadDataMatrix2Impl(state, request);

    auto report = NewResult<DataMatrixReport_struct, &DataMatrixReport_struct::data>();
    FillReportScalars(*report, state);
    if (state.found) {
      const std::string& data = state.result.data;
      // The buffer has one byte more than `dataLength` says. `release` passes its ownership to the
      // report.
      report->data = NewResult<uint8_t>(data.size() + 1).release();
      report->dataLength = uint32_t(data.size());
      std::ranges::copy(data, report->data);
      std::ranges::copy(state.result.symbol.corners, report->corners);
    }
    // Also set when nothing was found. It is 0 unless a symbol was read and prepared for later
    // grading.
    SetIfGiven(meanLight, state.meanLight);
    return report;
  };
  return CCallReturning(615, {Write(image)}, read, name);
}

// A null or empty list turns GS1 on. A list with other options leaves GS1 off unless it names it,
// since the default is replaced as a whole.
std::span<const AdvancedOption> OptionsOrDefault(const AdvancedOption* options, uint32_t count) {
  // Static, because the returned span points to it after the call.
  static constexpr AdvancedOption kDefault[] = {{OVRA_DATA_MATRIX_GS1, 1}};
  if (!options || count == 0) return kDefault;
  return {options, count};
}

// Takes the request by value, since the advanced options are put into it from the host's handle.
// As in ReadForCaller, `name` is that of the exported function.
void ReadForHost(GW_GRImage_struct* image, const GW_ROI* hostRegion, DataMatrixRequest request,
                 GWHandle options, GW_DataMatrixReport* report, float* meanLight,
                 GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto read = [&](GRImage_struct* source) {
    const AutoROI roi = AutoROI::OrEmpty(hostRegion);
    // No default steps in here, so without options GS1 stays off, unlike in the later C functions.
    request.advancedOptions = HostElements<const AdvancedOption>(options);
    DataMatrixReadState state(source, roi, request);
    ReadDataMatrix2Impl(state, request);

    // When nothing is found the host's data and corners are not assigned; the scalars are still
    // written, with `found` false.
    if (state.found) {
      const auto [a, b, c, d] = state.result.symbol.corners;
      CZRGWArray<char>(&report->data)->Assign(state.result.data);
      // The first corner is repeated at the end, which gives five points and a closed outline.
      CZRGWArray<PointFloat>(&report->corners)->Assign(std::array{a, b, c, d, a});
    }
    FillReportScalars(*report, state);
    SetIfGiven(meanLight, state.meanLight);
  };
  // The image is opened for writing just when grading is asked for, since that attaches data to
  // it.
  const bool grading = request.gradingMode != OVRA_DATA_MATRIX_READ_ONLY;
  GWCall(600, error, {grading ? Write(image) : Read(image), NotNull(report)}, read, name);
}

}  // namespace

// Passes no advanced options, so all of them are off, GS1 too.
extern "C" DataMatrixReport_struct* ovraReadDataMatrixBarcode2(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings) {
  return ReadForCaller(image, roi, {gradingMode, symbolOptions, sizeLimits, searchSettings});
}

// A null `options` or a count of 0 selects the default list, which reads GS1.
extern "C" DataMatrixReport_struct* ovraReadDataMatrixBarcode3(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings, const AdvancedOption* options,
    uint32_t optionCount) {
  return ReadForCaller(image, roi,
                       {gradingMode, symbolOptions, sizeLimits, searchSettings,
                        OptionsOrDefault(options, optionCount)});
}

// With grading prepared, the cell data is stored with the image instead of a finished AIM grade,
// and `meanLight` receives the measured light. It may be null.
extern "C" DataMatrixReport_struct* ovraReadDataMatrixBarcode4(
    GRImage_struct* image, const ROI_struct* roi, uint32_t gradingMode,
    const DataMatrixSymbolOptions_struct* symbolOptions,
    const DataMatrixSizeLimits_struct* sizeLimits,
    const DataMatrixSearchSettings_struct* searchSettings, const AdvancedOption* options,
    uint32_t optionCount, float* meanLight) {
  return ReadForCaller(image, roi,
                       {gradingMode, symbolOptions, sizeLimits, searchSettings,
                        OptionsOrDefault(options, optionCount), /*gradesLater=*/true},
                       meanLight);
}

// The host passes the grading mode after the records, whereas the request has it first, so the
// order changes here.
extern "C" void GW_ReadDataMatrixBarcode2(GW_GRImage_struct* image, const GW_ROI* roi,
                                          const DataMatrixSymbolOptions_struct* symbolOptions,
                                          const DataMatrixSizeLimits_struct* sizeLimits,
                                          const DataMatrixSearchSettings_struct* searchSettings,
                                          uint32_t gradingMode, GW_DataMatrixReport* report,
                                          GW_Error_struct* error) {
  ReadForHost(image, roi, {gradingMode, symbolOptions, sizeLimits, searchSettings},
              /*options=*/nullptr, report, /*meanLight=*/nullptr, error);
}

// An empty option list is passed on as it is, so GS1 has to be asked for.
extern "C" void GW_ReadDataMatrixBarcode3(GW_GRImage_struct* image, const GW_ROI* roi,
                                          const DataMatrixSymbolOptions_struct* symbolOptions,
                                          const DataMatrixSizeLimits_struct* sizeLimits,
                                          const DataMatrixSearchSettings_struct* searchSettings,
                                          uint32_t gradingMode, GWHandle options,
                                          GW_DataMatrixReport* report, GW_Error_struct* error) {
  ReadForHost(image, roi, {gradingMode, symbolOptions, sizeLimits, searchSettings}, options, report,
              /*meanLight=*/nullptr, error);
}

// The empty braces hold the place of the advanced options, which ReadForHost fills in from the
// handle; they are needed to reach `gradesLater`.
extern "C" void GW_ReadDataMatrixBarcode4(GW_GRImage_struct* image, const GW_ROI* roi,
                                          const DataMatrixSymbolOptions_struct* symbolOptions,
                                          const DataMatrixSizeLimits_struct* sizeLimits,
                                          const DataMatrixSearchSettings_struct* searchSettings,
                                          uint32_t gradingMode, GWHandle options,
                                          GW_DataMatrixReport* report, float* meanLight,
                                          GW_Error_struct* error) {
  ReadForHost(image, roi,
              {gradingMode, symbolOptions, sizeLimits, searchSettings, {}, /*gradesLater=*/true},
              options, report, meanLight, error);
}
