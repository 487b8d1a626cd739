// How a part is turned that looks much the same in several turns.
#pragma once

#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/edge_marks.h"

namespace GeometricMatching::GHT {

// The edges of the template and of the image, in the forms in which matches compare them.
struct ComparedEdges {
  ComparedEdges(const Search& search, const std::vector<DirectedPoint>& ofImage);

  std::vector<DirectedPoint> templatePoints;  // from the reference point
  EdgeMarks templateMarks, imageMarks;
  EdgePointIndex imagePoints;
};

// Moves a pose into the ranges, or to what a match may have of a mode that is off.
void LimitPose(const GHT_MatchSetupData& setup, GeometricMatch& match);

class PartTurns {
 public:
  // Both outlive it.
  PartTurns(const Search& search, const ComparedEdges& edges) : search_(search), edges_(edges) {}

  // Whether most of the edge that the image shows of the match is edge of the other, too. Then both
  // lie on one part. The match's score tells how much it is like the part, from 0 to 1.
  bool ShareEdge(const GeometricMatch& match, const GeometricMatch& other) const;
  // Turns the match about its middle to where most of its points meet an edge, at the angles that
  // the ranges admit or at the others.
  GeometricMatch BestTurn(const GeometricMatch& match, bool admitted) const;
  // Whether the part lies in a turn outside the angle ranges. `sharpen` moves a match to the exact
  // pose near it, at any angle, and returns how much that is like the part, from 0 to 1.
  bool IsOutside(const GeometricMatch& match, FunctionRef<double(GeometricMatch&)> sharpen) const;

 private:
  // The points are turned about the middle, which lies at `seen`.
  GeometricMatch BestTurnAbout(PointDouble seen, const PointsAboutMiddle& part, bool admitted,
                               GeometricMatch match) const;
  // The best turn outside the ranges if all the edge near the match is the part's. A match in a
  // wrong turn lies some pixels beside it.
  GeometricMatch TurnOutOnItsEdge(const GeometricMatch& match) const;
  bool AdmitsAll() const;
  bool Admits(double clockwise) const;
  Placement SeenFrom(const GeometricMatch& a, const GeometricMatch& b) const;

  const Search& search_;
  const ComparedEdges& edges_;
};

}  // namespace GeometricMatching::GHT
