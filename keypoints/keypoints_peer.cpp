/*
 * Measures the engine's corner detection, descriptors, matching and texture features against
 * OpenCV or a known truth, and prints the figures. Detected points pass from PointsOf to Describe,
 * two described sets meet in Match, and PercentRight and MappingError judge the result under a 3
 * by 3 mapping from the first picture to the second. The speed comparisons prepare their input
 * outside the timed lambdas. Accuracy is printed rather than asserted; CV_Assert stops the run
 * where there would be no result to measure.
 */
#include <opencv2/calib3d.hpp>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>

#include "geometry/fits/projection.h"
#include "geometry/points.h"
#include "ovra/keypoints.h"
#include "testing/owned.h"
#include "testing/peer.h"

namespace {

struct Descriptor {
  std::string name;
  int type;
  // Handed unchanged to ovraFeatureMatching, so a new entry needs a limit that suits its own kind
  // of descriptor.
  double distanceLimit;
};
const Descriptor kDescriptors[] = {{"FREAK", OVRA_DESCRIPTOR_FREAK, 100},
                                   {"BRISK", OVRA_DESCRIPTOR_BRISK, 90}};

// Takes one channel of unsigned 8 or 16 bits, since any depth but CV_8U is given a 16-bit image.
// The copy lands in the image's own pixels because size and type agree; otherwise copyTo would
// allocate a new buffer for the temporary header and leave the image as it was.
TestImage ImageOfMat(const cv::Mat& pixels) {
  TestImage image(pixels.depth() == CV_8U ? OVRA_IMAGE_U8 : OVRA_IMAGE_U16, pixels.cols,
                  pixels.rows);
  pixels.copyTo(AsMat(image));
  return image;
}

TestImage At16Bits(const TestImage& image) {
  cv::Mat wide;
  // 257 is 65535 / 255, so 0 stays 0, 255 becomes 65535 and a step of 20 becomes 5140. The order
  // of greys is kept exactly, which lets FastPoints expect the same points after scaling its
  // threshold alike.
  AsMat(image).convertTo(wide, CV_16U, 257);
  return ImageOfMat(wide);
}

// Two megapixels, as sharp as the photograph.
TestImage LargePhotograph() { return ImageOfMat(cv::repeat(AsMat(Photograph("graf1.png")), 2, 2)); }

// Takes over the report, which must not be null. The returned vector is built before the owner
// goes out of scope, so the points are copied while the report still exists.
std::vector<PointFloat> PointsOf(KeypointReport_struct* report) {
  const auto owned = Owned(report);
  return {report->keypoints, report->keypoints + report->numKeypoints};
}

auto Describe(const TestImage& image, const std::vector<PointFloat>& points, int type) {
  return Owned(ovraFeatureDescription(image, points.data(), int(points.size()), type));
}

// Detects with suppression, describes and matches both pictures in the same way. Point 1 of a
// match, and the source side of the transform, belong to a.
auto Match(const TestImage& a, const TestImage& b, int threshold, const Descriptor& descriptor) {
  const auto setOf = [&](const TestImage& image) {
    return Describe(image, PointsOf(ovraFastDetection(image, nullptr, threshold, 1)),
                    descriptor.type);
  };
  // Both described sets are temporaries that live to the end of this statement, and so outlast the
  // matching call that reads them.
  auto report =
      Owned(ovraFeatureMatching(setOf(a).get(), setOf(b).get(), descriptor.distanceLimit, 3));
  // Callers dereference the result at once, so a refused call has to end here.
  CV_Assert(report);
  return report;
}

// Reads as many doubles as the matrix has elements, row by row as cv::Matx stores them, so the
// report's transform and the truth go through the same path.
ProjectiveMatrix MatrixOf(const double* elements) {
  ProjectiveMatrix matrix;
  std::copy_n(elements, matrix.size(), matrix.begin());
  return matrix;
}

// The largest, over the middle half of the picture's width and height.
double MappingError(const double* found, const cv::Matx33d& truth, const TestImage& image) {
  // In a picture 800 by 640 the nine points have x at 200, 400 and 600 and y at 160, 320 and 480.
  // Comparing where they land gives an error in pixels, which comparing matrix elements would not.
  double worst = 0;
  for (const double x : {0.25, 0.5, 0.75}) {
    for (const double y : {0.25, 0.5, 0.75}) {
      const PointDouble p{x * image->width, y * image->height};
      worst = std::max(worst,
                       PointLength(Project(MatrixOf(found), p) - Project(MatrixOf(truth.val), p)));
    }
  }
  return worst;
}

// A match is right if the truth carries its first point to within 3 pixels of its second; 45 right
// out of 60 give 75. Without matches the quotient is NaN, and std::min in TurnedPicture then keeps
// the value it already had.
double PercentRight(const FeatureMatchReport_struct& report, const cv::Matx33d& truth) {
  const auto isRight = [&](const FeatureMatch_struct& match) {
    return PointLength(Project(MatrixOf(truth.val), ToDouble(match.point1)) -
                       ToDouble(match.point2)) <= 3;
  };
  return 100. * std::count_if(report.matches, report.matches + report.numMatches, isRight) /
         report.numMatches;
}

// OpenCV returns the top two rows in doubles. The row 0 0 1 must be of doubles too, or push_back
// would refuse it, and it completes the 3 by 3 matrix that the return type demands.
cv::Matx33d Turn(const TestImage& image, double degrees) {
  cv::Mat turn = cv::getRotationMatrix2D({image->width / 2.f, image->height / 2.f}, degrees, 1);
  turn.push_back(cv::Mat(cv::Matx13d(0, 0, 1)));
  return turn;
}

// The mapping leads from the given picture to the result, so callers can use the same matrix as
// the truth. Places that the source doesn't cover become black.
TestImage DarkerAndNoisy(const TestImage& image, const cv::Matx33d& mapping) {
  cv::Mat moved, noise(image->height, image->width, CV_32F);
  cv::warpPerspective(AsMat(image), moved, mapping, noise.size());
  cv::randn(noise, 0, 3);
  // A grey of 200 becomes 160 plus noise with a deviation of 3. The output depth must be named
  // because the two inputs differ in depth; values below 0 or above 255 are clipped.
  cv::addWeighted(moved, 0.8, noise, 1, 0, moved, CV_8U);
  return ImageOfMat(moved);
}

std::vector<PointFloat> SomeKeypoints(const TestImage& image, size_t count) {
  // Points nearer than 40 pixels to an edge are dropped, so their close surroundings lie wholly
  // inside the picture. At least one point has to remain if count isn't zero.
  std::vector<PointFloat> all = PointsOf(ovraFastDetection(image, nullptr, 20, 1)), some;
  std::erase_if(all, [&](PointFloat p) {
    return std::min({p.x, p.y, image->width - p.x, image->height - p.y}) < 40;
  });
  // Spreads the choice evenly over the list: 4000 out of 10000 take the indices 0, 2, 5, 7 and so
  // on. With fewer points than count, some are taken repeatedly.
  for (size_t i = 0; i < count; ++i) some.push_back(all[i * all.size() / count]);
  return some;
}

// One row for each descriptor. The Mat made around an entry merely points at its bytes; push_back
// copies them, so the rows may outlive the set. Entries must agree in length, or push_back fails.
cv::Mat DescriptorRows(const FeatureDescriptionReport_struct& set) {
  cv::Mat rows;
  for (const auto& entry : std::span(set.descriptors, set.numKeypoints))
    rows.push_back(cv::Mat(1, entry.length, CV_8U, entry.descriptor));
  return rows;
}

}  // namespace

COMPARISON(FastPoints) {
  const TestImage image = Photograph("graf1.png");
  for (const bool suppresses : {false, true}) {
    std::vector<cv::KeyPoint> found;
    // cv::FAST asks for a difference greater than its threshold, so 19 here admits differences
    // from 20 upwards, to be set against the engine's 20.
    cv::FAST(AsMat(image), found, 19, suppresses);
    std::vector<PointFloat> theirs;
    for (const cv::KeyPoint& point : found) theirs.push_back({point.pt.x, point.pt.y});
    const auto ours = PointsOf(ovraFastDetection(image, nullptr, 20, suppresses));
    const auto wide = PointsOf(ovraFastDetection(At16Bits(image), nullptr, 20 * 257, suppresses));
    CompareFigures(suppresses ? "FAST, suppressed" : "FAST", ours.size(), "cv::FAST", theirs.size(),
                   "points");
    // Comparing vectors makes the order of the points count as well as their places.
    PrintFigure("  the very same, at 8 and 16 bits", ours == theirs && wide == theirs, "(1: yes)");
  }
}

COMPARISON(ChessboardCorners) {
  const TestImage image = Photograph("left01.jpg");
  std::vector<cv::Point2f> truth;
  CV_Assert(cv::findChessboardCorners(AsMat(image), {9, 6}, truth));
  // Searches 11 by 11 pixels around each corner for 30 rounds; the accuracy of 0 plays no part, as
  // the criterion is the count alone.
  cv::cornerSubPix(AsMat(image), truth, {5, 5}, {-1, -1}, {cv::TermCriteria::COUNT, 30, 0});
  for (const int response : {OVRA_CORNER_HARRIS, OVRA_CORNER_DET_OVER_TRACE}) {
    for (const int levels : {0, 2}) {
      const CornerDetectionOptions_struct options{response, 7, 20};
      const auto found = PointsOf(ovraCornerDetection(image, nullptr, &options, levels));
      double sum = 0;
      for (const cv::Point2f corner : truth) {
        // The distance runs from each true corner to the closest found one, so surplus detections
        // cost nothing here. If none were found, the mean would be infinite.
        float nearest = INFINITY;
        for (const auto [x, y] : found)
          nearest = std::min(nearest, std::hypot(x - corner.x, y - corner.y));
        sum += nearest;
      }
      PrintFigure(cv::format("measure %d, %d levels, mean distance", response, levels),
                  sum / truth.size(), "px");
    }
  }
}

COMPARISON(TurnedPicture) {
  const TestImage image = Photograph("graf1.png");
  for (const Descriptor& descriptor : kDescriptors) {
    double fewest = INFINITY, leastRight = 100, worst = 0;
    // Steps of 7 degrees make 52 turns, from 0 to 357, and apart from 0 none is a multiple of a
    // right angle.
    for (int degrees = 0; degrees < 360; degrees += 7) {
      const cv::Matx33d truth = Turn(image, degrees);
      const auto report = Match(image, DarkerAndNoisy(image, truth), 30, descriptor);
      fewest = std::min<double>(fewest, report->numMatches);
      leastRight = std::min(leastRight, PercentRight(*report, truth));
      worst = std::max(worst, MappingError(report->transform, truth, image));
    }
    PrintFigure(descriptor.name + ", any angle, fewest", fewest, "matches");
    PrintFigure("  right, at least", leastRight, "%");
    PrintFigure("  mapping, at worst", worst, "px");
  }
}

COMPARISON(OtherViews) {
  const TestImage wall = Photograph("graf1.png");
  cv::Mat truth, box;
  cv::FileStorage(PhotographPath("H1to3p.xml"), cv::FileStorage::READ)["H13"] >> truth;
  cv::resize(AsMat(Photograph("box.png")), box, {}, 0.55, 0.55, cv::INTER_AREA);
  for (const Descriptor& descriptor : kDescriptors) {
    // H13 maps graf1 to graf3, so the wall must be the first picture. For the box there is no such
    // truth, and its matches are merely counted.
    const auto aside = Match(wall, Photograph("graf3.png"), 30, descriptor);
    PrintFigure(descriptor.name + ", wall from aside", aside->numMatches, "matches");
    PrintFigure("  mapping, at worst", MappingError(aside->transform, truth, wall), "px");
    const auto inScene = Match(ImageOfMat(box), Photograph("box_in_scene.png"), 15, descriptor);
    PrintFigure(descriptor.name + ", box in a scene", inScene->numMatches, "matches");
  }
}

COMPARISON(FarCorner) {
  const TestImage patch = Photograph("graf1.png");
  const TestImage large = ImageOfMat(cv::Mat(3200, 4400, CV_8U, 250));
  const cv::Rect corner(large->width - patch->width, large->height - patch->height, patch->width,
                        patch->height);
  AsMat(patch).copyTo(AsMat(large)(corner));
  // The margin of 40 pixels keeps the light background out of the points' close surroundings, so
  // that descriptors in the patch and in the large picture see the same greys.
  const std::vector<PointFloat> points = SomeKeypoints(patch, 1000);
  std::vector<PointFloat> moved;
  for (const auto [x, y] : points) moved.push_back({x + corner.x, y + corner.y});
  for (const auto& [name, type, limit] : kDescriptors) {
    const cv::Mat expected = DescriptorRows(*Describe(patch, points, type));
    const auto meanDistance = [&](const auto& set) {
      // The norm sums the differing bits over all rows: 500 bits over 1000 points give 0.5, and 0
      // means that the place in the picture made no difference. Both matrices must have the same
      // number of rows, or cv::norm throws.
      return cv::norm(expected, DescriptorRows(*set), cv::NORM_HAMMING) / expected.rows;
    };
    PrintFigure(name + ", far corner", meanDistance(Describe(large, moved, type)), "bits");
    PrintFigure("  at 16 bits", meanDistance(Describe(At16Bits(large), moved, type)), "bits");
  }
}

COMPARISON(Textures) {
  constexpr int kSide = 128, kAcross = 4, kPatches = kAcross * kAcross;
  cv::Mat features;
  for (const char* name : {"brick.png", "grass.png", "gravel.png"}) {
    const TestImage texture = Photograph(name);
    for (int i = 0; i < kPatches; ++i) {
      // Patch 6 starts at column 2 * 128 = 256 and row 1 * 128 = 128; the grid needs a texture of
      // at least 512 by 512.
      const cv::Rect patch(i % kAcross * kSide, i / kAcross * kSide, kSide, kSide);
      const auto report = Owned(ovraFeatureExtraction(ImageOfMat(AsMat(texture)(patch)), nullptr,
                                                      256, 1, 1, OVRA_FEATURES_LBP));
      features.push_back(cv::Mat(1, report->numFeatures, CV_32F, report->features));
    }
  }
  std::vector<std::vector<cv::DMatch>> nearest;
  // The rows are searched among themselves, so the nearest is normally the patch itself at
  // distance 0 and the second neighbour is the one that tells.
  cv::BFMatcher(cv::NORM_L1).knnMatch(features, features, nearest, 2);
  const auto right = std::ranges::count_if(nearest, [](const auto& itselfAndNext) {
    // Rows lie in blocks of 16 for each texture. Row 17 with neighbour 30 is right, as both give
    // 1; with neighbour 33, which gives 2, it is wrong.
    return itselfAndNext[1].queryIdx / kPatches == itselfAndNext[1].trainIdx / kPatches;
  });
  PrintFigure("binary patterns, patches told apart", right, "of 48");
}

COMPARISON(DetectionSpeed) {
  const TestImage image = LargePhotograph();
  std::vector<cv::KeyPoint> keypoints;
  CompareTimes(
      "FAST, suppressed", [&] { Owned(ovraFastDetection(image, nullptr, 20, 1)); }, "cv::FAST",
      [&] { cv::FAST(AsMat(image), keypoints, 19); });
  std::vector<cv::Point2f> corners;
  for (const int window : {3, 7}) {
    const CornerDetectionOptions_struct options{OVRA_CORNER_HARRIS, window, 20};
    CompareTimes(
        cv::format("Harris, window %d", window),
        [&] { Owned(ovraCornerDetection(image, nullptr, &options, 0)); }, "cv::goodFeaturesToTrack",
        [&] { cv::goodFeaturesToTrack(AsMat(image), corners, 0, 0.01, 0, {}, window, true); });
  }
}

COMPARISON(DescriptionSpeed) {
  const TestImage image = LargePhotograph();
  const std::vector<PointFloat> points = SomeKeypoints(image, 4000);
  std::vector<cv::KeyPoint> keypoints;
  for (const auto [x, y] : points) keypoints.emplace_back(x, y, 7);
  const auto brisk = cv::BRISK::create();
  cv::Mat rows;
  for (const Descriptor& descriptor : kDescriptors) {
    // Points were chosen beforehand, so detection stays out of both times. compute may remove
    // keypoints it can't describe from the vector, which is shared by the later runs.
    CompareTimes(
        descriptor.name + ", 4000 points", [&] { Describe(image, points, descriptor.type); },
        "cv::BRISK::compute", [&] { brisk->compute(AsMat(image), keypoints, rows); });
  }
}

COMPARISON(MatchingSpeed) {
  cv::Mat enlarged;
  cv::resize(AsMat(Photograph("graf1.png")), enlarged, {}, 2, 2, cv::INTER_CUBIC);
  const TestImage image = ImageOfMat(enlarged), turned = DarkerAndNoisy(image, Turn(image, 10));
  // Describing the sets and building the rows happens before the clock starts; what remains for
  // the brute-force side is 16 million distances if both sets hold 4000.
  const auto set1 = Describe(image, SomeKeypoints(image, 4000), OVRA_DESCRIPTOR_FREAK);
  const auto set2 = Describe(turned, SomeKeypoints(turned, 4000), OVRA_DESCRIPTOR_FREAK);
  const cv::Mat rows1 = DescriptorRows(*set1), rows2 = DescriptorRows(*set2);
  CompareTimes(
      "matching 4000 by 4000", [&] { Owned(ovraFeatureMatching(set1.get(), set2.get(), 100, 3)); },
      "cv::BFMatcher::knnMatch",
      [&] {
        std::vector<std::vector<cv::DMatch>> nearest;
        cv::BFMatcher(cv::NORM_HAMMING).knnMatch(rows1, rows2, nearest, 2);
      });
}
