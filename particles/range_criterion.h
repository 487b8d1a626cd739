#pragma once

// For the criteria of both generations of filters. NaN lies in no range.
bool MeetsCriterion(auto value, const auto& criterion) {
  return (value >= criterion.lower && value < criterion.upper) != bool(criterion.exclude);
}
