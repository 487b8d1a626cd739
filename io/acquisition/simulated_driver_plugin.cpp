// An acquisition driver without hardware, for tests and demonstrations. Its cameras have 64 x 48
// pixels, and channel c of pixel (x, y) of frame f is x + 3 y + 7 f + 31 c, cut to the channel's
// bits. Frames advance only inside calls, so every run is the same.
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "platform/host/driver_attributes.h"
#include "platform/host/modules.h"

#pragma GCC diagnostic ignored "-Wmissing-declarations"

namespace {

// The failures follow each other from kUnknownName on, because imgShowError turns a code into an
// index of kTexts: kBadArea is 0xBFF60004 and has text 3. A new code needs its text at the same
// place.
enum Code : uint32_t {
  kOk = 0,
  kUnknownName = 0xBFF60001,
  kUnknownId,
  kBadAttribute,
  kBadArea,
  kWrongState,
  kNoSuchBuffer,
  kBufferHeld,
  kUnknownSignal,
};
constexpr const char* kTexts[] = {"No interface has this name.",
                                  "No interface or session has this number.",
                                  "The attribute is unknown or cannot be set.",
                                  "The area is invalid.",
                                  "The session is not in the state for this.",
                                  "There is no such buffer.",
                                  "A buffer is held.",
                                  "The signal is unknown."};

// Throws the bare code, which Call turns into the result of the driver function, so it belongs
// only in code that runs under Call. What was done before a failed check is not undone.
void Need(bool holds, Code code) {
  if (!holds) throw code;
}

constexpr uint32_t kWidth = 64, kHeight = 48;

struct Camera {
  std::string_view name;
  // bytes is for a whole pixel. bits is reported as it stands, while Expose limits it to one
  // channel, so the 32 of sim-rgb count as 8 there.
  uint32_t bytes, bits, isColour = 0, representation = 0, widthStep = 1;
  uint32_t firstFrame = 0;  // the number of a ring's first one
};
constexpr Camera kCameras[] = {{"sim-u8", 1, 8},
                               {"sim-i16", 2, 16},
                               {"sim-i12", 2, 12},
                               {"sim-rgb", 4, 32, 1, kDriverRGB},
                               {"sim-hsl", 4, 32, 1, kDriverHSL},
                               {"sim-plane", 1, 8, 1, /*representation=*/3},
                               {"sim-rgb64", 8, 16},
                               {"sim-odd", 3, 24},
                               {"sim-step8", 1, 8, 0, 0, /*widthStep=*/8},
                               {"sim-fixed", 1, 8},
                               {"sim-weeks", 1, 8, 0, 0, 1, /*firstFrame=*/INT32_MAX},
                               {"sim-throw", 1, 8}};

struct Area {
  // Unsigned, so a negative edge from a caller arrives as a huge number and fails the bounds check
  // in Part.
  uint32_t top, left, height, width;

  // Relative to this one.
  Area Part(const Area& part) const {
    // Added in 64 bits, since in 32 bits a top of 0xFFFFFFFF and a height of 2 would wrap to 1 and
    // pass.
    Need(part.height > 0 && part.width > 0 && uint64_t{part.top} + part.height <= height &&
             uint64_t{part.left} + part.width <= width,
         kBadArea);
    // Row 0, column 20 of the region at row 5, column 9 becomes row 5, column 29 of the window.
    return {top + part.top, left + part.left, part.height, part.width};
  }
};
constexpr Area kWindow{0, 0, kHeight, kWidth};

struct Session {
  // Draws the area as the window shows it at that frame, with the area's first pixel at the start
  // of the memory. The line pitch counts pixels, not bytes.
  void Expose(uint32_t frame, const Area& area, void* pixels, uint32_t linePitch) const {
    Need(pixels && linePitch >= area.width, kBadArea);
    // Pixels of one or two bytes are a single channel; larger ones are split into at most four, so
    // 8 bytes give four channels of two.
    const uint32_t channels = camera->bytes < 3 ? 1 : std::min(camera->bytes, 4u);
    const uint32_t channelBytes = camera->bytes / channels,
                   bits = std::min(camera->bits, 8 * channelBytes);
    for (uint32_t y = 0; y < area.height; ++y) {
      auto* next = static_cast<uint8_t*>(pixels) + size_t{y} * linePitch * camera->bytes;
      for (uint32_t i = 0; i < area.width * channels; ++i, next += channelBytes) {
        // With the limit above, bits is at most 16 for the cameras in the table, which keeps the
        // shift within an int; the 32 of sim-rgb would not.
        const uint32_t value =
            (area.left + i / channels + 3 * (area.top + y) + 7 * frame + 31 * (i % channels)) %
            (1 << bits);
        // Copies the first bytes of the number, which are its low ones on a little-endian machine.
        std::memcpy(next, &value, channelBytes);
      }
    }
  }

  // Fixes the region and pitch of this moment in the list, so later changes to the session reach
  // only the next setup. A new list starts with nothing filled and nothing held. Only the
  // addresses are copied: the memory stays the caller's and has to outlive the list's use.
  void SetUpBuffers(uint32_t count, void** addresses, std::vector<uint32_t> skipCounts, bool once) {
    Need(!running, kWrongState);
    Need(count > 0, kNoSuchBuffer);
    list = {std::vector<void*>(addresses, addresses + count), std::move(skipCounts), region, pitch,
            once};
  }

  // The one place where a list moves on. A ring starts again at its first buffer after the last,
  // while a list used once refuses when it is full.
  void FillNextBuffer() {
    Need(running && !(list.once && list.filled == list.buffers.size()), kWrongState);
    const size_t index = list.filled % list.buffers.size();
    // An empty optional differs from every index, so this refuses only when the next buffer to
    // overwrite is the held one.
    Need(list.held != index, kBufferHeld);
    // The skipped frames come before the exposure: with a skip of 1, three buffers get frames 1, 3
    // and 5.
    nextFrame += list.skips[index];
    Expose(nextFrame++, list.region, list.buffers[index], list.pitch);
    ++list.filled;
  }

  uint32_t Attribute(DriverAttribute attribute) const {
    using enum DriverAttribute;
    // Before the first buffer, filled - 1 below would wrap to UINT32_MAX and look like a number.
    Need(attribute != kLastBuffer || list.filled > 0, kWrongState);
    const std::map<DriverAttribute, uint32_t> values{
        {kBitsPerPixel, camera->bits},
        {kBytesPerPixel, camera->bytes},
        {kWindowWidth, kWidth},
        {kWindowHeight, kHeight},
        {kWaitValue, 1000},
        {kRingSize, uint32_t(list.buffers.size())},
        {kIsColour, camera->isColour},
        {kColourRepresentation, camera->representation},
        {kLastBuffer, list.filled - 1},
        {kLinePitch, pitch}};
    Need(values.contains(attribute), kBadAttribute);
    return values.at(attribute);
  }

  const Camera* camera;
  // The number it was opened with, by which imgClose finds the sessions of an interface.
  uint32_t interface;
  Area region = kWindow;
  // nextFrame is the frame that the next exposure takes, so the last one shown is nextFrame - 1.
  uint32_t pitch = kWidth, nextFrame = 0;
  bool grabbing = false, running = false;
  struct {
    std::vector<void*> buffers;
    std::vector<uint32_t> skips;
    Area region;
    uint32_t pitch;
    bool once;
    // Counts on past the size of the list and starts from the camera's firstFrame; the newest
    // buffer is at (filled - 1) % buffers.size().
    uint32_t filled = 0;
    // The index of the buffer that was examined and not yet released, at most one.
    std::optional<size_t> held{};
  } list{};
};

// Guards the maps and the counter below. Call takes it for the length of a body, and it is not
// recursive, so a body must not call another driver function.
std::mutex mutex;
std::map<uint32_t, const Camera*> interfaces;
std::map<uint32_t, Session> sessions;
// Interfaces and sessions share this counter, so a number belongs to one kind only and imgClose
// can take either.
uint32_t lastId = 0;

uint32_t Call(auto body) {
  const std::lock_guard lock(mutex);
  try {
    // The comma runs the body for its effects and then gives kOk. Only a Code is caught: another
    // exception leaves the driver function, and the lock is released on the way.
    return body(), kOk;
  } catch (Code code) {
    return code;
  }
}

uint32_t With(uint32_t session, auto body) {
  return Call([&] {
    Need(sessions.contains(session), kUnknownId);
    body(sessions.at(session));
  });
}

}  // namespace

MODULE_ENTRY uint32_t imgInterfaceOpen(const char* name, uint32_t* id) {
  return Call([&] {
    const Camera* camera = std::ranges::find(kCameras, std::string_view(name), &Camera::name);
    Need(camera != std::end(kCameras), kUnknownName);
    interfaces[*id = ++lastId] = camera;
  });
}

MODULE_ENTRY uint32_t imgSessionOpen(uint32_t interface, uint32_t* id) {
  return Call([&] {
    Need(interfaces.contains(interface), kUnknownId);
    sessions.emplace(*id = ++lastId, Session{interfaces[interface], interface});
  });
}

MODULE_ENTRY uint32_t imgClose(uint32_t id, uint32_t freeResources) {
  return Call([&] {
    Need(interfaces.erase(id) || sessions.erase(id), kUnknownId);
    // Without this flag, sessions outlive their interface and still work, as they point to the
    // constant camera table. If the number was a session's, no entry matches.
    if (freeResources)
      std::erase_if(sessions, [&](const auto& entry) { return entry.second.interface == id; });
  });
}

MODULE_ENTRY uint32_t imgSessionConfigureROI(uint32_t id, uint32_t top, uint32_t left,
                                             uint32_t height, uint32_t width) {
  return With(id, [&](Session& s) {
    Need(!s.running && s.camera->name != "sim-fixed", kWrongState);
    // Measured from the whole window, not from the region set before. The width is rounded down
    // first: with a step of 8, 13 becomes 8, and 7 becomes 0, which Part refuses.
    s.region = kWindow.Part({top, left, height, width - width % s.camera->widthStep});
  });
}

MODULE_ENTRY uint32_t imgSessionGetROI(uint32_t id, uint32_t* top, uint32_t* left, uint32_t* height,
                                       uint32_t* width) {
  return With(id, [&](Session& s) {
    std::tie(*top, *left, *height, *width) =
        std::tie(s.region.top, s.region.left, s.region.height, s.region.width);
  });
}

MODULE_ENTRY uint32_t imgGetAttribute(uint32_t id, uint32_t attribute, uint32_t* value) {
  return With(id, [&](Session& s) { *value = s.Attribute(DriverAttribute(attribute)); });
}

MODULE_ENTRY uint32_t imgSetAttribute2(uint32_t id, uint32_t attribute, uint32_t value) {
  return With(id, [&](Session& s) {
    Need(DriverAttribute(attribute) == DriverAttribute::kLinePitch, kBadAttribute);
    // Taken unchecked; Expose refuses a pitch below the width of the area. Snaps use it at once,
    // lists from their next setup.
    s.pitch = value;
  });
}

MODULE_ENTRY uint32_t imgSnap(uint32_t id, void** pixels) {
  return With(id, [&](Session& s) {
    // Not a Code, so it passes through Call to the caller of the driver.
    if (s.camera->name == "sim-throw") throw std::runtime_error("a fault in the driver");
    s.Expose(s.nextFrame++, s.region, *pixels, s.pitch);
  });
}

MODULE_ENTRY uint32_t imgGrabSetup(uint32_t id, uint32_t /*start*/) {
  return With(id, [](Session& s) { s.grabbing = true; });
}

MODULE_ENTRY uint32_t imgGrabArea(uint32_t id, void** pixels, uint32_t wait, uint32_t top,
                                  uint32_t left, uint32_t height, uint32_t width, uint32_t pitch) {
  return With(id, [&](Session& s) {
    Need(s.grabbing, kWrongState);
    // Moves on when a new frame is wanted or none exists yet; otherwise the last is drawn again.
    // With nextFrame at 2, a waiting grab shows frame 2, and one without waiting then repeats it.
    if (wait || s.nextFrame == 0) ++s.nextFrame;
    s.Expose(s.nextFrame - 1, s.region.Part({top, left, height, width}), *pixels, pitch);
  });
}

MODULE_ENTRY uint32_t imgRingSetup(uint32_t id, uint32_t count, void** buffers, uint32_t skip,
                                   uint32_t /*start*/) {
  return With(id, [&](Session& s) {
    // Round brackets make count copies of skip; braces would make a vector of the two numbers.
    s.SetUpBuffers(count, buffers, std::vector(count, skip), /*once=*/false);
  });
}

MODULE_ENTRY uint32_t imgSequenceSetup(uint32_t id, uint32_t count, void** buffers, uint32_t* skips,
                                       uint32_t, uint32_t) {
  return With(id, [&](Session& s) {
    s.SetUpBuffers(count, buffers, {skips, skips + count}, /*once=*/true);
  });
}

// A sequence is complete at once.
MODULE_ENTRY uint32_t imgSessionStartAcquisition(uint32_t id) {
  return With(id, [](Session& s) {
    Need(!s.running && !s.list.buffers.empty(), kWrongState);
    // Set before the filling, since FillNextBuffer refuses a session that is not running.
    s.running = true;
    s.nextFrame = s.list.filled = s.camera->firstFrame;
    // A ring gets its first buffer here, and the later ones when they are waited for or examined.
    for (size_t n = s.list.once ? s.list.buffers.size() : 1; n > 0; --n) s.FillNextBuffer();
  });
}

MODULE_ENTRY uint32_t imgSessionStopAcquisition(uint32_t id) {
  // The list stays, so its buffers can still be copied and the acquisition started again without a
  // setup. A grab needs its setup again.
  return With(id, [](Session& s) { s.running = s.grabbing = false; });
}

MODULE_ENTRY uint32_t imgSessionWaitSignal(uint32_t id, uint32_t signal, uint32_t,
                                           uint32_t /*waitValue*/) {
  return With(id, [&](Session& s) {
    Need(signal == kBufferCompleteSignal, kUnknownSignal);
    // Nothing is waited for: the call itself completes a buffer, and a full sequence refuses it.
    s.FillNextBuffer();
  });
}

MODULE_ENTRY uint32_t imgSessionCopyArea(uint32_t id, uint32_t index, uint32_t top, uint32_t left,
                                         uint32_t height, uint32_t width, void* pixels,
                                         uint32_t pitch, uint32_t /*wait*/) {
  return With(id, [&](Session& s) {
    // The index is a place in the list, not a frame number. Comparing it with filled refuses
    // buffers that are still empty in the first round.
    Need(index < s.list.buffers.size() && index < s.list.filled, kNoSuchBuffer);
    // Called only for its check; the copy below needs the area relative to the region, because a
    // buffer begins at the region's corner.
    s.list.region.Part({top, left, height, width});
    const size_t bytes = s.camera->bytes;
    for (size_t y = 0; y < height; ++y) {
      std::memmove(
          static_cast<uint8_t*>(pixels) + y * pitch * bytes,
          static_cast<uint8_t*>(s.list.buffers[index]) + ((top + y) * s.list.pitch + left) * bytes,
          width * bytes);
    }
  });
}

// -1 is the newest buffer.
MODULE_ENTRY uint32_t imgSessionExamineBuffer(uint32_t id, uint32_t wanted, uint32_t* number,
                                              void** pixels) {
  // Fills buffers until the wanted one exists, and gives the newest if it was overwritten: with
  // three buffers and 5 filled, number 1 is 4 back, so the caller gets number 4.
  return With(id, [&](Session& s) {
    Need(!s.list.held, kBufferHeld);
    if (wanted == UINT32_MAX) wanted = s.list.filled - 1;
    // Also stops the loop below from running on when nothing is filled, as filled - 1 is then
    // UINT32_MAX.
    Need(wanted <= INT32_MAX, kNoSuchBuffer);
    while (s.list.filled <= wanted) s.FillNextBuffer();
    *number = s.list.filled - wanted > s.list.buffers.size() ? s.list.filled - 1 : wanted;
    // From here on FillNextBuffer refuses to overwrite this buffer until it is released.
    s.list.held = *number % s.list.buffers.size();
    *pixels = s.list.buffers[*s.list.held];
  });
}

MODULE_ENTRY uint32_t imgSessionReleaseBuffer(uint32_t id) {
  return With(id,
              [](Session& s) { Need(std::exchange(s.list.held, {}).has_value(), kNoSuchBuffer); });
}

MODULE_ENTRY uint32_t imgShowError(uint32_t code, char* text) {
  // The subtraction is unsigned, so a code below the first failure, such as kOk, wraps to a large
  // number and is refused as well.
  if (code - kUnknownName >= std::size(kTexts)) return kBadAttribute;
  // The caller's array needs room for the text and its closing zero.
  std::strcpy(text, kTexts[code - kUnknownName]);
  return kOk;
}
