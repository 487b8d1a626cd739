/*
 * Runs the registered comparisons on one core and prints how our functions fare against those of
 * other libraries. Static initialisers fill a shared table before main starts; main then goes
 * through it by name and runs all entries, or those that match its first argument. A timing
 * repeats its call, looks for an error after each run and keeps the least time. An error from a
 * timed call or from reading a photograph prints its text and ends the program with status 1.
 */
#include "testing/peer.h"

#include <cstdio>
#include <ctime>
#include <filesystem>
#include <map>

#include "ovra/errors.h"
#include "ovra/files.h"
#include "platform/services/runtime/errors.h"

namespace {

// A static inside the function is built on first use, so registration works whichever file's
// initialisers run first. Two comparisons may share a name.
auto& Comparisons() {
  static std::multimap<std::string, void (*)()> byName;
  return byName;
}

[[noreturn]] void GiveUp(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  std::exit(1);
}

void ExpectSuccess() {
  if (const Status status = GetLastErrorImpl()) GiveUp(FindErrorText(status));
}

// std::clock adds up the processor time of the whole process, so waiting does not count but work
// on further threads would.
double ProcessorMilliseconds() { return 1000.0 * std::clock() / CLOCKS_PER_SEC; }

}  // namespace

// The result only lets a static variable's initialiser make the call.
bool RegisterComparison(const char* name, void (*run)()) {
  Comparisons().emplace(name, run);
  return true;
}

double LeastMilliseconds(FunctionRef<void()> call) {
  constexpr double kEnough = 200;
  constexpr int kLeastRuns = 3;
  // Clears the last error, so that one from earlier work is not blamed on `call`.
  QBX_ProcessError(kSuccess, 0);
  double least = HUGE_VAL, spent = 0;
  // Both conditions must be met: a call of 60 ms runs four times to pass 200 ms, and one of 150 ms
  // still runs three times.
  for (int run = 0; run < kLeastRuns || spent < kEnough; ++run) {
    const double start = ProcessorMilliseconds();
    call();
    const double taken = ProcessorMilliseconds() - start;
    ExpectSuccess();
    least = std::min(least, taken);
    spent += taken;
  }
  return least;
}

void CompareFigures(const std::string& work, double ours, const std::string& peer, double theirs,
                    const std::string& unit) {
  // A ratio below 1 means that our figure is the smaller one.
  std::printf("%-44s %9.4g %-4s %-32s %9.4g %-4s ratio %.3g\n", work.c_str(), ours, unit.c_str(),
              peer.c_str(), theirs, unit.c_str(), ours / theirs);
}

void CompareTimes(const std::string& work, FunctionRef<void()> ours, const std::string& peer,
                  FunctionRef<void()> theirs) {
  CompareFigures(work, LeastMilliseconds(ours), peer, LeastMilliseconds(theirs), "ms");
}

void PrintFigure(const std::string& what, double figure, const std::string& unit) {
  std::printf("%-44s %9.4g %s\n", what.c_str(), figure, unit.c_str());
}

cv::Mat AsMat(const GRImage_struct* image) {
  const auto wrap = [&]<class P>(P, int type) {
    const auto pixels = PixelsOf<P>(image);
    // cv::Mat wants the step in bytes, while ours counts pixels. The matrix does not own the
    // memory, so the image must outlive it and keep its size.
    return cv::Mat(pixels.height, pixels.width, type, const_cast<ValueOf<P>*>(pixels.first),
                   pixels.step * sizeof(ValueOf<P>));
  };
  switch (image->type) {
    case OVRA_IMAGE_U8:
      return wrap(PixelU8{}, CV_8U);
    case OVRA_IMAGE_I16:
      return wrap(PixelI16{}, CV_16S);
    case OVRA_IMAGE_U16:
      return wrap(PixelU16{}, CV_16U);
    case PixelFloat32::kType:
      return wrap(PixelFloat32{}, CV_32F);
    case PixelRGB32::kType:
      return wrap(PixelRGB32{}, CV_8UC4);
    default:
      GiveUp("no matrix has this pixel type");
  }
}

std::string PhotographPath(const std::string& name) {
  for (const std::string folder : {"/usr/share/doc/opencv-doc/examples/data/",
                                   "/usr/lib/python3/dist-packages/skimage/data/"}) {
    if (std::filesystem::exists(folder + name)) return folder + name;
  }
  GiveUp("no such photograph: " + name);
}

TestImage Photograph(const std::string& name, uint32_t type, int border) {
  // The image starts empty and takes its size from the file.
  TestImage image(type, 0, 0, border);
  ovraReadFile(image, PhotographPath(name).c_str(), nullptr, nullptr);
  ExpectSuccess();
  return image;
}

int main(int argc, char** argv) {
  const ScopedCores one(1);
  cv::setNumThreads(1);
  for (const auto& [name, run] : Comparisons()) {
    // A part of the name is enough: "Add" also selects a comparison whose name merely contains it.
    if (argc < 2 || name.find(argv[1]) != name.npos) run();
  }
}
