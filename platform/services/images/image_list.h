// The live images, scratch left out, and their names.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/services/images/images.h"
#include "platform/services/runtime/arrays.h"

struct ListedImage {
  char name[80];
  uint32_t type, width, height, border;
};

// Fills the array with a ListedImage for each image, oldest first. Waits for running writers.
Status GetAllImageInfo(Array1D* images);

// The live image whose pixel (0, 0) lies at this address; kNotAnImage when there is none.
Status GetImageByBuffer(const void* pixels, GRImage_struct** image);

// These three need no lock on the image.
//
// A name that no other listed image of any running process has.
std::string GetProcessUniqueName(const GRImage_struct* image);
// Empty when the image has none.
std::string GetImageName(const GRImage_struct* image);
// Keeps the first 79 bytes.
Status SetImageName(GRImage_struct* image, std::string_view name);
