/*
 * Sets the stereo functions beside OpenCV, or beside known geometry, and prints times and figures
 * without passing judgement on them. Matching uses photographs with known disparities, and Pair
 * holds both matchers to the same rule. RenderedRig learns from drawn dot patterns and measures a
 * wall for every combination of options. Rectifying compares resampling speed, and Chessboards
 * checks on real pictures how well the rows of rectified corners agree.
 */
#include <zlib.h>

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "gw/stereo.h"
#include "ovra.h"
#include "stereo/session/handles.h"
#include "testing/files.h"
#include "testing/host.h"
#include "testing/peer.h"
#include "testing/regions.h"
#include "testing/stereo_scene.h"

namespace {

// The one array of floats in a zip archive.
cv::Mat ReadArchivedArray(const std::string& path, cv::Size size) {
  // A zip entry starts with a header of 30 bytes. The lengths of its name and of its extra field
  // stand at offset 26, and the data follows both: with lengths of 8 and 20 it would start at 58.
  constexpr size_t kHeader = 30, kLengths = 26;
  std::string archive = TestFile{path}.Content();
  const auto* lengths = reinterpret_cast<const uint16_t*>(&archive[kLengths]);
  const size_t start = kHeader + lengths[0] + lengths[1], wanted = size.area() * sizeof(float);
  // Twice the size of the floats, which leaves ample room for the array's own header in front of
  // them.
  std::vector<uint8_t> bytes(2 * wanted);
  z_stream stream = {};
  stream.next_in = reinterpret_cast<uint8_t*>(&archive[start]);
  stream.avail_in = uInt(archive.size() - start);
  stream.next_out = bytes.data();
  stream.avail_out = uInt(bytes.size());
  // The negative window size asks for raw deflate data, since a zip entry has no zlib header.
  inflateInit2(&stream, -MAX_WBITS);
  inflate(&stream, Z_FINISH);
  inflateEnd(&stream);
  // The floats are the last thing unpacked, so counting back from the end skips the array's header
  // without parsing it. The clone is needed because the buffer goes away on return.
  return cv::Mat(size, CV_32F, stream.next_out - wanted).clone();
}

struct Pair {
  std::string name;
  TestImage left, right;
  cv::Mat truth;  // 0 or infinite where it is not known
  int count;

  // The percentages of known pixels that are right, and of disparities that are wrong.
  std::pair<double, double> Judge(const cv::Mat& disparity) const {
    // Leaves out the columns at the left where the search range would reach past the edge of the
    // right image.
    const cv::Range columns(count, truth.cols);
    cv::Mat found;
    // Both matchers give disparities in sixteenths of a pixel.
    disparity.colRange(columns).convertTo(found, CV_32F, 1.0 / 16);
    const cv::Mat real = truth.colRange(columns), known = (real > 0) & (real < 1e6);
    const double near = cv::countNonZero(known & (found >= 0) & (cv::abs(found - real) <= 2));
    // The two figures have different denominators. With 100 known pixels, 80 of them matched and
    // 72 within 2 pixels, 72 percent are right and 10 percent of the disparities are wrong.
    return {100 * near / cv::countNonZero(known),
            100 - 100 * near / cv::countNonZero(known & (found >= 0))};
  }

  void Compare(const std::string& method, const std::string& peer, cv::StereoMatcher& matcher,
               auto match) const {
    const TestImage ours(OVRA_IMAGE_I16, 0, 0, 1);
    cv::Mat theirs;
    HostError error;
    CompareTimes(
        name + ", " + method, [&] { match(ours.ref(), &error); }, peer,
        [&] { matcher.compute(AsMat(left), AsMat(right), theirs); });
    const auto our = Judge(AsMat(ours)), their = Judge(theirs);
    CompareFigures("  within 2 px", our.first, peer, their.first, "%");
    CompareFigures("  wrong", our.second, peer, their.second, "%");
  }
};

std::vector<Pair> Pairs() {
  cv::Mat aloe;
  // Judge compares floats, so the 8-bit truth is converted once here.
  AsMat(Photograph("aloeGT.png")).convertTo(aloe, CV_32F);
  // The last number is the count of disparities to search. OpenCV wants a multiple of 16, as 64
  // and 224 are.
  return {{"motorcycle", Photograph("motorcycle_left.png"), Photograph("motorcycle_right.png"),
           ReadArchivedArray(PhotographPath("motorcycle_disp.npz"), {741, 500}), 64},
          {"aloe", Photograph("aloeL.jpg"), Photograph("aloeR.jpg"), aloe, 224}};
}

constexpr StereoLearnOptions_struct kByTable = {1, 0, 0};

// From pictures of the dots.
TestImage LearntFromPictures(const StereoScene& scene, int camera, StereoScene::LearnLens learn) {
  // Gives the brightness of the pattern at a point: 40 inside a dot and 220 outside, with a narrow
  // ramp between. At a quarter of a cell from the centre it is 40 + 180 * 0.5 = 130, exactly the
  // threshold used below, so the edge found is the true radius.
  const auto dots = [](PointDouble p) {
    const PointDouble cell = p / StereoScene::kStep;
    // The nearest dot is limited to the grid, so no dots appear beyond its border.
    const PointDouble dot = {
        Limited<double>(std::round(cell.x), -StereoScene::kColumns / 2, StereoScene::kColumns / 2),
        Limited<double>(std::round(cell.y), -StereoScene::kRows / 2, StereoScene::kRows / 2)};
    return 40 + 180 * Limited(0.5 + (PointLength(cell - dot) - 0.25) * 18, 0.0, 1.0);
  };
  TestImage image(OVRA_IMAGE_U8, scene.width, scene.height);
  for (int view = 0; view < StereoScene::kViews; ++view) {
    const TestImage picture = scene.Picture(camera, StereoScene::GridPose(view), dots), dark;
    ovraThreshold(dark, picture, 0, 130, 1, 1);
    const CalibrationGrid grid = {StereoScene::kStep, StereoScene::kStep, 3};
    const CallerResult<CalibrationPoints_struct> points(
        ovraCalibrationTargetToPoints2(dark, picture, AutoROI(), &grid, nullptr));
    // The image collects the views one call at a time, and the last argument is true only for the
    // final one.
    ovraDispose(learn(image, picture, points.get(), nullptr, view + 1 == StereoScene::kViews));
  }
  return image;
}

}  // namespace

COMPARISON(Matching) {
  for (const Pair& pair : Pairs()) {
    StereoOptions options(pair.count);
    const auto blocks = cv::StereoBM::create(pair.count, 9);
    blocks->setUniquenessRatio(10);
    blocks->setDisp12MaxDiff(1);
    // StereoBM takes this range in sixteenths of a pixel, while StereoSGBM multiplies its own by
    // 16. So 2 * 16 here and the 2 below both mean two pixels.
    blocks->setSpeckleRange(2 * 16);
    blocks->setSpeckleWindowSize(100);
    pair.Compare("blocks", "StereoBM", *blocks, [&](auto* disparity, auto* error) {
      GW_BinocularStereoCorrespondenceUsingBM(pair.left.ref(), pair.right.ref(), disparity, nullptr,
                                              0, &options.prefilter, &options.blocks,
                                              &options.filter, error);
    });
    for (const bool eight : {false, true}) {
      // Has to be set before Compare, since the lambda sees the options by reference.
      options.semiGlobal.eightPaths = eight;
      // The penalties follow OpenCV's usual rule for one channel and blocks of 5: 8 * 25 = 200 and
      // 32 * 25 = 800. The final flag is the mode, where 1 selects the full eight directions.
      const auto paths =
          cv::StereoSGBM::create(0, pair.count, 5, 200, 800, 1, 31, 10, 100, 2, eight);
      pair.Compare(eight ? "eight paths" : "five paths", "StereoSGBM", *paths,
                   [&](auto* disparity, auto* error) {
                     GW_BinocularStereoCorrespondenceUsingSGBM(
                         pair.left.ref(), pair.right.ref(), disparity, nullptr, 0, 31,
                         &options.semiGlobal, &options.filter, error);
                   });
    }
  }
}

COMPARISON(RenderedRig) {
  const StereoScene scene = {.width = 640, .height = 480};
  const TestImage walls[] = {scene.Wall(0, 800), scene.Wall(1, 800)}, disparity(OVRA_IMAGE_I16);
  const StereoOptions options(80);
  for (const auto learn : {ovraLearnCameraModel2, ovraLearnCameraModel}) {
    const TestImage left = LearntFromPictures(scene, 0, learn),
                    right = LearntFromPictures(scene, 1, learn);
    const StereoSession session = LearntSession(left, right, kByTable);
    const std::string units =
        learn == ovraLearnCameraModel ? "lens in pixels" : "lens in focal lengths";
    PrintFigure(units + ", T is off by",
                std::sqrt(SquaredDistance(session->rig().T, scene.right.translation)), "mm");
    for (const uint32_t way : {0, 1, 2, 3, 4, 5, 6, 7}) {
      // The three bits of the number are the three options: 6 means no tables, unrectified
      // geometry and a scaling of 1.
      const StereoLearnOptions_struct how = {way & 1, way >> 1 & 1, way >> 2};
      const StereoSession rig = LearntSession(left, right, how);
      ovraLumeno3DBinocularStereoCorrespondenceUsingBM2(walls[0], walls[1], disparity, nullptr,
                                                        rig.get(), 0, &options.prefilter,
                                                        &options.blocks, &options.filter, 0);
      const WallFigures wall(rig.get(), scene, disparity, -16, 800);
      PrintFigure(cv::format("  tables %u, unrectified %u, scaling %u: covered", how.buildTables,
                             how.unrectifiedGeometry, how.scaling),
                  100 * wall.covered, "%");
      PrintFigure("    median error", 100 * wall.medianError, "%");
    }
  }
}

COMPARISON(Rectifying) {
  const StereoScene scene = {.width = 1280, .height = 960};
  const TestImage left = scene.Learnt(0), right = scene.Learnt(1), wall = scene.Wall(0, 800), ours;
  const StereoSession byTable = LearntSession(left, right, kByTable),
                      byModel = LearntSession(left, right, {});
  cv::Mat maps[2], theirs;
  // A copy, because cv::Mat needs memory it could write to and rig() gives only const access.
  Stereo::PositionTable table = byTable->rig().left().table;
  // The table holds an x and a y for each pixel, and remap is given them as two separate maps.
  cv::split(cv::Mat(scene.height, scene.width, CV_32FC2, table.data()), maps);
  // The value also serves as OpenCV's interpolation flag, where 1 is linear and 0 nearest
  // neighbour.
  for (const uint32_t bilinear : {1, 0}) {
    for (const StereoSession* session : {&byTable, &byModel}) {
      CompareTimes(
          std::string(bilinear ? "bilinear" : "zero-order") +
              (session == &byTable ? " by table" : " by model"),
          [&] {
            ovraLumeno3DBincocularStereoGetRectifiedImage(wall, ours, session->get(), 0, bilinear);
          },
          "remap", [&] { cv::remap(AsMat(wall), theirs, maps[0], maps[1], bilinear); });
    }
  }
}

COMPARISON(Chessboards) {
  // These only carry the learnt models; the photographs themselves are loaded when needed.
  const TestImage images[] = {TestImage(OVRA_IMAGE_U8, 640, 480),
                              TestImage(OVRA_IMAGE_U8, 640, 480)};
  const auto picture = [](int camera, int number) {
    return Photograph(cv::format("%s%02d.jpg", camera ? "right" : "left", number));
  };
  const auto cornersOf = [](const GRImage_struct* image) {
    std::vector<cv::Point2f> found;
    if (cv::findChessboardCorners(AsMat(image), {9, 6}, found))
      cv::cornerSubPix(AsMat(image), found, {5, 5}, {-1, -1}, {3, 30, 0.001});
    Calibration::PointPairList pairs;
    // Corners come row by row, nine to a row, so corner 13 is column 4 of row 1. Real positions
    // are counted in squares, which is why the baseline below is too.
    for (int i = 0; i < int(found.size()); ++i)
      pairs.Add({found[i].x, found[i].y}, PixelCentre({i % 9, i / 9}));
    return pairs;
  };
  // There is no 10, and 14 has to stay last, because the learning below takes that number as the
  // sign to finish.
  constexpr int kNumbers[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14};
  for (const int number : kNumbers) {
    for (const int camera : {0, 1}) {
      auto [pixels, real] = cornersOf(picture(camera, number));
      const CalibrationPoints_struct points = {pixels.data(), 54, real.data(), 54, 0, 640, 480};
      ovraDispose(
          ovraLearnCameraModel2(images[camera], images[camera], &points, nullptr, number == 14));
    }
  }
  StereoCalibrationQuality quality;
  const StereoSession session = LearntSession(images[0], images[1], {1, 0, 1}, &quality);
  std::vector<double> apart;
  for (const int number : kNumbers) {
    const TestImage rectified[2];
    for (const int camera : {0, 1})
      ovraLumeno3DBincocularStereoGetRectifiedImage(picture(camera, number), rectified[camera],
                                                    session.get(), camera, 1);
    const auto left = cornersOf(rectified[0]).pixels, right = cornersOf(rectified[1]).pixels;
    // A pair counts only if all 54 corners were found in both rectified pictures, as corners are
    // compared by index.
    for (size_t i = 0; i < 54 && left.size() + right.size() == 108; ++i)
      apart.push_back(std::abs(left[i].y - right[i].y));
  }
  // The median is read from the middle of the list, so it must be in order.
  std::ranges::sort(apart);
  PrintFigure("baseline", std::sqrt(DotProduct(session->rig().T, session->rig().T)), "squares");
  PrintFigure("reprojection score", quality.reprojectionScore, "");
  PrintFigure(cv::format("median of the rows of %zu corners apart", apart.size()),
              apart[apart.size() / 2], "px");
}
