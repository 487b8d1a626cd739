// What a read leaves on the image for grading. It is not stored in files.
#pragma once

#include "COMSupport/px_extra_info.h"
#include "codes/matrix/grading/graded_symbol.h"
#include "ovra/code_grading.h"

// Declares the two payloads that link a read to later grading: the finished AIM report, and the
// symbol from which the other grades are measured. Both are shared pointers to const, so a holder
// cannot change what another sees.
inline constexpr ExtraInfoClass kAIMGradingClass{
    .id = MakeGuid("183A5025-9E2A-4AE5-8597-204445051EDC"),
    .version = 0x80000,
    .tooNew = kGradingOrFlatFieldTooNew,
    .learntFromPixels = true,
    .stored = false};
using AIMGradingExtraInfo =
    PXExtraInfo<kAIMGradingClass, std::shared_ptr<const AIMGradeReport_struct>>;

// This needs an id of its own, since an image can carry both payloads at once.
inline constexpr ExtraInfoClass kDataMatrixGradingClass{
    .id = MakeGuid("A47841F7-306B-467C-928C-2B6D7F85ADF7"),
    .version = 0x111000,
    .tooNew = kGradingOrFlatFieldTooNew,
    .learntFromPixels = true,
    .stored = false};
using DataMatrixGradingExtraInfo =
    PXExtraInfo<kDataMatrixGradingClass, std::shared_ptr<const GradedSymbol>>;
