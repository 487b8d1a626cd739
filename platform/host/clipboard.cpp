/*
 * Keeps the bitmap in one buffer for the process, under a mutex that each Clipboard holds for its
 * whole life.
 */
#include "platform/host/clipboard.h"

#include <utility>

namespace {

constinit std::mutex mutex;
constinit std::vector<uint8_t> content;

}  // namespace

Clipboard::Clipboard() : open_(mutex) {}

void Clipboard::Empty() { SetBitmap({}); }
void Clipboard::SetBitmap(std::vector<uint8_t> bitmap) { content = std::move(bitmap); }
std::span<const uint8_t> Clipboard::bitmap() const { return content; }
