// The window module: panes on an X display.
#include <xcb/xcb.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

#include "platform/host/modules.h"
#include "platform/host/windows/screen.h"
#include "platform/kernels/numbers.h"
#include "platform/unique_handle.h"

namespace zrlumwnd {
namespace {

using Connection = UniqueHandle<xcb_connection_t, xcb_disconnect>;
// xcb hands out replies and events from malloc and leaves them to the caller to free.
template <class T>
using Reply = UniqueHandle<T, free>;

// Windows take the root's visual, so this must be the root's depth too; ConnectScreen turns away
// any other.
constexpr uint8_t kDepth = 24;

uint32_t ModifiersOf(uint16_t state) {
  return (state & XCB_MOD_MASK_SHIFT ? kShift : 0u) |
         (state & XCB_MOD_MASK_CONTROL ? kControl : 0u) | (state & XCB_MOD_MASK_1 ? kAlt : 0u) |
         (state & XCB_MOD_MASK_LOCK ? kCapsLock : 0u);
}

// 0 for a key without a character.
uint8_t CharacterOf(xcb_keysym_t symbol) {
  // Symbols up to 0xFF are Latin-1 codes already. Control keys and keypad keys are ASCII codes
  // added to a base, so the low seven bits give the character: 0xFFB5, the keypad's 5, becomes
  // 0x35.
  constexpr xcb_keysym_t kControlKeys = 0xFF00, kKeypad = 0xFF80, kDelete = 0xFFFF;
  if (symbol <= 0xFF) return uint8_t(symbol);
  if (symbol == kDelete) return 0x7F;
  const bool isControl = symbol >= kControlKeys + '\b' && symbol <= kControlKeys + kEscapeKey;
  const bool isKeypad =
      symbol == kKeypad + kEnterKey || (symbol >= kKeypad + '*' && symbol <= kKeypad + '9');
  return isControl || isKeypad ? symbol & 0x7F : 0;
}

// Keeps one X window for each pane number, made when the pane is first shown. Show sends only what
// differs from the frame stored in panes_, and Receive writes back into that frame where the user
// or the window manager has put the window, so both sides compare with the same state.
class XcbScreen final : public Screen {
 public:
  XcbScreen(Connection connection, const xcb_screen_t* screen)
      : owner_(std::move(connection)),
        x_(owner_.get()),
        screen_(screen),
        context_(xcb_generate_id(x_)) {
    // A context made for the root serves every window of the same root and depth, so one is enough
    // for all panes.
    xcb_create_gc(x_, context_, screen_->root, 0, nullptr);
  }

  uint64_t Show(int pane, const PaneFrame& frame, Plane<const uint32_t> pixels) override {
    const auto [entry, isNew] = panes_.try_emplace(pane);
    Pane& shown = entry->second;
    if (isNew) Create(shown);
    Apply(frame, shown, isNew);
    // The server keeps no pixels for a window that is not mapped, so a hidden pane is sent none.
    if (frame.visible) Put(shown.window, pixels);
    // Once this is answered, the handle is good for other connections too.
    Reply<xcb_get_input_focus_reply_t>(
        xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
    return shown.window;
  }

  void Close(int pane) override {
    // With the entry gone, events still under way for this window match no pane in Translate. A
    // number that was not shown is ignored.
    if (const auto closed = panes_.extract(pane)) xcb_destroy_window(x_, closed.mapped().window);
    // Nothing here waits for an answer, so the request has to be pushed out; in Show the wait for
    // the reply does that.
    xcb_flush(x_);
  }

  // Empties the queue without blocking. False means that the connection is broken for good.
  bool Receive(std::vector<ScreenInput>& inputs) override {
    while (const Reply<xcb_generic_event_t> event{xcb_poll_for_event(x_)})
      Translate(event.get(), inputs);
    // Show waited for an answer after its requests, so whatever the server sent before them was in
    // the queue that has just been emptied.
    for (auto& [number, pane] : panes_) pane.placedBy.reset();
    return !xcb_connection_has_error(x_);
  }

  // Events read while a reply was awaited already lie in xcb's own queue, and the descriptor does
  // not become readable for them. Call Receive before waiting on it.
  int Descriptor() const override { return xcb_get_file_descriptor(x_); }

 private:
  struct Pane {
    xcb_window_t window = 0;
    PaneFrame frame;
    // The number of our last request to move or resize it, until all that came before it is read.
    // It must not be kept: the numbers wrap, which takes a live picture a few weeks.
    std::optional<uint32_t> placedBy{};
  };

  // Makes the atom if the server lacks it, and waits for the answer. XCB_NONE when there is no
  // reply.
  xcb_atom_t Atom(const char* name) const {
    const Reply<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(
        x_, xcb_intern_atom(x_, false, uint16_t(strlen(name)), name), nullptr));
    return reply ? reply->atom : XCB_NONE;
  }

  void SetProperty(xcb_window_t window, xcb_atom_t name, xcb_atom_t type,
                   const auto& values) const {
    // The format is the width of an element in bits and the length counts elements, not bytes: a
    // title goes as units of 8 bits, the 18 size hints as units of 32.
    xcb_change_property(x_, XCB_PROP_MODE_REPLACE, window, name, type, 8 * sizeof values[0],
                        uint32_t(std::size(values)), std::data(values));
  }

  void Create(Pane& pane) const {
    const uint32_t events = XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY |
                            XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_BUTTON_PRESS |
                            XCB_EVENT_MASK_BUTTON_RELEASE | XCB_EVENT_MASK_POINTER_MOTION;
    pane.window = xcb_generate_id(x_);
    // X allows no window without area, so it starts as 1 by 1 and unmapped. Apply, told that it is
    // new, gives it its title and place.
    xcb_create_window(x_, kDepth, pane.window, screen_->root, 0, 0, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen_->root_visual, XCB_CW_EVENT_MASK,
                      &events);
    // With this protocol announced, the window manager sends a message when the user closes the
    // window, in place of cutting the connection. Translate turns it into kClose.
    SetProperty(pane.window, protocols_, XCB_ATOM_ATOM, std::array{deleteWindow_});
    // The window manager is to take our positions, and as those of the picture.
    constexpr uint32_t kHasPosition = 1, kHasGravity = 512;
    // WM_SIZE_HINTS is 18 words with the flags first and the gravity last. Those between stay 0,
    // since no flag announces them.
    std::array<uint32_t, 18> hints{kHasPosition | kHasGravity};
    hints.back() = XCB_GRAVITY_STATIC;
    SetProperty(pane.window, XCB_ATOM_WM_NORMAL_HINTS, XCB_ATOM_WM_SIZE_HINTS, hints);
  }

  static std::array<int32_t, 4> PlaceOf(const PaneFrame& frame) {
    // The order is that of the bits in kPlace, as the configure request demands. X takes 16-bit
    // positions and no empty size, so a width of 0 becomes 1.
    return {Saturate<int16_t>(frame.position.x), Saturate<int16_t>(frame.position.y),
            std::max(frame.size.width, 1), std::max(frame.size.height, 1)};
  }

  void Apply(const PaneFrame& frame, Pane& pane, bool isNew) const {
    // The new frame is stored before any request goes out, and each request below is made only for
    // a difference from the old one.
    const PaneFrame old = std::exchange(pane.frame, frame);
    if (isNew || frame.title != old.title) {
      const std::string_view title = std::string_view(frame.title).substr(0, 1024);
      SetProperty(pane.window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, title);
      SetProperty(pane.window, name_, utf8_, title);
    }
    // TakePlace stores what the user chose, so a frame that comes back with that place causes no
    // request and does not fight the user.
    if (isNew || PlaceOf(frame) != PlaceOf(old)) {
      constexpr uint16_t kPlace = XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y |
                                  XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT;
      // The sequence number lets TakePlace tell notices that are older than this request from
      // those that follow it.
      pane.placedBy = xcb_configure_window(x_, pane.window, kPlace, PlaceOf(frame).data()).sequence;
    }
    if (frame.visible != old.visible)
      (frame.visible ? xcb_map_window : xcb_unmap_window)(x_, pane.window);
    const uint32_t above = XCB_STACK_MODE_ABOVE;
    // Only a difference counts, so several raises between two calls lift the window once.
    if (frame.raises != old.raises)
      xcb_configure_window(x_, pane.window, XCB_CONFIG_WINDOW_STACK_MODE, &above);
  }

  // In bands that the usual servers take as one request.
  void Put(xcb_window_t window, Plane<const uint32_t> pixels) {
    // At 4 bytes each this is 240000 bytes, under the 262140 of a plain X request. A picture 1920
    // wide goes in bands of 31 rows.
    constexpr int kBandPixels = 60000;
    // This also keeps a width of 0 out of the division below.
    if (pixels.empty()) return;
    const int bandRows = kBandPixels / pixels.width;
    for (int top = 0; top < pixels.height; top += bandRows) {
      const int rows = std::min(bandRows, pixels.height - top);
      band_.clear();
      // Rows of a plane may lie apart in memory, while the request wants them one after the other.
      for (int y = top; y < top + rows; ++y)
        band_.insert(band_.end(), pixels.row(y), pixels.row(y) + pixels.width);
      // xcb has copied or sent the data when this returns, so the next band may overwrite the
      // buffer.
      xcb_put_image(x_, XCB_IMAGE_FORMAT_Z_PIXMAP, window, context_, pixels.width, rows, 0, top, 0,
                    kDepth, uint32_t(band_.size() * sizeof band_[0]),
                    reinterpret_cast<uint8_t*>(band_.data()));
    }
  }

  // Asked anew for each key, so a change of the layout needs no care. Caps Lock shifts a to z, and
  // Num Lock, which is modifier 2 by custom, the keypad.
  uint8_t CharacterAt(xcb_keycode_t code, uint16_t state) const {
    const Reply<xcb_get_keyboard_mapping_reply_t> reply(
        xcb_get_keyboard_mapping_reply(x_, xcb_get_keyboard_mapping(x_, code, 1), nullptr));
    // The first two symbols of a key are the plain and the shifted one.
    if (!reply || reply->keysyms_per_keycode < 2) return 0;
    const xcb_keysym_t* symbols = xcb_get_keyboard_mapping_keysyms(reply.get());
    const uint8_t plain = CharacterOf(symbols[0]), shifted = CharacterOf(symbols[1]);
    // A key whose plain symbol has no character, like the keypad's 4 that is also an arrow,
    // follows Num Lock. Characters other than a to z follow no lock.
    const bool isLocked = state & (plain >= 'a' && plain <= 'z' ? XCB_MOD_MASK_LOCK
                                   : plain                      ? 0
                                                                : XCB_MOD_MASK_2);
    // Shift and a lock cancel out: Caps Lock alone turns a into A, and with Shift it is a again.
    // Without a shifted character the plain one stands.
    return bool(state & XCB_MOD_MASK_SHIFT) != isLocked && shifted ? shifted : plain;
  }

  // Whether it differs from what we know.
  bool TakePlace(const xcb_configure_notify_event_t& notice, uint32_t sequence, Pane& pane) const {
    // The signed difference survives the wrap: number 5 after 0xFFFFFFF0 gives 21, so it is later.
    // An older notice tells of a place that our request has replaced.
    if (pane.placedBy && int32_t(sequence - *pane.placedBy) < 0) return false;
    // The notice gives a position relative to the parent, which may be a frame of the window
    // manager, so the server is asked where the picture lies on the root.
    const Reply<xcb_translate_coordinates_reply_t> origin(xcb_translate_coordinates_reply(
        x_, xcb_translate_coordinates(x_, pane.window, screen_->root, 0, 0), nullptr));
    if (!origin) return false;
    const auto old = PlaceOf(pane.frame);
    pane.frame.position = {origin->dst_x, origin->dst_y};
    pane.frame.size = {notice.width, notice.height};
    return PlaceOf(pane.frame) != old;
  }

  // Keys, buttons and motion come in records of one layout. Buttons without a use count as motion.
  void TranslateDevice(uint8_t type, const xcb_button_press_event_t& event, int pane,
                       std::vector<ScreenInput>& inputs) const {
    using enum ScreenInput::Kind;
    constexpr int kLeft = 1, kRight = 3, kFirstWheel = 4;
    // X reports the wheel as presses of buttons 4 to 7: up, down, left and right.
    constexpr Point_struct kWheelSteps[] = {{0, -1}, {0, 1}, {-1, 0}, {1, 0}};
    ScreenInput input{kMotion, pane, {event.event_x, event.event_y}, ModifiersOf(event.state)};
    // For buttons below 4 this wraps to a huge number, which fails the test against the table's
    // size. Button 5 gives 1, a step down.
    const size_t wheel = event.detail - kFirstWheel;
    if (type == XCB_KEY_PRESS) {
      input.kind = kKey;
      input.key = CharacterAt(event.detail, event.state);
      if (!input.key) return;
    } else if (type == XCB_BUTTON_RELEASE) {
      if (event.detail == kLeft) input.kind = kRelease;
    } else if (type == XCB_BUTTON_PRESS) {
      if (event.detail == kLeft) input.kind = kPress;
      if (event.detail == kRight) input.kind = kRightPress;
      if (wheel < std::size(kWheelSteps)) input.kind = kWheel, input.steps = kWheelSteps[wheel];
    }
    inputs.push_back(input);
  }

  void Translate(const xcb_generic_event_t* event, std::vector<ScreenInput>& inputs) {
    // The top bit only marks events that another client sent, as window managers do with
    // placements and close messages.
    const uint8_t type = event->response_type & 0x7F;
    // All four views are of the same record. Only the one that fits the type may be read, so the
    // tests below look at the type first.
    const auto& device = *reinterpret_cast<const xcb_button_press_event_t*>(event);
    const auto& exposure = *reinterpret_cast<const xcb_expose_event_t*>(event);
    const auto& notice = *reinterpret_cast<const xcb_configure_notify_event_t*>(event);
    const auto& message = *reinterpret_cast<const xcb_client_message_event_t*>(event);
    for (auto& [number, pane] : panes_) {
      if (type >= XCB_KEY_PRESS && type <= XCB_MOTION_NOTIFY && device.event == pane.window)
        TranslateDevice(type, device, number, inputs);
      if (type == XCB_EXPOSE && exposure.window == pane.window)
        inputs.push_back({ScreenInput::kExposed, number});
      // TakePlace asks the server and changes the pane, so it has to come last, when type and
      // window are known to match.
      if (type == XCB_CONFIGURE_NOTIFY && notice.window == pane.window &&
          TakePlace(notice, event->full_sequence, pane))
        inputs.push_back({.kind = ScreenInput::kPlaced,
                          .pane = number,
                          .at = pane.frame.position,
                          .size = pane.frame.size});
      // The window stays until Close is called for the pane; this only passes the wish on.
      if (type == XCB_CLIENT_MESSAGE && message.window == pane.window &&
          message.type == protocols_ && message.data.data32[0] == deleteWindow_)
        inputs.push_back({ScreenInput::kClose, number});
    }
  }

  // The order matters: x_ comes from owner_, and the context and the atoms below are requested
  // through x_ while the object is built.
  Connection owner_;
  xcb_connection_t* x_;
  // Points into the connection's setup data, so it lives as long as owner_.
  const xcb_screen_t* screen_;
  xcb_gcontext_t context_;
  xcb_atom_t protocols_ = Atom("WM_PROTOCOLS"), deleteWindow_ = Atom("WM_DELETE_WINDOW");
  xcb_atom_t name_ = Atom("_NET_WM_NAME"), utf8_ = Atom("UTF8_STRING");
  std::map<int, Pane> panes_;
  // Kept between calls only to reuse its memory.
  std::vector<uint32_t> band_;
};

}  // namespace

// Connects to the display named by DISPLAY. The caller takes over the object; null when there is
// no usable screen.
MODULE_ENTRY Screen* ConnectScreen() {
  int number = 0;
  Connection connection(xcb_connect(nullptr, &number));
  // xcb_connect returns an object even when it fails, which must still be disconnected; the handle
  // sees to that.
  if (xcb_connection_has_error(connection.get())) return nullptr;
  const xcb_setup_t* setup = xcb_get_setup(connection.get());
  xcb_screen_iterator_t screens = xcb_setup_roots_iterator(setup);
  while (number-- > 0) xcb_screen_next(&screens);
  // Put sends 32-bit pixels just as they lie in memory, so the server has to read the low byte
  // first.
  if (screens.data->root_depth != kDepth || setup->image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST)
    return nullptr;
  return new XcbScreen(std::move(connection), screens.data);
}

}  // namespace zrlumwnd
