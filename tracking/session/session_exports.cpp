/*
 * Offers object tracking sessions through two sets of C functions: one takes a session pointer,
 * the other a numeric refnum and an error record. Each refnum function that works on an existing
 * session looks it up in kSessions before it uses it. Apart from GW_ObjectTrackingClose, the
 * exported functions run their work as a lambda inside a call wrapper, which also gets an error
 * number and the steps that hold the session and check arguments. The helpers in the unnamed
 * namespace carry options, files and reports, so that both sets share one path to the session.
 * Results leave as memory the caller owns or as content of the host's arrays.
 */
#include "frame/objects/host_array.h"
#include "frame/objects/session_handles.h"
#include "gw/object_tracking.h"
#include "platform/services/regions/roi.h"
#include "platform/services/runtime/encoding.h"
#include "tracking/session/storage.h"

using namespace Tracking;

namespace {

using Session = ObjectTrackingRefnum;

// The close function is named here as text, so renaming GW_ObjectTrackingClose below needs the
// same change here, and the compiler will not notice if it is forgotten.
constexpr SessionHandles<Session, kNotATrackingSession> kSessions{
    {.name = "OVRAObjectTrackingSession",
     .olderComponent = "OVRAObjectTracking",
     .olderName = "ObjectTrackingRefnum",
     .closeFunction = "GW_ObjectTrackingClose"}};

// Access defaults to write, even for calls that only ask for information. WriteHostSession is the
// one caller that requests read access.
Step HoldSession(const Session* session, Access access = Access::kWrite) {
  return kSessions.Hold(session, access);
}
// The perfect score itself is allowed. A negative number passed from C arrives as a huge unsigned
// value and fails the same comparison, so the later cast to int keeps the number unchanged.
Step RequireScore(uint32_t score) { return Require(score <= kPerfectScore, kTrackingBadMinScore); }

// The size includes the terminating zero that c_str() guarantees: "abc" copies four characters,
// and an empty text still gives the caller a valid string of one. After release() the copy belongs
// to the caller.
char* TextForCaller(const std::string& text) {
  return CopyToCaller<char>({text.c_str(), text.size() + 1}).release();
}

// Builds one array whose elements each point to their own copy of the label and of the corners.
// NewResult is told about those two pointer fields, so a new pointer field in the report has to be
// added to its list as well.
CallerResult<ObjectTrackReport_struct> ReportsForCaller(
    std::span<const ObjectTrackReport> reports) {
  using Report = ObjectTrackReport_struct;
  // Sized to the number of reports, which is what lets the loop advance its output pointer without
  // a bounds check.
  auto result = NewResult<Report, &Report::label, &Report::corners>(reports.size());
  for (Report* out = result.get(); const ObjectTrackReport& report : reports) {
    *out = {TextForCaller(report.label),
            report.score,
            report.angle,
            report.centre.x,
            report.centre.y,
            nullptr,
            uint32_t(report.corners.size()),
            report.found};
    // The corners are copied only after the element has been stored with a null pointer. If this
    // copy throws, the label already sits in the result and corners is null, not an undefined
    // address.
    out++->corners = CopyToCaller<PointDouble>(report.corners).release();
  }
  return result;
}

// Lays a report out as the host sees it, so the fields must keep the order and types of
// GW_ObjectTrackReport. Arrays() ties together the two members that are arrays themselves and must
// grow with them.
struct HostReport {
  auto Arrays() { return std::tie(label, corners); }

  TypedArray1D<char> label;
  int32_t score;
  double angle;
  PointDouble centre;
  TypedArray1D<PointDouble> corners;
  uint32_t found;
};
// Equal sizes reveal an added or widened field, but not two swapped ones of the same size, such as
// score and found with four bytes each.
static_assert(sizeof(HostReport) == sizeof(GW_ObjectTrackReport));

// Makes the host's array exactly as long as the list, so no reports leave it empty. Elements are
// then filled in place, field by field.
void FillHostReports(std::span<const ObjectTrackReport> reports, GWHandle handle) {
  const CZRGWArray<HostReport> list(handle);
  list->Resize(reports.size());
  // The address is taken after Resize, because resizing may move the elements.
  for (HostReport* out = list->data(); const ObjectTrackReport& report : reports) {
    out->score = report.score, out->angle = report.angle;
    out->centre = report.centre, out->found = report.found;
    // Label and corners go through Assign, which changes the content of the element's own nested
    // arrays. Copying a whole struct over the element would lose the arrays it already holds.
    out->label.Assign(report.label);
    out++->corners.Assign(report.corners);
  }
}

// The caller's variables; the last three only for the extended tracker.
struct OptionPointers {
  // A null scale stands for the plain tracker. The three optional pointers have to be given
  // together, since AccessOptions looks at scale alone before it uses them all.
  int32_t* bins;
  double* updateRate;
  int32_t* maxIterations;
  double *scale = nullptr, *angle = nullptr, *aspectRatio = nullptr;
};

// Copies options from the caller's variables to the session when set is not zero, and the other
// way when it is zero. The pointers are used unchecked, so each caller lists them in a NotNull
// step first.
void AccessOptions(Session& session, uint32_t set, const OptionPointers& at) {
  const auto algorithm = at.scale ? OVRA_TRACK_EXTENDED_MEAN_SHIFT : OVRA_TRACK_MEAN_SHIFT;
  if (set) {
    // Without the extended pointers, limits keeps the values CallerOptions starts with.
    CallerOptions options{{*at.bins, *at.updateRate, *at.maxIterations}};
    if (at.scale) options.limits = {*at.scale, *at.angle, *at.aspectRatio};
    return session.SetOptions(algorithm, options);
  }
  // Both parts are fetched before the first assignment, so if the session refuses, the caller's
  // variables keep their old values.
  const auto [search, limits] = session.GetOptions(algorithm);
  *at.bins = search.bins;
  *at.updateRate = search.updateRate;
  *at.maxIterations = search.maxIterations;
  // For the plain tracker these three pointers are null and the limits are simply dropped.
  SetIfGiven(at.scale, limits.scaleTolerance);
  SetIfGiven(at.angle, limits.maxAngleChange);
  SetIfGiven(at.aspectRatio, limits.aspectRatioTolerance);
}

// The encoding is set before the path and the text are used, and it is not put back afterwards.
// Each reading or writing call therefore has to name its own.
void WriteSession(Session& session, StringEncoding encoding, const char* path, const char* info) {
  SetEncoding(encoding);
  WriteTrackingSessionFile(session, path, info);
}

// Returns the text stored with the session and reports the algorithm in use. GetInfo can differ
// while a switch is waiting: HostFunctions in the tests gets the extended tracker here and then
// the plain one from GetInfo for the same session.
std::string ReadSession(Session& session, StringEncoding encoding, const char* path,
                        uint32_t* algorithm, uint32_t* objectCount) {
  SetEncoding(encoding);
  // Loading comes first because the two values below describe the session as restored from the
  // file, not as it was before.
  std::string info = ReadTrackingSessionFile(session, path);
  *algorithm = session.data->algorithm;
  *objectCount = uint32_t(session.data->ObjectCount());
  return info;
}

// Serves both exported writers. The default for name is evaluated at the place of the call, so the
// wrapper receives the name of the exported function and not of this helper.
void WriteHostSession(StringEncoding encoding, uint32_t refnum, const char* path, const char* info,
                      GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  Session* session = kSessions.Of(refnum, error);
  // Read access is enough here, since the session is only copied out.
  GWCall(
      652, error, {HoldSession(session, Access::kRead), NotNull(path, info)},
      [&] { WriteSession(*session, encoding, path, info); }, name);
}

// Reads a file into the session the refnum names, or into a new one if the refnum is not known. In
// the second case the caller's variable is overwritten: HostFunctions in the tests passes 7 and
// gets back a usable refnum.
void ReadHostSession(StringEncoding encoding, uint32_t* refnum, const char* path, GWHandle info,
                     uint32_t* algorithm, uint32_t* objectCount, GW_Error_struct* error,
                     const char* name = __builtin_FUNCTION()) {
  const auto read = [&] {
    *objectCount = 0;
    // Zero is refused, not taken as a request for a new session. A null pointer gets the same
    // status, which is why refnum is not in the NotNull list below.
    ThrowUnless(refnum && *refnum, kNotATrackingSession);
    // An unknown refnum is an expected case here, so the lookup gets no error record to report it
    // in.
    Session* session = kSessions.Of(*refnum, /*error=*/nullptr);
    // No TrackingSessionData is supplied, unlike in the create functions, because the file
    // provides the content.
    if (!session) session = kSessions.NewForHost({}, refnum);
    // The session is held here and not in the outer list of steps, because it is known only after
    // the lookup above.
    return RunLocked({HoldSession(session)}, [&] {
      const std::string text = ReadSession(*session, encoding, path, algorithm, objectCount);
      CZRGWArray<char>(info)->Assign(text);
    });
  };
  // NotNull runs ahead of the lambda, whose first statement already writes through objectCount.
  GWCall(651, error, {NotNull(path, algorithm, objectCount)}, read, name);
}

}  // namespace

// The caller owns the returned session and ends it with ovraObjectTrackingCloseSession.
extern "C" Session* ovraObjectTrackingCreateSession() {
  return CCallReturning(40593, {}, [] { return kSessions.New({TrackingSessionData{}}); });
}

// The session is checked but not held, since it no longer exists when the call ends.
extern "C" int ovraObjectTrackingCloseSession(Session* session) {
  return CCall(40594, {}, [&] {
    kSessions.Check(session);
    return DestroyThreadSafeObject(session);
  });
}

extern "C" int ovraObjectTrackingGetSessionInfo(Session* session, uint32_t* algorithm,
                                                uint32_t* objectCount) {
  return CCall(40595, {HoldSession(session), NotNull(algorithm, objectCount)},
               [&] { session->GetInfo(algorithm, objectCount); });
}

extern "C" int ovraObjectTrackingWriteSessionInfoToFile(Session* session, const char* path,
                                                        const char* info) {
  return CCall(40596, {HoldSession(session), NotNull(path, info)},
               [&] { WriteSession(*session, StringEncoding::kSingleByte, path, info); });
}

extern "C" int ovraObjectTrackingReadSessionInfoFromFile(Session* session, const char* path,
                                                         char** info, uint32_t* infoLength,
                                                         uint32_t* algorithm,
                                                         uint32_t* objectCount) {
  // Cleared before any step can refuse the call, so a failure still leaves a length and count of
  // zero. The pointers are unchecked at this point, hence SetIfGiven.
  SetIfGiven(infoLength, 0);
  SetIfGiven(objectCount, 0);
  return CCall(
      40597, {HoldSession(session), NotNull(path, info, infoLength, algorithm, objectCount)}, [&] {
        const std::string text =
            ReadSession(*session, StringEncoding::kSingleByte, path, algorithm, objectCount);
        *info = TextForCaller(text);
        *infoLength = uint32_t(text.size());
      });
}

extern "C" int ovraObjectTrackingAddObject(Session* session, const GRImage_struct* frame,
                                           const ROI_struct* roi, const char* label) {
  return CCall(40598, {Read(frame), HoldSession(session), NotNull(roi, label)},
               [&] { session->AddObject(frame, roi, label); });
}

extern "C" int ovraObjectTrackingDeleteObject(Session* session, int32_t index) {
  return CCall(40599, {HoldSession(session)}, [&] { session->DeleteObject(index); });
}

// GetObjectInfo fills image, position and angle and returns the label. The label is copied last,
// so a bad index leaves the caller's pointer as it was.
extern "C" int ovraObjectTrackingGetObjectInfo(Session* session, int32_t index,
                                               GRImage_struct* image, char** label,
                                               PointDouble* position, double* angle) {
  return CCall(40600, {Write(image), HoldSession(session), NotNull(label, position, angle)}, [&] {
    *label = TextForCaller(session->GetObjectInfo(index, image, position, angle));
  });
}

extern "C" ObjectTrackingResult_struct* ovraObjectTrackingTrackObjects(Session* session,
                                                                       const GRImage_struct* frame,
                                                                       uint32_t minimumScore) {
  using Result = ObjectTrackingResult_struct;
  return CCallReturning(
      40601, {Read(frame), RequireScore(minimumScore), HoldSession(session)}, [&] {
        const TrackReports reports = session->TrackObjects(frame, int(minimumScore));
        // The two pointer fields are named because each will hold an array made by
        // ReportsForCaller.
        auto result = NewResult<Result, &Result::pixelReports, &Result::realWorldReports>();
        // This one count describes both arrays, so the real-world list must be as long as the
        // pixel list. Each array is handed to the result as soon as it exists, which keeps the
        // first one owned if building the second fails.
        result->objectCount = uint32_t(reports.pixels.size());
        result->pixelReports = ReportsForCaller(reports.pixels).release();
        result->realWorldReports = ReportsForCaller(reports.realWorld).release();
        return result;
      });
}

extern "C" int ovraObjectTrackingRenameObjectLabel(Session* session, int32_t index,
                                                   const char* label) {
  // Object(index) does the range check; an index of -1 ends as kTrackingBadObjectIndex.
  return CCall(40602, {HoldSession(session), NotNull(label)},
               [&] { session->Data().Object(index).label = label; });
}

extern "C" int ovraObjectTrackingSetInitialObjectPosition(Session* session, int32_t index, double x,
                                                          double y, double angle) {
  return CCall(40603, {HoldSession(session)}, [&] {
    session->SetInitialPosition(index, {x, y}, angle);
  });
}

extern "C" int ovraObjectTrackingMeanShiftOptions(Session* session, uint32_t set, int32_t* bins,
                                                  double* updateRate, int32_t* maxIterations) {
  return CCall(40604, {HoldSession(session), NotNull(bins, updateRate, maxIterations)}, [&] {
    // Leaving out the last three pointers is what selects the plain tracker.
    AccessOptions(*session, set, {bins, updateRate, maxIterations});
  });
}

extern "C" int ovraObjectTrackingEMeanShiftOptions(Session* session, uint32_t set, int32_t* bins,
                                                   double* updateRate, int32_t* maxIterations,
                                                   double* scale, double* angle,
                                                   double* aspectRatio) {
  // All six are required, because AccessOptions follows the last three as soon as scale is not
  // null.
  const Step given = NotNull(bins, updateRate, maxIterations, scale, angle, aspectRatio);
  return CCall(40605, {HoldSession(session), given}, [&] {
    AccessOptions(*session, set, {bins, updateRate, maxIterations, scale, angle, aspectRatio});
  });
}

extern "C" void GW_CreateObjectTrackingRefnum(uint32_t* refnum, GW_Error_struct* error) {
  GWCall(649, error, {NotNull(refnum)},
         [&] { kSessions.NewForHost({TrackingSessionData{}}, refnum); });
}

extern "C" void GW_CloseObjectTrackingRefnum(uint32_t refnum, GW_Error_struct* error) {
  // Closing must happen even if the error record already holds a failure, or the session would
  // stay open. The earlier error is kept.
  GWCall(650, error, {EvenAfterError()}, [&] { kSessions.Close(refnum); });
}

// This is the function kSessions names for closing. It takes the session pointer, not a refnum,
// and returns the raw status, where 0 means success.
extern "C" int GW_ObjectTrackingClose(void* session) { return DestroyThreadSafeObject(session); }

extern "C" void GW_ReadObjectTrackingRefnum(uint32_t* refnum, const char* path, GWHandle info,
                                            uint32_t* algorithm, uint32_t* objectCount,
                                            GW_Error_struct* error) {
  ReadHostSession(StringEncoding::kSingleByte, refnum, path, info, algorithm, objectCount, error);
}

// Differs from the function above only in the encoding: path and text are UTF-8 here. The NG
// writer below differs from its partner in the same way.
extern "C" void GW_ReadObjectTrackingRefnumNG(uint32_t* refnum, const char* path, GWHandle info,
                                              uint32_t* algorithm, uint32_t* objectCount,
                                              GW_Error_struct* error) {
  ReadHostSession(StringEncoding::kUtf8, refnum, path, info, algorithm, objectCount, error);
}

extern "C" void GW_WriteObjectTrackingRefnum(uint32_t refnum, const char* path, const char* info,
                                             GW_Error_struct* error) {
  WriteHostSession(StringEncoding::kSingleByte, refnum, path, info, error);
}

extern "C" void GW_WriteObjectTrackingRefnumNG(uint32_t refnum, const char* path, const char* info,
                                               GW_Error_struct* error) {
  WriteHostSession(StringEncoding::kUtf8, refnum, path, info, error);
}

extern "C" void GW_AddObjectTrackingInstance(uint32_t refnum, const GW_GRImage_struct* frame,
                                             const GW_ROI* roi, GWHandle label,
                                             GW_Error_struct* error) {
  // The lookup gives no session for an unknown refnum. HoldSession turns that into an error before
  // the lambda follows the pointer, and the other refnum functions rely on the same order.
  Session* session = kSessions.Of(refnum, error);
  // The lambda gets the image that the Read step made from the host's frame. A null roi becomes an
  // empty region, which AddObject refuses with kBadRegion.
  GWCall(653, error, {Read(frame), HoldSession(session)},
         [&](auto* image) { session->AddObject(image, AutoROI::OrEmpty(roi), HostString(label)); });
}

extern "C" void GW_DeleteObjectTrackingInstance(uint32_t refnum, int32_t index,
                                                GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(654, error, {HoldSession(session)}, [&] { session->DeleteObject(index); });
}

extern "C" void GW_SetMeanShiftOptions(uint32_t refnum, uint32_t set, int32_t* bins,
                                       double* updateRate, int32_t* maxIterations,
                                       GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(655, error, {HoldSession(session), NotNull(bins, updateRate, maxIterations)}, [&] {
    AccessOptions(*session, set, {bins, updateRate, maxIterations});
  });
}

// The host passes maxIterations last, while the C function has it in third place.
extern "C" void GW_SetEMeanShiftOptions(uint32_t refnum, uint32_t set, int32_t* bins,
                                        double* updateRate, double* scale, double* angle,
                                        double* aspectRatio, int32_t* maxIterations,
                                        GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  const Step given = NotNull(bins, updateRate, scale, angle, aspectRatio, maxIterations);
  GWCall(656, error, {HoldSession(session), given}, [&] {
    // The initialiser goes by position and restores the order of OptionPointers. Swapping two of
    // the double pointers would still compile.
    AccessOptions(*session, set, {bins, updateRate, maxIterations, scale, angle, aspectRatio});
  });
}

extern "C" void GW_TrackObjectTrackingInstances(uint32_t refnum, const GW_GRImage_struct* frame,
                                                uint32_t minimumScore, GWHandle pixelReports,
                                                GWHandle realWorldReports, GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(657, error, {RequireScore(minimumScore), Read(frame), HoldSession(session)},
         [&](auto* image) {
           // One tracking step feeds both arrays, so element i describes the same object in pixels
           // and in real-world units.
           const TrackReports reports = session->TrackObjects(image, int(minimumScore));
           FillHostReports(reports.pixels, pixelReports);
           FillHostReports(reports.realWorld, realWorldReports);
         });
}

extern "C" void GW_GetObjectTrackingSessionInfo(uint32_t refnum, uint32_t* algorithm,
                                                uint32_t* objectCount, GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(658, error, {HoldSession(session), NotNull(algorithm, objectCount)},
         [&] { session->GetInfo(algorithm, objectCount); });
}

extern "C" void GW_SetInitialObjectPosition(uint32_t refnum, int32_t index, double x, double y,
                                            double angle, GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(659, error, {HoldSession(session)}, [&] {
    session->SetInitialPosition(index, {x, y}, angle);
  });
}

extern "C" void GW_RenameObjectTrackingLabel(uint32_t refnum, int32_t index, GWHandle label,
                                             GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  GWCall(660, error, {HoldSession(session)},
         [&] { session->Data().Object(index).label = HostString(label); });
}

extern "C" void GW_GetObjectTrackingInstance(uint32_t refnum, int32_t index,
                                             GW_GRImage_struct* image, GWHandle label,
                                             PointDouble* position, double* angle,
                                             GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  // The image is optional here, unlike in ovraObjectTrackingGetObjectInfo, which uses Write.
  GWCall(661, error, {WriteIfGiven(image), HoldSession(session), NotNull(position, angle)},
         [&](auto* picture) {
           CZRGWArray<char>(label)->Assign(session->GetObjectInfo(index, picture, position, angle));
         });
}

extern "C" void GW_GetObjectTrackingBackprojectedImage(uint32_t refnum,
                                                       const GW_GRImage_struct* source,
                                                       GW_GRImage_struct* destination,
                                                       const GW_ROI* roi, GW_Error_struct* error) {
  Session* session = kSessions.Of(refnum, error);
  // The image steps supply the lambda's arguments in the order listed, source and then
  // destination; HoldSession adds none.
  GWCall(661, error, {Read(source), Write(destination), HoldSession(session)},
         [&](auto* from, auto* to) {
           session->GetBackprojectedImage(from, to, AutoROI::OrEmpty(roi));
         });
}
