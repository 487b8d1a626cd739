/* The planes of RGB32 and HSL32 images in modes 0 to 3 of ovra/colour_values.h. A destination has
 * the source's type, takes its size and attributes, and may be the source; alpha is kept. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Each plane is NULL, or a U8 image that takes the image's size and attributes. */
OVRA_API int ovraExtractColorPlanes(const GRImage_struct* image, int32_t mode,
                                    GRImage_struct* plane1, GRImage_struct* plane2,
                                    GRImage_struct* plane3);

/* Each plane is a U8 image of the source's size, or NULL to keep the source's. */
OVRA_API int ovraReplaceColorPlanes(GRImage_struct* destination, const GRImage_struct* source,
                                    int32_t mode, const GRImage_struct* plane1,
                                    const GRImage_struct* plane2, const GRImage_struct* plane3);

/* Decodes a raw U8, I16 or U16 frame bilinearly into an RGB32 image; the source comes first. 16
 * bits are first reduced to 8 by the bit depth. `cell` names the 2 x 2 pixels at the top left: 0
 * RG/GB, 1 GR/BG, 2 GB/RG, 3 BG/GR. `reserved` is ignored. The gains are factors, 1 for no change;
 * one that is negative or NaN gives 0. */
OVRA_API int ovraBayerToRGB(const GRImage_struct* source, GRImage_struct* destination, int32_t cell,
                            int32_t reserved, double redGain, double greenGain, double blueGain);

/* Equalises the HSL lightness or, with allPlanes, each of the image's own planes. */
OVRA_API int ovraColorEqualize(GRImage_struct* destination, const GRImage_struct* source,
                               int32_t allPlanes);

/* Each table is NULL, which keeps the plane, or has 256 entries whose low bytes count. Pixels
 * outside the U8 mask, if there is one, are copied. */
OVRA_API int ovraColorLookup(GRImage_struct* destination, const GRImage_struct* source,
                             int32_t mode, const GRImage_struct* mask, const int16_t* table1,
                             const int16_t* table2, const int16_t* table3);

/* NULL stands for 128, 45 and 1, which change nothing. */
typedef struct BCGParameters_struct {
  float brightness; /* what 128 becomes, before gamma */
  float contrast;   /* the slope of the transfer line, in degrees */
  float gamma;
} BCGParameters_struct;

/* For U8 images, under a mask if there is one. */
OVRA_API int ovraBCGTransform(GRImage_struct* destination, const GRImage_struct* source,
                              const BCGParameters_struct* options, const GRImage_struct* mask);

/* The same for RGB32 images. */
OVRA_API int ovraColorBCGTransform(GRImage_struct* destination, const GRImage_struct* source,
                                   const BCGParameters_struct* red,
                                   const BCGParameters_struct* green,
                                   const BCGParameters_struct* blue, const GRImage_struct* mask);

OVRA_END
