/*
 * Measures the optical flow and object tracking functions, mostly beside their OpenCV
 * counterparts. Each comparison prepares frames from photographs, a film or a drawn pattern, runs
 * the methods on them and prints errors or times. The truth comes from a motion applied here, from
 * the place where a shape was painted, or from another estimate where no motion is known. No
 * figure is held against a limit, so a worse result shows in the output and not as a failure.
 */
#include <malloc.h>

#include <opencv2/imgproc.hpp>
#include <opencv2/video.hpp>
#include <opencv2/videoio.hpp>

#include "ovra/optical_flow.h"
#include "testing/films.h"
#include "testing/peer.h"

namespace {

using Points = std::vector<cv::Point2f>;

constexpr OpticalFlowStopRule_struct kHundredIterations{OVRA_FLOW_STOP_AFTER_ITERATIONS, 100, 0};

// Takes a copy because nth_element reorders it. An even count gives the upper middle value, so 1,
// 2, 3, 4 yields 3. The list must not be empty.
double Median(std::vector<double> values) {
  std::ranges::nth_element(values, values.begin() + values.size() / 2);
  return values[values.size() / 2];
}

// The pixels must be 8-bit with one channel, so that copyTo fills the image's own memory without a
// conversion.
TestImage ImageOfMat(const cv::Mat& pixels) {
  TestImage image(OVRA_IMAGE_U8, pixels.cols, pixels.rows);
  pixels.copyTo(AsMat(image));
  return image;
}

// warpAffine inverts the matrix itself, so motion leads from old to new places: what was at p
// appears at motion * p. The callers use the same motion as their truth.
TestImage Warped(const TestImage& image, const cv::Matx23d& motion) {
  cv::Mat moved;
  cv::warpAffine(AsMat(image), moved, motion, AsMat(image).size(), cv::INTER_LANCZOS4,
                 cv::BORDER_REFLECT);
  return ImageOfMat(moved);
}

struct Field {
  void LucasKanade() const { ovraOpticalFlowLucasKanade(from, to, nullptr, u, v, nullptr, 0); }
  void HornSchunck() const {
    ovraOpticalFlowHornSchunck(from, to, nullptr, u, v, 0, 10, &kHundredIterations, 0);
  }
  // Both methods write to the same u and v, so each error has to be taken before the next method
  // runs. The error is the length of the difference: (0.3, 0.4) against (0, 0) counts as 0.5.
  void PrintErrors(const std::string& scene, const cv::Mat2f& truth) const {
    const auto medianError = [&] {
      std::vector<double> errors;
      const cv::Mat1f x = AsMat(u), y = AsMat(v);
      // The flat index runs row by row, and OpenCV splits it into row and column where rows are
      // padded. The flow must have the size of truth.
      for (int i = 0; i < int(truth.total()); ++i)
        errors.push_back(cv::norm(cv::Vec2f(x(i), y(i)) - truth(i)));
      return Median(errors);
    };
    LucasKanade();
    PrintFigure("Lucas-Kanade, median error, " + scene, medianError(), "px");
    HornSchunck();
    PrintFigure("Horn-Schunck, median error, " + scene, medianError(), "px");
  }

  TestImage from, to, u{OVRA_IMAGE_FLOAT}, v{OVRA_IMAGE_FLOAT};
};

Points Ours(const TestImage& from, const TestImage& to, Points points) {
  // The cast relies on both point types being two floats. The list refers to the local copy of the
  // points, which the results then overwrite.
  const PointFloatList_struct in{reinterpret_cast<PointFloat*>(points.data()),
                                 uint32_t(points.size())};
  PointFloatList_struct out;
  // Here the later frame goes first, unlike in the calls of Field.
  ovraOpticalFlowPyramidLucasKanade(to, from, nullptr, nullptr, 0, nullptr, &in, &out);
  // The temporary holds the returned elements until the copy is done. There must be no more of
  // them than points passed in.
  std::copy_n(CallerResult<PointFloat>(out.elements).get(), out.count, in.elements);
  return points;
}

Points Theirs(const TestImage& from, const TestImage& to, Points points) {
  Points out;
  cv::Mat status;
  // The highest level is 4, which allows five with the full image. The status is not looked at, so
  // lost points count as misses unless they happen to lie near.
  cv::calcOpticalFlowPyrLK(AsMat(from), AsMat(to), points, out, status, cv::noArray(), {17, 17}, 4,
                           {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 5, 0.01});
  return out;
}

Points Corners(const TestImage& image, int margin) {
  cv::Mat1b inner(AsMat(image).size(), 0);
  // A margin of 40 in an image of 800 by 640 leaves 720 by 560 for corners; 0 leaves the whole
  // image.
  inner(cv::Rect(margin, margin, inner.cols - 2 * margin, inner.rows - 2 * margin)) = 1;
  Points corners;
  cv::goodFeaturesToTrack(AsMat(image), corners, 1000, 0.001, 5, inner);
  return corners;
}

double PercentNear(const Points& found, const Points& truth) {
  int near = 0;
  for (size_t i = 0; i < truth.size(); ++i) near += cv::norm(found[i] - truth[i]) <= 0.3;
  return 100.0 * near / double(truth.size());
}

// The worst miss over 120 frames, 10 of which lack the piece; infinite if it is found in those.
template <class P>
double FollowPiece(const TestImage& photograph, ValueOf<P> colour, uint32_t algorithm) {
  TestTracker tracker(algorithm);
  double worst = 0;
  for (int i = 0; i <= 120; ++i) {
    const bool hidden = i > 60 && i <= 70;
    // The piece stands still while hidden: frames 61 to 70 all have time 60 and frame 71 has 61,
    // so it comes back one step from where it vanished.
    const int time = i <= 60 ? i : std::max(60, i - 10);
    const FilmEllipse piece{Wandering(time, {250, 200}, 120, 12), 50, 40};
    const TestImage frame = photograph;
    if (!hidden) piece.Paint<P>(frame, colour);
    if (i == 0) ThrowIfError(tracker.Add(frame, piece.Box()));
    const ObjectTrackReport_struct& report = tracker.Step(frame)[0];
    // Infinity stays the maximum from then on, so a single false find cannot be hidden by later
    // good frames.
    worst = std::max(worst, !hidden ? Miss(report, piece.centre) : report.found ? HUGE_VAL : 0);
  }
  return worst;
}

}  // namespace

COMPARISON(DenseFlow) {
  // Or the peer would spend most of its time on getting fresh pages.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  // Blocks below 32 MiB now come from the heap, which keeps up to 256 MiB free at its top, so that
  // repeated runs reuse their pages.
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  const TestImage gravel = Photograph("gravel.png");
  // The blur precedes the warp, so both frames show the same softened texture.
  cv::GaussianBlur(AsMat(gravel).clone(), AsMat(gravel), {}, 1.5);
  // The matrix moves the picture 0.5 px right and 0.3125 px up, the same vector for every pixel.
  Field{gravel, Warped(gravel, {1, 0, 0.5, 0, 1, -0.3125})}.PrintErrors(
      "gravel", cv::Mat2f(AsMat(gravel).size(), {0.5f, -0.3125f}));

  const Field whale{Photograph("rubberwhale1.png"), Photograph("rubberwhale2.png")};
  const cv::Mat from = AsMat(whale.from).clone(), to = AsMat(whale.to).clone();
  cv::Mat flow;
  // The DIS flow serves as truth, so these figures tell how far two estimates differ.
  cv::DISOpticalFlow::create(cv::DISOpticalFlow::PRESET_MEDIUM)->calc(from, to, flow);
  whale.PrintErrors("whale against DIS", flow);
  // Overwrites flow, so it must not run before PrintErrors has used the DIS result.
  const auto farneback = [&] {
    cv::calcOpticalFlowFarneback(from, to, flow, 0.5, 0, 15, 1, 5, 1.1, 0);
  };
  CompareTimes(
      "Lucas-Kanade", [&] { whale.LucasKanade(); }, "Farneback", farneback);
  CompareTimes(
      "Horn-Schunck, 100 iterations", [&] { whale.HornSchunck(); }, "Farneback", farneback);
}

COMPARISON(Points) {
  const TestImage wall = Photograph("graf1.png");
  cv::Matx23d motion = cv::getRotationMatrix2D({400, 320}, 1, 1);
  // A turn of 1 degree about (400, 320), then a shift of 24 and 18, which is 30 px long. The
  // centre lands on (424, 338).
  motion(0, 2) += 24, motion(1, 2) += 18;
  const TestImage moved = Warped(wall, motion);
  const Points corners = Corners(wall, 40);
  Points truth;
  cv::transform(corners, truth, motion);
  CompareFigures("points within 0.3 px, wall", PercentNear(Ours(wall, moved, corners), truth),
                 "PyrLK", PercentNear(Theirs(wall, moved, corners), truth), "%");
  CompareTimes(
      "1000 points", [&] { Ours(wall, moved, corners); }, "PyrLK",
      [&] { Theirs(wall, moved, corners); });

  const TestImage a = Photograph("basketball1.png"), b = Photograph("basketball2.png");
  // There is no known motion here, so points are followed to the second frame and back, and should
  // end where they began. That shows consistency, not that the middle position was right.
  const Points starts = Corners(a, 0);
  CompareFigures("points back within 0.3 px, basketball",
                 PercentNear(Ours(b, a, Ours(a, b, starts)), starts), "PyrLK",
                 PercentNear(Theirs(b, a, Theirs(a, b, starts)), starts), "%");
}

COMPARISON(Pieces) {
  for (const uint32_t algorithm : {0, 1}) {
    const std::string tracker = algorithm ? "extended, " : "mean shift, ";
    PrintFigure(tracker + "grey piece, worst miss",
                FollowPiece<PixelU8>(Photograph("gravel.png"), 240, algorithm), "px");
    // The photograph is loaded in the pixel type with which FollowPiece paints.
    PrintFigure(tracker + "coloured piece, worst miss",
                FollowPiece<PixelRGB32>(Photograph("graf1.png", OVRA_IMAGE_RGB32), {40, 220, 30, 0},
                                        algorithm),
                "px");
  }
}

COMPARISON(TurningEllipse) {
  const TestImage photograph = Photograph("gravel.png");
  TestTracker tracker(OVRA_TRACK_EXTENDED_MEAN_SHIFT);
  double miss = 0, turn = 0;
  std::vector<double> breadths;
  for (int i = 0; i <= 130; ++i) {
    // Over the film the scale grows from 1 to 1.5, so the sides go from 70 and 26 to 105 and 39,
    // while the angle reaches 390 degrees, more than a full turn.
    const double scale = 1 + i / 260.0;
    const FilmEllipse ellipse{Wandering(i, {250, 250}, 100, 3), 70 * scale, 26 * scale, 3.0 * i};
    const TestImage frame = photograph;
    ellipse.Paint<PixelU8>(frame, 240);
    if (i == 0) ThrowIfError(tracker.Add(frame, ellipse.Box()));
    const ObjectTrackReport_struct& report = tracker.Step(frame)[0];
    miss = std::max(miss, Miss(report, ellipse.centre));
    turn = std::max(turn, AxisError(report.angle, ellipse.angle));
    // In percent of the true breadth: 28.6 found for 26 gives 10.
    breadths.push_back(100 * std::abs(BreadthOf(report) / ellipse.breadth - 1));
  }
  PrintFigure("turning ellipse, worst miss", miss, "px");
  PrintFigure("turning ellipse, worst angle", turn, "degrees");
  PrintFigure("turning ellipse, median error of breadth", Median(breadths), "%");
}

COMPARISON(Walkers) {
  cv::VideoCapture film(PhotographPath("vtest.avi"));
  std::vector<TestImage> frames;
  // The first frame and 20 more, or fewer if the film ends early. Each is copied out, since grey
  // is reused.
  for (cv::Mat colour, grey; frames.size() < 21 && film.read(colour);
       frames.push_back(ImageOfMat(grey)))
    cv::cvtColor(colour, grey, cv::COLOR_BGR2GRAY);
  TestTracker both, one;
  ThrowIfError(both.Add(frames[0], {220, 254, 90, 31, 0}));
  ThrowIfError(both.Add(frames[0], {240, 648, 84, 35, 0}));
  for (const TestImage& frame : frames) both.Step(frame);
  // In the last frame, the centroids of what differs from the empty scene.
  const PointDouble ends[] = {{379, 236}, {459, 283}};
  for (const int i : {0, 1})
    PrintFigure("walker, miss after 20 frames", Miss(both.result->pixelReports[i], ends[i]), "px");

  // The box of the first walker above. cv::Rect takes x, y, width, height, whereas the tracker
  // wants top, left, height, width, angle.
  const cv::Rect box(254, 220, 31, 90);
  ThrowIfError(one.Add(frames[0], {box.y, box.x, box.height, box.width, 0}));
  cv::Mat histogram, projection;
  // Eight bins of 32 grey values each.
  cv::calcHist(std::vector{AsMat(frames[0])(box)}, {0}, {}, histogram, {8}, {0, 256});
  cv::normalize(histogram, histogram, 0, 255, cv::NORM_MINMAX);
  const auto ours = [&] {
    // Puts the object back to the middle of the box, 254 + 15 and 220 + 45, so that each timed
    // step starts from the same place, as the peer does with its window.
    ovraObjectTrackingSetInitialObjectPosition(one, 0, 269, 265, 0);
    one.Step(frames[1]);
  };
  CompareTimes("mean-shift step", ours, "calcBackProject, meanShift", [&] {
    cv::Rect window = box;
    cv::calcBackProject(std::vector{AsMat(frames[1])}, {0}, histogram, projection, {0, 256}, 1);
    cv::meanShift(projection, window, {cv::TermCriteria::COUNT + cv::TermCriteria::EPS, 15, 1});
  });
}

COMPARISON(FrameSize) {
  const FilmEllipse ellipse{{250, 200}, 70, 26, 30};
  // The pattern stays within 0 to 127, so the ellipse at 240 stands out clearly.
  const TestImage large =
      GeneratedImage<PixelU8>(4000, 3000, [](int x, int y) { return (x ^ y) & 127; });
  ellipse.Paint<PixelU8>(large, 240);
  // Cut out after the painting, so both trackers see the same pixels around the object and the
  // frames differ just in extent.
  const TestImage small = ImageOfMat(AsMat(large)(cv::Rect(0, 0, 500, 500)));
  TestTracker inLarge(OVRA_TRACK_EXTENDED_MEAN_SHIFT), inSmall(OVRA_TRACK_EXTENDED_MEAN_SHIFT);
  ThrowIfError(inLarge.Add(large, ellipse.Box()));
  ThrowIfError(inSmall.Add(small, ellipse.Box()));
  CompareTimes(
      "extended step with update, 12 megapixels", [&] { inLarge.Step(large, 0); },
      "a quarter of one", [&] { inSmall.Step(small, 0); });
}
