/*
 * Measures the thresholds, the wand and the flat-field functions against OpenCV or against plain
 * versions of the same formula, and prints figures and times instead of passing or failing. The
 * small helpers at the top fix the arguments that the comparisons share. Each comparison reuses
 * its result images, so a figure has to be printed before the next call overwrites them.
 */
#include <opencv2/imgproc.hpp>

#include "ovra.h"
#include "testing/lit_scenes.h"
#include "testing/peer.h"

namespace {

constexpr int kSide = 2048;

// Returns the threshold.
float Binarise(GRImage_struct* result, const GRImage_struct* source, int method, bool dark) {
  // The returned ranges belong to the caller, so the threshold is read before they are disposed
  // of. Dark objects reach from below up to the threshold, which is then the range's upper end;
  // for bright ones it is the lower end.
  ThresholdRange_struct* objects =
      ovraAutoThreshold3(result, source, 2, method, dark, 1, nullptr, nullptr, nullptr);
  const float threshold = dark ? objects->rangeMax : objects->rangeMin;
  ovraDispose(objects);
  return threshold;
}

void Local(GRImage_struct* result, const GRImage_struct* source, int window, int method,
           double factor) {
  ovraLocalThreshold2(result, source, window, window, method, factor, 128, OVRA_DARK_OBJECTS, 1);
}

TestImage Model(const GRImage_struct* source, const GRImage_struct* mask, int order, bool rejects) {
  const FlatFieldModelParameters_struct parameters{-1, -1, order};
  const FlatFieldRejectionOptions_struct rejection{rejects, 1, 2, 32, 32, 0.2};
  // The model takes the source's type, so it can be compared with an image of that type pixel by
  // pixel.
  TestImage model(source->type);
  ovraEstimateFlatFieldModel(source, model, mask, nullptr, &parameters, &rejection);
  return model;
}

double SpreadInPercent(const GRImage_struct* image) {
  cv::Scalar mean, deviation;
  cv::meanStdDev(AsMat(image), mean, deviation);
  // Dividing by the mean makes scenes of different brightness comparable: a deviation of 5 around
  // a mean of 50 is 10 percent. Only the first channel counts.
  return 100 * deviation[0] / mean[0];
}

COMPARISON(AutoThreshold) {
  const TestImage page = UnevenlyLitPrint(kSide, kSide), result;
  cv::Mat theirs;
  const auto otsu = [&](const TestImage& image) {
    // With THRESH_OTSU the given threshold of 0 is ignored, and the one that was found is
    // returned.
    return cv::threshold(AsMat(image), theirs, 0, 1, cv::THRESH_OTSU);
  };
  for (const char* name : {"coins.png", "camera.png", "cell.png", "gravel.png"}) {
    const TestImage photograph = Photograph(name);
    CompareFigures(name, Binarise(result, photograph, 4, false), "Otsu", otsu(photograph), "level");
  }
  CompareTimes(
      "automatic threshold", [&] { Binarise(result, page, 4, false); }, "Otsu",
      [&] { otsu(page); });

  double worst = 0;
  ForEachType<PixelU8, PixelI16, PixelU16>([&]<class P>(P) {
    for (int scene = 0; scene < 22; ++scene) {
      // The scene's lowest bit chooses dark or bright print and the rest is the noise: scene 7 is
      // dark with noise 3. With three types and three methods that makes 198 results, of which the
      // worst is kept.
      const TestImage print = EvenlyLitPrint<P>(640, 480, scene % 2, scene / 2), found(P::kType);
      for (const int method : {0, 2, 4}) {
        Binarise(found, print, method, scene % 2);
        worst = std::max(worst, ScorePrint<P>(found).wrongPercent);
      }
    }
  });
  PrintFigure("print with noise of 0 to 10, wrong at worst", worst, "%");
}

COMPARISON(LocalThreshold) {
  const TestImage print = UnevenlyLitPrint(kSide, kSide), page = Photograph("page.png"), result;
  for (const bool fades : {false, true}) {
    const TestImage scene = UnevenlyLitPrint(1280, 960, fades);
    // Scores whatever `result` holds at the time, so it must directly follow the call it reports
    // on.
    const auto report = [&](const char* how) {
      PrintFigure(cv::format("%s contrast, %s", fades ? "fading" : "even", how),
                  ScorePrint<PixelU8>(result).fScore, "F");
    };
    // One threshold for the whole scene is the baseline for the two local methods below.
    Binarise(result, scene, 4, true);
    report("one threshold");
    Local(result, scene, 31, 1, 0);
    report("background correction");
    Local(result, scene, 31, 2, 0.12);
    report("relative deviation");
  }
  for (const int method : {0, 2, 3}) {
    Local(result, page, 25, method, 0.2);
    // Window, factor, 128 and dark objects repeat what Local passes; if one side changes, the
    // other must follow, or the count no longer measures the method.
    const TestImage plain = PlainLocalThreshold<PixelU8>(page, {25, 25, method, 0.2, 128, true});
    PrintFigure("page.png, off the formula of method " + std::to_string(method),
                cv::norm(AsMat(result), AsMat(plain), cv::NORM_L1), "pixels");
  }

  cv::Mat means, squares;
  // A small and a large window show how the time of either side depends on the size.
  for (const int window : {15, 201}) {
    const std::string size = ", window " + std::to_string(window);
    CompareTimes(
        "local mean" + size, [&] { Local(result, print, window, 0, 0); }, "adaptiveThreshold",
        [&] {
          // The inverse type marks the pixels that are not above their mean, to match the dark
          // objects that Local looks for. `means` receives those marks here, not the means.
          cv::adaptiveThreshold(AsMat(print), means, 1, cv::ADAPTIVE_THRESH_MEAN_C,
                                cv::THRESH_BINARY_INV, window, 0);
        });
    CompareTimes(
        "local deviation" + size, [&] { Local(result, print, window, 2, 0.2); },
        "boxFilter, sqrBoxFilter",
        [&] {
          // These two filters yield the means of the pixels and of their squares. Their side stops
          // there, while ours goes on to the thresholded image.
          cv::boxFilter(AsMat(print), means, CV_32F, {window, window});
          cv::sqrBoxFilter(AsMat(print), squares, CV_32F, {window, window});
        });
  }
}

COMPARISON(MagicWand) {
  const TestImage photograph = Photograph("camera.png"), result;
  const cv::Mat pixels = AsMat(photograph);
  cv::Mat theirs;
  const auto fill = [&](cv::Point seed, int tolerance, int neighbours) {
    // floodFill wants a mask one pixel larger on every side, and pixels already set in it stop the
    // fill, so each call starts from zeros.
    theirs = cv::Mat::zeros(pixels.rows + 2, pixels.cols + 2, CV_8U);
    // FIXED_RANGE compares with the seed and not with the neighbour, as the wand does. MASK_ONLY
    // leaves the photograph alone and makes the new value of 0 irrelevant; the mask is filled with
    // 1.
    cv::floodFill(pixels, theirs, seed, 0, nullptr, tolerance, tolerance,
                  neighbours | cv::FLOODFILL_FIXED_RANGE | cv::FLOODFILL_MASK_ONLY);
    // Cuts the border off again. This is a view into `theirs`, to be used before the next fill.
    return theirs(cv::Rect(1, 1, pixels.cols, pixels.rows));
  };
  double different = 0;
  for (int i = 0; i < 200; ++i) {
    // The steps of 97 and 61 scatter the seeds, and the remainders keep them inside. Tolerances
    // run from 0 to 49, the odd ones with eight neighbours and the even ones with four.
    const int x = i * 97 % pixels.cols, y = i * 61 % pixels.rows;
    ovraMagicWand(result, photograph, {x, y}, i % 50, i % 2, 1);
    // Both images hold 0 and 1, so the sum of the differences is a count of pixels.
    different += cv::norm(AsMat(result), fill({x, y}, i % 50, i % 2 ? 8 : 4), cv::NORM_L1);
  }
  PrintFigure("200 wands, different from floodFill", different, "pixels");
  CompareTimes(
      "wand",
      [&] {
        ovraMagicWand(result, photograph, {400, 400}, 40, 1, 1);
      },
      "floodFill",
      [&] {
        fill({400, 400}, 40, 8);
      });
}

COMPARISON(FlatFieldCorrection) {
  const FlatFieldCorrectionOptions keep{0, 0, 1};
  const auto offset = NoisyImage<PixelU16>(800, 600, 30, [](int, int) { return 900; });
  const auto gain = NoisyImage<PixelU16>(
      800, 600, 300, [](int, int) { return 10000; }, 2);
  const auto shot = [&](double light) {
    // A shot is the offset plus the light, dimmed towards the corners and scaled by the pixel's
    // gain. At the centre a light of 30000 and a gain of 10000 give 900 + 30000; at the corner (0,
    // 0) about 56 percent of that light remains. Noise is 0 here, so the shots share the same
    // pattern and the correction can remove it.
    return NoisyImage<PixelU16>(800, 600, 0, [&](int x, int y) {
      const double vignetting = 1 - (std::pow(x - 400, 2) + std::pow(y - 300, 2)) / 570e3;
      return offset.at<PixelU16>(x, y) + light * vignetting * gain.at<PixelU16>(x, y) / 10000;
    });
  };
  const TestImage scene = shot(30000);
  PrintFigure("vignetted scene, spread", SpreadInPercent(scene), "%");
  // Writes over the scene, which is why its spread is printed beforehand.
  ovraFlatFieldCorrection(scene, scene, shot(50000), offset, nullptr, &keep);
  PrintFigure("corrected, spread", SpreadInPercent(scene), "%");

  const TestImage source = RandomImage<PixelU8>(kSide, kSide, 1), result;
  const TestImage flat = RandomImage<PixelU8>(kSide, kSide, 2),
                  dark = RandomImage<PixelU8>(kSide, kSide, 3);
  // The factors are ready before the clock starts, so their side is timed for a subtraction and a
  // multiplication alone.
  const cv::Mat factors(kSide, kSide, CV_32F, 1.1);
  cv::Mat difference, theirs;
  CompareTimes(
      "kept table and dark image",
      [&] { ovraFlatFieldCorrection(source, result, flat, dark, nullptr, &keep); },
      "subtract, multiply",
      [&] {
        cv::subtract(AsMat(source), AsMat(dark), difference);
        cv::multiply(difference, factors, theirs, 1, CV_8U);
      });
}

COMPARISON(FlatFieldModel) {
  for (const auto& size : {cv::Size(1600, 1200), cv::Size(64, 48)}) {
    const int width = size.width, height = size.height;
    for (const int order : {2, 9}) {
      // `ink` is the share of the light that print returns: 1 makes the print vanish, 0.4 makes it
      // dark.
      const auto lit = [&](double ink, double noise) {
        return NoisyImage<PixelU8>(width, height, noise, [&](int x, int y) {
          return PolynomialLight(x, y, width, height, order) *
                 (IsPrint(x, y, width, height) ? ink : 1);
        });
      };
      // `light` has neither print nor noise and is the truth that the models are held against.
      const TestImage light = lit(1, 0), page = lit(0.4, 1), paper = PrintTruth(width, height);
      // Swaps 0 and 1, so that the mask selects the paper and leaves out the print.
      AsMat(paper) ^= 1;
      const auto report = [&](const char* how, const TestImage& model) {
        // The norm is the largest difference at any single pixel, so one bad corner is enough to
        // show.
        PrintFigure(cv::format("order %d, %d wide, %s: off by", order, width, how),
                    cv::norm(AsMat(model), AsMat(light), cv::NORM_INF), "levels");
      };
      report("plain", Model(lit(1, 1), nullptr, order, false));
      report("masked print", Model(page, paper, order, false));
      // The same page without a mask: the rejection has to find the print by itself.
      report("rejected print", Model(page, nullptr, order, true));
    }
  }
  const TestImage source = UnevenlyLitPrint(kSide, kSide), result;
  // The yardstick here is our own local threshold with a window of 15, not an OpenCV call.
  CompareTimes(
      "model of order 9", [&] { Model(source, nullptr, 9, false); }, "our local deviation",
      [&] { Local(result, source, 15, 2, 0.2); });
}

}  // namespace
