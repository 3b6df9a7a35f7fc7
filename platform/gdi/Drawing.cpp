/*
 * Draws on device contexts in software: single pixels, filled rectangles, and copies from another
 * context or from rows in memory. Calls that copy between contexts turn their coordinates into
 * areas and go through Transfer, which deals with ordered faults, to DoTransfer, which copies the
 * source, chooses the filter and draws. StretchDIBits wraps the caller's rows in a canvas and
 * draws from them directly. Settings such as the background colour and the stretch mode live in
 * the context and are used under the lock of GdiObjects.
 */
#include <cstdlib>

#include <utility>

#include "GdiObjects.h"
#include "KivCatchNoMemory.h"
#include "KivFaults.h"
#include "KivGdi.h"

namespace {

// Swaps red and blue and drops the top byte: 0x112233 becomes 0x332211. Doing it twice gives the
// colour back, so it serves for reading pixels as well as for writing them.
uint32_t ToPixel(COLORREF color) {
    return (color & 0xFF) << 16 | (color & 0xFF00) | (color & 0xFF0000) >> 16;
}

// The edges of `size` pixels from `begin` on, to the left of it if the size is negative.
std::pair<float, float> GetEdges(int begin, int size) {
    // The pixel at `begin` belongs to the area in both directions. From 9 with size -10 the edges
    // are 10 and 0, which covers pixels 9 down to 0; the reversed edges are what marks a mirrored
    // picture.
    const int first = size < 0 ? begin + 1 : begin;
    return {static_cast<float>(first), static_cast<float>(first + size)};
}

KivArea GetArea(int x, int y, int width, int height) {
    const auto [left, right] = GetEdges(x, width);
    const auto [top, bottom] = GetEdges(y, height);
    return {left, top, right, bottom};
}

bool DoTransfer(HDC target, KivArea place, HDC source, KivArea part, KivDrawing drawing) {
    GdiObjects& objects = GdiObjects::Get();
    // Held until the drawing is done, so that the calls here that take it can't change a context
    // halfway.
    std::lock_guard lock(objects.lock);
    GdiContext* const context = objects.Find(target);
    if (!context || !objects.Find(source)) return false;
    // Comes after the handles are looked up, so a wrong one fails even while nothing is drawn.
    if (!KivIsDrawing()) return true;
    // With a key colour there is no blending: mixed pixels at the border of the key would no
    // longer equal it and would show up as a fringe.
    if (context->stretch_mode == HALFTONE && !drawing.key) drawing.filter = KivFilter::kLinear;
    // At equal sizes, mirrored or not, each pixel has exactly one source, so there is nothing to
    // interpolate.
    if (std::abs(place.right - place.left) == std::abs(part.right - part.left) &&
        std::abs(place.bottom - place.top) == std::abs(part.bottom - part.top))
        drawing.filter = KivFilter::kPoint;
    // Lives outside the lambda because `from` points into it until the second drawing is over.
    std::vector<uint32_t> copy;  // the two may be one
    KivCanvas from;
    const bool found = KivDrawOnDC(source, [&](const KivCanvas& canvas) {
        copy.resize(static_cast<size_t>(canvas.width) * static_cast<size_t>(canvas.height));
        from = {reinterpret_cast<uint8_t*>(copy.data()), ptrdiff_t{4} * canvas.width, canvas.width,
                canvas.height};
        KivCopy(from, canvas);
    });
    return found &&
           KivDrawOnDC(target, [&](const KivCanvas& canvas) { KivDraw(canvas, place, from, part, drawing); });
}

BOOL Transfer(const char* call, HDC target, KivArea place, HDC source, KivArea part, KivDrawing drawing) {
    // The ordered fault becomes the last error, where callers of GDI look for the reason.
    if (const uint32_t fault = KivTakeFault(call)) {
        SetLastError(fault);
        return FALSE;
    }
    return KivCatchNoMemory(false, [&] { return DoTransfer(target, place, source, part, drawing); });
}

}  // namespace

COLORREF SetBkColor(HDC dc, COLORREF color) {
    std::lock_guard lock(GdiObjects::Get().lock);
    GdiContext* const context = GdiObjects::Get().Find(dc);
    // Gives back the colour that was set before, so that a caller can restore it.
    return context ? std::exchange(context->background, color) : CLR_INVALID;
}

int SetStretchBltMode(HDC dc, int mode) {
    std::lock_guard lock(GdiObjects::Get().lock);
    GdiContext* const context = GdiObjects::Get().Find(dc);
    return context ? std::exchange(context->stretch_mode, mode) : 0;
}

COLORREF GetPixel(HDC dc, int x, int y) {
    // Stays so if the point lies outside the canvas.
    COLORREF color = CLR_INVALID;
    KivDrawOnDC(dc, [&](const KivCanvas& canvas) {
        if (x >= 0 && y >= 0 && x < canvas.width && y < canvas.height) color = ToPixel(canvas.Load(x, y));
    });
    return color;
}

COLORREF SetPixel(HDC dc, int x, int y, COLORREF color) {
    COLORREF set = CLR_INVALID;
    KivDrawOnDC(dc, [&](const KivCanvas& canvas) {
        if (x < 0 || y < 0 || x >= canvas.width || y >= canvas.height) return;
        canvas.Store(x, y, ToPixel(color));
        // The caller gets its colour back only if the pixel was really written.
        set = color;
    });
    return set;
}

// There are no letters: what is wanted of it is the opaque rectangle.
BOOL ExtTextOutW(HDC dc, int, int, UINT options, const RECT* rect, LPCWSTR, UINT, const INT*) {
    std::lock_guard lock(GdiObjects::Get().lock);
    GdiContext* const context = GdiObjects::Get().Find(dc);
    // Without ETO_OPAQUE or a rectangle there is nothing to fill, and the call fails.
    if (!context || !rect || (options & ETO_OPAQUE) == 0) return FALSE;
    if (!KivIsDrawing()) return TRUE;
    const uint32_t pixel = ToPixel(context->background);
    return KivCatchNoMemory(false, [&] {
        return KivDrawOnDC(dc, [&](const KivCanvas& canvas) { KivFill(canvas.Cut(*rect), pixel); });
    });
}

BOOL BitBlt(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
            DWORD operation) {
    // Any other operation returns FALSE before Transfer is reached, so it doesn't use up an
    // ordered fault.
    return operation == SRCCOPY && Transfer("BitBlt", target, GetArea(x, y, width, height), source,
                                            GetArea(source_x, source_y, width, height), {});
}

BOOL StretchBlt(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
                int source_width, int source_height, DWORD operation) {
    return operation == SRCCOPY && Transfer("StretchBlt", target, GetArea(x, y, width, height), source,
                                            GetArea(source_x, source_y, source_width, source_height), {});
}

// Wraps uncompressed rows of 24 or 32 bits without copying them, so they have to outlive the
// canvas. For anything else the canvas is empty, which callers see by its null `top`.
KivCanvas KivCanvasOfRows(const BITMAPINFOHEADER& header, const void* rows) {
    if (!rows || header.biCompression != BI_RGB || (header.biBitCount != 24 && header.biBitCount != 32) ||
        header.biWidth <= 0 || header.biHeight == 0)
        return {};
    const int32_t height = std::abs(header.biHeight);
    // Rows are padded to whole groups of four bytes: 5 pixels of 24 bits take 15 bytes, and the
    // pitch is 16.
    const ptrdiff_t pitch = (ptrdiff_t{header.biWidth} * header.biBitCount + 31) / 32 * 4;
    // The const goes only to fit the canvas; whoever passes rows that are read-only may only read
    // through it.
    auto* const memory = const_cast<uint8_t*>(static_cast<const uint8_t*>(rows));
    // A negative height means that the top row comes first in memory. Otherwise the bottom row
    // does, so the canvas starts at the last row and steps backwards: with 3 rows of 16 bytes it
    // starts at byte 32 with a pitch of -16.
    if (header.biHeight < 0) return {memory, pitch, header.biWidth, height, header.biBitCount};
    return {memory + (height - 1) * pitch, -pitch, header.biWidth, height, header.biBitCount};
}

int StretchDIBits(HDC target, int x, int y, int width, int height, int source_x, int source_y, int source_width,
                  int source_height, const void* bits, const BITMAPINFO* info, UINT, DWORD operation) {
    const KivCanvas source = KivCanvasOfRows(info->bmiHeader, bits);
    if (KivTakeFault("StretchDIBits") || operation != SRCCOPY || !source.top) return 0;
    // Success is told by the number of rows in the source, not of those drawn, and also while
    // drawing is off.
    if (!KivIsDrawing()) return source.height;
    // `source_y` counts up from the bottom row, the canvas down from the top: of 100 rows, 20 rows
    // from 10 on begin at row 70.
    const KivArea part =
        GetArea(source_x, source.height - source_y - source_height, source_width, source_height);
    const bool drawn = KivCatchNoMemory(false, [&] {
        return KivDrawOnDC(target, [&](const KivCanvas& canvas) {
            KivDraw(canvas, GetArea(x, y, width, height), source, part, {});
        });
    });
    return drawn ? source.height : 0;
}

BOOL AlphaBlend(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
                int source_width, int source_height, BLENDFUNCTION function) {
    // Unlike the stretching calls, this one takes no negative sizes and so never mirrors. A
    // constant alpha other than 255 is refused too.
    if (width <= 0 || height <= 0 || source_width <= 0 || source_height <= 0 || source_x < 0 || source_y < 0 ||
        function.SourceConstantAlpha != 255) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    // With AC_SRC_ALPHA the source's colours have to be multiplied by their alpha already; without
    // it they are copied with no blending.
    const KivBlend blend = function.AlphaFormat == AC_SRC_ALPHA ? KivBlend::kPremultiplied : KivBlend::kNone;
    return Transfer("AlphaBlend", target, GetArea(x, y, width, height), source,
                    GetArea(source_x, source_y, source_width, source_height), {.blend = blend});
}

BOOL TransparentBlt(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
                    int source_width, int source_height, UINT color) {
    // Put into the canvas's order, since it is compared with pixels there. Passing its address is
    // fine because Transfer finishes drawing before it returns.
    const uint32_t key = ToPixel(color);
    return Transfer("TransparentBlt", target, GetArea(x, y, width, height), source,
                    GetArea(source_x, source_y, source_width, source_height), {.key = &key});
}
