/*
 * Checks the caller's settings, then reads one symbol either at a given place or at places derived
 * from finder patterns. Both ways feed places to a QRReadState, which decodes them at once or lets
 * them wait, so DecodeWaiting() has to run before a missing reading means failure. The search
 * first tries the likelier polarity alone and goes on to both only if that gives no clear result.
 */
#include "codes/matrix/qr/reader.h"

#include "codes/matrix/qr/layout.h"
#include "codes/matrix/qr/location.h"

namespace qr {
namespace {

constexpr QRSymbolOptions_struct kDefaultSymbol{.symbolSize = 0,
                                                .polarity = OVRA_CODE_AUTO,
                                                .mirror = OVRA_CODE_AUTO,
                                                .model = OVRA_QR_ANY_MODEL};
constexpr QRSearchSettings_struct kDefaultSearch{.rotationMode = 0,
                                                 .skipLocation = 0,
                                                 .edgeThreshold = 30,
                                                 .samplingMethod = OVRA_CODE_AUTO,
                                                 .samplesPerModule = OVRA_CODE_AUTO,
                                                 .cellFilter = OVRA_CODE_AUTO,
                                                 .maxAngleDeviation = 5};
constexpr uint32_t kDefaultMinModuleSize = 2, kLastRotationMode = 4;

bool IsAutoOrFlag(int32_t value) { return value == OVRA_CODE_AUTO || value == 0 || value == 1; }

uint32_t LargerSide(const GRImage_struct* image, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return std::max(image->width, image->height);
  // Unsigned subtraction gives the right extent even for a negative edge: left -10 and right 90
  // make 100.
  const RectBounds& box = roi->bounds;
  return std::max(uint32_t(box.right) - box.left, uint32_t(box.bottom) - box.top);
}

void ReadAtKnownLocation(QRReadState& state) {
  const ReadOptions& options = state.options;
  const auto width = float(state.image->width), height = float(state.image->height);
  const SymbolCorners corners =
      GetROIContourCount(state.roi) > 0
          ? CornersOfSymbolRegion(state.roi)
          : SymbolCorners{{{0, 0}, {width, 0}, {width, height}, {0, height}}};
  // Nothing here can derive the number of modules, so a known location without a symbol size ends
  // unread.
  if (options.symbolSize == 0) return;
  // With automatic polarity both are tried, dark on light first. Once that one decodes, the second
  // call returns without an attempt.
  for (const int32_t polarity : {OVRA_CODE_DARK_ON_LIGHT, OVRA_CODE_LIGHT_ON_DARK}) {
    if (options.finders.polarity == OVRA_CODE_AUTO || options.finders.polarity == polarity)
      state.SampleAndDecode({options.model, polarity, options.symbolSize, corners});
  }
  state.DecodeWaiting();
  if (!state.reading) return;
  // Decode() measures no finder contrast at a known location, so the value for the report is taken
  // from the border here.
  state.reading->place.contrast = MeasureSymbolBorderContrast(
      corners, state.image, Saturate<int32_t>(options.finders.edgeThreshold));
}

std::span<const QRFinderCandidate> First(const FinderList& list, size_t count) {
  return std::span(list).first(std::min(count, list.size()));
}

// Most symbols are read at the three best finder patterns of their polarity. To look for those of
// the other one among their modules would double the time.
std::optional<Reading> ReadAloneInImage(const QRReadState& state, const FinderSearch& search,
                                        const FinderList& finders) {
  if (state.options.model == OVRA_QR_MICRO) return {};
  // A state of its own keeps these attempts off the budget of the main search, which can then try
  // the same places again if this reading is dropped.
  QRReadState alone(state.image, state.roi, state.options);
  alone.pairs = state.pairs;
  LocateWithThreeFinders(alone, First(finders, 3));
  alone.DecodeWaiting();
  if (!alone.reading) return {};
  const FinderList others = search.Find(1 - finders[0].polarity, alone.reading->place.corners);
  // A rival must score more than half as much as the best finder: against 80, a score of 41 drops
  // the reading, while 40 lets it stand. Dropping it makes the caller search both polarities.
  const bool mayBeSymbol = !others.empty() && 2 * others[0].score > finders[0].score;
  return mayBeSymbol ? std::nullopt : std::move(alone.reading);
}

void SearchAndRead(QRReadState& state) {
  constexpr size_t kMostMicroFinders = 10;
  const BandImage image(state.image);
  // These belong to the local `image`, so they must not be used after this function returns.
  state.pairs = image.pairs();
  const QRModel_enum model = state.options.model;
  const FinderSearch search(image, state.roi, state.options.finders);
  const int32_t likely = search.LikelyPolarity();
  std::array<FinderList, 2> lists;
  lists[likely] = search.Find(likely);
  state.reading = ReadAloneInImage(state, search, lists[likely]);
  if (state.reading) return;
  lists[1 - likely] = search.Find(1 - likely);
  // The polarity that has the best finder pattern comes first.
  auto& [best, other] = lists;
  // This swaps the contents of the two lists, so from here on an index into `lists` no longer
  // tells the polarity; the candidates carry their own. On equal scores polarity 0 stays first.
  if (best.empty() || (!other.empty() && other[0].score > best[0].score)) best.swap(other);
  // The most promising places of both kinds come before the long searches, which draw on the same
  // limited attempts. Places met again later are skipped as already tried.
  if (model == OVRA_QR_ANY_MODEL) {
    LocateWithThreeFinders(state, First(best, 3));
    LocateMicroQR(state, First(best, 1));
  }
  if (model != OVRA_QR_MICRO) {
    LocateWithThreeFinders(state, best);
    LocateWithThreeFinders(state, other);
  }
  // Two finders are tried only if the caller named a full-size model, and only in the better
  // polarity.
  if (model == OVRA_QR_MODEL_1 || model == OVRA_QR_MODEL_2) {
    if (best.size() >= 2) LocateWithTwoFinders(state, best[0], best[1]);
  } else {
    LocateMicroQR(state, First(best, kMostMicroFinders));
    LocateMicroQR(state, First(other, kMostMicroFinders));
  }
  state.DecodeWaiting();
}

}  // namespace

ReadOptions::ReadOptions(const GRImage_struct* image, const ROI_struct* roi,
                         const QRSymbolOptions_struct* symbol, const QRSizeLimits_struct* limits,
                         const QRSearchSettings_struct* search) {
  if (!symbol) symbol = &kDefaultSymbol;
  if (!search) search = &kDefaultSearch;
  const auto [least, most] = limits ? *limits : QRSizeLimits_struct{};
  const uint32_t size = symbol->symbolSize;
  // Zero means unknown. Otherwise a QR or a Micro QR size will do, whichever model was asked for.
  ThrowUnless(size == 0 || VersionOfSize(size) || MicroVersionOfSize(size), kQrBadSymbolSize);
  ThrowUnless(IsAutoOrFlag(symbol->polarity), kCode2dBadPolarity);
  ThrowUnless(IsAutoOrFlag(symbol->mirror), kCode2dBadMirrorMode);
  ThrowUnless(symbol->model <= OVRA_QR_MODEL_2, kQrFormatUnreadable);
  ThrowUnless(most == 0 || most >= least, kSizeRangeReversed);
  ThrowUnless(search->rotationMode <= kLastRotationMode, kCode2dBadRotationMode);
  sampling = {search->samplesPerModule, search->samplingMethod, search->cellFilter};
  sampling.Check();

  symbolSize = int(size);
  mirror = symbol->mirror;
  model = QRModel_enum(symbol->model);
  const uint32_t largest = most ? most : LargerSide(image, roi);
  // Zero limits mean 2 pixels and the larger side of the region or image. The minimum is capped to
  // keep the range in order: least 50 with no maximum in a 40 by 30 image becomes 40 to 40.
  finders = {symbol->polarity, std::min(least ? least : kDefaultMinModuleSize, largest), largest,
             search->edgeThreshold};
  knownLocation = search->skipLocation != 0;
  maxAngleDeviation = float(search->maxAngleDeviation);
}

std::optional<Reading> ReadQRCodeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                      const ReadOptions& options) {
  ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
  CheckSymbolRegion(roi);
  // An image without pixels is no error but simply has no symbol, though its type and region are
  // still checked first.
  if (!HasPixels(image)) return {};
  QRReadState state(image, roi, options);
  if (options.knownLocation) {
    ReadAtKnownLocation(state);
  } else {
    SearchAndRead(state);
  }
  return std::move(state.reading);
}

}  // namespace qr
