#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/fits/ellipse_fit.h"
#include "operators/geometric/perspective.h"
#include "operators/levels/equalize.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/drawing/overlay_painter.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/convert.h"
#include "platform/services/regions/roi.h"
#include "private/conversions.h"

namespace {

constexpr uint32_t kPrivateId = 40181;

uint32_t FileTypeCode(std::string_view name) {
  constexpr std::string_view kNames[] = {"BMP", "TQMX", "TIFF", "JPEG", "PNG", {}, "JPEG2000"};
  const auto found = std::ranges::find(kNames, name);
  ThrowUnless(found != std::end(kNames), kFileTypeNotSupported);
  return uint32_t(found - kNames);
}

// Of a FilePixelFormat_enum.
uint32_t BitsPerPixel(uint32_t pixelFormat) {
  constexpr uint8_t kBits[] = {1,  2,  4,  8,  0,  16, 16, 16, 24, 24, 32,
                               32, 32, 32, 48, 64, 0,  32, 48, 64, 64};
  ThrowUnless(pixelFormat < std::size(kBits) && kBits[pixelFormat], kBadFilePixelDepth);
  return kBits[pixelFormat];
}

}  // namespace

extern "C" int Ord_67(GRImage_struct* destination, const GRImage_struct* source,
                      const HistogramReport_struct* histogram, float minimum, float maximum,
                      const GRImage_struct* mask) {
  return CCall(440, {Read(source), ReadIfGiven(mask), Write(destination)}, [&] {
    const HistogramReport_struct h = histogram ? *histogram : HistogramReport_struct{};
    const HistogramReport report{TypedArray1D<int32_t>(CallerElements(h.histogram, h.classCount)),
                                 h.min,
                                 h.max,
                                 h.start,
                                 h.width,
                                 h.mean,
                                 h.stdDev,
                                 h.numPixels};
    return EqualizeImpl(source, mask, destination, &report, {minimum, maximum});
  });
}

extern "C" int Ord_294(const Array1D* points, FittedEllipse2* fit, const FitEllipseOptions* options,
                       Array1D* usedPoints) {
  return CCall(kPrivateId, {NotNull(points, fit)}, [&] {
    EllipseFit e{};
    TypedArray1D<int32_t> used;
    ThrowIfError(FitEllipseDispatch(ElementsOf<PointFloat>(points),
                                    options ? *options : kDefaultEllipseFitOptions, e, &used));
    *fit = {e.centre, e.majorAxis, e.minorAxis,         e.area, e.perimeter, e.error,
            e.valid,  nullptr,     int32_t(used.size())};
    if (usedPoints) std::ranges::copy(used, ResizedElements<int32_t>(usedPoints, used.size()));
  });
}

extern "C" int Ord_295(GRImage_struct* image, const Array1D* palette, const char* group) {
  const std::string_view name = group ? group : "";
  return CCall(40224, {Write(image), NotNull(palette)}, [&] {
    return MergeOverlays(image, image, CallersPalette(ElementsOf<PaletteEntry_struct>(palette)),
                         {&name, group ? 1u : 0u});
  });
}

extern "C" int Ord_359(const GRImage_struct* image, const char* key, int32_t* has) {
  // What is no image is reported under the number of ovraEnumerateCustomKeys.
  return CCall(IsImage(image) ? kPrivateId : 459, {Read(image), NotNull(key, has)},
               [&] { return HasCustomDataKey(image, key, has); });
}

extern "C" int Priv_ConvertByLookup(GRImage_struct* destination, const GRImage_struct* source,
                                    const float* table) {
  return CCall(40126, {Read(source), Write(destination), NotNull(table)}, [&] {
    return ConvertByLookup(source, destination,
                           {table, source->type == OVRA_IMAGE_U8 ? 256u : 65536u});
  });
}

extern "C" int Priv_GetFileInfo(const char* fileName, uint32_t* imageType, int32_t* width,
                                int32_t* height, uint32_t* fileType, uint32_t* bitsPerPixel) {
  return CCall(40130, {NotNull(fileName)}, [&] {
    ImageFileInfo info;
    ThrowIfError(zrlumsvc_GetFileInfo(fileName, &info));
    SetIfGiven(imageType, info.type);
    SetIfGiven(width, info.width);
    SetIfGiven(height, info.height);
    SetIfGiven(fileType, FileTypeCode(info.typeName));
    SetIfGiven(bitsPerPixel, BitsPerPixel(info.pixelFormat));
  });
}

extern "C" void Priv_SetUseIPP(uint32_t /*on*/, GW_Error_struct* error) {
  GWCall(kPrivateId, error, {}, [] {});
}

extern "C" void Priv_GW_ScalarProduct(GWHandle a, GWHandle b, int32_t* product,
                                      GW_Error_struct* error) {
  GWCall(kPrivateId, error, {NotNull(product)}, [&] {
    const auto first = HostElements<const int16_t>(a), second = HostElements<const int16_t>(b);
    uint32_t sum = 0;
    for (size_t i = 0; i < std::min(first.size(), second.size()); ++i) sum += first[i] * second[i];
    *product = int32_t(sum);
  });
}

extern "C" void Priv_GW_GetPerspectiveTransform(const GW_ROI* rectangle, const GW_ROI* quadrangle,
                                                GWHandle transform, GW_Error_struct* error) {
  GWCall(kPrivateId, error, {}, [&] {
    return GetPerspectiveTransformImpl(AutoROI::OrEmpty(rectangle), AutoROI::OrEmpty(quadrangle),
                                       *CZRGWArray2D<double>(transform));
  });
}

extern "C" void Priv_GW_PerpectiveWarpImage(const GW_GRImage_struct* source,
                                            GW_GRImage_struct* destination, GWHandle transform,
                                            int32_t interpolation, int32_t reserved, float fill,
                                            GW_Error_struct* error) {
  GWCall(kPrivateId, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    CZRGWArray2D<double> coefficients(transform);
    ThrowUnless(coefficients->rows() == 3 && coefficients->columns() == 3, kBadWindowSize);
    return PerspectiveWarpImpl(from, to, *coefficients, interpolation, reserved, fill);
  });
}
