/*
 * Sets the texture code beside outside measures. The first comparison times the whole feature
 * extraction against OpenCV doing only the eight filterings it contains. The second trains a
 * defect classifier on good gravel and prints how much of a foreign patch it marks, and how much
 * of the good surface.
 */
#include <opencv2/imgproc.hpp>

#include "classification/texture/wavelet_filters.h"
#include "ovra/texture_defects.h"
#include "testing/classifiers.h"
#include "testing/peer.h"
#include "testing/regions.h"

COMPARISON(TextureFeatures) {
  const TestImage image(OVRA_IMAGE_U8, 1024, 1024);
  // The photograph must be 512 by 512 bytes: repeat then fills the image's own pixels, where
  // another size would make it allocate a new matrix.
  cv::repeat(AsMat(Photograph("gravel.png")), 2, 2, AsMat(image));
  const auto filters = Classification::LoadWaveletFilters(OVRA_WAVELET_BIORTHOGONAL_3_1);
  cv::Mat bands[8];
  CompareTimes(
      "texture features of a megapixel",
      [&] {
        Owned(ovraExtractTextureFeatures(image, nullptr, nullptr, nullptr, nullptr, 0, nullptr, 1));
      },
      "eight cv::sepFilter2D",
      [&] {
        // Bands 4 to 7 filter the result of band 0, so band 0 must come first.
        for (int band = 0; band < 8; ++band) {
          cv::sepFilter2D(band < 4 ? AsMat(image) : bands[0], bands[band], CV_32F,
                          band & 2 ? filters.high : filters.low,
                          band & 1 ? filters.high : filters.low);
        }
      });
}

// The upper half of the gravel is learnt, and each of 16 patches is laid into the lower one.
COMPARISON(TextureDefects) {
  const TestImage gravel = Photograph("gravel.png");
  const OwnedSession session(ovraCreateClassifier(OVRA_CLASSIFIER_TEXTURE_DEFECT));
  WindowOptions_struct window{32, 32, 0};
  WaveletOptions_struct wavelet{OVRA_WAVELET_BIORTHOGONAL_3_1, 100};
  CooccurrenceOptions_struct pairs{16, 1, 1};
  ovraClassificationTextureDefectOptions(session.get(), &window, &wavelet, nullptr, nullptr, &pairs,
                                         1);
  ovraAddClassifierSample(gravel, session.get(), RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 512, 256}}}),
                          "texture", nullptr, 0);
  TrainMachine(session, SVMModelOf(OVRA_SVM_ONE_CLASS, 1, 0.05),
               {OVRA_KERNEL_RADIAL_BASIS, 1, 1, 0, 1, 10});
  // `inside` is the patch less 16 pixels on each side and `around` is the patch plus 16. The seam
  // between them counts neither as found nor as a false alarm.
  const cv::Rect patch(200, 70, 128, 128), inside(216, 86, 96, 96), around(184, 54, 160, 160);
  const cv::Rect all(0, 0, 512, 256);
  for (const std::string name : {"grass", "brick"}) {
    const TestImage other = Photograph(name + ".png"), scene(OVRA_IMAGE_U8, 512, 256), map;
    const auto marked = [&](cv::Rect part) { return 100.0 * cv::countNonZero(AsMat(map)(part)); };
    double found = 0, least = 100, falseAlarms = 0;
    for (int i = 0; i < 16; ++i) {
      // Also wipes out the patch of the round before.
      AsMat(gravel).rowRange(256, 512).copyTo(AsMat(scene));
      // Patch 6 is cut from the other photograph at x 256, y 128.
      AsMat(other)({i % 4 * 128, i / 4 * 128, 128, 128}).copyTo(AsMat(scene)(patch));
      ovraDetectTextureDefect(session.get(), map, scene, nullptr, 16, 4, 255, 200);
      found += marked(inside) / inside.area() / 16;
      least = std::min(least, marked(inside) / inside.area());
      falseAlarms += (marked(all) - marked(around)) / (all.area() - around.area()) / 16;
    }
    PrintFigure(name + " in gravel, marked", found, "%");
    PrintFigure("  of the worst patch", least, "%");
    PrintFigure("  of the good surface", falseAlarms, "%");
  }
}
