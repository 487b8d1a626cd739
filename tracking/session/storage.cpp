/*
 * Saves a tracking session inside a one-pixel image and reads it back. The same exchange functions
 * serve both directions, so the order in which they name the fields is the layout of the file, and
 * a changed order makes older files unreadable. On a load the values come in first and are checked
 * afterwards, and what does not fit throws. The reader works on the payload of its own image and
 * hands the result to the caller's session as the last step that can matter to it.
 */
#include "tracking/session/storage.h"

#include "platform/services/attachments/custom_data.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/scratch_image.h"
#include "tracking/objects/histograms.h"

namespace Tracking {
namespace {

constexpr int32_t kSessionDataVersion = 0x131000;
constexpr size_t kLongestInfo = 255;

void Expect(bool holds) { ThrowUnless(holds, kBadFileFormat); }

template <size_t N>
void ExchangeCounted(PropertyExchange& exchange, std::array<float, N>& values) {
  // The count goes ahead of the values, so a block of another length is refused before the fixed
  // array is filled.
  Expect(Lumeno::ExchangeCount(exchange, N) == N);
  exchange(values);
}

// The file also has each cell's distance from the middle one.
void ExchangeKernel(PropertyExchange& exchange, TrackedObjectState& kernel) {
  // The offsets are derived from width and height, row by row: 3 columns give -1, 0, 1. They are
  // dropped after the exchange, and a load looks at their number but not at their values.
  std::vector<int32_t> columns, rows;
  for (int y = 0; y < kernel.height; ++y) {
    for (int x = 0; x < kernel.width; ++x)
      columns.push_back(x - kernel.width / 2), rows.push_back(y - kernel.height / 2);
  }
  exchange(kernel.width, kernel.height, kernel.centre, columns, rows, kernel.weights, kernel.shape);
  // Widened before the multiplication, so that the product is not formed in int. A negative side
  // makes it meaningless, but the sign tests below refuse that.
  const size_t cells = size_t(kernel.width) * kernel.height;
  Expect(kernel.width >= 0 && kernel.height >= 0 && columns.size() == cells &&
         rows.size() == cells && kernel.weights.size() == cells);
}

bool IsShape(const ShapeCovariance& shape) { return shape.empty() || shape.size() == 4; }

// No window or rectangle outgrows its frame by this much.
bool IsSize(int32_t size, int32_t least, const TrackingSessionData& data) {
  // A frame of 640 by 480 allows 4 * 1120 = 4480 plus kSmallestObject. The sum is made in 64 bits
  // because two large sides from a file could overflow 32.
  constexpr int64_t kLargest = 1 << 28;
  return size >= least &&
         size <= std::min(kLargest, 4 * (int64_t{data.width} + data.height) + kSmallestObject);
}

void CheckCommon(const TrackedObjectRecord& object, int bins, const TrackingSessionData& data) {
  const HistogramModel& model = object.model;
  size_t size = 0;
  // A pixel type or bin count that HistogramSize refuses is reported as a bad file, not with its
  // own status.
  Expect(StatusOf([&] { size = HistogramSize(model.pixelType, bins); }) == kSuccess);
  Expect(model.object.size() == size && model.background.size() == size);
  const auto [x, y] = object.position;
  // A frame without width or height has no valid position, so it cannot hold objects. NaN fails
  // these comparisons too.
  Expect(x >= 0 && x <= data.width - 1.0 && y >= 0 && y <= data.height - 1.0);
  Expect(std::abs(object.offset.x) <= data.width && std::abs(object.offset.y) <= data.height);
  Expect(IsSize(object.windowWidth, kSmallestObject / 2, data) &&
         IsSize(object.windowHeight, kSmallestObject / 2, data) && IsShape(object.state.shape));
}

void Check(const MeanShiftData& tracker, const TrackingSessionData& data) {
  Expect(StatusOf([&] { CheckOptions(tracker.options, {}, 1); }) == kSuccess);
  for (const TrackedObjectRecord& object : tracker.objects) {
    CheckCommon(object, tracker.options.bins, data);
    // Odd sides give the kernel a middle cell: width 5 has columns -2 to 2.
    Expect(object.state.width == object.windowWidth && object.windowWidth % 2 == 1 &&
           object.state.height == object.windowHeight && object.windowHeight % 2 == 1);
  }
}

// Unlike the plain tracker, this one does not tie the size of the kernel to the window. The
// rectangle is checked as well, with an angle from 0 to 180, both included.
void Check(const ExtendedMeanShiftData& tracker, const TrackingSessionData& data) {
  Expect(StatusOf([&] { CheckOptions(tracker.options, tracker.limits, 1); }) == kSuccess);
  for (const ExtendedTrackedObjectRecord& object : tracker.objects) {
    CheckCommon(object, tracker.options.bins, data);
    const auto [angle, length, breadth] = object.rectangle;
    Expect(angle >= 0 && angle <= 180 && IsSize(length, kSmallestObject, data) &&
           IsSize(breadth, kSmallestObject, data) && IsShape(object.shapeCovariance));
  }
}

// Without a stored block a tracker has its default options.
template <class Tracker>
void ExchangeTracker(PropertyExchange& exchange, std::optional<Tracker>& tracker, bool stored) {
  // A save does not create the tracker but dereferences it, so the one that the algorithm selects
  // must exist by then.
  if (exchange.IsLoading()) tracker.emplace();
  if (stored) exchange(*tracker);
}

void ExchangeSessionData(PropertyExchange& exchange, TrackingSessionData& data) {
  const PropertyExchangeVersionScope scope(exchange, kSessionDataVersion, kDataTooNew);
  // A save always writes 1. Any other value in a file means that no tracker blocks follow.
  uint8_t hasTrackers = 1;
  uint32_t count = uint32_t(data.ObjectCount());
  // Both go before a load, so that no tracker of an earlier state survives beside the loaded one.
  if (exchange.IsLoading()) data.meanShift.reset(), data.extended.reset();
  exchange(data.algorithm, data.reserved, hasTrackers, count);
  // Must come before the trackers, since the algorithm decides which kind of block is read next.
  ThrowUnless(data.algorithm <= OVRA_TRACK_EXTENDED_MEAN_SHIFT, kTrackingBadAlgorithm);
  const auto exchangeTracker = [&](bool extended) {
    if (extended) {
      ExchangeTracker(exchange, data.extended, hasTrackers == 1);
    } else {
      ExchangeTracker(exchange, data.meanShift, hasTrackers == 1);
    }
  };
  exchangeTracker(data.IsExtended());
  exchange(data.pendingChange);
  // The second block exists only while a switch is pending, so pendingChange has to be read before
  // it.
  if (data.IsSwitchPending()) exchangeTracker(!data.IsExtended());
  exchange(data.pendingBins, data.width, data.height);
  if (!exchange.IsLoading()) return;

  Expect(count == data.ObjectCount());
  // The pending bins matter only while a change waits; with kNone any value passes.
  Expect(data.pendingChange == PendingChange::kNone ||
         (data.pendingBins >= kFewestBins && data.pendingBins <= kMostBins));
  // The tracker that is waited for has no objects.
  if (data.meanShift && data.IsExtended()) data.meanShift->objects.clear();
  if (data.extended && !data.IsExtended()) data.extended->objects.clear();
  // Comes after the clearing, so dropped objects are not checked, but the options of both trackers
  // are.
  if (data.meanShift) Check(*data.meanShift, data);
  if (data.extended) Check(*data.extended, data);
}

// A text that has no form in the new encoding stays as it is.
Status ConvertTexts(void* context, StringEncoding from, StringEncoding to) {
  const auto convert = [&](std::string& text) {
    // The text is assigned only once the conversion has succeeded, which is what keeps the old one
    // on failure. Lack of memory alone is passed on.
    const Status status = StatusOf([&] { text = ConvertEncoding(text, from, to); });
    ThrowUnless(status != kOutOfMemory, status);
  };
  StoredSession& stored = *static_cast<StoredSession*>(context);
  // The running tracker is enough, because a load has emptied the other one.
  stored.data.WithRunning([&](auto& tracker) {
    for (auto& object : tracker.objects) convert(object.label);
  });
  convert(stored.info);
  return kSuccess;
}

}  // namespace

// The exchange finds these by their arguments, which it cannot in an unnamed namespace.

static void ExchangeFields(PropertyExchange& exchange, TrackedObjectRecord& object) {
  HistogramModel& model = object.model;
  exchange(object.lastFound, object.offset, object.windowWidth, object.windowHeight, object.score,
           model.object, model.background, model.weightSum, model.pixelType, object.label,
           object.objectImage);
  ExchangeKernel(exchange, object.state);
  // The position is not stored. It starts again from the place where the object was last found,
  // and CheckCommon then tests it against the frame.
  if (exchange.IsLoading()) object.position = object.lastFound;
}

static void ExchangeFields(PropertyExchange& exchange, ExtendedTrackedObjectRecord& object) {
  // The cast picks the overload for the base record, whose fields therefore come first. The
  // rectangle is split: its angle is here, its sides are at the very end.
  exchange(static_cast<TrackedObjectRecord&>(object), object.rectangle.angle,
           object.shapeCovariance);
  ExchangeCounted(exchange, object.kalman.state);
  ExchangeCounted(exchange, object.kalman.covariance);
  exchange(object.rectangle.length, object.rectangle.breadth);
}

static void ExchangeFields(PropertyExchange& exchange, MeanShiftData& tracker) {
  auto& [objects, options] = tracker;
  exchange(objects, options.bins, options.updateRate, options.maxIterations);
}

static void ExchangeFields(PropertyExchange& exchange, ExtendedMeanShiftData& tracker) {
  auto& [objects, options, limits] = tracker;
  // The limits stand between the options, with maxIterations last.
  exchange(objects, options.bins, options.updateRate, limits.scaleTolerance, limits.maxAngleChange,
           limits.aspectRatioTolerance, options.maxIterations);
}

void StoredSession::Exchange(PropertyExchange& exchange) {
  // The algorithm is stored here and again in the session data, and a file in which the two differ
  // is refused.
  uint32_t algorithm = data.algorithm;
  bool hasObjects = data.ObjectCount() > 0;
  exchange(algorithm, reserved);
  ExchangeSessionData(exchange, data);
  exchange(hasObjects, info);
  ThrowUnless(algorithm == data.algorithm, kTrackingBadAlgorithm);
}

void WriteTrackingSessionFile(ObjectTrackingRefnum& session, const char* path,
                              std::string_view info) {
  // 255 bytes pass, 256 throw, before any image is made.
  ThrowUnless(info.size() <= kLongestInfo, kDescriptionTooLong);
  const AutoGRImage image(OVRA_IMAGE_U8, 1, 1);
  ThrowIfError(ClearImage(image));
  ObjectTrackingExtraInfo::Attach(image, {session.Data(), session.reserved, std::string(info)});
  // The texts go out in this thread's encoding; the key lets a reader convert them to its own.
  ThrowIfError(SetStringEncodingCustomKey(image));
  ThrowIfError(Common_WriteImageAndLumenoInfo(image, path));
}

std::string ReadTrackingSessionFile(ObjectTrackingRefnum& session, const char* path) {
  const AutoGRImage image(OVRA_IMAGE_U8);
  const Status status = ReadImageAndLumenoInfo(image, path);
  // These two statuses become one error for a bad file; other failures keep their status through
  // the next line.
  ThrowUnless(status != kCannotReadFile && status != kBadFileFormat, kTrackingBadFile);
  ThrowIfError(status);
  const auto carrier = ObjectTrackingExtraInfo::Of(image);
  ThrowUnless(bool(carrier), kNotATrackingSession);
  StoredSession& stored = carrier->payload;
  // Conversion can throw, so it comes before the caller's session is touched.
  ThrowIfError(CheckAndApplyStringDataConversion(image, ConvertTexts, &stored));
  session = {std::move(stored.data), stored.reserved};
  return std::move(stored.info);
}

}  // namespace Tracking
