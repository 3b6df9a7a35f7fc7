#pragma once

#include "CDrawLevels.h"
#include "CDrawingLock.h"
#include "CHookCollector.h"
#include "CKivHostLink.h"
#include "CKivKeptFrame.h"
#include "CPnUnknown.h"
#include "KivRenderSettings.h"

namespace torva {

// Keeps the newest picture and draws it, on whichever thread brings it. CKivVideoRenderer.cpp holds the life,
// the window and the delivery, ...Draw.cpp how a picture reaches a drawer, ...Modes.cpp and ...Settings.cpp
// what hosts choose.
class CKivVideoRenderer : public CPnUnknown<IKivVideoRenderer, IKivVideoRendererWinProfile,
                                            IKivVideoRendererEffect, IKivRenderSinkHolder>,
                          private IWindowGuest {
public:
    CKivVideoRenderer();
    bool Init(HWND window);

    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override;
    KivResult ClearStream() override;
    KivResult Lock() override;
    KivResult UnLock() override;
    KivResult Redraw() override { return DrawFrame(true); }
    KivResult GetRenderSize(uint32_t* width, uint32_t* height) override;
    KivResult SetRenderSink(IKivRenderNotifySink* sink) override;
    KivResult RemoveRenderSink(IKivRenderNotifySink* sink) override;
    KivResult OnDisplayChange() override;
    KivResult OnWindowPositionChange() override;

    KivResult SetRendererMode(uint32_t mode) override;
    KivResult GetRendererMode(uint32_t* mode) override;
    KivResult GetRenderedVideoType(uint32_t* type) override;

    KivResult AddRenderPicture(uint32_t id, const KivRenderPicture* picture) override;
    KivResult RemoveRenderPicture(uint32_t id) override;
    KivResult GetRenderPictureDesc(uint32_t id, KivRenderPicture* out) override;
    KivResult SetBKColor(uint32_t color) override;
    KivResult SetAspectRatioMode(uint32_t mode) override;
    KivResult GetAspectRatioMode(uint32_t* mode) override;
    KivResult SetRectForUserScalingMode(const KivRenderRect* source, const KivRenderRect* target) override;
    KivResult SetEffect(uint32_t effect, const uint32_t* on) override;
    KivResult ClearEffect() override;
    KivResult UpdateOnlyViaReDraw(uint8_t yes) override;
    KivResult SetOption(uint32_t option, const uint32_t* value) override;

protected:
    using Hold = CDrawingLock::Hold;

    explicit CKivVideoRenderer(std::span<const CDrawLevels::Level> levels) : m_drawers(levels, m_settings) {}

    static RECT ToRect(const KivRenderRect& rect);
    bool InitVP();
    virtual KivResult DrawFrame(bool redraw);

    // With the lock held, as the members below.
    KivResult SwitchLevel(uint32_t level);
    KivResult DrawBackground(const RECT& target);
    KivResult DrawKeptFrame(HDC dc, const RECT& target);  // without a device context: on the window
    CDraw* GetDrawer() const { return m_drawers.Get(); }

    KivRenderSettings m_settings;
    CDrawLevels m_drawers;
    CKivKeptFrame m_frame;
    CDrawingLock m_lock{static_cast<IKivVideoRenderer&>(*this), m_drawers};

private:
    struct Statistics {
        uint64_t begin;  // microseconds
        uint32_t frames;
        uint32_t drawing_ms;
    };

    void OnLastRelease() override;
    void Uninit();
    void TraceThread(int32_t level, const char* call) const;

    bool TakeReference() override { return AddRefIfAlive(); }
    void GiveReference() override { Release(); }
    void OnWindowMessage(WPARAM what) override;

    uint32_t TuneDrawLevel() const;
    KivResult ChangeEffects(uint32_t effects, bool on);

    KivResult DoDeliverImage(IKivVideoSample* sample, const DeliveredPicture& picture);
    KivResult DoDraw(bool redraw);
    bool DrawLastFrame(const RECT& target);  // false: the drawer doesn't have it
    RECT GetSource(bool whole) const;
    RECT GetTarget() const;
    void FillBeside(const RECT& picture);
    void CountFrame(uint64_t begin);

    HWND m_window = nullptr;  // set once, by Init

    // Guarded by m_lock.
    RECT m_rcTarget{};  // the window's client area
    bool m_only_redraw = false;
    bool m_beside_is_old = false;  // what the window shows beside a picture of native size
    // What came while the drawer was busy on the window's thread: any wish to draw, and a new picture.
    bool m_missed_drawing = false;
    bool m_missed_frame = false;
    uint32_t m_last_rotation = 0;
    uint32_t m_drawn_type = 0;
    Statistics m_statistics{};

    CKivHostLink<IKivRenderNotifySink> m_sink;  // called without the lock
};

}  // namespace torva
