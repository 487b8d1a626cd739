// Makes each allocation of a call fail in turn. The sanitizers bring allocators of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#include <sys/resource.h>

#include <array>
#include <cerrno>
#include <fstream>
#include <functional>
#include <optional>

#include "gw/browser.h"
#include "io/browser/browser.h"
#include "ovra.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/runtime/kept_blocks.h"
#include "stereo/rig/depth.h"
#include "testing/barcode_labels.h"
#include "testing/checks.h"
#include "testing/classifiers.h"
#include "testing/contours.h"
#include "testing/extra_info.h"
#include "testing/files.h"
#include "testing/print_scenes.h"
#include "testing/regions.h"

namespace {

// Each allocation counts down, and the one that meets 0 fails. With 2, two succeed, the third
// fails and leaves -1, after which the rest succeed again. The count belongs to one thread, so the
// allocations of other threads go through untouched.
thread_local int64_t allocationsLeft = -1;  // before the one that fails

}  // namespace

extern "C" {
void* __libc_malloc(size_t bytes);
void* __libc_calloc(size_t count, size_t bytes);
void* __libc_realloc(void* block, size_t bytes);
void* __libc_memalign(size_t alignment, size_t bytes);
// Replaces the allocator of the whole process; default visibility lets shared libraries bind to it
// as well. The __libc_ functions of glibc do the work, since calling malloc here would recurse.
__attribute__((visibility("default"))) void* malloc(size_t bytes) {
  return allocationsLeft-- == 0 ? (errno = ENOMEM, nullptr) : __libc_malloc(bytes);
}
__attribute__((visibility("default"))) void* calloc(size_t count, size_t bytes) {
  return allocationsLeft-- == 0 ? (errno = ENOMEM, nullptr) : __libc_calloc(count, bytes);
}
// A failure leaves the old block alone, as realloc promises.
__attribute__((visibility("default"))) void* realloc(void* block, size_t bytes) {
  return allocationsLeft-- == 0 ? (errno = ENOMEM, nullptr) : __libc_realloc(block, bytes);
}
__attribute__((visibility("default"))) int posix_memalign(void** block, size_t alignment,
                                                          size_t bytes) {
  *block = allocationsLeft-- == 0 ? (errno = ENOMEM, nullptr) : __libc_memalign(alignment, bytes);
  return *block ? 0 : ENOMEM;
}
}

namespace {

constexpr CalibrationGrid kGrid{2, 2, 3};

TestImage CalibratedImage() {
  // Calibration and custom data give a call attachments to deal with besides the pixels, and so
  // more allocations that can fail.
  TestImage image = RandomImage<PixelU8>(20, 12);
  ThrowUnless(ovraSetSimpleCalibration2(image, &kGrid), kGeneralFailure);
  ThrowIfError(WriteCustomData(image, "lot", "4711", 4));
  return image;
}

TestImage Symbol() {
  return DrawSymbol(EncodeSymbol({BARCODE_DATAMATRIX, "4711"}), {.margin = 15}).image;
}

TestImage TurnedLabel() {
  const SymbolModules modules = EncodeSymbol({BARCODE_CODE128, "4711"});
  return DrawSymbol(modules, {.moduleSize = 2, .degrees = 10, .rowHeight = 40}).image;
}

TestImage TurnedBar() {
  return GeneratedImage<PixelU8>(100, 90, [](int x, int y) {
    const PointDouble along = ScreenDirection(7), from{x - 50.0, y - 45.0};
    // The bar reaches 20.3 pixels along the direction of 7 degrees and 30 across it, to either
    // side of its centre. Inside, the clamp gives 1 and a pixel of 200; exactly on an edge 0.5
    // gives 125, and outside it falls to 50. The ramp of one pixel lets an edge be placed between
    // pixels.
    const double u = std::abs(Dot(from, along)),
                 v = std::abs(Dot(from, QuarterTurnClockwise(along)));
    return 50 + 150 * std::clamp(0.5 - std::max(u - 20.3, v - 30), 0.0, 1.0);
  });
}

TestImage Discs() {
  return GeneratedImage<PixelU8>(60, 48, [](int x, int y) {
    // Cells of 30 by 24 make four discs, with centres such as (15, 12) and (45, 36). x / 30 is an
    // integer division: the radius is 7 on the left and 8 on the right.
    const double fromCentre = std::hypot(x % 30 - 15, y % 24 - 12);
    return fromCentre < 7 + x / 30 ? 200 : 0;
  });
}

TestImage ColouredDiscs() {
  const TestImage discs = Discs();
  return GeneratedImage<PixelRGB32>(60, 48, [&](int x, int y) {
    // The largest values, 3 * 59 = 177 and 4 * 47 = 188, fit a byte.
    return RGB_struct{uint8_t(3 * x), uint8_t(4 * y), discs.at<PixelU8>(x, y), 0};
  });
}

// These allocate nothing themselves.
double StoreWithColours(GRImage_struct* image, const char* file) {
  constexpr TIFFWriteOptions_struct kPlain{};
  RGB_struct table[256]{}, read[256]{};
  for (int i = 0; i < 256; ++i) table[i] = {uint8_t(i), uint8_t(255 - i), uint8_t(i ^ 77), 0};
  int32_t count = 0;
  // 0 is a failure, 2 a table that came back the same and 1 a table that did not, which the
  // comparison with the undisturbed run then shows.
  return ovraWriteTIFFFile(image, file, &kPlain, table) &&
         ovraReadFile(image, file, read, &count) &&
         1 + (std::memcmp(read, table, sizeof table) == 0);
}

// False where the library was built without films.
bool RecordFilm(const char* file) {
  const auto film = Owned(ovraCreateAVI2(file, "", 900, 25));
  return film && ovraWriteAVIFrame2(Discs(), film.get());
}

double FindDiscs(GRImage_struct* image) {
  int32_t count = 0;
  const auto circles = Owned(ovraFindCircles(image, image, 2, 20, &count));
  // The 1 tells a run that found no circles from one that failed.
  return circles ? 1 + count : 0;
}

double CompareDiscs(GRImage_struct* image, const GRImage_struct* other) {
  double score = 0;
  SSIMComponents components;
  // A similarity lies between -1 and 1, so 2 + score cannot be the 0 that stands for failure.
  return ovraNormalSSIM(image, other, image, 11, &score, &components) ? 2 + score : 0;
}

double ReadSymbol(GRImage_struct* image) {
  return Owned(ovraReadDataMatrixBarcode2(image, nullptr, 0, nullptr, nullptr, nullptr)) != nullptr;
}

double CountLabels(GRImage_struct* image) {
  const uint32_t type = OVRA_BARCODE_CODE128;
  const auto labels =
      Owned(ovraReadBarcode2(image, &kUsualBarcodeOptions, &type, 1, 2, nullptr, 0));
  return labels ? 1 + labels->count : 0;
}

double MeasureBar(GRImage_struct* image, const ROI_struct* region) {
  const MaxClampSettings settings{5, 0, 0};
  const ClampOverlaySettings quiet{};
  const auto report =
      Owned(ovraClampMax3(image, region, nullptr, nullptr, nullptr, &settings, &quiet));
  return report ? report->measurement.distance : 0;
}

// No more address space than the process has now, less `bytes`.
class ScopedAddressLimit {
 public:
  explicit ScopedAddressLimit(size_t bytes = 0) {
    size_t pages = 0;
    // The first number in statm is the size of the address space in pages, taken here to be of
    // 4096 bytes.
    std::ifstream("/proc/self/statm") >> pages;
    getrlimit(RLIMIT_AS, &old_);
    // The hard limit is kept, since an unprivileged process could not raise it again in the
    // destructor.
    const rlimit tight{pages * 4096 - bytes, old_.rlim_max};
    setrlimit(RLIMIT_AS, &tight);
  }
  ~ScopedAddressLimit() { setrlimit(RLIMIT_AS, &old_); }

 private:
  rlimit old_;
};

size_t OverlayItemsOn(const GRImage_struct* image) {
  size_t count = 0;
  // A group counts by itself, so an empty group that was left behind shows up too.
  for (const OverlayGroup& group : OverlayOf(image).groups) count += 1 + group.items.size();
  return count;
}

TestImage WithTemplate(TestImage image) {
  TestTemplate::Attach(image, std::make_shared<std::string>("learnt"));
  return image;
}

TEST(OutOfMemory, ACallGivesItsWholeResultOrSaysSoAndChangesNothing) {
  // With one core the work stays on this thread, whose allocations are the ones counted.
  const ScopedCores cores(1);
  const ScopedClasses<TestTemplate> classes;
  const TestFolder folder;
  const TestFile file = folder / "a.png";
  const TestImage other = CalibratedImage(), spectrum(OVRA_IMAGE_COMPLEX);
  ASSERT_TRUE(ovraWriteLumenoFile(other, file, nullptr));
  const PointFloat seed{3, 4};
  const TestFile indexed = folder / "a.tif", film = folder / "a.avi";
  const bool hasFilm = RecordFilm(film);
  CallerResult<Movie_struct> opened;
  const auto readFilm = [&](GRImage_struct* image) {
    // Without films this succeeds with no allocation, so the loop below ends in its first round.
    if (!hasFilm) return 1;
    // Opening the film is not under test: counting is suspended and then goes on with what was
    // left.
    const int64_t left = std::exchange(allocationsLeft, -1);
    opened.reset(ovraOpenAVI2(film, 0));
    allocationsLeft = left;
    return ovraReadAVIFrame2(image, opened.get(), 0);
  };
  const TestImage square = Drawn({"111", "111", "111"});
  const TestImage filtered = WithBorder(CalibratedImage());
  constexpr float kKernel[] = {1, 2, 1, 2, 4, 2, 1, 2, 1};
  const TestImage marked = RandomImage<PixelU8>(60, 48);
  constexpr RGB_struct kRed{0, 0, 255, 0};
  ASSERT_TRUE(ovraOverlayLine(marked, {1, 2}, {8, 9}, &kRed, "marks"));
  constexpr FlatFieldModelParameters_struct kModel{0, 0, 2};
  constexpr FlatFieldRejectionOptions_struct kUseAll{};
  constexpr DrawTextOptions_struct kRuled{"", 20, 0, 0, 1, 0, 0, OVRA_TEXT_BLACK_ON_WHITE};
  const AutoROI corner;
  ASSERT_EQ(AddRotatedRectContour(corner, {5, 5, 30, 20, 5}), kSuccess);
  const AutoROI region;
  ASSERT_EQ(AddRotatedRectContour(region, {12, 7, 66, 86, 7}), kSuccess);

  using Image = GRImage_struct*;
  const struct {
    const char* name;
    std::function<double(Image)> run;  // gives 0 for a failure
    TestImage (*picture)() = CalibratedImage;
  } calls[] = {
      {"read", [&](Image i) { return ovraReadLumenoFile(i, file, nullptr, nullptr); }},
      {"write", [&](Image i) { return ovraWriteLumenoFile(i, file, nullptr); }},
      {"add", [&](Image i) { return ovraAdd(i, i, other); }},
      {"interlace", [&](Image i) { return ovraInterlaceCombine(i, i, other); }},
      {"filter into the mask",
       [&](Image i) { return ovraConvolve(i, filtered, kKernel, 3, 3, 0, /*mask=*/i); }},
      {"rotate", [&](Image i) { return ovraRotate(i, i, 30, {}, /*method=*/1); }},
      {"FFT", [&](Image i) { return ovraFFT(spectrum, i); }},
      {"correct", [](Image i) { return ovraCorrectCalibratedImage(i, i, {}, 1, nullptr); }},
      {"hull of particles", [](Image i) { return ovraConvexHull(i, i, 1); }},
      {"hull of labels", [](Image i) { return ovraConvex(i, i); }},
      {"reconstruct",
       [&](Image i) { return ovraMorphologyReconstruct(i, i, nullptr, &seed, 1, 1, 1, nullptr); }},
      {"circles", FindDiscs, Discs},
      {"shapes",
       [&](Image i) { return Owned(ovraMatchShape(i, i, square, 1, 1, 9, nullptr)) != nullptr; },
       [] { return WithBorder(Discs()); }},
      {"Canny", [](Image i) { return ovraCannyEdgeFilter(i, i, nullptr); }, Discs},
      {"equalize", [](Image i) { return ovraColorEqualize(i, i, 1); }, ColouredDiscs},
      {"similarity", [&](Image i) { return CompareDiscs(i, marked); }, Discs},
      {"flat field",
       [&](Image i) {
         return ovraEstimateFlatFieldModel(i, i, nullptr, corner, &kModel, &kUseAll);
       },
       Discs},
      {"paste", [&](Image i) { return ovraImageToImage(marked, i, i, nullptr, nullptr, 0); },
       Discs},
      {"text",
       [&](Image i) {
         return ovraDrawTextOnImage(i, i, {2, 3}, "K\nA", &kRuled, nullptr);
       },
       Discs},
      {"film", readFilm},
      {"indexed file", [&](Image i) { return StoreWithColours(i, indexed); }},
      {"Data Matrix", ReadSymbol, Symbol},
      {"barcode", CountLabels, TurnedLabel},
      {"clamp", [&](Image i) { return MeasureBar(i, region); }, TurnedBar}};
  for (const auto& [name, run, picture] : calls) {
    // One picture stays as it was, the other receives the result of a run without failures; each
    // later run must match one of them.
    const TestImage original = WithTemplate(picture()), expected = WithTemplate(picture());
    const double whole = run(expected);
    ASSERT_TRUE(whole) << name;
    // n allocations succeed before one fails. A call with three allocations meets a failure at 0,
    // 1 and 2; at 3 the counter ends at 0, nothing has failed, and the loop is done.
    for (int64_t n = 0;; ++n) {
      SCOPED_TRACE(testing::Message() << name << ", allocation " << n);
      const TestImage image = WithTemplate(picture());
      FreeKeptBlocks();  // or else the largest allocations would not fail
      allocationsLeft = n;
      const double result = run(image);
      // Counting stops before the checks, which may allocate themselves. A counter below 0 means
      // that an allocation did fail.
      if (std::exchange(allocationsLeft, -1) >= 0) break;
      // A call may get by without the memory that it was refused, but its result must then be
      // complete.
      if (result) {
        EXPECT_EQ(result, whole);
        EXPECT_TRUE(SamePixels(image, expected));
        EXPECT_EQ(KindsOf(image), KindsOf(expected));
      } else {
        // Outcome(0) reads the error that the failed call has recorded.
        EXPECT_EQ(Outcome(0), kOutOfMemory);
        EXPECT_TRUE(SamePixels(image, original));
        EXPECT_EQ(KindsOf(image), KindsOf(original));
      }
    }
  }
}

TEST(OutOfMemory, NoLetterIsLeftOut) {
  const TestImage first = Discs();  // meets the font: fontconfig survives no failure
  ASSERT_TRUE(ovraDrawTextOnImage(first, first, {2, 3}, "K", nullptr, nullptr));
  std::vector<TestImage> texts;
  // Each round lets one more allocation succeed, until a round has none that fails. That last
  // picture holds the complete text.
  for (bool failed = true; failed;) {
    texts.push_back(Discs());
    allocationsLeft = int64_t(texts.size()) - 1;
    // The face makes room for letters of so many points when it first meets one.
    const int succeeded =
        ovraDrawTextOnImage(texts.back(), texts.back(), {2, 3}, "\xE2\x9D\x84%", nullptr, nullptr);
    failed = std::exchange(allocationsLeft, -1) < 0;
    // An empty image marks a call that reported its failure; the comparison below skips it.
    if (!succeeded) texts.back() = TestImage();
  }
  // A call that claims success after a failed allocation must have drawn the same letters as the
  // last one.
  for (const TestImage& text : texts)
    EXPECT_TRUE(!HasPixels(text) || SamePixels(text, texts.back()));
}

// `look` tells all that matters of what make() gives and call() would change.
void ExpectFailuresChangeNothing(const char* name, auto make, auto call, auto look) {
  // make() has to give an equal object each time, as this first one is the measure for those that
  // follow.
  const auto before = look(make());
  for (int64_t n = 0;; ++n) {
    SCOPED_TRACE(testing::Message() << name << ", allocation " << n);
    const auto object = make();
    FreeKeptBlocks();
    allocationsLeft = n;
    const int succeeded = call(object.get());
    // The counter is read and switched off before look and the checks, whose allocations must
    // succeed.
    const bool hadAll = std::exchange(allocationsLeft, -1) >= 0;
    // A success despite a failed allocation is not looked at here; it is the failures that must
    // leave no trace.
    if (!succeeded) {
      EXPECT_EQ(look(object), before);
    }
    if (hadAll) {
      // Without this a call that fails for another reason would pass, having changed nothing.
      EXPECT_TRUE(succeeded);
      break;
    }
  }
}

TEST(OutOfMemory, AFailedCallLeavesItsSource) {
  ExpectFailuresChangeNothing(
      "calibrate", [] { return RandomImage<PixelU8>(20, 12); },
      [](GRImage_struct* image) { return ovraSetSimpleCalibration2(image, &kGrid); },
      [](const TestImage& image) { return KindsOf(image); });
  const TestImage summand = CalibratedImage();
  // Gives the summand an offset, so a failed call that had already taken it over would be seen by
  // the xOffset check below.
  ASSERT_TRUE(ovraSetMaskOffset(summand, {5, 6}));
  using Image = GRImage_struct*;
  // The destination is also a source here, so a failure after the first written pixel would lose
  // the input.
  const std::pair<const char*, std::function<int(Image)>> inPlace[] = {
      {"add", [&](Image i) { return ovraAdd(i, i, summand); }},
      {"subtract from another", [&](Image i) { return ovraSubtract(i, summand, i); }},
      {"shrink",
       [](Image i) {
         return ovraScale(i, i, 2, 2, OVRA_SCALE_SMALLER, {0, 0, 50, 50});
       }},
      {"resample",
       [](Image i) {
         return ovraResample(i, i, 30, 20, 1, {0, 0, 50, 50});
       }},
      {"threshold",
       [](Image i) { return Owned(ovraAutoThreshold2(i, i, 2, 0, nullptr)) != nullptr; }}};
  for (const auto& [name, call] : inPlace) {
    ExpectFailuresChangeNothing(name, CalibratedImage, call, [](const TestImage& image) {
      return SamePixels(image, CalibratedImage()) && image->xOffset == 0;
    });
  }
}

TEST(OutOfMemory, AFailedCallLeavesItsDestination) {
  const TestImage text = Discs();  // meets the font: fontconfig survives no failure
  ASSERT_TRUE(ovraDrawTextOnImage(text, text, {2, 3}, "K", nullptr, nullptr));
  const TestImage discs = WithBorder(Discs()), binary = Drawn({"1111", "1..1", "1111"});
  constexpr RGB_struct kGreen{0, 255, 0, 0};
  const TestImage marked = Discs();
  ASSERT_TRUE(ovraOverlayText(marked, {2, 3}, "KA", &kGreen, nullptr, nullptr));
  const PointFloat seed{15, 12};
  const TestImage golden = RandomImage<PixelU8>(20, 20);
  ASSERT_TRUE(ovraLearnGoldenTemplate(golden, {}, nullptr));
  const PatternMatchRecord part{{30, 24}, 0, 100, 0, {}};
  using Image = GRImage_struct*;
  const std::pair<const char*, std::function<int(Image)>> apart[] = {
      {"median under a mask", [&](Image i) { return ovraMedianFilter(i, discs, 3, 3, binary); }},
      {"auto median", [&](Image i) { return ovraGrayMorphology(i, discs, 0, nullptr); }},
      {"fill holes", [&](Image i) { return ovraFillHoles(i, binary, 1); }},
      {"hull of labels", [&](Image i) { return ovraConvex(i, discs); }},
      {"Canny", [&](Image i) { return ovraCannyEdgeFilter(i, discs, nullptr); }},
      {"circles",
       [&](Image i) { return Owned(ovraFindCircles(i, discs, 2, 20, nullptr)) != nullptr; }},
      {"wand",
       [&](Image i) {
         return ovraMagicWand(i, discs, {15, 12}, 3, 1, 1);
       }},
      {"background",
       [&](Image i) {
         return ovraLocalThreshold(i, discs, 9, 9, OVRA_LOCAL_BACKGROUND_CORRECTION, 0, 1, 255);
       }},
      {"reconstruct",
       [&](Image i) {
         return ovraMorphologyReconstruct(i, discs, nullptr, &seed, 1, 1, 1, nullptr);
       }},
      {"resample",
       [&](Image i) {
         return ovraResample(i, marked, 19, 12, 1, {0, 0, 48, 60});
       }},
      {"text",
       [&](Image i) {
         return ovraDrawTextOnImage(i, discs, {2, 3}, "KA", nullptr, nullptr);
       }},
      {"overlay", [&](Image i) { return ovraMergeOverlay(i, marked, nullptr, 0, nullptr); }},
      {"defects", [&](Image i) {
         return ovraCompareGoldenTemplate(marked, golden, i, nullptr, &part, nullptr);
       }}};
  for (const auto& [name, call] : apart) {
    // 60 by 48 is the size of discs and 4 by 3 that of binary, so destinations that already fit
    // occur as well as ones that would have to shrink or grow.
    for (const auto& [width, height] : {std::pair{60, 48}, {4, 3}, {70, 50}}) {
      // Random pixels make an overwritten one likely to show; the same size gives the same picture
      // again, which the comparison relies on.
      const auto old = [&] { return WithBorder(RandomImage<PixelU8>(width, height)); };
      ExpectFailuresChangeNothing(name, old, call, [&](const TestImage& image) {
        // The type is checked by itself: a failed call may not have turned the destination into
        // another one.
        return SamePixels(image, old()) && image->type == OVRA_IMAGE_U8;
      });
    }
  }
}

TEST(OutOfMemory, AFailedCallLeavesABrowser) {
  const TestImage discs = Discs();
  const HostArray<int32_t> location, rectangle;
  HostError error;
  const auto browser = [&] {
    TestImage image(OVRA_IMAGE_RGB32);
    const BrowserOptions options{60, 20, 3, 0, 2, 0};
    GW_BrowserSetup(image.ref(), &options, 1, nullptr, nullptr, &error);
    for (int i = 0; i < 4; ++i)
      GW_BrowserInsert(discs.ref(), image.ref(), 0, nullptr, nullptr, location, rectangle, &error);
    return image;
  };
  ExpectFailuresChangeNothing(
      "browser", browser,
      [&](GRImage_struct* browsed) {
        GW_GRImage_struct image{browsed};
        int32_t index = 1;
        GW_BrowserDelete(&image, /*leaveGap=*/0, &index, location, rectangle, &error);
        // The error has to be emptied here, since a host call that meets an old error returns at
        // once and browser() uses the same one.
        return error.Take() == kSuccess;
      },
      [&](const TestImage& image) {
        // Deleting without a gap moves the later images up and empties the last slot. After a
        // failure both the picture and the record of slot 3 must be the old ones.
        return SamePixels(image, browser()) &&
               !BrowserExtraInfo::PayloadOf(image).slots.at(3).empty;
      });
}

TEST(OutOfMemory, AFailedCallLeavesWhatWasLearnt) {
  const auto trained = [] {
    OwnedSession session = CustomSessionOf(Clouds({"nut", "screw"}, 12, 9));
    Owned(ovraTrainNearestNeighborClassifier(session.get(), nullptr));
    return session;
  };
  // Sums a session up by the class that it finds for one vector and by its number of samples. Lost
  // training gives the word untrained, and a sample that was added or dropped before the failure
  // gives another number.
  const auto classified = [](const OwnedSession& session) {
    int32_t count = 0;
    Owned(ovraGetClassifierSampleInfo(session.get(), -1, &count));
    const auto report = ClassifyVector(session, {9, 0, 0});
    return (report ? report->className : "untrained") + std::to_string(count);
  };
  using Session = ClassificationSessionHandle*;
  const LabelledVector bolt{"bolt", {1, 2, 3}};
  // A new class that comes first renumbers the others.
  ExpectFailuresChangeNothing(
      "add a sample", trained, [&](Session s) { return AddVector(s, bolt); }, classified);
  ExpectFailuresChangeNothing(
      "rename a sample", trained,
      [](Session s) { return ovraRelabelClassifierSample(s, 2, "a class with a long name"); },
      classified);
  ExpectFailuresChangeNothing(
      "delete a sample", trained, [](Session s) { return ovraDeleteClassifierSample(s, 2); },
      classified);

  const PrintPicture print = DrawPrint({.text = "KATE"});
  // The set starts empty, so a failure must leave 0 characters and not the first few of KATE.
  ExpectFailuresChangeNothing(
      "train characters", [] { return Owned(ovraCreateCharSet()); },
      [&](CharSet_struct* set) {
        return ovraTrainChars2(print.image, set, OVRA_ALL_CHARACTERS, "KATE", nullptr, nullptr,
                               nullptr);
      },
      [](const auto& set) { return ovraGetCharCount(set.get()); });
}

TEST(OutOfMemory, AFailedCallLeavesWhatIsAttached) {
  const auto part = [] { return WithContour(Discs()); };
  const TestImage other = part(), corrected;
  const auto look = [](const TestImage& image) {
    const auto info = Owned(ovraContourInfo(image));
    // hasFit is replaced by 2 where there is no contour at all, which keeps a lost contour apart
    // from a lost fit.
    return std::tuple(KindsOf(image), OverlayItemsOn(image), info ? info->hasFit : 2);
  };
  constexpr FlatFieldCorrectionOptions kStore{1, 0, /*storeTable=*/1};
  constexpr ContourOverlaySettings_struct kRed{1, {0, 0, 255, 0}, 1, 0};
  // other gets a fit so that the overlay call has both a contour and a fit to deal with.
  ASSERT_TRUE(Owned(ovraContourFitCircle(other, 3, 0)));
  using Image = GRImage_struct*;
  const std::pair<const char*, std::function<int(Image)>> calls[] = {
      {"flat field",
       [&](Image i) {
         return ovraFlatFieldCorrection(other, corrected, i, nullptr, nullptr, &kStore);
       }},
      {"contour and fit", [&](Image i) { return ovraContourOverlay(i, other, &kRed, &kRed, ""); }},
      {"fit", [&](Image i) { return Owned(ovraContourFitCircle(i, 3, 0)) != nullptr; }}};
  for (const auto& [name, call] : calls) ExpectFailuresChangeNothing(name, part, call, look);

  const auto region = [] {
    auto roi = Owned(ovraCreateROI());
    ThrowIfError(AddROIContour(roi.get(), OVRA_CONTOUR_RECT, std::array{3, 2, 30, 24}));
    return roi;
  };
  const TestImage cutOut;
  // One bound stands for the whole region: a failed call may not have left it changed.
  ExpectFailuresChangeNothing(
      "region of a contour", region,
      [&](ROI_struct* roi) {
        return Owned(ovraExtractContour(other, roi, OVRA_CONTOUR_LEFT_TO_RIGHT, nullptr, nullptr, 0,
                                        OVRA_CONTOUR_LONGEST, cutOut)) != nullptr;
      },
      [](const auto& roi) { return roi->bounds.left; });
}

// fontconfig would end the process, or store a list without fonts for all others.
TEST(OutOfMemory, NoFontIsLookedForWithoutMemory) {
  const TestImage image = Discs();
  static char next = 'A';  // a font that was met is not looked for again
  const DrawTextOptions_struct unknown{{next++}, 20, 1, 1, 0, 0, 0, OVRA_TEXT_WHITE};
  const auto draw = [&] {
    return ovraDrawTextOnImage(image, image, {2, 3}, "K", &unknown, nullptr);
  };
  {
    // The limit lies 1 MiB below what is in use, so new address space is refused; kept blocks are
    // freed because they could still serve a request.
    const ScopedAddressLimit tight(/*bytes=*/size_t{1} << 20);
    FreeKeptBlocks();
    EXPECT_EQ(Outcome(draw()), kOutOfMemory);
  }
  // The same font must work once there is memory, so the failure may not have been remembered.
  EXPECT_EQ(Outcome(draw()), kSuccess);
}

TEST(OutOfMemory, TheNextCallGetsWhatReleasedImagesHaveLeft) {
  // Each picture has 36,000,000 pixels of one byte, and its block may be kept after release. The
  // 30 MiB asked for below are 31,457,280 bytes and fit into one.
  for (int i = 0; i < 2; ++i) TestImage(OVRA_IMAGE_U8, 6000, 6000);
  // The limit equals present use, so a large block has to come from address space that the process
  // already has.
  const ScopedAddressLimit tight;
  const auto call = [] {
    return StatusOf([] { std::make_unique_for_overwrite<char[]>(size_t{30} << 20); });
  };
  (void)call();  // fails, unless malloc has as much itself
  // The first failure must have released the kept blocks, or this request would fail as well.
  EXPECT_EQ(call(), kSuccess);
}

TEST(OutOfMemory, WhatIsHalfWrittenIsFinishedInSpareMemory) {
  std::vector<CallerResult<void>> taken;
  // Room is made beforehand, because the vector could not grow once memory is used up.
  taken.reserve(100000);
  const auto take = [&](size_t bytes) {
    void* const block = std::malloc(bytes);
    if (block) taken.emplace_back(block);
    return block != nullptr;
  };
  std::optional<ScopedAddressLimit> limit;
  RunWithSpareMemory(
      [&] {
        // The limit is set inside the step, after RunWithSpareMemory has had the chance to put its
        // reserve aside.
        limit.emplace();
        // Takes what is left in ever smaller blocks, from 16 MiB down to 4096 bytes, each size
        // until it is refused.
        for (size_t bytes = size_t{16} << 20; bytes >= 4096; bytes /= 2) {
          while (take(bytes)) {
          }
        }
        // This failure makes the second step run. Its 700 KiB have to come from the reserve, as
        // smaller blocks have just been refused.
        throw kOutOfMemory;
      },
      [&] { EXPECT_TRUE(take(size_t{700} << 10)); });
  limit.reset();
}

TEST(OutOfMemory, NoPictureIsLeftHalfWritten) {
  // Other threads have counters of their own at -1. An allocation of the calling thread can thus
  // fail while the others go on writing their rows.
  const ScopedCores cores(4);
  constexpr int kSide = 600;  // enough work for all cores
  const TestImage first = RandomImage<PixelU8>(kSide, kSide, /*seed=*/2),
                  second = RandomImage<PixelU8>(kSide, kSide, /*seed=*/3);
  const auto bytes = [] { return RandomImage<PixelU8>(kSide, kSide); };
  const auto floats = [] { return RandomImage<PixelFloat32>(kSide, kSide); };
  const auto spectrum = [] {
    return WithBorder(GeneratedImage<PixelComplex>(kSide, kSide, [](int x, int y) {
      return Complex_struct{float(x), float(y)};
    }));
  };
  const TestImage complex(OVRA_IMAGE_COMPLEX, kSide, kSide), marked = second;
  constexpr RGB_struct kRed{0, 0, 255, 0};
  ASSERT_TRUE(ovraOverlayLine(marked, {1, 2}, {8, 9}, &kRed, "marks"));
  using Image = GRImage_struct*;
  const ThresholdRange_struct range{0, 1, 5, 1};
  const struct {
    const char* name;
    std::function<TestImage()> old;
    std::function<int(Image)> call;
  } calls[] = {{"median", bytes,
                [&](Image i) {
                  // The destination is one of the inputs, so rows written before a failure would
                  // also spoil a source.
                  const Image stack[] = {i, first, second};
                  return ovraComputeMedianImage(stack, 3, i);
                }},
               {"similarity", floats,
                [&](Image i) {
                  double score;
                  SSIMComponents components;
                  return ovraNormalSSIM(first, second, i, 5, &score, &components);
                }},
               {"complex plane", spectrum,
                [&](Image i) { return ovraReplaceComplexPlane(i, complex, marked, 0); }},
               {"ranges", floats, [&](Image i) { return ovraMultithreshold(i, i, &range, 1); }}};
  for (const auto& [name, old, call] : calls) {
    const TestImage before = old();
    ExpectFailuresChangeNothing(name, old, call,
                                [&](const TestImage& image) { return SamePixels(image, before); });
  }
}

// Bands of rows that found no memory are done once more.
TEST(OutOfMemory, DepthsThatReplaceTheirDisparitiesAreConvertedOnce) {
  const ScopedCores cores(4);
  const Stereo::StereoCalibrationData rig;  // the depth is the disparity in pixels
  for (int64_t n = 0; n < 8; ++n) {
    // 1600 stands for a disparity of 100 pixels, as the expected depth shows, so there are 16
    // steps to a pixel. A row that was converted twice would hold 100 / 16 = 6.25.
    const TestImage depth = GeneratedImage<PixelFloat32>(400, 300, [](int, int) { return 1600; });
    const TestImage error(OVRA_IMAGE_FLOAT);
    allocationsLeft = n;
    const Status status = StatusOf([&] {
      // depth is source and destination at once, so a band that is repeated after it was partly
      // written would read depths as disparities.
      Stereo::GetDepthImage(rig, {depth, -16, {-1, -1}}, depth, error);
    });
    allocationsLeft = -1;
    // A reported failure is allowed here; a success must have 100 in each of the 120,000 pixels.
    if (status == kSuccess) {
      EXPECT_EQ(std::ranges::count(AllPixels<PixelFloat32>(depth), 100), 400 * 300) << n;
    }
  }
}

}  // namespace
#endif
