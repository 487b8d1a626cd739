/*
 * Measures how well and how fast the reader reads drawn print, partly side by side with Tesseract.
 * Codes supplies a typeface, random scenes and a reader trained on that typeface; the scenes are
 * drawn and read, and Tally turns the reads into a percentage of right characters. Further
 * comparisons cover turned, coloured and touching print, labels of several lines, verification
 * scores and digits in a photograph.
 */
#include <tesseract/baseapi.h>

#include <numeric>
#include <opencv2/imgproc.hpp>

#include "platform/services/drawing/text.h"
#include "testing/peer.h"
#include "testing/print_scenes.h"

namespace {

const std::string kAlphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ",
                  kDigits = kAlphabet.substr(0, 10);

// Paints each character large and cuts it to its own width but to one common height: the capital H
// plus a quarter of it above and below. An H 148 high makes 37 + 148 + 37 = 222 rows, so the
// glyphs keep a common baseline and a tail such as that of Q has room.
Typeface SystemTypeface(const std::string& family, uint32_t effects = 0) {
  const auto paint = [&](char character) {
    const TestImage image(OVRA_IMAGE_U8, 320, 320);
    const PixelValue white{.grey = 255};
    ThrowUnless(PaintText(Brush(image, white), {&character, 1}, {family, 200, effects}, {30, 10}),
                kNoFont);
    // The clone owns its pixels, while image ends with this call.
    return AsMat(image).clone();
  };
  const cv::Rect capital = cv::boundingRect(paint('H'));
  Typeface typeface{{}, double(capital.height)};
  for (const char character : kAlphabet) {
    const cv::Mat pixels = paint(character);
    const cv::Rect box = cv::boundingRect(pixels);
    const int margin = capital.height / 4;
    const cv::Mat part =
        pixels({box.x, capital.y - margin, box.width, capital.height + 2 * margin});
    Glyph& glyph = typeface.glyphs[character] = {part.cols, part.rows, {}};
    for (const uint8_t grey : cv::Mat_<uint8_t>(part)) glyph.ink.push_back(grey / 255.f);
  }
  // A blank as wide as the H, so that texts with spaces can be drawn too.
  typeface.glyphs[' '] = typeface.glyphs['H'];
  std::ranges::fill(typeface.glyphs[' '].ink, 0.f);
  return typeface;
}

// Counts the insertions, deletions and substitutions between two texts, keeping one row of the
// usual table. For "AB" and "AC" the row goes from 0 1 2 to 1 0 1 and then to 2 1 1, and its last
// cell, 1, is the answer.
size_t EditDistance(std::string_view a, std::string_view b) {
  std::vector<size_t> row(b.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (const char next : a) {
    size_t diagonal = row[0]++;
    for (size_t j = 1; j < row.size(); ++j) {
      // The exchange stores the new cell and hands back the old one, which is the diagonal
      // neighbour of the next column.
      diagonal = std::exchange(
          row[j], std::min({row[j] + 1, row[j - 1] + 1, diagonal + (next != b[j - 1])}));
    }
  }
  return row.back();
}

struct Tally {
  void Add(std::string_view read, std::string_view truth) {
    // Capped at the length of the truth, so a read with many extra characters can't push the
    // percentage below 0.
    wrong += std::min(EditDistance(read, truth), truth.size());
    all += truth.size();
  }
  double percent() const { return 100 - 100.0 * double(wrong) / double(all); }

  size_t wrong = 0, all = 0;
};

// Blurred, noisy codes of 0.8 to 1.5 times the trained size.
struct Codes {
  double Between(double from, double to) {
    return std::uniform_real_distribution(from, to)(random);
  }
  std::string Text(int length, const std::string& alphabet = kAlphabet) {
    std::string text;
    while (length-- > 0) text += alphabet[random() % alphabet.size()];
    return text;
  }
  // The scene points at this object's typeface, so it must not outlive it. Scale, text and seed
  // come from one generator in this order, and a changed or added draw alters the scenes after it.
  PrintScene Next(int length = 16) {
    const double scale = Between(0.8, 1.5);
    return {.text = Text(length),
            .typeface = &typeface,
            .height = 30 * scale,
            .gap = 6 * scale,
            .noise = 6,
            .blur = 1,
            .seed = uint32_t(random())};
  }
  TextReader Trained(const std::string& alphabet = kAlphabet) const {
    TextReader reader;
    reader.Train(DrawPrint({.text = alphabet, .typeface = &typeface, .height = 30, .blur = 1}),
                 alphabet);
    return reader;
  }

  // Has to stay the first member, since the comparisons build Codes{SystemTypeface(family)}. The
  // generator then keeps its fixed seed, and each typeface gets the same sequence of draws.
  Typeface typeface = SystemTypeface("DejaVu Sans Mono");
  std::mt19937 random{22};
};

class Tesseract {
 public:
  Tesseract() {
    ThrowUnless(api_.Init(nullptr, "eng") == 0, kGeneralFailure);
    api_.SetPageSegMode(tesseract::PSM_SINGLE_LINE);
    api_.SetVariable("tessedit_char_whitelist", kAlphabet.c_str());
  }
  std::string Text(const GRImage_struct* image) {
    api_.SetImage(static_cast<const uint8_t*>(image->pixels), image->width, image->height, 1,
                  image->pixelsPerLine);
    // Has to follow SetImage to have an effect.
    api_.SetSourceResolution(300);
    // GetUTF8Text leaves its array to the caller; the unique_ptr frees it once the string has been
    // copied.
    std::string text = std::unique_ptr<char[]>(api_.GetUTF8Text()).get();
    // Drops line breaks and spaces, as the codes given to Tesseract hold none.
    std::erase_if(text, [](char character) { return character <= ' '; });
    return text;
  }

 private:
  tesseract::TessBaseAPI api_;
};

// `change` makes a scene of a plain code.
void PrintShareRead(const std::string& what, Codes& codes, const TextReader& reader, auto change,
                    bool red = false) {
  Tally tally;
  for (int i = 0; i < 60; ++i) {
    PrintScene scene = codes.Next(12);
    // Comes before the drawing and the tally, since change may replace the text as well as the
    // look.
    change(scene);
    PrintPicture picture = DrawPrint(scene);
    if (red) picture.image = InRedOnGreen(picture.image);
    tally.Add(reader.Text(picture), scene.text);
  }
  PrintFigure(what, tally.percent(), "% right");
}

}  // namespace

// Each picture is read in three feature modes and by Tesseract, so the figures of one typeface
// rest on the same 100 * 16 = 1600 characters.
COMPARISON(Codes) {
  Tesseract tesseract;
  for (const std::string family : {"OCR B", "DejaVu Sans Mono"}) {
    Codes codes{SystemTypeface(family)};
    const TextReader reader = codes.Trained();
    Tally ours[3], theirs;
    for (int i = 0; i < 100; ++i) {
      const PrintScene scene = codes.Next();
      const PrintPicture picture = DrawPrint(scene);
      for (uint32_t mode = 0; mode < 3; ++mode) {
        reader.read->featureMode = mode;
        ours[mode].Add(reader.Text(picture), scene.text);
      }
      theirs.Add(tesseract.Text(picture.image), scene.text);
    }
    for (int mode = 0; mode < 3; ++mode) {
      CompareFigures(family + ", mode " + std::to_string(mode), ours[mode].percent(), "Tesseract",
                     theirs.percent(), "% right");
    }
  }
}

COMPARISON(Speed) {
  Tesseract tesseract;
  Codes codes;
  const TextReader reader = codes.Trained();
  PrintScene scene = codes.Next();
  scene.height = 30;
  const PrintPicture line = DrawPrint(scene);
  for (const int trained : {36, 1000}) {
    // Adds four characters a round to the alphabet's 36. If each one is kept, the first count
    // needs no more training and the second takes 964 / 4 = 241 rounds.
    while (ovraGetCharCount(reader.set.get()) < trained) {
      scene = codes.Next(4);
      reader.Train(DrawPrint(scene), scene.text);
    }
    for (const uint32_t mode : {OVRA_OCR_COARSE, OVRA_OCR_FINE}) {
      reader.read->featureMode = mode;
      CompareTimes(
          "line, " + std::to_string(trained) + " trained, mode " + std::to_string(mode),
          [&] { reader.Text(line); }, "Tesseract", [&] { tesseract.Text(line.image); });
    }
  }
}

// The reader is shared and its settings carry over from one part to the next, so the order counts:
// darkCharacters has to go back to true before the local and the colour part.
COMPARISON(Scenes) {
  Codes codes;
  TextReader reader = codes.Trained();
  const auto turn = [&](PrintScene& scene) { scene.degrees = codes.Between(0, 360); };
  PrintShareRead("lines at any angle", codes, reader, turn);
  PrintShareRead("lines on a ring", codes, reader, [&](PrintScene& scene) {
    turn(scene), scene.radius = int(codes.Between(150, 250));
  });
  reader.threshold.darkCharacters = false;
  PrintShareRead("bright print", codes, reader,
                 [](PrintScene& scene) { std::swap(scene.ink, scene.paper); });
  reader.threshold.darkCharacters = true;
  reader.threshold.strategy = OVRA_OCR_LOCAL;
  PrintShareRead("turned lines, light halving, local", codes, reader,
                 [&](PrintScene& scene) { turn(scene), scene.lastLight = 0.5; });
  reader.SelectRed();
  PrintShareRead("turned red print, colour", codes, reader, turn, /*red=*/true);
}

COMPARISON(Labels) {
  Codes codes;
  TextReader reader = codes.Trained();
  reader.spacing.readLines = true;
  reader.spacing.lineSeparator = OVRA_OCR_LF;
  reader.spacing.spaceGap = 20;
  for (const bool turned : {false, true}) {
    Tally tally;
    std::vector<double> misses;
    for (int i = 0; i < 50; ++i) {
      PrintScene scene = codes.Next();
      scene.text = codes.Text(3) + ' ' + codes.Text(6) + '\n' + codes.Text(10) + '\n' +
                   codes.Text(5) + ' ' + codes.Text(4);
      scene.degrees = turned ? codes.Between(0, 360) : codes.Between(-8, 8);
      const PrintPicture picture = DrawPrint(scene);
      const auto report = reader.Read(picture.image, turned ? picture.region.get() : nullptr);
      tally.Add(report->text, scene.text);
      // Only labels read without error enter the worst centre, so that figure tells of placement
      // and not of misreading.
      if (report->text == scene.text)
        misses.push_back(WorstCentreDistance(report->outlines, picture));
    }
    const std::string what = turned ? "three lines in a turned region" : "three tilted lines";
    PrintFigure(what, tally.percent(), "% right");
    PrintFigure(what + ", worst centre", std::ranges::max(misses), "pixels");
  }
}

COMPARISON(Touching) {
  for (const std::string family : {"DejaVu Sans", "DejaVu Sans Mono"}) {
    Codes codes{SystemTypeface(family, TextStyle::kBold)};
    TextReader reader = codes.Trained(kDigits);
    // Replaces the text with digits, as this reader is trained on nothing else, and closes the
    // gaps.
    const auto touch = [&](PrintScene& scene) {
      scene.text = codes.Text(8, kDigits);
      scene.height = 30;
      scene.gap = 0;
    };
    PrintShareRead(family + " touching, default cut", codes, reader, touch);
    reader.spacing.shortestCut = true;
    PrintShareRead(family + " touching, shortest cut", codes, reader, touch);
    reader.spacing.minWidth = 12;
    PrintShareRead("the same, at least 12 wide", codes, reader, touch);
  }
}

COMPARISON(Verification) {
  Codes codes;
  const TextReader reader = codes.Trained();
  reader.MarkAllAsReferences();
  std::vector<int32_t> good, unlike;
  for (int i = 0; i < 40; ++i) {
    PrintScene scene = codes.Next();
    scene.height = 30;
    const PrintPicture picture = DrawPrint(scene);
    std::ranges::copy(reader.Verify(picture.image, picture.region, scene.text),
                      back_inserter(good));
    // No character is checked as itself: X is expected to be O, O to be X, and so on to 7 as U.
    // The highest score shows how close a wrong character comes.
    scene.text = "XOTHWL7";
    std::ranges::copy(reader.Verify(DrawPrint(scene).image, nullptr, "OXHTLWU"),
                      back_inserter(unlike));
  }
  std::ranges::sort(good);
  PrintFigure("good print, lowest", good.front(), "score");
  // With one score per character there are 40 * 16 = 640, and the percentile is element 6 of the
  // sorted list.
  PrintFigure("good print, first percentile", good[good.size() / 100], "score");
  PrintFigure("good print, median", good[good.size() / 2], "score");
  PrintFigure("unlike character, highest", std::ranges::max(unlike), "score");

  const auto scoreOfE = [&] {
    return reader
        .Verify(DrawPrint(
                    {.text = "E", .typeface = &codes.typeface, .height = 30, .noise = 6, .blur = 1})
                    .image,
                nullptr, "E")
        .at(0);
  };
  PrintFigure("E", scoreOfE(), "score");
  // The row just above two fifths of the height is copied over the rows up to three fifths, where
  // the middle bar is. In a glyph 200 rows high, row 79 goes over rows 80 to 119. The reader was
  // trained before this, so it still knows the whole E.
  Glyph& e = codes.typeface.glyphs['E'];
  for (int y = e.height * 2 / 5; y < e.height * 3 / 5; ++y)
    std::copy_n(&e.ink[e.height * 2 / 5 * e.width - e.width], e.width, &e.ink[y * e.width]);
  PrintFigure("E without its middle bar", scoreOfE(), "score");
}

// The first of each digit is trained.
COMPARISON(Photograph) {
  struct Cell {
    char digit;
    int x, y;
  };
  constexpr Cell kCells[] = {{'6', 234, 108}, {'4', 327, 107}, {'7', 373, 106}, {'7', 91, 151},
                             {'6', 186, 151}, {'9', 471, 141}, {'5', 327, 194}, {'8', 424, 191},
                             {'7', 132, 239}, {'2', 279, 240}, {'9', 426, 238}, {'3', 477, 234},
                             {'8', 79, 286},  {'5', 480, 284}, {'4', 76, 335},  {'3', 127, 336},
                             {'1', 278, 338}, {'7', 429, 338}, {'5', 123, 386}, {'2', 226, 387},
                             {'3', 67, 438},  {'2', 381, 440}, {'8', 489, 440}, {'2', 171, 492},
                             {'3', 224, 492}, {'1', 327, 492}};
  const TestImage image = Photograph("sudoku.png");
  const auto pictureOf = [&](const Cell& cell) {
    PrintPicture picture{image, {}, {}};
    // A box centred on the point: {'6', 234, 108} gives rows 91 to 125 and columns 219 to 249.
    ThrowIfError(AddRectContour(picture.region, {cell.y - 17, cell.x - 15, 35, 31}));
    return picture;
  };
  const TextReader reader;
  std::vector<Cell> others;
  for (const Cell& cell : kCells) {
    // Compares addresses, so cell must stay a reference into kCells. Nine of the 26 cells are
    // trained, which leaves the 17 named in the figure below.
    const bool first = std::ranges::find(kCells, cell.digit, &Cell::digit) == &cell;
    first ? void(reader.Train(pictureOf(cell), {cell.digit})) : others.push_back(cell);
  }
  for (const uint32_t mode : {OVRA_OCR_COARSE, OVRA_OCR_FINE}) {
    reader.read->featureMode = mode;
    const auto isRead = [&](const Cell& cell) {
      return reader.Text(pictureOf(cell)) == std::string{cell.digit};
    };
    PrintFigure("sudoku.png, mode " + std::to_string(mode),
                double(std::ranges::count_if(others, isRead)), "of 17 digits");
  }
}
