// The first generation of the Data Matrix reader.
#pragma once

#include "codes/matrix/entry/read_codes.h"

class DataMatrixReader1 : public Code2DReader {
 public:
  bool HasWholeImagePasses() const override { return true; }
  Code2DReadResults ReadAtLevel(GreyView image, int level,
                                const Code2DReadOptions& options) override;
};
