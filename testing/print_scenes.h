// Pictures of print whose characters and places are known, and a reader for them.
#pragma once

#include <map>
#include <random>
#include <string>

#include "geometry/points.h"
#include "ovra/ocr.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/images.h"
#include "testing/owned.h"

// Ink from 0 to 1, in a box that is tight at its sides and of one height for all characters.
struct Glyph {
  int width = 0, height = 0;
  // Row by row from the top, width * height values.
  std::vector<float> ink;

  // Midway between the top and the bottom of the ink.
  double MiddleRow() const {
    // Whole rows without ink are counted from both ends. The dots' '-' has 3 empty rows above and
    // 3 below in a height of 7, which gives 3.5. A glyph without ink gives half its height; the
    // width must not be 0.
    const auto inked = [](float value) { return value > 0; };
    const auto above = (std::find_if(ink.begin(), ink.end(), inked) - ink.begin()) / width;
    const auto below = (std::find_if(ink.rbegin(), ink.rend(), inked) - ink.rbegin()) / width;
    return double(height + above - below) / 2;
  }
};

struct Typeface {
  std::map<char, Glyph> glyphs;
  double capitalHeight;  // in the glyphs' pixels
};

// Five by seven dots. 'e' is an E without its middle bar.
inline const Typeface& DotTypeface() {
  static const Typeface typeface = [] {
    // Each number is a row of five dots, top row first, with the highest bit at the left: 17 is
    // 10001, a dot at either side, and 4 is 00100, one in the middle.
    const std::map<char, std::array<int, 7>> rows = {
        {'2', {14, 17, 1, 2, 4, 8, 31}},     {'3', {31, 2, 4, 2, 1, 17, 14}},
        {'4', {2, 6, 10, 18, 31, 2, 2}},     {'7', {31, 1, 2, 4, 8, 8, 8}},
        {'A', {14, 17, 17, 31, 17, 17, 17}}, {'C', {14, 17, 16, 16, 16, 17, 14}},
        {'E', {31, 16, 16, 30, 16, 16, 31}}, {'e', {31, 16, 16, 16, 16, 16, 31}},
        {'K', {17, 19, 22, 28, 22, 19, 17}}, {'T', {31, 4, 4, 4, 4, 4, 4}},
        {'-', {0, 0, 0, 31, 0, 0, 0}},       {' ', {}}};
    Typeface dots{{}, 7};
    for (const auto& [character, bits] : rows) {
      Glyph& glyph = dots.glyphs[character] = {5, 7, {}};
      // i / 5 is the row and i % 5 the column, so column 0 reads bit 4.
      for (int i = 0; i < 35; ++i) glyph.ink.push_back(float(bits[i / 5] >> (4 - i % 5) & 1));
    }
    return dots;
  }();
  return typeface;
}

struct PrintScene {
  std::string text;  // '\n' starts a line
  // Not owned: the typeface must outlive the scene and any layout made from it, which points at
  // its glyphs.
  const Typeface* typeface = &DotTypeface();
  double height = 21, gap = 6;  // of a capital and between characters, in pixels
  double degrees = 0;           // of the whole label, counter-clockwise
  double radius = 0;            // other than 0: along a circle, with the tops inwards
  double ink = 40, paper = 210, noise = 0, blur = 0;
  double lastLight = 1;  // the light at the label's end, of that at its start
  uint32_t seed = 1;
};

struct PrintPicture {
  TestImage image;
  std::vector<PointDouble> centres;  // of the characters other than spaces
  AutoROI region;                    // around the label, and turned or bent as it is
};

// The characters of a scene, upright around (0, 0).
class PrintLayout {
 public:
  // Sets the characters from the top left corner at (0, 0), with lines two capital heights apart.
  // At the default height of 21, the seven dots of a capital are 3 pixels each and a new line
  // starts 42 pixels lower.
  explicit PrintLayout(const PrintScene& scene)
      : scale_(scene.height / scene.typeface->capitalHeight), pitch_(2 * scene.height) {
    PointDouble pen{};
    for (const char character : scene.text) {
      if (character == '\n') {
        pen = {0, pen.y + pitch_};
        continue;
      }
      // A character that the typeface lacks makes at() throw.
      const Glyph& glyph = scene.typeface->glyphs.at(character);
      const PointDouble extent = scale_ * PointDouble{double(glyph.width), double(glyph.height)};
      // A space moves the pen but is not placed, so it has no ink and no entry in Centres().
      if (character != ' ') placed_.push_back({&glyph, pen, pen + extent});
      // The width is that of the widest line, without the gap after its last character. "23" in
      // the default scene takes 15 + 6 + 15 = 36 by 21 pixels.
      size = {std::max(size.x, pen.x + extent.x), pen.y + extent.y};
      pen.x += extent.x + scene.gap;
    }
  }

  // The point is relative to the label's middle, and is shifted back to the corner-based places of
  // the characters. Outside the label and between characters the ink is 0.
  double InkAt(PointDouble point) const {
    const auto [x, y] = point + Middle();
    double ink = 0;
    if (x < 0 || y < 0 || x >= size.x || y >= size.y) return ink;
    for (const auto& [glyph, from, to] : placed_) {
      if (x < from.x || x >= to.x || y < from.y || y >= to.y) continue;
      // A point just inside the right or bottom edge may round up to the glyph's full size when
      // divided by the scale; the limit keeps the index within the ink.
      const int column = std::min(int((x - from.x) / scale_), glyph->width - 1);
      const int row = std::min(int((y - from.y) / scale_), glyph->height - 1);
      ink = std::max<double>(ink, glyph->ink[row * glyph->width + column]);
    }
    return ink;
  }

  std::vector<PointDouble> Centres() const {
    std::vector<PointDouble> centres;
    for (const auto& [glyph, from, to] : placed_) {
      // Across, the box's middle serves because boxes are tight at the sides. Downwards they are
      // not, so the middle of the ink is taken.
      centres.push_back(PointDouble{(from.x + to.x) / 2, from.y + scale_ * glyph->MiddleRow()} -
                        Middle());
    }
    return centres;
  }

  PointDouble size{};

 private:
  // Whole pixels, so that an upright label lies on the grid.
  PointDouble Middle() const { return {std::floor(size.x / 2), std::floor(size.y / 2)}; }

  struct Placed {
    // Points into the typeface's map.
    const Glyph* glyph;
    PointDouble from, to;
  };
  double scale_, pitch_;
  std::vector<Placed> placed_;
};

// `blur` is the half side of a box around each pixel, beyond the pixel itself.
inline PrintPicture DrawPrint(const PrintScene& scene) {
  const PrintLayout layout(scene);
  // Leaves about 8 pixels around the text and makes both sizes even, so that their halves are
  // whole: 36 x 21 becomes 52 x 36.
  const int width = 2 * int(layout.size.x / 2 + 8), height = 2 * int(layout.size.y / 2 + 8);
  // The label's own axes in the image: the direction of reading, and from the tops of the
  // characters to their feet.
  const PointDouble along = ScreenDirection(scene.degrees), down = QuarterTurnClockwise(along);
  // Half the picture's size along one image axis. A straight label needs the extent of its turned
  // rectangle, a bent one room for the whole circle. An upright label of 52 x 36 gives 28 and 20,
  // so a picture of 56 x 40.
  const auto reach = [&](double a, double b) {
    return int(scene.radius ? scene.radius + height
                            : (std::abs(a) * width + std::abs(b) * height) / 2) +
           2;
  };
  const Point_struct middle{reach(along.x, down.x), reach(along.y, down.y)};
  // Takes a place in the image back to the layout's upright coordinates. On a circle, the angle
  // from the downward axis times the radius becomes the distance along the line, and the distance
  // beyond the radius becomes the distance downwards. This is why the tops point inwards.
  const auto inLabel = [&](double x, double y) -> PointDouble {
    const PointDouble p = PointDouble{x, y} - PixelCentre(middle), q{Dot(p, along), Dot(p, down)};
    return scene.radius
               ? PointDouble{std::atan2(q.x, q.y) * scene.radius, PointLength(q) - scene.radius}
               : q;
  };
  std::mt19937 random(scene.seed);
  std::normal_distribution<double> normal;
  // Samples per axis in each pixel; a wider box needs more of them.
  const int samples = scene.blur > 0 ? 4 : 2;
  const auto grey = [&](int x, int y) {
    const PointDouble p = inLabel(x, y);
    double ink = 0;
    // Pixels outside the label skip the sampling and stay paper.
    const bool near = std::abs(p.x) < width / 2 && std::abs(p.y) < height / 2;
    const auto offset = [&](int i) {
      // Spreads the samples evenly over the box around the pixel's middle, at 0.5. Without blur
      // they lie at 0.25 and 0.75; with a blur of 1 the four run from -0.625 to 1.625.
      return (i + 0.5 - samples / 2.0) / samples * (1 + 2 * scene.blur) + 0.5;
    };
    for (int i = 0; near && i < samples * samples; ++i) {
      ink += layout.InkAt(inLabel(x + offset(i % samples), y + offset(i / samples))) /
             (samples * samples);
    }
    // The light changes evenly along the line of text and stays constant beyond the label's ends.
    const double light = std::lerp(1, scene.lastLight, std::clamp(p.x / width + 0.5, 0.0, 1.0));
    const double noise = scene.noise > 0 ? scene.noise * normal(random) : 0;
    return std::clamp(light * std::lerp(scene.paper, scene.ink, ink) + noise + 0.5, 0.0, 255.0);
  };

  PrintPicture picture{GeneratedImage<PixelU8>(2 * middle.x, 2 * middle.y, grey), {}, {}};
  for (PointDouble p : layout.Centres()) {
    // The reverse of the bending in `inLabel`; the two must change together, or the centres no
    // longer lie on the drawn characters.
    if (scene.radius)
      p = (scene.radius + p.y) *
          PointDouble{std::sin(p.x / scene.radius), std::cos(p.x / scene.radius)};
    // The drawing puts a pixel's middle at a half. Taking 0.5 off gives places in which whole
    // numbers are the middles of pixels, as CentreOf reports them.
    picture.centres.push_back(PixelCentre(middle) + p.x * along + p.y * down -
                              PointDouble{0.5, 0.5});
  }
  if (scene.radius) {
    // Angles run counter-clockwise, so 270 points down, to where the middle of the text stands.
    // Half the label's width along the circle gives the angle to either side: 26 pixels at a
    // radius of 100 are about 15 degrees.
    const double bottom = scene.degrees + 270, half = ToDegrees(width / 2 / scene.radius);
    const int radius = int(scene.radius);
    // The ring is as thick as the label is high, so the radius must exceed half the height for the
    // inner one to stay above 0.
    ThrowIfError(AddAnnulusContour(
        picture.region,
        {middle, radius - height / 2, radius + height / 2, bottom - half, bottom + half}));
  } else {
    ThrowIfError(AddRotatedRectContour(picture.region, {middle.y - height / 2, middle.x - width / 2,
                                                        height, width, scene.degrees}));
  }
  return picture;
}

// Red where the picture is dark, on a green of the same lightness.
inline TestImage InRedOnGreen(const TestImage& greys) {
  return GeneratedImage<PixelRGB32>(greys->width, greys->height, [&](int x, int y) {
    const uint8_t grey = PixelsOf<PixelU8>(greys)(x, y);
    // The fields are blue, green and red. Ink of 40 becomes a red of 215 and paper of 210 one of
    // 45, so the minimum of 130 in SelectRed parts them.
    return RGB_struct{60, uint8_t(grey / 2 + 20), uint8_t(255 - grey), 0};
  });
}

// A character set with the option records that it is used under; they start as the defaults, but
// for the fine comparison.
struct TextReader {
  // `text` names the characters in the picture. The method is const because only the set behind
  // the pointer changes.
  bool Train(const PrintPicture& picture, const std::string& text) const {
    return ovraTrainChars2(picture.image, set.get(), OVRA_ALL_CHARACTERS, text.c_str(),
                           picture.region, &threshold, &spacing);
  }
  CallerResult<TextReadReport4> Read(const GRImage_struct* image, const ROI_struct* roi,
                                     uint32_t lines = 0) const {
    // The result is null when reading fails, so callers must test it before use.
    return Owned(ovraReadText4(image, set.get(), roi, lines, read.get(), &threshold, &spacing));
  }
  std::string Text(const PrintPicture& picture) const {
    const auto report = Read(picture.image, picture.region);
    // A failed read gives a text that shows up in a test's message, instead of following a null
    // pointer.
    return report ? report->text : "(failed)";
  }
  std::vector<int32_t> Verify(const GRImage_struct* image, const ROI_struct* roi,
                              const std::string& text) const {
    // Starting at 0 makes the returned vector empty if the call fails and leaves the count alone.
    int32_t count = 0;
    const auto scores = Owned(ovraVerifyText(image, set.get(), text.c_str(), roi, &count));
    return {scores.get(), scores.get() + count};
  }
  void MarkAllAsReferences() const {
    for (int i = 0; i < ovraGetCharCount(set.get()); ++i) ovraSetReferenceChar(set.get(), i, true);
  }
  void SelectRed() {
    threshold.strategy = OVRA_OCR_COLOR;
    threshold.colorRanges[0].minimum = 130;
  }

  CallerResult<CharSet_struct> set = Owned(ovraCreateCharSet());
  // Held by a unique_ptr, so a reader can be moved but not copied.
  std::unique_ptr<TextReadOptions> read{new TextReadOptions{.validCharacters = {},
                                                            .validCount = 0,
                                                            .substitution = '?',
                                                            .compareVariant = 0,
                                                            .acceptanceLevel = 700,
                                                            .sizeTolerance = 0,
                                                            .featureMode = OVRA_OCR_FINE}};
  CharThresholdOptions2 threshold{.strategy = OVRA_OCR_GLOBAL,
                                  .mode = OVRA_OCR_UNIFORM,
                                  .lower = 0,
                                  .upper = 255,
                                  .blockCount = 4,
                                  .histogramTails = 0,
                                  .dualThreshold = 0,
                                  .darkCharacters = 1,
                                  .localWidth = 32,
                                  .localHeight = 32,
                                  .colorMode = 0,
                                  .colorRanges = {{0, 255}, {0, 255}, {0, 255}},
                                  .rejectBorder = 0,
                                  .erosions = 0};
  CharSpacingOptions2 spacing{.minSpacing = 1,
                              .minSize = 20,
                              .maxSize = 65536,
                              .maxHorizontalGap = 1,
                              .maxVerticalGap = 0,
                              .minWidth = 1,
                              .maxWidth = 65536,
                              .minHeight = 1,
                              .maxHeight = 65536,
                              .cutAtWeakestColumn = 0,
                              .readLines = 0,
                              .lineSeparator = 0,
                              .shortestCut = 0,
                              .spaceGap = 65536};
};

// Leaves out the typeface's 'e', '-' and space, which a reader trained on this alphabet has
// therefore not learnt.
inline constexpr char kDotAlphabet[] = "2347ACEKT";

inline TextReader TrainedOnDots() {
  TextReader reader;
  // Trains on a clean upright line in the default scene, and throws if that fails, so that no test
  // goes on with an untrained reader.
  ThrowUnless(reader.Train(DrawPrint({kDotAlphabet}), kDotAlphabet), kGeneralFailure);
  return reader;
}

// The middle of a character's outline in the image.
inline PointDouble CentreOf(const ROIContour_struct& outline) {
  const std::span<const int32_t> w = ContourWords(&outline);
  Annulus ring;
  // An outline that is no ring falls back to its bounding box. The right and bottom bounds lie one
  // past the last pixel, hence the 1 taken off: 10 to 20 has its middle at 14.5.
  if (ConvertContourToAnnulus(&outline, &ring) != kSuccess)
    return {(w[0] + w[2] - 1) / 2.0, (w[1] + w[3] - 1) / 2.0};
  // Half the sweep from the start angle, at the mean of both radii, is the middle of the bent box.
  const double degrees = ring.startAngle + AnnulusSweepDegrees(w.data()) / 2;
  return PixelCentre(ring.centre) +
         (ring.innerRadius + ring.outerRadius) / 2.0 * ScreenDirection(degrees);
}

// Infinite for another number of characters.
inline double WorstCentreDistance(const ROI_struct* outlines, const PrintPicture& picture) {
  if (outlines->contourCount != picture.centres.size()) return INFINITY;
  double worst = 0;
  auto truth = picture.centres.begin();
  // Outlines and centres are paired by position, so the outlines must come in the order of the
  // scene's text.
  for (const ROIContour_struct& outline : ContoursOf(outlines))
    worst = std::max(worst, PointLength(CentreOf(outline) - *truth++));
  return worst;
}
