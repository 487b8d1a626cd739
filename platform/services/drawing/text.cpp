/*
 * Paints lines of text as spans of partly covered pixels. The bytes are decoded into lines of code
 * points, fontconfig picks a font file, and FreeType opens it as a face that is kept for later
 * texts. Layout is done in the face's own units, and one matrix scales, turns and moves the result
 * into the image. Glyph outlines are mapped the same way and rendered straight into the brush. The
 * mutex is held from the choice of the face to the last glyph, because the kept faces and the
 * glyph loaded in each are shared.
 */
#include "platform/services/drawing/text.h"

#include <fontconfig/fontconfig.h>
#include <freetype/ftadvanc.h>
#include <freetype/ftoutln.h>
#include <freetype/ftstroke.h>
#include <sanitizer/lsan_interface.h>
#include <sys/mman.h>

#include <map>
#include <memory>
#include <mutex>

#include "platform/services/attachments/overlay_items.h"
#include "platform/services/drawing/shapes.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"
#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/encoding.h"
#include "platform/services/runtime/kept_blocks.h"
#include "platform/unique_handle.h"

namespace {

constexpr char kDefaultFamily[] = "DejaVu Sans";
constexpr int kLargestSize = 8192;  // the rasteriser counts columns in 16 bits
constexpr int kSubpixels = 64;
constexpr double kItalicSlant = 0.2;

// What a face lacks or cannot draw is left out, but not for want of memory.
bool Succeeded(FT_Error error) {
  ThrowUnless(error != FT_Err_Out_Of_Memory, kOutOfMemory);
  return error == 0;
}

// Where fontconfig finds no memory it ends the process, or stores a list that lacks fonts for every
// program. So it is only called while there is more than it takes: some 2 MB, or 12 with 2,000
// fonts that it has not met before.
void RequireMemoryForLookUp() {
  constexpr size_t kBytes = size_t{16} << 20;
  void* room;
  do {
    // The mapping is only a probe and is given back at once. After a failure kept blocks are freed
    // and it is tried again, until that call returns false.
    room = mmap(nullptr, kBytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  } while (room == MAP_FAILED && FreeKeptBlocks());
  ThrowUnless(room != MAP_FAILED, kOutOfMemory);
  munmap(room, kBytes);
}

// `found` tells whether the family asked for was met, not whether there is a face.
struct Font {
  UniqueHandle<FT_FaceRec, FT_Done_Face> face;
  bool found = false;
};

// Faces keep the glyph last loaded, so one thread paints text at a time.
struct Fonts {
  Fonts() {
#ifdef __SANITIZE_ADDRESS__
    const __lsan::ScopedDisabler unchecked;  // the configuration holds its parts by offsets
#endif
    RequireMemoryForLookUp();
    ThrowUnless(FcInit(), kNoFont);
    ThrowUnless(FT_Init_FreeType(&library) == 0, kOutOfMemory);
  }

  // The reference holds only until the next call, which may clear the map. Only bold and italic
  // are in the key, as the other effects are drawn here and need no other face.
  const Font& For(const TextStyle& style) {
    constexpr size_t kMostKept = 32;
    const std::pair key(style.font, style.effects & (TextStyle::kBold | TextStyle::kItalic));
    if (const auto known = loaded.find(key); known != loaded.end()) return known->second;
    RequireMemoryForLookUp();
    Font font = Load(key.first.empty() ? kDefaultFamily : key.first.c_str(), key.second);
    // fontconfig answers an unknown name with its nearest match, which is dropped here for the
    // default family. An empty name asks for the default, so it counts as found whatever face that
    // brings.
    if (!font.found) font = {Load(kDefaultFamily, key.second).face, key.first.empty()};
    ThrowUnless(font.face && FT_IS_SCALABLE(font.face), kNoFont);
    if (loaded.size() == kMostKept) loaded.clear();
    return loaded[key] = std::move(font);
  }

  Font Load(const char* family, uint32_t effects) const {
    using Pattern = UniqueHandle<FcPattern, FcPatternDestroy>;
    const Pattern wanted(FcPatternBuild(
        nullptr, FC_FAMILY, FcTypeString, family, FC_OUTLINE, FcTypeBool, FcTrue, FC_WEIGHT,
        FcTypeInteger, effects & TextStyle::kBold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR, FC_SLANT,
        FcTypeInteger, effects & TextStyle::kItalic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN, nullptr));
    // FcFontMatch expects both substitutions to have been made on the pattern.
    ThrowUnless(wanted && FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern), kOutOfMemory);
    FcDefaultSubstitute(wanted.get());
    FcResult result = FcResultNoMatch;
    const Pattern match(FcFontMatch(nullptr, wanted.get(), &result));
    FcChar8 *file, *name;
    int index = 0;
    FT_Face face;
    ThrowUnless(match || result != FcResultOutOfMemory, kOutOfMemory);
    // `file` belongs to `match`, which has to live until the face is open.
    if (!match || FcPatternGetString(match.get(), FC_FILE, 0, &file) != FcResultMatch) return {};
    FcPatternGetInteger(match.get(), FC_INDEX, 0, &index);
    if (!Succeeded(FT_New_Face(library, reinterpret_cast<char*>(file), index, &face))) return {};
    Font font{decltype(Font::face)(face)};
    // A font may list several family names, for instance in different languages; one that matches
    // is enough.
    for (int i = 0; FcPatternGetString(match.get(), FC_FAMILY, i, &name) == FcResultMatch; ++i)
      font.found |= FcStrCmpIgnoreCase(name, reinterpret_cast<const FcChar8*>(family)) == 0;
    return font;
  }

  std::mutex mutex;
  FT_Library library;
  std::map<std::pair<std::string, uint32_t>, Font> loaded;
};

std::vector<std::u32string> LinesOf(std::string_view text) {
  std::string utf8(text);
  const auto bytes = [&](size_t at) { return reinterpret_cast<const FcChar8*>(&utf8[at]); };
  // A single byte can become three in UTF-8, and fontconfig takes lengths as int.
  ThrowUnless(text.size() <= INT32_MAX / 3, kSignedCountTooLarge);
  if (int count, width; !FcUtf8Len(bytes(0), int(utf8.size()), &count, &width))
    utf8 = ConvertEncoding(text, StringEncoding::kSingleByte, StringEncoding::kUtf8);
  std::vector<std::u32string> lines(1);
  for (size_t at = 0; at < utf8.size();) {
    FcChar32 code = 0;
    // Going on by at least 1 keeps the loop moving where the call returns 0 or less.
    at += std::max(FcUtf8ToUcs4(bytes(at), &code, int(utf8.size() - at)), 1);
    if (code == '\n') lines.emplace_back();
    // A tab becomes a space and other control characters vanish, so a '\r' before '\n' leaves
    // nothing behind.
    if (code >= ' ' || code == '\t') lines.back() += std::max<char32_t>(code, ' ');
  }
  return lines;
}

// Lays text out in the face's units, x to the right and y down from the origin.
class Typesetter {
 public:
  Typesetter(FT_Library library, FT_Face face, const TextStyle& style, Point_struct origin)
      : library_(library),
        face_(face),
        style_(style),
        scale_(double(std::min(style.size, kLargestSize)) / face->units_per_EM) {
    // Down in the text is its right direction after a quarter turn, (-right.y, right.x). At size
    // 20 with 2048 units to the em, 1024 units along a line are 10 pixels.
    const PointDouble right = ScreenDirection(style.angle);
    toImage_ = {right.x * scale_, -right.y * scale_, double(origin.x),
                right.y * scale_, right.x * scale_,  double(origin.y)};
  }

  void Paint(const std::vector<std::u32string>& lines, const Brush& brush,
             const Brush* background) const {
    const double height = LineHeight() * double(lines.size());
    double top = 0, width = 0;
    // `top` is the upper edge of the first line, and 0 puts it on the origin. Baseline alignment
    // places the baseline of the first line there, not that of the last.
    if (style_.vertical == VerticalAlignment::kBottom) top = -height;
    if (style_.vertical == VerticalAlignment::kBaseline) top = -face_->ascender;
    for (const std::u32string& line : lines) width = std::max(width, WidthOf(line));
    // One box for all lines, painted before the first glyph or it would cover the text.
    if (background && width > 0) FillBox(*background, {LeftOf(width), top}, width, height);
    for (const std::u32string& line : lines) {
      PaintLine(line, top + face_->ascender, brush);
      top += LineHeight();
    }
  }

 private:
  // FreeType gives the descender as negative, so this adds up: 1900 and -500 make 2400.
  double LineHeight() const { return face_->ascender - face_->descender; }
  double Advance(char32_t code) const {
    FT_Fixed advance = 0;
    // A character that the face lacks becomes glyph 0 and takes up that glyph's width.
    const FT_UInt glyph = FT_Get_Char_Index(face_, code);
    return Succeeded(FT_Get_Advance(face_, glyph, FT_LOAD_NO_SCALE, &advance)) ? advance : 0;
  }
  double WidthOf(const std::u32string& line) const {
    double width = 0;
    for (const char32_t code : line) width += Advance(code);
    return width;
  }
  double LeftOf(double width) const {
    if (style_.horizontal == HorizontalAlignment::kCentre) return -width / 2;
    return style_.horizontal == HorizontalAlignment::kRight ? -width : 0;
  }
  // All that a glyph at a pixel can cover.
  RectBounds Around(Point_struct pixel, const RectBounds& clip) const {
    // Three ems each way and a little more. At the largest size that is 24578 pixels, which still
    // fits the 16 bits of a span's column.
    const int reach = int(3 * scale_ * face_->units_per_EM) + 2;
    const auto moved = [](int32_t from, int by) { return Saturate<int32_t>(int64_t{from} + by); };
    return Intersection(clip, {moved(pixel.x, -reach), moved(pixel.y, -reach),
                               moved(pixel.x, reach), moved(pixel.y, reach)});
  }
  // An effect that the face itself does not bring.
  bool Imitates(uint32_t effect, long faceFlag) const {
    return (style_.effects & effect) && !(face_->style_flags & faceFlag);
  }

  void FillBox(const Brush& brush, PointDouble corner, double width, double height) const {
    // The polygon includes the pixels of its corners, so a width of ten pixels runs from 0 to 9. A
    // box thinner than a pixel still keeps one.
    const double right = corner.x + std::max(width - 1 / scale_, 0.0);
    const double bottom = corner.y + std::max(height - 1 / scale_, 0.0);
    FillPolygon(brush, std::array{toImage_(corner), toImage_({right, corner.y}),
                                  toImage_({right, bottom}), toImage_({corner.x, bottom})});
  }

  void PaintLine(const std::u32string& line, double baseline, const Brush& brush) const {
    if (line.empty()) return;
    const double width = WidthOf(line), left = LeftOf(width);
    double x = left;
    for (const char32_t code : line) {
      PaintGlyph(code, {x, baseline}, brush);
      x += Advance(code);
    }
    const auto rule = [&](double y) {
      FillBox(brush, {left, baseline + y}, width, face_->underline_thickness);
    };
    // The face measures upwards from the baseline and the layout downwards, hence the sign.
    if (style_.effects & TextStyle::kUnderline) rule(-face_->underline_position);
    if (style_.effects & TextStyle::kStrikeOut) rule(-0.3 * face_->ascender);
  }

  void PaintGlyph(char32_t code, PointDouble pen, const Brush& brush) const {
    // Counting from the nearest pixel keeps the outline's coordinates small; the fraction that
    // rounding takes from the pen stays in the points.
    const Point_struct anchor = NearestPixel(toImage_(pen));
    const RectBounds visible = Around(anchor, brush.clip());
    if (IsEmpty(visible) || !Succeeded(FT_Load_Char(face_, code, FT_LOAD_NO_SCALE))) return;

    FT_Outline& outline = face_->glyph->outline;
    // This changes the outline inside the face, which the next load replaces. It comes before the
    // mapping because its strength is in the face's units, 85 of 2048.
    if (Imitates(TextStyle::kBold, FT_STYLE_FLAG_BOLD))
      FT_Outline_Embolden(&outline, face_->units_per_EM / 24);
    const double slant = Imitates(TextStyle::kItalic, FT_STYLE_FLAG_ITALIC) ? kItalicSlant : 0;
    for (FT_Vector& point : std::span(outline.points, outline.n_points)) {
      // The slant moves a point sideways by a fifth of its height, so the baseline stays where it
      // is.
      const PointDouble at = toImage_({pen.x + point.x + slant * point.y, pen.y - point.y});
      point = {std::lround((at.x - anchor.x) * kSubpixels),
               std::lround((at.y - anchor.y) * kSubpixels)};
    }
    if (style_.effects & TextStyle::kOutline) return Stroke(outline, anchor, visible, brush);
    Fill(outline, anchor, visible, brush);
  }

  void Stroke(FT_Outline& outline, Point_struct anchor, const RectBounds& visible,
              const Brush& brush) const {
    FT_Stroker stroker;
    ThrowUnless(FT_Stroker_New(library_, &stroker) == 0, kOutOfMemory);
    const UniqueHandle<FT_StrokerRec_, FT_Stroker_Done> owner(stroker);
    // A radius of half a pixel makes the line one pixel wide.
    FT_Stroker_Set(stroker, kSubpixels / 2, FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND, 0);
    FT_UInt points, contours;
    FT_Outline stroked;
    if (!Succeeded(FT_Stroker_ParseOutline(stroker, &outline, /*opened=*/false)) ||
        !Succeeded(FT_Stroker_GetCounts(stroker, &points, &contours)) ||
        !Succeeded(FT_Outline_New(library_, points, int(contours), &stroked)))
      return;
    // A new outline already counts all its points, and the export appends to them, so the counts
    // first go back to 0.
    stroked.n_points = stroked.n_contours = 0;
    FT_Stroker_Export(stroker, &stroked);
    Fill(stroked, anchor, visible, brush);
    FT_Outline_Done(library_, &stroked);
  }

  // The outline's coordinates count from the anchor.
  void Fill(FT_Outline& outline, Point_struct anchor, const RectBounds& visible,
            const Brush& brush) const {
    // The callback is a plain function pointer that cannot capture, so it gets these through
    // `user`.
    struct Target {
      const Brush& brush;
      Point_struct anchor;
    } target{brush, anchor};
    FT_Raster_Params raster{};
    // Direct rendering hands out spans instead of filling a bitmap, and `clip_box` applies only
    // with the clip flag.
    raster.flags = FT_RASTER_FLAG_AA | FT_RASTER_FLAG_DIRECT | FT_RASTER_FLAG_CLIP;
    raster.clip_box = {visible.left - anchor.x, visible.top - anchor.y, visible.right - anchor.x,
                       visible.bottom - anchor.y};
    raster.user = &target;
    raster.gray_spans = [](int y, int count, const FT_Span* spans, void* user) {
      const Target& to = *static_cast<Target*>(user);
      for (const FT_Span& span : std::span(spans, count)) {
        const int first = to.anchor.x + span.x;
        // The mapping has already made y grow downwards, so rows are added to the anchor's.
        to.brush.Span(to.anchor.y + y, first, first + span.len, span.coverage);
      }
    };
    FT_Outline_Render(library_, &outline, &raster);
  }

  FT_Library library_;
  FT_Face face_;
  const TextStyle& style_;
  double scale_;  // pixels to the face's unit
  OverlayMatrix toImage_;
};

}  // namespace

bool PaintText(const Brush& brush, std::string_view text, const TextStyle& style,
               Point_struct origin, const Brush* background) {
  const std::vector<std::u32string> lines = LinesOf(text);
  Fonts& fonts = Immortal<Fonts>();
  const std::lock_guard lock(fonts.mutex);
  const Font& font = fonts.For(style);
  // A text that cannot be painted still has its font looked up, since the result reports on it.
  if (style.size > 0 && std::isfinite(style.angle))
    Typesetter(fonts.library, font.face.get(), style, origin).Paint(lines, brush, background);
  return font.found;
}
