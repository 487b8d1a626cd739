// The structural similarity index of two U8 images of one size; ovra/similarity.h has the rules.
//
// `map` may be null, or one of the two images. It becomes a float image with the size and border of
// `first`. Refused images leave the score and the components alone.
#pragma once

#include "ovra/similarity.h"
#include "platform/services/images/images.h"

// Gaussian-weighted means, variances and covariance. The window size is odd.
Status NormalSSIMImpl(const GRImage_struct* first, const GRImage_struct* second,
                      GRImage_struct* map, int32_t windowSize, double& score,
                      SSIMComponents& components);

// Box sums of pixels and of products of gradients; the time hardly grows with the window.
Status FastSSIMImpl(const GRImage_struct* first, const GRImage_struct* second, GRImage_struct* map,
                    int32_t windowSize, double& score, SSIMComponents& components);
