// From the cells of one orientation to places that may hold a label.
#pragma once

#include "codes/linear/boxes.h"
#include "codes/linear/locate/orientations.h"
#include "codes/linear/read_request.h"

namespace barcode {

struct RegionCandidate : BarcodeRegion {
  double score;  // grows with the number and the strength of its edges
};

// The length of a label that fills the area: the longer side, unless the label lies well askew.
double LengthWithin(const LabelArea& area);

class CandidateFinder {
 public:
  // An area is examined for labels beneath each other if several are wanted, or if its cells fill
  // about 40 % of it.
  CandidateFinder(const GRImage_struct* image, CellPlane codes, int cellSize,
                  const ReadRequest& request);

  // Adds to `candidates`, from the particles of a U8 image with a pixel for each cell.
  void FindRegionCandidates(const GRImage_struct* mask);

  std::vector<RegionCandidate> candidates;

 private:
  void AddWhole(const LabelArea& area);
  bool AddSplit(const LabelArea& area, const RectBounds& cells);
  std::vector<double> RakeEdgeProfile(const TurnedBox& box) const;
  const std::vector<EdgeRecord>& EdgesAcross(const TurnedBox& box, double aside = 0);
  bool AreEnough(const std::vector<EdgeRecord>& edges) const;
  LabelArea InPixels(const LabelArea& cells) const;

  const GRImage_struct* image_;
  CellPlane codes_;
  int cellSize_;
  PointDouble pixelsPerCell_;
  const ReadRequest& request_;
  EdgeSearch search_;
};

}  // namespace barcode
