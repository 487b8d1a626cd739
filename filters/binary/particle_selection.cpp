/*
 * Selects whole particles of a U8 image in three steps: label the runs, flag some labels, and
 * erase runs by their flag. Hole filling does the same with the gaps between particles. Labels and
 * flags are complete before the destination is written, because it may be the source.
 */
#include "filters/binary/particle_selection.h"

#include <atomic>

#include "filters/morphology/morphology.h"
#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/labelled_runs.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"

namespace {

using Selection = std::vector<uint8_t>;  // a flag for each label

void CheckSource(const GRImage_struct* source, const GRImage_struct* destination) {
  ThrowUnless(source && destination, kNotAnImage);
  ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
}

// Flags the labels that reach the outermost rows or columns. The labels themselves are the
// indices, hence one flag more than there are particles.
Selection AtEdge(const LabelledRuns& particles, int width) {
  Selection selected(size_t(particles.count()) + 1);
  for (int y = 0; y < particles.height(); ++y) {
    const auto runs = particles.row(y);
    // An empty row has no front or back to look at.
    if (runs.empty()) continue;
    if (y == 0 || y == particles.height() - 1) {
      for (const LabelledRun& run : runs) selected[run.label] = true;
    }
    // Only the first run of a row can begin at column 0, and only the last can end at the width.
    // The flags are combined by or, so that a later row does not undo what an earlier one found.
    selected[runs.front().label] |= runs.front().begin == 0;
    selected[runs.back().label] |= runs.back().end == width;
  }
  return selected;
}

// Flags the labels that have a mark other than 0 somewhere under their runs.
Selection Marked(const LabelledRuns& particles, Plane<const uint8_t> marks) {
  Selection selected(size_t(particles.count()) + 1);
  constexpr size_t kCostOfRun = 64;
  // An average over the rows, which tells ParallelRows how much work each one is.
  const size_t costOfRow = particles.all().size() * kCostOfRun / std::max(particles.height(), 1);
  ParallelRows(particles.height(), costOfRow, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      for (const auto [begin, end, label] : particles.row(y)) {
        const std::atomic_ref isSelected(selected[label]);  // a particle may reach several bands
        // EndOfRun follows the zeros from `begin`. For a run from 4 to 9 with a mark at 6 it stops
        // at 6, short of the end; without marks it reaches 9. Labels already flagged skip the
        // search.
        if (!isSelected && EndOfRun(marks.line(y).first(end), begin, {}) < end) isSelected = true;
      }
    }
  });
  return selected;
}

// Clears the particles whose flag is `removed`.
void Erase(GRImage_struct* image, const LabelledRuns& particles, const Selection& selected,
           bool removed) {
  const auto pixels = WritablePixelsOf<PixelU8>(image);
  ParallelRows(pixels.height, pixels.width, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      for (const auto [begin, end, label] : particles.row(y)) {
        // Flags are exactly 0 or 1, so they compare directly with a bool.
        if (selected[label] == removed) std::fill(&pixels(begin, y), &pixels(end, y), 0);
      }
    }
  });
}

void Copy(const GRImage_struct* source, GRImage_struct* destination) {
  ThrowIfError(CopyAttributes(source, destination));
  ThrowIfError(CopyImagePixels(source, destination));
}

}  // namespace

Status FillHolesImpl(const GRImage_struct* source, GRImage_struct* destination,
                     bool eightConnected) {
  return StatusOf([&] {
    CheckSource(source, destination);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    // Gaps take the opposite connectivity: where particles join diagonally, background must not
    // slip through between them.
    const LabelledRuns gaps(source, !eightConnected, LabelledRuns::kGaps);
    const Selection atEdge = AtEdge(gaps, source->width);
    PrepareDestination(source, destination);
    const uint8_t object = 1;
    // Everything becomes object first, then the gaps that reach the edge are cleared. What remains
    // is the particles and their holes, all 1.
    ThrowIfError(FillImage(destination, &object));
    Erase(destination, gaps, atEdge, /*removed=*/true);
  });
}

Status RejectBorderImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected) {
  return StatusOf([&] {
    CheckSource(source, destination);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowIfError(ClearBorder(source));
    const LabelledRuns particles(source, eightConnected);
    const Selection atEdge = AtEdge(particles, source->width);
    Copy(source, destination);
    Erase(destination, particles, atEdge, /*removed=*/true);
  });
}

Status SizeFilterImpl(GRImage_struct* source, GRImage_struct* destination,
                      const StructuringElement& element, int erosions, bool keepSmall,
                      bool eightConnected) {
  return StatusOf([&] {
    CheckSource(source, destination);
    ThrowUnless(element.reach() <= source->border, kBorderTooSmall);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowIfError(ClearBorder(source));
    // The border has been cleared by now, so this way out changes the source's border too.
    if (!element.HasPositions(3) || erosions < 1) return Copy(source, destination);

    const AutoGRImage cores(OVRA_IMAGE_U8, 0, 0, source->border);
    ThrowIfError(MorphologyImpl(source, cores, element, MorphErosion, erosions));
    // Labelled from the source, not from the eroded cores, so that a particle kept is kept in its
    // full shape.
    const LabelledRuns particles(source, eightConnected);
    const Selection large = Marked(particles, PixelsOf<PixelU8>(cores));
    Copy(source, destination);
    // The flags mark particles with a surviving core. `keepSmall` erases those; otherwise the ones
    // without a flag go.
    Erase(destination, particles, large, /*removed=*/keepSmall);
  });
}
