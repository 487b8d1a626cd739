/*
 * Estimates the lighting of a picture by fitting a polynomial surface to those of its pixels that
 * count as background. Both entry points check the images, let ComputeSampleMask choose the
 * samples and build a PolynomialFit from them; one then draws the surface as an image, the other
 * returns its coefficients and, on request, a median. The helpers throw, and StatusOf turns that
 * into the returned status.
 */
#include "threshold/flatfield/model.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/pixelwise/mask.h"
#include "platform/services/images/convert.h"
#include "platform/services/regions/rectangles.h"
#include "threshold/flatfield/correction_table.h"
#include "threshold/flatfield/polynomial_surface.h"
#include "threshold/flatfield/region.h"
#include "threshold/local/local_threshold.h"

namespace {

void CheckImages(const GRImage_struct* source, const GRImage_struct* mask,
                 const GRImage_struct* destination) {
  constexpr int kFewestPixels = 32;
  ThrowUnless(IsInteger(source->type), kTypeNotSupported);
  ThrowUnless(!destination || destination->type == source->type, kTypesDiffer);
  // The product is taken in 64 bits so that large sides cannot overflow it. 4 x 8 pixels are just
  // enough, 5 x 6 are too few.
  ThrowUnless(int64_t{source->width} * source->height >= kFewestPixels, kNoPixels);
  ThrowUnless(!mask || IsInteger(mask->type), kTypeNotSupported);
  ThrowUnless(!mask || SameSize(mask, source), kSizesDiffer);
}

// Makes the U8 `samples` 1 where the pixels of the images, which have one integer type, pass.
template <class Passes, class... Images>
void MarkSamples(GRImage_struct* samples, Passes passes, const GRImage_struct* first,
                 const Images&... others) {
  // The resize comes before any pixel is read, so `samples` must not be one of the images that are
  // tested.
  ThrowIfError(ResizeImage(samples, first->width, first->height));
  ForIntegerType(first->type, [&]<class P>(P) {
    ParallelMapPixels(WritablePixelsOf<PixelU8>(samples), passes, PixelsOf<P>(first),
                      PixelsOf<P>(others)...);
  });
}

void RejectBelowFit(const GRImage_struct* source, const GRImage_struct* mask,
                    FlatFieldModelParameters_struct parameters, int order,
                    GRImage_struct* samples) {
  // The first, rough fit is a plane or a quadratic whatever order is asked for. `parameters` is a
  // copy, so the order of the final fit is not affected.
  parameters.polynomialOrder = std::clamp(order, 1, 2);
  // Has the type of the source because MarkSamples reads both images as one type. With a fitted
  // value of 120 a pixel of 119 is dropped and one of 120 kept.
  const AutoGRImage model(source->type, source->width, source->height);
  PolynomialFit(source, mask, parameters).Draw(model, BoundsOf(source));
  // Pixels of 0 and 1 never count.
  MarkSamples(
      samples, [](int pixel, int fitted) { return pixel >= std::max(fitted, 2); }, source, model);
}

// The local threshold writes 1 on the dark objects; the samples are the opposite, 1 where no
// object was found.
void RejectDarkObjects(const GRImage_struct* source,
                       const FlatFieldRejectionOptions_struct& options, uint32_t localMethod,
                       GRImage_struct* samples) {
  const AutoGRImage objects(source->type);
  ThrowIfError(LocalThresholdImpl(source, objects,
                                  {options.windowWidth, options.windowHeight, localMethod,
                                   options.deviationFactor, OVRA_DARK_OBJECTS,
                                   /*replaceValue=*/1}));
  MarkSamples(
      samples, [](int object) { return object == 0; }, objects);
}

// What PolynomialFit takes as its samples: null, the mask itself, or the U8 image `spare`.
const GRImage_struct* ComputeSampleMask(const GRImage_struct* source, const GRImage_struct* mask,
                                        const FlatFieldModelParameters_struct& parameters,
                                        const FlatFieldRejectionOptions_struct& rejection,
                                        GRImage_struct* spare) {
  // PolynomialFit reads its samples as U8, so a mask of another type has to be turned into 0 and 1
  // first. Testing for nonzero keeps a value such as 256, which has no bits in its low byte.
  const bool maskIsU8 = !mask || mask->type == OVRA_IMAGE_U8;
  if (!rejection.enabled) {
    if (maskIsU8) return mask;
    MarkSamples(
        spare, [](int chosen) { return chosen != 0; }, mask);
    return spare;
  }

  // As unsigned a negative method becomes a huge number, so one comparison refuses both ends of
  // the range.
  ThrowUnless(uint32_t(rejection.method) <= OVRA_REJECT_MEAN_AND_DEVIATION, kInternalError);
  ThrowUnless(maskIsU8, kTypeNotSupported);
  if (rejection.method == OVRA_REJECT_BELOW_FIT) {
    RejectBelowFit(source, mask, parameters, rejection.preliminaryOrder, spare);
  } else {
    RejectDarkObjects(source, rejection,
                      rejection.method == OVRA_REJECT_BACKGROUND_CORRECTION
                          ? OVRA_LOCAL_BACKGROUND_CORRECTION
                          : OVRA_LOCAL_MEAN_AND_DEVIATION,
                      spare);
  }
  // A sample must pass both the rejection and the mask. The local threshold has not seen the mask,
  // so this step is what keeps masked pixels out.
  if (mask) ThrowIfError(MaskImpl(spare, mask, spare));
  return spare;
}

}  // namespace

Status EstimateFlatFieldModelImage(const GRImage_struct* source, const GRImage_struct* mask,
                                   GRImage_struct* destination, GRImage_struct* samplesOut,
                                   const ROI_struct* roi,
                                   const FlatFieldModelParameters_struct& parameters,
                                   const FlatFieldRejectionOptions_struct& rejection) {
  return StatusOf([&] {
    CheckImages(source, mask, destination);
    // `samples` may point to this image and is used again at the end, so it has to live as long as
    // the whole calculation.
    const AutoGRImage spare(OVRA_IMAGE_U8);
    const GRImage_struct* samples = ComputeSampleMask(source, mask, parameters, rejection, spare);
    // The region limits only what is drawn. The fit uses samples from the whole image, also those
    // outside the region.
    const FlatFieldRegion region(roi, source);
    const PolynomialFit fit(source, samples, parameters);

    // `target` can be another image than the destination and then takes the source's attributes
    // first. Drawing needs only the finished fit, not the pixels of the source.
    WriteApart(source, destination, [&](GRImage_struct* target) {
      if (target != destination) ThrowIfError(CopyAttributes(source, target));
      ThrowIfError(ResizeImage(target, source->width, source->height));
      TakeBitDepth(source, target);
      // Draw fills just the bounds of the region, so the rest must be set to 0 beforehand. A
      // region with a shape also needs the mask afterwards, to clear the pixels inside its bounds
      // but outside its outline.
      if (!region.IsWholeImage()) ThrowIfError(ClearImage(target));
      fit.Draw(target, region.bounds());
      if (region.shape()) ThrowIfError(MaskImpl(target, region.shape(), target));
    });
    // Without rejection `samples` may be null, so there is nothing that could be converted.
    if (samplesOut && rejection.enabled) ThrowIfError(Convert(samples, samplesOut));
  });
}

Status EstimateFlatFieldModelCoefficients(const GRImage_struct* source, const GRImage_struct* mask,
                                          const FlatFieldModelParameters_struct& parameters,
                                          const FlatFieldRejectionOptions_struct& rejection,
                                          std::vector<double>& coefficients, int32_t* median) {
  return StatusOf([&] {
    CheckImages(source, mask, nullptr);
    const AutoGRImage spare(OVRA_IMAGE_U8);
    const PolynomialFit fit(source, ComputeSampleMask(source, mask, parameters, rejection, spare),
                            parameters);
    coefficients = fit.Coefficients();
    if (!median) return;
    // The median is that of the drawn model, so of values already rounded and limited to the
    // source's type, over the whole image and not only the samples.
    const AutoGRImage model(source->type, source->width, source->height);
    fit.Draw(model, BoundsOf(source));
    *median = ComputeRegionMedian(model);
  });
}
