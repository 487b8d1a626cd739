/*
 * Keeps pattern templates attached to an image and moves them to and from a byte block. Sizing,
 * saving and loading all run through ExchangePatternTemplateDescriptors, so the order of the
 * fields there is the stored format. The descriptors come first, then the block of the base class,
 * whose payload is the optional model. ContentVersionOf derives the version of a record from its
 * parts, and that version decides which fields are there.
 */
#include "patternmatching/store/extra_info.h"

#include "patternmatching/store/stored_pair.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

// The content versions that brought something new.
constexpr uint32_t kWithPresenceWords = 0x50006;
constexpr uint32_t kWithLearntRecord = 0x61000;
constexpr uint32_t kWithoutMask = 0x71000;  // written without mask, pair and learn info
constexpr uint32_t kWithModel = 0x71010;
constexpr uint32_t kWithMask = 0x90000;
constexpr uint32_t kWithPair = 0x130000;
constexpr uint32_t kWithLearnInfo = 0x131000;

// Parts with learn info or a pair keep their own content version; otherwise the mask alone decides
// between 0x90000 and 0x71000. Both lie below kWithPair, so such records have no word for a pair.
uint32_t ContentVersionOf(const Descriptors& parts, VersionMode mode) {
  if (mode == VersionMode::kNewestRead) return kLearnPattern6Version;
  if (parts.hasLearnInfo || parts.pair) return parts.contentVersion;
  return parts.recordMask ? kWithMask : kWithoutMask;
}

void ExchangePair(PropertyExchange& exchange, Descriptors& parts, const GRImage_struct* image,
                  uint32_t version) {
  // This is a copy, so saving leaves the shared pair alone, and loading installs a new one.
  LearntTemplatePair pair = parts.pair ? *parts.pair : LearntTemplatePair{};
  ExchangeLearntTemplatePair(exchange, pair, image, version);
  if (exchange.IsLoading()) parts.pair = std::make_shared<LearntTemplatePair>(std::move(pair));
}

void ExchangePatternTemplateDescriptors(PropertyExchange& exchange, Descriptors& parts,
                                        const GRImage_struct* image, uint32_t version) {
  const auto isPresent = [&](const auto& part, uint32_t since) {
    // Loading overwrites the word with the stored one, while sizing and saving pass on whether the
    // part exists. A version before `since` has no such word, and the part then counts as absent.
    uint32_t word = version >= since && part;
    if (version >= since) exchange(word);
    return word != 0;
  };
  const bool sampled = isPresent(parts.sampledTemplate, kWithPresenceWords);
  const bool record = isPresent(parts.learntRecord, kWithLearntRecord);
  const bool colour = isPresent(parts.colourTemplate, kWithPresenceWords);
  const bool pair = isPresent(parts.pair, kWithPair);
  if (image && (sampled || record || pair || version < kWithPresenceWords))
    ThrowUnless(IsInteger(image->type), kTypeNotSupported);

  // At most one of these three is exchanged, even if several words are set: the sampled template
  // goes before the record, and that before the colour template.
  if (sampled) {
    ThrowIfError(ExchangeSampledPatternTemplate(exchange, parts, image));
  } else if (record) {
    ThrowIfError(ExchangeSampledTemplateData(exchange, parts, image, version));
  } else if (colour) {
    ThrowUnless(!image || IsOneOf<PixelRGB32, PixelHSL32>(image->type), kTypeNotSupported);
    ThrowIfError(ExchangeColourPatternTemplate(exchange, parts, image, version));
  }
  if (pair) ExchangePair(exchange, parts, image, version);
  if (record && version >= kWithLearnInfo)
    exchange(parts.hasLearnInfo, parts.matchOffset, parts.angleOffset);
}

}  // namespace

TemplateContent PatternMatchingExtraInfo::ContentOf(const GRImage_struct* image) {
  IImageExtraInfo* found = nullptr;
  ThrowIfError(GetExtraInfo(image, kClassId, &found));
  // This releases the reference on return, after the content has been copied.
  const auto held = ComPtr<IImageExtraInfo>::Adopt(found);
  const auto* object = dynamic_cast<PatternMatchingExtraInfo*>(found);
  return object ? object->content_ : TemplateContent{};
}

void PatternMatchingExtraInfo::Attach(GRImage_struct* image, TemplateContent content) {
  ThrowIfError(SetExtraInfo(image, kClassId,
                            NewComObject<PatternMatchingExtraInfo>(std::move(content)).get()));
}

// The output is cleared first, so it stays null if creating the copy throws.
HRESULT PatternMatchingExtraInfo::Clone(IImageExtraInfo** copy) {
  *copy = nullptr;
  *copy = NewComObject<PatternMatchingExtraInfo>(content_).Detach();
  return S_OK;
}

HRESULT PatternMatchingExtraInfo::GetVersion(uint32_t* version, VersionMode mode) {
  // Content 0x71000 is reported as 0x71010, because Load expects the model block only from that
  // version on, and Save adds the block to every record.
  const uint32_t content = ContentVersionOf(content_.parts, mode);
  *version = content < kWithMask ? kWithModel : content;
  return S_OK;
}

HRESULT PatternMatchingExtraInfo::GetSize(uint32_t* bytes, VersionMode mode) {
  Lumeno::PropertyExchangeGetSize exchange;
  ExchangePatternTemplateDescriptors(exchange, content_.parts, nullptr,
                                     ContentVersionOf(content_.parts, mode));
  // The middle term is the length word that Save puts before the block.
  const size_t size = exchange.Position() + sizeof(uint32_t) + Lumeno::StoredSize(*this);
  ThrowUnless(size <= INT32_MAX, kSignedCountTooLarge);
  *bytes = uint32_t(size);
  return S_OK;
}

HRESULT PatternMatchingExtraInfo::Save(GRImage_struct*, uint8_t* block, uint8_t** end) {
  // On entry *end limits the block; on return it points behind the last byte written.
  Lumeno::StrPropertyExchangeSave exchange({block, *end});
  ExchangePatternTemplateDescriptors(exchange, content_.parts, nullptr,
                                     ContentVersionOf(content_.parts, VersionMode::kWritten));
  // The length counts itself: a stored size of 100 bytes gives 104.
  auto length = uint32_t(sizeof(uint32_t) + Lumeno::StoredSize(*this));
  exchange(length, *this);
  *end = block + exchange.Position();
  return S_OK;
}

HRESULT PatternMatchingExtraInfo::Load(GRImage_struct* image, const uint8_t* block,
                                       uint32_t storedVersion, const uint8_t** end) {
  ThrowUnless(storedVersion <= kLearnPattern6Version, kPatternTemplateTooNew);
  Lumeno::StrPropertyExchangeLoad exchange({block, *end});
  // The parts are filled separately, so a failed exchange leaves the old ones in place.
  Descriptors parts;
  parts.contentVersion = storedVersion;
  ExchangePatternTemplateDescriptors(exchange, parts, image, storedVersion);
  content_.parts = std::move(parts);
  const uint8_t* rest = block + exchange.Position();
  if (storedVersion >= kWithModel) return PXExtraInfoBase::Load(image, rest, storedVersion, end);
  *end = rest;
  return S_OK;
}

void PatternMatchingExtraInfo::ExchangePayload(PropertyExchange& exchange,
                                               const GRImage_struct* image) {
  bool present = content_.model != nullptr;
  exchange(present);
  if (present) ThrowIfError(ExchangeStoredTemplateModel(exchange, content_.model, image));
}

HRESULT PatternMatchingExtraInfo::GetInfoTypes(uint32_t* mask) {
  const Descriptors& parts = content_.parts;
  // Bits are added to the caller's mask, which is not cleared here.
  if (parts.sampledTemplate || parts.learntRecord) *mask |= kInfoPatternTemplate;
  if (parts.colourTemplate) *mask |= kInfoColourTemplate;
  if (content_.model) *mask |= kInfoGeometricModel;
  if (parts.pair && parts.pair->greyValues) *mask |= kInfoGreyValueTemplate;
  if (parts.pair && parts.pair->gradients) *mask |= kInfoGradientTemplate;
  return S_OK;
}

HRESULT PatternMatchingExtraInfo::DisposeParts(uint32_t mask) {
  Descriptors& parts = content_.parts;
  if (parts.pair) {
    // A clone may hold the same pair, so a reduced copy takes its place, or null once both halves
    // are gone.
    LearntTemplatePair pair = *parts.pair;
    if (mask & kInfoGreyValueTemplate) pair.greyValues = nullptr;
    if (mask & kInfoGradientTemplate) pair.gradients = nullptr;
    parts.pair =
        pair.greyValues || pair.gradients ? std::make_shared<LearntTemplatePair>(pair) : nullptr;
  }
  if (mask & kInfoPatternTemplate) {
    parts.sampledTemplate = nullptr;
    parts.learntRecord = nullptr;
    parts.recordMask = parts.recordCompanion = nullptr;
  }
  if (mask & kInfoColourTemplate) parts.colourTemplate = nullptr;
  // With no part left, the reset also returns the content version and the learn info to their
  // defaults.
  if (!parts.pair && !parts.sampledTemplate && !parts.learntRecord && !parts.colourTemplate)
    parts = {};
  if (mask & kInfoGeometricModel) content_.model = nullptr;
  return S_OK;
}

}  // namespace PatternMatching
