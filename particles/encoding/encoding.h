// The particles of a grey image: its connected sets of pixels that are not 0, as runs.
#pragma once

#include <span>
#include <vector>

#include "frame/regions/particle_runs.h"

struct ParticleEncodingOptions {
  bool eightConnected = true;
  // Particles are cut to the region. Null, or one without contours, is the whole image.
  const ROI_struct* roi = nullptr;
  // Leaves out the particles that reach the image's edge or touch the outside of the region.
  bool rejectBorder = false;
  // Holes become part of their particles, and the particles within them go.
  bool fillHoles = false;

  bool HasRegion() const;
};

// Knows nothing of the image but its size, so that may change or go. Failures are thrown.
class ParticleEncoding {
 public:
  ParticleEncoding(const GRImage_struct* image, const ParticleEncodingOptions& options);
  // Of an image of this size that has been labelled already.
  ParticleEncoding(int width, int height, const LabelledRuns& labelled, bool eightConnected);

  const ParticleRuns& particles() const { return particles_; }
  int32_t count() const { return particles_.count(); }
  int width() const { return width_; }
  int height() const { return height_; }
  bool eightConnected() const { return eightConnected_; }
  bool HadHolesFilled(int32_t particle) const { return !filled_.empty() && filled_[particle]; }

  // Becomes the encoding of an image that shows the particles whose flag is not 0.
  void KeepOnly(std::span<const uint8_t> flags);

 private:
  void FillHoles();

  ParticleRuns particles_;
  int width_, height_;
  bool eightConnected_;
  std::vector<bool> filled_;
};
