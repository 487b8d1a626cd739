// Matchers for points and lines.
#pragma once

#include <gmock/gmock.h>

#include "geometry/points.h"
#include "ovra/lines.h"

// GoogleTest finds this overload by the argument's type and uses it to print points in failure
// messages.
inline void PrintTo(PointFloat p, std::ostream* out) { *out << '(' << p.x << ", " << p.y << ')'; }

// Each coordinate is compared by itself, after the expected one is rounded to float.
inline testing::Matcher<PointFloat> NearPoint(PointDouble p, float tolerance = 1e-5f) {
  return testing::FieldsAre(testing::FloatNear(float(p.x), tolerance),
                            testing::FloatNear(float(p.y), tolerance));
}
// Direction matters: a line with its ends swapped does not match.
inline testing::Matcher<LineFloat> NearLine(PointDouble start, PointDouble end,
                                            float tolerance = 1e-5f) {
  return testing::FieldsAre(NearPoint(start, tolerance), NearPoint(end, tolerance));
}
