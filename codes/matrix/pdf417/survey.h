// What the ends of its pixel rows tell of a PDF417 symbol that was cut out with its bars upright.
//
//   start | left indicator | codewords of the row ... | right indicator | stop
//
// An indicator is a codeword too: 30 x (row / 3), and one of three facts that take turns.
//
//   row % 3, which is the cluster of the row's characters      0   1   2
//   left                                                       R   E   C     R: (rows - 1) / 3
//   right                                                      C   R   E     C: columns - 1
//                                        E: 3 x the level of correction + (rows - 1) % 3
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "codes/matrix/support/scanline_edges.h"
#include "codes/matrix/support/strip_sampler.h"

namespace pdf417 {

// A codeword that was read on pixel row `y`. Positions are in 1/256 pixel.
struct Observation {
  int row, y, start, end, value, quality;
  bool usable = true;
};
using Observations = std::vector<Observation>;

struct Layout {
  int rows, columns;   // without the row indicators
  int correctionInfo;  // 3 x the level + (rows - 1) % 3
  // The row indicators of either side; none where too few were read.
  Observations left, right;

  int checkCount() const { return 2 << correctionInfo / 3; }
};

// Whether any of up to 384 rows, none near the strip's top or bottom, shows a start or a stop
// pattern. Most rows of a symbol do, if not under dirt then where it leaves a gap, and if not in
// noise then without it. Elsewhere hardly one row in a thousand does.
bool ShowsEnds(const StripSampler& strip);

class SymbolSurvey {
 public:
  explicit SymbolSurvey(GreyPicture picture) : picture_(std::move(picture)), view_(picture_) {}
  SymbolSurvey(const SymbolSurvey&) = delete;

  // Finds the start and stop patterns, clears the quiet zones, and puts the start on the left.
  bool SurveyEnds();
  // Whether eight rows showed them. By chance hardly any picture has so many.
  bool hasSureEnds() const { return hasSureEnds_; }
  // Reads the row indicators, and puts the first row at the top.
  std::optional<Layout> SurveyIndicators();

  GreyView view() const { return view_; }
  // Smooths to suit the modules.
  bcrCScanlineEdges& scanner() { return scanner_; }
  // How view() lies to the picture: first turned by 180 degrees, then flipped top to bottom.
  bool turned() const { return turned_; }
  bool flipped() const { return flipped_; }

 private:
  class RowEndsReader;
  // Votes for what the indicators say of the rows, the correction and the columns.
  using Tallies = std::array<std::array<int, 30>, 3>;

  void FillQuietZone(int begin, int end, int level);
  bool ReadIndicators(Layout& layout);

  GreyPicture picture_;
  GreyView view_;
  bcrCScanlineEdges scanner_;
  Tallies tallies_{};
  bool hasSureEnds_ = false, turned_ = false, flipped_ = false;
};

}  // namespace pdf417
