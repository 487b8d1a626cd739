// The local and the colour threshold, which turn a region into black and white before it is read,
// and the removal of particles. Failures are thrown.
#pragma once

#include "ocr/segmentation/ink.h"
#include "platform/services/images/images.h"

namespace Ocr {

// Thresholds the whole source into a U8 image by the local or the colour strategy. Returns the
// settings by which that image is read.
ThresholdSettings ApplyStrategy(const ThresholdSettings& settings, const GRImage_struct* source,
                                GRImage_struct* binary);

// White, or black if white is a colour of the characters.
uint8_t PaperOf(const ColourStrategy& colour, uint32_t imageType);

// The U8 image becomes the ink's mask, with the border that particle functions need.
void DrawInkMask(const Ink& ink, GRImage_struct* mask);

// The U8 image becomes the ink's pixels, with paper for the particles that touch its edge, or that
// do not survive so many erosions.
void RemoveBorderParticles(const Ink& ink, uint8_t paper, GRImage_struct* cleaned);
void RemoveSmallParticles(const Ink& ink, int erosions, uint8_t paper, GRImage_struct* cleaned);

}  // namespace Ocr
