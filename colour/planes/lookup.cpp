/*
 * Gives the planes of a colour image new values, from tables, by equalisation or by brightness,
 * contrast and gamma. The table paths meet in ColorLookupImpl, which checks types, shapes the
 * destination and copies where needed before MapPlanes converts, maps and converts back runs of
 * pixels in parallel. Equalisation instead extracts planes into U8 images, works on those and puts
 * them back.
 */
#include "colour/planes/lookup.h"

#include "colour/planes/selection.h"
#include "frame/parallel.h"
#include "operators/levels/equalize.h"
#include "operators/statistics/histogram.h"
#include "platform/services/images/colour_planes.h"
#include "platform/services/images/rows.h"
#include "platform/services/images/scratch_image.h"

namespace {

class WordTables {
 public:
  explicit WordTables(const PlaneTables& tables) {
    for (int p = 0; p < 3; ++p) {
      // Entries are cut to their low byte, so 300 gives 44. A short table is filled up with the
      // identity: with 10 entries, 0 to 9 are mapped and 200 stays 200. Shifting here leaves only
      // lookups and ORs for each pixel.
      for (size_t v = 0; v < 256; ++v)
        entries_[p][v] = uint8_t(v < tables[p].size() ? tables[p][v] : v) << PlaneShift(p);
    }
  }
  uint32_t operator()(uint32_t word) const {
    return (word & 0xFF000000) | entries_[0][PlaneOf(word, 0)] | entries_[1][PlaneOf(word, 1)] |
           entries_[2][PlaneOf(word, 2)];
  }

 private:
  uint32_t entries_[3][256];  // each at its plane's place in the word
};

void MapPlanes(const CoveredPixels& covered, const PlaneConverter& converter, const WordTables& map,
               Plane<uint32_t> out) {
  const auto mapRun = [&](const uint32_t* words, int x, int y, int count) {
    uint32_t buffer[PlaneConverter::kRun];
    const uint8_t* chosen = covered.MaskAt(x, y);
    // Runs count from the covered part, but `out` is the whole destination: with `left` at 10, x =
    // 5 lands in column 15.
    uint32_t* target = &out(covered.left + x, covered.top + y);
    uint32_t* mapped = chosen ? buffer : target;
    for (int i = 0; i < count; ++i) mapped[i] = map(words[i]);
    converter.ToPixels(mapped, count);
    const auto pick = [](uint8_t take, uint32_t fresh, uint32_t old) { return take ? fresh : old; };
    // Where the mask is 0 the old target word is kept, so the destination must already hold the
    // source's pixels there; ColorLookupImpl copies them first.
    if (chosen) MapRun(target, count, pick, chosen, mapped, target);
  };
  ParallelRows(
      covered.pixels.height, converter.RowCost(covered.pixels.width),
      [&](int begin, int end) { converter.ForEachRun(covered.pixels, begin, end, mapRun); });
}

}  // namespace

Status ColorLookupImpl(const GRImage_struct* source, GRImage_struct* destination,
                       const GRImage_struct* mask, const PlaneTables& tables, int32_t mode) {
  return StatusOf([&] {
    RequireColour32(source);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    const bool maps = !tables[0].empty() || !tables[1].empty() || !tables[2].empty();
    // With no tables the mode plays no part, so kColourRGB stands in for it.
    const PlaneConverter converter(source, maps ? mode : kColourRGB);
    ThrowUnless(!maps || !mask || mask->type == OVRA_IMAGE_U8, kTypeNotSupported);
    ShapeLike(source, destination);
    const auto out = WritableColourWords(destination);
    // Without a mask MapPlanes writes every pixel, so a copy first would be wasted.
    if (source != destination && (mask || !maps)) CopyRows(ColourWords(source), out);
    if (maps) MapPlanes({source, mask}, converter, WordTables(tables), out);
  });
}

Status ColorEqualizeImpl(const GRImage_struct* source, GRImage_struct* destination,
                         bool allPlanes) {
  return StatusOf([&] {
    RequireColour32(source);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    const int32_t mode = allPlanes ? NativeMode(source) : kColourHSL;
    const AutoGRImage first(OVRA_IMAGE_U8), second(OVRA_IMAGE_U8), third(OVRA_IMAGE_U8);
    GRImage_struct* const planes[] = {allPlanes ? first.get() : nullptr,
                                      allPlanes ? second.get() : nullptr, third};
    ThrowIfError(ExtractColorPlanes(source, planes[0], planes[1], planes[2], mode));
    for (GRImage_struct* plane : planes) {
      if (!plane) continue;
      HistogramReport report;
      // 256 classes over 0 to 255 give each byte value its own class.
      ThrowIfError(ComputeHistogramImpl(plane, nullptr, 256, {0, 255}, report));
      ThrowIfError(EqualizeImpl(plane, nullptr, plane, &report, {0, 255}));
    }
    // Last, as the destination may be the source.
    ThrowIfError(ReplaceColorPlane(source, destination, planes[0], planes[1], planes[2], mode));
  });
}

Status ColorBCGLookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                          GRImage_struct* destination, const BCGParameters& red,
                          const BCGParameters& green, const BCGParameters& blue) {
  if (source->type != OVRA_IMAGE_RGB32) return kTypeNotSupported;
  // PlaneTables holds only spans, so the three tables need names that live through the call.
  const auto reds = BuildBCGTable(red), greens = BuildBCGTable(green), blues = BuildBCGTable(blue);
  return ColorLookupImpl(source, destination, mask, {reds, greens, blues}, kColourRGB);
}
