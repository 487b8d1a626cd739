// Describes windows of an image by the co-occurrence in its wavelet bands. Failures are thrown.
#pragma once

#include <memory>

#include "classification/texture/cooccurrence.h"
#include "classification/texture/wavelet_bands.h"
#include "platform/kernels/numbers.h"

namespace Classification {

inline constexpr size_t kFeaturesOfBand = OVRA_COOCCURRENCE_CORRELATION + 1;
inline constexpr WindowOptions_struct kDefaultWindowOptions{15, 15, 0};

struct TextureOptions {
  WindowOptions_struct window = kDefaultWindowOptions;
  WaveletOptions_struct wavelet = kDefaultWaveletOptions;
  CooccurrenceOptions_struct cooccurrence = kDefaultCooccurrenceOptions;
  std::vector<int32_t> bands;

  size_t FeatureCount() const { return kFeaturesOfBand * bands.size(); }
};

// The windows along one side of an area. The last one is pulled back to end at the edge.
struct WindowAxis {
  // A step of 0 is the window's size.
  WindowAxis(int areaSide, int windowSide, int stepSize)
      : length(areaSide), window(windowSide), step(stepSize > 0 ? stepSize : windowSide) {}

  int count() const { return DivideRoundingUp(length - window, step) + 1; }
  int Start(int i) const { return std::min(i * step, length - window); }

  int length, window, step;
};

// The listed bands of an area, cut into levels. The options must outlive it.
class BandLevels {
 public:
  BandLevels(const GRImage_struct* image, const RectBounds& area, const TextureOptions& options);

  const TextureOptions& options() const { return options_; }
  int width() const { return width_; }
  int height() const { return height_; }
  Plane<uint16_t> operator[](int band) const {
    return {cells_[band].get(), width_, width_, height_};
  }
  // Moving this many bytes takes about as long as describing a window.
  size_t WindowCost() const;

 private:
  const TextureOptions& options_;
  int width_, height_;
  std::unique_ptr<uint16_t[]> cells_[kBandCount];
};

// For one thread. The size of the window in the options holds a pair.
class WindowDescriber {
 public:
  explicit WindowDescriber(const BandLevels& levels);

  // Writes the options' FeatureCount() values.
  void Describe(int left, int top, double* features);

 private:
  const BandLevels& levels_;
  CooccurrenceCounter counter_;
};

// The features of all windows, row by row, or without `sliding` of the area as one window. An empty
// list of bands in the options receives those of ChooseBands.
std::vector<double> ExtractTextureFeatures(const GRImage_struct* image, const ROI_struct* roi,
                                           TextureOptions& options, bool sliding = true);

}  // namespace Classification
