/*
 * Tests matching through the C interface and through the host's. Match wraps two FeatureSets into
 * reports and calls ovraFeatureMatching. SetWithBits builds descriptors at chosen distances for
 * the rules of selection, and MadeUpPairs builds keypoints under a known projection, some
 * displaced, for the verification. The last test runs detection, description and matching on two
 * generated pictures and compares the transform found with the one they were made with.
 */
#include "keypoints/description/matching.h"

#include <random>

#include "frame/objects/host_array.h"
#include "geometry/points.h"
#include "gw/keypoints.h"
#include "private/keypoints.h"
#include "testing/checks.h"
#include "testing/owned.h"

namespace {

using namespace Description;

// Takes the sets by value because the reports point into them and need pointers that are not
// const.
auto Match(FeatureSet set1, FeatureSet set2, double distanceLimit = 100, double tolerance = 3) {
  std::vector<FeatureDescriptor_struct> entries1, entries2;
  const auto reportOf = [](FeatureSet& set, auto& entries) {
    for (BinaryDescriptor& descriptor : set.descriptors) entries.push_back({descriptor.data(), 0});
    // data() is taken only after the loop, since push_back may move the entries.
    return FeatureDescriptionReport_struct{set.keypoints.data(), int(set.keypoints.size()),
                                           entries.data()};
  };
  const auto report1 = reportOf(set1, entries1), report2 = reportOf(set2, entries2);
  return Owned(ovraFeatureMatching(&report1, &report2, distanceLimit, tolerance));
}

// Keypoint i lies at (i, 0) and has so many bits set.
FeatureSet SetWithBits(std::initializer_list<int> counts) {
  FeatureSet set;
  for (const int count : counts) {
    set.keypoints.push_back({float(set.keypoints.size()), 0});
    BinaryDescriptor& descriptor = set.descriptors.emplace_back();
    // Spreads the bits over the bytes from the last one back: 100 bits fill the lowest bit of all
    // 64 bytes and the next bit of 36. The distance to a descriptor without bits is therefore the
    // count.
    for (int bit = 0; bit < count; ++bit) descriptor[63 - bit % 64] |= 1 << bit / 64;
  }
  return set;
}

TEST(Matching, TakesTheFirstNearestIfItIsCloseAndClearlyBest) {
  struct Case {
    FeatureSet others;
    int partner;
  };
  // In turn: just at the limit of 100; just beyond it; 9 is within 0.9 * 10; the first of two
  // equal ones wins; 19 exceeds 0.9 * 20 = 18, with the next larger after the nearest and then
  // before it.
  for (const auto& [others, partner] : {Case{SetWithBits({100}), 0},
                                        {SetWithBits({101}), -1},
                                        {SetWithBits({10, 9, 30}), 1},
                                        {SetWithBits({50, 9, 9}), 1},
                                        {SetWithBits({19, 50, 20}), -1},
                                        {SetWithBits({20, 19}), -1}}) {
    const auto report = Match(SetWithBits({0}), others);
    EXPECT_EQ(Outcome(bool(report)), partner < 0 ? kFeatureNoCandidates : kSuccess);
    // The x of a keypoint is its index, so it names the partner.
    EXPECT_EQ(report ? report->matches[0].point2.x : -1, partner);
  }
}

constexpr ProjectiveMatrix kView = {0.8, 0.5, 40, -0.45, 0.9, 400, 1e-4, -1e-4, 1};

// Pairs with equal descriptors under kView. The first `wrong` are not, two in three of them in one
// coordinate only.
std::pair<FeatureSet, FeatureSet> MadeUpPairs(int count, int wrong) {
  // Seeded from the arguments, so a failing case comes out the same again.
  std::mt19937 random(count + wrong);
  FeatureSet first, second;
  for (int i = 0; i < count; ++i) {
    const PointDouble p{double(random() % 800), double(random() % 600)};
    // Displaces by 8 to 207 pixels, well beyond a tolerance of 3. Pair 0 keeps its x, pair 1 its
    // y, pair 2 neither, and so on in threes.
    const auto miss = [&](int unless) {
      return i >= wrong || i % 3 == unless ? 0 : (random() % 2 ? 1. : -1.) * (8 + random() % 200);
    };
    first.keypoints.push_back(ToFloat(p + PointDouble{miss(0), miss(1)}));
    second.keypoints.push_back(ToFloat(Project(kView, p)));
    // Passed by reference so that the generator moves on; a copy would leave it where it was.
    // Random descriptors differ in about 256 of 512 bits, far above the limit of 100, so only the
    // equal one is a candidate.
    std::ranges::generate(first.descriptors.emplace_back(), std::ref(random));
  }
  second.descriptors = first.descriptors;
  return {first, second};
}

TEST(MatchingThreads, KeepsAllRightPairsAndNoWrongOne) {
  // Verification asks for 4 + count / 5 agreeing pairs: 84 of 400, where 100 are right in the
  // hardest case, and 5 of 6, where exactly 5 are.
  for (const auto [count, wrong] : {std::array{400, 40}, {400, 240}, {400, 300}, {7, 0}, {6, 1}}) {
    const auto [first, second] = MadeUpPairs(count, wrong);
    // A tolerance of 0 selects the default, which is 3 as well.
    for (const double tolerance : {3, 0}) {
      const auto report = Match(first, second, 100, tolerance);
      ASSERT_TRUE(report) << count << ", " << wrong;
      ASSERT_EQ(report->numMatches, count - wrong);
      // Matches keep the order of the first set, and the wrong pairs come first in it, hence the
      // shift.
      for (int i = wrong; i < count; ++i)
        EXPECT_EQ(report->matches[i - wrong].point1, first.keypoints[i]);
    }
  }
}

TEST(Matching, FiveCandidatesComeUnverifiedInWholePixels) {
  auto [first, second] = MadeUpPairs(6, 6);
  first.keypoints[0] = {10.49f, 10.5f};
  // Drops one of six candidates. The other five are too few for verification, which would reject
  // these displaced pairs.
  second.keypoints[3].x = NAN;
  const auto report = Match(first, second);
  ASSERT_EQ(report->numMatches, 5);
  EXPECT_EQ(report->matches[0].point1, (PointFloat{10, 11}));
  EXPECT_EQ(std::vector(report->transform, report->transform + 9),
            (std::vector<double>{1, 0, 0, 0, 1, 0, 0, 0, 1}));
}

TEST(Matching, NoMatchIsNoError) {
  const auto expectNone = [](const auto& report) {
    EXPECT_FALSE(report);
    EXPECT_EQ(FailedFunction(), "");
  };
  // The last counts before count / 5 grows, so the share of chance agreement that would suffice is
  // lowest here: 7 of 19, 8 of 24, 9 of 29.
  for (const int count : {19, 24, 29}) {
    auto [first, second] = MadeUpPairs(count, 0);
    // Misses are measured among the first keypoints, so drawing these together makes chance
    // agreement likelier. Reversing the second keypoints, but not their descriptors, then mixes up
    // the pairs.
    for (PointFloat& p : first.keypoints) p = {p.x / 4, p.y / 4};
    std::ranges::reverse(second.keypoints);
    expectNone(Match(first, second));
  }
  auto [first, second] = MadeUpPairs(50, 50);
  expectNone(Match(first, second));
  // NaN is not replaced by the default, and no pair agrees under it.
  expectNone(Match(first, first, 100, NAN));
  // Equal sets, but all on one point or along one line, which cannot determine a projection. The
  // largest coordinate, 4.9e37, is still finite as a float.
  for (const float step : {0.f, 7.3f, 1e36f}) {
    for (int i = 0; i < 50; ++i) first.keypoints[i] = {step * i, 0.37f * step * i};
    expectNone(Match(first, first));
  }
}

TEST(Matching, RefusesBadSets) {
  const FeatureSet one = SetWithBits({0});
  // The sets are empty too, but the distance limit is checked first.
  EXPECT_EQ(Outcome(bool(Match({}, {}, 0))), kFeatureBadDistanceLimit);
  EXPECT_EQ(Outcome(bool(Match(one, one, NAN))), kFeatureBadDistanceLimit);
  EXPECT_EQ(Outcome(bool(Match(one, {}))), kNoKeypoints);
  EXPECT_EQ(Outcome(bool(Match(one, {one.keypoints, {}}))), kFeatureNoDescriptors);
  PointFloat point{};
  FeatureDescriptor_struct missing{};
  const FeatureDescriptionReport_struct hollow{&point, 1, &missing}, negative{&point, -1, &missing};
  EXPECT_EQ(Outcome(ovraFeatureMatching(&hollow, &hollow, 9, 3)), kFeatureNoDescriptors);
  EXPECT_EQ(Outcome(ovraFeatureMatching(&negative, &hollow, 9, 3)), kNoKeypoints);
  EXPECT_EQ(Outcome(ovraFeatureMatching(&hollow, nullptr, 9, 3)), kNullPointer);
}

// Blots of random grey, seen through a mapping from the image to them.
TestImage Blots(const ProjectiveMatrix& mapping, double gain) {
  const TestImage greys = RandomImage<PixelU8>(128, 128);
  return GeneratedImage<PixelU8>(240, 240, [&, grey = PixelsOf<PixelU8>(greys)](int x, int y) {
    // One grey value covers 5 pixels. Both mappings used below stay between 40 and 109 here,
    // inside the 128 greys with room for the neighbour at + 1, and positive, so int() rounds down.
    const PointDouble p = Project(mapping, PixelCentre({x, y})) / 5 + PointDouble{50, 50};
    const int u = int(p.x), v = int(p.y);
    const auto row = [&](int at) { return std::lerp(grey(u, at), grey(u + 1, at), p.x - u); };
    return gain * std::lerp(row(v), row(v + 1), p.y - v);
  });
}

struct HostSet {
  HostSet(const TestImage& image, int type, HostError& error) {
    GW_FastDetection(image.ref(), nullptr, 15, 1, keypoints, nullptr, nullptr, nullptr, &error);
    GW_FeatureDescription(image.ref(), keypoints, type, descriptors, &error);
  }
  // Runs before the members are destroyed, so the list can still be reached through `descriptors`.
  ~HostSet() { List()->Reset(); }
  CZRGWArray<TypedArray1D<uint8_t>> List() {
    return CZRGWArray<TypedArray1D<uint8_t>>(descriptors);
  }

  HostArray<PointFloat> keypoints;
  HostArray<GWHandle> descriptors;
};

TEST(Matching, TheHostFindsATurnedAndDarkerPicture) {
  // A turn without scaling, as 0.6 * 0.6 + 0.8 * 0.8 = 1. It leads from the turned picture to the
  // upright one, the direction in which `transform` is compared.
  constexpr ProjectiveMatrix kTurn = {-0.6, 0.8, 100, -0.8, -0.6, 290, 0, 0, 1};
  const TestImage turned = Blots(kTurn, 0.8), upright = Blots({1, 0, 0, 0, 1, 0, 0, 0, 1}, 1);
  HostError error;
  for (const int type : {OVRA_DESCRIPTOR_FREAK, OVRA_DESCRIPTOR_BRISK}) {
    HostSet first(turned, type, error), second(upright, type, error);
    HostArray<FeatureMatch_struct> matches;
    HostArray<double> distances;
    HostArray2D<double> transform;
    const auto match = [&] {
      GW_FeatureMatching(first.keypoints, second.keypoints, first.descriptors, second.descriptors,
                         90, 3, matches, distances, transform, &error);
      return error.Take();
    };
    ASSERT_EQ(match(), kSuccess);
    EXPECT_GT(matches.elements().size(), 200u);
    EXPECT_EQ(distances.elements().size(), matches.elements().size());
    ProjectiveMatrix found;
    std::ranges::copy(transform.cells(), found.begin());
    for (const PointDouble p : {PointDouble{60, 60}, {180, 60}, {120, 180}})
      EXPECT_LT(PointLength(Project(found, p) - Project(kTurn, p)), 0.3);

    second.List()->Resize(3);
    EXPECT_EQ(match(), kFeatureCountsDiffer);
    (*first.List())[1].Resize(63);
    // The counts still differ, but a descriptor of 63 bytes is noticed first.
    EXPECT_EQ(match(), kFeatureNoDescriptors);
  }
  Priv_GW_MatchFeatures(turned.ref(), nullptr, nullptr, &error);
  EXPECT_EQ(error.Take(), kNotAnImage);
}

}  // namespace
