/*
 * Puts the learning of edge-point templates, and the reading back of what was learnt, behind two
 * families of C entry points. The ovra functions take plain records and report through their
 * return value; the GW ones take host handles and report through an error record. Both run their
 * work inside a call wrapper that is told which images are read or written. The learning calls
 * pack their arguments into LearnInputs and meet in LearnGHTTemplate. The others need an image
 * that already carries a template, and read or set the match options stored with it.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/list_results.h"
#include "geometricmatching/edgepoints/learning/learning.h"
#include "geometricmatching/setup/setups.h"
#include "patternmatching/store/parameters.h"

using namespace GeometricMatching;
using namespace GeometricMatching::GHT;
using namespace PMParameters;

// Callers outside this program read the record by its layout, so a change of its size has to stop
// the build here.
static_assert(sizeof(GeometricTemplateInfo_struct) == 88);

namespace {

// Starts from the defaults of GHTLearnSetup and overwrites five of them if the caller gave a
// record; with null `options` the defaults stand.
void LearnFromRecords(GRImage_struct* image, const CurveOptions* curveOptions,
                      const GHTAdvancedLearnOptions_struct* options, const LearnInputs& inputs) {
  GHTLearnSetup setup(curveOptions);
  if (options) {
    // The setup takes its options as pairs of id and double, hence the conversion of the integer
    // factor.
    setup.Apply(OptionList{{9, options->minimumScale},
                           {10, options->maximumScale},
                           {11, options->minimumAngle},
                           {12, options->maximumAngle},
                           {13, double(options->subsamplingFactor)}});
  }
  LearnGHTTemplate(image, setup.options, inputs);
}

// Here the options arrive as the bytes of a setup in a host handle, so LoadSetup rebuilds the
// whole setup and no single option is applied.
void LearnFromSetup(GRImage_struct* image, GWHandle setup, const LearnInputs& inputs) {
  LearnGHTTemplate(image, LoadSetup<GHTLearnSetup>(HostElements<uint8_t>(setup)).options, inputs);
}

// Copies the template's mask and weights into those of the two images that were given, and returns
// the template for its other values. DuplicateImage takes the source first, so the direction is
// the reverse of that in LearnGHTTemplate.
auto TemplateWithImages(const GRImage_struct* image, GRImage_struct* mask,
                        GRImage_struct* weights) {
  auto model = GetGHTTemplate(image);
  if (mask) ThrowIfError(DuplicateImage(model->maskImage, mask));
  if (weights) ThrowIfError(DuplicateImage(model->weightImage, weights));
  return model;
}

// Moves a stored option list into an array that the result record owns from then on. An empty list
// leaves both the pointer and the count as they were, so the record must start with null and zero.
void HandOver(OptionSpan options, GeometricStoredOption_struct*& entries, int32_t& count) {
  if (options.empty()) return;
  entries = NewResult<GeometricStoredOption_struct>(options.size()).release();
  // The count doubles as the write index: starting from 0, three options fill entries 0 to 2 and
  // leave it at 3.
  for (const auto& [id, value] : options) entries[count++] = {id, value};
}

}  // namespace

// Learns without a weight image and marks the template with kFirstFormat. A null mask is accepted.
extern "C" int ovraLearnGeometricPattern2(GRImage_struct* image, PointFloat originOffset,
                                          double angleOffset, const CurveOptions* curveOptions,
                                          const GHTAdvancedLearnOptions_struct* options,
                                          const GRImage_struct* mask) {
  // The image is claimed for writing because learning attaches the template to it;
  // LearnGHTTemplate takes no lock of its own.
  return CCall(40415, {Write(image), ReadIfGiven(mask)}, [&] {
    LearnFromRecords(image, curveOptions, options,
                     {mask, nullptr, originOffset, angleOffset, kFirstFormat});
  });
}

extern "C" int ovraLearnGeometricPattern3(GRImage_struct* image, PointFloat originOffset,
                                          double angleOffset, const CurveOptions* curveOptions,
                                          const GHTAdvancedLearnOptions_struct* options,
                                          const GRImage_struct* mask,
                                          const GRImage_struct* weights) {
  return CCall(40639, {Write(image), ReadIfGiven(mask), ReadIfGiven(weights)}, [&] {
    // Leaving out the last member gives the template the default format of LearnInputs,
    // kFormatWithStartFactors, unlike the call above.
    LearnFromRecords(image, curveOptions, options, {mask, weights, originOffset, angleOffset});
  });
}

extern "C" void GW_LearnGeometricPattern_v2(GW_GRImage_struct* image, GWHandle setup,
                                            GW_GRImage_struct* mask, const PointFloat* originOffset,
                                            double angleOffset, GW_Error_struct* error) {
  // NotNull stands before the lambda's use of `*originOffset`. It hands no image to the lambda,
  // which gets one argument for each of the other entries, in their order.
  GWCall(
      1090, error, {Write(image), NotNull(mask, originOffset), ReadIfGiven(mask)},
      [&](auto* learnt, auto* edits) {
        LearnFromSetup(learnt, setup, {edits, nullptr, *originOffset, angleOffset, kFirstFormat});
      });
}

extern "C" void GW_LearnGeometricPattern_v3(GW_GRImage_struct* image, GWHandle setup,
                                            GW_GRImage_struct* mask, GW_GRImage_struct* weights,
                                            const PointFloat* originOffset, double angleOffset,
                                            GW_Error_struct* error) {
  // The mask and the offset are required, while `weights` is left out of NotNull and may be null.
  // The lambda therefore takes three images, the last of which can be absent.
  GWCall(1090, error,
         {Write(image), NotNull(mask, originOffset), ReadIfGiven(mask), ReadIfGiven(weights)},
         [&](auto* learnt, auto* edits, auto* weightImage) {
           LearnFromSetup(learnt, setup, {edits, weightImage, *originOffset, angleOffset});
         });
}

extern "C" GeometricTemplateInfo_struct* ovraGetGeometricPatternTemplateInformation(
    const GRImage_struct* templateImage, GRImage_struct* mask, GRImage_struct* weights) {
  using Info = GeometricTemplateInfo_struct;
  // The mask and the weights are outputs here and so are claimed for writing, while the template
  // image is just read.
  return CCallReturning(
      40656, {Read(templateImage), WriteIfGiven(mask), WriteIfGiven(weights)}, [&] {
        const PMParametersData stored = GetPMParameters(templateImage);
        const auto model = TemplateWithImages(templateImage, mask, weights);
        // Made after the images are copied, so a failed copy leaves no record behind. The two
        // members named are the arrays that HandOver fills.
        auto info = NewResult<Info, &Info::matchOptions, &Info::presets>();
        HandOver(stored.lists[kGeometricList], info->matchOptions, info->matchOptionCount);
        HandOver(stored.lists[kPresetList], info->presets, info->presetCount);
        info->curveOptions = model->learnOptions.curveOptions;
        info->originOffset = ToDouble(model->originOffset);
        info->angleOffset = model->angleOffset;
        return info;
      });
}

extern "C" void GW_GetGPMTemplateInformation(GW_GRImage_struct* templateImage,
                                             GW_GRImage_struct* mask, GW_GRImage_struct* weights,
                                             GeometricTemplateOffsets* offsets,
                                             CurveOptions* curveOptions, GWHandle matchOptions,
                                             GWHandle presets, GW_Error_struct* error) {
  GWCall(40181, error, {Read(templateImage), WriteIfGiven(mask), WriteIfGiven(weights)},
         [&](auto* image, auto* edits, auto* weightImage) {
           // Cleared before the template is looked up, so a caller whose image has none finds
           // zeros and not leftovers. The curve options get no such default.
           SetIfGiven(offsets, GeometricTemplateOffsets{});
           const PMParametersData stored = GetPMParameters(image);
           const auto model = TemplateWithImages(image, edits, weightImage);
           const auto [x, y] = model->originOffset;
           SetIfGiven(offsets, GeometricTemplateOffsets{x, y, model->angleOffset});
           SetIfGiven(curveOptions, model->learnOptions.curveOptions);
           // The lists go to handles that the host supplies, where the ovra counterpart allocates
           // arrays for its record.
           FillHostList(stored.lists[kGeometricList], matchOptions);
           FillHostList(stored.lists[kPresetList], presets);
         });
}

extern "C" void GW_PrivGetGPMTemplateLearnAngles(GW_GRImage_struct* templateImage,
                                                 int32_t angles[2], GW_Error_struct* error) {
  GWCall(40181, error, {Read(templateImage), NotNull(angles)}, [&](auto* image) {
    // Set before the lookup, so that if it throws the caller is left with the whole circle.
    angles[0] = 0, angles[1] = 360;
    const GHTLearnOptions options = GetGHTTemplate(image)->learnOptions;
    // The conversion cuts towards zero: 44.9 becomes 44, and -44.9 becomes -44.
    angles[0] = int32_t(options.minimumAngle), angles[1] = int32_t(options.maximumAngle);
  });
}

extern "C" int ovraSetAdvancedGeometricPatternOptions(GRImage_struct* templateImage,
                                                      const AdvancedSetupDataOption_struct* entries,
                                                      int32_t entryCount) {
  return CCall(40653, {Write(templateImage)}, [&] {
    // Options are refused for an image that was not learnt.
    ThrowUnless(ImageHasTemplateInfo(templateImage), kTemplateNotLearned);
    OptionList options = CopyCallerOptions(entries, entryCount);
    // Callers count the ids from the start of this group, while the store keeps them above a base:
    // id 2 is stored as kGeometricOptionBase + 2.
    for (auto& option : options) option.id += kGeometricOptionBase;
    SetAdvancedPMOptionsImpl(templateImage, kGeometricList, options);
  });
}
