/*
 * Gives matches their final scores and decides which are kept. FinishMatches builds a
 * TemplateView, which reads the template and the image along the same runs, so that equal indices
 * mean the same template pixel. Grey values or gradients are then compared, depending on the
 * search, and the agreement is divided by what is possible for the template. The minimum score and
 * the requested number are applied to the result. Samples for defect maps come last, from the same
 * view.
 */
#include "patternmatching/pyramidal/search/final_scores.h"

#include <cfloat>
#include <cmath>

#include "frame/parallel.h"
#include "patternmatching/candidates/pose_sampling.h"
#include "patternmatching/candidates/score_map_inputs.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/search/outliers.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/kernels/runs.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

// The pixels of the template that a final score looks at, and the same of the image at a pose.
class TemplateView {
 public:
  explicit TemplateView(const SearchLevel& level) : source_(level.search.templateImage) {
    const Search& search = level.search;
    const int width = source_->width, height = source_->height;
    if (const int mode = search.learnt.info.filterMode; mode != kNoFilter) {
      // The view owns the filtered template, and source_ points to it from here on, so template
      // samples and gradients are both taken after filtering.
      PreprocessLearnImage(mode, source_, filtered_.emplace(source_->type));
      source_ = *filtered_;
    }
    if (!search.usesGradients()) runs_ = search.learnt.freeRuns;
    // Gradients need neighbouring pixels, so the runs are full rows from top to bottom. Their
    // samples then form a complete image, which GradientsOfPatch relies on. Runs count from the
    // pixel (width / 2, height / 2): a row 5 wide starts at -2.
    for (int y = 0; search.usesGradients() && y < height; ++y)
      runs_.push_back({int16_t(-(width / 2)), int16_t(y - height / 2), uint16_t(width)});
    for (const LevelRun& run : runs_) count_ += run.length;

    // The true middle lies between two pixels where a side is even. Its offset from the pixel at
    // width / 2 is 0 for a width of 5, but 1.5 - 2 = -0.5 for a width of 4.
    const PointDouble centre = {(width - 1) / 2.0, (height - 1) / 2.0};
    sampler_ = {level.image,
                {centre.x - width / 2, centre.y - height / 2},
                /*bilinear=*/search.context.samplingMode == 1};
    if (search.context.partialMatches) sampler_.window = level.area.bounds();
  }

  const GRImage_struct* image() const { return source_; }
  size_t count() const { return count_; }

  std::vector<float> TemplateSamples() const {
    std::vector<float> samples(count_);
    const Pose origin{double(source_->width / 2), double(source_->height / 2)};
    PoseSampler{source_, {0, 0}}.SampleAlongRuns(origin, runs_, samples.data());
    return samples;
  }
  // `samples` must have room for count() values.
  void Sample(const Candidate& match, float* samples) const {
    const Pose pose{match.x, match.y, match.angle * kDecimalRadiansPerDegree};
    sampler_.SampleAlongRuns(pose, runs_, samples);
  }
  // For a defect map: that the template's ground reaches beyond the region or the image is no
  // defect.
  void LookEverywhere() { sampler_.window = PoseSampler::kEverywhere; }

 private:
  const GRImage_struct* source_;
  std::optional<AutoGRImage> filtered_;
  std::vector<LevelRun> runs_;
  size_t count_ = 0;
  PoseSampler sampler_{};
};

double Share(double agreement, double possible) {
  // A template without any contrast leaves nothing to divide by and scores 0. Negative agreement,
  // as of an inverted image, is also raised to 0.
  return possible > DBL_EPSILON ? Limited(agreement / possible, 0.0, 1.0) : 0;
}

// Gives each candidate score(the image's samples at its pose), on several threads.
void Rescore(Candidates& candidates, const TemplateView& view,
             FunctionRef<double(std::span<float>)> score) {
  constexpr size_t kBytesPerSample = 32;
  // One buffer serves a whole range of candidates. `score` may change it, since Sample fills it
  // again for the next one, but it runs on several threads at once and must not write to anything
  // shared.
  const auto rescore = [&](int begin, int end) {
    std::vector<float> samples(view.count());
    for (Candidate& candidate : std::span(candidates).subspan(begin, end - begin)) {
      view.Sample(candidate, samples.data());
      candidate.score = score(samples);
    }
  };
  ParallelRows(int(candidates.size()), kBytesPerSample * view.count(), rescore,
               WorkClass::kMatching);
  SortByScore(candidates);
}

void RescoreGreyValues(Candidates& candidates, const TemplateView& view, bool tolerateOutliers) {
  std::vector<float> expected = view.TemplateSamples();
  NormalizeSamplesF32(expected);
  // This is the template's agreement with itself, so samples that equal the template's after
  // normalizing score 1.
  const float energy = float(DotProductF32(expected, expected));
  Rescore(candidates, view, [&](std::span<float> found) {
    NormalizeSamplesF32(found);
    const float removed = tolerateOutliers ? RemoveOutlierSamplesGray(found, expected) : 0;
    // Taken after the removal, so that outliers do not count in the agreement either. With
    // energies of 64 and 49 left, the most it can reach is sqrt(64 * 49) = 56, and an agreement of
    // 42 scores 0.75.
    const double agreement = DotProductF32(expected, found);
    if (removed == 0) return Share(agreement, energy);
    // Both sides lose the outliers, or the score could reach 1 where nothing matches.
    return Share(agreement, std::sqrt((energy - removed) * DotProductF32(found, found)));
  });
}

// Clears the pixels that a mask keeps from being points: its own and their diagonal neighbours.
void ClearMasked(Plane<float> pixels, Plane<const uint8_t> mask) {
  for (int y = 0; y < mask.height; ++y) {
    const std::span<const uint8_t> row = mask.line(y);
    // x moves to the next masked pixel and `end` to the first free one behind it. A run over
    // columns 4 to 6 of row 2 clears these, and in rows 1 and 3 the columns 3 to 5 and 5 to 7, cut
    // off at the border.
    for (int x = 0, end; (x = EndOfRun<uint8_t>(row, x, 0)) < mask.width; x = end) {
      end = int(std::find(row.begin() + x, row.end(), 0) - row.begin());
      for (const auto [dx, dy] : {Point_struct{0, 0}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}}) {
        if (!IsInside(pixels, 0, y + dy)) continue;
        const int right = std::min(end + dx, pixels.width);
        for (int i = std::max(x + dx, 0); i < right; ++i) pixels(i, y + dy) = 0;
      }
    }
  }
}

// At the level's points, but none where the gradient is weak beside the template's strongest. What
// is masked does not count there: it may be a label, brighter than all of the part.
std::vector<int16_t> StrongGradients(const GRImage_struct* image, const GRImage_struct* mask,
                                     const TemplateLevel& level) {
  constexpr double kWeakShare = 0.4;
  const int width = image->width, height = image->height;
  std::vector<float> storage(size_t(width) * height);
  const Plane<float> magnitudes{storage.data(), width, width, height};
  ComputeGradientMagnitudes(image, magnitudes);
  if (mask) ClearMasked(magnitudes, PixelsOf<PixelU8>(mask));
  // The maximum comes after the masked pixels were cleared, so they cannot raise the limit. If the
  // strongest gradient left is 200, those below 80 are dropped; in a flat template the limit is 0
  // and nothing is. The image must have pixels, as there is no maximum of an empty range.
  const float weak = float(kWeakShare * std::ranges::max(storage));

  std::vector<int16_t> samples;
  GatherGradientPairs(image, {width / 2, height / 2}, level, samples);
  // Walks the pairs in the order of the level's runs. Weak points become 0 but keep their place,
  // because the image's pairs are compared with these by index.
  int16_t* pair = samples.data();
  for (const auto [x, y, length] : level.runs) {
    for (int i = 0; i < length; ++i, pair += 2) {
      if (magnitudes(width / 2 + x + i, height / 2 + y) < weak) pair[0] = pair[1] = 0;
    }
  }
  return samples;
}

std::vector<int16_t> GradientsOfPatch(std::span<const float> pixels, const ImageInfo* model,
                                      const TemplateLevel& level) {
  const int width = model->width, height = model->height;
  const AutoGRImage patch(model->type, width, height);
  // The sampled values go back to the template's pixel type, losing their fractions, so that both
  // sides get their gradients from the same kind of image.
  ForIntegerType(patch->type, [&]<class P>(P) {
    MapPixels(
        WritablePixelsOf<P>(patch), [](float value) { return ValueOf<P>(value); },
        Plane<const float>{pixels.data(), width, width, height});
  });
  std::vector<int16_t> samples;
  GatherGradientPairs(patch, {width / 2, height / 2}, level, samples);
  return samples;
}

void RescoreGradients(Candidates& candidates, const TemplateView& view, const GRImage_struct* mask,
                      const TemplateLevel& level, bool tolerateOutliers) {
  const std::vector<int16_t> expected = StrongGradients(view.image(), mask, level);
  const double own = GradientScore(expected, expected), count = level.sampleCount;
  Rescore(candidates, view, [&](std::span<float> pixels) {
    std::vector<int16_t> found = GradientsOfPatch(pixels, view.image(), level);
    double possible = own;
    // `own` is an average over the points, so it is multiplied by their count before the removed
    // part is subtracted. With 100 points, an `own` of 0.9 and 18 removed, (90 - 18) / 100 = 0.72
    // remains possible. If `own` is 0, this is skipped and Share returns 0.
    if (tolerateOutliers && own > 0)
      possible = (count * own - RemoveOutlierSamplesGradient(found, expected, count * own)) / count;
    return Share(GradientScore(found, expected), possible);
  });
}

}  // namespace

void FinishMatches(Candidates& candidates, const SearchLevel& level,
                   const TemplateLevel& unturned) {
  const Search& search = level.search;
  const MatchContext4& context = search.context;
  // Refining may have moved a match out of the search area. Dropping it first saves its rescoring
  // and leaves its place among the requested ones to another.
  std::erase_if(candidates, [&](const Candidate& c) { return !level.area.Admits(c.x, c.y); });

  std::unique_ptr<TemplateView> view;
  // A score map needs the view even if rescoring is otherwise off; the code after the early return
  // below uses it without a check.
  if (context.rescore > 0 || context.keepScoreMap || context.tolerateOutliers) {
    view = std::make_unique<TemplateView>(level);
    if (search.usesGradients()) {
      RescoreGradients(candidates, *view, ImageOrNull(search.learnt.mask), unturned,
                       context.tolerateOutliers);
    } else {
      RescoreGreyValues(candidates, *view, context.tolerateOutliers);
    }
  }
  const float least = search.minimumScore / 1000;
  std::erase_if(candidates, [=](const Candidate& candidate) { return candidate.score < least; });
  // Keeps the front of the list, so the candidates must be in order of score here. Rescore leaves
  // them so; without it, the order they came in counts.
  candidates.resize(std::min<size_t>(candidates.size(), search.requested));
  if (!context.keepScoreMap) return;
  // This must follow the rescoring: lifting the window earlier would let pixels outside the search
  // area affect the scores of partial matches.
  view->LookEverywhere();
  const LearntTemplate& learnt = search.learnt;
  // The callback refers to the local view and may be called only until this function returns.
  KeepScoreMapInputs(
      search.image,
      {{learnt.width, learnt.height}, search.pair.companion, learnt.mask, view->TemplateSamples()},
      candidates, [&](const Candidate& match, float* samples) { view->Sample(match, samples); });
}

}  // namespace PatternMatching
