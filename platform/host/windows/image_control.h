// What the host calls for an image control on one of its panels. Nothing is drawn, saved or edited
// there, so each ignores the host's arguments and answers 0.
#pragma once

#include <atomic>
#include <cstdint>

namespace zrlumwnd {

// 850 is version 8.5; 0 until the host has asked for the callbacks.
inline std::atomic<uint32_t> glyphworkVersion = 0;
inline void SetGlyphworkVersion(uint32_t version) { glyphworkVersion = version; }

// The host tells them apart by address: do not link with identical-code folding.
inline int32_t InitImageControl() { return 0; }
inline int32_t SaveImageControl() { return 0; }
inline int32_t LoadImageControl() { return 0; }
inline int32_t UnloadImageControl() { return 0; }
inline int32_t CopyImageControl() { return 0; }
inline int32_t HeapCheckImageControl() { return 0; }
inline int32_t HowDrawImageControl() { return 0; }
inline int32_t DrawImageControl() { return 0; }
inline int32_t MouseImageControl() { return 0; }
inline int32_t DoItImageControl() { return 0; }
inline int32_t DataPtrImageControl() { return 0; }
inline int32_t HowDisplayImageControl() { return 0; }
inline int32_t DisplayValImageControl() { return 0; }
inline int32_t PopUpImageControl() { return 0; }
inline int32_t PropertyImageControl() { return 0; }
inline int32_t EditSelCoreImageControl() { return 0; }
inline int32_t HowGenCodeImageControl() { return 0; }
inline int32_t GenCodeImageControl() { return 0; }
inline int32_t MethodImageControl() { return 0; }
inline int32_t GetPartNameImageControl() { return 0; }
inline int32_t GenCodeImageControl2() { return 0; }

}  // namespace zrlumwnd
