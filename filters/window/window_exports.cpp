/*
 * Connects the C entry points of the window filters to their implementations. One group takes
 * GRImage_struct pointers and returns the outcome through CCall; the other takes the host's image
 * structures and handles and reports through GWCall into an error structure. Both give the call an
 * id, a list of argument checks and a function to run. Entry points that differ in one option
 * share a helper, which also receives the name of the exported function.
 */
#include "filters/cells.h"
#include "filters/window/canny.h"
#include "filters/window/convolution.h"
#include "filters/window/correlation.h"
#include "filters/window/diffusion.h"
#include "filters/window/edge_filter.h"
#include "filters/window/low_pass.h"
#include "filters/window/rank_filter.h"
#include "frame/calls/rectangle_arguments.h"
#include "frame/objects/host_array.h"
#include "gw/filters.h"
#include "private/filters.h"

namespace {

// As a default argument, __builtin_FUNCTION gives the name of the calling function, so a failure
// is reported under the export and not under this helper. A further helper in between would have
// to pass `name` on.
int ConvolveForCaller(uint32_t id, GRImage_struct* destination, GRImage_struct* source,
                      Plane<const float> table, float divisor, const GRImage_struct* mask,
                      BorderMethod border, uint32_t rounding,
                      const char* name = __builtin_FUNCTION()) {
  // The kernel is built inside the call, so a null table is reported by the check before its
  // weights are read.
  const auto convolve = [&] {
    return ConvolveImpl(source, mask, destination, ConvolutionKernel::OfTable(table), divisor,
                        border, rounding);
  };
  return CCall(id, {Write(source), Write(destination), ReadIfGiven(mask), NotNull(table.first)},
               convolve, name);
}

// The host's convolutions mirror the border; just the rounding is left to the export.
void ConvolveForHost(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                     GW_GRImage_struct* destination, GWHandle table, float divisor,
                     GW_Error_struct* error, uint32_t rounding,
                     const char* name = __builtin_FUNCTION()) {
  // The pointers arrive in the order of the checks below, source, mask, destination, so the two
  // lists must change together.
  const auto convolve = [&](auto* from, auto* under, auto* to) {
    const auto kernel = ConvolutionKernel::OfTable(CZRGWArray2D<float>(table)->plane());
    return ConvolveImpl(from, under, to, kernel, divisor, BorderMethod::kMirror, rounding);
  };
  // A destination structure without an image makes the filter write its result into the source.
  GWCall(134, error, {Write(source), ReadIfGiven(mask), WriteOrInPlace(destination)}, convolve,
         name);
}

// The host's table takes on the kernel's own rows and columns, whatever size it had.
void CopyToHost(const ConvolutionKernel& kernel, GWHandle table) {
  CZRGWArray2D<float>(table)->AssignFrom(kernel.weights.data(), kernel.rows, kernel.columns);
}

// `method` is unsigned here, so a negative number from an export becomes a large one and fails the
// comparison with `lastMethod`.
int FilterEdgesForCaller(GRImage_struct* destination, GRImage_struct* source, uint32_t method,
                         const GRImage_struct* mask, uint32_t lastMethod,
                         const char* name = __builtin_FUNCTION()) {
  return CCall(
      335,
      {Write(source), Write(destination), ReadIfGiven(mask),
       Require(method <= lastMethod, kBadEdgeFilterMethod)},
      [&] { return EdgeFilterImpl(source, mask, destination, method); }, name);
}

// The method is not checked here: EdgeFilterImpl decides, and `allowsPrivate` tells it whether the
// private methods count as known.
void GW_EdgeDetectionWorker(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, uint32_t method, float threshold,
                            GW_Error_struct* error, bool allowsPrivate,
                            const char* name = __builtin_FUNCTION()) {
  const auto filter = [&](auto* from, auto* under, auto* to) {
    return EdgeFilterImpl(from, under, to, method, threshold, allowsPrivate);
  };
  GWCall(136, error, {Write(source), ReadIfGiven(mask), WriteOrInPlace(destination)}, filter, name);
}

}  // namespace

extern "C" int ovraConvolve(GRImage_struct* destination, GRImage_struct* source,
                            const float* kernel, int rows, int columns, float divisor,
                            const GRImage_struct* mask) {
  // TableOf takes the width first, so columns come before rows, the reverse of this function's own
  // order.
  return ConvolveForCaller(331, destination, source, TableOf(kernel, columns, rows), divisor, mask,
                           BorderMethod::kMirror, OVRA_ROUND_TRUNCATE);
}

// Differs from ovraConvolve in the rounding alone, and shares its id.
extern "C" int ovraConvolve2(GRImage_struct* destination, GRImage_struct* source,
                             const float* kernel, int rows, int columns, float divisor,
                             const GRImage_struct* mask, int rounding) {
  return ConvolveForCaller(331, destination, source, TableOf(kernel, columns, rows), divisor, mask,
                           BorderMethod::kMirror, rounding);
}

extern "C" int Priv_Convolve(GRImage_struct* destination, GRImage_struct* source,
                             const float* kernel, int rows, int columns, float divisor,
                             int borderMethod, const GRImage_struct* mask) {
  // Unlike the two functions above, this one lets the caller choose the border method, while the
  // rounding stays truncation.
  return ConvolveForCaller(40125, destination, source, TableOf(kernel, columns, rows), divisor,
                           mask, BorderMethod{borderMethod}, OVRA_ROUND_TRUNCATE);
}

extern "C" void GW_Convolute(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                             GW_GRImage_struct* destination, GWHandle kernel, float divisor,
                             GW_Error_struct* error) {
  ConvolveForHost(source, mask, destination, kernel, divisor, error, OVRA_ROUND_TRUNCATE);
}

extern "C" void GW_Convolute2(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                              GW_GRImage_struct* destination, GWHandle kernel, float divisor,
                              GW_Error_struct* error, int rounding) {
  ConvolveForHost(source, mask, destination, kernel, divisor, error, rounding);
}

// Families count from 0 here and from 1 in the lookup, so family 0 asks for entry family 1. The
// sum is unsigned because adding 1 to the largest int would overflow.
extern "C" const float* ovraGetKernel(int family, int size, int number) {
  const float* weights = nullptr;
  // CCall's own result is the outcome, so the pointer leaves through `weights`, which stays null
  // when the lookup fails. It points at the entry's own weights and not at a copy.
  CCall(540, {}, [&] {
    weights = LookupPredefinedKernel(int(uint32_t(family) + 1), size, number).weights.data();
  });
  return weights;
}

// `code` works both ways. When it is 0, the three arguments choose the kernel and their code is
// stored, so 4, 5, 0 gives 4500. Otherwise its digits replace the arguments, and 2301 means family
// 2, size 3, number 1 whatever was passed.
extern "C" void GW_GetKernel(int family, int size, int number, int32_t* code, float* divisor,
                             GWHandle kernel, GW_Error_struct* error) {
  GWCall(133, error, {NotNull(code)}, [&] {
    if (*code != 0) {  // 1305 is family 1, size 3, number 5
      family = *code / 1000 % 10;
      size = *code / 100 % 10;
      number = *code % 100;
    } else {
      *code = int32_t(family * 1000u + size * 100u + number);
    }
    // The code is stored before this lookup, so a caller gets it even when no such kernel exists.
    const PredefinedKernel& entry = LookupPredefinedKernel(family, size, number);
    SetIfGiven(divisor, entry.divisor);
    CopyToHost(entry.kernel(), kernel);
  });
}

extern "C" void GW_BuildKernel(const char* text, GWHandle kernel, GW_Error_struct* error) {
  // Null text is parsed like an empty one.
  GWCall(135, error, {}, [&] { CopyToHost(ParseKernelText(text ? text : ""), kernel); });
}

extern "C" void GW_NonLinearFiler(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  double rate, int threshold, int passes, int halves,
                                  GW_Error_struct* error) {
  // There is no mask here, so the function takes two images instead of three.
  GWCall(134, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return NonLinearFilterImpl(from, to, rate, threshold, passes, halves);
  });
}

// Accepts methods up to OVRA_EDGE_SOBEL.
extern "C" int ovraEdgeFilter(GRImage_struct* destination, GRImage_struct* source, int method,
                              const GRImage_struct* mask) {
  return FilterEdgesForCaller(destination, source, method, mask, OVRA_EDGE_SOBEL);
}

// The limit is lower than that of ovraEdgeFilter, so OVRA_EDGE_SOBEL is refused here. The
// parameter without a name is ignored.
extern "C" int Ord_75(GRImage_struct* destination, GRImage_struct* source, int method, const void*,
                      const GRImage_struct* mask) {
  return FilterEdgesForCaller(destination, source, method, mask, OVRA_EDGE_MEAN_DIFFERENCE);
}

// Private methods are refused; Priv_EdgeDetection is the same call with them allowed.
extern "C" void GW_EdgeDetection(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                                 GW_GRImage_struct* destination, uint32_t method, float threshold,
                                 GW_Error_struct* error) {
  GW_EdgeDetectionWorker(source, mask, destination, method, threshold, error,
                         /*allowsPrivate=*/false);
}

extern "C" void Priv_EdgeDetection(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                                   GW_GRImage_struct* destination, uint32_t method, float threshold,
                                   GW_Error_struct* error) {
  GW_EdgeDetectionWorker(source, mask, destination, method, threshold, error,
                         /*allowsPrivate=*/true);
}

extern "C" int ovraCannyEdgeFilter(GRImage_struct* destination, const GRImage_struct* source,
                                   const CannyOptions_struct* options) {
  return CCall(369, {Read(source), Write(destination)}, [&] {
    // The names bind to the structure's fields by position, so a change in the order of its fields
    // would swap values here without an error. Null options mean sigma 1, thresholds 0.7 and 0.2,
    // and a window of 9.
    const auto [sigma, upper, lower, size] =
        options ? *options : CannyOptions_struct{1, 0.7f, 0.2f, 9};
    return CannyEdgeFilterImpl(source, destination, sigma, upper, lower, size);
  });
}

extern "C" void GW_Canny(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                         float sigma, float upperThreshold, float lowerThreshold, int windowSize,
                         GW_Error_struct* error) {
  // The host has no options structure and passes the four values itself, so no defaults apply.
  GWCall(308, error, {Read(source), WriteOrInPlace(destination)}, [&](auto* from, auto* to) {
    return CannyEdgeFilterImpl(from, to, sigma, upperThreshold, lowerThreshold, windowSize);
  });
}

extern "C" int ovraNthOrderFilter(GRImage_struct* destination, GRImage_struct* source, int width,
                                  int height, int rank, const GRImage_struct* mask) {
  // The source is checked for writing although its pixels are just read, because the filter
  // prepares the border around them. The rank needs no check, as NthOrderFilterImpl limits it to
  // the window.
  return CCall(333, {Write(source), Write(destination), ReadIfGiven(mask)},
               [&] { return NthOrderFilterImpl(source, mask, destination, width, height, rank); });
}

extern "C" int ovraMedianFilter(GRImage_struct* destination, GRImage_struct* source, int width,
                                int height, const GRImage_struct* mask) {
  // An odd area has its middle here, 40 for 9 x 9. An even one takes the lower of its two middle
  // pixels: 4 x 3 gives 11 / 2 = 5, counted from 0. The area is 64 bits wide, so even the largest
  // int sides do not overflow it.
  const int64_t rank = (Window(width, height).area() - 1) / 2;
  return CCall(334, {Write(source), Write(destination), ReadIfGiven(mask)},
               [&] { return NthOrderFilterImpl(source, mask, destination, width, height, rank); });
}

extern "C" void GW_NthOrder(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, const GW_NthOrderWindow* window,
                            GW_Error_struct* error) {
  // `window` is read inside the function, after NotNull has had its turn.
  GWCall(137, error,
         {Write(source), ReadIfGiven(mask), WriteOrInPlace(destination), NotNull(window)},
         [&](auto* from, auto* under, auto* to) {
           return NthOrderFilterImpl(from, under, to, window->width, window->height, window->rank);
         });
}

extern "C" int ovraLowPass(GRImage_struct* destination, GRImage_struct* source, int width,
                           int height, float tolerance, const GRImage_struct* mask) {
  return CCall(336, {Write(source), Write(destination), ReadIfGiven(mask)},
               [&] { return LowPassImpl(source, mask, destination, width, height, tolerance); });
}

extern "C" void GW_LowPass(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                           GW_GRImage_struct* destination, const GW_LowPassWindow* window,
                           GW_Error_struct* error) {
  GWCall(138, error,
         {Write(source), ReadIfGiven(mask), WriteOrInPlace(destination), NotNull(window)},
         [&](auto* from, auto* under, auto* to) {
           // LowPassImpl works with a float tolerance, so the structure's value is converted here.
           return LowPassImpl(from, under, to, window->width, window->height,
                              float(window->tolerance));
         });
}

extern "C" int ovraCorrelate(GRImage_struct* destination, const GRImage_struct* source,
                             const GRImage_struct* pattern, Rect_struct rectangle) {
  // The rectangle is turned into bounds inside the call, after the check for negative values. Its
  // far edges may lie beyond the image: INT32_MAX means up to the end.
  return CCall(332, {Read(source), Read(pattern), Write(destination), NotNegative(rectangle)},
               [&] { return CorrelateImpl(source, pattern, destination, BoundsOf(rectangle)); });
}

extern "C" void GW_Correlate(const GW_GRImage_struct* source, const GW_GRImage_struct* pattern,
                             GW_GRImage_struct* destination, GWHandle rectangle,
                             GW_Error_struct* error) {
  // The rectangle comes as a handle, and HostBounds opens it inside the call.
  GWCall(139, error, {Read(source), Read(pattern), WriteOrInPlace(destination)},
         [&](auto* from, auto* sought, auto* to) {
           return CorrelateImpl(from, sought, to, HostBounds(rectangle));
         });
}
