#include "ocr/reading/read_text.h"

#include <algorithm>
#include <optional>

#include "ocr/segmentation/shortest_cut.h"

namespace Ocr {
namespace {

constexpr int kMostInOneLine = 255, kMostInLines = 1023;

class Reader {
 public:
  Reader(const Session& session, Page& page, const ReadRequest& request)
      : session_(session), settings_(session.settings), page_(page), request_(request) {
    const int most = settings_.readLines ? kMostInLines + 1 : kMostInOneLine;
    limit_ = request.limit == 0 ? most : std::clamp(request.limit, 1, most);
  }

  FoundText Run(bool classify) && {
    found_.lines = settings_.readLines ? page_.FindLines() : std::vector{page_.whole()};
    found_.lineCount = found_.lines.size();
    SegmentLines();
    const bool tooManyLines =
        session_.expectedLines > 0 && found_.lineCount > session_.expectedLines;
    if (!tooManyLines && found_.characters.size() > limit_) found_.characters.resize(limit_);
    Describe(classify || tooManyLines);
    if (tooManyLines) KeepBestLines();
    return std::move(found_);
  }

 private:
  void SegmentLines() {
    for (size_t i = 0; i < found_.lines.size(); ++i) {
      Line& line = found_.lines[i];
      const auto segments =
          settings_.shortestCut
              ? CutShortest(line)
              : SegmentByPixelStrength(line.ink, settings_, limit_ - found_.characters.size(),
                                       request_.firstGeneration);
      if (!segments) return found_.characters.clear();
      for (const Segment& segment : *segments) found_.characters.push_back({segment, i});
      ThrowUnless(found_.characters.size() <= kMostInLines, kOcrTooManyCharacters);
    }
  }

  // None when there are too many blobs or pieces.
  std::optional<std::vector<Segment>> CutShortest(Line& line) const {
    SpacingSettings anyWidth = settings_;
    anyWidth.maxWidth = kNoLimit;
    const auto blobs = SegmentByPixelStrength(line.ink, anyWidth, limit_, request_.firstGeneration);
    if (found_.characters.size() + blobs.size() > kMostInOneLine) return std::nullopt;

    Ink scored = line.ink;
    const auto score = [&](const Box& box) {
      return Classify(scored, box, scored.AdaptTo(box), "").score;
    };
    const GreyPlane greys =
        line.greys.empty() && settings_.strategy != OVRA_OCR_COLOR ? line.ink.pixels() : line.greys;
    auto pieces = SegmentByShortestCut(line.ink, blobs,
                                       {greys, page_.dark(), settings_.minWidth, settings_.maxWidth,
                                        session_.characters.WidestRatio(), score});
    if (found_.characters.size() + pieces.size() > kMostInLines) return std::nullopt;
    return pieces;
  }

  Classification Classify(const Ink& ink, const Box& box, GreyRange range,
                          std::string_view valid) const {
    return ClassifyCharacter(session_, Within(ink.pixels(), box), range, valid,
                             request_.firstGeneration);
  }

  void Describe(bool classify) {
    size_t position = 0;
    for (FoundCharacter& character : found_.characters) {
      Ink& ink = found_.lines[character.line].ink;
      character.range = ink.AdaptTo(character.box);
      if (!settings_.readLines) page_.PaintCharacter(character.box, character.range);
      const std::string_view valid = request_.limit == 0 ? "" : request_.valid.At(position++);
      if (classify) character.match = Classify(ink, character.box, character.range, valid);
    }
  }

  // By their mean score, which counts only up to the acceptance level; among equals the upper.
  void KeepBestLines() {
    struct Rank {
      size_t line = 0, count = 0, scores = 0;
    };
    std::vector<Rank> ranks;
    for (const FoundCharacter& character : found_.characters) {
      if (ranks.empty() || ranks.back().line != character.line) ranks.push_back({character.line});
      ++ranks.back().count;
      ranks.back().scores += character.match.score;
    }
    std::ranges::stable_sort(ranks, std::greater(), [&](const Rank& rank) {
      return std::min<size_t>(rank.scores / rank.count, AcceptanceOf(settings_));
    });
    found_.lineCount = std::min<size_t>(ranks.size(), session_.expectedLines);

    std::vector<size_t> allowed(found_.lines.size());
    size_t room = limit_;
    for (const Rank& rank : std::span(ranks).first(found_.lineCount))
      room -= allowed[rank.line] = std::min(rank.count, room);
    std::vector<FoundCharacter> kept;
    for (FoundCharacter& character : found_.characters) {
      if (allowed[character.line] == 0) continue;
      --allowed[character.line];
      kept.push_back(std::move(character));
    }
    found_.characters = std::move(kept);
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
    reading.text.append(found.Before(reading.characters.size(), session.settings))
        .append(character.match.text);
    reading.characters.push_back({character, found.lines[character.line].frame});
  }
  page.ShowThresholds();
  return reading;
}

}  // namespace Ocr
