#include "platform/services/images/pixel_buffer.h"

#include <sys/mman.h>

#include "platform/services/runtime/kept_blocks.h"
#include "platform/services/runtime/memory.h"
#include "platform/services/runtime/status.h"

namespace {

constexpr size_t kHugePage = size_t{2} << 20;
constexpr size_t kLargestBuffer = size_t{1} << 46;

constexpr size_t RoundUp(size_t value, size_t unit) { return (value + unit - 1) / unit * unit; }

bool IsMapped(size_t capacity) { return capacity >= 2 * kHugePage; }
size_t AlignmentFor(size_t capacity) { return IsMapped(capacity) ? kHugePage : kRowAlignment; }
// Room for an aligned start and a whole last page: a broken one would fault 4 KiB at a time.
size_t MappedBytes(size_t capacity) { return RoundUp(capacity, kHugePage) + kHugePage; }

// Huge pages spare a large image 511 of 512 page faults, and most of its address translations.
void* MapZeroPages(size_t bytes) {
  void* block = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (block == MAP_FAILED) return nullptr;
  madvise(block, bytes, MADV_HUGEPAGE);
  return block;
}

}  // namespace

PixelLayout PixelLayout::Of(int pixelBytes, int width, int height, int border) {
  ThrowUnless(width >= 0 && height >= 0 && border >= 0, kSizesDiffer);
  const size_t columns = width + 2 * size_t(border), rows = height + 2 * size_t(border);
  PixelLayout layout{pixelBytes, width, height, border};

  // The left border of a row lies at the end of the line before it.
  layout.lineBytes = RoundUp(columns * pixelBytes, kRowAlignment);
  // Rows a high power of two apart would share a few cache sets, which slows every column walk.
  if (columns > 0 && layout.lineBytes % 1024 == 0) layout.lineBytes += kRowAlignment;
  ThrowUnless(layout.lineBytes / pixelBytes <= INT32_MAX && rows <= INT32_MAX, kOutOfMemory);
  if (width == 0 || height == 0) return layout;

  ThrowUnless(rows <= kLargestBuffer / layout.lineBytes, kOutOfMemory);
  const size_t lead = RoundUp(size_t(border) * pixelBytes, kRowAlignment);
  layout.origin = lead + border * layout.lineBytes;
  layout.bytes = lead + rows * layout.lineBytes;
  return layout;
}

PixelBuffer::PixelBuffer(size_t bytes) {
  if (bytes == 0) return;
  if (!IsMapped(bytes)) {
    void* block;
    ThrowIfError(AllocateMemory(&block, bytes + kRowAlignment));
    block_ = {block, Release{bytes, /*usedBytes=*/bytes}};
    return;
  }
  void* block = TakeKeptMapping(MappedBytes(bytes));
  const size_t usedBytes = block ? bytes : 0;
  while (!block) {
    block = MapZeroPages(MappedBytes(bytes));
    ThrowUnless(block || FreeKeptBlocks(), kOutOfMemory);
  }
  block_ = {block, Release{bytes, usedBytes}};
}

std::byte* PixelBuffer::data() const {
  auto* const block = static_cast<std::byte*>(block_.get());
  return block + (-uintptr_t(block) & (AlignmentFor(capacity()) - 1));
}

void PixelBuffer::Release::operator()(void* block) const {
  if (IsMapped(capacity)) {
    ReleaseMapping(block, MappedBytes(capacity));
  } else {
    (void)DisposeMemory(block);
  }
}
