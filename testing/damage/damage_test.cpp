// Learnt objects arrive in files that others wrote. Every kind is damaged, loaded and used here.
//
// CI runs one round. ZR_DAMAGE_ROUNDS=500 gives about a million mutations, and ZR_DAMAGE_FROM=1234
// starts at the mutation that a failure named. Run them in the address build.
#include <zlib.h>

#include "calibration/storage/attached.h"
#include "frame/objects/property_exchange.h"
#include "gw.h"
#include "ovra.h"
#include "platform/services/attachments/stored_attachments.h"
#include "testing/brackets.h"
#include "testing/calibration_kinds.h"
#include "testing/classifiers.h"
#include "testing/contours.h"
#include "testing/damage/mutations.h"
#include "testing/damage/watch.h"
#include "testing/files.h"
#include "testing/films.h"
#include "testing/pattern_templates.h"
#include "testing/print_scenes.h"
#include "testing/stereo_scene.h"

namespace {

using Bytes = Mutator::Bytes;

// One sound object and the way to exercise it. The test runs `use` on the sound bytes first and
// then on damaged ones, so `use` must own what it needs and leave it fit for the next call.
struct Specimen {
  Mutator stored;
  // Loads the bytes and uses what loaded; true if all of that succeeded and found something.
  std::function<bool(const Bytes&)> use;
};
using Specimens = std::vector<Specimen>;

// Whether C functions succeeded; their results are released.
bool Succeeded(int result) { return result != 0; }
// Asking releases the result, so the pointer must not be used afterwards. Null counts as a failure
// and is not disposed of.
bool Succeeded(void* result) { return result && (ovraDispose(result), true); }
// The braces of the caller evaluate the calls from left to right, and all of them before this
// function starts. Unlike a chain of &&, a failed call does not spare the damaged object the later
// ones.
bool All(std::initializer_list<bool> outcomes) { return std::ranges::count(outcomes, false) == 0; }
// For the preparation of specimens, where a failure is an error of the test itself. The exception
// leaves `make`, and the test turns it into a status.
void Must(auto result) {
  if (!result) throw Status(ovraGetLastError());
  Succeeded(result);
}

// One file serves the whole process and is overwritten by specimen after specimen. The folder is
// declared first, so it is destroyed after the file in it.
const TestFile& ScratchFile() {
  static const TestFolder folder;
  static const TestFile file = folder / "learnt";
  return file;
}

// PNG stores its numbers with the highest byte first: 258 becomes 0, 0, 1, 2. The string is built
// from a list of four characters, so zero bytes do not cut it short.
std::string BigEndian(uint32_t value) {
  return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

// The session that has just been written to the scratch file. Its chunk goes back into that PNG
// with the right length and checksum.
Specimen InFile(std::function<bool(const char*)> use) {
  // The content is copied right away, since the next specimen will overwrite the scratch file. A
  // caller must therefore have written its session before it calls InFile.
  const std::string name = "zrXI", file = ScratchFile().Content();
  // A PNG chunk is a length of four bytes, a name of four, the data and a checksum of four. The
  // name is searched for, so the length is found just before it.
  const size_t at = file.find(name);
  size_t length = 0;
  // Taking the bytes as uint8_t keeps those above 127 from turning negative. The bytes 0, 0, 1, 44
  // give 1 * 256 + 44 = 300.
  for (const uint8_t byte : file.substr(at - 4, 4)) length = length << 8 | byte;
  // What surrounds the chunk, without its length and checksum, which are made anew for each
  // mutation. With a length of 300 the rest starts 308 bytes after the start of the name.
  const std::string before = file.substr(0, at - 4), after = file.substr(at + 4 + length + 4);
  // The mutator gets the data of the chunk alone. The name and the remaining PNG stay sound, so
  // the damage lands in the stored session and not in the picture around it.
  return {
      Mutator({&file[at + 4], &file[at + 4 + length]}), [=](const Bytes& bytes) {
        const std::string chunk =
            name + std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        // The checksum of PNG covers the name and the data but not the length. With the old one, a
        // PNG reader that checks it would refuse the chunk before the session's own loader saw the
        // damage.
        const uint32_t checksum =
            crc32_z(0, reinterpret_cast<const Bytef*>(chunk.data()), chunk.size());
        std::remove(ScratchFile());  // some file systems flush a file that is overwritten
        ScratchFile().Write(before + BigEndian(bytes.size()) + chunk + BigEndian(checksum) + after);
        return use(ScratchFile());
      }};
}

// What a file says of the image that carries an object.
struct Carrier {
  // This one list of fields serves both the saving in AddImage and the loading of damaged bytes,
  // so a new field added here joins both.
  void Exchange(PropertyExchange& exchange) { exchange(type, width, height, bitDepth, offset); }

  // Pixels of another type or size are random ones.
  TestImage Like(const TestImage& learnt) const {
    constexpr uint32_t kLongestSide = 128;  // a file would have to hold the pixels
    // Damaged fields can hold any 32-bit value, so they are checked before an image is made from
    // them. They are unsigned, so 4294967295 is too long rather than negative. The limit holds for
    // sound specimens as well: a learnt image with a side above 128 would be refused.
    ThrowUnless(type <= OVRA_IMAGE_U16 && std::max(width, height) <= kLongestSide, kBadFileFormat);
    // The casts to int cannot overflow, as the check above has let through no side over 128.
    const bool same =
        type == learnt->type && int(width) == learnt->width && int(height) == learnt->height;
    TestImage image = same ? learnt : WithBorder(RandomImage(type, width, height), 3);
    // Zero, which the sound bytes carry, leaves the depth of the image alone.
    if (bitDepth != 0) ThrowIfError(SetBitDepth(image, bitDepth));
    ThrowIfError(SetOffset(image, offset.x, offset.y));
    return image;
  }

  // AddImage fills the first three by position, so their order matters. The depth and the offset
  // start as zero and get other values from the damage.
  uint32_t type, width, height, bitDepth = 0;
  Point_struct offset = {};
};

// One for each object on the image, as a file hands it over once its checksum has passed. Unless it
// is huge, what loaded is stored again.
void AddImage(Specimens& specimens, const TestImage& learnt,
              std::function<bool(GRImage_struct*)> use) {
  // The objects must have been learnt on the image before this call. An image without any adds no
  // specimen.
  StoredAttachments stored;
  ThrowIfError(SaveAttachments(learnt, &stored));
  Carrier carrier{learnt->type, uint32_t(learnt->width), uint32_t(learnt->height)};
  for (size_t i = 0; i < stored.objects.size(); ++i) {
    // The lambda is mutable because each call writes over its own copies of the carrier and of
    // object i. The other objects of the image stay sound, so one object is damaged at a time,
    // next to intact neighbours.
    const auto loadAndUse = [=](const Bytes& bytes) mutable {
      TestImage image;
      const Status loaded = StatusOf([&] {
        // Loading takes the carrier off the front of the bytes and hands back the rest, which is
        // the object. This mirrors the way `sound` is put together below.
        const auto object = Lumeno::LoadFromBytes(bytes, carrier);
        stored.objects[i].assign(object.data(), object.data() + object.size());
        image = carrier.Like(learnt);
        return LoadAttachments(image, stored);
      });
      StoredAttachments again;
      // An object that the loader refuses is not used, and the mutation counts as unusable.
      // Otherwise storing comes before `use`, which may change the image. Above 50,000 bytes the
      // storing is skipped and counted as a success.
      return loaded == kSuccess &&
             All({bytes.size() > 50'000 || SaveAttachments(image, &again) == kSuccess, use(image)});
    };
    // The carrier goes in front of the object, so a mutation can hit either: the type and size of
    // the image or what was learnt on it.
    Bytes sound = Lumeno::SaveToBytes(carrier);
    sound.insert(sound.end(), stored.objects[i].begin(), stored.objects[i].end());
    specimens.push_back({Mutator(sound), loadAndUse});
  }
}

// The specimens come in the order of the images, and for one image in the order of its objects.
// All of them share the same `use`.
Specimens OnImages(std::vector<TestImage> images, std::function<bool(GRImage_struct*)> use) {
  Specimens specimens;
  for (const TestImage& image : images) AddImage(specimens, image, use);
  return specimens;
}

// ---- Patterns ----

TestImage Steps(int width, int height) {
  // The cast to int cuts the smooth wave down to whole multiples of 100, which leaves flat areas
  // with sharp edges between them. A pixel depends on its place alone, so a larger picture
  // contains a smaller one at its top left corner.
  return WithBorder(GeneratedImage<PixelU8>(
                        width, height, [](int x, int y) { return int(3 * WaveAt(x, y, 1)) * 100; }),
                    3);
}

TestImage ColouredSteps(int width, int height) {
  return GeneratedImage<PixelRGB32>(width, height, [](int x, int y) {
    // The same steps as in the grey picture, put into two channels while another stays at 90. The
    // flat areas thus differ in colour as well as in brightness.
    const auto grey = uint8_t(int(3 * WaveAt(x, y, 1)) * 100);
    return RGB_struct{90, grey, grey, 0};
  });
}

// It needs a lasting address, because kGeometricSearch below keeps a pointer to it.
constexpr RotationAngleRange kFewDegrees{0, 6};

MatchPatternOptions_struct SampleSearch(uint32_t mode) { return {mode, 0, 1, nullptr, 0, 1, 0, 0}; }

// The pattern is learnt on its own image, where AddImage then finds the object. The scene of 26 by
// 24 starts with the same pixels as the pattern of 20 by 20, so the sound specimen has a match to
// find. A search that succeeds without a match does not count.
Specimens FirstPatterns(uint32_t mode) {
  const TestImage pattern = Steps(20, 20);
  Must(ovraLearnPattern(pattern, mode));
  return OnImages(
      {pattern}, [scene = Steps(26, 24), options = SampleSearch(mode)](GRImage_struct* learnt) {
        int32_t count;
        return Succeeded(ovraMatchPattern(scene, learnt, &options, nullptr, &count)) && count > 0;
      });
}

Specimens SampledPatterns() {
  const TestImage pattern = Steps(14, 13);
  const LearnPatternShiftOptions shift{3, 6, 0, 2, 0, 4, 0};
  const LearnPatternRotationOptions rotation{3, 0, 2, 0, 120, 1, 0, 90, 4, 0};
  // These are pointers to local options, which is enough because they are needed for the one
  // learning call and the specimens do not keep them.
  const LearnPatternAdvancedOptions options{&shift, &rotation};
  Must(ovraLearnPattern3(pattern, 0, &options, TestImage(OVRA_IMAGE_U8, 14, 13)));
  Specimens specimens;
  // One learnt pattern is searched at four levels, which gives a set of specimens for each. Level
  // 0 looks for the shifted samples and levels 1 to 3 for the turned ones, so both halves of the
  // learnt data are used.
  for (const int level : {0, 1, 2, 3}) {
    AddImage(specimens, pattern, [=, scene = Steps(20, 18)](GRImage_struct* learnt) {
      const auto search = SampleSearch(level ? OVRA_MATCH_TURNED : OVRA_MATCH_SHIFTED);
      const MatchPatternAdvancedOptions_struct advanced{3, 0, 10, 0, 0, level, 0};
      int32_t count;
      return Succeeded(ovraMatchPattern2(scene, learnt, &search, &advanced, nullptr, &count)) &&
             count > 0;
    });
  }
  return specimens;
}

// It is given the scene but no template, so both callers first run their match on that very scene.
// The map is released here; what counts is whether it could be made.
bool MapsDefects(const GRImage_struct* scene) {
  const TestImage map(OVRA_IMAGE_FLOAT);
  GRImage_struct* const maps[] = {map};
  return ovraCalculateDefectMap(scene, 3, maps, 1);
}

Specimens PyramidPatterns(uint32_t kind) {
  const OptionList learning{{OVRA_LEARN_SAMPLE_COUNT, 12}};
  const OptionList stored{{100, -1}, {103, 1}, {104, 3}, {106, 5}, {108, 6}, {114, 1}, {200, 1}};
  Specimens specimens;
  // Two learning functions and two angle ranges make four learnt patterns, the first range being a
  // single angle.
  for (const auto learn : {ovraLearnPattern5, ovraLearnPattern6}) {
    for (const RotationAngleRange range : {RotationAngleRange{0, 0}, {0, 2}}) {
      // The pattern for ovraLearnPattern5 has a side of 12, the other one 26. The height is one
      // less than the width, so an exchange of the two would not go unnoticed.
      const int side = learn == ovraLearnPattern5 ? 12 : 26;
      const TestImage pattern = Steps(side, side - 1), mask(OVRA_IMAGE_U8, side, side - 1);
      const TestImage weights(OVRA_IMAGE_FLOAT, side, side - 1);
      LearnPattern4Results results;
      Must(learn(pattern, weights, mask, kind, &range, learning.data(), 1, &results));
      // The options are set after learning and before AddImage, so that they are stored on the
      // pattern along with what was learnt.
      Must(ovraSetAdvancedMatchPatternOptions(pattern, kind, stored.data(), stored.size()));
      AddImage(
          specimens, pattern, [=, picture = Steps(side + 6, side + 4)](GRImage_struct* learnt) {
            // Each call works on a fresh copy, so whatever the match leaves on the scene does not
            // reach the next mutation.
            const TestImage scene = picture;
            int32_t count;
            // The template information is asked for even if the match fails, but the defect map
            // only after a match that succeeded. Here the match need not find anything.
            return All({Succeeded(ovraGetTemplateInformation3(learnt, TestImage(), nullptr, kind)),
                        Succeeded(ovraMatchPattern4(scene, learnt, kind, 1, 300, &range, 1, nullptr,
                                                    nullptr, 0, &count)) &&
                            MapsDefects(scene)});
          });
    }
  }
  return specimens;
}

Specimens ColourPatterns() {
  Specimens specimens;
  // The search must ask for the features that were learnt, so the same number goes into both
  // option structures.
  for (const uint32_t features : {0, 1}) {
    const TestImage pattern = ColouredSteps(16, 16);
    const ColorPatternLearnOptions_struct learning{1, features, 80, 0, nullptr, 0};
    Must(ovraLearnColorPattern(pattern, &learning));
    AddImage(specimens, pattern, [=, scene = ColouredSteps(22, 20)](GRImage_struct* learnt) {
      const ColorPatternMatchOptions_struct search{1,   features,     0, 1, nullptr, 0,
                                                   500, 2 * features, 3, 1, 0};
      int32_t count;
      return Succeeded(ovraMatchColorPattern(scene, learnt, &search, nullptr, &count)) && count > 0;
    });
  }
  return specimens;
}

Specimens GoldenTemplates() {
  const TestImage golden = Steps(28, 26);
  // The mask holds 1 in column 9, 2 in the rest of row 3 and 0 elsewhere; where the two lines
  // cross, the column wins.
  Must(ovraLearnGoldenTemplate(golden, {1, 2}, GeneratedImage<PixelU8>(28, 26, [](int x, int y) {
                                 return x == 9 ? 1 : 2 * (y == 3);
                               })));
  Specimens specimens;
  // One template is compared in three ways. Mode 0 leaves the switch off; modes 1 and 2 turn it on
  // and also pass 2 and 4 as the third option.
  for (const int mode : {0, 1, 2}) {
    AddImage(specimens, golden, [=, scene = Steps(32, 30)](GRImage_struct* learnt) {
      // The location is written by hand instead of coming from a match, so the comparison runs
      // even where a search would find nothing. Its second field is 0, 2 or 4.
      const PatternMatchRecord location{{14.5, 14.5}, 2.f * mode, 100, 0, {}};
      const GoldenCompareOptions options{mode > 0, mode, 2 * mode, 30, 30, 1};
      return ovraCompareGoldenTemplate(scene, learnt, TestImage(), TestImage(), &location,
                                       &options);
    });
  }
  return specimens;
}

// ---- Geometric templates ----

TestImage SmallBracket() { return WithBorder(BracketScene(36, 30, {{{18, 15}, 0, 0.15}}), 3); }
// The scene of SmallBracket made larger, with the bracket moved by 3 in both directions and its
// scale unchanged.
TestImage BracketToFind() { return WithBorder(BracketScene(42, 38, {{{21, 18}, 0, 0.15}}), 3); }

// Its outlines give every kind of feature.
TestImage Plate(int margin) {
  // The margin grows the image to the right and downwards while the parts stay in place, so
  // Plate(4) shows the same plate as Plate(0) with more room around it.
  return PartImage(64 + margin, 44 + margin, [](PointDouble p) {
    // The box covers x from 6 to 30 and y from 6 to 38, and the disc x from 37 to 57. They do not
    // touch, which gives straight edges, corners and a circle.
    const double box = std::max(std::abs(p.x - 18) - 12, std::abs(p.y - 22) - 16);
    return std::min(box, DiscOutline{{47, 22}, 10}(p));
  });
}

constexpr GeometricMatchOptions_struct kGeometricSearch{
    OVRA_GEOMETRIC_ROTATION, 1, &kFewDegrees, 1, 90, 110, 0, 25, 1, 500};

// The image is taken by value and handed back, so the template travels on the image that is
// returned.
TestImage WithEdgePoints(TestImage pattern) {
  const GHTAdvancedLearnOptions_struct options{100, 100, 0, 10, 2};
  const TestImage mask(OVRA_IMAGE_U8, pattern->width, pattern->height);
  Must(ovraLearnGeometricPattern3(pattern, {1, 2}, 3, nullptr, &options, mask, nullptr));
  return pattern;
}

Specimens EdgePointTemplates() {
  // Two images for two learning functions: the older one gets its template below, the newer one
  // already has it and gets stored options as well. Both go through the same match.
  const TestImage older = SmallBracket(), newer = WithEdgePoints(SmallBracket());
  const GHTAdvancedLearnOptions_struct options{100, 110, -6, 6, 0};
  Must(ovraLearnGeometricPattern2(older, {}, 0, nullptr, &options, nullptr));
  const OptionList stored{{13, 5}, {14, 1}, {15, 20}, {22, 2}, {23, 1}, {26, 14}, {28, 1}};
  Must(ovraSetAdvancedGeometricPatternOptions(newer, stored.data(), stored.size()));
  const auto match = [picture = BracketToFind()](GRImage_struct* learnt) {
    const TestImage scene = picture;
    uint64_t count;
    // The match result is released at once, and its success is kept, because the defect map has to
    // come next whatever the outcome was.
    const bool matched = Succeeded(ovraMatchGeometricPattern4(
        scene, learnt, nullptr, &kGeometricSearch, nullptr, nullptr, &count));
    // The outcome is dropped on purpose: the call still has to survive a damaged template, but it
    // does not decide whether the specimen is usable.
    MapsDefects(scene);
    return All({matched && count > 0, Succeeded(ovraGetGeometricPatternTemplateInformation(
                                          learnt, TestImage(), nullptr))});
  };
  return OnImages({older, newer}, match);
}

Specimens Contours() {
  std::vector<TestImage> images(5);
  // Five separate images, since each gets a different fit below and the fit is part of what is
  // stored.
  for (TestImage& image : images) image = WithContour(SmallBracket());
  Must(ovraContourFitLine(images[0], 3));
  Must(ovraContourFitCircle(images[1], 3, 0));
  Must(ovraContourFitEllipse(images[2], 3, 0));
  Must(ovraContourFitPolynomial(images[3], 3));
  Must(ovraContourFitSpline(images[4], 3, 8));
  const auto measure = [other = WithContour(SmallBracket())](GRImage_struct* learnt) {
    const ContourOverlaySettings_struct drawn{1, {}, 1, 0};
    // The learnt contour is compared with itself and with a sound one. The overlay draws on a
    // copy, so `other` stays the same for the next mutation. The circle fit comes last because it
    // writes a new fit to the learnt image, as the preparation above does.
    return All({Succeeded(ovraContourInfo(learnt)),
                Succeeded(ovraContourComputeDistances(learnt, learnt, nullptr, 0)),
                Succeeded(ovraContourComputeDistances(other, learnt, nullptr, 3)),
                Succeeded(ovraContourOverlay(TestImage(other), learnt, &drawn, &drawn, "")),
                Succeeded(ovraContourComputeCurvature(learnt, 5)),
                Succeeded(ovraContourFitCircle(learnt, 3, 0))});
  };
  return OnImages(images, measure);
}

// ContourMaster passes the count of 2 by hand, so an entry added here must be counted there too.
const OptionList kFewLearntAngles{{11, -10}, {12, 10}};

TestImage ContourMaster() {
  // The contour must be extracted first, since both the setup and the learning work on the contour
  // that the image carries. The setup is a temporary that lives until the learning call has
  // returned.
  TestImage master = WithContour(SmallBracket());
  Must(ovraContourLearn(
      master, Owned(ovraContourSetupLearnPattern(master, kFewLearntAngles.data(), 2)).get(),
      nullptr));
  return master;
}

Specimens ContourTemplates() {
  const ContourMatchMode unturned{};
  // A shared pointer, because std::function needs a lambda that can be copied. The setup stays
  // sound; it is the learnt contour that gets damaged.
  const std::shared_ptr setup =
      Owned(ovraContourSetupMatchPattern(&unturned, 1, nullptr, 1, nullptr, 0));
  const AdvancedSetupDataOption_struct fitting{25, 2};
  // This adds to the setup made above, so it has to happen before the lambda below first uses it.
  Must(ovraContourAdvancedSetupMatchPattern(setup.get(), &fitting, 1));
  return OnImages({ContourMaster()},
                  [=, part = WithContour(BracketToFind())](GRImage_struct* learnt) {
                    return Succeeded(ovraContourComputeDistances(part, learnt, setup.get(), 0));
                  });
}

TestImage WithFeatures(TestImage pattern) {
  Must(ovraLearnGeometricPattern(pattern, {1, 2}, nullptr, nullptr, nullptr));
  return pattern;
}

Specimens FeatureTemplates() {
  // The scene comes first so that bind_front can fix it, which also stores a copy of it in the
  // specimen.
  const auto match = [](const TestImage& scene, GRImage_struct* learnt) {
    const GeometricMatchOptions_struct search{7, 1, nullptr, 0, 80, 120, 0, 50, 1, 300};
    int32_t count;
    // The count serves both calls in turn. The check against zero comes after the match has
    // overwritten the number of features.
    return All({Succeeded(ovraGetGeometricTemplateFeatureInfo(learnt, &count)),
                Succeeded(ovraMatchGeometricPattern2(scene, learnt, nullptr, &search, nullptr,
                                                     nullptr, &count)) &&
                    count > 0});
  };
  Specimens specimens;
  AddImage(specimens, WithFeatures(Plate(0)), std::bind_front(match, Plate(4)));
  // The bracket sits 2 to the right and 1 lower in the larger scene, so the match has to find a
  // real shift.
  AddImage(specimens, WithFeatures(BracketScene(56, 46, {{{28, 23}, 0, 0.28}})),
           std::bind_front(match, BracketScene(60, 50, {{{30, 24}, 0, 0.28}})));
  return specimens;
}

Specimens TemplateSets() {
  const TestImage plate = WithFeatures(Plate(0));
  const TestImage disc = WithFeatures(PartImage(30, 30, DiscOutline{{15, 15}, 10}));
  GRImage_struct* const images[] = {plate, disc};
  const char* const labels[] = {"plate", "disc"};
  // The set is built from two learnt templates and then exists apart from the images. It is stored
  // in a file of its own, not as an object on an image, hence InFile rather than AddImage.
  const auto set = Owned(ovraLearnMultipleGeometricPatterns(images, 2, labels));
  Must(ovraWriteMultipleGeometricPatternFile(set.get(), ScratchFile(), "parts"));
  return {InFile([scene = Plate(4)](const char* path) {
    char description[256];
    int32_t count;
    // The loaded set is owned, so it is released on each way out, including after a failed match.
    const auto read = Owned(ovraReadMultipleGeometricPatternFile(path, description));
    return read &&
           Succeeded(ovraMatchMultipleGeometricPatterns(scene, read.get(), nullptr, &count)) &&
           count > 0;
  })};
}

// ---- Calibrations, flat fields and stereo ----

// What only some kinds can do does not count as a failure.
bool UsesCalibration(GRImage_struct* image) {
  // Besides ordinary pixels there are fractional coordinates and a point far outside the image,
  // for which a calibration has to extrapolate.
  const PointFloat points[] = {{0, 0}, {5, 7}, {41.5, 30}, {79, 59}, {-20, 300}};
  const bool converts = All({Succeeded(ovraTransformPixelToRealWorld(image, points, 5)),
                             Succeeded(ovraTransformRealWorldToPixel(image, points, 5))});
  // These three calls run for what they do with damaged data; their outcome is ignored.
  Succeeded(ovraCalibrationGetCameraParameters(image));
  ovraCalibrationGetThumbnailImage(image, TestImage(), 0, 0);
  Succeeded(ovraCalibrationGetCalibrationInfo(image, false));
  return converts;
}

bool MapsCalibration(GRImage_struct* image) {
  // It may be a small part of a large image, whose maps rightly take long.
  const auto calibration = Calibration::GetAnyCalibrationData(image);
  // The product is formed as double, since a damaged width and height could overflow an int.
  // Without a calibration it is 0 and the calls below still run.
  const double pixels =
      calibration ? double(calibration->grid.width) * calibration->grid.height : 0;
  // A grid of 400 by 300 has 120,000 pixels and is passed over as usable to save time. One of
  // 10,000 by 10,000 is above the upper limit and goes on to the calls below.
  if (pixels > 1e5 && pixels < 7e7) return true;

  const CoordinateSystem system{{9, 8}, 30, 1};
  const TestImage corrected;
  // The corrected image is used as well, because its calibration derives from the damaged one. A
  // failed correction is acceptable here.
  if (ovraCorrectCalibratedImage(corrected, image, {0}, 1, nullptr)) UsesCalibration(corrected);
  Succeeded(ovraGetCalibrationInfo3(image, true));
  // If the axes cannot be set in one way, the other call is tried. The conversions below then run
  // under the new axes when one of the two succeeded.
  if (!ovraCalibrationSetAxisInfo(image, &system)) ovraSetCoordinateSystem(image, &system);
  return UsesCalibration(image);
}

// Other subsystems measure under it, and a lens goes on learning.
bool BuildsOnCalibration(GRImage_struct* image) {
  // A ring of eight pixels with a hole, so that the area and the area of the hull differ.
  const TestImage particles = WithBorder(Drawn({".....", ".111.", ".1.1.", ".111.", "....."}));
  const uint32_t measurements[] = {OVRA_PARTICLE_AREA, OVRA_PARTICLE_HULL_AREA,
                                   OVRA_PARTICLE_AREA_BY_PERIMETER};
  int32_t count;
  // The steps depend on each other: the particles need the calibration first and have to be
  // counted before they are measured, so && ends the chain at the first failure.
  const bool measured =
      ovraCopyCalibrationInfo2(particles, image, {30, 20}) &&
      ovraCountParticles(particles, true, &count) &&
      Succeeded(ovraMeasureParticles(particles, OVRA_PARTICLE_UNITS_CALIBRATED, measurements, 3));
  // The view is made once and shared by all mutations, as drawing it anew for each would cost time
  // without testing more.
  static SceneView view(kSmallTarget);
  // Learning comes after the measuring because it writes to the same image that holds the damaged
  // calibration. Its outcome does not count.
  Succeeded(ovraLearnCameraModel2(image, image, view.points(), nullptr, 1));
  return measured;
}

Specimens Calibrations(bool models, bool (*use)(GRImage_struct*)) {
  Specimens specimens;
  for (const TestImage& image : AllCalibrationKinds()) {
    // This splits the kinds between the first and the model calibrations in kKinds. The pointer is
    // not checked, so each image from AllCalibrationKinds must carry a calibration.
    if (models == Calibration::GetAnyCalibrationData(image)->modelBased)
      AddImage(specimens, image, use);
  }
  return specimens;
}

Specimens FlatFields() {
  Specimens specimens;
  for (const int byRow : {0, 1}) {
    const TestImage flat = Waves<PixelU16>(7, 5), dark(OVRA_IMAGE_U16, 7, 5);
    // The same function prepares the specimen and later uses it. It owns its images, as it
    // outlives the loop.
    const auto correct = [=, scene = RandomImage<PixelU16>(7, 5)](GRImage_struct* field) {
      const FlatFieldCorrectionOptions options{1, byRow, 1};
      return ovraFlatFieldCorrection(scene, TestImage(OVRA_IMAGE_U16), field, dark, nullptr,
                                     &options);
    };
    // The correction itself leaves the learnt object on the flat image; nothing else here attaches
    // one. It must therefore run before AddImage.
    Must(correct(flat));
    AddImage(specimens, flat, correct);
  }
  return specimens;
}

Specimens StereoSessions() {
  const StereoScene scene{.width = 32, .height = 24};
  const TestImage left = scene.Learnt(0), right = scene.Learnt(1);
  const auto measure = [picture = Steps(32, 24)](const char* path) {
    char description[1];
    const StereoSession session(ovra3DLumenoReadBincocularStereoFile(nullptr, path, description));
    // A refused file ends here as unusable, before the session is handed to the calls below.
    if (!session) return false;
    const StereoOptions options(16);
    const StereoDepthRange range{-1, -1};
    // Three images of their own for the three coordinates; y and z start as copies of x.
    const TestImage disparity(OVRA_IMAGE_I16), x(OVRA_IMAGE_FLOAT), y = x, z = x;
    // The depth planes are computed from the disparity, so they follow && and not a comma. The
    // same picture serves as left and right.
    return All(
        {Succeeded(ovraLumeno3DBincocularGetCalibrationInfo(session.get(), AutoROI(), AutoROI())),
         ovraLumeno3DBinocularStereoCorrespondenceUsingBM2(picture, picture, disparity, nullptr,
                                                           session.get(), 0, &options.prefilter,
                                                           &options.blocks, &options.filter, 0) &&
             ovraLumeno3DBincocularStereoGetDepthPlanes(disparity, x, y, z, session.get(), 0, -16,
                                                        &range)});
  };
  Specimens specimens;
  // The first element names the type so that the compiler can tell what the list holds; the other
  // two follow from it.
  for (const StereoLearnOptions_struct options :
       {StereoLearnOptions_struct{0, 0, 0}, {1, 1, 1}, {0, 1, 0}}) {
    // Each session is written and taken up by InFile within one turn of the loop, before the next
    // one overwrites the scratch file.
    Must(ovra3DLumenoWriteBincocularStereoFile(LearntSession(left, right, options).get(),
                                               ScratchFile(), 0, ""));
    specimens.push_back(InFile(measure));
  }
  return specimens;
}

// ---- Classifiers, character sets and tracking ----

// Whole and classify-only. A whole one also has its samples changed and is trained again.
void AddClassifier(Specimens& specimens, const OwnedSession& session,
                   std::function<bool(const OwnedSession&)> train,
                   std::function<bool(ClassificationSessionHandle*)> classify) {
  // Training must come before writing, or there would be no trained engine in the file to damage.
  Must(train(session));
  for (const uint32_t mode : {OVRA_CLASSIFIER_WRITE_ALL, OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY}) {
    Must(ovraWriteClassifierFile(session.get(), ScratchFile(), mode, "parts"));
    specimens.push_back(InFile([=](const char* path) {
      char description[256];
      const OwnedSession read(ovraReadClassifierFile(nullptr, path, OVRA_CLASSIFIER_READ_ALL,
                                                     nullptr, nullptr, description));
      if (!read) return false;
      // A file for classifying alone brings no samples, so the steps below, which inspect, delete
      // and retrain, do not apply to it.
      if (mode == OVRA_CLASSIFIER_WRITE_CLASSIFY_ONLY) return classify(read.get());
      // The order matters: classify and inspect what was loaded, then read the samples into the
      // same session, delete the first one and train again. A failed step does not stop those
      // after it, except that the last classification needs a successful training.
      return All({classify(read.get()), Succeeded(ovraGetClassifierAccuracy(read.get())),
                  Succeeded(ovraGetClassifierSampleInfo(read.get(), 0, nullptr)),
                  ovraReadClassifierFile(read.get(), path, OVRA_CLASSIFIER_READ_SAMPLES, nullptr,
                                         nullptr, nullptr) != nullptr,
                  ovraDeleteClassifierSample(read.get(), 0) != 0,
                  train(read) && classify(read.get())});
    }));
  }
}

// 0 to 2 are the nearest-neighbour methods and 3 to 5 the machines.
bool Train(uint32_t engine, const OwnedSession& session) {
  // Engines 3 to 5 become the model types 0 to 2. For 0 to 2 the unsigned difference wraps, but
  // then the model is not used.
  SVMModelOptions_struct model = SVMModelOf(engine - 3);
  // A hundredth of the usual limit, as damaged samples may keep the solver from converging and
  // would hold up the test.
  model.iterationSetting = 1000;
  // For the neighbours the number picks both the method and the metric, so 0 to 2 cover three
  // pairs rather than nine combinations.
  return engine < 3 ? bool(TrainNeighbours(session, {engine, engine, 3}))
                    : bool(TrainMachine(session, model));
}

Specimens CustomClassifiers() {
  using Labels = std::vector<std::string>;
  Specimens specimens;
  for (uint32_t engine = 0; engine < 6; ++engine) {
    // Engine 5 has the model type 2 and is trained on a single class. The other engines get three
    // samples of each of the three labels, nine in all.
    const Labels labels = engine == 5 ? Labels{"a"} : Labels{"a", "b", "c"};
    AddClassifier(specimens, CustomSessionOf(Clouds(labels, 9, 2)), std::bind_front(Train, engine),
                  [](ClassificationSessionHandle* session) {
                    // Three numbers, to agree with the default feature count in Clouds.
                    const double features[] = {1, 2, 0};
                    return Succeeded(ovraAdvanceClassify(nullptr, session, nullptr, features, 3));
                  });
  }
  return specimens;
}

// `picture` gives the sample of class 0 or 1.
Specimens ImageClassifiers(
    uint32_t type, TestImage (*picture)(int),
    std::function<void(ClassificationSessionHandle*, uint32_t engine)> setOptions,
    std::function<bool(const TestImage&, ClassificationSessionHandle*)> classify) {
  Specimens specimens;
  // Two neighbour methods and one machine; CustomClassifiers already covers the other engines, and
  // feature extraction makes these slower.
  for (const uint32_t engine : {0, 2, 3}) {
    const OwnedSession session(ovraCreateClassifier(type));
    // The options are set before the first sample is added, so that both samples and the later
    // training fall under the same ones.
    setOptions(session.get(), engine);
    // Picture 0 is labelled "texture" and picture 1 "defect". The second is also the one that the
    // specimens classify later.
    for (const int i : {0, 1}) {
      Must(ovraAddClassifierSample(picture(i), session.get(), nullptr, i ? "defect" : "texture",
                                   nullptr, 0));
    }
    AddClassifier(specimens, session, std::bind_front(Train, engine),
                  std::bind_front(classify, picture(1)));
  }
  return specimens;
}

bool Classifies(const TestImage& image, ClassificationSessionHandle* session) {
  return Succeeded(ovraClassify(image, session, nullptr, nullptr, 0));
}

Specimens ParticleClassifiers() {
  // Shape 0 is the bar and shape 2 the disc, both 16 pixels wide images with the same noise seed.
  return ImageClassifiers(
      OVRA_CLASSIFIER_PARTICLE, [](int i) { return SilhouetteImage(2 * i, 16, 1.2, 10, 1); },
      [](ClassificationSessionHandle* session, uint32_t engine) {
        // The engines 0, 2 and 3 give 0, 1 and 2 in the first field by integer division, since 4 /
        // 3 is 1. Three specimens thus cover three settings.
        const ParticleBinarizationRecord2_struct options{
            engine * 2 / 3, {128, 255}, {0, 0, 0, 255}, {0, 0, 15, 15, 0.2}, 0, engine == 0};
        Must(ovraSetParticleClassifierOptions2(session, &options, nullptr));
      },
      Classifies);
}

Specimens ColourClassifiers() {
  return ImageClassifiers(
      OVRA_CLASSIFIER_COLOR, [](int i) { return InRedOnGreen(Waves<PixelU8>(6, 5, i)); },
      [](ClassificationSessionHandle* session, uint32_t engine) {
        // The engines 0, 2 and 3 give 0, 2 and 0 in the first field, and the second field is true
        // for engine 0 alone. The three combinations differ.
        const ColorClassifierOptions_struct options{engine % 3, engine == 0, 1};
        Must(ovraSetColorClassifierOptions(session, &options));
      },
      [](const TestImage& image, ClassificationSessionHandle* session) {
        const ColorSegmentationOptions_struct options{2, 2, 3, 0, 100, 0};
        // Segmentation uses the session on a whole image, in addition to the classification of
        // that image as one sample.
        return All({Classifies(image, session),
                    Succeeded(ovraSupervisedColorSegmentation(session, TestImage(), image, nullptr,
                                                              nullptr, 0, 0, 0, &options))});
      });
}

Specimens TextureClassifiers() {
  return ImageClassifiers(
      OVRA_CLASSIFIER_TEXTURE_DEFECT, [](int i) { return Waves<PixelU8>(12, 6, 1 + 3 * i); },
      [](ClassificationSessionHandle* session, uint32_t) {
        // The engine is ignored: all three sessions get the same windows and features and differ
        // in their training alone.
        WindowOptions_struct windows{6, 6, 0};
        WaveletOptions_struct wavelets{13, 50};
        CooccurrenceOptions_struct pairs{4, 1, 1};
        Must(ovraClassificationTextureDefectOptions(session, &windows, &wavelets, nullptr, nullptr,
                                                    &pairs, true));
      },
      [](const TestImage& image, ClassificationSessionHandle* session) {
        // Detection takes the place of the plain classification that the particle classifiers use,
        // and goes through the image window by window.
        return ovraDetectTextureDefect(session, TestImage(), image, nullptr, 0, 3, 1, 0);
      });
}

Specimens CharacterSets() {
  // The drawn print is shared by the closures of all three specimens and lives as long as the last
  // of them.
  const std::shared_ptr<const PrintPicture> print(new PrintPicture(DrawPrint({"7K"})));
  Specimens specimens;
  for (const uint32_t variant : {0, 1, 2}) {
    TextReader reader;
    // The variant sets three things at once: the feature mode in each case, reading of lines for 1
    // and the shortest cut for 2.
    reader.read->featureMode = variant;
    reader.spacing.readLines = variant == 1;
    reader.spacing.shortestCut = variant == 2;
    Must(reader.Train(*print, "7K"));
    // The marks are set after training, when there are characters to mark, and before writing, so
    // that the file contains them.
    reader.MarkAllAsReferences();
    Must(ovraWriteOCRFile2(ScratchFile(), reader.set.get(), "lot", reader.read.get(),
                           &reader.threshold, &reader.spacing));
    specimens.push_back(InFile([print](const char* path) {
      TextReader read;
      OcrText description;
      // The file fills the character set and also the reading, threshold and spacing options. The
      // calls below therefore run under damaged settings too. Training comes last, as it changes
      // the set.
      return ovraReadOCRFile2(path, read.set.get(), description, read.read.get(), &read.threshold,
                              &read.spacing) &&
             All({bool(read.Read(print->image, print->region)),
                  !read.Verify(print->image, print->region, "7K").empty(),
                  Succeeded(ovraGetCharInfo2(read.set.get(), 1)), read.Train(*print, "7K")});
    }));
  }
  return specimens;
}

Specimens TrackingSessions() {
  const FilmEllipse object{{15, 14}, 11, 11};
  const TestImage grey(OVRA_IMAGE_U8, 32, 30);
  object.Paint<PixelU8>(grey, 200);
  Specimens specimens;
  for (const uint32_t algorithm : {OVRA_TRACK_MEAN_SHIFT, OVRA_TRACK_EXTENDED_MEAN_SHIFT}) {
    // Two algorithms with a grey and a coloured frame make four sessions.
    for (const TestImage& frame : {grey, InRedOnGreen(grey)}) {
      const TestTracker tracker(algorithm);
      ThrowIfError(tracker.Add(frame, object.Box(), "part"));
      // This swaps the two algorithms, which requires their constants to be 0 and 1. The object of
      // a grey session was thus added under one algorithm and is stored under the other.
      if (frame->type == OVRA_IMAGE_U8) ThrowIfError(tracker.Choose(1 - algorithm));
      Must(ovraObjectTrackingWriteSessionInfoToFile(tracker, ScratchFile(), "line"));
      specimens.push_back(InFile([=](const char* path) {
        const TestTracker read;
        // It starts as null, and Succeeded below releases what the call put there.
        char* info = nullptr;
        uint32_t length, running, count;
        // After loading, the damaged object is tracked, a second one is added to the session and
        // both are tracked again. The frame is the one that the session was learnt from.
        return ovraObjectTrackingReadSessionInfoFromFile(read, path, &info, &length, &running,
                                                         &count) &&
               All({Succeeded(info), Succeeded(ovraObjectTrackingTrackObjects(read, frame, 0)),
                    read.Add(frame, object.Box()) == kSuccess,
                    Succeeded(ovraObjectTrackingTrackObjects(read, frame, 500))});
      }));
    }
  }
  return specimens;
}

// ---- Setup strings ----

using SetupCall = std::function<void(GWHandle setup, GW_Error_struct* error)>;

// Just `use` is kept in the specimen; `write` runs once, before this function returns. So `write`
// may refer to locals of the caller, while `use` must own copies.
Specimen InSetup(const SetupCall& write, const SetupCall& use) {
  const HostArray<uint8_t> setup;
  HostError error;
  write(setup, &error);
  // An error while writing the setup throws here, before any damage is done, and shows up as a
  // failed preparation.
  ThrowIfError(error.Take());
  return {Mutator(setup.elements()), [use](const Bytes& bytes) {
            HostError outcome;
            // Each call gets a new array from the mutated bytes, which lives until `use` returns.
            // The outcome is judged by the error code alone; no match has to be found.
            use(HostArray<uint8_t>(bytes), &outcome);
            return outcome.Take() == kSuccess;
          }};
}

// The type of `match` is taken from one of the functions, so others can be passed only if their
// signature is the same. The images are held by value.
SetupCall PatternSearch(decltype(&GW_MatchPattern) match, TestImage scene, TestImage pattern) {
  return [=](GWHandle setup, GW_Error_struct* error) {
    int32_t count;
    match(scene.ref(), HostArray<int32_t>(), pattern.ref(), setup, 1, 300, nullptr, &count, error);
  };
}

Specimens PatternSetups() {
  // Two grey patterns, as the older and the newer learning function each need one of their own for
  // the matching call that belongs to it.
  const TestImage first = Steps(20, 20), second = Steps(14, 13), scene = Steps(24, 22);
  const TestImage colour = ColouredSteps(16, 16);
  Must(ovraLearnPattern(first, 0));
  Must(ovraLearnPattern2(second, 0, nullptr));
  Must(ovraLearnColorPattern(colour, nullptr));
  const HostArray<RotationAngleRange> angles{kFewDegrees};
  const auto learning = [](decltype(&GW_LearnPattern) learn, const TestImage& image) {
    return [=](GWHandle setup, GW_Error_struct* error) {
      // The learning writes to a copy, so one mutation does not leave its template to the next.
      learn(TestImage(image).ref(), setup, error);
    };
  };
  Specimens specimens;
  // The setups below capture the angles and the loop variable by reference, which is fine because
  // InSetup calls `write` at once.
  const auto add = [&](const SetupCall& write, const SetupCall& use) {
    specimens.push_back(InSetup(write, use));
  };
  add([](auto setup, auto error) { GW_SetupLearnPattern(setup, 1, error); },
      learning(GW_LearnPattern, first));
  add([](auto setup, auto error) { GW_SetupLearnPattern2(setup, 1, error); },
      learning(GW_LearnPattern2, second));
  add(
      [](auto setup, auto error) {
        // One row of 58 equal weights, which add up to 1.
        const HostArray2D<double> ignored(1, 58, std::vector(58, 1 / 58.0));
        GW_SetupLearnColorPattern(setup, 1, 1, 0, ignored, 80, error);
      },
      learning(GW_LearnColorPattern, colour));
  add([&](auto setup,
          auto error) { GW_SetupMatchColorPattern(setup, 0, 0, 0, 2, 1, 0, 500, angles, error); },
      PatternSearch(GW_MatchColorPattern, ColouredSteps(24, 22), colour));
  // Both matching functions with and without turning, which makes four of the eight specimens.
  for (const uint32_t turned : {0, 1}) {
    add([&](auto setup, auto error) { GW_SetupMatchPattern(setup, turned, 5, 1, angles, error); },
        PatternSearch(GW_MatchPattern, scene, first));
    add([&](auto setup, auto error) { GW_SetupMatchPattern2(setup, turned, 5, 1, angles, error); },
        PatternSearch(GW_MatchPattern2, scene, second));
  }
  return specimens;
}

Specimens GeometricSetups() {
  // Static, because bind_front keeps the address of the curves and the lambdas use both constants
  // without capturing them.
  static constexpr CurveOptions kCurves{0, 75, 1, 25, 15, 15, 10, 0, 0};
  static constexpr PointFloat kOrigin{};
  const auto matching = [](decltype(&GW_SetupMatchGeometricPattern) write) {
    return [=](GWHandle setup, GW_Error_struct* error) {
      const SearchStrategyFlags flags{1, 0, 1, {}, 0};
      write(&flags, 1, &kCurves, 0, setup, HostArray<MatchRangeEntry>{{OVRA_RANGE_ANGLE, 0, 6}},
            error);
    };
  };
  // The scene and the pattern are stored in the closure, and the template on the pattern stays
  // sound: here the search setup is what gets damaged.
  const auto search = [](decltype(&GW_MatchGeometricPattern_v2) match, TestImage scene,
                         TestImage pattern) {
    return [=](GWHandle setup, GW_Error_struct* error) {
      uint32_t count;
      match(scene.ref(), pattern.ref(), setup, 1, 500, nullptr, &count, nullptr, nullptr, error);
    };
  };
  return {
      InSetup(std::bind_front(GW_SetupLearnGeometricPattern, &kCurves),
              [plate = Plate(0)](GWHandle setup, GW_Error_struct* error) {
                GW_GRImage_struct none{};
                GW_LearnGeometricPattern(plate.ref(), setup, &none, &kOrigin, error);
              }),
      InSetup(
          [](GWHandle setup, GW_Error_struct* error) {
            // The plain setup has to be written first, as the advanced call adds its angles to
            // that same handle.
            GW_SetupLearnGeometricPattern_v2(&kCurves, setup, error);
            GW_AdvancedSetupLearnGeometricPattern_v2(setup, HostArray(kFewLearntAngles), error);
          },
          [bracket = SmallBracket()](GWHandle setup, GW_Error_struct* error) {
            GW_GRImage_struct none{};
            GW_LearnGeometricPattern_v2(bracket.ref(), setup, &none, &kOrigin, 0, error);
          }),
      InSetup(matching(GW_SetupMatchGeometricPattern),
              search(GW_MatchGeometricPattern_v2, Plate(4), WithFeatures(Plate(0)))),
      InSetup(matching(GW_SetupMatchGeometricPattern_v2),
              search(GW_MatchGeometricPattern_v3, BracketToFind(), WithEdgePoints(SmallBracket()))),
      InSetup(matching(GW_SetupMatchGeometricPattern_v2),
              [master = ContourMaster(), part = WithContour(BracketToFind())](
                  GWHandle setup, GW_Error_struct* error) {
                // A setup written for geometric matching is used here for the distances between
                // contours, a second consumer of the same bytes.
                GW_ComputeDistances(part.ref(), master.ref(), setup, 0, HostArray<LineSegment>(),
                                    nullptr, error);
              })};
}

// ---- The test ----

struct Kind {
  const char* name;
  long mutations;  // in a round; fewer of those that are slow to use
  // A plain function pointer, so the lambdas in the table must not capture. The objects are learnt
  // when the test runs, where an exception becomes a test failure, and not while the program
  // starts.
  Specimens (*make)();
};
// GoogleTest finds this by argument lookup and uses the printed text as the name of the test. The
// names must therefore be unique and consist of letters and digits.
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

// The mutations of a round are shared out among the specimens of a kind, so one with many
// specimens damages each of them less often.
constexpr Kind kKinds[] = {
    {"FirstShiftedPattern", 15, [] { return FirstPatterns(OVRA_MATCH_SHIFTED); }},
    {"FirstTurnedPattern", 15, [] { return FirstPatterns(OVRA_MATCH_TURNED); }},
    {"SampledPattern", 100, SampledPatterns},
    {"GreyValuePattern", 100, [] { return PyramidPatterns(OVRA_LEARN_GREY_VALUES); }},
    {"GradientPattern", 100, [] { return PyramidPatterns(OVRA_LEARN_GRADIENTS); }},
    {"ColourPattern", 15, ColourPatterns},
    {"GoldenTemplate", 100, GoldenTemplates},
    {"EdgePointTemplate", 120, EdgePointTemplates},
    {"Contour", 100, Contours},
    {"ContourTemplate", 60, ContourTemplates},
    {"FeatureTemplate", 50, FeatureTemplates},
    {"TemplateSet", 30, TemplateSets},
    {"FirstCalibration", 100, [] { return Calibrations(false, UsesCalibration); }},
    {"FirstCalibrationMaps", 100, [] { return Calibrations(false, MapsCalibration); }},
    {"ModelCalibration", 100, [] { return Calibrations(true, UsesCalibration); }},
    {"ModelCalibrationMaps", 70, [] { return Calibrations(true, MapsCalibration); }},
    {"FirstCalibrationBuiltOn", 30, [] { return Calibrations(false, BuildsOnCalibration); }},
    {"ModelCalibrationBuiltOn", 50, [] { return Calibrations(true, BuildsOnCalibration); }},
    {"FlatField", 50, FlatFields},
    {"StereoSession", 50, StereoSessions},
    {"CustomClassifier", 150, CustomClassifiers},
    {"ParticleClassifier", 100, ParticleClassifiers},
    {"ColourClassifier", 50, ColourClassifiers},
    {"TextureClassifier", 80, TextureClassifiers},
    {"CharacterSet", 25, CharacterSets},
    {"TrackingSession", 80, TrackingSessions},
    {"PatternSetup", 40, PatternSetups},
    {"GeometricSetup", 100, GeometricSetups},
};

// Text that is not a number reads as 0. For the rounds that means no mutation at all, and the test
// then fails because nothing was usable.
long Setting(const char* name, long otherwise) {
  const char* text = std::getenv(name);
  return text ? std::atol(text) : otherwise;
}

using DamagedObject = testing::TestWithParam<Kind>;

TEST_P(DamagedObject, GivesACodeOrAResult) {
  const ScopedCores cores(1);
  const auto& [name, mutations, make] = GetParam();
  Specimens specimens;
  ASSERT_EQ(StatusOf([&] { specimens = make(); }), kSuccess) << FailedFunction();
  // The sound bytes must load and work first. Otherwise a refusal later on could come from a
  // broken preparation and would say nothing about the damage.
  for (const Specimen& specimen : specimens)
    ASSERT_TRUE(specimen.use(specimen.stored.sound()))
        << "specimen " << &specimen - specimens.data() << ": " << ovraGetLastError();

  const long from = Setting("ZR_DAMAGE_FROM", 0);
  // A kind with 15 mutations and 500 rounds runs 7,500 of them, counted from the starting number.
  const long count = mutations * Setting("ZR_DAMAGE_ROUNDS", 1);
  long usable = 0;
  // This measures processor time, not time on the clock.
  const std::clock_t start = std::clock();
  for (long mutation = from; mutation < from + count; ++mutation) {
    // It is made before the object is touched and lasts until the end of the turn, so it covers
    // the damaging, the loading and the use of this one mutation.
    const Watch watch(name, mutation);
    // The number decides the specimen as well as the damage, which makes a single mutation
    // repeatable: with four specimens, 1234 goes to index 2. Adding or reordering specimens gives
    // old numbers another meaning. The list must not be empty.
    Specimen& specimen = specimens[mutation % specimens.size()];
    // A refusal is a proper answer and merely goes uncounted. The false result never fails the
    // test by itself.
    usable += specimen.use(specimen.stored.Damaged(mutation));
  }
  std::printf("%s: %ld mutations, %ld of them usable, %.2f s\n", name, count, usable,
              double(std::clock() - start) / CLOCKS_PER_SEC);
  EXPECT_GT(usable, 0) << "the damage does not get past the loader";
}

// The prefix is left empty, so the tests are listed under the suite name and the name of the kind.
INSTANTIATE_TEST_SUITE_P(, DamagedObject, testing::ValuesIn(kKinds),
                         testing::PrintToStringParamName());

}  // namespace
