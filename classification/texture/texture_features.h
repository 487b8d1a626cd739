// Describes windows of an image by the co-occurrence in its wavelet bands. Failures are thrown.
#pragma once

#include "classification/texture/cooccurrence.h"
#include "classification/texture/wavelet_bands.h"
#include "platform/kernels/numbers.h"
#include "platform/services/images/pixel_buffer.h"

namespace Classification {

inline constexpr size_t kFeaturesOfBand = OVRA_COOCCURRENCE_CORRELATION + 1;
inline constexpr WindowOptions_struct kDefaultWindowOptions{
    .windowWidth = 15, .windowHeight = 15, .stepSize = 0};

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
  Plane<const uint16_t> operator[](int band) const { return planes_[band]; }
  // Moving this many bytes takes about as long as describing a window.
  size_t WindowCost() const;

 private:
  const TextureOptions& options_;
  int width_, height_;
  PixelBuffer cells_;
  Plane<uint16_t> planes_[kBandCount];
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

// allocate(windows, featuresOfEach) returns the room for the result.
using FeatureRoom = FunctionRef<double*(size_t, size_t)>;

// The features of all windows, row by row, or without `sliding` of the area as one window. An empty
// list of bands in the options receives those of ChooseBands.
void ExtractTextureFeatures(const GRImage_struct* image, const ROI_struct* roi,
                            TextureOptions& options, bool sliding, FeatureRoom allocate);

}  // namespace Classification
