// Sessions, data and scenes for the classifiers.
#pragma once

#include <random>
#include <string>
#include <vector>

#include "ovra/classifier_training.h"
#include "testing/outlines.h"
#include "testing/owned.h"

using OwnedSession = CallerResult<ClassificationSessionHandle>;

struct LabelledVector {
  std::string label;
  std::vector<double> features;
};
using LabelledVectors = std::vector<LabelledVector>;

// Both image pointers are null, because a custom session learns from the numbers alone. The result
// is the bare success of the call; throwing is left to CustomSessionOf.
inline bool AddVector(ClassificationSessionHandle* session, const LabelledVector& sample) {
  return ovraAddClassifierSample(nullptr, session, nullptr, sample.label.c_str(),
                                 sample.features.data(), uint32_t(sample.features.size()));
}

// The first sample that is refused throws kGeneralFailure, so a caller gets a session with the
// whole list in it or none at all.
inline OwnedSession CustomSessionOf(const LabelledVectors& samples) {
  OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_CUSTOM));
  for (const LabelledVector& sample : samples)
    ThrowUnless(AddVector(session.get(), sample), kGeneralFailure);
  return session;
}

inline CallerResult<ClassificationReport_struct> ClassifyVector(
    const OwnedSession& session, const std::vector<double>& features) {
  return Owned(
      ovraClassify(nullptr, session.get(), nullptr, features.data(), uint32_t(features.size())));
}

// Normal clouds of deviation 1, taking turns, whose centres lie on a circle in the first two
// features.
inline LabelledVectors Clouds(const std::vector<std::string>& labels, size_t count, double radius,
                              size_t features = 3, uint32_t seed = 1) {
  // The fixed seed makes the samples repeat from run to run. The standard leaves the algorithm of
  // normal_distribution open, so another standard library may give other values.
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  LabelledVectors samples;
  for (size_t i = 0; i < count; ++i) {
    // With three labels the centres lie at 0, 120 and 240 degrees, and sample 3 is back at the
    // first label. An empty list of labels would divide by zero here.
    const double angle = 2 * M_PI * double(i % labels.size()) / double(labels.size());
    std::vector<double> x(features);
    // The noise is drawn before the centre is added, so a change of radius moves the clouds but
    // keeps their scatter. The two lines below need at least two features.
    for (double& value : x) value = normal(random);
    x[0] += radius * std::cos(angle);
    x[1] += radius * std::sin(angle);
    samples.push_back({labels[i % labels.size()], x});
  }
  return samples;
}

inline SVMModelOptions_struct SVMModelOf(uint32_t type, double cost = 1, double nu = 0.3) {
  return {.modelType = type,
          .tolerance = 0.001,
          .iterationSetting = 100000,
          .nu = nu,
          .solverFlag = 1,
          .cost = cost,
          .classWeights = nullptr,
          .classWeightCount = 0};
}
inline constexpr SVMKernelOptions_struct kRadialKernel{.kernelType = OVRA_KERNEL_RADIAL_BASIS,
                                                       .degree = 1,
                                                       .gamma = 0.25,
                                                       .coefficient = 0,
                                                       .sigma = 1,
                                                       .cacheSize = 10};

inline CallerResult<SVMTrainingReport_struct> TrainMachine(
    const OwnedSession& session, const SVMModelOptions_struct& model,
    const SVMKernelOptions_struct& kernel = kRadialKernel) {
  return Owned(ovraClassificationTrainSVM(session.get(), &model, &kernel));
}

// The default options are a temporary that lasts until the caller's full expression ends, which is
// long enough for the pointer passed on here.
inline CallerResult<NearestNeighborTrainingReport_struct> TrainNeighbours(
    const OwnedSession& session,
    const NearestNeighborOptions_struct& options = {OVRA_NEAREST_SAMPLE, OVRA_METRIC_SUM, 3}) {
  return Owned(ovraTrainNearestNeighborClassifier(session.get(), &options));
}

// The position of a name is the shape number in SilhouetteImage, so the two orders must stay
// alike.
inline constexpr const char* kSilhouettes[] = {"bar",  "cross", "disc",  "ell",
                                               "star", "tee",   "washer"};

// One of kSilhouettes, bright and noisy, which at the scale 1.4 nearly fills the image.
inline TestImage SilhouetteImage(int shape, int side, double scale, double degrees, uint32_t seed) {
  // Half the length of the bar in pixels: side 16 and scale 1.2 give 5.18.
  const double unit = 0.27 * side * scale;
  const double cosine = std::cos(degrees * M_PI / 180), sine = std::sin(degrees * M_PI / 180);
  const auto distance = [=](PointDouble p) {
    const double dx = (p.x - side / 2) / unit, dy = (p.y - side / 2) / unit;
    // The point is turned rather than the shape, which lets each shape below be written upright
    // and in units.
    const double x = cosine * dx - sine * dy, y = sine * dx + cosine * dy, r = std::hypot(x, y);
    const auto box = [&](double centreX, double centreY, double halfX, double halfY) {
      // Negative inside the box, zero on its edge and positive outside. The smaller of two such
      // values joins two boxes into one shape.
      return std::max(std::abs(x - centreX) - halfX, std::abs(y - centreY) - halfY);
    };
    // Multiplying by unit turns the distances back into pixels. The star's radius swings between
    // 0.55 and 1.05 units, and the washer covers 0.45 to 0.95. Numbers without a case of their own
    // give the washer too.
    switch (shape) {
      case 0:
        return unit * box(0, 0, 1, 0.3);
      case 1:
        return unit * std::min(box(0, 0, 1, 0.25), box(0, 0, 0.25, 1));
      case 2:
        return unit * (r - 0.9);
      case 3:
        return unit * std::min(box(-0.4, 0, 0.25, 0.9), box(0, 0.65, 0.65, 0.25));
      case 4:
        return unit * (r - 0.8 - 0.25 * std::cos(5 * std::atan2(y, x)));
      case 5:
        return unit * std::min(box(0, -0.6, 0.8, 0.25), box(0, 0, 0.25, 0.85));
      default:
        return unit * (std::abs(r - 0.7) - 0.25);
    }
  };
  return PartImage(side, side, distance, /*noise=*/15, seed);
}
