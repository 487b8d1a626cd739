/*
 * Takes colour histograms of three planes for two kinds of caller. The ovra calls check images and
 * mode, then let CallerReports run the engine on local reports and move them into a newly made
 * result. The GW calls let the engine write into report objects that the host passed in. Ord_297
 * fills reports the caller already holds. The work itself is done by ColorHistogramImpl or
 * ColorHistogram3Impl.
 */
#include "colour/mode_arguments.h"
#include "colour/planes/histogram.h"
#include "frame/objects/host_array.h"
#include "gw/colour.h"
#include "private/colour.h"

namespace {

using HostReport = CZRGWDataType<HistogramReport>;

// The cast turns a negative mode into a huge number, so one comparison refuses both ends: -1
// becomes 4294967295, which is above kColourCIEXYZ.
Step RequireAnyMode(int32_t mode) {
  return Require(uint32_t(mode) <= kColourCIEXYZ, kBadColorMode);
}

// Ranges count only as a full set. If one of the three pointers is null, the engine gets no ranges
// at all and the others are ignored.
Status RangedHistograms(const GRImage_struct* image, const GRImage_struct* mask, int32_t classCount,
                        int32_t mode, const WhitePoint& white,
                        const std::array<const ValueRange*, 3>& given,
                        const PlaneReports& reports) {
  const bool ranged = given[0] && given[1] && given[2];
  PixelValueRange ranges[3];
  // With `ranged` in the loop condition, a null pointer is not followed.
  for (int p = 0; ranged && p < 3; ++p) ranges[p] = {given[p]->minimum, given[p]->maximum};
  return ColorHistogram3Impl(image, mask, classCount, mode, white, ranged ? ranges : nullptr,
                             reports);
}

// The three holders are named locals because the engine writes through pointers taken from them;
// they must live until RangedHistograms returns.
Status HostHistograms(const GRImage_struct* image, const GRImage_struct* mask, int32_t classCount,
                      int32_t mode, const WhitePoint& white,
                      const std::array<const ValueRange*, 3>& given,
                      const std::array<GW_HistogramReport*, 3>& reports) {
  const HostReport first(reports[0]), second(reports[1]), third(reports[2]);
  return RangedHistograms(image, mask, classCount, mode, white, given,
                          {&*first, &*second, &*third});
}

// Frees from the inside out: the struct holds the pointers to the three histograms, so it has to
// go last. A failure to free a histogram is dropped, and the status returned is that of freeing
// the struct.
Status DisposeColorHistogramResult(ColorHistogramResult_struct* result) {
  for (const auto* plane : {&result->plane1, &result->plane2, &result->plane3})
    (void)DisposeObject(plane->histogram);
  return DisposeMemory(result);
}

// Runs an engine on three local reports. The result is made only once the engine has succeeded, so
// a failed status throws before there is anything to free for the caller.
CallerResult<ColorHistogramResult_struct> CallerReports(
    FunctionRef<Status(const PlaneReports&)> engine) {
  HistogramReport first, second, third;
  ThrowIfError(engine({&first, &second, &third}));
  // The plain holder lets go of the struct so that one with the full disposer can take it. This
  // comes before the moves: should a later one throw, the planes already filled are freed with the
  // struct.
  auto result = AdoptForCaller<DisposeColorHistogramResult>(
      NewResult<ColorHistogramResult_struct>().release());
  MoveToCaller(first, result->plane1);
  MoveToCaller(second, result->plane2);
  MoveToCaller(third, result->plane3);
  return result;
}

}  // namespace

extern "C" ColorHistogramResult_struct* ovraColorHistogram(const GRImage_struct* image,
                                                           int32_t classCount, int32_t mode,
                                                           const GRImage_struct* mask) {
  // The bound is lower than in RequireAnyMode, as ColorHistogramImpl takes only the first four
  // modes; the other two need the later calls.
  return CCallReturning(455,
                        {Read(image), ReadIfGiven(mask),
                         Require(uint32_t(mode) <= kColourHexconeLightness, kBadColorMode)},
                        [&] {
                          return CallerReports([&](const PlaneReports& reports) {
                            return ColorHistogramImpl(image, mask, classCount, mode, reports);
                          });
                        });
}

extern "C" ColorHistogramResult_struct* ovraColorHistogram2(const GRImage_struct* image,
                                                            int32_t classCount, int32_t mode,
                                                            const WhiteReference* white,
                                                            const GRImage_struct* mask) {
  return CCallReturning(40568, {Read(image), ReadIfGiven(mask), RequireAnyMode(mode)}, [&] {
    return CallerReports([&](const PlaneReports& reports) {
      // The empty braces make three null pointers, so RangedHistograms passes no ranges on.
      return RangedHistograms(image, mask, classCount, mode, WhiteOf(white), /*given=*/{}, reports);
    });
  });
}

extern "C" ColorHistogramResult_struct* ovraColorHistogram3(
    const GRImage_struct* image, int32_t classCount, int32_t mode, const WhiteReference* white,
    const ValueRange* range1, const ValueRange* range2, const ValueRange* range3,
    const GRImage_struct* mask) {
  return CCallReturning(40568, {Read(image), ReadIfGiven(mask), RequireAnyMode(mode)}, [&] {
    return CallerReports([&](const PlaneReports& reports) {
      return RangedHistograms(image, mask, classCount, mode, WhiteOf(white),
                              {range1, range2, range3}, reports);
    });
  });
}

extern "C" void GW_ColorHistogram(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                  int32_t classCount, int32_t mode, GW_HistogramReport* report1,
                                  GW_HistogramReport* report2, GW_HistogramReport* report3,
                                  GW_Error_struct* error) {
  // This call uses the single precision engine, while the v2 and v3 calls go through
  // HostHistograms.
  GWCall(144, error, {Read(image), ReadIfGiven(mask)}, [&](auto* from, auto* under) {
    const HostReport first(report1), second(report2), third(report3);
    return ColorHistogramImpl(from, under, classCount, mode, {&*first, &*second, &*third});
  });
}

extern "C" void GW_ColorHistogram_v2_Common(
    const GW_GRImage_struct* image, const GW_GRImage_struct* mask, int32_t classCount, int32_t mode,
    double whiteX, double whiteY, double whiteZ, const ValueRange* range1, const ValueRange* range2,
    const ValueRange* range3, GW_HistogramReport* report1, GW_HistogramReport* report2,
    GW_HistogramReport* report3, GW_Error_struct* error) {
  GWCall(144, error, {Read(image), ReadIfGiven(mask)}, [&](auto* from, auto* under) {
    return HostHistograms(from, under, classCount, mode, {whiteX, whiteY, whiteZ},
                          {range1, range2, range3}, {report1, report2, report3});
  });
}

extern "C" void GW_ColorHistogram_v2(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                     int32_t classCount, int32_t mode, double whiteX, double whiteY,
                                     double whiteZ, GW_HistogramReport* report1,
                                     GW_HistogramReport* report2, GW_HistogramReport* report3,
                                     GW_Error_struct* error) {
  GWCall(144, error, {Read(image), ReadIfGiven(mask)}, [&](auto* from, auto* under) {
    // This signature has no ranges; a host that wants them uses the v3 or Common form, whose
    // bodies are the same.
    return HostHistograms(from, under, classCount, mode, {whiteX, whiteY, whiteZ}, /*given=*/{},
                          {report1, report2, report3});
  });
}

extern "C" void GW_ColorHistogram_v3(const GW_GRImage_struct* image, const GW_GRImage_struct* mask,
                                     int32_t classCount, int32_t mode, double whiteX, double whiteY,
                                     double whiteZ, const ValueRange* range1,
                                     const ValueRange* range2, const ValueRange* range3,
                                     GW_HistogramReport* report1, GW_HistogramReport* report2,
                                     GW_HistogramReport* report3, GW_Error_struct* error) {
  GWCall(144, error, {Read(image), ReadIfGiven(mask)}, [&](auto* from, auto* under) {
    return HostHistograms(from, under, classCount, mode, {whiteX, whiteY, whiteZ},
                          {range1, range2, range3}, {report1, report2, report3});
  });
}

extern "C" int Ord_297(const GRImage_struct* image, int32_t classCount, void* report1,
                       void* report2, void* report3, int32_t mode, const GRImage_struct* mask,
                       const WhiteReference* white) {
  // The casts change only the pointer types, and NotNull tests the pointers below before the
  // engine writes through them. The caller must pass real HistogramReport objects, as void
  // pointers leave the compiler nothing to check.
  const PlaneReports reports{static_cast<HistogramReport*>(report1),
                             static_cast<HistogramReport*>(report2),
                             static_cast<HistogramReport*>(report3)};
  return CCall(
      40181,
      {Read(image), ReadIfGiven(mask), RequireAnyMode(mode), NotNull(report1, report2, report3)},
      [&] {
        return ColorHistogram3Impl(image, mask, classCount, mode, WhiteOf(white), nullptr, reports);
      });
}
