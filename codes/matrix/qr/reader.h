// Reads one QR code; ovra/qr.h describes the options.
#pragma once

#include "codes/matrix/qr/decode.h"
#include "codes/matrix/qr/finders.h"
#include "codes/matrix/sampling/trials.h"

namespace qr {

// The caller's options, checked and with their defaults filled in.
struct ReadOptions {
  // Any record may be null. Throws the code of the first option that is invalid.
  ReadOptions(const GRImage_struct* image, const ROI_struct* roi,
              const QRSymbolOptions_struct* symbol, const QRSizeLimits_struct* limits,
              const QRSearchSettings_struct* search);

  int symbolSize;  // or 0
  int32_t mirror;
  QRModel_enum model;
  FinderOptions finders;
  bool knownLocation;
  float maxAngleDeviation;
  SamplingOptions sampling;
};

// A place where a symbol may lie.
struct Hypothesis {
  QRModel_enum model;  // OVRA_QR_ANY_MODEL: Model 1 or 2
  int32_t polarity;
  int size;  // modules a side
  SymbolCorners corners;
  int32_t contrast = 0;

  bool operator==(const Hypothesis&) const = default;
};

struct Reading {
  Hypothesis place;
  SamplingOptions sampling;
  Decoded decoded;
};

// Nothing when no symbol decodes. Failures are thrown.
std::optional<Reading> ReadQRCodeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                      const ReadOptions& options);

}  // namespace qr
