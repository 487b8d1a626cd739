// What a defect map needs of the matches.
#include "threshold/defectmap/score_map.h"
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/match_lists.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching::GHT {
namespace {

// Beyond the image its edge goes on: that the template's ground reaches there is no defect.
template <class T>
double BilinearOrEdge(Plane<const T> pixels, PointDouble at) {
  const int lastColumn = pixels.width - 1, lastRow = pixels.height - 1;
  const double x = Limited<double>(at.x, 0, lastColumn), y = Limited<double>(at.y, 0, lastRow);
  const int left = int(x), right = std::min(left + 1, lastColumn);
  const auto along = [&](int row) {
    const T first = pixels(left, row);
    return first + (x - left) * (pixels(right, row) - first);
  };
  const int top = int(y);
  const double upper = along(top);
  return upper + (y - top) * (along(std::min(top + 1, lastRow)) - upper);
}

// The pixels under the template, row by row and normalised.
void AppendPatch(const GRImage_struct* image, TemplateSize size, const Placement& place,
                 std::vector<float>& samples) {
  const size_t first = samples.size();
  ForIntegerType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    for (int v = 0; v < size.height; ++v) {
      for (int u = 0; u < size.width; ++u) {
        const Point_struct point{u - size.width / 2, v - size.height / 2};
        samples.push_back(float(BilinearOrEdge(pixels, place(PixelCentre(point)))));
      }
    }
  });
  NormalizeSamples(std::span(samples).subspan(first));
}

double SnappedAngle(double degrees) {
  const double whole = std::round(degrees);
  return std::abs(degrees - whole) < 0.1 ? WithinOneTurn(whole) : degrees;
}

}  // namespace

void PrepareGHTScoreMap(const Search& search, const GRImage_struct* image,
                        const GRImage_struct* templateImage, const Matches& matches) {
  const TemplateSize size = search.model.size;
  PatternSearchInputs inputs;
  inputs.templateWidth = size.width, inputs.templateHeight = size.height;
  inputs.weightImage = search.model.weightImage, inputs.maskImage = search.model.maskImage;
  inputs.matchCount = int32_t(matches.size());
  // Three points of the template: the one whose place a match gives, the pixel that is laid on a
  // pixel of the image, and the middle, by which a defect map is calibrated.
  const PointDouble halfSize{size.width / 2.0, size.height / 2.0};
  const PointDouble anchor = PixelCentre({size.width / 2, size.height / 2});
  const PointDouble middle = halfSize - PointDouble{0.5, 0.5};
  AppendPatch(templateImage, size, {anchor, 0, 1}, inputs.templateSamples);
  for (GeometricMatch match : matches) {
    MapMatchFromCorrectedPixels(match, search.view);
    const double angle = search.setup.RotationInvariant() ? SnappedAngle(match.angle) : 0;
    const PointDouble seen = Placement(ToDouble(match.position), angle, 1)(anchor - halfSize);
    const Placement patch({std::floor(seen.x + 0.5), std::floor(seen.y + 0.5)}, angle, 1);
    AppendPatch(image, size, patch, inputs.matchSamples);
    inputs.matchPositions.push_back(ToFloat(patch(middle - anchor)));
    inputs.matchAngles.push_back(angle);
  }
  AttachScoreMapCalculator(image, std::move(inputs));
}

}  // namespace GeometricMatching::GHT
