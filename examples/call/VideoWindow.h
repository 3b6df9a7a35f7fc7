/*
 * Shows video in a borderless window that is created, served and destroyed on one thread owned by
 * the object. The constructor starts that thread and waits on a promise until window and renderer
 * exist, or throws. The way down begins with a posted WM_CLOSE, which DefWindowProcW turns into
 * WM_DESTROY; there the renderer is released and the message loop told to end, after which the
 * destructor joins the thread. Other threads work through the window handle and the renderer
 * pointer, both set before the promise is fulfilled.
 */
#pragma once

#include <cstdint>
#include <future>
#include <stdexcept>
#include <thread>
#include <vector>

#include "IKivVideoRenderer.h"
#include "KivClientExports.h"
#include "KivString.h"
#include "windows.h"
#include "wingdi.h"

// A window that shows video, with a thread of its own: renderers need one that dispatches messages.
class VideoWindow {
public:
    struct Picture {
        uint32_t width, height;
        std::vector<uint32_t> pixels;  // 0x00RRGGBB, from the top
    };

    VideoWindow(uint32_t width, uint32_t height) {
        std::promise<bool> opened;
        std::future<bool> is_open = opened.get_future();
        // `opened` lives on this constructor's stack, so Run must not touch it after set_value.
        m_thread = std::thread([this, width, height, &opened] { Run(width, height, opened); });
        if (is_open.get()) return;
        // The destructor doesn't run when a constructor throws, and destroying a std::thread that
        // is still joinable ends the program.
        m_thread.join();
        throw std::runtime_error("there is no window for the pictures");
    }
    ~VideoWindow() {
        // Posted, because DestroyWindow works only on the thread that created the window.
        PostMessageW(m_window, WM_CLOSE, 0, 0);
        m_thread.join();
    }
    VideoWindow(const VideoWindow&) = delete;
    VideoWindow& operator=(const VideoWindow&) = delete;

    // For a channel's consumers. It goes with the window: the channel must have left it by then.
    torva::IKivVideoRenderer* GetRenderer() const { return m_renderer.Get(); }
    void Resize(uint32_t width, uint32_t height) {
        MoveWindow(m_window, 0, 0, static_cast<int>(width), static_cast<int>(height), TRUE);
    }

    // What a person sees of it.
    Picture Take() const {
        RECT area{};
        GetClientRect(m_window, &area);
        BITMAPINFO info{};
        info.bmiHeader.biSize = sizeof(info.bmiHeader);
        info.bmiHeader.biWidth = area.right;
        info.bmiHeader.biHeight = -area.bottom;  // rows from the top
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = 32;
        Picture picture{static_cast<uint32_t>(area.right), static_cast<uint32_t>(area.bottom), {}};
        void* bits = nullptr;
        const HDC window = GetDC(m_window), memory = CreateCompatibleDC(window);
        // If this fails, the picture keeps its size but has no pixels.
        if (const HBITMAP bitmap = CreateDIBSection(window, &info, DIB_RGB_COLORS, &bits, nullptr, 0)) {
            const HGDIOBJ before = SelectObject(memory, bitmap);
            BitBlt(memory, 0, 0, area.right, area.bottom, window, 0, 0, SRCCOPY);
            const auto* const pixels = static_cast<const uint32_t*>(bits);
            // At 32 bits a pixel the rows of a DIB have no padding, so width * height values cover
            // it all.
            picture.pixels.assign(pixels, pixels + size_t{picture.width} * picture.height);
            // A bitmap can't be deleted while it is selected into a device context.
            SelectObject(memory, before);
            DeleteObject(bitmap);
        }
        DeleteDC(memory);
        ReleaseDC(m_window, window);
        return picture;
    }

private:
    void Run(uint32_t width, uint32_t height, std::promise<bool>& opened) {
        WNDCLASSW description{};
        description.lpfnWndProc = Procedure;
        description.lpszClassName = kClass;
        RegisterClassW(&description);  // once for the program
        m_window = CreateWindowExW(0, kClass, kClass, WS_POPUP | WS_VISIBLE, 0, 0, static_cast<int>(width),
                                   static_cast<int>(height), nullptr, nullptr, nullptr, nullptr);
        if (TorvaKivCreateVideoRenderer(m_window, m_renderer.Out()) != ZEL_S_OK) {
            if (m_window) DestroyWindow(m_window);
            return opened.set_value(false);
        }
        m_renderer->SetAspectRatioMode(torva::KIV_ASPECT_FIT);
        // Until this is set, Procedure finds null and leaves messages to Windows, among them those
        // sent during CreateWindowExW.
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
        opened.set_value(true);
        // GetMessageW gives 0 for WM_QUIT and -1 for an error; both end the loop.
        for (MSG message; GetMessageW(&message, nullptr, 0, 0) > 0;) DispatchMessageW(&message);
    }

    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        auto* const self = reinterpret_cast<VideoWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        // The renderer is null again after WM_DESTROY, so the last messages take this way too.
        if (!self || !self->m_renderer) return DefWindowProcW(window, message, wparam, lparam);
        const auto profile = KivQuery<torva::IKivVideoRendererWinProfile>(self->m_renderer.Get());
        switch (message) {
            case WM_SIZE:
            case WM_MOVE:
                profile->OnWindowPositionChange();
                break;
            case WM_DISPLAYCHANGE:
                profile->OnDisplayChange();
                break;
            case WM_PAINT:
                self->m_renderer->Redraw();
                // DefWindowProcW, called below, validates the window's area. Without that WM_PAINT
                // would come again and again.
                break;
            case WM_DESTROY:
                self->m_renderer.Reset();
                PostQuitMessage(0);
                break;
        }
        return DefWindowProcW(window, message, wparam, lparam);
    }

    static constexpr LPCWSTR kClass = KIV_W("Video");

    HWND m_window = nullptr;
    KivPtr<torva::IKivVideoRenderer> m_renderer;
    std::thread m_thread;
};
