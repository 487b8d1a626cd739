// A small production line, made of the C functions: what it is taught once, and one inspection.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "testing/brackets.h"
#include "testing/calibration_scene.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/contours.h"

// Wraps C functions for learning, matching, defect maps and particle measurement so that a failure
// becomes an exception, and builds a small inspection line from them. Results travel on the
// images: learning puts templates on an image, a search leaves its match on the searched image,
// and the defect map is worked out from that. Calibration therefore comes before cropping,
// learning before matching, and matching before the map. ProductionLine does its teaching in the
// constructor and then inspects copies of the pictures.
inline void Require(bool holds, const std::string& otherwise) {
  if (!holds) throw std::runtime_error(otherwise);
}

// Passes on the result of a C function, unless that failed.
template <class Result>
Result Must(Result result) {
  // A null pointer or a zero counts as failure, so this suits only functions for which zero is no
  // valid result. The text is put together only on failure.
  if (!result) Require(false, FailedFunction() + ": " + std::to_string(ovraGetLastError()));
  return result;
}

// Used for learning and for matching alike, so the search covers the angles that were learnt.
inline constexpr RotationAngleRange kAnyAngle{0, 360};

// Puts both templates on the same image, so one image can then be passed as learnt to PatternMatch
// and to EdgePointMatch.
inline void LearnBothKinds(GRImage_struct* image) {
  LearnPattern4Results levels;
  Must(ovraLearnPattern6(image, nullptr, nullptr, OVRA_LEARN_GREY_VALUES, &kAnyAngle, nullptr, 0,
                         &levels));
  // With this offset both kinds report the template's middle.
  Must(ovraLearnGeometricPattern3(image, {-0.5f, -0.5f}, 0, nullptr, nullptr, nullptr, nullptr));
}

// The best match of each kind. Both leave what a defect map needs.
inline PatternMatchRecord4 PatternMatch(const GRImage_struct* image, const GRImage_struct* learnt) {
  // The call below is told separately that there are two entries, so a new entry needs that number
  // changed as well.
  const AdvancedSetupDataOption_struct options[] = {{103, 1}, {200, 1}};
  int32_t count;
  const auto found = Owned(Must(ovraMatchPattern4(image, learnt, OVRA_LEARN_GREY_VALUES, 1, 700,
                                                  &kAnyAngle, 1, nullptr, options, 2, &count)));
  // Must come before the first match is read, as there may be none. The record is returned as a
  // copy, since the array is released on return.
  Require(count == 1, "no pattern match");
  return *found;
}

inline CalibratedGeometricMatchResult_struct EdgePointMatch(const GRImage_struct* image,
                                                            const GRImage_struct* learnt) {
  EdgePointSearch search{.entries = kRefineEveryCandidate};
  search.entries.push_back({28, 1});
  const auto found = search(image, learnt);
  Require(found.size() == 1, "no edge-point match");
  return found[0];
}

inline TestImage DefectMap(const GRImage_struct* searched) {
  TestImage map(OVRA_IMAGE_FLOAT);
  GRImage_struct* const maps[] = {map};
  Must(ovraCalculateDefectMap(searched, 3, maps, 1));
  return map;
}

// The real-world centre of the largest patch of values from `least` on.
inline PointDouble LargestParticle(const GRImage_struct* image, float least) {
  // Has the type of the input, so 8-bit pictures and float defect maps both work. The upper bound
  // of 1e9 in the next call leaves no real limit above.
  const TestImage binary(image->type);
  Must(ovraThreshold(binary, image, least, 1e9f, true, 1));
  const auto report = Owned(Must(ovraHighLevelParticleAnalysis(binary, true)));
  // Taking the largest of an empty range is undefined, so an image without particles has to stop
  // here.
  Require(report->particleCount > 0, "no particle");
  const auto largest = std::ranges::max(std::span(report->calibrated, report->particleCount), {},
                                        &ParticleSummary_struct::area);
  return {largest.centreX, largest.centreY};
}

// With its calibration.
inline TestImage Cropped(const GRImage_struct* image, Rect_struct rectangle) {
  TestImage part;
  Must(ovraScale(part, image, 1, 1, OVRA_SCALE_SMALLER, rectangle));
  // Tells the calibration that pixel (0, 0) of the part was at left and top in the image, so a
  // thing keeps its real-world place after the cut.
  Must(ovraCopyCalibrationInfo2(part, image, {rectangle.left, rectangle.top}));
  return part;
}

// A camera that looks at the belt at an angle, with about 3 pixels to the unit.
inline SceneView ViewOfBelt(const GRImage_struct* image, double barrel = 0) {
  // Step and pitch both grow with the width, so their ratio stays 3: a width of 88 gives 2.75 and
  // 8.25.
  return SceneView({.step = image->width / 32.0,
                    .pitch = 3 * image->width / 32.0,
                    .width = image->width,
                    .height = image->height,
                    .tiltX = 0.15,
                    .tiltY = -0.1,
                    .barrel = barrel});
}
inline void LearnLens(GRImage_struct* image) {
  // The image is both source and target, so the calibration is learnt in place.
  Must(ovraLearnDistortionModel(image, image, ViewOfBelt(image, 0.02).points(), nullptr, 1));
}

// Taught once, then only read: Inspect is const and does its searches on a copy, so several
// threads can share one line.
class ProductionLine {
 public:
  ProductionLine() {
    // The order matters: the cut takes its calibration from the image, and the templates are
    // learnt from the cut. The classifier is trained last, once both samples are in.
    LearnLens(calibrated_);
    learnt_ = Cropped(calibrated_, {.top = 14, .left = 14, .height = 52, .width = 60});
    LearnBothKinds(learnt_);
    Must(ovraAddClassifierSample(Frame(0), classifier_.get(), nullptr, "bracket", nullptr, 0));
    Must(ovraAddClassifierSample(SilhouetteImage(2, 48, 1, 0, 1), classifier_.get(), nullptr,
                                 "disc", nullptr, 0));
    Must(TrainNeighbours(classifier_));
  }

  // The number decides on the place and angle of the part.
  static TestImage Frame(int number) {
    // Frame 5 puts the part at (45.4, 39.4), turned by 20 degrees. Place and angle together repeat
    // after 24 numbers.
    return BracketScene(
        88, 80, {{{44 + number % 3 * 0.7, 40 - number % 4 * 0.6}, number % 8 * 4.0, 0.3}}, number);
  }

  // The numbers that the inspection gives.
  std::vector<double> Inspect(const GRImage_struct* picture) const {
    const TestImage frame, corrected;
    // The searches leave results on the image, so they get a copy and the caller's picture can be
    // shared between threads.
    Must(ovraDuplicate(frame, picture));
    Must(ovraCopyCalibrationInfo(frame, calibrated_));
    const PatternMatchRecord4 byPattern = PatternMatch(frame, learnt_);
    // Read out before the edge-point search, which leaves a match of its own on the frame.
    const std::vector<float> defects = AllPixels<PixelFloat32>(DefectMap(frame));
    const auto byEdges = EdgePointMatch(frame, learnt_);
    const PointDouble centre = LargestParticle(frame, 125);
    const auto kind = Owned(Must(ovraClassify(frame, classifier_.get(), nullptr, nullptr, 0)));
    const auto errors = Owned(Must(ovraCalibrationGetCalibrationInfo(frame, true)));
    Must(ovraCorrectCalibratedImage(corrected, frame, {}, 1, nullptr));

    // Callers compare the whole list exactly, so the order has to stay fixed. Two class scores can
    // be read because the classifier was taught two classes.
    std::vector<double> numbers{byPattern.calibratedPosition.x,
                                byPattern.calibratedPosition.y,
                                byPattern.rotation,
                                byPattern.score,
                                byEdges.position.x,
                                byEdges.position.y,
                                byEdges.angle,
                                byEdges.pixel.score,
                                centre.x,
                                centre.y,
                                kind->classScores[0].score,
                                kind->classScores[1].score,
                                errors->statistics.mean};
    std::ranges::copy(defects, std::back_inserter(numbers));
    std::ranges::copy(AllPixels<PixelU8>(corrected), std::back_inserter(numbers));
    return numbers;
  }

 private:
  // Starts as the uncalibrated frame 0; the constructor body then calibrates it in place.
  TestImage calibrated_ = Frame(0), learnt_;
  OwnedSession classifier_ = ShapeClassifier();

  static OwnedSession ShapeClassifier() {
    OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_PARTICLE));
    ParticleBinarizationRecord2_struct bright{};
    // The same lower limit of 125 that Inspect uses to find the part. It is set before the
    // constructor adds the samples, so these are separated from the background in this way too.
    bright.manual = {125, 255};
    Must(ovraSetParticleClassifierOptions2(session.get(), &bright, nullptr));
    return session;
  }
};
