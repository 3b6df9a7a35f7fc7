#pragma once

#include "IKivVideoDeliverer.h"

namespace torva {

class IKivVideoRenderer;

// Told by renderers whenever their window's size may have changed, without a lock of theirs.
class IKivRenderNotifySink {
public:
    virtual void OnRenderSizeChanged(int32_t left, int32_t top, int32_t width, int32_t height,
                                     IKivVideoRenderer* renderer) = 0;

protected:
    ~IKivRenderNotifySink() = default;
};

// A picture over the video, as a name tag or a logo. Coordinates are pixels of the window.
struct KivRenderPicture {
    void* bitmap;    // HBITMAP; copied when the picture is added
    uint32_t flags;  // KivRenderPictureFlags
    float x1;        // left
    float y1;        // top
    float x2;        // right
    float y2;        // bottom
};
static_assert(sizeof(KivRenderPicture) == 32);

enum KivRenderPictureFlags : uint32_t {
    KIV_PICTURE_X1_FROM_RIGHT = 1,
    KIV_PICTURE_X2_FROM_RIGHT = 2,
    KIV_PICTURE_Y1_FROM_BOTTOM = 4,
    KIV_PICTURE_Y2_FROM_BOTTOM = 8,
};

struct KivRenderRect {
    int32_t x;
    int32_t y;
    int32_t width;
    int32_t height;
};

enum KivAspectRatioMode : uint32_t {
    KIV_ASPECT_STRETCH = 0,
    KIV_ASPECT_FIT = 1,          // the whole picture, with the background beside it
    KIV_ASPECT_FILL = 2,         // the whole window, the picture cropped
    KIV_ASPECT_NATIVE_SIZE = 3,  // at the window's upper left corner
    KIV_ASPECT_USER = 4,         // the rectangles of SetRectForUserScalingMode
};

// A consumer that shows pictures in a window, on the thread that delivers them. It keeps the newest. Settings
// show with the next picture or Redraw, but for SetRectForUserScalingMode, which draws.
class IKivVideoRenderer : public IKivVideoDeliverer {
public:
    static constexpr KivIid kIid{0x2451F3C4, 0xB4DF, 0x4D5D, {0xA4, 0xA4, 0x04, 0x0F, 0x2F, 0xAE, 0x8F, 0xFF}};

    virtual KivResult AddRenderPicture(uint32_t id, const KivRenderPicture* picture) = 0;
    virtual KivResult RemoveRenderPicture(uint32_t id) = 0;
    virtual KivResult GetRenderPictureDesc(uint32_t id, KivRenderPicture* out) = 0;
    virtual KivResult SetBKColor(uint32_t color) = 0;  // 0x00BBGGRR
    virtual KivResult ClearStream() = 0;               // back to the background
    // Nothing is drawn or changed between the two. Whoever removes a renderer from its producer there waits for
    // a picture that waits for the lock: 1.2 s.
    virtual KivResult Lock() = 0;
    virtual KivResult UnLock() = 0;
    virtual KivResult Redraw() = 0;
    virtual KivResult SetAspectRatioMode(uint32_t mode) = 0;  // KivAspectRatioMode
    virtual KivResult GetAspectRatioMode(uint32_t* mode) = 0;
    virtual KivResult GetRenderSize(uint32_t* width, uint32_t* height) = 0;
    virtual KivResult SetRectForUserScalingMode(const KivRenderRect* source, const KivRenderRect* target) = 0;
    // Not referenced; null: none. On return the sink before is not being called any more, but for the call that
    // this is made in.
    virtual KivResult SetRenderSink(IKivRenderNotifySink* sink) = 0;
};

// What producers ask of a renderer that they let go: it may show another one's pictures by now, and tell that
// one of its size.
class IKivRenderSinkHolder : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x5B0E94D2, 0x37C1, 0x4F6A, {0x8D, 0x52, 0x1C, 0xE9, 0x60, 0xA3, 0x7F, 0x14}};

    // As SetRenderSink(null), but a sink that was set after this one stays.
    virtual KivResult RemoveRenderSink(IKivRenderNotifySink* sink) = 0;
};

enum KivRendererMode : uint32_t {
    KIV_RENDERER_AUTOMATIC = 0,
    KIV_RENDERER_GDI = 1,  // without a window: GDI+
    KIV_RENDERER_DIRECT2D = 2,
    KIV_RENDERER_DIRECT3D11 = 3,
};

enum KivRenderOption : uint32_t {
    KIV_RENDER_IMMERSIVE_SHARE = 0,  // uint32_t: on or off
};

// The first two are for the window's own thread: the host tells of a new display configuration, and of each new
// size or place of the window. Renderers without a window have the interface for their mode, GDI or Direct2D.
class IKivVideoRendererWinProfile : public IPnUnknown {
public:
    static constexpr KivIid kIid{0x306950BF, 0x6FAC, 0x429E, {0x91, 0x2D, 0x25, 0x36, 0x04, 0x5C, 0x71, 0x85}};

    virtual KivResult OnDisplayChange() = 0;
    virtual KivResult OnWindowPositionChange() = 0;
    virtual KivResult SetRendererMode(uint32_t mode) = 0;  // KivRendererMode
    virtual KivResult GetRendererMode(uint32_t* mode) = 0;
    virtual KivResult GetRenderedVideoType(uint32_t* type) = 0;  // of the picture that was drawn last
    virtual KivResult UpdateOnlyViaReDraw(uint8_t yes) = 0;      // delivered pictures wait for Redraw
    virtual KivResult SetOption(uint32_t option, const uint32_t* value) = 0;
};

enum KivRenderEffect : uint32_t {
    KIV_EFFECT_FLIP = 1,    // upside down
    KIV_EFFECT_MIRROR = 2,  // left and right exchanged
};

class IKivVideoRendererEffect : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xEA97D2E1, 0x6702, 0x45B0, {0xA5, 0x8E, 0x36, 0xE8, 0x3C, 0x11, 0x21, 0xB1}};

    virtual KivResult SetEffect(uint32_t effect, const uint32_t* on) = 0;  // KivRenderEffect
    virtual KivResult ClearEffect() = 0;
};

// The host of a renderer without a window. Called on the producer's thread, without a lock of the renderer's.
class IKivRenderWindowLessSink {
public:
    virtual void Reserved0() {}
    virtual void OnFrameArrived() = 0;

protected:
    ~IKivRenderWindowLessSink() = default;
};

// A renderer for hosts that paint themselves.
class IKivVideoRenderWindowLess : public IPnUnknown {
public:
    static constexpr KivIid kIid{0xC118386A, 0x86FC, 0x451D, {0x9E, 0x22, 0x37, 0x69, 0xAE, 0xDC, 0x21, 0x7E}};

    virtual KivResult Draw(void* dc, const KivRenderRect* target) = 0;  // the newest picture; an HDC
    // Not referenced; null: none. As with SetRenderSink the sink before has been left on return, so don't hold
    // a lock here that it takes: the call would wait for it 1.2 s.
    virtual KivResult SetSink(IKivRenderWindowLessSink* sink) = 0;
};

// For hosts' own consumers that are no renderers but show pictures: found by a cast of the consumer.
class IKivExternalRenderInfoSink {
public:
    virtual ~IKivExternalRenderInfoSink() = default;
    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual void GetRenderSize(uint32_t* width, uint32_t* height) = 0;
};

}  // namespace torva
