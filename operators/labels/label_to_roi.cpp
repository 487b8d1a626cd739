/*
 * Traces one region for each wanted label. A single pass over the image gathers the runs of these
 * labels in lists, and each list is then traced by itself, so a label asked for twice reads the
 * same list twice.
 */
#include "operators/labels/label_to_roi.h"

#include <vector>

#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The runs of all wanted labels, from one pass over the image.
template <class T>
class LabelRuns {
 public:
  LabelRuns(Plane<const T> pixels, std::span<const uint32_t> labels) {
    for (const uint32_t label : labels) {
      const size_t value = IndexOf(label);
      // Grows only as far as the largest wanted value: labels 3 and 7 give 8 lists. The pass below
      // skips pixels beyond the end.
      if (value >= lists_.size()) lists_.resize(value + 1);
      lists_[value].wanted = true;
    }
    for (int y = 0; y < pixels.height; ++y) {
      for (int x = 0; x < pixels.width;) {
        const T value = pixels(x, y);
        // Moves x to the end of the run while `first` keeps its start, which is why the loop has
        // no step of its own.
        const int first = std::exchange(x, EndOfRun(pixels.line(y), x, value));
        const size_t index = Bits(value);
        if (index < lists_.size() && lists_[index].wanted)
          lists_[index].runs.push_back({first, x, y});
      }
    }
  }

  PixelRuns Of(uint32_t label) const { return lists_[IndexOf(label)].runs; }

 private:
  using Bits = std::make_unsigned_t<T>;
  static size_t IndexOf(uint32_t label) {
    // In I16, 0xFFFFFFFF is -1 both as 32 and as 16 bits and gives index 65535. 100000 does not
    // survive the cut and becomes 32767. In U8, 300 becomes 255.
    return Bits(int32_t(label) == T(label) ? T(label) : Saturate<T>(label));
  }

  struct List {
    bool wanted = false;
    std::vector<PixelRun> runs;
  };
  std::vector<List> lists_;  // by the bits of the pixel
};

}  // namespace

Status LabelToROIImpl(const GRImage_struct* image, std::span<const uint32_t> labels,
                      const TracingOptions& options, std::span<ROI_struct> rois,
                      TypedArray1D<uint32_t>& labelsOut, std::span<uint32_t> tooManyPoints) {
  return StatusOf([&] {
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(HasPixels(image), kNoPixels);
    ForIntegerType(image->type, [&]<class P>(P) {
      const size_t count = labels.size();
      ThrowUnless(count > 0 && tooManyPoints.size() == count && rois.size() >= count, kBadLabel);
      labelsOut.Resize(count);
      const LabelRuns runs(PixelsOf<P>(image), labels);
      for (size_t i = 0; i < count; ++i) {
        const AutoROI traced;
        // TraceRuns returns false for a region that was cut short, hence the negation.
        tooManyPoints[i] =
            !TraceRuns(runs.Of(labels[i]), {image->xOffset, image->yOffset}, options, traced);
        // The caller's element takes over the new contours, and `traced` is left with the region
        // that was there.
        std::swap(*traced.get(), rois[i]);
        labelsOut[i] = labels[i];
      }
    });
  });
}
