#include "codes/linear/scan/region_search.h"

#include "frame/parallel.h"
#include "platform/kernels/numbers.h"

namespace barcode {
namespace {

constexpr size_t kCostOfBand = 200'000;  // as many bytes could be moved meanwhile

// True when no further band can do better.
bool Settles(const std::optional<DecodedBarcode>& reading) {
  return reading && reading->confidence == kFullConfidence && !reading->symbology->NeedsAllBands();
}

// The readings of a region, one for each text and symbology.
class Ballot {
 public:
  void Add(const DecodedBarcode& reading) {
    const auto same = std::ranges::find_if(entries_, [&](const Entry& entry) {
      return entry.barcode.text == reading.text && entry.barcode.symbology == reading.symbology;
    });
    Entry& entry = same == entries_.end() ? entries_.emplace_back() : *same;
    if (reading.confidence > entry.barcode.confidence) entry.barcode = reading;
    ++entry.votes;
  }

  std::optional<DecodedBarcode> Winner() const {
    if (entries_.empty()) return {};
    return std::ranges::max_element(entries_, {}, Rank)->barcode;
  }

 private:
  struct Entry {
    DecodedBarcode barcode;
    int votes = 0;
  };

  // What any bars make yields to any other sure reading.
  static std::tuple<double, bool, int, size_t> Rank(const Entry& entry) {
    const DecodedBarcode& barcode = entry.barcode;
    return {barcode.confidence, !barcode.symbology->IsMadeOfAnyBars(), entry.votes,
            barcode.units.size()};
  }

  std::vector<Entry> entries_;
};

}  // namespace

RegionSearch::RegionSearch(const GRImage_struct* image, const ReadRequest& request)
    : image_(image), request_(request), decoder_(image, request) {}

std::optional<DecodedBarcode> RegionSearch::ReadLocated(const BarcodeRegion& region,
                                                        bool wideBars) {
  constexpr float kNearBorder = 50;  // pixels from the left or the right one
  constexpr double kAngleError = 7;
  TurnedBox box = region.box;
  if (request_.Wants(OVRA_BARCODE_PHARMACODE) && box.angle > 90 + kAngleError) box.angle -= 180;
  const bool nearBorder = std::ranges::any_of(OutlineOf(box), [&](PointFloat corner) {
    return corner.x < kNearBorder || float(image_->width) - corner.x < kNearBorder;
  });
  const double slack = std::max(region.slack, nearBorder ? kNearBorder : 0.1 * region.length);
  // The place may hold only a part of a Pharmacode. Others would be sampled too coarsely.
  const double length =
      (region.length + slack) * (request_.WantsOnly(OVRA_BARCODE_PHARMACODE) ? 2 : 1);
  const int count = wideBars ? 4 : 15;  // such large labels are read by one of the first
  return SearchBarcodeCandidates({box, length, count, kLeastBoxHeight, wideBars});
}

std::optional<DecodedBarcode> RegionSearch::ReadExactly(const ROI_struct* roi) {
  const TurnedBox box = BoxOfRegion(roi);
  const auto [left, top, right, bottom] = roi->bounds;
  return SearchBarcodeCandidates(
      {box, LongSide(box), 8, 2 * std::trunc(ShortSide({left, top, right, bottom, 0}) / 2)});
}

std::optional<DecodedBarcode> RegionSearch::SearchBarcodeCandidates(const Bands& bands) {
  const TurnedBox& box = bands.box;
  const double breadth = ShortSide(box), half = bands.length / 2;
  if (bands.length < 16 && breadth < 1) return {};
  const auto read = [&](BandDecoder& decoder, double x, double top, int thickness) {
    const TurnedBox band = TruncatedBox(x - half, top, x + half, top + thickness, box.angle);
    return decoder.DecodeCandidateLine(band, bands.resultHeight);
  };

  const PointDouble centre{(double(box.left) + box.right) / 2, (double(box.top) + box.bottom) / 2};
  const int thick = int(std::min(breadth / 2, 25.0)), thin = int(Limited(breadth / 20, 8.0, 15.0));
  // An upright label fills its box, and is read in the upper half. A turned one may be much lower,
  // but its bars meet the middle.
  const bool isUpright = std::abs(std::remainder(box.angle, 180)) <= 3;
  const double mainY = isUpright && !bands.fromMiddle ? centre.y - breadth / 4 : centre.y;
  Ballot ballot;
  for (const auto& [top, thickness] : {std::pair{mainY - thick / 2, thick}, {mainY, thin}}) {
    const auto reading = read(decoder_, centre.x, top, thickness);
    if (reading) ballot.Add(*reading);
    if (Settles(reading)) return ballot.Winner();
  }

  // The others are read side by side and count in their order, up to the first that settles it.
  const int count = int(std::min<double>(bands.count, breadth));
  const double step = std::max(breadth / bands.count, 1.0);
  std::vector<std::optional<DecodedBarcode>> readings(count);
  ParallelRows(count, kCostOfBand, [&](int begin, int end) {
    EdgeSearch search = MakeBarSearch(image_, request_.options.edgeThreshold);
    BandDecoder decoder(image_, request_);
    for (int i = begin; i < end; ++i) {
      const PointDouble middle = AtOffset(centre, {0, i * step - breadth / 2}, box.angle);
      FindEdgesAlongTurnedLine(search, image_, middle, {-half, 0}, {half, 0}, box.angle);
      if (std::ssize(search.edges) < request_.options.minimumBarCount) continue;
      readings[i] = read(decoder, middle.x, middle.y, thin);
      if (Settles(readings[i])) break;
    }
  });
  for (const auto& reading : readings) {
    if (reading) ballot.Add(*reading);
    if (Settles(reading)) break;
  }
  return ballot.Winner();
}

}  // namespace barcode
