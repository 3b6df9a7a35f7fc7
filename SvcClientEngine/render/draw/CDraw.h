#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "windows.h"

namespace torva {

// The renderer, as its drawer sees it.
class IDrawHelper {
public:
    // Asks for one call of WindowThreadAction on the window's own thread. FALSE: the message couldn't be
    // posted.
    virtual BOOL PostWindowThreadAction() = 0;

protected:
    ~IDrawHelper() = default;
};

// What a drawer answers to a picture. Anything else is a failure, as KIV_DRAW_FAILED: the renderer goes on with
// the drawer of the next lower level.
enum KivDrawResult : int32_t {
    KIV_DRAWN = 1,  // or there was nothing to draw on
    KIV_DRAW_FAILED = -1,
    KIV_DRAW_TYPE_REFUSED = -2,   // wants it as 24-bit RGB
    KIV_DRAW_NEEDS_PICTURE = -3,  // asked to draw the last one again, and doesn't have it
};

enum KivDrawEffect : uint32_t { KIV_DRAW_MIRROR = 1, KIV_DRAW_FLIP = 2 };

enum KivDrawMode : uint32_t { KIV_DRAW_STRETCH = 0, KIV_DRAW_FIT = 1, KIV_DRAW_FILL = 2, KIV_DRAW_USER = 3 };

struct KivPictureReference {
    enum Type : uint32_t {
        kBitmap = 0,
        kGlobalMemory = 1,
        kPackedBits = 2
    };  // the last two: a header and its rows
    Type bmptype = kBitmap;
    void* handle = nullptr;  // HBITMAP, HGLOBAL or a pointer

    bool operator==(const KivPictureReference&) const = default;
};

struct KivBackground {
    enum Type : uint32_t { kColor = 0, kPicture = 1 };
    Type bktype = kColor;
    COLORREF color = 0;
    KivPictureReference picture{};
};

constexpr COLORREF kKivNoColorKey = 0xFFFFFFFF;

enum KivPictureFlags : uint32_t {
    KIV_X1_FROM_RIGHT = 1,
    KIV_X2_FROM_RIGHT = 2,
    KIV_Y1_FROM_BOTTOM = 4,
    KIV_Y2_FROM_BOTTOM = 8,
    KIV_FRACTIONS = 16,     // of the area's width and height; outside 0..1: not given
    KIV_ON_THE_FRAME = 32,  // scaled and mirrored with it; else it lies on the window
};

// A picture over the video.
struct KivDrawPicture {
    KivPictureReference picture{};
    COLORREF color_key = kKivNoColorKey;  // isn't drawn
    uint32_t flags = 0;                   // KivPictureFlags
    float x1 = 0, y1 = 0, x2 = 0, y2 = 0;
};

struct SharedSurfaceDesc;

// One way to the screen. The renderer owns one at a time and calls it under its own lock, so drawers have none.
class CDraw {
public:
    virtual ~CDraw() = default;

    virtual bool Init(HWND window, IDrawHelper* helper) = 0;  // the helper outlives the drawer
    virtual void UnInit() = 0;
    virtual bool IsFourCCSupported(uint32_t fourcc) = 0;
    virtual bool WantsAlpha() const = 0;  // else pictures of 32 bits come with 24
    virtual bool IsSharedSurfaceSupported() = 0;
    virtual bool VADraw(const SharedSurfaceDesc* surface, const RECT* source, const RECT* target) = 0;
    // One picture, its rows one after the other as the description says; without both: the last one again.
    virtual int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                         const RECT* target) = 0;
    virtual bool DrawBkgnd(HDC dc, const RECT* target) = 0;
    virtual void ReleaseFrameResources() = 0;  // made for the last picture's size and type
    virtual bool AddPicture(uint32_t id, const KivDrawPicture& picture) = 0;
    virtual void RemovePicture(uint32_t id) = 0;
    virtual void SetBkgnd(const KivBackground& background) = 0;
    virtual void SetAspectRatioMode(uint32_t mode) = 0;                 // KivDrawMode
    virtual void SetEffect(uint32_t effects) = 0;                       // KivDrawEffect
    virtual void SetRects(const RECT& source, const RECT& target) = 0;  // for KIV_DRAW_USER
    virtual void SetImmersiveShare(bool on) = 0;
    virtual bool UpdateDrawTargetRectangle(const RECT* target) = 0;
    virtual void WindowThreadAction() = 0;
    virtual bool NeedReleaseInWindowThread() = 0;
    virtual void SetFramePitch(uint32_t pitch) = 0;  // of 32-bit pictures, before each Draw; else 0
    // While it makes or resets its device the window may get messages, and the host's answers come back here:
    // every drawing call then gives "drawn", and the drawer must not be deleted.
    virtual bool IsBusy() const { return false; }
};

// A drawer, or null where this machine or process can't have it. Each is defined beside its drawer.
std::unique_ptr<CDraw> CreateGDIDraw(HWND window, IDrawHelper* helper);
std::unique_ptr<CDraw> CreateDirect3D9ExDraw(HWND window, IDrawHelper* helper);
std::unique_ptr<CDraw> CreateDirect3D7Draw(HWND window, IDrawHelper* helper);
std::unique_ptr<CDraw> CreateDirect3D11Draw(HWND window, IDrawHelper* helper);
std::unique_ptr<CDraw> CreateDirect2DDraw(IDrawHelper* helper);
std::unique_ptr<CDraw> CreateGDIPlusDrawer(IDrawHelper* helper);

// The name of the adapter that a monitor hangs on, empty if there is none. Defined beside the Direct3D 11
// drawer.
std::string KivAdapterNameOfMonitor(HMONITOR monitor);

}  // namespace torva
