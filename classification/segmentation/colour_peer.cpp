/*
 * Measures how well and how fast colours tell four photographs apart. Half the tiles of a collage
 * train a session, the other half are classified one by one, and then the whole collage is
 * segmented and compared with the known map. This is done without and with luminance, and at two
 * distance limits. The samples are added once; options and training are renewed in each round.
 */
#include "ovra/colour_classifier.h"
#include "testing/classifiers.h"
#include "testing/peer.h"
#include "testing/regions.h"

// The middles of four photographs side by side. Their tiles are learnt and tested in turns, like
// the squares of a chessboard.
COMPARISON(ColourCollage) {
  constexpr int kSide = 256, kTile = 32, kTiles = 2 * kSide / kTile;
  // Kept in sorted order: with no labels given, the classes are numbered from 1 by name, which has
  // to match the i + 1 written into `truth`.
  const std::string names[] = {"chelsea.png", "coffee.png", "ihc.png", "rocket.jpg"};
  const TestImage collage(OVRA_IMAGE_RGB32, 2 * kSide, 2 * kSide), labels(OVRA_IMAGE_U8, 0, 0, 1);
  cv::Mat truth(2 * kSide, 2 * kSide, CV_8U);
  for (int i = 0; i < 4; ++i) {
    const TestImage photograph = Photograph(names[i], OVRA_IMAGE_RGB32);
    const cv::Rect place(i % 2 * kSide, i / 2 * kSide, kSide, kSide);
    AsMat(photograph)(
        {(photograph->width - kSide) / 2, (photograph->height - kSide) / 2, kSide, kSide})
        .copyTo(AsMat(collage)(place));
    truth(place) = i + 1;
  }
  const auto forTiles = [&](int parity, auto visit) {
    for (int i = 0; i < kTiles * kTiles; ++i) {
      const int x = i % kTiles * kTile, y = i / kTiles * kTile;
      // Column plus row: i = 17 is at column 1, row 1, and so even. As 32 divides 256, a tile lies
      // within one photograph and its corner pixel can name it.
      if ((x + y) / kTile % 2 == parity)
        visit(RegionOf({{OVRA_CONTOUR_RECT, {x, y, x + kTile, y + kTile}}}),
              names[truth.at<uint8_t>(y, x) - 1]);
    }
  };
  const OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_COLOR));
  forTiles(0, [&](const AutoROI& tile, const std::string& name) {
    ovraAddClassifierSample(collage, session.get(), tile, name.c_str(), nullptr, 0);
  });
  for (const uint32_t luminance : {0, 1}) {
    const ColorClassifierOptions_struct options{OVRA_COLOR_RESOLUTION_HIGH, luminance, 1};
    ovraSetColorClassifierOptions(session.get(), &options);
    TrainNeighbours(session);
    double right = 0;
    forTiles(1, [&](const AutoROI& tile, const std::string& name) {
      right += Owned(ovraClassify(collage, session.get(), tile, nullptr, 0))->className == name;
    });
    // 128 of the 256 tiles are tested, hence 200 and not 100.
    PrintFigure(luminance ? "colour tiles, with luminance" : "colour tiles",
                200 * right / (kTiles * kTiles), "%");
    int32_t proposed = 0;
    ovraGetColorSegmentationMaxDistance(session.get(), nullptr, OVRA_SEGMENTATION_DISTANCE_MINIMUM,
                                        &proposed);
    for (const int32_t maxDistance : {0, proposed}) {
      const double time = LeastMilliseconds([&] {
        Owned(ovraSupervisedColorSegmentation(session.get(), labels, collage, nullptr, nullptr, 0,
                                              maxDistance, 0, nullptr));
      });
      // Covers the learnt tiles too, unlike the figure for tiles.
      PrintFigure("  pixels right at distance " + std::to_string(maxDistance),
                  100.0 * cv::countNonZero(AsMat(labels) == truth) / double(truth.total()), "%");
      PrintFigure("    in", time, "ms");
    }
  }
}
