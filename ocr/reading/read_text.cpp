/*
 * Cuts a page into characters, classifies them and joins their texts. ReadText makes the Page, and
 * FindCharacters runs a Reader once over it: the lines are found, thinned out if there are more
 * than expected, and cut into segments, then each character gets its range and, if asked for, its
 * match. The steps work on found_, which KeepBestLines also uses as scratch space for one line at
 * a time, so it has to leave the characters empty. The pixels belong to the page, which must
 * outlive the result.
 */
#include "ocr/reading/read_text.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>

#include "ocr/segmentation/shortest_cut.h"

namespace Ocr {
namespace {

constexpr int kMostInOneLine = 255, kMostInLines = 1023;

class Reader {
 public:
  Reader(const Session& session, Page& page, const ReadRequest& request)
      : session_(session), settings_(session.settings), page_(page), request_(request) {
    // In lines one more, so that too many are noticed and not just cut off.
    const int most = settings_.readLines ? kMostInLines + 1 : kMostInOneLine;
    // A negative limit becomes 1.
    limit_ = request.limit == 0 ? most : std::clamp(request.limit, 1, most);
  }

  FoundText Run(bool classify) && {
    found_.lines = settings_.readLines ? page_.FindLines() : std::vector{page_.whole()};
    found_.lineCount = found_.lines.size();
    if (session_.expectedLines > 0 && found_.lineCount > session_.expectedLines) KeepBestLines();
    SegmentLines();
    Describe(classify);
    return std::move(found_);
  }

 private:
  void SegmentLines() {
    for (size_t i = 0; i < found_.lines.size(); ++i) {
      Line& line = found_.lines[i];
      const auto segments =
          settings_.shortestCut
              ? CutShortest(line)
              : SegmentByPixelStrength(line.ink, settings_, limit_ - found_.characters.size());
      // One line with too many pieces empties the whole result, not just its own part.
      if (!segments) return found_.characters.clear();
      for (const Segment& segment : *segments) found_.characters.push_back({segment, i});
      ThrowUnless(found_.characters.size() <= kMostInLines, kOcrTooManyCharacters);
    }
    // The shortest cut is given no limit for its pieces, so the surplus goes here.
    if (found_.characters.size() > limit_) found_.characters.resize(limit_);
  }

  // None when there are too many blobs or pieces, those of the lines above included.
  std::optional<std::vector<Segment>> CutShortest(Line& line) const {
    // Blobs may be as wide as they come, since touching characters are parted by the shortest cut
    // below, which gets the real maxWidth.
    SpacingSettings anyWidth = settings_;
    anyWidth.maxWidth = kNoLimit;
    const auto blobs = SegmentByPixelStrength(line.ink, anyWidth, limit_);
    if (found_.characters.size() + blobs.size() > kMostInOneLine) return std::nullopt;

    // A copy, so that adapting to trial boxes does not touch the ink that Describe adapts later.
    Ink scored = line.ink;
    const auto score = [&](const Box& box) {
      return Classify(scored, box, scored.AdaptTo(box), "").score;
    };
    const GreyPlane greys =
        line.greys.empty() && settings_.strategy != OVRA_OCR_COLOR ? line.ink.pixels() : line.greys;
    auto pieces =
        SegmentByShortestCut(line.ink, blobs,
                             {greys, page_.HasDarkPrint(), settings_.minWidth, settings_.maxWidth,
                              session_.characters.WidestRatio(), score});
    if (found_.characters.size() + pieces.size() > kMostInLines) return std::nullopt;
    return pieces;
  }

  Classification Classify(const Ink& ink, const Box& box, GreyRange range,
                          std::string_view valid) const {
    return ClassifyCharacter(session_, Within(ink.pixels(), box), range, valid,
                             request_.firstGeneration);
  }

  std::string_view ValidAt(size_t position) const {
    return request_.limit == 0 ? "" : request_.valid.At(position);
  }

  void Describe(bool classify) {
    // Positions run on through the lines: the first character of the second line takes the one
    // after the last of the first.
    size_t position = 0;
    for (FoundCharacter& character : found_.characters) {
      Ink& ink = found_.lines[character.line].ink;
      character.range = ink.AdaptTo(character.box);
      // Boxes in a straightened line are not in the coordinates of the whole page, which
      // PaintCharacter needs.
      if (!settings_.readLines) page_.PaintCharacter(character.box, character.range);
      if (classify)
        character.match = Classify(ink, character.box, character.range, ValidAt(position++));
    }
  }

  // Those whose scores lack least in all; among equals the upper. What a character may be depends
  // on its position, and so on the lines that are kept above its own.
  void KeepBestLines() {
    struct Choice {
      int lack;
      std::vector<size_t> lines;

      bool operator<(const Choice& other) const {
        return lack != other.lack ? lack < other.lack
                                  : std::ranges::lexicographical_compare(lines, other.lines);
      }
    };
    using CountAndPosition = std::pair<size_t, size_t>;  // of lines, and of the next character
    // Each state holds the best choice so far for a number of kept lines and the position they
    // lead to. A line either extends a state or is passed over.
    std::map<CountAndPosition, Choice> best{{{0, 0}, {}}};
    const std::vector<Line> all = std::move(found_.lines);
    for (size_t i = 0; i < all.size(); ++i) {
      found_.lines = {all[i]};
      SegmentLines();
      Describe(/*classify=*/false);
      const size_t length = found_.characters.size();
      std::vector<ScoresByValid> scores(length);
      std::map<size_t, int> lacks;  // by the position of the first character
      // Runs over a copy, so that a state made with this line is not extended with the same line
      // again.
      for (const auto& [key, choice] : std::map(best)) {
        const auto [count, position] = key;
        // A line without characters would make ScoreOfLine divide by zero.
        if (length == 0 || count == session_.expectedLines) continue;
        const auto [lack, isNew] = lacks.try_emplace(position);
        if (isNew) lack->second = AcceptanceOf(settings_) - ScoreOfLine(position, scores);
        Choice longer = choice;
        longer.lack += lack->second;
        longer.lines.push_back(i);
        // Without positions, all choices of the same count compete in one state.
        const size_t next = HasPositions() ? std::min(position + length, limit_) : 0;
        const auto [rival, isFirst] = best.try_emplace({count + 1, next}, longer);
        if (!isFirst) rival->second = std::min(rival->second, longer);
      }
      found_.characters.clear();
    }

    // The map is ordered by count first, so its last key holds the most lines reached. That is 0
    // if no line has characters.
    found_.lineCount = best.rbegin()->first.first;
    std::erase_if(best, [&](const auto& entry) { return entry.first.first < found_.lineCount; });
    found_.lines.clear();
    // The indices were appended in ascending order, so the lines stay from top to bottom.
    for (const size_t i : std::ranges::min(std::views::values(best), std::less()).lines)
      found_.lines.push_back(all[i]);
  }

  bool HasPositions() const { return request_.valid.count() > 0; }

  using ScoresByValid = std::map<std::string_view, int>;  // of one character

  // The mean score of the line's characters, which counts only up to the acceptance level. Where
  // the request tells what each may be, so does every single one, and what cannot be read weighs
  // more. `scores` keeps what was classified for another position.
  int ScoreOfLine(size_t position, std::span<ScoresByValid> scores) const {
    const int most = AcceptanceOf(settings_);
    int sum = 0;
    for (size_t i = 0; i < scores.size(); ++i) {
      const FoundCharacter& character = found_.characters[i];
      const std::string_view valid = ValidAt(position);
      // Positions that allow the same characters share one classification, as the keys compare by
      // content.
      const auto [known, isNew] = scores[i].try_emplace(valid);
      int& score = known->second;
      if (isNew) {
        const Ink& ink = found_.lines[character.line].ink;
        score = Classify(ink, character.box, character.range, valid).score;
      }
      // At an acceptance level of 600, `most` is 614. Scores of 1000 and 0 then give (614 + 0) / 2
      // = 307 with positions, but 1000 / 2 = 500 without. Characters past the limit add nothing,
      // yet still count in the divisor.
      if (position++ < limit_) sum += HasPositions() ? std::min(score, most) : score;
    }
    return std::min(sum / int(scores.size()), most);
  }

  const Session& session_;
  const Settings& settings_;
  Page& page_;
  const ReadRequest& request_;
  size_t limit_;
  FoundText found_;
};

}  // namespace

std::string_view FoundText::Before(size_t index, const Settings& settings) const {
  if (index == 0) return "";
  const FoundCharacter &previous = characters[index - 1], &character = characters[index];
  if (character.line != previous.line) return settings.separator();
  return character.box.left - previous.box.right > settings.spaceGap ? " " : "";
}

FoundText FindCharacters(const Session& session, Page& page, const ReadRequest& request,
                         bool classify) {
  ThrowUnless(!page.empty(), kNoPixels);
  return Reader(session, page, request).Run(classify);
}

Reading ReadText(const Session& session, const TextRegion& region, const ReadRequest& request,
                 GRImage_struct* thresholded) {
  Page page(region, session.settings, thresholded);
  const FoundText found = FindCharacters(session, page, request, /*classify=*/true);
  Reading reading{{}, {}, uint32_t(found.lineCount)};
  reading.characters.reserve(found.characters.size());
  for (const FoundCharacter& character : found.characters) {
    // Comes before the push_back, so that the size is still this character's index.
    reading.text.append(found.Before(reading.characters.size(), session.settings))
        .append(character.match.text);
    reading.characters.push_back({character, found.lines[character.line].frame});
  }
  page.ShowThresholds();
  return reading;
}

}  // namespace Ocr
