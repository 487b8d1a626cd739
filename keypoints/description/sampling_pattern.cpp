/*
 * Computes the FREAK and BRISK sampling patterns. Each builder describes its rings from the centre
 * outwards; PatternOf numbers their points in that order and PlacePoint works out position and
 * weights for every orientation. The builder then chooses pairs of these numbers, for the bits and
 * for the direction. Both patterns are built once and then shared as constants.
 */
#include "keypoints/description/sampling_pattern.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

namespace Description {
namespace {

using std::numbers::pi;

// Point 0 is the centre and 1 to 6 are the innermost ring, as PatternOf numbers them.
constexpr PointPair kFreakOrientationPairs[] = {
    {0, 3},   {1, 4},   {2, 5},   {0, 2},   {1, 3},   {2, 4},   {3, 5},   {4, 0},   {5, 1},
    {6, 9},   {7, 10},  {8, 11},  {6, 8},   {7, 9},   {8, 10},  {9, 11},  {10, 6},  {11, 7},
    {12, 15}, {13, 16}, {14, 17}, {12, 14}, {13, 15}, {14, 16}, {15, 17}, {16, 12}, {17, 13},
    {18, 21}, {19, 22}, {20, 23}, {18, 20}, {19, 21}, {20, 22}, {21, 23}, {22, 18}, {23, 19},
    {24, 27}, {25, 28}, {26, 29}, {30, 33}, {31, 34}, {32, 35}, {36, 39}, {37, 40}, {38, 41}};

// Numbers in the list of AllPairs. Stored descriptors depend on them and on their order.
constexpr uint16_t kFreakPairSelection[512] = {
    404, 431, 818, 511, 181, 52,  311, 874, 774, 543, 719, 230, 417, 205, 11,  560, 149, 265, 39,
    306, 165, 857, 250, 8,   61,  15,  55,  717, 44,  412, 592, 134, 761, 695, 660, 782, 625, 487,
    549, 516, 271, 665, 762, 392, 178, 796, 773, 31,  672, 845, 548, 794, 677, 654, 241, 831, 225,
    238, 849, 83,  691, 484, 826, 707, 122, 517, 583, 731, 328, 339, 571, 475, 394, 472, 580, 381,
    137, 93,  380, 327, 619, 729, 808, 218, 213, 459, 141, 806, 341, 95,  382, 568, 124, 750, 193,
    749, 706, 843, 79,  199, 317, 329, 768, 198, 100, 466, 613, 78,  562, 783, 689, 136, 838, 94,
    142, 164, 679, 219, 419, 366, 418, 423, 77,  89,  523, 259, 683, 312, 555, 20,  470, 684, 123,
    458, 453, 833, 72,  113, 253, 108, 313, 25,  153, 648, 411, 607, 618, 128, 305, 232, 301, 84,
    56,  264, 371, 46,  407, 360, 38,  99,  176, 710, 114, 578, 66,  372, 653, 129, 359, 424, 159,
    821, 10,  323, 393, 5,   340, 891, 9,   790, 47,  0,   175, 346, 236, 26,  172, 147, 574, 561,
    32,  294, 429, 724, 755, 398, 787, 288, 299, 769, 565, 767, 722, 757, 224, 465, 723, 498, 467,
    235, 127, 802, 446, 233, 544, 482, 800, 318, 16,  532, 801, 441, 554, 173, 60,  530, 713, 469,
    30,  212, 630, 899, 170, 266, 799, 88,  49,  512, 399, 23,  500, 107, 524, 90,  194, 143, 135,
    192, 206, 345, 148, 71,  119, 101, 563, 870, 158, 254, 214, 276, 464, 332, 725, 188, 385, 24,
    476, 40,  231, 620, 171, 258, 67,  109, 844, 244, 187, 388, 701, 690, 50,  7,   850, 479, 48,
    522, 22,  154, 12,  659, 736, 655, 577, 737, 830, 811, 174, 21,  237, 335, 353, 234, 53,  270,
    62,  182, 45,  177, 245, 812, 673, 355, 556, 612, 166, 204, 54,  248, 365, 226, 242, 452, 700,
    685, 573, 14,  842, 481, 468, 781, 564, 416, 179, 405, 35,  819, 608, 624, 367, 98,  643, 448,
    2,   460, 676, 440, 240, 130, 146, 184, 185, 430, 65,  807, 377, 82,  121, 708, 239, 310, 138,
    596, 730, 575, 477, 851, 797, 247, 27,  85,  586, 307, 779, 326, 494, 856, 324, 827, 96,  748,
    13,  397, 125, 688, 702, 92,  293, 716, 277, 140, 112, 4,   80,  855, 839, 1,   413, 347, 584,
    493, 289, 696, 19,  751, 379, 76,  73,  115, 6,   590, 183, 734, 197, 483, 217, 344, 330, 400,
    186, 243, 587, 220, 780, 200, 793, 246, 824, 41,  735, 579, 81,  703, 322, 760, 720, 139, 480,
    490, 91,  814, 813, 163, 152, 488, 763, 263, 425, 410, 576, 120, 319, 668, 150, 160, 302, 491,
    515, 260, 145, 428, 97,  251, 395, 272, 252, 18,  106, 358, 854, 485, 144, 550, 131, 133, 378,
    68,  102, 104, 58,  361, 275, 209, 697, 582, 338, 742, 589, 325, 408, 229, 28,  304, 191, 189,
    110, 126, 486, 211, 547, 533, 70,  215, 670, 249, 36,  581, 389, 605, 331, 518, 442, 822};

// The centre is a ring of one point with radius 0.
struct Ring {
  float radius;
  int points;
  float sigma;
  float phase = 0;  // of its first point, in radians
};

void PlacePoint(const Ring& ring, int indexOnRing, int point, SamplingPattern& pattern) {
  constexpr float kWeightOfABox = 1 << 22;
  for (int orientation = 0; orientation < kOrientations; ++orientation) {
    // Orientation 1 turns the whole pattern by 5 degrees, orientation 71 by 355.
    const float turn = float(2 * orientation * pi / kOrientations);
    const float angle = float(2 * indexOnRing * pi / ring.points + turn + ring.phase);
    pattern.turned[orientation].x[point] = ring.radius * std::cos(angle);
    pattern.turned[orientation].y[point] = ring.radius * std::sin(angle);
  }
  // The side of the box is twice sigma.
  const float area = float(4.0 * ring.sigma * ring.sigma);
  pattern.sigma[point] = ring.sigma;
  pattern.scaling[point] = std::trunc(kWeightOfABox / area);
  // Uses the truncated weight, so that the two match. BRISK's centre has sigma 0.5 and area 1: a
  // pixel weighs 4194304 and the divisor is 4096, so a grey value g gives 1024 * g.
  pattern.scaling2[point] = int32_t(area / 1024 * pattern.scaling[point]);
}

SamplingPattern PatternOf(std::span<const Ring> rings) {
  SamplingPattern pattern{};
  for (const Ring& ring : rings) {
    // The point's number is the count before it is raised; the pattern starts zeroed, so the first
    // is 0.
    for (int i = 0; i < ring.points; ++i) PlacePoint(ring, i, pattern.points++, pattern);
  }
  // Left at zero, the spare points would have a divisor of 0. `points` does not count them. The
  // first ring has to be the centre.
  for (int spare = pattern.points; spare < kMostPoints; ++spare)
    PlacePoint(rings.front(), 0, spare, pattern);
  const Ring& outermost = rings.back();
  // FREAK: 16 + 8 + 1 = 25, which is kWidestBorder. BRISK: 12 + 3 + 1 = 16. The last ring has to
  // be the one that reaches furthest.
  pattern.border = int(std::ceil(outermost.radius + 0.5) + std::ceil(outermost.sigma + 0.5)) + 1;
  return pattern;
}

// (1, 0), (2, 0), (2, 1), (3, 0), ...
std::vector<PointPair> AllPairs(int points) {
  // Pair (f, s) has number f * (f - 1) / 2 + s. The 43 points of FREAK give 903 pairs, so a
  // selected number must stay below that.
  std::vector<PointPair> pairs;
  for (uint8_t first = 1; first < points; ++first) {
    for (uint8_t second = 0; second < first; ++second) pairs.push_back({first, second});
  }
  return pairs;
}

// From the second point to the first.
struct Separation {
  // The order matters: `squared` is initialised last, from the other two.
  float x, y, squared;

  Separation(const SamplingPattern& pattern, PointPair pair)
      : x(pattern.turned[0].x[pair.first] - pattern.turned[0].x[pair.second]),
        y(pattern.turned[0].y[pair.first] - pattern.turned[0].y[pair.second]),
        squared(x * x + y * y) {}
};

// The weights are whole multiples of 1 / |unit|. A negative unit turns the direction round.
void AddOrientationPair(PointPair pair, float unit, SamplingPattern& pattern) {
  const Separation apart(pattern, pair);
  const auto weight = [&](float along) {
    // Adding 0.5 before truncating takes negative numbers towards zero. For points 0 and 3 of
    // FREAK, x is 1.5242 / 3.0976 * 4096 = 2015.5 and becomes 2015; y is -1163.6 and becomes
    // -1163. The points must not coincide, or this divides by zero.
    return std::trunc(double(along / apart.squared * (2 * unit)) + 0.5) / std::abs(unit);
  };
  // The three lists share one index and have to grow together.
  pattern.orientationPairs.push_back(pair);
  pattern.weightsX.push_back(weight(apart.x));
  pattern.weightsY.push_back(weight(apart.y));
}

SamplingPattern BuildFreakPattern() {
  constexpr float kRadii[] = {1.76f, 2.44f, 3.67f, 5.5f, 7.94f, 11, 14.67f};
  constexpr int kPointsOnRing = 6;
  std::vector<Ring> rings{{0, 1, kRadii[0] / 2}};
  for (const float radius : kRadii) {
    // The size is 1 at the first radius, so that ring starts at 30 degrees, the next at 0, and so
    // on by turns: neighbouring rings are staggered.
    const float phase = rings.size() % 2 ? float(pi / kPointsOnRing) : 0;
    rings.push_back({radius, kPointsOnRing, radius / 2, phase});
  }
  SamplingPattern pattern = PatternOf(rings);
  const std::vector<PointPair> all = AllPairs(pattern.points);
  // The position in the selection is the number of the bit: bit 0 compares pair 404, which is (28,
  // 26).
  for (const uint16_t number : kFreakPairSelection) pattern.descriptionPairs.push_back(all[number]);
  for (const PointPair pair : kFreakOrientationPairs) AddOrientationPair(pair, 2048, pattern);
  // Takes the nearest orientation. BRISK leaves this at 0 and so drops the fraction.
  pattern.orientationRounding = 0.5;
  return pattern;
}

SamplingPattern BuildBriskPattern() {
  constexpr float kShortPair = 5.85f, kLongPair = 8;
  const auto ring = [](float radius, int points) {
    // Sigma is half the distance between neighbours on the ring: 10.557 * sin(pi / 20) = 1.65148
    // for the outermost.
    return Ring{radius, points, radius * float(std::sin(pi / points))};
  };
  const Ring rings[] = {
      {0, 1, 0.5f}, ring(2.465f, 10), ring(4.165f, 14), ring(7.6585f, 15), ring(10.557f, 20)};
  SamplingPattern pattern = PatternOf(rings);
  for (const PointPair pair : AllPairs(pattern.points)) {
    // Distances are compared as squares. Pairs from 5.85 to 8 apart go into neither list: of 1770
    // pairs, 1087 serve the direction and 387 the bits.
    const float squared = Separation(pattern, pair).squared;
    if (squared > kLongPair * kLongPair) AddOrientationPair(pair, -1024, pattern);
    if (squared < kShortPair * kShortPair) pattern.descriptionPairs.push_back(pair);
  }
  return pattern;
}

}  // namespace

const SamplingPattern& FreakPattern() {
  // Initialised once even if several threads arrive together, and valid until the program ends.
  static const SamplingPattern pattern = BuildFreakPattern();
  return pattern;
}

const SamplingPattern& BriskPattern() {
  static const SamplingPattern pattern = BuildBriskPattern();
  return pattern;
}

}  // namespace Description
