/*
 * Runs a table of filters over tiny, empty and bordered images, with odd structuring elements and
 * with weights and pixels that are not finite. Each combination runs twice, once into a separate
 * image and once in place. Both runs must agree on success; then the in-place pixels must equal
 * the separate result, or after a failure the untouched source. Which inputs fail is left open.
 */
#include <functional>

#include "ovra.h"
#include "private/filters.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

using Image = GRImage_struct*;
using Element = const StructuringElement_struct*;
using Filter = std::function<bool(Image to, Image from, Element element)>;

// Serves both as a 3 by 3 kernel and as a pattern of float pixels, so NAN and INFINITY enter from
// either side.
constexpr float kWeights[] = {1, NAN, 3, INFINITY, 5, -3e38f, 7, 8, 9};
constexpr PointFloat kSeed{0, 0};

// Turns a returned list into success or failure and releases it; null counts as failure and is not
// passed on.
bool Disposed(void* result) { return result && ovraDispose(result); }

// Brings a call with wrapped images and an error record into the shape of the other filters. In
// place, both wrappers hold the same image.
bool ThinEdgesOf(Image to, Image from, Element) {
  GW_GRImage_struct source{from}, destination{to};
  HostError error;
  Priv_EdgeDetection(&source, nullptr, &destination, 1001, 300, &error);
  return error.Take() == kSuccess;
}

const Filter kFilters[] = {
    [](Image to, Image from, Element) {
      return ovraConvolve(to, from, kWeights, 3, 3, 0, nullptr);
    },
    [](Image to, Image from, Element) {
      // From index 6 on the weights are the finite 7, 8 and 9, so here the NAN argument is the odd
      // value.
      return ovraConvolve(to, from, kWeights + 6, 1, 3, NAN, from);
    },
    [](Image to, Image from, Element) { return ovraNthOrderFilter(to, from, 6, 7, 9, nullptr); },
    [](Image to, Image from, Element) { return ovraMedianFilter(to, from, 5, 5, nullptr); },
    [](Image to, Image from, Element) { return ovraLowPass(to, from, 7, 2, NAN, nullptr); },
    [](Image to, Image from, Element) {
      return ovraEdgeFilter(to, from, OVRA_EDGE_PREWITT, nullptr);
    },
    ThinEdgesOf,
    [](Image to, Image from, Element) { return ovraCannyEdgeFilter(to, from, nullptr); },
    [](Image to, Image from, Element) {
      return ovraCorrelate(to, from, from, {-1, -1, 5, 900});
    },
    [](Image to, Image from, Element e) { return ovraMorphology(to, from, MorphThinning, e); },
    [](Image to, Image from, Element e) {
      return ovraGrayMorphology(to, from, MorphAutoMedian, e);
    },
    [](Image to, Image from, Element e) {
      return ovraGrayMorphologyReconstruct(to, from, nullptr, &kSeed, 1, 1, e, nullptr);
    },
    [](Image to, Image from, Element e) { return ovraSimpleDistance(to, from, e); },
    [](Image to, Image from, Element e) {
      return ovraSizeFilter(to, from, 1, 2, OVRA_KEEP_LARGE, e);
    },
    [](Image to, Image from, Element e) { return ovraSeparation(to, from, 1, e); },
    [](Image to, Image from, Element) { return ovraFillHoles(to, from, 0); },
    [](Image to, Image from, Element) { return ovraRejectBorder(to, from, 1); },
    [](Image to, Image from, Element) {
      return ovraSkeleton(to, from, OVRA_SKELETON_OF_BACKGROUND);
    },
    [](Image to, Image from, Element) { return ovraDanielssonDistance(to, from); },
    [](Image to, Image from, Element) {
      // The fill works in place in both runs; for the separate image the source is copied there
      // first.
      return CopyImagePixels(from, to) == kSuccess && ovraConvex(to, to);
    },
    [](Image to, Image from, Element) { return ovraSegmentation(to, from); },
    [](Image to, Image from, Element) { return ovraWatershedTransform(to, from, 1, nullptr); },
    [](Image to, Image from, Element) { return Disposed(ovraCircles(to, from, NAN, 3, nullptr)); }};

TEST(Filters, AwkwardInputGivesTheSameInPlaceOrAFailureThatKeepsTheImage) {
  // Both arrays have 49 entries, enough for the 7 by 7 element; the 3 by 7 one uses the first 21.
  const int32_t zeros[49] = {}, lopsided[49] = {1, 0, 0, 0, 0, 1, 1};
  const StructuringElement_struct elements[] = {
      {0, 0, 0, zeros}, {3, 3, 0, zeros}, {7, 7, 0, lopsided}, {3, 7, 1, lopsided}};
  std::vector<TestImage> sources;
  for (const auto& [width, height] :
       {std::pair{0, 0}, {0, 4}, {4, 0}, {1, 1}, {1, 9}, {9, 1}, {3, 3}, {8, 7}}) {
    // Each size adds three sources, so a reported index divides by 3: source 13 is size 4, which
    // is 1 by 9, with remainder 1, the I16 image.
    sources.push_back(Speckled(width, height, 0.7));
    sources.push_back(WithBorder(RandomImage<PixelI16>(width, height), 3));
    sources.push_back(
        WithBorder(GeneratedImage<PixelFloat32>(width, height,
                                                [](int x, int y) { return kWeights[(x + y) % 9]; }),
                   3));
  }
  for (const Filter& filter : kFilters) {
    for (const TestImage& source : sources) {
      for (const auto& element : elements) {
        // The separate image starts with nothing but the type, so the filter has to give it its
        // size. The other starts as a copy, which keeps source as the reference for failures.
        const TestImage apart(source->type), inPlace = source;
        const bool succeeds = filter(apart, source, &element);
        ASSERT_EQ(filter(inPlace, inPlace, &element), succeeds);
        ASSERT_TRUE(SamePixels(inPlace, succeeds ? apart : source))
            << "filter " << &filter - kFilters << ", source " << &source - sources.data();
      }
    }
  }
}

}  // namespace
