// What holds for every function with an error cluster. tools/wrappers lists them from the headers.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "gw.h"
#include "ovra_private.h"
#include "platform/services/runtime/errors.h"
#include "testing/host.h"
#include "testing/host_runtime.h"
#include "testing/images.h"

namespace {

enum class Images { kNone, kReleased, kWithoutPixels, kSmall };

struct Recipe {
  Images images = Images::kNone;
  uint32_t session = 0;
  uint8_t number = 0;  // each number that is passed by value
  uint8_t fill = 0;    // each byte of the records; with 0 the handles in them are empty
  uint32_t nulls = 0;  // a bit for each position at which a pointer or a handle is null
};

// Makes the arguments of one call, each of the type that the function asks for.
class Arguments {
 public:
  struct Argument {
    Arguments& all;
    bool isNull, isSession;

    operator GW_Error_struct*() const { return &all.error; }
    operator GWHandle() const { return isNull ? nullptr : all.NewArray(); }
    template <class T>
    operator T() const {
      if constexpr (std::is_pointer_v<T>) {
        if (isNull) return nullptr;
        if (std::is_same_v<T, GW_GRImage_struct*> || std::is_same_v<T, const GW_GRImage_struct*>)
          return T(all.NewReference());
        return T(isSession ? &all.session_ : all.NewRecord());
      } else if constexpr (std::is_class_v<T>) {
        return {};
      } else {
        return T(isSession ? all.session_ : all.recipe_.number);
      }
    }
  };

  explicit Arguments(Recipe recipe) : recipe_(recipe), session_(recipe.session) {}
  ~Arguments() {
    // What was filled may hold handles that are the caller's, at places that only it would know.
    static auto& filled = *new std::vector<GWHandle>;
    for (GWHandle array : arrays_)
      HostCount(array) ? filled.push_back(array) : DisposeHandle(array);
    for (GWHandle record : records_)
      IsUntouched(record) ? DisposeHandle(record) : filled.push_back(record);
  }

  Argument operator[](int position) { return {*this, bool(recipe_.nulls >> position & 1), false}; }
  Argument Session(int position) { return {*this, (*this)[position].isNull, true}; }

  bool HaveAnImage() const { return !references_.empty(); }
  bool AreUntouched() const {
    return session_ == recipe_.session && std::ranges::none_of(arrays_, HostCount) &&
           std::ranges::all_of(records_, [&](GWHandle record) { return IsUntouched(record); });
  }

  HostError error;

 private:
  static constexpr size_t kRecordSize = 512;

  bool IsUntouched(GWHandle record) const {
    return (*record)[0] == recipe_.fill && !std::memcmp(*record, *record + 1, kRecordSize - 1);
  }
  GWHandle NewArray() { return arrays_.emplace_back(NewHandle(kHostDataOffset<double>)); }
  void* NewRecord() {
    return std::memset(*records_.emplace_back(NewHandle(kRecordSize)), recipe_.fill, kRecordSize);
  }
  void* NewReference() { return &references_.emplace_back(NewImage()); }
  GRImage_struct* NewImage() {
    if (recipe_.images == Images::kNone) return nullptr;
    if (recipe_.images == Images::kReleased) return TestImage().get();
    const int side = recipe_.images == Images::kSmall ? 16 : 0;
    return images_.emplace_back(WithBorder(RandomImage<PixelU8>(side, side), 3));
  }

  Recipe recipe_;
  uint32_t session_;
  std::vector<GWHandle> arrays_, records_;
  std::deque<GW_GRImage_struct> references_;
  std::vector<TestImage> images_;
};

struct Wrapper {
  const char* name;
  std::string_view argumentText;
  void (*call)(Arguments&);

  int ArgumentCount() const { return int(std::ranges::count(argumentText, ',')) + 1; }
  bool TakesASession() const { return argumentText.find("Session") != argumentText.npos; }
  bool Is(const char* pattern) const {
    return testing::Value(name, testing::ContainsRegex(pattern));
  }
};

#define WRAPPER(name, ...) {#name, #__VA_ARGS__, [](Arguments& a) { name(__VA_ARGS__); }},
constexpr Wrapper kWrappers[] = {
#include "wrappers.inc"
};

// For these an empty array or a record of zeros is a value like any other, unless they take an
// image.
constexpr char kNeedNothing[] =
    "Create.*(Session|Refnum)|Setup(Learn|Match)|GetPalette|BuildKernel|"  // make something
    "_Wind|WindowHandle|ImageDialog|LID2|"                                 // name a window, or none
    "Multicore|GW_Status|SetUseIPP|SelfTest_Stereo|UnitTest|MemPeek|CharPtr|"  // the process
    "RGBToColor|ColorToRGB|IntegerToColor|ColorToInteger|"                     // single values
    "LineIntersection|Midline|PolygonArea|PointsOnLine|ScalarProduct|FeaturesFromCurves|"
    "Convert.*ToROI|TransformROI|[gG]roupROIs";

// Whether the call fails; if so, it has to be with a known code and under its own name.
bool Fails(const Wrapper& wrapper, Arguments& arguments) {
  wrapper.call(arguments);
  const HostError& error = arguments.error;
  if (!error.status) return false;
  EXPECT_EQ(HostString(error.source), wrapper.name);
  EXPECT_TRUE(error.code != kSuccess && FindErrorText(Status(error.code)))
      << wrapper.name << " reports " << std::hex << error.code;
  return true;
}

// Numbers often choose between getting and setting, and few things take 100.
void CallWithEachNullInTurn(const Wrapper& wrapper, Recipe recipe) {
  for (const uint8_t number : {0, 1, 100}) {
    recipe.number = number;
    for (int position = 0; position < wrapper.ArgumentCount(); ++position) {
      recipe.nulls = 1 << position;  // none at the position of the cluster
      Arguments arguments(recipe);
      Fails(wrapper, arguments);
    }
  }
}

struct Wrappers : testing::Test {
  Wrappers() { unsetenv("DISPLAY"), StoreGWRTModule(ThisProgram()); }
};

TEST_F(Wrappers, LeaveAnIncomingErrorAndTheirOutputsAsTheyAre) {
  for (const Wrapper& wrapper : kWrappers) {
    Arguments arguments({.images = Images::kSmall, .fill = 0x5A});
    GW_ProcessErrorWithVIName(kTypesDiffer, &arguments.error, "earlier");
    wrapper.call(arguments);
    EXPECT_EQ(HostString(arguments.error.source), "earlier");
    EXPECT_EQ(arguments.error.Take(), kTypesDiffer) << wrapper.name;
    EXPECT_TRUE(arguments.AreUntouched()) << wrapper.name;
  }
}

TEST_F(Wrappers, RefuseEmptyAndStaleReferencesHandlesAndSessions) {
  constexpr Recipe kRecipes[] = {
      {}, {.nulls = ~0u}, {.images = Images::kReleased, .session = 12345}};
  for (const Wrapper& wrapper : kWrappers) {
    for (const Recipe& recipe : kRecipes) {
      Arguments arguments(recipe);
      if (Fails(wrapper, arguments)) continue;
      EXPECT_TRUE(wrapper.Is(kNeedNothing) && !arguments.HaveAnImage())
          << wrapper.name << " accepts recipe " << &recipe - kRecipes;
    }
  }
}

// Images and sessions are checked first; only with live ones are the other arguments reached.
TEST_F(Wrappers, SurviveEmptyArgumentsBesideLiveImages) {
  for (const Wrapper& wrapper : kWrappers) {
    CallWithEachNullInTurn(wrapper, {.images = Images::kWithoutPixels});
    CallWithEachNullInTurn(wrapper, {.images = Images::kSmall});
  }
}

TEST_F(Wrappers, SurviveEmptyArgumentsBesideNewSessionsOfEveryKind) {
  using Action = void (*)(uint32_t*, GW_Error_struct*);
  constexpr std::pair<Action, Action> kKinds[] = {
      {GW_ClassificationCreateCustomSession, GW_ClassificationDisposeSession},
      {GW_ClassificationCreateParticleSession, GW_ClassificationDisposeSession},
      {GW_ClassificationCreateColorSession, GW_ClassificationDisposeSession},
      {GW_ClassificationCreateTextureDefectSession, GW_ClassificationDisposeSession},
      {GW_CreateSession, GW_DisposeSession},
      {GW_3DLumenoCreateBinocularStereoSession, GW_3DLumenoDisposeBincocularStereoSession},
      {GW_CreateObjectTrackingRefnum, [](uint32_t* refnum, GW_Error_struct* error) {
         GW_CloseObjectTrackingRefnum(*refnum, error);
       }}};
  for (const Wrapper& wrapper : kWrappers) {
    if (!wrapper.TakesASession() || wrapper.Is("Create")) continue;
    for (const auto& [create, dispose] : kKinds) {
      Recipe recipe{.images = Images::kSmall};
      HostError error;
      create(&recipe.session, &error);
      ASSERT_EQ(error.Take(), kSuccess);
      CallWithEachNullInTurn(wrapper, recipe);
      dispose(&recipe.session, &error);
    }
  }
}

}  // namespace
