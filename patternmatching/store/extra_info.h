// The object in which an image carries its pattern templates, and takes them into files.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "patternmatching/store/template_parts.h"

namespace PatternMatching {

// Only a loading pass writes to the parts, and only that is given the image. `version` is the
// content version of the record. Each is defined with the matcher that owns the part.
Status ExchangeSampledPatternTemplate(PropertyExchange& exchange, Descriptors& parts,
                                      const GRImage_struct* image);
Status ExchangeSampledTemplateData(PropertyExchange& exchange, Descriptors& parts,
                                   const GRImage_struct* image, uint32_t version);
Status ExchangeColourPatternTemplate(PropertyExchange& exchange, Descriptors& parts,
                                     const GRImage_struct* image, uint32_t version);
Status ExchangeStoredTemplateModel(PropertyExchange& exchange, SharedTemplateModel& model,
                                   const GRImage_struct* image);

struct TemplateContent {
  Descriptors parts;
  SharedTemplateModel model;
};

inline constexpr ExtraInfoClass kPatternMatchingClass{
    .id = MakeGuid("A3B3C857-E5E3-4A0E-70A9-3CA4DB193CA4"),
    .version = 0x71010,
    .tooNew = kGeometricTemplateTooNew,
    .learntFromPixels = true};

// Stored are the parts, without a length, and then the usual block, which holds the model.
class PatternMatchingExtraInfo : public Lumeno::PXExtraInfoBase {
 public:
  static constexpr GUID kClassId = kPatternMatchingClass.id;

  explicit PatternMatchingExtraInfo(TemplateContent content = {})
      : PXExtraInfoBase(kPatternMatchingClass), content_(std::move(content)) {}

  static TemplateContent ContentOf(const GRImage_struct* image);
  static void Attach(GRImage_struct* image, TemplateContent content);

  HRESULT GetVersion(uint32_t* version, VersionMode mode) override;
  HRESULT GetSize(uint32_t* bytes, VersionMode mode) override;
  HRESULT Save(GRImage_struct* image, uint8_t* block, uint8_t** end) override;
  HRESULT Load(GRImage_struct* image, const uint8_t* block, uint32_t storedVersion,
               const uint8_t** end) override;
  HRESULT Clone(IImageExtraInfo** copy) override;
  HRESULT GetInfoTypes(uint32_t* mask) override;
  HRESULT DisposeParts(uint32_t mask) override;

 private:
  void ExchangePayload(PropertyExchange& exchange, const GRImage_struct* image) override;

  TemplateContent content_;
};

}  // namespace PatternMatching
