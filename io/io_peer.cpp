/*
 * Times drawing, region, string, display and movie calls beside OpenCV or a plain memcpy, and
 * prints how far the pixels agree. Each COMPARISON stands alone: it prepares its input, hands
 * pairs of callables to CompareTimes where speed counts, and reports the rest through PrintFigure,
 * so a poor result shows as a figure. AsMat lets OpenCV work on an image's own pixels, while AsBGR
 * makes a three-channel copy for comparing colours.
 */
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>
#include <opencv2/videoio.hpp>
#include <random>
#include <ranges>

#include "frame/calls/results.h"
#include "ovra.h"
#include "testing/files.h"
#include "testing/peer.h"

namespace {

constexpr int kSide = 2048;

using OpenMovie = CallerResult<Movie_struct>;

// The result owns its pixels, so it stays as it is when the image takes the next frame. Three
// channels are what imdecode and VideoCapture give, and cv::norm needs both sides alike.
cv::Mat AsBGR(const GRImage_struct* image) {
  cv::Mat colours;
  cv::cvtColor(AsMat(image), colours, cv::COLOR_BGRA2BGR);
  return colours;
}

}  // namespace

COMPARISON(Lines) {
  // The fixed seed gives the same lines in each run, and the remainder keeps coordinates within 0
  // to 2047.
  std::mt19937 random(1);
  std::vector<std::array<int, 4>> lines(10000);
  for (auto& line : lines) std::ranges::generate(line, [&] { return int(random() % kSide); });
  const TestImage image(OVRA_IMAGE_U8, kSide, kSide), merged;
  // Passing a cv::Mat by value copies only its header, so the lines land in the caller's pixels. A
  // plain 255 fills the first channel alone: white in grey, blue in BGRA.
  const auto theirs = [&](cv::Mat canvas) {
    for (const auto [x0, y0, x1, y1] : lines) cv::line(canvas, {x0, y0}, {x1, y1}, 255);
  };
  const auto draw = [&] {
    for (const auto [x0, y0, x1, y1] : lines)
      ovraDrawLineOnImage(image, image, 0, {x0, y0}, {x1, y1}, 255);
  };
  CompareTimes("10,000 lines in place", draw, "cv::line", [&] { theirs(AsMat(image)); });

  const auto overlay = [&] {
    const RGB_struct blue{255, 0, 0, 0};
    // Without this, the lines of earlier runs would stay in the overlay and be merged again.
    ovraClearOverlay(image, nullptr);
    for (const auto [x0, y0, x1, y1] : lines)
      ovraOverlayLine(image, {x0, y0}, {x1, y1}, &blue, nullptr);
    ovraMergeOverlay(merged, image, nullptr, 0, nullptr);
  };
  cv::Mat colours;
  CompareTimes("10,000 overlay lines, merged", overlay, "cvtColor, cv::line", [&] {
    cv::cvtColor(AsMat(image), colours, cv::COLOR_GRAY2BGRA);
    theirs(colours);
  });
}

COMPARISON(MaskToRegion) {
  const TestImage mask = Photograph("baboon.jpg"), back;
  ovraThreshold(mask, mask, 128, 255, 1, 1);
  std::vector<std::vector<cv::Point>> contours;
  CompareTimes(
      "mask to region", [&] { ovraDispose(ovraMaskToROI(mask, nullptr)); }, "findContours",
      [&] { cv::findContours(AsMat(mask), contours, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE); });
  ovraROIToMask(back, CallerResult<ROI_struct>(ovraMaskToROI(mask, nullptr)).get(), 1, mask,
                nullptr);
  cv::Mat filled = cv::Mat::zeros(mask->height, mask->width, CV_8U);
  // Only outer contours were asked for, so filling them also covers holes in the mask.
  cv::drawContours(filled, contours, -1, 1, cv::FILLED);
  PrintFigure("region and back: differences from the filled mask",
              cv::countNonZero(filled != AsMat(back)), "pixels");
}

COMPARISON(Display) {
  const TestImage image = RandomImage<PixelU8>(kSide, kSide), copy = image;
  CompareTimes(
      "display", [&] { ovraDisplayImage(image, 0, 0); }, "memcpy",
      [&] { std::memcpy(copy->pixels, image->pixels, kSide * kSide); });
  ovraCloseWindow(0);
}

COMPARISON(Strings) {
  const TestImage image = Photograph("baboon.jpg", OVRA_IMAGE_RGB32);
  double worst = 0;
  for (ImageString_struct* string :
       {ovraWritePNGString(image, 750, 0, nullptr), ovraWriteBMPString(image, 0, nullptr),
        ovraWriteTIFFString(image, nullptr, nullptr)}) {
    // The inner matrix only points at the string's bytes, so the string must live until imdecode
    // returns.
    const cv::Mat decoded =
        cv::imdecode(cv::Mat(1, int(string->size), CV_8U, string->bytes), cv::IMREAD_COLOR);
    worst = std::max(worst, cv::norm(decoded, AsBGR(image), cv::NORM_INF));
    ovraDispose(string);
  }
  PrintFigure("PNG, BMP and TIFF strings in imdecode: largest difference", worst, "levels");
}

COMPARISON(ReadMovies) {
  for (const std::string name : {"vtest.avi", "Megamind.avi", "Megamind_bugy.avi", "tree.avi"}) {
    const std::string path = PhotographPath(name);
    const OpenMovie movie(ovraOpenAVI2(path.c_str(), 0));
    AVIFileInfo_struct info{};
    ovraGetAVIInfo2(movie.get(), &info);
    const TestImage image(OVRA_IMAGE_RGB32);

    // OpenCV leaves out the frames that repeat a picture.
    cv::VideoCapture capture(path);
    cv::Mat theirs, previous;
    std::vector<double> sums;
    double worst = INFINITY;
    // Ends at the first frame that cannot be read, so sums.size() is the number of frames read.
    for (uint32_t frame = 0; ovraReadAVIFrame2(image, movie.get(), frame); ++frame) {
      const cv::Mat ours = AsBGR(image);
      // The first frame has no predecessor to compare with. For pictures A, A, B the capture gives
      // A, B, so it is not advanced on the second A and both sides meet again at B.
      const bool repeats = name == "tree.avi" && frame > 0 && cv::norm(ours, previous) == 0;
      // A capture that ends early sets the worst to 0, and std::min keeps it there.
      if (!repeats) worst = capture.read(theirs) ? std::min(worst, cv::PSNR(ours, theirs)) : 0;
      sums.push_back(cv::norm(previous = ours, cv::NORM_L1));
    }
    int wrong = 0;
    for (std::mt19937 random(1); const int round : std::views::iota(0, 100)) {
      // Walks back from the last frame for 20 rounds, then jumps at random; of 100 frames, 99 down
      // to 80 come first. There must be at least 20 frames, as the index is unsigned.
      const size_t frame = round < 20 ? sums.size() - 1 - round : random() % sums.size();
      wrong += !ovraReadAVIFrame2(image, movie.get(), frame) ||
               cv::norm(AsBGR(image), cv::NORM_L1) != sums[frame];
    }
    PrintFigure(name + ": read, of " + std::to_string(info.frameCount), double(sums.size()),
                "frames");
    PrintFigure(name + ": worst against VideoCapture", worst, "dB");
    PrintFigure(name + ": wrong, of 100 out of order", wrong, "frames");

    const auto readOurs = [&] {
      const OpenMovie again(ovraOpenAVI2(path.c_str(), 0));
      for (uint32_t frame = 0; frame < 200; ++frame) ovraReadAVIFrame2(image, again.get(), frame);
    };
    if (name == "tree.avi") continue;
    CompareTimes(name + ": 200 frames", readOurs, "VideoCapture", [&] {
      cv::VideoCapture again(path);
      for (int frame = 0; frame < 200; ++frame) again.read(theirs);
    });
  }
}

COMPARISON(WriteMovies) {
  constexpr int kFrames = 30;
  const TestFolder folder;
  const OpenMovie source(ovraOpenAVI2(PhotographPath("vtest.avi").c_str(), 0));
  int32_t count;
  const CallerResult<char*> names(ovraGetFilterNames(&count));
  for (const std::string name : std::span(names.get(), count)) {
    const TestImage whole(name.starts_with("Y800") ? OVRA_IMAGE_U8 : OVRA_IMAGE_RGB32),
        odd(whole->type, 767, 575);
    std::vector<cv::Mat> frames;
    OpenMovie movie(ovraCreateAVI2(folder / "a.avi", name.c_str(), 750, 10));
    for (int frame = 0; frame < kFrames; ++frame) {
      ovraReadAVIFrame2(whole, source.get(), frame);
      // Size and type already agree, so copyTo writes into odd's own pixels; otherwise it would
      // allocate a new matrix and leave odd unchanged.
      AsMat(whole)({0, 0, odd->width, odd->height}).copyTo(AsMat(odd));
      ovraWriteAVIFrame2(odd, movie.get());
      cv::cvtColor(AsMat(odd), frames.emplace_back(),
                   odd->type == OVRA_IMAGE_U8 ? cv::COLOR_GRAY2BGR : cv::COLOR_BGRA2BGR);
    }
    // Disposing of the movie finishes the file, so this has to come before the capture opens it.
    movie.reset();
    cv::VideoCapture capture((folder / "a.avi").path, cv::CAP_FFMPEG);
    double worst = INFINITY;
    for (cv::Mat played; const cv::Mat& frame : frames)
      worst = capture.read(played) ? std::min(worst, cv::PSNR(played, frame)) : 0;
    PrintFigure(name + ", quality 750: worst", worst, "dB");
  }
}
