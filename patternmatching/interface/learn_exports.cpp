/*
 * Exposes pattern learning in its versions 4, 5 and 6, each for C callers and for hosts, and a
 * private look at the gradient pyramid. The six learning entries go through Learn or HostLearn,
 * which fill a LearnRequest and hand it to LearnPattern4Front. The version travels with the
 * request, so one implementation serves them all and picks its behaviour by that number. Version 4
 * has no second image; 5 and 6 take the same parameters.
 */
#include "frame/calls/export.h"
#include "frame/calls/image_lists.h"
#include "gw/pattern_learning.h"
#include "patternmatching/interface/learn_front.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/template/template_learner.h"
#include "patternmatching/store/template_parts.h"
#include "platform/services/images/pixel_types.h"

using namespace PatternMatching;

namespace {

int Learn(uint32_t id, uint32_t version, GRImage_struct* image, const GRImage_struct* second,
          const GRImage_struct* mask, uint32_t learnMode, const RotationAngleRange* angles,
          OptionSpan options, LearnPattern4Results* results,
          const char* name = __builtin_FUNCTION()) {
  // The body may dereference angles and results because NotNull refuses null ones before it runs.
  // The image is listed as written, since what is learnt gets attached to it.
  const int succeeded = CCall(
      id, {NotNull(angles, results), Write(image), ReadIfGiven(second), ReadIfGiven(mask)},
      [&] {
        LearnPattern4Front({image, second, mask, learnMode, *angles, options, version}, *results);
      },
      name);
  // A failure can come after some levels were filled in, for instance when the grey values succeed
  // and the gradients do not, so the whole struct is reset. Null results are themselves a failure
  // and are left alone.
  if (!succeeded && results) *results = {0, -1, -1, -1, -1};
  return succeeded;
}

void HostLearn(uint32_t id, uint32_t version, GW_GRImage_struct* image,
               const GW_GRImage_struct* second, const GW_GRImage_struct* mask, uint32_t learnMode,
               const RotationAngleRange* angles, GWHandle options, LearnPattern4Results* results,
               GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto learn = [&](auto* learnt, auto* companion, auto* excluded) {
    // A 16-bit image that states no bit depth is refused from version 6 on, while versions 4 and 5
    // go on with it. 8-bit images do not meet this test.
    const bool lacksDepth = IsOneOf<PixelI16, PixelU16>(learnt->type) && BitDepthOf(learnt) == 0;
    ThrowUnless(version < kLearnPattern6Version || !lacksDepth, kPatternNoBitDepth);
    LearnPattern4Front(
        {learnt, companion, excluded, learnMode, *angles, HostOptions(options), version}, *results);
  };
  GWCall(id, error,
         {Write(image), ReadIfGiven(second), ReadIfGiven(mask), NotNull(angles, results)}, learn,
         name);
}

}  // namespace

extern "C" int ovraLearnPattern4(GRImage_struct* image, const GRImage_struct* mask,
                                 uint32_t learnMode, const RotationAngleRange* angleRange,
                                 const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                                 LearnPattern4Results* results) {
  // Null stands for the second image, which this version does not have, so the request carries no
  // companion.
  return Learn(40549, kLearnPattern4Version, image, nullptr, mask, learnMode, angleRange,
               CallerElements(options, numOptions), results);
}

extern "C" int ovraLearnPattern5(GRImage_struct* image, const GRImage_struct* secondImage,
                                 const GRImage_struct* mask, uint32_t learnMode,
                                 const RotationAngleRange* angleRange,
                                 const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                                 LearnPattern4Results* results) {
  // The second image is not learnt from; a copy of it is kept with the result as its companion.
  return Learn(40627, kLearnPattern5Version, image, secondImage, mask, learnMode, angleRange,
               CallerElements(options, numOptions), results);
}

extern "C" int ovraLearnPattern6(GRImage_struct* image, const GRImage_struct* secondImage,
                                 const GRImage_struct* mask, uint32_t learnMode,
                                 const RotationAngleRange* angleRange,
                                 const AdvancedSetupDataOption_struct* options, int32_t numOptions,
                                 LearnPattern4Results* results) {
  // From this version on the template learner is also told to harden the mask.
  return Learn(40638, kLearnPattern6Version, image, secondImage, mask, learnMode, angleRange,
               CallerElements(options, numOptions), results);
}

extern "C" void GW_LearnPattern4(GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                 uint32_t learnMode, const RotationAngleRange* angleRange,
                                 GWHandle options, LearnPattern4Results* results,
                                 GW_Error_struct* error) {
  HostLearn(40547, kLearnPattern4Version, image, nullptr, mask, learnMode, angleRange, options,
            results, error);
}

extern "C" void GW_LearnPattern5(GW_GRImage_struct* image, const GW_GRImage_struct* secondImage,
                                 const GW_GRImage_struct* mask, uint32_t learnMode,
                                 const RotationAngleRange* angleRange, GWHandle options,
                                 LearnPattern4Results* results, GW_Error_struct* error) {
  HostLearn(40626, kLearnPattern5Version, image, secondImage, mask, learnMode, angleRange, options,
            results, error);
}

extern "C" void GW_LearnPattern6(GW_GRImage_struct* image, const GW_GRImage_struct* secondImage,
                                 const GW_GRImage_struct* mask, uint32_t learnMode,
                                 const RotationAngleRange* angleRange, GWHandle options,
                                 LearnPattern4Results* results, GW_Error_struct* error) {
  HostLearn(40637, kLearnPattern6Version, image, secondImage, mask, learnMode, angleRange, options,
            results, error);
}

extern "C" void GW_PrivGetGradientPyramidInformation(const GW_GRImage_struct* image,
                                                     const GW_GRImage_struct* mask, int32_t degrees,
                                                     int32_t levelCount, GWHandle levelImages,
                                                     const int32_t* edgePercentage,
                                                     GW_Error_struct* error) {
  // The number of outputs is known only at run time, so the list of arguments stays empty here and
  // the images are gathered, checked and locked in the body.
  GWCall(40628, error, {}, [&] {
    // The image has to stay first, as read[0] is used below; a null there is refused before the
    // locking.
    std::vector<GRImage_struct*> read{ReferencedImageOrNull(image)};
    const std::vector<GRImage_struct*> outputs = ReferencedImages(levelImages);
    GRImage_struct* const excluded = ReferencedImageOrNull(mask);
    if (excluded) read.push_back(excluded);
    ThrowUnless(read[0], kNotAnImage);
    ThrowUnless(edgePercentage, kNullPointer);
    // Each level needs its own output image: three levels call for a list of exactly three.
    ThrowUnless(std::ssize(outputs) == levelCount, kInternalError);
    return RunWithImagesLocked(read, outputs, [&] {
      // RunWithImagesLocked works with a status, so what the body throws is turned into one within
      // the locks.
      return StatusOf([&] {
        GetGradientPyramidInformationImpl(read[0], excluded, degrees, *edgePercentage, outputs);
      });
    });
  });
}

extern "C" void EnableNonLinearFilterForPyramid(int32_t, double rate, int32_t contrast,
                                                int32_t iterations) {
  // Rate, contrast and iterations are handed over as one set, so they change together.
  SetNonLinearPyramidSettings({rate, contrast, iterations});
}
