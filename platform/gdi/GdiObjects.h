#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "KivScreenState.h"

struct GdiBitmap {
    KivDrawingObject counted;
    int32_t width, height;
    uint32_t bits;
    bool is_section;  // its maker sees the rows
    bool bottom_up;
    std::vector<uint32_t> memory;
    HDC holder = nullptr;

    int32_t GetPitch() const {
        return static_cast<int32_t>((static_cast<uint32_t>(width) * bits + 31) / 32 * 4);
    }
    KivCanvas GetCanvas();
};

struct GdiContext {
    KivDrawingObject counted;
    HWND window = nullptr;
    KivCanvas canvas{};        // of a surface
    HBITMAP bitmap = nullptr;  // of a context in memory
    bool in_memory = false;
    COLORREF background = 0xFFFFFF;
    int stretch_mode = 1;
};

// All objects by their handles, which are their addresses and may come again.
struct GdiObjects {
    std::recursive_mutex lock;  // guards all below, and is held while anything is drawn
    std::map<HBITMAP, std::unique_ptr<GdiBitmap>> bitmaps;
    std::map<HDC, std::unique_ptr<GdiContext>> contexts;

    static GdiObjects& Get();
    // Null, and the last error: there is none.
    GdiBitmap* Find(HBITMAP handle);
    GdiContext* Find(HDC handle);
};
