/*
 * Exposes the co-occurrence matrix, the wavelet bands and the windowed texture features as C
 * functions, in two families over the same computing code. The `ovra` functions hand over memory
 * that the caller then owns, and put defaults in place of null options. The `GW_` functions write
 * into arrays behind host handles and require their options. In both families the work runs in a
 * lambda inside a call wrapper, and since errors are thrown, a failing step skips the ones after
 * it.
 */
#include "classification/sessions/table_results.h"
#include "classification/texture/texture_features.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/texture.h"
#include "platform/services/regions/rectangles.h"

using namespace Classification;

namespace {

using Bands = WaveletBandsReport_struct;
using Report = TextureFeaturesReport_struct;

// kMembers must be listed in the order of the band codes, as the copying loop steps through
// members and tables side by side.
template <auto... kMembers>
CallerResult<Bands> BandsForCaller(const GRImage_struct* image,
                                   const WaveletOptions_struct& options, BandList bands) {
  TypedArray2D<float> t[kBandCount];
  ExtractWaveletBands(image, BoundsOf(image), options, bands,
                      {t, t + 1, t + 2, t + 3, t + 4, t + 5, t + 6, t + 7});
  auto report = NewResult<Bands, kMembers...>();
  report->rows = image->height;
  report->cols = image->width;
  for (TypedArray2D<float>* table = t; const auto member : {kMembers...}) {
    // A band that was not made leaves its table empty and its member as NewResult set it. The step
    // to the next table is taken all the same, or later bands would land in the wrong members.
    if (!table->empty()) {
      (*report).*member =
          TableForCaller<float>({table->data(), table->size()}, table->rows()).release();
    }
    table++->Reset();
  }
  return report;
}

}  // namespace

extern "C" int ovraCooccurrenceMatrix(const GRImage_struct* image, const ROI_struct* roi,
                                      int32_t levels, const Point_struct* displacement,
                                      const int32_t* features, uint32_t featureCount,
                                      double** matrix, int32_t* rows, int32_t* columns,
                                      double** featureValues, int32_t* featureValueCount) {
  return CCall(40473, {Read(image)}, [&] {
    // A null displacement pairs each pixel with the one a step right and a step down.
    const auto [dx, dy] = displacement ? *displacement : Point_struct{1, 1};
    TypedArray2D<double> cells;
    const std::vector<double> values =
        CooccurrenceMatrix(image, roi, {levels, dx, dy}, CallerElements(features, featureCount),
                           matrix ? &cells : nullptr);
    // featureCount is unsigned and may exceed what the signed featureValueCount can report.
    ThrowUnless(values.size() <= INT32_MAX, kSignedCountTooLarge);
    // Copied before the first output is written, so if this throws, no output has been touched.
    // Without featureValues the copy stays with `list` and goes when it does.
    CallerResult<double> list = CopyToCaller<double>(values);
    if (matrix) *matrix = cells.DetachToCaller().release();
    if (featureValues) *featureValues = list.release();
    // The matrix is square, with a row and a column for each level. Its size is reported even if
    // the matrix itself is not asked for.
    SetIfGiven(rows, levels);
    SetIfGiven(columns, levels);
    SetIfGiven(featureValueCount, values.size());
  });
}

extern "C" Bands* ovraExtractWaveletBands(const GRImage_struct* image,
                                          const WaveletOptions_struct* options,
                                          const int32_t* bands, uint32_t bandCount) {
  return CCallReturning(40475, {Read(image)}, [&] {
    return BandsForCaller<&Bands::LLBand, &Bands::LHBand, &Bands::HLBand, &Bands::HHBand,
                          &Bands::LLLLBand, &Bands::LLLHBand, &Bands::LLHLBand, &Bands::LLHHBand>(
        image, options ? *options : kDefaultWaveletOptions, CallerElements(bands, bandCount));
  });
}

extern "C" Report* ovraExtractTextureFeatures(const GRImage_struct* image, const ROI_struct* roi,
                                              const WindowOptions_struct* window,
                                              const WaveletOptions_struct* wavelet,
                                              const int32_t* bands, uint32_t bandCount,
                                              const CooccurrenceOptions_struct* cooccurrence,
                                              uint8_t sliding) {
  return CCallReturning(40474, {Read(image)}, [&] {
    const BandList listed = CallerElements(bands, bandCount);
    // Not const, because ExtractTextureFeatures fills in an empty list of bands, which is read
    // back below.
    TextureOptions options{window ? *window : kDefaultWindowOptions,
                           wavelet ? *wavelet : kDefaultWaveletOptions,
                           cooccurrence ? *cooccurrence : kDefaultCooccurrenceOptions,
                           {listed.begin(), listed.end()}};
    auto report = NewResult<Report, &Report::waveletBands, &Report::textureFeatures>();
    // Called once the numbers of windows and features are known, and before the first window is
    // described.
    ExtractTextureFeatures(image, roi, options, sliding, [&](size_t rows, size_t columns) {
      ThrowUnless(std::max(rows, columns) <= INT32_MAX, kSignedCountTooLarge);
      report->textureFeatures = NewTable<double>(rows, columns).release();
      report->textureFeaturesRows = int32_t(rows);
      report->textureFeaturesCols = int32_t(columns);
      // The features are written through this one pointer, so the rows of the table must follow
      // each other without gaps.
      return report->textureFeatures[0];
    });
    // Taken from the options and not from `listed`, so that the caller learns which bands were
    // chosen for an empty list.
    report->waveletBands = CopyToCaller<int32_t>(options.bands).release();
    report->numWaveletBands = int32_t(options.bands.size());
    return report;
  });
}

extern "C" void GW_CooccurrenceMatrix(const GW_GRImage_struct* image, const GW_ROI* roi,
                                      int32_t levels, const Point_struct* displacement,
                                      GWHandle features, GWHandle matrix, GWHandle featureValues,
                                      GW_Error_struct* error) {
  GWCall(40439, error, {Read(image), NotNull(displacement)}, [&](auto* source) {
    CZRGWArray2D<double> cells(matrix);
    const std::vector<double> values = CooccurrenceMatrix(
        source, AutoROI::OrEmpty(roi), {levels, displacement->x, displacement->y},
        HostElements<const int32_t>(features), matrix ? &*cells : nullptr);
    CZRGWArray<double>(featureValues)->Assign(values);
  });
}

extern "C" void GW_ExtractWaveletBanks(const GW_GRImage_struct* image, GWHandle ll, GWHandle lh,
                                       GWHandle hl, GWHandle hh, GWHandle llll, GWHandle lllh,
                                       GWHandle llhl, GWHandle llhh,
                                       const WaveletOptions_struct* options, GWHandle bands,
                                       GW_Error_struct* error) {
  GWCall(40437, error, {Read(image), NotNull(options)}, [&](auto* source) {
    // The wrappers must live until the extraction is done, as `tables` points into them. Being
    // optional lets the array stand before its handles are bound.
    std::optional<CZRGWArray2D<float>> bound[kBandCount];
    BandTables tables;
    // The handles stand in the order of the band codes, so the running number is the code: hl is 2
    // and llhh is 7.
    for (int band = 0; const GWHandle handle : {ll, lh, hl, hh, llll, lllh, llhl, llhh}) {
      tables[band] = &*bound[band].emplace(handle);
      ++band;
    }
    ExtractWaveletBands(source, BoundsOf(source), *options, HostElements<const int32_t>(bands),
                        tables);
  });
}

extern "C" void GW_ExtractTextureFeatures(const GW_GRImage_struct* image, const GW_ROI* roi,
                                          const WindowOptions_struct* window,
                                          const WaveletOptions_struct* wavelet, GWHandle bands,
                                          const CooccurrenceOptions_struct* cooccurrence,
                                          uint8_t sliding, GWHandle features,
                                          GW_Error_struct* error) {
  GWCall(40438, error, {Read(image), NotNull(window, wavelet, cooccurrence)}, [&](auto* source) {
    // Serves as input and output. The options take a copy of its elements, so the final Assign
    // does not read from what it overwrites.
    const CZRGWArray<int32_t> listed(bands);
    TextureOptions options{*window, *wavelet, *cooccurrence, {listed->begin(), listed->end()}};
    CZRGWArray2D<double> table(features);
    ExtractTextureFeatures(source, AutoROI::OrEmpty(roi), options, sliding,
                           [&](size_t rows, size_t columns) {
                             // The size is set before data() is asked for, since resizing may move
                             // the elements.
                             table->Resize(rows, columns);
                             return table->data();
                           });
    // Reached only if nothing was thrown, so a failed extraction does not replace the host's list.
    listed->Assign(options.bands);
  });
}
