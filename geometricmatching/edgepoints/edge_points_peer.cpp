/*
 * Measures how accurately and how quickly the edge point search finds parts in drawn brackets,
 * photographs and an image of blades, with OpenCV's Ballard detector beside it for speed. An
 * accuracy run passes PrintAccuracy a learnt template, a search and a function that draws a scene
 * for a given pose, then compares the matches with that pose. Poses follow from the trial number
 * alone, so repeated runs see the same ones.
 */
#include <opencv2/imgproc.hpp>

#include "testing/blades.h"
#include "testing/brackets.h"
#include "testing/peer.h"

namespace {

constexpr int kTrials = 200;

// Spreads the poses without a random generator by taking the fractional part of (i + 1) times a
// constant. Trial 0 lies at x = 180 + 40 * 0.414 = 196.56 and y = 180 + 40 * 0.732 = 209.28,
// turned by 360 * 0.618 = 222.48 degrees. Both coordinates stay from 180 up to 220, which the
// scaled run relies on.
BracketPose Trial(int i) {
  const auto vary = [&](double by) { return std::fmod((i + 1) * by, 1.0); };
  return {{180 + 40 * vary(0.414), 180 + 40 * vary(0.732)}, 360 * vary(0.618)};
}

TestImage Learnt(TestImage image, double leastScale = 100, double mostScale = 100,
                 PointFloat origin = {}) {
  const GHTAdvancedLearnOptions_struct options{leastScale, mostScale, 0, 360, 0};
  ovraLearnGeometricPattern3(image, origin, 0, nullptr, &options, nullptr, nullptr);
  return image;
}

// scene(pose) may change the pose that is expected.
void PrintAccuracy(const std::string& what, const TestImage& learnt, const EdgePointSearch& search,
                   FunctionRef<TestImage(BracketPose&)> scene, bool reversed = false) {
  std::vector<PoseError> errors;
  int right = 0;
  for (int i = 0; i < kTrials; ++i) {
    BracketPose pose = Trial(i);
    // The scene is drawn before the loop body runs, so `pose` already holds its changes when
    // matches are compared with it. A match is right only if its contrast flag is the expected one
    // too.
    for (const auto& match : search(scene(pose), learnt))
      right += errors.emplace_back(match.pixel, pose).IsRight() &&
               match.pixel.contrastReversed == reversed;
  }
  // A trial without a match lowers this share but adds no error, so the medians below describe
  // reported matches, wrong ones included.
  PrintFigure(what + ": right", 100.0 * right / kTrials, "%");
  for (const auto& [field, unit] : {std::pair{&PoseError::pixels, "px"},
                                    {&PoseError::degrees, "degrees"},
                                    {&PoseError::percent, "% of scale"}}) {
    // Sorted anew for each field, because the middle element is the median of just the field last
    // sorted by.
    std::ranges::sort(errors, {}, field);
    if (!errors.empty()) PrintFigure("  median error", errors[errors.size() / 2].*field, unit);
  }
}

TestImage Plain(BracketPose& pose) { return BracketScene(400, 400, {pose}, uint32_t(pose.angle)); }

TestImage Part(const cv::Mat& pixels, cv::Rect box) {
  TestImage part(OVRA_IMAGE_U8, box.width, box.height);
  pixels(box).copyTo(AsMat(part));
  return part;
}

const EdgePointSearch kThorough{.entries = {{22, 0}}};

}  // namespace

COMPARISON(EdgePointBrackets) {
  const TestImage learnt = Learnt(BracketTemplate());
  PrintAccuracy("default", learnt, {}, [](BracketPose& pose) { return Plain(pose); });
  PrintAccuracy("mode 0", learnt, kThorough, [](BracketPose& pose) { return Plain(pose); });
  PrintAccuracy("203 x 171", Learnt(BracketScene(203, 171, {{{101.5, 85.5}}}, 99)), {},
                [](BracketPose& pose) { return Plain(pose); });
  PrintAccuracy("origin offset", Learnt(BracketTemplate(), 100, 100, {30, -20}), kThorough,
                [](BracketPose& pose) {
                  // Drawn before `pose.at` changes, since the bracket itself stays put; what moves
                  // is the expected position, by the learnt origin's offset turned with the part.
                  TestImage scene = Plain(pose);
                  pose.at = GeometricMatching::Placement(pose.at, pose.angle, 1)({30, -20});
                  return scene;
                });
  EdgePointSearch scaled, hidden = kThorough;
  scaled.options.mode |= OVRA_GEOMETRIC_SCALE, hidden.options.mode |= OVRA_GEOMETRIC_OCCLUSION;
  const auto printScaled = [&](const std::string& how, decltype(scaled.entries) entries) {
    scaled.entries = entries;
    PrintAccuracy("80 to 120 %" + how, Learnt(BracketTemplate(), 80, 120), scaled,
                  [](BracketPose& pose) {
                    // Ties the scale to x, which runs from 180 to 220, and so covers 0.8 to 1.2: x
                    // = 196.56 gives 0.9656.
                    pose.scale = 0.8 + 0.01 * (pose.at.x - 180);
                    return Plain(pose);
                  });
  };
  printScaled("", {});
  printScaled(", mode 0", kThorough.entries);
  printScaled(", all refined", kRefineEveryCandidate);
  for (const double from : {50, 25}) {
    PrintAccuracy(from == 50 ? "a quarter of the template hidden" : "a quarter of the part hidden",
                  learnt, hidden, [&](BracketPose& pose) {
                    pose.hiddenFrom = from;
                    return Plain(pose);
                  });
  }
  for (const double contrast : {1, 2}) {
    const auto inverted = [](BracketPose& pose) {
      TestImage scene = Plain(pose);
      cv::bitwise_not(AsMat(scene), AsMat(scene));
      return scene;
    };
    // The inverted scene swaps dark and bright, so the final `true` demands matches that are
    // flagged as reversed.
    PrintAccuracy(contrast == 1 ? "reversed" : "either contrast", learnt,
                  {.entries = {{22, 0}, {21, contrast}}}, inverted, true);
  }
}

COMPARISON(EdgePointPhotographs) {
  for (const auto& [name, box] : {std::pair{"camera.png", cv::Rect(170, 80, 160, 160)},
                                  {"astronaut.png", {150, 60, 160, 160}},
                                  {"blox.jpg", {68, 68, 120, 120}}}) {
    const TestImage photograph = Photograph(name);
    PrintAccuracy(name, Learnt(Part(AsMat(photograph), box)), kThorough,
                  [&, middle = (box.tl() + box.br()) / 2](BracketPose& pose) {
                    cv::Mat turn = cv::getRotationMatrix2D(middle, pose.angle, 1);
                    // The rotation leaves `middle` where it is; adding this difference to the last
                    // column then carries it to `pose.at`.
                    turn.at<double>(0, 2) += pose.at.x - middle.x,
                        turn.at<double>(1, 2) += pose.at.y - middle.y;
                    TestImage scene(OVRA_IMAGE_U8, 400, 400);
                    // Replicating the border fills the area beyond the photograph with its
                    // outermost pixels, which avoids a sharp artificial edge there.
                    cv::warpAffine(AsMat(photograph), AsMat(scene), turn, {400, 400},
                                   cv::INTER_CUBIC, cv::BORDER_REPLICATE);
                    return scene;
                  });
  }
}

COMPARISON(EdgePointBlades) {
  const Blades blades;
  EdgePointSearch search = kThorough;
  search.options = {
      OVRA_GEOMETRIC_ROTATION | OVRA_GEOMETRIC_SCALE, 0, nullptr, 0, 90, 120, 0, 0, 6, 800};
  const GHTAdvancedLearnOptions_struct options{90, 120, 0, 360, 0};
  for (const auto& outline : blades.outlines) {
    const TestImage learnt = blades.Cut(outline);
    ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, &options, blades.NeighbourMask(outline),
                               nullptr);
    PrintFigure("blades that one of them finds", blades.Found(search(blades.image, learnt)),
                "of 6");
  }
}

COMPARISON(EdgePointSpeed) {
  TestImage learnt = Learnt(BracketTemplate());
  const auto ballard = cv::createGeneralizedHoughBallard();
  ballard->setTemplate(AsMat(learnt));
  const BracketPose pose{{600.3, 500.6}};
  const TestImage plain = BracketScene(1280, 960, {pose}), board = Photograph("board.jpg");
  // Puts the same part in the same place as in `plain`, with the board photograph around it,
  // repeated by the modulo to fill the scene.
  const TestImage clutter = GeneratedImage<PixelU8>(1280, 960, [&](int x, int y) {
    return pose(PixelCentre({x, y})) < 20 ? plain.at<PixelU8>(x, y)
                                          : board.at<PixelU8>(x % board->width, y % board->height);
  });
  cv::Mat found;
  const auto compare = [&](const std::string& work, const TestImage& scene,
                           FunctionRef<void()> ours) {
    CompareTimes(work, ours, "GeneralizedHoughBallard",
                 [&] { ballard->detect(AsMat(scene), found); });
  };
  EdgePointSearch upright, turned;
  upright.options.mode = 0;
  compare("edge points, one angle", plain, [&] { upright(plain, learnt); });
  compare("edge points, full turn", plain, [&] { turned(plain, learnt); });
  compare("edge points, full turn, board", clutter, [&] { turned(clutter, learnt); });
  // Moved into Learnt and back, so that the same image is learnt again on each run.
  compare("edge points, learning", plain, [&] { learnt = Learnt(std::move(learnt)); });
}
