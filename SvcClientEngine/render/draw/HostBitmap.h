#pragma once

#include <memory>
#include <vector>

#include "CDraw.h"

namespace torva {

struct KivBitmapDeleter {
    using pointer = HBITMAP;
    void operator()(HBITMAP bitmap) const { DeleteObject(bitmap); }
};
using KivBitmap = std::unique_ptr<HBITMAP, KivBitmapDeleter>;

// The rows of a bitmap from the top, pixels 0xAARRGGBB. Alpha is 255 where the bitmap has none.
struct KivBitmapBits {
    int32_t width = 0;
    int32_t height = 0;
    bool has_alpha = false;  // a section of 32 bits: such a bitmap is blended
    std::vector<uint32_t> pixels;

    bool operator==(const KivBitmapBits&) const = default;
};

constexpr uint32_t KivToPixel(COLORREF color) {  // full alpha
    return 0xFF000000 | (color & 0xFF) << 16 | (color & 0xFF00) | (color & 0xFF0000) >> 16;
}
// Makes pixels of that colour transparent, and all others opaque. With kKivNoColorKey it changes nothing.
void KivApplyColorKey(KivBitmapBits& bits, COLORREF key);

// A host may go on drawing on its bitmap, have it in a device context or delete it, so the renderer keeps a
// copy for its drawers. Sections of 32 bits are copied as such, all others with 24. Null, or without pixels: it
// can't be read.
KivBitmapBits KivReadBitmap(HBITMAP bitmap);
KivBitmap KivMakeBitmap(const KivBitmapBits& bits);

// Any picture that a drawer is given, as bits and as a bitmap of the drawer's own. Without pixels, or null: it
// can't be read.
KivBitmapBits KivReadPicture(const KivPictureReference& picture);
KivBitmap KivMakeBitmap(const KivPictureReference& picture);

}  // namespace torva
