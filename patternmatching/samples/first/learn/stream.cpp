// The stored form: a fixed part of 1,356,240 bytes, whatever was learnt; the normalised pixels; the
// lists and Fourier tables of the two windows; and at least 1,356,184 zeros.
#include "frame/objects/stored_fields.h"
#include "patternmatching/samples/first/learn/sampled_template.h"
#include "patternmatching/store/extra_info.h"
#include "platform/services/attachments/attachments.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/scratch_image.h"

using namespace PatternMatching;
using namespace PatternMatching::First;

namespace {

constexpr size_t kPadding = 7'312 + 1'348'872;
// The storage has 544 entries, so from here on there is room for 512. A larger offset is refused.
constexpr uint32_t kLastRingOffset = 32;

// Returns the number of stored rows.
int32_t ExchangeHeader(PropertyExchange& exchange, PhaseTables& tables) {
  // While loading, the exchange replaces this size with the stored count. The list itself comes
  // only after the fixed part, so the caller has to hold the count until then.
  EllipseWindow& window = tables.window;
  auto rowCount = int32_t(window.rowStarts.size());
  ExchangeZeros(exchange, 8);
  exchange(window.firstRow, window.spanHeight, window.firstColumn, window.spanWidth,
           window.mirrorShift, rowCount, window.width, window.height, tables.reserved);
  ExchangeZeros(exchange, 24);
  exchange(tables.frequency);
  ExchangeZeros(exchange, 4);
  exchange(tables.largestMagnitude);
  ExchangeAsTheyLie(exchange, tables.reference);
  return rowCount;
}

// A square window has one table. Returns the bytes.
size_t ExchangeTables(PropertyExchange& exchange, FourierPair& tables,
                      const EllipseWindow& window) {
  // The window's width and height must have come through ExchangeHeader before this, since they
  // give the table lengths. A window of 40 by 30 stores 40 and then 30 entries. One of 40 by 40
  // stores 40 just once, and loading copies them so that both directions have a table.
  const size_t start = exchange.Position();
  ExchangeElements(exchange, tables.x, window.width);
  if (window.width != window.height) {
    ExchangeElements(exchange, tables.y, window.height);
  } else if (exchange.IsLoading()) {
    tables.y = tables.x;
  }
  return exchange.Position() - start;
}

void ExchangeWindow(PropertyExchange& exchange, PhaseTables& tables, int32_t rowCount,
                    Status damaged) {
  EllipseWindow& window = tables.window;
  // On loading, these numbers come from the file and serve as lengths below, so a negative one has
  // to be refused before it turns into a huge unsigned size.
  ThrowUnless(rowCount >= 0 && window.width >= 0 && window.height >= 0, damaged);
  ExchangeElements(exchange, window.rowStarts, rowCount);
  ExchangeZeros(exchange, sizeof(int32_t) * rowCount);
  // A row stores its weights from its start up to and including the centre column: with the centre
  // at 20, a start of 5 gives 16 weights. The largest start let through gives none. Beyond it the
  // difference would be negative and spoil the unsigned sum.
  size_t weightCount = 0;
  for (const int32_t start : window.rowStarts) {
    ThrowUnless(start >= 0 && start <= window.centreColumn() + 1, damaged);
    weightCount += window.centreColumn() + 1 - start;
  }
  ExchangeElements(exchange, window.weights, weightCount);
  ExchangeElements(exchange, tables.profiles.x, window.width);
  ExchangeElements(exchange, tables.profiles.y, window.height);
}

void ExchangeSamples(PropertyExchange& exchange, ShiftSampleSet& set) {
  exchange(set.regionCount, set.windowCount, set.edgeCount, set.regionTotal, set.sumOfSquares);
  // The arrays go in full, whatever the counts say, so that what follows stays at a fixed place.
  ExchangeAsTheyLie(exchange, set.windows, set.regionValues, set.values, set.greys, set.points);
  ExchangeZeros(exchange, 4);
}

// The table of the values starts at an offset into its storage. Returns whether that is sound.
bool ExchangeRing(PropertyExchange& exchange, SampleRing& ring) {
  // Saving puts the ring's table at this offset. Loading overwrites both the offset and the
  // storage with what the file holds.
  uint32_t offset = kLastRingOffset;
  std::array<int16_t, 544> storage{};
  std::ranges::copy(RingTableOf(ring), &storage[offset]);
  exchange(ring.gridStep, ring.radius, offset, ring.sumOfSquares, ring.valueRange);
  ExchangeZeros(exchange, 4);
  exchange(storage, ring.centre, ring.points);
  // A bad offset is returned and not thrown, because a template learnt for shifts alone has a ring
  // part too. Exchange throws only if it keeps the rotation data.
  if (offset < 1 || offset > kLastRingOffset) return false;
  if (exchange.IsLoading()) std::copy_n(&storage[offset], kRingSize, ring.values.begin());
  return true;
}

int32_t ExchangeRotatedSets(PropertyExchange& exchange, RotationRingSet& set) {
  exchange(set.regionCount, set.count, set.regionSumOfSquares, set.sumOfSquares);
  ExchangeAsTheyLie(exchange, set.points, set.values, set.regionValues);
  RotatedPhaseTables& tables = set.refinement;
  const int32_t rowCount = ExchangeHeader(exchange, tables.last);
  ExchangeAsTheyLie(exchange, set.harmonicTable, tables.referenceX, tables.referenceY,
                    set.angleReference, set.profile, tables.frequencies, set.harmonic,
                    set.profilePoints, set.profileFactor);
  ExchangeZeros(exchange, 2);
  return rowCount;
}

}  // namespace

void SampledPatternTemplate::Exchange(PropertyExchange& exchange) {
  // Without rotation data a blank set stands in, so that saving writes a fixed part of the same
  // length and loading has somewhere to read it into.
  std::unique_ptr<RotationRingSet> blank = rotation ? nullptr : std::make_unique<RotationRingSet>();
  // The generation is not among the stored fields, so a loaded ring keeps the one given here.
  if (blank) blank->ring = {.gridStep = 3, .generation = Generation::kFirst};
  RotationRingSet& turned = rotation ? *rotation : *blank;
  uint64_t reserved = 0;

  exchange(versionMajor, versionMinor);
  ExchangeZeros(exchange, 4);
  exchange(learnMode);
  ExchangeZeros(exchange, 8);
  exchange(width, height, lineWidth, pixelNormSquared, reserved, greyRange);
  ExchangeZeros(exchange, 4);
  ExchangeSamples(exchange, shift);
  const int32_t shiftRows = ExchangeHeader(exchange, shift.refinement);
  const bool hasRing = ExchangeRing(exchange, turned.ring);
  const int32_t turnedRows = ExchangeRotatedSets(exchange, turned);

  // Neither size may be negative once their product serves as a length.
  ThrowUnless(width >= 0 && height >= 0 && reserved == 0, kPatternBadHeader);
  ExchangeElements(exchange, normalizedPixels, size_t(width) * height);
  ExchangeWindow(exchange, shift.refinement, shiftRows, kPatternBadShiftRefinement);
  ExchangeTables(exchange, shift.refinement.tables, shift.refinement.window);
  ExchangeTables(exchange, shift.refinement.magnitudeTables, shift.refinement.window);
  PhaseTables& last = turned.refinement.last;
  ExchangeWindow(exchange, last, turnedRows, kPatternBadRotationRefinement);
  // The argument is evaluated before the call, so these tables go ahead of the zeros, and the
  // zeros number kPadding plus the bytes that the tables took.
  ExchangeZeros(exchange, kPadding + ExchangeTables(exchange, last.tables, last.window));
  if (!exchange.IsLoading()) return;

  // Validate dereferences the rotation data if the mode includes rotation, so the set has to be
  // moved in first. For other modes it is dropped, with whatever was read into it.
  if (Learns(learnMode, kRotationBit)) rotation = std::move(blank);
  Validate();
  ThrowUnless(hasRing || !rotation, kPatternBadRotationData);
}

namespace PatternMatching::First {

void ExchangeSampledTemplate(PropertyExchange& exchange, SharedTemplate& learnt, int width,
                             int height) {
  // One Exchange serves both directions and so needs a mutable template. Its own assignments to
  // the template happen only while loading.
  if (!exchange.IsLoading()) return exchange(const_cast<SampledPatternTemplate&>(*learnt));
  const auto loaded = std::make_shared<SampledPatternTemplate>();
  exchange(*loaded);
  ThrowUnless(loaded->width == width && loaded->height == height, kPatternBadHeader);
  // The caller's pointer changes only after the checks, so a throw leaves it as it was.
  learnt = loaded;
}

void LoadPatternImpl(GRImage_struct* image, const char* path) {
  AttachmentsOf(image).NoteInfoWritten();  // a failure must not cost the image its templates
  // The file is read into an image of its own, which is swapped in only once its template has been
  // loaded, checked and attached.
  const AutoGRImage read(OVRA_IMAGE_U8, 0, 0, image->border);
  std::vector<uint8_t> bytes;
  ThrowIfError(ReadImageAndDescriptorInfo(path, read, &bytes));
  ThrowUnless(!bytes.empty(), kNoPatternTemplate);
  Lumeno::StrPropertyExchangeLoad exchange(bytes);
  SharedTemplate learnt;
  ExchangeSampledTemplate(exchange, learnt, read->width, read->height);
  AttachSampledPatternTemplate(read, std::move(learnt));
  ThrowIfError(SwapImages(read, image));
  AttachmentsOf(image).NoteInfoMatchesPixels();
}

void SavePatternImpl(const char* path, const GRImage_struct* image) {
  // This throws if there is no template, before anything is written.
  const SharedTemplate learnt = GetFirstGenerationTemplate(image);
  ThrowIfError(WriteImageAndDescriptorInfo(
      path, image, Lumeno::SaveToBytes(const_cast<SampledPatternTemplate&>(*learnt))));
}

}  // namespace PatternMatching::First

Status PatternMatching::ExchangeSampledPatternTemplate(PropertyExchange& exchange,
                                                       Descriptors& parts,
                                                       const GRImage_struct* image) {
  // Thrown failures become the returned status here. Loading without an image fails, since a size
  // of 0 cannot equal a validated one of at least 8. Saving does not use the size.
  return StatusOf([&] {
    ExchangeSampledTemplate(exchange, parts.sampledTemplate, image ? image->width : 0,
                            image ? image->height : 0);
  });
}
