/*
 * Gives render tests a window, a renderer and filled samples, and checks afterwards that no sample
 * was kept. A test makes a HostWindow and a renderer for it, turns a RenderFrame into a pooled
 * sample and delivers that. The fixture owns the pool and empties the drawer factories, which
 * outlive a test, so that no test meets another's drawers.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "CountReferences.h"
#include "DrawerFactories.h"
#include "IKivVideoRenderer.h"
#include "IKivVideoSample.h"
#include "KivPictureLayout.h"
#include "KivPictureView.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "KivVideoRenderers.h"
#include "MakeAllocator.h"
#include "RenderScene.h"

namespace kivtest {

using namespace torva;

// A host's window, on the thread that makes it.
class HostWindow {
public:
    using Listener = std::function<void(UINT message, WPARAM wparam)>;

    explicit HostWindow(int width = 320, int height = 240, Listener listener = {})
        : m_listener(std::move(listener)) {
        WNDCLASSW description{};
        description.lpfnWndProc = Procedure;
        description.lpszClassName = kClass;
        RegisterClassW(&description);  // once for the program
        m_window =
            CreateWindowExW(0, kClass, nullptr, 0, 0, 0, width, height, nullptr, nullptr, nullptr, nullptr);
        // Messages sent during CreateWindowExW come before this pointer is set, so the listener
        // hears nothing of the creation. From here on the window refers to this object, which
        // therefore must not move.
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
    }
    // Must run on the thread that made the window. The listener still hears the last messages, so
    // what it refers to must outlive this object.
    ~HostWindow() {
        if (IsWindow(m_window)) DestroyWindow(m_window);
    }
    HostWindow(const HostWindow&) = delete;
    HostWindow& operator=(const HostWindow&) = delete;

    HWND Get() const { return m_window; }
    bool HasOwnProcedure() const {
        return GetWindowLongPtrW(m_window, GWLP_WNDPROC) == reinterpret_cast<LONG_PTR>(&Procedure);
    }

private:
    static constexpr LPCWSTR kClass = u"render host";

    static LRESULT Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        auto* const self = reinterpret_cast<HostWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        if (self && self->m_listener) self->m_listener(message, wparam);
        return DefWindowProcW(window, message, wparam, lparam);
    }

    const Listener m_listener;
    HWND m_window;
};

inline KivPtr<IKivVideoRenderer> MakeRenderer(HWND window) {
    KivPtr<IKivVideoRenderer> renderer;
    EXPECT_EQ(CreateVideoRenderer(window, renderer.Out()), ZEL_S_OK);
    return renderer;
}

// How many samples are out of their pool: each keeps it alive.
inline uint32_t CountSamples(IKivVideoSampleAllocator& pool) {
    return CountReferences(pool) - 1;
}

// How a producer may lay a picture out.
struct SampleLayout {
    uint32_t gap = 0;            // bytes between a row's end and the next
    uint32_t left = 0, top = 0;  // where it lies in a larger picture
};

// A frame's picture in a sample of the pool.
inline KivPtr<IKivVideoSample> MakeSample(IKivVideoSampleAllocator& pool, const RenderFrame& frame,
                                          uint32_t rotation = 0, const SampleLayout& layout = {}) {
    const auto width = static_cast<uint32_t>(frame.width), height = static_cast<uint32_t>(frame.height);
    KivVideoFormatEx room{.format = {.video_type = frame.type,
                                     .width = width + layout.left,
                                     .height = height + layout.top,
                                     .rotation = rotation}};
    // The gap is added to every stride of the tight layout: strides of 160, 80 and 80 with a gap
    // of 16 become 176, 96 and 96.
    if (layout.gap != 0) {
        const KivPictureLayout tight = KivLayOutPicture(room);
        room.pitch = tight.strides[0] + layout.gap;
        for (uint32_t i = 0; i < 3; ++i) room.strides[i] = tight.strides[i] + layout.gap;
    }
    KivPtr<IKivVideoSample> sample;
    EXPECT_EQ(pool.GetSampleEx(&room, sample.Out(), true), ZEL_S_OK);
    KivPictureView view = KivViewSample(sample.Get());
    // The sample was taken larger by left and top. Now its pointers move to the inner picture and
    // its format shrinks to that: 64x32 at 8,4 takes room for 72x36, then says 64x32.
    if (layout.left != 0 || layout.top != 0) {
        view = KivCutPicture(view, layout.left, layout.top, width, height);
        if (KivGetVideoType(frame.type).IsPlanar()) {
            for (uint32_t i = 0; i < 3; ++i)
                if (view.planes[i]) sample->SetPlanePointerRaw(view.planes[i], i);
        } else {
            sample->SetDataPointerRaw(view.planes[0]);
        }
        room.format.width = width;
        room.format.height = height;
        sample->SetVideoFormat(&room.format);
    }
    for (size_t i = 0; i < frame.planes.size(); ++i) {
        const RenderFrame::Plane& plane = frame.planes[i];
        // The shorter of both rows, so that neither is overrun.
        const size_t bytes = std::min<size_t>(plane.pitch, view.strides[i]);
        for (int row = 0; row < plane.rows; ++row) {
            std::memcpy(view.planes[i] + size_t{view.strides[i]} * static_cast<size_t>(row),
                        frame.data.data() + plane.offset + plane.pitch * static_cast<size_t>(row), bytes);
        }
    }
    return sample;
}

class RenderTest : public testing::Test {
protected:
    // Messages go first, since posted work may still hold something. Members of the derived
    // fixture are gone by now, so a sample that is still out was kept by somebody else.
    ~RenderTest() override {
        KivTesting::PumpMessages();
        GetDrawerFactories() = {};
        EXPECT_EQ(CountSamples(*m_pool), 0u);
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

}  // namespace kivtest
