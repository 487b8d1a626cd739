/*
 * Defines the two ids under which calibrations are attached to images.
 */
#pragma once

#include "platform/services/attachments/component.h"

inline constexpr GUID CLSID_CalibrationExtraInfo = MakeGuid("0AAFCF76-8F2F-4044-64B9-E134E5C8E134");
inline constexpr GUID CLSID_CalibrationExtraInfo2 =
    MakeGuid("EA26B59E-F429-4B85-BE33-767187C19D2D");
