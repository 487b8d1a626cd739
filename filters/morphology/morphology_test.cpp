/*
 * Compares the morphology engines, their exports and the simple distance with slow, direct
 * versions of the same definitions. ForPositions walks the element around one pixel, Plainly
 * builds chains of passes from it, and Combined joins whole images into the expected ones. A
 * shared list of elements covers even sides, hexagonal shapes, a missing centre and scattered
 * tables. Further tests look at copies, refused arguments, threads and the reduction of even
 * elements.
 */
#include "filters/morphology/morphology.h"

#include "filters/morphology/simple_distance.h"
#include "gw/morphology.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"

namespace {

// Seeded with the column count, so each run has the same table. A position holds 256 rather than
// 1: its low byte is 0, so it counts only if the whole int is tested.
StructuringElement Scattered(int columns, int rows, bool hexagonal) {
  StructuringElement element = StructuringElement::Box(columns, rows, hexagonal);
  std::mt19937 random(columns);
  for (int32_t& value : element.values) value = random() % 4 ? 256 : 0;
  return element;
}

const StructuringElement kElements[] = {{},
                                        StructuringElement::Box(9, 7),
                                        StructuringElement::Box(1, 5),
                                        StructuringElement::Box(3, 3, true),
                                        StructuringElement::Box(3, 9, true),
                                        {3, 3, false, {0, 0, 0, 1, 0, 0, 0, 1, 1}},
                                        Scattered(4, 2, false),
                                        Scattered(9, 5, false),
                                        Scattered(5, 5, true)};

// Calls visit(value of the element, pixel under it).
template <class P, class Visit>
void ForPositions(const TestImage& image, int x, int y, const StructuringElement& element,
                  Visit visit) {
  const auto& [columns, rows, hexagonal, values] = element;
  for (int row = 0; row < rows; ++row) {
    // Hexagonal rows lose one position per row of distance. For 3 x 3, the rows above and below
    // have d = 1 and columns 0 and 1, which lie at dx -1 and 0 on even y and at 0 and 1 on odd y;
    // with the full middle row that makes 7 positions.
    const int dy = row - rows / 2, d = hexagonal ? std::abs(dy) : 0;
    if (rows / 2 > columns && d > (columns + 1) / 2) continue;
    for (int column = d / 2; column < d / 2 + columns - d; ++column) {
      const int dx = column - columns / 2 + (d & y & 1);
      visit(values[row * columns + column], NearestPixelOf<P>(image, x + dx, y + dy));
    }
  }
}

// 'D' dilates and 'E' erodes.
template <class P>
TestImage Plainly(TestImage image, const StructuringElement& element, std::string_view passes) {
  for (const char pass : passes) {
    image = GeneratedImage<P>(image->width, image->height, [&](int x, int y) {
      // The start is the neutral value, which stays when no position counts: a blank element
      // dilates to the lowest value and erodes to the highest.
      ValueOf<P> best = pass == 'D' ? kLowest<ValueOf<P>> : kHighest<ValueOf<P>>;
      ForPositions<P>(image, x, y, element, [&](int value, auto pixel) {
        if (value) best = pass == 'D' ? std::max(best, pixel) : std::min(best, pixel);
      });
      return best;
    });
  }
  return image;
}

TEST(Morphology, BinaryOperationsEqualTheirDefinitions) {
  for (const StructuringElement& element : kElements) {
    const TestImage source = Speckled(37, 11, element.columns % 3 ? 0.9 : 0.6), result;
    const auto run = [&](auto passes) { return Plainly<PixelU8>(source, element, passes); };
    const TestImage d = run("D"), e = run("E"), coc = run("DEEDDE"), oco = run("EDDEED");
    const TestImage matches = GeneratedImage<PixelU8>(37, 11, [&](int x, int y) {
      bool all = true;
      // The bool parameters reduce element values and pixels to set or unset, so a match needs
      // object under the positions and background under the zeros.
      ForPositions<PixelU8>(source, x, y, element, [&](bool a, bool b) { all &= a == b; });
      return all;
    });
    const auto both = [](auto& a, auto& b) { return Combined<PixelU8>(std::logical_and(), a, b); };
    const auto either = [](auto& a, auto& b) { return Combined<PixelU8>(std::logical_or(), a, b); };
    const auto without = [](auto& a, auto& b) {
      return Combined<PixelU8>(std::greater<bool>(), a, b);
    };
    const TestImage closed = run("DE"), opened = run("ED");
    // Listed in the order of the operation numbers, which index the array. Combining an image with
    // itself brings its pixels to 0 and 1, as the engine does.
    const TestImage expected[] = {
        both(coc, oco),          both(closed, closed), both(d, d),         both(e, e),
        without(d, e),           without(d, source),   without(source, e), matches,
        both(opened, opened),    either(source, oco),  both(source, coc),  either(source, matches),
        without(source, matches)};
    for (int operation = 0; operation <= MorphThinning; ++operation) {
      ASSERT_EQ(MorphologyImpl(source, result, element, operation), kSuccess);
      EXPECT_TRUE(SamePixels(result, expected[operation])) << operation << " " << element.columns;
    }
  }
}

TEST(Morphology, GreyOperationsEqualTheirDefinitionsInPlace) {
  ForEachGreyType([]<class P>(P) {
    for (const StructuringElement& element : kElements) {
      // In a width of 3, the window of 5 columns reaches over both edges at once; the elements of
      // 9 columns get long rows instead. The border of 4 is what the 9 x 7 box needs.
      const TestImage source = WithBorder(RandomImage<P>(element.columns == 9 ? 270 : 3, 6), 4);
      const auto run = [&](auto passes) { return Plainly<P>(source, element, passes); };
      const auto low = [](auto a, auto b) { return std::min(a, b); };
      const auto high = [](auto a, auto b) { return std::max(a, b); };
      const TestImage oco = run("EDDEED"), properOpening = Combined<P>(low, source, run("DEEDDE"));
      // The count of 2 doubles dilation and erosion and nothing else. Operations -1 and 13 show
      // the limiting to the range, and a grey gradient is expected to be the opening.
      for (const auto& [operation, expected] :
           {std::pair{-1, Combined<P>(high, properOpening, oco)},
            {MorphClosing, run("DE")},
            {MorphDilation, run("DD")},
            {MorphErosion, run("EE")},
            {MorphGradient, run("ED")},
            {MorphProperClosing, Combined<P>(high, source, oco)},
            {13, properOpening}}) {
        const TestImage image = source;
        ASSERT_EQ(GrayMorphologyImpl(image, image, element, operation, 2), kSuccess);
        EXPECT_TRUE(SamePixels(image, expected)) << operation << " " << element.columns;
      }
    }
  });
}

TEST(MorphologyThreads, HexagonalRowsDoNotDependOnTheBands) {
  const TestImage source = WithBorder(RandomImage<PixelU8>(1000, 603)), one, many;
  // One band against several: split evenly in three, 603 rows would start the second band on row
  // 201, an odd one, where hexagonal rows are shifted.
  for (const auto& [cores, result] : {std::pair{1, one.get()}, {3, many.get()}}) {
    const ScopedCores scope(cores);
    ASSERT_EQ(GrayMorphologyImpl(source, result, Scattered(5, 5, true), MorphErosion), kSuccess);
  }
  EXPECT_TRUE(SamePixels(many, one));
}

TEST(Morphology, OddCountsAndElements) {
  const TestImage source = WithBorder(Drawn({"....", ".7..", "...."}), 1), result;
  const StructuringElement blank{3, 1, false, {0, 0, 0}};
  const TestImage ones = Drawn({"####", "####", "####"});
  // The image soon stops changing, so a look after some multiple of 16 passes ends a run of
  // 2147483647.
  EXPECT_EQ(MorphologyImpl(source, result, {}, MorphDilation, INT32_MAX), kSuccess);
  EXPECT_TRUE(SamePixels(result, ones));
  EXPECT_EQ(GrayMorphologyImpl(source, result, {}, MorphErosion, 0), kSuccess);
  EXPECT_TRUE(SamePixels(result, source));
  EXPECT_EQ(MorphologyImpl(source, result, blank, MorphErosion), kSuccess);
  EXPECT_TRUE(SamePixels(result, ones));
  EXPECT_EQ(GrayMorphologyImpl(source, result, blank, MorphErosion), kSuccess);
  EXPECT_TRUE(SamePixels(result, source));

  const auto box = StructuringElement::Box;
  // The first two have too few positions: none where a binary image needs one, and one where a
  // grey image needs three. Four columns reach 2 to the left, beyond the border of 1.
  EXPECT_EQ(MorphologyImpl(source, source, box(0, 3, false), MorphErosion), kBadKernelSize);
  EXPECT_EQ(GrayMorphologyImpl(source, source, box(1, 1, false), MorphErosion), kBadKernelSize);
  EXPECT_EQ(MorphologyImpl(source, source, box(4, 1, false), MorphErosion), kBorderTooSmall);
  EXPECT_TRUE(SamePixels(source, result)) << "a failure in place keeps the image";
}

TEST(MorphologyExports, ReduceEvenElementsAndCheckThem) {
  const TestImage source = WithBorder(Drawn({"..7..", "....."})), result;
  const std::vector<int32_t> values = {0, 1, 1, 9, 9, 9, 9, 9};
  StructuringElement_struct element{4, 2, 0, values.data()};
  // The result is that of the 3 x 1 table 0, 1, 1: each pixel takes the larger of itself and its
  // right neighbour, so two passes carry the 7 from column 2 to column 0 and leave the second row
  // alone.
  ASSERT_TRUE(ovraGrayMorphology2(result, source, MorphDilation, &element, 2));
  EXPECT_TRUE(SamePixels(result, Drawn({"777..", "....."})));
  HostError error;
  GW_Morphology_v2(source.ref(), result.ref(), HostArray2D(2, 4, values), 0, MorphDilation, 2,
                   &error);
  EXPECT_TRUE(SamePixels(result, Drawn({"###..", "....."})));
  GW_GrayMorphology(source.ref(), result.ref(), HostArray2D(3, 3, std::vector(9, 1)), 1,
                    MorphDilation, &error);
  EXPECT_TRUE(SamePixels(result, Drawn({".777.", ".77.."})));

  EXPECT_EQ(Outcome(ovraMorphology(result, source, 13, nullptr)), kBadMorphologyOperation);
  element.rows = -1;
  EXPECT_EQ(Outcome(ovraMorphology(result, source, 0, &element)), kBadKernelSize);
  // The rows are still -1, so this also shows that missing values are reported before a bad size.
  element.values = nullptr;
  EXPECT_EQ(Outcome(ovraGrayMorphology(result, source, 0, &element)), kNullPointer);
}

TEST(SimpleDistance, CountsTheErosionsThatAPixelSurvives) {
  for (const StructuringElement& element : kElements) {
    const TestImage source = Speckled(23, 10, 0.98), result;
    TestImage left = source, expected(OVRA_IMAGE_U8, 23, 10);
    // A U8 distance ends at 255, hence 255 steps. Each step counts the pixels that are left before
    // it erodes them, so an object pixel has at least 1.
    for (int i = 0; i < 255; ++i) {
      expected = Combined<PixelU8>([](int sum, bool stays) { return sum + stays; }, expected, left);
      // Without the conjunction, an element that lacks its centre could turn a lost pixel on
      // again.
      left = Combined<PixelU8>(std::logical_and(), left, Plainly<PixelU8>(left, element, "E"));
    }
    ASSERT_EQ(SimpleDistanceImpl(source, result, element), kSuccess);
    EXPECT_TRUE(SamePixels(result, expected)) << element.columns << " x " << element.rows;
  }
  const TestImage full = WithBorder(Drawn({"####", "####", "####"}));
  ASSERT_EQ(SimpleDistanceImpl(full, full, {}), kSuccess);
  EXPECT_TRUE(SamePixels(full, Drawn({"1111", "1221", "1111"})));
}

}  // namespace
