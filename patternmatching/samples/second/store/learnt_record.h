// A template of the second generation. Its points are chosen when it is learnt, and stored; its
// values always come from the template's 8-bit pixels.
#pragma once

#include "patternmatching/levels/sample_set.h"
#include "patternmatching/samples/ring.h"
#include "private/sample_matching.h"

namespace PatternMatching {

// A value for each point of a table.
struct SampleRow {
  std::vector<int16_t> values;  // grey levels less their truncated mean
  float inverseNorm = 1;
  float angle = 0;  // degrees by which the template was turned
};

// Absent without points.
struct SampleTable {
  SamplePoints points;
  SampleRow row;
};

// The points stay, and the template is turned under them about its centre.
struct MultiAngleSampleTable {
  SamplePoints points;
  std::vector<SampleRow> rows;  // a divisor of 360 of them, evenly around
  int32_t smallestRange = 0;    // of the rows' grey values; 0 for the fine angles

  int angleStep() const { return 360 / int(rows.size()); }
};

// The values stay, and the points are turned.
struct RotatedSampleTables {
  SampleTable unturned;
  std::vector<SamplePoints> turned;  // a divisor of 360 of them, evenly around from 0

  int angleStep() const { return 360 / int(turned.size()); }
};

struct ShiftTemplateData2 {
  int32_t windowSize = 0;  // of the stable samples, and the step of the grid; 0 without them
  SampleTable allSamples, stableSamples;  // learning makes one of the two
  SampleTable finalSamples;               // those, and samples next to edges
  int32_t contrast = 0;                   // of the grid's samples
  TemplateSampleSet features;

  const SampleTable& gridSamples() const { return windowSize != 0 ? stableSamples : allSamples; }
};

// Search level 3. The points turn about the ring's centre, and may leave the template.
struct RingTemplateData2 {
  SampleRing ring;
  RotatedSampleTables coarse, fine;
};

struct RotationTemplateData2 {
  int32_t windowSize = 0, spareWord = 0, coarseAngleCount = 1;  // only carried
  MultiAngleSampleTable level1;
  std::optional<MultiAngleSampleTable> level2;
  // The fine angles, so shuffled that any number of the first lie about evenly around, and for each
  // row its distance to every row: 1 less their correlation.
  MultiAngleSampleTable angles;
  std::vector<float> distances;
  RotatedSampleTables fine;                 // level 1's points and edge samples
  std::optional<RingTemplateData2> level3;  // only with level 2
  TemplateSampleSet features;

  int highestLevel() const { return level3 ? 3 : level2 ? 2 : 1; }
};

}  // namespace PatternMatching

struct PatternTemplate2 {
  std::array<uint16_t, 4> headerWords{0, 0, 1, 6};  // only carried, like the next
  int32_t spareWord = 0;
  uint32_t learnMode = 0;  // the parts that it asks for are there
  int32_t width = 0, height = 0, valueRange = 0;
  // The point that is reported, from the template's centre or from its top left corner.
  PointFloat reference{};
  int32_t referenceIsFromCentre = 1;
  std::optional<PatternMatching::ShiftTemplateData2> shift;
  std::optional<PatternMatching::RotationTemplateData2> rotation;
  LearnSetup2 setup{};

  PointDouble centre() const { return {(width - 1) * 0.5, (height - 1) * 0.5}; }
};
