/*
 * Sets our filters beside OpenCV, in time and in pixels. Pictures start as cv::Mat, FromMat copies
 * them into our images, and AsMat shows our results to OpenCV without a copy, so Differing can
 * count the pixels that disagree. Where OpenCV has no such filter, the expected result is built
 * from its simpler calls, or the test prints a figure such as a percentage or a count. Nothing
 * here passes or fails: each comparison only prints.
 */
#include <opencv2/imgproc.hpp>
#include <set>

#include "ovra.h"
#include "testing/peer.h"
#include "testing/plain_filters.h"

namespace {

// The border is the reach of the largest windows used, 31 / 2 rounded down.
constexpr int kSide = 2048, kBorder = 15;

TestImage FromMat(const cv::Mat& mat, uint32_t type = OVRA_IMAGE_U8, double scale = 1) {
  TestImage image(type, mat.cols, mat.rows, kBorder);
  // convertTo writes into the image's own pixels only because size and type already match;
  // otherwise OpenCV would allocate a new matrix and leave the image as it was. Values are rounded
  // and held within the type's range.
  mat.convertTo(AsMat(image), AsMat(image).type(), scale);
  return image;
}

// The clone owns its pixels, so it does not depend on the image that AsMat looks into.
cv::Mat Picture(const char* name) { return AsMat(Photograph(name)).clone(); }
cv::Mat LargePicture() { return cv::repeat(Picture("camera.png"), 4, 4); }

// Random, smooth and about `size` pixels across.
TestImage Blobs(int side, int size) {
  // With side 2048 and size 64 this is a 32 x 32 grid of noise, each cell stretched over 64
  // pixels. The cubic enlargement makes it smooth, and the sign then decides between 255 and 0.
  // The fixed seed gives the same blobs in each run.
  cv::Mat coarse(side / size, side / size, CV_32F), fine;
  cv::RNG(1).fill(coarse, cv::RNG::UNIFORM, -1, 1);
  cv::resize(coarse, fine, {side, side}, 0, 0, cv::INTER_CUBIC);
  return FromMat(fine > 0);
}

int Differing(const GRImage_struct* ours, const cv::Mat& theirs) {
  return cv::countNonZero(AsMat(ours) != theirs);
}

int Particles(const cv::Mat& binary, int connectivity = 8) {
  cv::Mat labels;
  // OpenCV counts the background as a component too, hence the - 1.
  return cv::connectedComponents(binary, labels, connectivity) - 1;
}

// One shape for both libraries.
struct Shape {
  // OpenCV takes the cells as bytes, ours as 32-bit integers. The pointer in `ours` leads into
  // `words`, so it is set after the conversion. A copied Shape stays valid, as copies of a cv::Mat
  // share one counted block of cells; writing a new matrix into `words` would break that.
  explicit Shape(const cv::Mat& bytes) : theirs(bytes) {
    bytes.convertTo(words, CV_32S);
    ours = {words.cols, words.rows, 0, words.ptr<int32_t>()};
  }
  Shape(int kind, int side) : Shape(cv::getStructuringElement(kind, {side, side})) {}

  cv::Mat theirs, words;
  StructuringElement_struct ours;
};

COMPARISON(FilterTimes) {
  const cv::Mat picture = LargePicture();
  const TestImage source = FromMat(picture), result;
  cv::Mat theirs, smooth;
  for (const int size : {3, 7}) {
    const float* const weights = ovraGetKernel(3, size, size == 3 ? 4 : 0);
    const cv::Mat whole(size, size, CV_32F, const_cast<float*>(weights));
    // filter2D does not divide by the sum of the weights, so the kernel is scaled beforehand. The
    // division makes a new matrix and leaves the weights of ovraGetKernel as they are, in spite of
    // the const_cast.
    const cv::Mat kernel = whole / cv::sum(whole)[0];
    CompareTimes(
        "convolution " + std::to_string(size),
        [&] { ovraConvolve(result, source, weights, size, size, 0, nullptr); }, "filter2D",
        [&] { cv::filter2D(picture, theirs, -1, kernel); });
  }
  for (const int size : {3, 5, 15}) {
    CompareTimes(
        "median " + std::to_string(size),
        [&] { ovraMedianFilter(result, source, size, size, nullptr); }, "medianBlur",
        [&] { cv::medianBlur(picture, theirs, size); });
  }
  // The factor 257 spreads 8 bits over all 16, as 255 * 257 = 65535. Size 5 is the largest that
  // medianBlur takes for 16-bit pixels.
  const TestImage deep = FromMat(picture, OVRA_IMAGE_U16, 257), deepResult(OVRA_IMAGE_U16);
  CompareTimes(
      "median 5, U16", [&] { ovraMedianFilter(deepResult, deep, 5, 5, nullptr); }, "medianBlur",
      [&] { cv::medianBlur(AsMat(deep), theirs, 5); });
  for (const auto& named : {std::pair{"3 x 3", Shape(cv::MORPH_RECT, 3)},
                            {"31 x 31", Shape(cv::MORPH_RECT, 31)},
                            {"a disc of 31", Shape(cv::MORPH_ELLIPSE, 31)}}) {
    CompareTimes(
        std::string("dilation by ") + named.first,
        [&] { ovraGrayMorphology(result, source, MorphDilation, &named.second.ours); }, "dilate",
        [&] { cv::dilate(picture, theirs, named.second.theirs); });
  }
  // These thresholds give about as many edge pixels as our defaults.
  CompareTimes(
      "Canny", [&] { ovraCannyEdgeFilter(result, source, nullptr); }, "GaussianBlur, Canny",
      [&] {
        // The smoothing is timed along with cv::Canny because our call gets the picture
        // unsmoothed.
        cv::GaussianBlur(picture, smooth, {9, 9}, 1);
        cv::Canny(smooth, theirs, 6, 30, 3, /*L2gradient=*/true);
      });
  // Both counts are taken from the images that the timed calls above left behind.
  CompareFigures("edge pixels", cv::countNonZero(AsMat(result)), "Canny", cv::countNonZero(theirs),
                 "");
}

COMPARISON(BinaryTimes) {
  const TestImage blobs = Blobs(kSide, 64), result, distances, zones(OVRA_IMAGE_U16);
  cv::Mat theirs, seeds, colour;
  CompareTimes(
      "distance map", [&] { ovraDanielssonDistance(distances, blobs); }, "distanceTransform",
      [&] { cv::distanceTransform(AsMat(blobs), theirs, cv::DIST_L2, cv::DIST_MASK_PRECISE); });
  // connectedComponents fills nothing; it stands in as a pass over the same particles.
  CompareTimes(
      "hole filling", [&] { ovraFillHoles(result, blobs, 1); }, "connectedComponents",
      [&] { cv::connectedComponents(AsMat(blobs), theirs); });
  const TestImage picture = FromMat(LargePicture());
  for (const auto& named :
       {std::pair{"distance map", distances.get()}, {"photograph", picture.get()}}) {
    const cv::Mat heights = AsMat(named.second);
    // A pixel that equals the maximum of its 3 x 3 neighbourhood is a local top. Each connected
    // group of tops above 0 becomes one numbered seed.
    cv::dilate(heights, theirs, cv::Mat());
    cv::connectedComponents((heights == theirs) & (heights > 0), seeds);
    cv::cvtColor(heights, colour, cv::COLOR_GRAY2BGR);
    CompareTimes(
        std::string("watershed of a ") + named.first,
        [&] { ovraWatershedTransform(zones, named.second, 0, nullptr); }, "watershed",
        [&] { seeds.copyTo(theirs), cv::watershed(colour, theirs); });
  }
}

COMPARISON(GrowthWithArea) {
  const TestImage result;
  const auto growth = [&](const std::string& work, double share, auto call) {
    const auto timeFor = [&](int side) {
      // The disc grows with the image: a share of 0.45 gives radius 225 at side 500 and 675 at
      // 1500.
      const TestImage disc = DiscImage(side, side, {{side / 2.0, side / 2.0, side * share}});
      return LeastMilliseconds([&] { call(disc); });
    };
    // Three times the side is nine times the area, so work that is linear in the area takes about
    // nine times as long. A much larger ratio means that the time also grows with the distance
    // covered.
    CompareFigures(work + ", 1500 x 1500", timeFor(1500), "ours, 500 x 500", timeFor(500), "ms");
  };
  growth("skeleton", 0.45, [&](auto& disc) { ovraSkeleton(result, disc, 0); });
  growth("segmentation", 0.1, [&](auto& disc) { ovraSegmentation(result, disc); });
  growth("simple distance", 0.45, [&](auto& disc) { ovraSimpleDistance(result, disc, nullptr); });
  growth("convex fill", 0.45, [&](auto& disc) { ovraConvex(result, disc); });
}

COMPARISON(FilterPixels) {
  const cv::Mat picture = Picture("camera.png");
  const TestImage source = FromMat(picture), result;
  cv::Mat theirs, padded;
  int wrong = 0;
  // The digits of the code are the three arguments of ovraGetKernel: 3704 asks for (3, 7, 4).
  // Combinations without a kernel return null and are skipped.
  for (int code = 0; code < 4000; ++code) {
    const int size = code / 100 % 10;
    const float* const weights = ovraGetKernel(code / 1000, size, code % 100);
    if (!weights) continue;
    const cv::Mat kernel(size, size, CV_32F, const_cast<float*>(weights));
    cv::Mat_<double> sums;
    cv::filter2D(picture, sums, CV_64F, kernel, {-1, -1}, 0, cv::BORDER_REFLECT);
    // Truncated here because convertTo would round: a sum of 7 over weights of 4 is 1.75 and has
    // to give 1, not 2. Kernels whose weights sum to less than 1, such as edge kernels with sum 0,
    // are not divided. The conversion then turns negative results into 0.
    for (double& sum : sums) sum = std::trunc(sum / std::max(cv::sum(kernel)[0], 1.0));
    sums.convertTo(theirs, CV_8U);
    ovraConvolve(result, source, weights, size, size, 0, nullptr);
    wrong += Differing(result, theirs);
  }
  PrintFigure("predefined kernels", wrong, "pixels differ");

  wrong = 0;
  for (int size = 3; size <= 31; size += 2) {
    // medianBlur repeats the edge pixels by itself, so the mirrored border is added by hand and
    // cut off again below.
    cv::copyMakeBorder(picture, padded, kBorder, kBorder, kBorder, kBorder, cv::BORDER_REFLECT);
    cv::medianBlur(padded, theirs, size);
    // One 8-bit median serves all four types, since scaling keeps the middle of an odd number of
    // values in the middle, even where a negative factor reverses their order. The factors stay in
    // range: 255 * -100 = -25500 fits I16 and 255 * 250 = 63750 fits U16.
    for (const auto& [type, scale] : {std::pair{OVRA_IMAGE_U8, 1.0},
                                      {OVRA_IMAGE_I16, -100},
                                      {OVRA_IMAGE_U16, 250},
                                      {OVRA_IMAGE_FLOAT, -0.3}}) {
      const TestImage image = FromMat(picture, type, scale);
      ovraMedianFilter(image, image, size, size, nullptr);
      wrong += Differing(
          image,
          AsMat(FromMat(theirs({kBorder, kBorder, picture.cols, picture.rows}), type, scale)));
    }
  }
  PrintFigure("medians of 3 to 31, four types", wrong, "pixels differ");

  wrong = 0;
  // The comparison yields 255, which the scale turns into 1.
  const TestImage binary = FromMat(picture > 110, OVRA_IMAGE_U8, 1 / 255.0);
  for (int size = 3; size <= 31; size += 4) {
    cv::Mat scattered(size, size, CV_8U);
    // The upper bound is excluded, so cells are 0 or 1. Random cells are hardly ever symmetrical,
    // which lets a mirrored element show up as differing pixels.
    cv::RNG(size).fill(scattered, cv::RNG::UNIFORM, 0, 2);
    for (const Shape& shape :
         {Shape(cv::MORPH_RECT, size), Shape(cv::MORPH_ELLIPSE, size), Shape(scattered)}) {
      for (const auto& [ours, code] : {std::pair{MorphDilation, cv::MORPH_DILATE},
                                       {MorphErosion, cv::MORPH_ERODE},
                                       {MorphOpening, cv::MORPH_OPEN},
                                       {MorphClosing, cv::MORPH_CLOSE},
                                       {MorphGradient, cv::MORPH_GRADIENT}}) {
        // The gradient alone goes through ovraMorphology, and so it gets the binary image.
        const TestImage& image = ours == MorphGradient ? binary : source;
        cv::morphologyEx(AsMat(image), theirs, code, shape.theirs, {-1, -1}, 1,
                         cv::BORDER_REPLICATE);
        (ours == MorphGradient ? ovraMorphology : ovraGrayMorphology)(result, image, ours,
                                                                      &shape.ours);
        wrong += Differing(result, theirs);
      }
    }
  }
  PrintFigure("morphology", wrong, "pixels differ");
}

// The percentage of the pixels of `sought` that have one of `found` on or next to them.
double Near(const cv::Mat& sought, const cv::Mat& found) {
  cv::Mat grown;
  cv::dilate(found, grown, cv::Mat());
  // The bitwise & works on masks of different values as long as one of them uses 255: 255 & 1 is
  // still nonzero.
  return 100.0 * cv::countNonZero(sought & grown) / cv::countNonZero(sought);
}

COMPARISON(CannyEdges) {
  std::vector<Disc> discs;
  // Radii run from 20 to 44 on a grid of 100, so neighbours never touch: the largest two add up to
  // 87. Fractional centres make the outlines cross the pixels at varying places.
  for (int i = 0; i < 25; ++i) discs.push_back({56.3 + i % 5 * 100, 56.6 + i / 5 * 100, 20.0 + i});
  const cv::Mat inside = AsMat(DiscImage(512, 512, discs)) > 0;
  cv::Mat grey(512, 512, CV_32F), core, theirs;
  cv::RNG(1).fill(grey, cv::RNG::NORMAL, 100, 5);
  // Only pixels under the mask get brighter; the others keep their noise around 100. The step of
  // 60 is twelve times the noise's deviation of 5.
  cv::add(grey, 60, grey, inside);
  // Eroding by a cross takes off the pixels with a background pixel beside, above or below them,
  // so inside - core is a thin outline.
  cv::erode(inside, core, Shape(cv::MORPH_CROSS, 3).theirs);
  const TestImage edges;
  const CannyOptions_struct options{1.5, 0.95f, 0.5, 9};
  ovraCannyEdgeFilter(edges, FromMat(grey), &options);
  PrintFigure("outlines found", Near(inside - core, AsMat(edges)), "%");
  PrintFigure("edges on outlines", Near(AsMat(edges), inside - core), "%");
  // Close to 1 when edges are one pixel thin; doubled edges raise it.
  PrintFigure("edge pixels per outline pixel",
              1.0 * cv::countNonZero(AsMat(edges)) / cv::countNonZero(inside - core), "");

  cv::GaussianBlur(Picture("camera.png"), grey, {9, 9}, 1);
  // High thresholds keep only strong edges. The photograph has no known outlines, so this asks
  // only whether ours include OpenCV's.
  cv::Canny(grey, theirs, 100, 200, 3, /*L2gradient=*/true);
  ovraCannyEdgeFilter(edges, Photograph("camera.png"), nullptr);
  PrintFigure("strong edges of camera.png found", Near(theirs, AsMat(edges)), "%");
}

COMPARISON(Distances) {
  const TestImage blobs = Blobs(1024, 128), distances;
  cv::Mat_<float> exact;
  cv::distanceTransform(AsMat(blobs), exact, cv::DIST_L2, cv::DIST_MASK_PRECISE);
  // Our map holds whole pixels, so 7.8 counts as 7. Distances inside a particle are at least 1, so
  // truncation makes none of them 0 and the count below still covers all particle pixels.
  for (float& distance : exact) distance = std::trunc(distance);
  ovraDanielssonDistance(distances, blobs);
  const TestImage expected = FromMat(exact);
  PrintFigure("exact distances",
              100 - 100.0 * Differing(distances, AsMat(expected)) / cv::countNonZero(exact), "%");
  PrintFigure("largest error", cv::norm(AsMat(distances), AsMat(expected), cv::NORM_INF), "pixels");
}

COMPARISON(OverlappingDiscs) {
  const std::vector<Disc> discs = OverlappingPairs(7, /*seed=*/5);
  const TestImage source = DiscImage(7 * kPairPitch, 7 * kPairPitch, discs), result;
  ovraSeparation(result, source, 10, nullptr);
  // Seven by seven pairs make 98 discs, so 98 is the aim of this figure and of the zones and
  // circles below.
  PrintFigure("98 discs, separated", Particles(AsMat(result)), "particles");
  int32_t count;
  ovraDanielssonDistance(result, source);
  ovraWatershedTransform(result, result, 1, &count);
  std::set<int> own;
  for (const Disc disc : discs) own.insert(result.at<PixelU8>(int(disc.x), int(disc.y)));
  PrintFigure("watershed", count, "zones");
  // Zone numbers found at the centres, each counted once and without 0, the value of the lines.
  // Two discs in one zone lower the figure.
  PrintFigure("at the centres", double(own.size() - own.count(0)), "zones");

  DetectedCircle_struct* const circles = ovraFindCircles(result, source, 10, 40, &count);
  double offCentre = 0, offRadius = 0;
  for (const Disc disc : discs) {
    const auto distance = [&](auto found) {
      return std::hypot(found.x - disc.x, found.y - disc.y);
    };
    // The nearest circle is copied out, and the array is released only after the last disc. The
    // errors are the worst over all discs, not averages.
    const auto nearest = std::ranges::min(std::span(circles, count), {}, distance);
    offCentre = std::max(offCentre, distance(nearest));
    offRadius = std::max(offRadius, std::abs(nearest.radius - disc.radius));
  }
  ovraDispose(circles);
  PrintFigure("circle finding", count, "circles");
  PrintFigure("largest error of a centre", offCentre, "pixels");
  PrintFigure("largest error of a radius", offRadius, "pixels");
}

// Grows the seeds by one ring at a time and clips them to the limit, until a round changes
// nothing. It must end, as pixels only rise and the limit bounds them. The kind sets the
// neighbours: a rectangle gives eight, a cross four.
cv::Mat Reconstructed(const cv::Mat& seeds, const cv::Mat& limit, int kind = cv::MORPH_RECT) {
  cv::Mat grown = cv::min(seeds, limit), before;
  do {
    // A clone, since dilate writes into `grown` and the two would otherwise share pixels.
    before = grown.clone();
    cv::dilate(before, grown, Shape(kind, 3).theirs);
    grown = cv::min(grown, limit);
  } while (cv::countNonZero(grown != before) > 0);
  return grown;
}

COMPARISON(Coins) {
  const cv::Mat picture = Picture("coins.png"), coins = picture > 110;
  cv::Mat edge(coins.size(), CV_8U, 255), cores;
  // Leaves a frame one pixel wide at 255, from which everything that touches the edge can be
  // reached.
  edge({1, 1, coins.cols - 2, coins.rows - 2}) = 0;
  cv::erode(coins, cores, cv::Mat(), {-1, -1}, 3);
  const TestImage source = FromMat(coins), result;
  ovraFillHoles(result, source, 1);
  // Background that the frame cannot reach is a hole. It spreads by four neighbours, so a gap that
  // is open only diagonally is still closed. The complement is 255 on coins and holes, and the
  // division makes it the 1 that our filter writes.
  int wrong = Differing(result, ~Reconstructed(edge, ~coins, cv::MORPH_CROSS) / 255);
  ovraRejectBorder(result, source, 1);
  // Coins connected to the frame are rebuilt from it and subtracted, which leaves those that our
  // filter should keep.
  wrong += Differing(result, coins - Reconstructed(edge, coins));
  ovraSizeFilter(result, source, 1, 3, OVRA_KEEP_LARGE, nullptr);
  // A particle is large if something of it survives three erosions; it is then regrown whole from
  // that core.
  wrong += Differing(result, Reconstructed(cores, coins));
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16, OVRA_IMAGE_FLOAT}) {
    // The marker keeps the grey values of the frame and is 0 elsewhere, so brightness flows
    // inwards from the edge.
    const TestImage limit = FromMat(picture, type), marker = FromMat(picture & edge, type),
                    grown(type);
    ovraGrayMorphologyReconstruct(grown, limit, marker, nullptr, 0, 0, nullptr, nullptr);
    wrong += Differing(grown, Reconstructed(AsMat(marker), AsMat(limit)));
  }
  PrintFigure("selections and reconstructions of coins.png", wrong, "pixels differ");
}

COMPARISON(Skeletons) {
  cv::Mat slab = cv::Mat::zeros(640, 900, CV_8U), solid;
  slab({10, 10, 880, 620}) = 255;
  const auto holes = [](const cv::Mat& binary) {
    cv::Mat padded;
    cv::copyMakeBorder(binary == 0, padded, 1, 1, 1, 1, cv::BORDER_CONSTANT, 255);
    // A rim of background joins all the outside into one component, which the - 1 removes. A
    // single ring has two background components and therefore one hole.
    return Particles(padded, 4) - 1;
  };
  for (const auto& [name, source] : {std::pair<std::string, TestImage>{"slab", FromMat(slab)},
                                     {"blobs", Blobs(1024, 40)},
                                     {"coins.png", FromMat(Picture("coins.png") > 110)}}) {
    const TestImage result;
    ovraSkeleton(result, source, OVRA_SKELETON_CONNECTED);
    const cv::Mat before = AsMat(source), after = AsMat(result);
    PrintFigure(
        name + ", lost or gained",
        std::abs(Particles(after) - Particles(before)) + std::abs(holes(after) - holes(before)),
        "particles and holes");
    // A pixel survives only where a full 4 x 4 block is set. Counting the outside as 0 keeps
    // blocks from reaching over the edge.
    cv::erode(after, solid, cv::Mat::ones(4, 4, CV_8U), {-1, -1}, 1, cv::BORDER_CONSTANT, 0);
    PrintFigure(name + ", solid", cv::countNonZero(solid), "blocks of 4 x 4");
  }
}

}  // namespace
