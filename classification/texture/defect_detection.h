// Maps the defects of a textured surface; ovra/texture_defects.h has the rules.
#pragma once

#include "classification/texture/defect_session.h"

namespace Classification {

struct DefectSearch {
  int32_t coarseStep;  // 0 for the window's size
  int32_t fineStep;    // 0 or the value of `coarseStep` for no second pass
  uint8_t defectValue;
  double minimumScore;
};

// `destination` may be the source, and `roi` null. Failures are thrown, and a refused call leaves
// the destination as it was.
void DetectTextureDefect(const TextureDefectSession& session, const GRImage_struct* source,
                         GRImage_struct* destination, const ROI_struct* roi,
                         const DefectSearch& search);

}  // namespace Classification
