/* What the pictures show, and so what an inspection of them must find. Lengths are millimetres. */
#pragma once

static const double kPixelSize = 0.085;
static const double kShippedAngle = 17; /* degrees, counter-clockwise */
static const double kPartWidth = 35.97, kBoreDiameter = 14.02;
static const double kScratchLength = 15, kStainArea = 11;
static const char kCode[] = "ZR-4471-0093", kLot[] = "26B417";
