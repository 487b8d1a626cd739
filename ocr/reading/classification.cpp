/*
 * Finds the trained character that is nearest to a piece of the image. ClassifyCharacter settles
 * the special cases, computes the masks once and enters each trained character that passes the
 * feature code, valid set and size into a Contest. The Contest keeps the best and, unless strict,
 * the distance of the nearest rival with another value, from which the score follows.
 */
#include "ocr/reading/classification.h"

#include <algorithm>

#include "ocr/reading/distances.h"

namespace Ocr {
namespace {

// The three measures at their scales. The outline only decides whether a character is admitted.
struct Sums {
  int plain, outline, shape;

  int Combined() const {
    // In effect 11/2048 of plain and 7/4096 of shape, but each shift rounds down by itself: a
    // plain of 6400 alone gives 50 - 3 - 12 = 35.
    return (plain >> 7) - (plain >> 11) - (plain >> 9) - (shape >> 12) + (shape >> 9);
  }
};

Sums LimitsOf(const ReadSettings& settings) {
  // At an acceptance of 1024 all limits are 0. A slack of 100 gives plain 21781 - 5445 = 16336,
  // outline 12800 and shape 6600 - 825 = 5775.
  const int slack = 1024 - AcceptanceOf(settings), plain = (205 * slack >> 4) + 205 * slack;
  return {plain - (plain >> 2), 128 * slack, 66 * slack - (66 * slack >> 3)};
}

// A percent of 125 and a trained side of 40 admit 32 to 50. The caller must keep 0 away, as it
// divides here.
bool IsWithinTolerance(int side, int trained, int percent) {
  const double ratio = percent / 100.0;
  return side >= int(trained / ratio) && side <= trained * ratio;
}

// The lead of the best over the second, with large distances counting more.
int ScoreOf(int best, int second) {
  // For example, 40 against 120 is stressed to 20 against 120 and scores 833.
  constexpr double kStress[] = {0.5, 0.5, 1.0, 1.5, 2.5, 4.0, 6.5, 10.5, 17.0, 27.5};
  const auto stressed = [&](int distance) {
    return distance * kStress[std::min(distance / 50, 9)];
  };
  return second > 0 ? std::max(0, int((1 - stressed(best) / stressed(second)) * 1000)) : 0;
}

void CountUse(const TrainedCharacter& best, const CharacterList& list) {
  constexpr ptrdiff_t kCountedCharacters = 1024;
  // The subtraction gives the index in the list, so best must be an element of it and not a copy.
  if (&best - list.all().data() < kCountedCharacters)
    best.uses = best.uses >= UINT32_MAX - 1 ? 0 : best.uses + 1;
}

// Takes the trained characters one by one.
class Contest {
 public:
  Contest(const Session& session, const Masks& masks, bool strict)
      : masks_(masks),
        older_(session.olderClassifier),
        strict_(strict || older_),
        withShape_(session.settings.compareVariant),
        featureMode_(older_ ? OVRA_OCR_FINE : session.settings.featureMode),
        limits_(LimitsOf(session.settings)) {}

  void Enter(const TrainedCharacter& trained) {
    // The older classifier has the other two measures in each other's places.
    const int shape = Measured(trained, older_ ? Measure::kOutline : Measure::kShape);
    Sums sums{64 * Measured(trained, Measure::kPlain), 0, 2 * shape + (shape >> 1)};
    const int distance = sums.Combined();
    if (strict_ || !best_) {
      if (sums.plain > limits_.plain || sums.shape > limits_.shape) return;
      sums.outline = 4 * Measured(trained, older_ ? Measure::kShape : Measure::kOutline);
      if (sums.outline > limits_.outline) return;
      // In strict mode each admitted character tightens all three limits, so the last one admitted
      // wins, ties included. Otherwise the limits only admit the first.
      limits_ = sums;
    } else {
      // The worse of newcomer and best becomes the second if their values differ: 30 for an 8
      // against a best of 40 for a B leaves 40 as the second. This needs the old best, so it comes
      // before the update.
      const int loser = std::max(distance, bestDistance_);
      if (loser < secondDistance_ && trained.value != best_->value) secondDistance_ = loser;
      if (distance >= bestDistance_) return;
    }
    best_ = &trained;
    bestDistance_ = distance;
  }

  const TrainedCharacter* best() const { return best_; }
  int distance() const { return bestDistance_; }
  int Score() const {
    return secondDistance_ == INT32_MAX ? 1000 : ScoreOf(bestDistance_, secondDistance_);
  }

 private:
  int Measured(const TrainedCharacter& trained, Measure measure) const {
    if (measure == Measure::kShape && !withShape_) return 0;
    return Distance(masks_, trained.masks, featureMode_, measure);
  }

  const Masks& masks_;
  bool older_, strict_, withShape_;
  int featureMode_;
  Sums limits_;
  const TrainedCharacter* best_ = nullptr;
  int bestDistance_ = 0, secondDistance_ = INT32_MAX;
};

}  // namespace

uint32_t FeatureCodeOf(const Session& session) {
  constexpr uint32_t kOlderCodes[] = {0x8000, 0x8002, 0x8001};  // by OcrFeatureMode_enum
  return session.olderClassifier ? kOlderCodes[session.settings.featureMode] : kBitmapFeatures;
}

Classification ClassifyCharacter(const Session& session, GreyPlane character, GreyRange range,
                                 std::string_view valid, bool strict) {
  const ReadSettings& settings = session.settings;
  const char substitution = char(settings.substitution);
  // The order matters: with no trained characters, a valid set of just a space still gives a
  // space, but one that merely starts with a space gives the substitution.
  if (valid == " " || AcceptanceOf(settings) < 1) return {" "};
  if (session.characters.all().empty()) return {{substitution}};
  if (valid.starts_with(' ')) return {" "};

  const Masks masks = ComputeRunGrid(character, range);
  const uint32_t featureCode = FeatureCodeOf(session);
  const int tolerance = settings.sizeTolerance;
  Contest contest(session, masks, strict);
  for (const TrainedCharacter& trained : session.characters.all()) {
    if (trained.featureCode != featureCode) continue;
    if (!valid.empty() && valid.find(trained.valueByte()) == valid.npos) continue;
    if (tolerance == 0 || (IsWithinTolerance(character.height, trained.height, tolerance) &&
                           IsWithinTolerance(character.width, trained.width, tolerance))) {
      contest.Enter(trained);
    }
  }
  if (!contest.best()) return {{substitution}};
  const std::string& value = contest.best()->value;
  if (value != std::string{substitution}) CountUse(*contest.best(), session.characters);
  // A value that starts with the substitution character is returned without distance or scores.
  if (value[0] == substitution) return {value};
  if (session.olderClassifier) return {value, contest.distance()};
  const ReferenceModel* reference = session.characters.ReferenceOf(value);
  return {value, contest.distance(), contest.Score(), reference ? reference->Score(masks) : 0,
          reference != nullptr};
}

}  // namespace Ocr
