// Straight edges from the sums of a region along each angle of a window. A search line through the
// middle of the region is turned, with a band as wide as the region.
#include <optional>

#include "frame/parallel.h"
#include "gauging/rakes/rake_frame.h"
#include "gauging/straightedge/angled_search.h"
#include "geometry/lines/lines.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// The strongest edge, of all angles, within one pixel of the search line.
struct ProjectionBin {
  double index;
  double angle;       // of the search line, in radians
  PointDouble along;  // the same as a unit vector
  double bandShare;   // of the lines; the others would leave the image
  EdgeInfo edge;      // its positions count from the start of the whole line
};
using Bins = std::vector<ProjectionBin>;

// At a wrong angle an edge is smeared over the offset between the two ends of the band, where it
// leaves weaker edges of its polarity. Beyond the edge's own reach these are faint: what is
// stronger there is another edge.
void SuppressShadowCandidates(Bins& bins, double kernelSize, double extent, double bitDepth) {
  constexpr double kUnevenness = 3;  // of the smear: its strongest place against an even one
  std::vector<uint8_t> cleared(bins.size());
  for (size_t p = 0; p < bins.size(); ++p) {
    if (cleared[p]) continue;
    const ProjectionBin& source = bins[p];
    const double strength = source.edge.strength;
    // A rule of thumb, in pixels by levels of 8 bits: strong edges leave their smear farther away.
    const double levels = strength * std::exp2(8 - bitDepth);
    const double reach = std::max(kernelSize, std::sqrt(std::max(levels - kernelSize, 0.0)));
    for (size_t q = 0; q < bins.size(); ++q) {
      const ProjectionBin& other = bins[q];
      const double cosine = std::abs(Dot(source.along, other.along));
      const double sine = std::abs(Cross(source.along, other.along));
      const double beyondReach = std::abs(other.edge.position - source.edge.position) - reach;
      const double smearWidth = extent * sine;  // times the cosine
      const bool isFaint = other.edge.strength * smearWidth * other.bandShare <
                           kUnevenness * strength * (kernelSize - 1) * cosine;
      cleared[q] |= (other.angle != source.angle) & (other.edge.rising == source.edge.rising) &
                    (beyondReach * cosine < smearWidth / 2) &
                    (cosine * strength >= other.edge.strength) & ((beyondReach < 0) | isFaint);
    }
  }
  std::erase_if(bins, [&](const ProjectionBin& bin) { return cleared[&bin - bins.data()]; });
}

// Of neighbours of one polarity that are no further apart than `gap`, the stronger stays.
void ThinBins(Bins& bins, double EdgeInfo::*position, double gap) {
  Bins held;
  for (const ProjectionBin& bin : bins) {
    const EdgeInfo* last = held.empty() ? nullptr : &held.back().edge;
    if (!last || last->rising != bin.edge.rising || bin.edge.*position - last->*position > gap) {
      held.push_back(bin);
    } else if (bin.edge.strength > last->strength) {
      held.back() = bin;
    }
  }
  bins.swap(held);
}

class Projection {
 public:
  Projection(const GRImage_struct* image, const ROI_struct* roi, const StraightEdgeSearch& search)
      : image_(image),
        roi_(roi),
        search_(search),
        options_(search.options),
        strongestFirst_(options_.mode == OVRA_PROJECT_STRONGEST),
        frame_(ComputeRakeFrame(roi, search.direction, 1)),
        centreLine_(RakeLineAt(frame_.extent / 2)),
        centre_(ToFloat((ToDouble(centreLine_.start) + ToDouble(centreLine_.end)) / 2)),
        length_(SegmentLength(centreLine_)),
        baseAngle_(BaseAngle()),
        angleStep_(Limited(options_.angleTolerance, 1.0, 360.0)),
        stepsToEachSide_(AngleStepsToEachSide(options_, angleStep_)) {}

  FoundLines Run(TypedArray1D<SearchLineReport>& searchLines) {
    if (length_ == 0) return searchLines.Reset(), FoundLines{};
    SetUpBand();
    AngledSearch angled(image_, roi_, band_, search_);
    Bins bins = ScanAngles();
    SuppressShadowCandidates(bins, band_.kernelSize, frame_.extent,
                             std::max(BitDepthOf(image_), 8u));
    if (options_.angleTolerance < 1) RefineAngles(angled, bins);
    ConvertsEachPoint(band_.calibration)
        ? ThinBins(bins, &EdgeInfo::realWorldPosition, band_.kernelSize * 0.5 / pixelsPerUnit_)
        : ThinBins(bins, &EdgeInfo::position, band_.kernelSize / 2);
    FoundLines found = ChooseLines(angled.search, bins);
    ReportSearchLines(angled, found, searchLines);
    return found;
  }

 private:
  LineFloat RakeLineAt(double distance) const {
    const auto moved = [&](Point_struct point) {
      return ToFloat(PixelCentre(point) + distance * frame_.step + PointDouble{0.5, 0.5});
    };
    return {moved(frame_.first.start), moved(frame_.first.end)};
  }

  // Of the lines of the even direction, in degrees.
  double BaseAngle() const {
    const double rotation = ToDegrees(frame_.rotation);
    if (search_.direction <= OVRA_RIGHT_TO_LEFT) return rotation;
    const bool clockwise =
        Cross(frame_.step, ToDouble(centreLine_.end) - ToDouble(centreLine_.start)) >= 0;
    return rotation + (clockwise == (search_.direction == OVRA_TOP_TO_BOTTOM) ? 90 : -90);
  }
  double AngleAt(int step) const {
    return (baseAngle_ + step * angleStep_ - options_.orientation) * kDecimalRadiansPerDegree;
  }

  // The lines are always summed: their median is that of the middle line, at any angle.
  void SetUpBand() {
    const int32_t spacing = std::max(int32_t(options_.stepSize), 1);
    EdgeOptions edgeOptions = search_.edgeOptions;
    edgeOptions.width = Saturate<uint32_t>(frame_.extent / spacing / 2) * 2 + 1;
    edgeOptions.columnProcessingMode = OVRA_COLUMNS_AVERAGE;
    band_ = EdgeSearch(image_, edgeOptions).settings();
    band_.lineGap = spacing - 1;
    band_.noProfile = search_.noProfile;
    if (strongestFirst_) band_.minThreshold = 1;

    PointConverter convert{band_.calibration};
    pixelsPerUnit_ = length_ / SegmentLength(convert.ToRealWorld(centreLine_.start),
                                             convert.ToRealWorld(centreLine_.end));
  }

  Bins EdgesAtAngle(AngledSearch& angled, double angle) const {
    const AngledSearch::Line line = angled.SearchBandAtAngle(angle, centre_, length_ / 2.0);
    const PointDouble along{std::cos(angle), std::sin(angle)};
    const double bandShare = double(angled.search.lineCount) / double(band_.width);
    Bins bins;
    for (size_t i = 0; i < angled.search.edges.size(); ++i) {
      EdgeInfo edge = EdgeInfoOf(angled.search, i);
      // The dips in an edge's smear have the other polarity.
      if ((angled.search.edges[i].signedStrength > 0) != (edge.rising != 0)) continue;
      const bool isClear = options_.minSNR == 0 || edge.noise <= kLeastNoise ||
                           ReachesSignalToNoise(edge, options_.minSNR);
      edge.position += line.offset;
      edge.realWorldPosition += line.realOffset;
      const double index =
          std::floor(ConvertsEachPoint(band_.calibration) ? pixelsPerUnit_ * edge.realWorldPosition
                                                          : edge.position);
      if (isClear && index >= 0 && index <= length_)
        bins.push_back({index, angle, along, bandShare, edge});
    }
    return bins;
  }

  // Among equally strong edges the middle angle wins, then the lowest.
  Bins ScanAngles() const {
    constexpr double kBytesPerSample = 16;  // that could be moved in the same time
    std::vector<Bins> byAngle(2 * stepsToEachSide_ + 1);
    const auto work = Saturate<uint32_t>(length_ * double(band_.width) * kBytesPerSample);
    ParallelRows(int(byAngle.size()), work, [&](int begin, int end) {
      AngledSearch angled(image_, roi_, band_, search_);
      for (int i = begin; i < end; ++i)
        byAngle[i] = EdgesAtAngle(angled, AngleAt(i - stepsToEachSide_));
    });
    Bins bins = std::exchange(byAngle[stepsToEachSide_], {});
    for (const Bins& more : byAngle) bins.insert(bins.end(), more.begin(), more.end());
    std::ranges::stable_sort(bins, {}, [](const ProjectionBin& bin) {
      return std::pair(bin.index, -bin.edge.strength);
    });
    bins.erase(std::ranges::unique(bins, {}, &ProjectionBin::index).begin(), bins.end());
    return bins;
  }

  void RefineAngles(AngledSearch& angled, Bins& bins) const {
    const AngleWindow window{AngleAt(-stepsToEachSide_), AngleAt(stepsToEachSide_)};
    for (ProjectionBin& bin : bins) {
      // Between two of the angles tried, an edge has lost up to half of its strength.
      if (!(bin.edge.strength > search_.edgeOptions.minThreshold / 2)) continue;
      bin.angle = angled.RefineCandidateAngle(bin.edge, bin.angle, window, options_.angleTolerance);
      bin.along = {std::cos(bin.angle), std::sin(bin.angle)};
    }
  }

  bool CanBecomeLine(const ProjectionBin& bin) const {
    return !(bin.edge.strength < search_.edgeOptions.minThreshold ||
             bin.edge.strength < options_.minScore);
  }

  // `rival` takes the place of the edge's noise, unless it is 0.
  std::optional<FoundLine> MakeCandidateLine(EdgeSearch& scorer, const ProjectionBin& bin,
                                             double rival) const {
    EdgeInfo edge = bin.edge;
    if (rival != 0) edge.noise = rival;
    if (edge.noise == 0) edge.noise = kLeastNoise;
    if (!ReachesSignalToNoise(edge, options_.minSNR)) return {};

    const LineEquation line{bin.along.x, bin.along.y, -Dot(bin.along, ToDouble(edge.point))};
    LineFloat segment{IntersectSegmentWithLineEquation(RakeLineAt(0), line).point,
                      IntersectSegmentWithLineEquation(RakeLineAt(frame_.extent), line).point};
    if (!ClipSegmentToROI(segment, roi_)) return {};
    const double score =
        scorer.MeasureLineScore(image_, segment, band_.polarity, search_.direction);
    if (score < options_.minScore || score > options_.maxScore) return {};
    const double angle = ToDegrees(baseAngle_ * kDecimalRadiansPerDegree - bin.angle);
    const LineMeasures measures{.segment = segment,
                                .realAngle = angle,
                                .score = score,
                                .fitError = 0,
                                .averageSNR = EdgeSignalToNoise(edge)};
    return FoundLine{measures.Line(), {edge}};
  }

  FoundLines ChooseLines(EdgeSearch& scorer, Bins& bins) const {
    if (strongestFirst_)
      std::ranges::stable_sort(bins, std::greater(), [](auto& bin) { return bin.edge.strength; });
    FoundLines found;
    for (size_t i = 0; i < bins.size() && found.size() <= options_.lineCount; ++i) {
      if (!CanBecomeLine(bins[i])) continue;
      const double rival = strongestFirst_ && i + 1 < bins.size() ? bins[i + 1].edge.strength : 0;
      if (const auto line = MakeCandidateLine(scorer, bins[i], rival)) {
        found.push_back(*line);
      } else if (strongestFirst_) {
        break;
      }
    }
    double scoreLeftOut = 0;
    if (found.size() > options_.lineCount) scoreLeftOut = found.back().line.score, found.pop_back();
    if (strongestFirst_) {
      for (auto& [line, used] : found) line.averageSNR = SignalToNoise(line.score, scoreLeftOut);
    }
    std::ranges::stable_sort(found, {},
                             [](const FoundLine& f) { return f.usedEdges[0].realWorldPosition; });
    return found;
  }

  void ReportSearchLines(AngledSearch& angled, FoundLines& found,
                         TypedArray1D<SearchLineReport>& reports) const {
    angled.search.minThreshold = search_.edgeOptions.minThreshold;
    reports.Resize(std::max<size_t>(found.size(), 1));
    for (size_t i = 0; i < reports.size(); ++i) {
      const double degrees = baseAngle_ - (found.empty() ? 0 : found[i].line.realAngle);
      const AngledSearch::Line line =
          angled.SearchBandAtAngle(degrees * kDecimalRadiansPerDegree, centre_, length_ / 2.0);
      reports[i].path = line.clipped;
      reports[i].found.Fill(angled.search, OVRA_PROCESS_ALL);
      if (found.empty()) return;
      found[i].usedEdges[0].position -= line.offset;
      found[i].usedEdges[0].realWorldPosition -= line.realOffset;
      found[i].line.conversionOk = angled.search.conversionOk;
    }
  }

  const GRImage_struct* image_;
  const ROI_struct* roi_;
  const StraightEdgeSearch& search_;
  const StraightEdgeOptions& options_;
  const bool strongestFirst_;
  const RakeFrame frame_;
  const LineFloat centreLine_;
  const PointFloat centre_;
  const float length_;
  const double baseAngle_, angleStep_;  // degrees
  const int stepsToEachSide_;
  EdgeSearchSettings band_;
  double pixelsPerUnit_ = 1;  // of the real world, along the centre line
};

}  // namespace

FoundLines FindStraightEdgesByProjection(const GRImage_struct* image, const ROI_struct* roi,
                                         const StraightEdgeSearch& search,
                                         TypedArray1D<SearchLineReport>& searchLines) {
  ThrowUnless(image->width > 0 || image->height > 0, kNoPixels);
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  ThrowIfError(ValidateROIContour(roi->first, /*strict=*/true));
  return Projection(image, roi, search).Run(searchLines);
}
