// What the readers and the grading know of each symbology.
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
  // The first mismatch costs at least one part in this many of the confidence.
  int mismatchShare = 1;
  std::span<const GuardPattern> guards{};
  bool tryReversed = false;
  CharacterLayout layout{};
  QuietZones quietZones{};
  // In narrow spaces: what must lie beside a symbol that other bars easily pass for.
  double leastMargin = 0;

  bool HasTwoWidths() const { return convert == ConvertToNarrowWide; }
  // It has neither guards nor a check.
  bool IsMadeOfAnyBars() const { return type == OVRA_BARCODE_PHARMACODE; }
  // It may compare bars with spaces. The more margin a profile has, the wider its bars come out, so
  // a scan by edges goes first.
  bool NeedsTrueWidths() const { return IsMadeOfAnyBars(); }
  // The ratio of the widths is the printer's choice.
  bool HasFreeWidths() const { return HasTwoWidths() || IsMadeOfAnyBars(); }
  // A band that leaves the bars early reads a shorter text just as confidently, where a part of the
  // data can look like a guard.
  bool NeedsAllBands() const { return HasFreeWidths() && type != OVRA_BARCODE_CODE39; }
  // On a dark label.
  bool MayHaveLightBars() const { return type == OVRA_BARCODE_DATABAR_LIMITED; }
};

// Null for a value that is no BarcodeType_enum.
const Symbology* FindSymbology(uint32_t type);

// Checks the number of bars and converts their widths.
Status NormalizeBarSpaceWidths(const Symbology& symbology, Widths widths, UnitWidths& units);
// Replaces `reading`, whose confidence is 0 after a failure.
Status DecodeUnits(const Symbology& symbology, UnitWidths& units, bool validate, Reading& reading);

}  // namespace barcode
