/* What an image carries beside its pixels. Of these functions only ovraRemoveLumenoInfo2 can cost
 * it its templates. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Kinds of information, as the bits of a mask. */
typedef enum LumenoInfoKind_enum {
  OVRA_INFO_CALIBRATION = 0x1,
  OVRA_INFO_OVERLAYS = 0x2,
  OVRA_INFO_PATTERN_TEMPLATE = 0x4,
  OVRA_INFO_COLOR_TEMPLATE = 0x8,
  OVRA_INFO_GEOMETRIC_MODEL = 0x10,
  OVRA_INFO_CUSTOM_DATA = 0x20, /* stored match options too */
  OVRA_INFO_GOLDEN_TEMPLATE = 0x40,
  OVRA_INFO_EDGE_POINT_TEMPLATE = 0x80,
  OVRA_INFO_CONTOUR_TEMPLATE = 0x100,
  OVRA_INFO_CAMERA_INTRINSICS = 0x200,
  OVRA_INFO_GREY_VALUE_TEMPLATE = 0x400,
  OVRA_INFO_GRADIENT_TEMPLATE = 0x800,
  OVRA_INFO_FLAT_FIELD = 0x1000,
  OVRA_INFO_ALL = 0x7FFFFFFF
} LumenoInfoKind_enum;

OVRA_API int ovraGetLumenoInfoTypes(const GRImage_struct* image, uint32_t* kinds);
/* Whether the image holds any of the kinds. */
OVRA_API int ovraIsLumenoInfoPresent(const GRImage_struct* image, uint32_t kinds, int32_t* present);
OVRA_API int ovraRemoveLumenoInfo2(GRImage_struct* image, uint32_t kinds);

/* Copies what the source has of calibration, overlays and custom data; the source comes first here.
 * The destination keeps its other keys, and its overlays if the source has none. It loses its
 * calibration if the source has none or is of another size. `changed` gets the kinds that were
 * copied or lost, also after a failure. */
OVRA_API int ovraCopyLumenoInfo(const GRImage_struct* source, GRImage_struct* destination,
                                uint32_t* changed);

/* Custom data: bytes under keys of the caller's choice. They are copied and stored with the image.
 * Writing replaces what the key held; reading or removing an unknown key fails. */
OVRA_API int ovraWriteCustomData(GRImage_struct* image, const char* key, const void* data,
                                 uint32_t size);
/* A copy, for ovraDispose. `size` may be NULL; after a failure it is 0. */
OVRA_API void* ovraReadCustomData(const GRImage_struct* image, const char* key, uint32_t* size);
OVRA_API int ovraRemoveCustomData(GRImage_struct* image, const char* key);
/* The keys in ascending order; one ovraDispose releases the list and its texts. */
OVRA_API char** ovraEnumerateCustomKeys(const GRImage_struct* image, uint32_t* count);

OVRA_END
