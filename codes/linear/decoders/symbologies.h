// What the readers and the grading know of each symbology. Some steps of a scan also ask for its
// type.
#pragma once

#include <string_view>

#include "codes/linear/decoders/decoders.h"
#include "ovra/barcodes.h"

namespace barcode {

// `least`, and any multiple of `step` more, up to `most`.
struct BarCountRule {
  int least, step, most = INT32_MAX;

  bool Allows(int bars) const {
    return bars >= least && bars <= most && (bars - least) % step == 0;
  }
};

// A digit for the units of each element, from the outermost bar inwards.
struct GuardPattern {
  std::string_view start, end;
};

// Where the characters between the guards lie, in elements. A size of 0 makes all one character.
struct CharacterLayout {
  size_t leading = 0, size = 0, gap = 0, trailing = 0;
  size_t centreGuard = 0;
};

struct QuietZones {
  double before = 10, behind = 10;  // modules
};

struct Symbology {
  BarcodeType_enum type;
  BarCountRule bars;
  Status wrongBarCount;
  Status (*convert)(Widths, UnitWidths&);
  Status (*decode)(UnitWidths&, bool validate, Decoding&);
  int mismatchShare = 1;  // the first mismatch costs one part in this many of the confidence
  std::span<const GuardPattern> guards{};
  bool tryReversed = false;
  CharacterLayout layout{};
  QuietZones quietZones{};

  bool HasTwoWidths() const { return convert == ConvertToNarrowWide; }
  // It compares bars with spaces and has no check. The more margin a profile has, the wider its
  // bars come out, so a scan by edges goes first.
  bool NeedsTrueWidths() const { return type == OVRA_BARCODE_PHARMACODE; }
};

// Null for a value that is no BarcodeType_enum.
const Symbology* FindSymbology(uint32_t type);

// Checks the number of bars and converts their widths.
Status NormalizeBarSpaceWidths(const Symbology& symbology, Widths widths, UnitWidths& units);
// Replaces `reading`, whose confidence is 0 after a failure.
Status DecodeUnits(const Symbology& symbology, UnitWidths& units, bool validate, Reading& reading);

}  // namespace barcode
