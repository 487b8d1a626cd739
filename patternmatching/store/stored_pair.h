#pragma once

#include "frame/objects/property_exchange.h"
#include "patternmatching/pyramidal/template/learnt_template.h"

namespace PatternMatching {

// `image` is the image that a pair is loaded for, with its pixels, and null in the other passes. A
// loaded pair is checked against it, and as safe to search with as a learnt one. Throws; most of
// what may be wrong with the rotation levels is reported as kOutOfMemory.
void ExchangeLearntTemplatePair(PropertyExchange& exchange, LearntTemplatePair& pair,
                                const GRImage_struct* image, uint32_t contentVersion);

// An empty image stands for none.
void ExchangeImage(PropertyExchange& exchange, SharedImage& image);

}  // namespace PatternMatching
