/*
 * Checks that codecs are found by their full text alone, and that type numbers beyond the mask are
 * refused.
 */
#include "io/movies/video_codecs.h"

#include <gtest/gtest.h>

TEST(VideoCodecs, AreFoundByTheirWholeDescription) {
  const VideoCodec* grey = FindVideoCodec("Y800 Uncompressed Grey Scale (ZR Lumeno)");
  ASSERT_NE(grey, nullptr);
  EXPECT_TRUE(grey->Accepts(OVRA_IMAGE_U16));
  EXPECT_FALSE(grey->Accepts(OVRA_IMAGE_RGB32));
  EXPECT_FALSE(grey->Accepts(32));
  EXPECT_EQ(FindVideoCodec("Y800"), nullptr);
}
