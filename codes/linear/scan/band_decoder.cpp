/*
 * Reads a barcode from one band by turning its brightness into alternating bar and space widths
 * and offering these to the requested symbologies. DecodeCandidateLine aims the view, then the
 * scans by profile and by edges fill scan_, which DecodeScan passes on to Try. Try leaves
 * normalised widths in units_ and replaces best_ only for a higher confidence, so full confidence
 * ends the work early. Positions stay in samples of the view until they are divided by its scale.
 */
#include "codes/linear/scan/band_decoder.h"

#include <numeric>
#include <utility>

#include "geometry/sampling/interpolators.h"

namespace barcode {

// The request is kept by reference, so it must outlive the decoder.
BandDecoder::BandDecoder(const GRImage_struct* image, const ReadRequest& request)
    : request_(request),
      view_(image, request.white),
      search_(MakeScanSearch(image, /*kernelSize=*/5, /*width=*/1)) {
  search_.interpolation = kZeroOrder;
  search_.minThreshold = float(request.Scaled(7));
}

std::optional<DecodedBarcode> BandDecoder::DecodeCandidateLine(const TurnedBox& band,
                                                               double height) {
  view_.Aim(band);
  if (view_.width() == 0 || view_.height() == 0) return {};
  // Zero voids the reading of the last band, so that a weaker one from this band can still be
  // accepted.
  best_.confidence = 0;
  const bool edgesFirst = std::ranges::any_of(request_.symbologies, &Symbology::NeedsTrueWidths);
  if (edgesFirst) ScanByEdges();
  if (!IsSure()) ScanByProfile();
  if (!IsSure() && !edgesFirst) ScanByEdges();
  if (best_.confidence == 0) return {};

  const PointDouble centre = WholeCentre(band);
  best_.box.angle = band.angle;
  best_.Place(AtOffset(centre, {band.left + bestMiddle_ - centre.x, 0}, band.angle), height);
  return best_;
}

void BandDecoder::ScanByProfile() {
  // Rounding the spacing down keeps the last averaged line inside the view.
  view_.Average({0, (view_.height() - 1) / kProfileLines, kProfileLines}, profile_);
  ScanAveragedProfile(profile_, scan_);
  if (scan_.EndsInBar()) DecodeScan();
}

void BandDecoder::ScanByEdges() {
  constexpr double kLeastGap = 2;  // samples
  const auto middle = float((view_.height() - 1) / 2);
  // Setting the lowest bit makes the width odd: a height of 8 gives 9, and 7 stays 7.
  search_.SetWidth(view_.height() | 1);
  search_.FindEdges(view_.Sample({0, 1, view_.height()}),
                    SearchSegment::Between({0, middle}, {float(view_.width()), middle}));
  edges_.clear();
  for (double previous = -kLeastGap; const EdgeRecord& edge : search_.edges) {
    // The gap is measured from the previous edge even if that one was dropped, so of edges at 10,
    // 11, 12 and 15 only 10 and 15 are kept.
    if (edges_.empty() || edge.position - previous >= kLeastGap) edges_.push_back(edge);
    previous = edge.position;
  }
  if (edges_.size() < 2) return;
  // The step from the white outside down to grey paper is not where the first bar begins.
  if (view_.BeginsOutsideImage() && !edges_[0].rising && !edges_[1].rising)
    edges_.erase(edges_.begin());

  const auto decode = [&](bool skipFirst) {
    WidthsBetweenEdges(edges_, skipFirst, scan_);
    if (!scan_.elements.empty() && !scan_.EndsInBar()) scan_.elements.pop_back();
    DecodeScan();
  };
  // A rising first edge leads into a light element, so it is skipped to make the elements begin
  // with a bar.
  decode(/*skipFirst=*/edges_[0].rising);
  // Its bars may be light, on a dark label on light paper.
  if (!IsSure() && !edges_[0].rising &&
      std::ranges::any_of(request_.symbologies, &Symbology::MayHaveLightBars))
    decode(/*skipFirst=*/true);
}

void BandDecoder::DecodeScan() {
  if (BarCount(scan_.elements) < std::max(request_.options.minimumBarCount, 2)) return;
  const NarrowWidths narrowest = EstimateNarrowWidths(scan_.elements);
  const Widths isolated = IsolateSymbolAtQuietZones(scan_.elements, narrowest);
  const NarrowWidths unit = EstimateUnitWidths(isolated, units_);
  for (const Symbology* symbology : request_.symbologies) {
    const Widths symbol = symbology->type == OVRA_BARCODE_DATABAR_LIMITED
                              ? IsolateDataBarLimited(scan_.elements, narrowest)
                              : isolated;
    const NarrowWidths narrow = symbology->HasTwoWidths() ? unit : narrowest;
    Try(*symbology, symbol, narrow, /*reversed=*/false);
    if (!IsSure() && symbology->tryReversed) Try(*symbology, symbol, narrow, /*reversed=*/true);
    if (IsSure()) return;
  }
}

// `symbol` is a part of the scan's elements.
void BandDecoder::Try(const Symbology& symbology, Widths symbol, NarrowWidths narrow,
                      bool reversed) {
  if (reversed) reversed_.assign(symbol.rbegin(), symbol.rend());
  // For a reversed try this points into reversed_, which must not change until the call ends.
  Widths widths = reversed ? reversed_ : symbol;
  if (symbology.IsMadeOfAnyBars()) widths = IsolatePharmacode(widths);
  if (symbology.type == OVRA_BARCODE_EAN13 && !symbology.bars.Allows(BarCount(widths)))
    widths = IsolateSymbolAtQuietZones(widths, narrow, 6.5);  // an add-on may be 7 modules behind
  if (symbology.type == OVRA_BARCODE_CODE39 || !symbology.bars.Allows(BarCount(widths)))
    widths = TrimToGuardPatterns(widths, narrow, symbology);
  Reading reading;
  // Normalising fills units_, which decoding then reads, so the order of these tests matters. On
  // equal confidence the earlier reading stays.
  if (BarCount(widths) < request_.options.minimumBarCount ||
      NormalizeBarSpaceWidths(symbology, widths, units_) != kSuccess ||
      DecodeUnits(symbology, units_, request_.validate, reading) != kSuccess ||
      reading.confidence <= best_.confidence) {
    return;
  }
  // Maps the trimmed part back to scan order, since the sum below walks through scan_.elements up
  // to its first element. With 10 elements, a part of 5 that starts at 2 in the reversed copy is
  // first(8).last(5), elements 3 to 7 of the symbol.
  if (reversed)
    widths = symbol.first(symbol.size() - (widths.data() - reversed_.data())).last(widths.size());
  const double start =
      std::accumulate(std::as_const(scan_.elements).data(), widths.data(), scan_.firstTransition);
  const double length = std::accumulate(widths.begin(), widths.end(), 0.0);
  // A band may end among the bars, unless the caller chose its ends.
  const double margin =
      request_.options.useRoiAsRegion > 0 ? 0 : symbology.leastMargin * narrow.space;
  // Both sides need the margin: in a view 200 wide, a symbol from 12 to 192 leaves 8 behind it and
  // fails a margin of 10.
  if (margin > 0 && std::min(start, view_.width() - start - length) < margin) return;

  static_cast<Reading&>(best_) = std::move(reading);
  best_.moduleWidth = narrow.bar / view_.scale();
  best_.length = length / view_.scale() + kBoxMargins;
  bestMiddle_ = (start + length / 2) / view_.scale();
  KeepElements(symbology, widths, reversed);
}

void BandDecoder::KeepElements(const Symbology& symbology, Widths symbol, bool reversed) {
  best_.symbology = &symbology;
  // Two reversals cancel out, so only one of them alone makes the symbol run backwards in the
  // scan.
  best_.backwards = reversed != units_.reversed;
  best_.units = units_.elements;
  best_.widths.clear();
  for (size_t i = units_.skipped; i < units_.skipped + best_.units.size(); ++i)
    best_.widths.push_back(symbol[best_.backwards ? symbol.size() - 1 - i : i] / view_.scale());
}

}  // namespace barcode
