// Engines that are called before they are built, one line each; tools/check counts them.
// The list only shrinks.
//
//   Status SomeEngineImpl(const GRImage_struct*, GRImage_struct*) { return ToCome(); }

#include "calibration/subimage.h"
#include "particles/particle_info.h"
#include "platform/services/status.h"

[[maybe_unused]] static Status ToCome() { return kNotImplemented; }

Status GetParticleInfoImpl(const GRImage_struct*, int32_t, int32_t*,
                           TypedArray1D<ComplexParticleReport>&) {
  return ToCome();
}
Status CopyCalibrationForSubimage(const GRImage_struct*, GRImage_struct*, Point_struct) {
  return ToCome();
}
