/*
 * Measures the reader on drawn symbols: how many it reads, how many of those wrongly and how far
 * its corners are off, then its time against ZXing-C++ and libdmtx. DrawScenes makes the pictures
 * that both comparisons use. The peers take part in the timing alone, on the scenes that are dark
 * on light.
 */
#include <ZXing/ReadBarcode.h>
#include <dmtx.h>

#include <random>

#include "testing/data_matrix_reads.h"
#include "testing/peer.h"

namespace {

// The reader is mutable so that a const scene can be read with the settings made for it.
struct Scene {
  SymbolPicture picture;
  std::string text;
  mutable DataMatrixReader reader{};
};

// The sizes are counted as in kDataMatrixSizes.
std::vector<Scene> DrawScenes(int sizes, int each, bool sizeGiven) {
  // A fixed seed gives the same scenes in each run, which keeps the figures comparable.
  std::mt19937 random(21);
  std::uniform_real_distribution<double> unit;
  std::vector<Scene> scenes;
  for (int i = 0; i < sizes * each; ++i) {
    // The size changes after `each` scenes: with 40 of them, scenes 0 to 39 have the first size.
    const DataMatrixSymbolGeometry& size = kDataMatrixSizes[i / each];
    const auto [text, modules] = FillDataMatrix(size.rows, size.cols, random());
    // Mirroring changes every two scenes and the colours swap on each odd one, so four scenes in a
    // row cover all combinations.
    SymbolScene scene{.degrees = 360 * unit(random), .mirrored = i % 4 >= 2, .seed = uint32_t(i)};
    scene.offset = {20 * unit(random) - 10, 20 * unit(random) - 10};
    if (i % 2 == 1) std::swap(scene.ink, scene.paper);
    Scene& drawn = scenes.emplace_back(Scene{DrawSymbol(modules, scene), text});
    if (sizeGiven) drawn.reader.symbol.rows = size.rows, drawn.reader.symbol.columns = size.cols;
  }
  return scenes;
}

CallerResult<DataMatrixReport_struct> Read(const Scene& scene) {
  return scene.reader.Read(scene.picture.image);
}

// The share that is read includes wrong texts, which are counted separately.
void PrintOutcome(const std::string& name, const std::vector<Scene>& scenes) {
  std::vector<double> misses;
  int wrong = 0;
  for (const Scene& scene : scenes) {
    const auto report = Read(scene);
    if (report->found) {
      wrong += TextOf(report) != scene.text;
      misses.push_back(WorstCornerDistance(scene.picture.corners, report->corners));
    }
  }
  std::ranges::sort(misses);
  PrintFigure(name + ": read", 100.0 * misses.size() / scenes.size(), "%");
  PrintFigure(name + ": wrong", wrong, "reads");
  // The upper of the two middle values for an even count. `at` throws if nothing was read.
  PrintFigure(name + ": worst corner, median", misses.at(misses.size() / 2), "pixels");
}

bool ReadByZXing(const TestImage& image) {
  // The rows are `pixelsPerLine` apart, which may be more than the width, so the stride is passed
  // too.
  const ZXing::ImageView view(static_cast<const uint8_t*>(image->pixels), image->width,
                              image->height, ZXing::ImageFormat::Lum, image->pixelsPerLine);
  return ReadBarcode(view, ZXing::DecodeHints().setFormats(ZXing::BarcodeFormat::DataMatrix))
      .isValid();
}

// Tries the first region that libdmtx finds, with no time limit. The image refers to `pixels`,
// which therefore has to live until the destroy calls; these accept pointers that are null inside.
bool ReadByLibdmtx(const TestImage& image) {
  std::vector<uint8_t> pixels = AllPixels<PixelU8>(image);
  DmtxImage* picture = dmtxImageCreate(pixels.data(), image->width, image->height, DmtxPack8bppK);
  DmtxDecode* decoder = dmtxDecodeCreate(picture, 1);
  DmtxRegion* region = dmtxRegionFindNext(decoder, nullptr);
  DmtxMessage* message = region ? dmtxDecodeMatrixRegion(decoder, region, DmtxUndefined) : nullptr;
  const bool read = message != nullptr;
  dmtxMessageDestroy(&message);
  dmtxRegionDestroy(&region);
  dmtxDecodeDestroy(&decoder);
  dmtxImageDestroy(&picture);
  return read;
}

}  // namespace

// 14 sizes of 40 scenes make 560 reads, and 30 sizes of 12 make 360.
COMPARISON(DataMatrixReads) {
  PrintOutcome("Data Matrix 10 to 48, automatic", DrawScenes(14, 40, false));
  PrintOutcome("Data Matrix, all 30 sizes given", DrawScenes(30, 12, true));
}

COMPARISON(DataMatrixTimes) {
  // The corner pixel shows the paper. Dropping the dark ones removes every odd scene and leaves
  // the 280 symbols named below.
  std::vector<Scene> scenes = DrawScenes(14, 40, false);
  // The others are timed on what they can read: dark on light.
  std::erase_if(scenes,
                [](const Scene& scene) { return scene.picture.image.at<PixelU8>(0, 0) < 128; });
  const auto ours = [&] {
    for (const Scene& scene : scenes) Read(scene);
  };
  for (const auto& [peer, read] :
       {std::pair("ZXing-C++", &ReadByZXing), std::pair("libdmtx", &ReadByLibdmtx)}) {
    CompareTimes("Data Matrix, 280 symbols", ours, peer, [&, read = read] {
      for (const Scene& scene : scenes) read(scene.picture.image);
    });
  }
}
