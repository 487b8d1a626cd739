// Comparisons with public libraries, for x_peer.cpp files. tools/compare runs them on one core.
//
//   COMPARISON(Add) {
//     const TestImage a = RandomImage<PixelU8>(2048, 2048), sum;
//     cv::Mat theirSum;
//     CompareTimes("add, U8", [&] { ovraAdd(sum, a, a); },
//                  "cv::add", [&] { cv::add(AsMat(a), AsMat(a), theirSum); });
//   }
#pragma once

#include <opencv2/core.hpp>
#include <string>

#include "platform/function_ref.h"
#include "testing/images.h"

bool RegisterComparison(const char* name, void (*run)());
#define COMPARISON(name)                                                   \
  static void Compare##name();                                             \
  static const bool kHas##name = RegisterComparison(#name, Compare##name); \
  static void Compare##name()

// The least of several runs, in milliseconds of processor time. A call that leaves an error
// behind ends the program.
double LeastMilliseconds(FunctionRef<void()> call);

// Each prints one line.
void CompareFigures(const std::string& work, double ours, const std::string& peer, double theirs,
                    const std::string& unit);
void CompareTimes(const std::string& work, FunctionRef<void()> ours, const std::string& peer,
                  FunctionRef<void()> theirs);
void PrintFigure(const std::string& what, double figure, const std::string& unit);

// The same pixels, not a copy. Grey and RGB32 images.
cv::Mat AsMat(const GRImage_struct* image);

// A picture of the packages opencv-doc or python3-skimage, by its file's name.
std::string PhotographPath(const std::string& name);
TestImage Photograph(const std::string& name, uint32_t type = OVRA_IMAGE_U8, int border = 3);
