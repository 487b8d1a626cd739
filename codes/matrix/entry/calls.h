// The whole body of an export that reads with a Code2DReader.
#pragma once

#include "codes/matrix/entry/read_codes.h"
#include "gw/codes_2d.h"

// The C call returns its reports and sets `count` where one is given, to 0 without reports; the GW
// call fills the caller's array instead. `name` defaults to the name of the calling export.
Code2DReport_struct* Code2DCall(uint32_t id, Code2DReader&& reader, const GRImage_struct* image,
                                const ROI_struct* roi, const Code2DReadOptions& options,
                                uint32_t* count, const char* name = __builtin_FUNCTION());

void GWCode2DCall(uint32_t id, Code2DReader&& reader, const GW_GRImage_struct* image,
                  const GW_ROI* roi, const Code2DReadOptions* options, uint32_t* count,
                  GWHandle reports, GW_Error_struct* error,
                  const char* name = __builtin_FUNCTION());
