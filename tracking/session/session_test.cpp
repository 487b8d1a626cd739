/*
 * Checks tracking sessions through the C functions, the host functions and, where needed, the
 * session's own data. Frames are generated, so the true place of each ellipse or block is known
 * and reports are compared with it within a few pixels. Cases based on BothTrackers run once for
 * the plain and once for the extended tracker; the others need just one of them or no particular
 * one. Within a test the order of steps matters, because tracking a frame moves the session's
 * state on and may carry out a change of algorithm chosen earlier.
 */
#include "gw/object_tracking.h"
#include "ovra/files.h"
#include "platform/services/runtime/encoding.h"
#include "testing/attached_calibration.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/films.h"
#include "testing/host_runtime.h"
#include "testing/owned.h"
#include "testing/regions.h"
#include "tracking/session/storage.h"

namespace {

using namespace Tracking;
using Lumeno::LoadFromBytes;
using Lumeno::SaveToBytes;

constexpr uint32_t kPlain = OVRA_TRACK_MEAN_SHIFT, kExtended = OVRA_TRACK_EXTENDED_MEAN_SHIFT;
// Gives only the centre; size and angle are the defaults of FilmEllipse.
constexpr FilmEllipse kStill{{60, 60}};

// Bright or green ellipses on a dark or red pattern.
template <class P = PixelU8>
TestImage Frame(std::initializer_list<FilmEllipse> ellipses) {
  // Maps a level to a pixel value. Wider types count from their lowest value in steps of 256, so
  // level 240 is 240 for U8 and -32768 + 61440 = 28672 for I16. In colour, 240 gives the bytes 30,
  // 240, 15, 0.
  const auto shade = [](int level) {
    if constexpr (IsColour(P::kType))
      return ValueOf<P>{30, uint8_t(level), uint8_t(255 - level), 0};
    else
      return ValueOf<P>(kLowest<ValueOf<P>> + level * (sizeof(ValueOf<P>) == 1 ? 1 : 256));
  };
  // The pattern is fixed, not random, and stays at levels 0 to 89, well below the 240 of the
  // ellipses. At (1, 1) it is 7 ^ 13 = 10.
  TestImage frame =
      GeneratedImage<P>(200, 160, [&](int x, int y) { return shade((7 * x ^ 13 * y) % 90); });
  for (const FilmEllipse& ellipse : ellipses) ellipse.Paint<P>(frame, shade(240));
  return frame;
}

std::pair<uint32_t, uint32_t> AlgorithmAndCount(const TestTracker& tracker) {
  std::pair<uint32_t, uint32_t> info;
  EXPECT_TRUE(ovraObjectTrackingGetSessionInfo(tracker, &info.first, &info.second));
  return info;
}

// Returns a reference, so a value needed for a later comparison has to be copied before the next
// Step.
TrackingSessionData& DataOf(ObjectTrackingRefnum* session) { return session->Data(); }

// The formula for other works only while the two algorithm constants are 0 and 1.
struct BothTrackers : testing::TestWithParam<uint32_t> {
  uint32_t own = GetParam(), other = 1 - own;
  TestTracker tracker{own};
};
INSTANTIATE_TEST_SUITE_P(ObjectTracking, BothTrackers, testing::Values(kPlain, kExtended));

TEST_P(BothTrackers, FollowAPieceAndFindItAgainAfterItWasHidden) {
  ForEachType<PixelU8, PixelI16, PixelU16, PixelRGB32, PixelHSL32>([&]<class P>(P) {
    // Each pixel type needs a session of its own, because a session that has learnt one type
    // refuses frames of another.
    TestTracker session(own);
    ASSERT_EQ(session.Add(Frame<P>({{{100, 80}}}), FilmEllipse{{100, 80}}.Box()), kSuccess);
    for (int i = 0; i < 30; ++i) {
      const FilmEllipse piece{Wandering(i, {100, 80}, 50, 8)};
      EXPECT_LE(Miss(session.Step(Frame<P>({piece}))[0], piece.centre), 2.5)
          << P::kType << " " << i;
      // After frame 10 one frame without the ellipse is tracked. Frame 11 must then be followed
      // within the same 2.5 pixels, which shows that losing the object once does not end its
      // tracking.
      if (i != 10) continue;
      const ObjectTrackReport_struct& hidden = session.Step(Frame<P>({}))[0];
      // A hidden object still has its report, but with no score, no corners and a position that is
      // not a number.
      EXPECT_TRUE(!hidden.found && !hidden.score && !hidden.cornerCount && std::isnan(hidden.x));
    }
  });
}

// The middle of an even number of columns lies between two pixels.
TEST_P(BothTrackers, LieOnThePieceWhateverItsSize) {
  for (const int size : {30, 31}) {
    const auto frame = [&](int left, int top) {
      return GeneratedImage<PixelU8>(160, 160, [&](int x, int y) {
        return x >= left && x < left + size && y >= top && y < top + size ? 200 : 60;
      });
    };
    TestTracker session(own);
    ASSERT_EQ(session.Add(frame(60, 60), {60, 60, size, size, 0}), kSuccess);
    // The last place is listed twice, so that a piece which has stopped moving is checked too.
    for (const auto& [left, top] : {std::pair(60, 60), {65, 57}, {58, 63}, {58, 63}}) {
      // The middle is half of size - 1 from the first pixel: 14.5 for a size of 30 and 15 for 31.
      const PointDouble middle = PixelCentre({left, top}) + PixelCentre({size - 1, size - 1}) / 2;
      EXPECT_LE(Miss(session.Step(frame(left, top))[0], middle), 0.8) << size << ' ' << left;
    }
  }
}

// As a head above a shirt.
TEST_P(BothTrackers, FollowAPartOfTwoColours) {
  // The part is 38 columns wide and covers rows 30 to 109, with 120 in the upper 16 rows and 50
  // below, on a background of 200.
  const auto frame = [](int left) {
    return GeneratedImage<PixelU8>(200, 140, [&](int x, int y) {
      const bool inside = x >= left && x < left + 38 && y >= 30 && y < 110;
      return !inside ? 200 : y < 46 ? 120 : 50;
    });
  };
  // The box lists top, left, height and width, and then the angle.
  ASSERT_EQ(tracker.Add(frame(20), {30, 20, 80, 38, 0}), kSuccess);
  // The expected middle follows from the drawing: left + 37 / 2 = left + 18.5 across and (30 +
  // 109) / 2 = 69.5 down. The last round has left = 136, so the part ends at column 173, still
  // inside the frame.
  for (int left = 24; left < 140; left += 4)
    EXPECT_LE(Miss(tracker.Step(frame(left))[0], {left + 18.5, 69.5}), 2) << left;
}

TEST(ObjectTracking, ExtendedTrackerFollowsTurnGrowthAndAJerkThroughLevel) {
  TestTracker tracker(kExtended);
  FilmEllipse ellipse{{100, 80}, 70, 26, 5};
  ASSERT_EQ(tracker.Add(Frame({ellipse}), ellipse.Box()), kSuccess);
  // Over the 61 frames the length grows from 70 to 100, the breadth from 26 to 38, and the angle
  // runs from 5 to 185 degrees.
  for (int i = 0; i <= 60; ++i) {
    ellipse = {Wandering(i, {100, 80}, 15, 2), 70 + 0.5 * i, 26 + 0.2 * i, 5.0 + 3 * i};
    const ObjectTrackReport_struct& report = tracker.Step(Frame({ellipse}))[0];
    EXPECT_LE(Miss(report, ellipse.centre), 2.5) << i;
    // Angles are compared as axes, since an ellipse looks the same after half a turn and 185 means
    // the same as 5.
    EXPECT_LE(AxisError(report.angle, ellipse.angle), 2) << i;
    EXPECT_NEAR(BreadthOf(report), ellipse.breadth, 4) << i;
  }
  // The axis jumps from 5 to -20, which is the same as 160, so the short way is 25 degrees through
  // level. The first frame is expected to get only 10 degrees of the way, to 175, and two more
  // frames complete the turn.
  ellipse.angle = -20;
  EXPECT_NEAR(tracker.Step(Frame({ellipse}))[0].angle, 175, 2);
  tracker.Step(Frame({ellipse}));
  EXPECT_NEAR(tracker.Step(Frame({ellipse}))[0].angle, 160, 2);
}

TEST_P(BothTrackers, BlendOnlyWithoutAMinimumScore) {
  ASSERT_EQ(tracker.Add(Frame({kStill}), kStill.Box()), kSuccess);
  const HistogramModel& model = DataOf(tracker).Object(0).model;
  // This has to be a copy, since model refers to the live data that Step may change.
  const std::vector<double> learnt = model.object;
  // A minimum score of 1 must leave the model exactly as learnt. The same frame with 0 is blended
  // in and lowers the last histogram entry.
  tracker.Step(Frame({{{62, 60}, 30, 20}}), 1);
  EXPECT_EQ(model.object, learnt);
  tracker.Step(Frame({{{62, 60}, 30, 20}}), 0);
  EXPECT_LT(model.object.back(), learnt.back());
}

TEST_P(BothTrackers, KeepTheObjectThroughChangesWhileAnotherIsHidden) {
  const FilmEllipse second{{160, 120}};
  ASSERT_EQ(tracker.Add(Frame({kStill, second}), kStill.Box(), "first"), kSuccess);
  ASSERT_EQ(tracker.Add(Frame({kStill, second}), second.Box(), "second"), kSuccess);
  FilmEllipse piece = kStill;
  // The list covers a new number of bins with the same algorithm, a change to the other algorithm,
  // and the way back.
  for (const auto& [algorithm, bins] : {std::pair(own, 16), {other, 12}, {other, 5}, {own, 8}}) {
    ASSERT_EQ(tracker.Choose(algorithm, bins), kSuccess);
    for (int i = 0; i < 3; ++i) {
      // Three pixels a frame over four rounds of three frames move the piece from column 60 to 96.
      piece.centre.x += 3;
      EXPECT_LE(Miss(tracker.Step(Frame({piece}))[0], piece.centre), 4);
    }
    EXPECT_EQ(DataOf(tracker).algorithm, algorithm);
    // The second object is absent from all the frames tracked here, yet its histogram must still
    // take the new number of bins, and its label must survive.
    EXPECT_EQ(DataOf(tracker).Object(1).model.object.size(), size_t(bins));
    EXPECT_STREQ(tracker.result->pixelReports[1].label, "second");
  }
}

TEST_P(BothTrackers, ChangeAllObjectsOrNone) {
  const FilmEllipse second{{150, 110}};
  const TestImage both = Frame({kStill, second}), covered = Frame({kStill});
  // A grey disc 130 pixels wide hides the second object and the pattern around it, but does not
  // reach the first one.
  FilmEllipse{second.centre, 130, 130}.Paint<PixelU8>(covered, 130);
  ASSERT_EQ(tracker.Add(both, kStill.Box()), kSuccess);
  ASSERT_EQ(tracker.Add(both, second.Box()), kSuccess);
  ASSERT_EQ(tracker.Choose(other, 16), kSuccess);
  // The new algorithm waits while one object cannot be found. The session goes on with the old
  // one, which still finds the first object.
  EXPECT_TRUE(tracker.Step(covered)[0].found);
  EXPECT_EQ(DataOf(tracker).algorithm, own);
  // With both objects in view the change goes through for both at once.
  tracker.Step(both);
  EXPECT_EQ(DataOf(tracker).algorithm, other);
  EXPECT_LE(Miss(tracker.Step(both)[1], second.centre), 2.5);

  TestTracker colour(own);
  const TestImage frame = Frame<PixelRGB32>({kStill});
  ASSERT_EQ(colour.Add(frame, kStill.Box()), kSuccess);
  // Choosing 256 bins is accepted for a colour session, and the refusal comes only when a frame is
  // tracked. Going back to 8 must make the session usable again.
  ASSERT_EQ(colour.Choose(own, 256), kSuccess);
  EXPECT_EQ(StatusOf([&] { colour.Step(frame); }), kTrackingTooManyBins);
  ASSERT_EQ(colour.Choose(own, 8), kSuccess);
  EXPECT_TRUE(colour.Step(frame)[0].found);
}

TEST(ObjectTracking, ExtendedTrackerCopesWithEdgesAndLines) {
  TestTracker tracker(kExtended);
  // The upright ellipse spans columns 2 to 26, close to the left edge. The other is centred at
  // (196, 157) and reaches past the right and lower edges of the 200 by 160 frame.
  const FilmEllipse upright{{14, 80}, 80, 24, 90}, corner{{196, 157}, 30, 24};
  const TestImage frame = Frame({upright, corner});
  ASSERT_EQ(tracker.Add(frame, upright.Box()), kSuccess);
  ASSERT_EQ(tracker.Add(frame, corner.Box()), kSuccess);
  ASSERT_EQ(tracker.Choose(kExtended, 8, /*iterations=*/1), kSuccess);
  ASSERT_TRUE(ovraObjectTrackingSetInitialObjectPosition(tracker, 0, 14, 80, 90));
  // Object 0 is now a line one pixel wide and must be reported as not found, without harm to
  // object 1 in the same step.
  const auto reports = tracker.Step(Frame({{upright.centre, 80, 1, 90}, corner}), 1);
  EXPECT_FALSE(reports[0].found);
  EXPECT_TRUE(reports[1].found);
  // Each algorithm is chosen twice: the first choice changes the bins or the algorithm, the second
  // repeats what is already set. The object lost above must be found each time.
  for (const uint32_t algorithm : {kExtended, kExtended, kPlain, kPlain}) {
    ASSERT_EQ(tracker.Choose(algorithm, 16), kSuccess);
    EXPECT_LE(Miss(tracker.Step(frame, 0)[0], upright.centre), 2.5);
  }
}

TEST(ObjectTracking, ExtendedTrackerKeepsItsModelWithoutRoomForARectangle) {
  TestTracker tracker(kExtended);
  ASSERT_EQ(tracker.Add(Frame({kStill}), kStill.Box()), kSuccess);
  // Without iterations the search does not move, so the object stays at the position set in the
  // loop.
  ASSERT_EQ(tracker.Choose(kExtended, 8, /*iterations=*/0), kSuccess);
  const std::vector<double> learnt = DataOf(tracker).Object(0).model.background;
  // With its centre on columns 0 to 2, half of the object lies outside the frame. It is still
  // found, but the background model must stay as learnt, even though a minimum score of 0 would
  // otherwise allow blending.
  for (const double x : {0, 1, 2}) {
    ASSERT_TRUE(ovraObjectTrackingSetInitialObjectPosition(tracker, 0, x, 60, 0));
    EXPECT_TRUE(tracker.Step(Frame({{{x, 60}}}), 0)[0].found);
    EXPECT_EQ(DataOf(tracker).Object(0).model.background, learnt) << x;
  }
}

TEST_P(BothTrackers, ChoosingTheRunningOneCancelsASwitch) {
  ASSERT_EQ(tracker.Add(Frame({kStill}), kStill.Box()), kSuccess);
  ASSERT_EQ(tracker.Choose(other), kSuccess);
  // The session information names the chosen algorithm at once, before a frame has carried out the
  // switch.
  EXPECT_EQ(AlgorithmAndCount(tracker), std::pair(other, 1u));
  ASSERT_EQ(tracker.Choose(own), kSuccess);
  // With the last object gone the count is 0, and the algorithm is still the running one, so
  // nothing is left of the cancelled switch.
  ASSERT_TRUE(ovraObjectTrackingDeleteObject(tracker, 0));
  EXPECT_EQ(AlgorithmAndCount(tracker), std::pair(own, 0u));
}

TEST_P(BothTrackers, ManageTheirObjects) {
  const FilmEllipse second{{150, 110}};
  const TestImage frame = Frame<PixelRGB32>({kStill, second}), picture;
  ASSERT_EQ(tracker.Add(frame, kStill.Box(), "a"), kSuccess);
  ASSERT_EQ(tracker.Add(frame, second.Box(), "b"), kSuccess);
  // Index 2 is one past the end of two objects. Deleting has a status of its own for a bad index,
  // different from the one for renaming.
  EXPECT_EQ(Outcome(ovraObjectTrackingDeleteObject(tracker, 2)), kTrackingBadDeleteIndex);
  EXPECT_EQ(Outcome(ovraObjectTrackingRenameObjectLabel(tracker, -1, "")), kTrackingBadObjectIndex);
  // The frame has columns 0 to 199, so both -0.1 and 199.5 lie outside. NaN must be refused as
  // well, although a plain less-than or greater-than test would let it through.
  for (const double x : {-0.1, 199.5, double(NAN)})
    EXPECT_EQ(Outcome(ovraObjectTrackingSetInitialObjectPosition(tracker, 0, x, 0, 0)),
              kTrackingOutsideFrame);
  ASSERT_TRUE(ovraObjectTrackingRenameObjectLabel(tracker, 1, "kept"));
  // Deleting object 0 moves the second object down, so the calls below reach "kept" as index 0.
  ASSERT_TRUE(ovraObjectTrackingDeleteObject(tracker, 0));
  ASSERT_TRUE(ovraObjectTrackingSetInitialObjectPosition(tracker, 0, 65, 55.5, -150));

  char* label;
  PointDouble position;
  double angle;
  ASSERT_TRUE(ovraObjectTrackingGetObjectInfo(tracker, 0, picture, &label, &position, &angle));
  EXPECT_STREQ(Owned(label).get(), "kept");
  EXPECT_EQ(position, (PointDouble{65, 55.5}));
  // The extended tracker gives -150 back as 30, the same axis half a turn further. The plain
  // tracker reports 0 whatever was set.
  EXPECT_EQ(angle, own == kExtended ? 30 : 0);
  EXPECT_TRUE(picture->type == OVRA_IMAGE_RGB32 && picture->width > picture->height);
  EXPECT_LE(Miss(tracker.Step(frame)[0], kStill.centre), 2.5);
  // Without iterations the tracker stays near column 60 while the ellipse is drawn at 70. It
  // therefore misses by more than 5 pixels but still counts the object as found.
  ASSERT_EQ(tracker.Choose(own, 8, /*iterations=*/0), kSuccess);
  EXPECT_GT(Miss(tracker.Step(Frame<PixelRGB32>({{{70, 60}}}), 1)[0], {70, 60}), 5);
  EXPECT_TRUE(tracker.result->pixelReports[0].found);
}

TEST_P(BothTrackers, Refusals) {
  const TestImage frame = Frame({kStill}),
                  plain = GeneratedImage<PixelU8>(50, 50, [](int, int) { return 9; });
  EXPECT_EQ(StatusOf([&] { tracker.Step(frame); }), kTrackingNoObjects);
  // No object has been learnt yet, so the different frame size does not matter here. The region
  // fails because object and surroundings are the same grey.
  EXPECT_EQ(tracker.Add(plain, {10, 10, 20, 20, 0}), kTrackingObjectLost);
  EXPECT_EQ(tracker.Add(frame, {50, 40, 12, 9, 0}), kTrackingObjectTooSmall);
  EXPECT_EQ(tracker.Add(frame, {500, 0, 20, 20, 0}), kBadRegion);
  EXPECT_EQ(tracker.Add(TestImage(OVRA_IMAGE_FLOAT, 99, 99), kStill.Box()), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraObjectTrackingAddObject(
                tracker, frame, RegionOf({{OVRA_CONTOUR_OVAL, {40, 45, 80, 75}}}), "")),
            kBadRegion);
  // None of the refused calls may leave a half-added object behind.
  EXPECT_EQ(AlgorithmAndCount(tracker), std::pair(own, 0u));

  ASSERT_EQ(tracker.Add(frame, kStill.Box()), kSuccess);
  // From here on the first object has fixed the frame size, and adding and tracking report a
  // mismatch with different statuses.
  EXPECT_EQ(tracker.Add(plain, kStill.Box()), kTrackingLearnFrameDiffers);
  EXPECT_EQ(StatusOf([&] { tracker.Step(plain); }), kTrackingFrameSizeDiffers);
  EXPECT_EQ(StatusOf([&] { tracker.Step(Frame<PixelU16>({})); }), kTrackingTypeDiffers);
  EXPECT_EQ(StatusOf([&] { tracker.Step(frame, 1001); }), kTrackingBadMinScore);
  EXPECT_EQ(Outcome(ovraObjectTrackingTrackObjects(nullptr, frame, 0)), kNotATrackingSession);
  EXPECT_EQ(Outcome(ovraObjectTrackingCloseSession(nullptr)), kNotATrackingSession);
  EXPECT_TRUE(ovraObjectTrackingCloseSession(ovraObjectTrackingCreateSession()));
}

// Apart from the first, the refused calls are wrong in more than one value, and the expected
// status shows which check comes first: update rate, scale, angle, aspect ratio, and last the bins
// and iterations.
TEST(ObjectTracking, OptionsAreCheckedInOrderAndReadBack) {
  struct Options {
    int32_t bins, iterations;
    double rate, scale, angle, aspect;
    bool operator==(const Options&) const = default;
  };
  const TestTracker tracker;
  // Takes the options by reference, so the values read back land in the caller's object and
  // std::move leaves it intact.
  const auto access = [&](uint32_t set, Options&& o) {
    return Outcome(ovraObjectTrackingEMeanShiftOptions(
        tracker, set, &o.bins, &o.rate, &o.iterations, &o.scale, &o.angle, &o.aspect));
  };
  EXPECT_EQ(access(0, {}), kTrackingNoExtendedMeanShiftData);
  EXPECT_EQ(access(1, {1, 0, NAN, 101, 0, 0}), kTrackingBadUpdateRate);
  EXPECT_EQ(access(1, {1, 0, 0, 101, 181, 0}), kTrackingBadScaleTolerance);
  // The angle of 180.5 is reported ahead of the aspect ratio of -1; the next call has a valid
  // angle and so reaches the aspect check.
  EXPECT_EQ(access(1, {1, 0, 0, 0, 180.5, -1}), kTrackingBadAngleChange);
  EXPECT_EQ(access(1, {1, 0, 0, 0, 0, -1}), kTrackingBadAspectTolerance);
  EXPECT_EQ(access(1, {257, 0, 0, 0, 0, 0}), kTrackingBadBinsOrIterations);
  // These are values at the ends of the allowed ranges: 2 bins, no iterations, 100 for the rate
  // and two tolerances, and 180 degrees.
  EXPECT_EQ(access(1, {2, 0, 100, 100, 180, 100}), kSuccess);
  ASSERT_EQ(tracker.Add(Frame({kStill}), kStill.Box()), kSuccess);
  EXPECT_EQ(access(1, {16, 3, 25, 50, 7, 75}), kSuccess);
  Options read{};
  EXPECT_EQ(access(0, std::move(read)), kSuccess);
  EXPECT_EQ(read, (Options{16, 3, 25, 50, 7, 75}));
  // The session was set up for the extended tracker, so it has no plain options to read.
  EXPECT_EQ(Outcome(ovraObjectTrackingMeanShiftOptions(tracker, 0, &read.bins, &read.rate,
                                                       &read.iterations)),
            kTrackingNoMeanShiftData);
}

TEST_P(BothTrackers, ReportInTheRealWorld) {
  // Stands in for a calibration that turns by 30 degrees and doubles lengths. The comma expression
  // assigns the point first and then returns true; the direction argument is ignored.
  struct Turned : StandInCalibration {
    bool Transform(PointDouble& p, Towards) const override {
      const PointDouble row = ScreenDirection(30);
      return p = 2 * (p.x * row + p.y * QuarterTurnClockwise(row)), true;
    }
  } calibration;
  const FilmEllipse ellipse{{100, 80}, 60, 24, 20};
  const TestImage frame = Frame({ellipse});
  ASSERT_EQ(tracker.Add(frame, ellipse.Box()), kSuccess);
  // The calibration is attached after the object has been learnt, so it is the tracked frame that
  // has to supply it.
  Calibrate(frame, calibration);
  // Both references point into the result of this one Step, so no other frame may be tracked
  // before the comparisons are done.
  const ObjectTrackReport_struct& pixel = tracker.Step(frame)[0];
  const ObjectTrackReport_struct& real = tracker.result->realWorldReports[0];
  PointDouble expected{pixel.x, pixel.y};
  calibration.Transform(expected, Towards::kRealWorld);
  EXPECT_LT(Miss(real, expected), 1e-9);
  // Pixel and real-world angles must differ by exactly the 30 degrees of the calibration, and
  // breadths by its factor of 2.
  EXPECT_NEAR(real.angle, pixel.angle + 30, 1e-9);
  EXPECT_NEAR(BreadthOf(real), 2 * BreadthOf(pixel), 1e-9);
}

TEST_P(BothTrackers, GoOnAlikeAfterAFile) {
  const TestFolder folder;
  const auto frame = [](int i) {
    return Frame({{Wandering(i, kStill.centre, 30, 5), 40, 30, 4.0 * i}});
  };
  ASSERT_EQ(tracker.Add(frame(0), kStill.Box(), "part"), kSuccess);
  for (int i = 1; i < 20; ++i) {
    // The change is chosen just before the file is written, so the file of round 10 holds a switch
    // that is still waiting. That round therefore reports own, and other appears from round 11.
    if (i == 10) ThrowIfError(tracker.Choose(other, 12));
    TestTracker copy;
    char* info;
    uint32_t length, algorithm, count;
    ASSERT_TRUE(ovraObjectTrackingWriteSessionInfoToFile(tracker, folder / "a", "line 4"));
    ASSERT_TRUE(ovraObjectTrackingReadSessionInfoFromFile(copy, folder / "a", &info, &length,
                                                          &algorithm, &count));
    EXPECT_STREQ(Owned(info).get(), "line 4");
    EXPECT_EQ(std::tuple(length, algorithm, count), std::tuple(6u, i <= 10 ? own : other, 1u));
    EXPECT_TRUE(tracker.Step(frame(i), 0)[0].found && copy.Step(frame(i), 0)[0].found);
    // Both sessions are wrapped with the same number and an empty text, so a difference in the
    // bytes can only come from the tracking data. They are compared after one more Step each,
    // which shows that the copy also behaves alike.
    StoredSession a{DataOf(tracker), 0, ""}, b{DataOf(copy), 0, ""};
    EXPECT_EQ(SaveToBytes(a), SaveToBytes(b));
  }
  // A text of 256 characters is over the limit. The read that follows shows that the refused write
  // left no usable session under that name.
  EXPECT_EQ(Outcome(ovraObjectTrackingWriteSessionInfoToFile(tracker, folder / "b",
                                                             std::string(256, 'x').c_str())),
            kDescriptionTooLong);
  EXPECT_EQ(StatusOf([&] {
              ReadTrackingSessionFile(*static_cast<ObjectTrackingRefnum*>(tracker), folder / "b");
            }),
            kTrackingBadFile);
  // An ordinary picture without a stored session gets a different status from a file that cannot
  // be read.
  ASSERT_TRUE(ovraWriteFile(frame(0), folder / "c.png", nullptr));
  EXPECT_EQ(StatusOf([&] {
              ReadTrackingSessionFile(*static_cast<ObjectTrackingRefnum*>(tracker),
                                      folder / "c.png");
            }),
            kNotATrackingSession);
}

// Pins down the order, the width and the starting values of the stored fields. A failure here
// means that the file format has changed, which also affects files already written.
TEST(ObjectTracking, StoredFormOfANewSession) {
  StoredSession session;
  int32_t zero = 0, version = 0x131000, bins = 8, iterations = 15, width = 640, height = 480;
  uint8_t yes = 1, no = 0;
  double rate = 0.1;
  EXPECT_EQ(SaveToBytes(session),
            SaveToBytes(zero, zero, version, zero, zero, yes, zero, zero, bins, rate, iterations,
                        zero, bins, width, height, no, zero));
}

TEST_P(BothTrackers, SurviveDamagedFiles) {
  const FilmEllipse small{{60, 60}, 11, 11};
  const TestImage frame = Frame({small});
  ASSERT_EQ(tracker.Add(frame, small.Box()), kSuccess);
  // The switch is left waiting, so the stored bytes include that state too.
  ASSERT_EQ(tracker.Choose(other), kSuccess);
  StoredSession stored{DataOf(tracker), 0, ""};
  const std::vector<uint8_t> bytes = SaveToBytes(stored);
  int refused = 0;
  // Each byte is damaged twice, since i / 2 picks the byte and i % 2 the value: rounds 6 and 7 set
  // byte 3 to 0xFF and then 0x7F.
  for (size_t i = 0; i < 2 * bytes.size(); ++i) {
    std::vector<uint8_t> damaged = bytes;
    damaged[i / 2] = i % 2 ? 0x7F : 0xFF;
    StoredSession loaded;
    if (StatusOf([&] { LoadFromBytes(damaged, loaded); }) != kSuccess) {
      ++refused;
      continue;
    }
    ObjectTrackingRefnum session{loaded.data};
    // A damaged session that loads may refuse to track, so the statuses are ignored; what counts
    // is that both steps return.
    for (int step = 0; step < 2; ++step) (void)StatusOf([&] { session.TrackObjects(frame, 0); });
  }
  // Guards against a loader that accepts everything, which would let the loop pass without a
  // single refusal.
  EXPECT_GT(refused, 100);
}

TEST(ObjectTracking, HostFunctions) {
  StoreGWRTModule(ThisProgram());
  const TestFolder folder;
  const TestImage frame = Frame({kStill}), picture;
  HostRegion box(RegionOf({{OVRA_CONTOUR_RECT, {40, 45, 81, 76}}}));
  HostError error;
  // The 7 names no open session, so the read below has to create one and replace the number.
  uint32_t first = 0, second = 7, algorithm, count;
  int32_t bins = 8, iterations = 15;
  double rate = 1, scale = 2, angle = 150, aspect = 4;
  GW_CreateObjectTrackingRefnum(&first, &error);
  // One error record runs through all the calls up to the Take() that expects success, so a
  // failure in any of them shows there.
  GW_SetEMeanShiftOptions(first, 1, &bins, &rate, &scale, &angle, &aspect, &iterations, &error);
  for (int i = 0; i < 2; ++i)
    GW_AddObjectTrackingInstance(first, frame.ref(), box, HostText("a"), &error);
  GW_RenameObjectTrackingLabel(first, 1, HostText("\xE9"), &error);
  GW_DeleteObjectTrackingInstance(first, 0, &error);
  // Chooses the plain tracker without tracking a frame, so the file is written with this switch
  // still waiting.
  GW_SetMeanShiftOptions(first, 1, &bins, &rate, &iterations, &error);
  GW_WriteObjectTrackingRefnum(first, folder / "a", "\xFC", &error);
  const HostArray<char> info, label;
  // The text was written as the single byte 0xFC and is read back as UTF-8, so it must have been
  // converted on the way. The label below is checked in the same way.
  GW_ReadObjectTrackingRefnumNG(&second, folder / "a", info, &algorithm, &count, &error);
  EXPECT_EQ(HostString(info), "ü");
  // The file names the tracker in use, while the session information after it already names the
  // chosen one.
  EXPECT_EQ(std::pair(algorithm, count), std::pair(kExtended, 1u));
  GW_GetObjectTrackingSessionInfo(second, &algorithm, &count, &error);
  EXPECT_EQ(algorithm, kPlain);

  PointDouble position;
  GW_SetInitialObjectPosition(second, 0, 65, 55, 10, &error);
  GW_GetObjectTrackingInstance(second, 0, picture.ref(), label, &position, &angle, &error);
  EXPECT_EQ(std::tuple(HostString(label), position.x, position.y, angle),
            std::tuple("é", 65, 55, 10));
  const HostArray<GW_ObjectTrackReport> pixels, realWorld;
  // The second round fills the same two arrays again, so reusing elements that already hold labels
  // and corners is covered.
  for (int i = 0; i < 2; ++i)
    GW_TrackObjectTrackingInstances(second, frame.ref(), 500, pixels, realWorld, &error);
  for (const GW_ObjectTrackReport& report : {pixels.elements().at(0), realWorld.elements().at(0)}) {
    EXPECT_TRUE(report.found && report.score > 500 && HostString(report.label) == "é");
    EXPECT_NEAR(report.x, 60, 2);
    EXPECT_EQ(HostCount(report.corners), 5u);
    // The nested arrays are separate handles, and the test frees them here itself.
    DisposeHandle(report.label), DisposeHandle(report.corners);
  }
  GW_GetObjectTrackingBackprojectedImage(second, frame.ref(), picture.ref(), box, &error);
  EXPECT_EQ(std::pair(picture->width, picture->height), std::pair(122, 93));
  EXPECT_TRUE(picture.at<PixelU8>(60, 46) > 240 && picture.at<PixelU8>(100, 46) == 0);
  EXPECT_EQ(error.Take(), kSuccess);

  // The null region puts an error in the record. Closing must still work after it, and the first
  // error must be the one that remains.
  GW_AddObjectTrackingInstance(first, frame.ref(), nullptr, label, &error);
  GW_CloseObjectTrackingRefnum(first, &error);
  EXPECT_EQ(error.Take(), kBadRegion);
  EXPECT_EQ(GW_ObjectTrackingClose(hostSessions[second]), 0);
  // Covers zero, a refnum closed in the regular way, and one whose session was destroyed through
  // its pointer. All three must be refused alike.
  for (const uint32_t refnum : {0u, first, second}) {
    GW_GetObjectTrackingSessionInfo(refnum, &algorithm, &count, &error);
    EXPECT_EQ(error.Take(), kNotATrackingSession);
  }
  // The UTF-8 read above left its encoding set, so it is put back for the tests that follow.
  SetEncoding(StringEncoding::kSingleByte);
  StoreGWRTModule(nullptr);
}

}  // namespace
