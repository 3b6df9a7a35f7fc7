/*
 * Implements device contexts and bitmaps as heap objects whose pixels lie in ordinary memory. A
 * creating call builds an object and hands it to Keep, which stores it in a map and returns its
 * address as the handle; later calls look the handle up under one recursive lock. A context and
 * the bitmap selected into it refer to each other, through `bitmap` and `holder`, and SelectObject
 * and DeleteDC have to keep both sides in step. KivDrawOnDC and GetDIBits reach the pixels through
 * a KivCanvas.
 */
#include "GdiObjects.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "KivCatchNoMemory.h"
#include "KivFaults.h"
#include "KivGdi.h"
#include "KivLasting.h"

namespace {

// What lies in a new context in memory, and can lie in all of them at once.
uint8_t g_first_bitmap;
// Only the address counts: it differs from that of any heap object, so it works as a handle
// without an entry in `bitmaps`. Find therefore fails for it, and code that accepts it must
// compare with it first.
const auto kFirstBitmap = reinterpret_cast<HBITMAP>(&g_first_bitmap);

template <class Result>
Result Fail(DWORD error) {
    SetLastError(error);
    return {};
}

HBITMAP Keep(std::unique_ptr<GdiBitmap> bitmap) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    // The address is read before the move, which leaves `bitmap` null.
    const auto handle = reinterpret_cast<HBITMAP>(bitmap.get());
    objects.bitmaps[handle] = std::move(bitmap);
    return handle;
}

HDC Keep(std::unique_ptr<GdiContext> context) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    const auto handle = reinterpret_cast<HDC>(context.get());
    objects.contexts[handle] = std::move(context);
    return handle;
}

HBITMAP MakeBitmap(int32_t width, int32_t height, uint32_t bits, bool is_section, bool bottom_up) {
    // A negative height is refused here too, so a caller with a top-down header passes the height
    // without its sign and the direction in `bottom_up`.
    if (width <= 0 || height <= 0 || width > 32767 || height > 32767 || (bits != 24 && bits != 32))
        return Fail<HBITMAP>(ERROR_INVALID_PARAMETER);
    return KivCatchNoMemory<HBITMAP>(nullptr, [&] {
        auto bitmap = std::make_unique<GdiBitmap>();
        bitmap->width = width;
        bitmap->height = height;
        bitmap->bits = bits;
        bitmap->is_section = is_section;
        bitmap->bottom_up = bottom_up;
        // A pitch is a multiple of 4 bytes, so the division is exact. With a width of 5 at 24
        // bits, 120 bits round up to 4 words or 16 bytes a row; 3 rows take 12 words, which resize
        // sets to zero.
        bitmap->memory.resize(static_cast<size_t>(bitmap->GetPitch() / 4) * static_cast<size_t>(height));
        return Keep(std::move(bitmap));
    });
}

BITMAPINFOHEADER Describe(const GdiBitmap& bitmap) {
    BITMAPINFOHEADER header{};
    header.biSize = sizeof(header);
    header.biWidth = bitmap.width;
    // The height stays positive, which in a header means rows from the bottom up, even if the
    // bitmap is stored from the top down. biCompression stays 0, which is BI_RGB, so GetDIBits
    // accepts a header filled in here.
    header.biHeight = bitmap.height;
    header.biPlanes = 1;
    header.biBitCount = static_cast<WORD>(bitmap.bits);
    header.biSizeImage = static_cast<DWORD>(bitmap.GetPitch() * bitmap.height);
    return header;
}

}  // namespace

// Row 0 of the canvas is the top one in either order. Three rows of 16 bytes stored bottom up give
// a canvas that begins at byte 32 and steps by -16. It points into `memory`, so it holds only as
// long as the bitmap does.
KivCanvas GdiBitmap::GetCanvas() {
    auto* rows = reinterpret_cast<uint8_t*>(memory.data());
    const ptrdiff_t pitch = GetPitch();
    return {bottom_up ? rows + (height - 1) * pitch : rows, bottom_up ? -pitch : pitch, width, height, bits};
}

GdiObjects& GdiObjects::Get() {
    static KivLasting<GdiObjects> objects;
    return *objects;
}

// The caller holds `lock`, and keeps it while using the pointer, or another thread could delete
// the object meanwhile.
GdiBitmap* GdiObjects::Find(HBITMAP handle) {
    const auto found = bitmaps.find(handle);
    return found != bitmaps.end() ? found->second.get() : Fail<GdiBitmap*>(ERROR_INVALID_HANDLE);
}

GdiContext* GdiObjects::Find(HDC handle) {
    const auto found = contexts.find(handle);
    return found != contexts.end() ? found->second.get() : Fail<GdiContext*>(ERROR_INVALID_HANDLE);
}

HDC GetDC(HWND window) {
    if (const uint32_t fault = KivTakeFault("GetDC")) return Fail<HDC>(fault);
    // A null window is let through and gives a context with neither window nor bitmap.
    if (window && !IsWindow(window)) return nullptr;
    auto context = std::make_unique<GdiContext>();
    context->window = window;
    return Keep(std::move(context));
}

int ReleaseDC(HWND, HDC dc) {
    // GetDC makes a new context at each call, so giving one back means deleting it.
    return DeleteDC(dc);
}

HDC CreateCompatibleDC(HDC) {
    if (const uint32_t fault = KivTakeFault("CreateCompatibleDC")) return Fail<HDC>(fault);
    auto context = std::make_unique<GdiContext>();
    context->in_memory = true;
    context->bitmap = kFirstBitmap;
    return Keep(std::move(context));
}

HDC KivCreateCanvasDC(const KivCanvas& canvas) {
    auto context = std::make_unique<GdiContext>();
    // The context isn't marked as in memory, so SelectObject refuses it and the canvas stays what
    // it draws on.
    context->canvas = canvas;
    return Keep(std::move(context));
}

BOOL DeleteDC(HDC dc) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    GdiContext* const context = objects.Find(dc);
    if (!context) return FALSE;
    // Lets the selected bitmap go. Otherwise its `holder` would name a context that is gone, and
    // DeleteObject would go on refusing it. Null and kFirstBitmap have no entry and are passed
    // over.
    const auto held = objects.bitmaps.find(context->bitmap);
    if (held != objects.bitmaps.end()) held->second->holder = nullptr;
    return objects.contexts.erase(dc) != 0;
}

HGDIOBJ SelectObject(HDC dc, HGDIOBJ object) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    GdiContext* const context = objects.Find(dc);
    if (!context || !context->in_memory) return nullptr;
    const auto wanted = static_cast<HBITMAP>(object);
    if (wanted != kFirstBitmap) {
        GdiBitmap* const bitmap = objects.Find(wanted);
        // A bitmap lies in one context at a time; selecting it again where it already is passes.
        if (!bitmap || (bitmap->holder && bitmap->holder != dc)) return Fail<HGDIOBJ>(ERROR_INVALID_PARAMETER);
        bitmap->holder = dc;
    }
    const HBITMAP before = std::exchange(context->bitmap, wanted);
    const auto left = objects.bitmaps.find(before);
    // When bitmap 2 replaces bitmap 1, 2 has got its holder above and 1 loses its own here.
    // Without the comparison, selecting the same bitmap twice would clear the holder just set.
    if (before != wanted && left != objects.bitmaps.end()) left->second->holder = nullptr;
    return before;
}

BOOL DeleteObject(HGDIOBJ object) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    const auto handle = static_cast<HBITMAP>(object);
    // Callers may delete whatever SelectObject returned, and this handle has no object behind it,
    // so there is nothing to do.
    if (handle == kFirstBitmap) return TRUE;
    GdiBitmap* const bitmap = objects.Find(handle);
    // A selected bitmap is kept, since its context still refers to it by handle.
    if (!bitmap || bitmap->holder) return FALSE;
    return objects.bitmaps.erase(handle) != 0;
}

int GetObjectW(HANDLE object, int size, LPVOID out) {
    if (KivTakeFault("GetObjectW")) return 0;
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    GdiBitmap* const bitmap = objects.Find(static_cast<HBITMAP>(object));
    if (!bitmap || !out || size < static_cast<int>(sizeof(BITMAP))) return 0;
    // A DIBSECTION begins with its BITMAP, so one filled structure serves both answers: a section
    // with enough room gets the whole, anything else the first part.
    DIBSECTION section{};
    section.dsBm = {
        0, bitmap->width, bitmap->height, bitmap->GetPitch(), 1, static_cast<WORD>(bitmap->bits), nullptr};
    section.dsBmih = Describe(*bitmap);
    if (bitmap->is_section) section.dsBm.bmBits = bitmap->memory.data();
    const bool whole = bitmap->is_section && size >= static_cast<int>(sizeof(DIBSECTION));
    std::memcpy(out, &section, whole ? sizeof(DIBSECTION) : sizeof(BITMAP));
    return whole ? sizeof(DIBSECTION) : sizeof(BITMAP);
}

HBITMAP CreateCompatibleBitmap(HDC, int width, int height) {
    if (const uint32_t fault = KivTakeFault("CreateCompatibleBitmap")) return Fail<HBITMAP>(fault);
    return MakeBitmap(width, height, 32, false, false);
}

HBITMAP CreateDIBSection(HDC, const BITMAPINFO* info, UINT, void** bits, HANDLE, DWORD) {
    if (const uint32_t fault = KivTakeFault("CreateDIBSection")) return Fail<HBITMAP>(fault);
    const BITMAPINFOHEADER& header = info->bmiHeader;
    if (header.biCompression != BI_RGB) return Fail<HBITMAP>(ERROR_INVALID_PARAMETER);
    const HBITMAP handle =
        MakeBitmap(header.biWidth, std::abs(header.biHeight), header.biBitCount, true, header.biHeight > 0);
    // The handle is the object's address, so no lookup is needed. `memory` isn't resized after
    // MakeBitmap, so the pointer holds until the bitmap is deleted.
    if (handle && bits) *bits = reinterpret_cast<GdiBitmap*>(handle)->memory.data();
    return handle;
}

int GetDIBits(HDC dc, HBITMAP handle, UINT first_row, UINT rows, LPVOID bits, LPBITMAPINFO info, UINT) {
    if (const uint32_t fault = KivTakeFault("GetDIBits")) return Fail<int>(fault);
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    GdiBitmap* const bitmap = objects.Find(handle);
    if (!bitmap || !objects.Find(dc)) return 0;
    BITMAPINFOHEADER& header = info->bmiHeader;
    // A bit count of 0 asks for a description. With null `bits` the call then ends below, having
    // filled in the header.
    if (header.biBitCount == 0) header = Describe(*bitmap);
    if ((header.biBitCount != 24 && header.biBitCount != 32) || header.biCompression != BI_RGB)
        return Fail<int>(ERROR_INVALID_PARAMETER);
    const int32_t height = std::abs(header.biHeight);
    const uint32_t pitch = (static_cast<uint32_t>(header.biWidth) * header.biBitCount + 31) / 32 * 4;
    header.biSizeImage = pitch * static_cast<uint32_t>(height);
    if (!bits) return height;
    const KivCanvas source = bitmap->GetCanvas();
    // The sum is taken in 64 bits, so a huge `rows` can't wrap round to a small end.
    const auto last_row =
        static_cast<int32_t>(std::min<uint64_t>(uint64_t{first_row} + rows, static_cast<uint32_t>(height)));
    for (int32_t row = static_cast<int32_t>(first_row); row < last_row; row++) {
        // Rows count in the header's order: with a height of 10, row 0 is y 9 if the height is
        // positive and y 0 if it is negative.
        const int32_t y = header.biHeight > 0 ? height - 1 - row : row;
        const KivCanvas out{
            static_cast<uint8_t*>(bits) + (row - static_cast<int32_t>(first_row)) * ptrdiff_t{pitch}, 0,
            header.biWidth, 1, header.biBitCount};
        // Where the header is larger than the bitmap, the output beyond the bitmap's edges is left
        // as it was.
        for (int32_t x = 0; x < std::min<int32_t>(header.biWidth, source.width) && y < source.height; x++)
            out.Store(x, 0, source.bits == 32 ? source.Load(x, y) : source.Load(x, y) & 0xFFFFFF);
    }
    // A first row of 12 with a height of 10 would give -2, so it becomes 0.
    return std::max(last_row - static_cast<int32_t>(first_row), 0);
}

bool KivDrawOnDC(HDC dc, const std::function<void(const KivCanvas&)>& draw) {
    GdiObjects& objects = GdiObjects::Get();
    std::lock_guard lock(objects.lock);
    GdiContext* const context = objects.Find(dc);
    if (!context) return false;
    // The window goes first, then the selected bitmap, then the context's own canvas. `draw` runs
    // under the lock, which is recursive so that it may itself call functions from here.
    if (context->window) return KivDrawOnWindow(context->window, draw);
    KivCanvas canvas = context->canvas;
    const auto held = objects.bitmaps.find(context->bitmap);
    if (held != objects.bitmaps.end()) canvas = held->second->GetCanvas();
    // It lives for this call alone: what is drawn on the first bitmap is lost, and contexts that
    // share its handle don't affect each other.
    uint32_t first_pixel = 0xFFFFFFFF;  // all that a new context in memory has
    if (context->bitmap == kFirstBitmap) canvas = {reinterpret_cast<uint8_t*>(&first_pixel), 4, 1, 1};
    if (!canvas.top) return false;
    draw(canvas);
    return true;
}
