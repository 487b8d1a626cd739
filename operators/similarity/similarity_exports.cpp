/*
 * Offers the SSIM engines and the shape search as C functions in two families: the ovra functions
 * go through CCall or CCallReturning, the GW_ functions through GWCall and an error object. Each
 * one declares how it uses its arguments and hands over a lambda that runs the implementation
 * common to both families. Integer flags become bools by comparison with 0.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/similarity.h"
#include "operators/similarity/shape_match.h"
#include "operators/similarity/ssim.h"
#include "ovra/similarity.h"
#include "platform/services/regions/rectangles.h"

namespace {

// Body of both C shape searches; Report selects the layout of the returned array. Callers leave
// out `name`: as a default argument, __builtin_FUNCTION() is evaluated where the call stands, so
// it gives ovraMatchShape and not MatchShapeForC.
template <class Report>
Report* MatchShapeForC(uint32_t id, GRImage_struct* destination, GRImage_struct* source,
                       const GRImage_struct* templateImage, const ShapeMatchOptions& options,
                       int32_t* matchCount, const char* name = __builtin_FUNCTION()) {
  // Comes before the argument checks and the match, so that a failed call leaves a count of 0 and
  // not an old value.
  SetIfGiven(matchCount, 0);
  const auto match = [&] {
    TypedArray1D<Report> reports;
    ThrowIfError(MatchShapeImpl(source, templateImage, destination, options, reports));
    return reports.DetachToCaller(matchCount);
  };
  // The source is declared as written, like the destination; only the template is declared as
  // read.
  return CCallReturning(id, {Write(source), Read(templateImage), Write(destination)}, match, name);
}

}  // namespace

extern "C" int ovraNormalSSIM(const GRImage_struct* first, const GRImage_struct* second,
                              GRImage_struct* map, int32_t windowSize, double* score,
                              SSIMComponents* components) {
  // The pointers are dereferenced inside the lambda, so that NotNull can report a null one first.
  // Write also refuses a null map, though the engine would accept it.
  return CCall(40566, {Read(first), Read(second), Write(map), NotNull(score, components)},
               [&] { return NormalSSIMImpl(first, second, map, windowSize, *score, *components); });
}

extern "C" int ovraFastSSIM(const GRImage_struct* first, const GRImage_struct* second,
                            GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components) {
  return CCall(40567, {Read(first), Read(second), Write(map), NotNull(score, components)},
               [&] { return FastSSIMImpl(first, second, map, windowSize, *score, *components); });
}

extern "C" void GW_NormalSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                              GW_GRImage_struct* map, int32_t windowSize, double* score,
                              SSIMComponents* components, GW_Error_struct* error) {
  // Unlike the C function, this one lets the map be left out; the engine then works out just the
  // score and the components.
  GWCall(40469, error, {Read(first), Read(second), WriteIfGiven(map), NotNull(score, components)},
         [&](auto* a, auto* b, auto* to) {
           return NormalSSIMImpl(a, b, to, windowSize, *score, *components);
         });
}

extern "C" void GW_FastSSIM(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* map, int32_t windowSize, double* score,
                            SSIMComponents* components, GW_Error_struct* error) {
  GWCall(40468, error, {Read(first), Read(second), WriteIfGiven(map), NotNull(score, components)},
         [&](auto* a, auto* b, auto* to) {
           return FastSSIMImpl(a, b, to, windowSize, *score, *components);
         });
}

extern "C" ShapeReport_struct* ovraMatchShape(GRImage_struct* destination, GRImage_struct* source,
                                              const GRImage_struct* templateImage,
                                              int scaleInvariant, int connectivity8,
                                              double tolerance, int32_t* matchCount) {
  // The options start with the connectivity and end with the scale invariance, the reverse of the
  // parameters. Both are bools, so a swap would compile unnoticed.
  return MatchShapeForC<ShapeReport_struct>(416, destination, source, templateImage,
                                            {connectivity8 != 0, tolerance, scaleInvariant != 0},
                                            matchCount);
}

extern "C" ShapeReport2_struct* ovraMatchShape2(GRImage_struct* destination, GRImage_struct* source,
                                                const GRImage_struct* templateImage,
                                                int scaleInvariant, int connectivity8,
                                                double tolerance, int32_t* matchCount) {
  return MatchShapeForC<ShapeReport2_struct>(40572, destination, source, templateImage,
                                             {connectivity8 != 0, tolerance, scaleInvariant != 0},
                                             matchCount);
}

extern "C" void GW_ShapeMatch2(GW_GRImage_struct* source, const GW_GRImage_struct* templateImage,
                               GW_GRImage_struct* destination, int32_t connectivity8,
                               double tolerance, int32_t scaleInvariant, int32_t* matchCount,
                               GWHandle reports, GW_Error_struct* error) {
  const ShapeMatchOptions options{connectivity8 != 0, tolerance, scaleInvariant != 0};
  // The count is required here, so it is reset inside the lambda, once NotNull has seen the
  // pointer.
  GWCall(83, error,
         {Write(source), Read(templateImage), WriteOrInPlace(destination), NotNull(matchCount)},
         [&](auto* from, auto* shape, auto* to) {
           *matchCount = 0;
           // Works on the host's array behind the handle instead of a local one, so there is
           // nothing to detach; the count is read from it after a successful match.
           const CZRGWArray<ShapeMatchReport2> matches(reports);
           ThrowIfError(MatchShapeImpl(from, shape, to, options, *matches));
           *matchCount = int32_t(matches->size());
         });
}
