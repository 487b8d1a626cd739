// Limits the iterations that callers, files and setups ask for: a pose that swings to and fro would
// use up any number. What settles at all has settled long before this one.
#pragma once

inline constexpr int kMostIterations = 1000;
