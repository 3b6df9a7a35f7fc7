#include "CDirect2DDraw.h"

#include <cstdlib>

#include "KivLog.h"
#include "PixelCopies.h"

namespace torva {

namespace {

constexpr D2D1_PIXEL_FORMAT kPixelFormat{DXGI_FORMAT_B8G8R8A8_UNORM, D2D1_ALPHA_MODE_IGNORE};

D2D1_RECT_F ToFloat(const RECT& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

}  // namespace

std::unique_ptr<CDraw> CreateDirect2DDraw(IDrawHelper* helper) {
    auto drawer = std::make_unique<CDirect2DDraw>();
    if (!drawer->Init(nullptr, helper)) return nullptr;
    return drawer;
}

CDirect2DDraw::CDirect2DDraw() {
    m_library.Find(m_create_factory, "D2D1CreateFactory");
}

CDirect2DDraw::~CDirect2DDraw() {
    KivLogThis(2,
               "[CDirect2DDraw::~CDirect2DDraw] Begin! m_hDll = ", static_cast<const void*>(m_library.Get()));
    CDirect2DDraw::UnInit();
    KivLogThis(2, "[CDirect2DDraw::~CDirect2DDraw] end! ");
}

bool CDirect2DDraw::Init(HWND, IDrawHelper*) {
    if (!m_create_factory) {
        KivLogThis(0, "[CDirect2DDraw::Init] load d2d1.dll failed");
        return false;
    }
    if (m_factory) {
        KivLogThis(0, "[CDirect2DDraw::Init] Already initialized!");
        return true;
    }
    const HRESULT hr = m_create_factory(D2D1_FACTORY_TYPE_SINGLE_THREADED, IID_ID2D1Factory, nullptr,
                                        reinterpret_cast<void**>(m_factory.Out()));
    if (FAILED(hr)) {
        KivLogThis(0, "[CDirect2DDraw::Init] D2D1CreateFactory Failed! hr = ", hr);
        return false;
    }
    return MakeTarget();
}

bool CDirect2DDraw::MakeTarget() {
    D2D1_RENDER_TARGET_PROPERTIES properties{};
    properties.pixelFormat = kPixelFormat;
    const HRESULT hr = m_factory->CreateDCRenderTarget(&properties, m_target.Out());
    if (FAILED(hr)) KivLogThis(0, "[CDirect2DDraw::Init] CreateDCRenderTarget Failed! hr = ", hr);
    return SUCCEEDED(hr);
}

void CDirect2DDraw::UnInit() {
    KivLogThis(2, "[CDirect2DDraw::~UnInit] begin!");
    m_bitmap.Reset();
    m_target.Reset();
    m_factory.Reset();
    m_pixels = {};
    KivLogThis(2, "[CDirect2DDraw::~UnInit] success!");
}

int32_t CDirect2DDraw::Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc,
                            const RECT* source, const RECT* target) {
    if (!m_factory) {
        KivLogThis(0, "[CDirect2DDraw::Draw] Not initialized!");
        return KIV_DRAW_FAILED;
    }
    if (!frame || !description) {
        KivLogThis(0, "[CDirect2DDraw::Draw] No data!");
        return KIV_DRAW_NEEDS_PICTURE;
    }
    if (description->biCompression != BI_RGB || description->biBitCount != 24) return KIV_DRAW_TYPE_REFUSED;
    if (KivIsEmpty(*target)) return KIV_DRAWN;
    TraceDraw("CDirect2DDraw", frame, *description, dc, *source, *target);
    try {
        if (DrawFrame(frame, *description, dc, *source, *target)) return KIV_DRAWN;
    } catch (...) {
    }
    KivLogThis(0, "[CDirect2DDraw::Draw] A exception happened ");
    m_bitmap.Reset();
    m_target.Reset();
    return KIV_DRAW_FAILED;
}

bool CDirect2DDraw::DrawFrame(const uint8_t* frame, const BITMAPINFOHEADER& description, HDC dc,
                              const RECT& source, const RECT& target) {
    if ((!m_target && !MakeTarget()) || FAILED(m_target->BindDC(dc, &target))) return false;
    if (!UploadFrame(frame, description)) return false;
    const RECT area{0, 0, KivWidth(target), KivHeight(target)};
    const auto [shown, placed] = AdjustRectsForAspectRatio(m_placing, source, area, 0);
    const D2D1_RECT_F from = ToFloat(shown), to = ToFloat(placed);
    m_target->BeginDraw();
    m_target->Clear(nullptr);
    m_target->DrawBitmap(m_bitmap.Get(), &to, 1.0f, D2D1_BITMAP_INTERPOLATION_MODE_LINEAR, &from);
    return SUCCEEDED(m_target->EndDraw());  // tells of a lost device
}

// Into a bitmap of the frame's size, its upper row first.
bool CDirect2DDraw::UploadFrame(const uint8_t* frame, const BITMAPINFOHEADER& description) {
    const UINT width = static_cast<UINT>(description.biWidth);
    const UINT height = static_cast<UINT>(std::abs(description.biHeight));
    if (!m_bitmap || m_width != width || m_height != height) {
        m_pixels.resize(size_t{width} * height);
        // Parts of it are told in pixels, whatever the desktop's resolution.
        const D2D1_BITMAP_PROPERTIES properties{kPixelFormat, 96, 96};
        const HRESULT hr = m_target->CreateBitmap({width, height}, nullptr, 0, &properties, m_bitmap.Out());
        if (FAILED(hr)) {
            KivLog(0, "[CDirect2DDraw::Draw] CreateBitmap failed! width = ", width, "height = ", height,
                   ", hr = ", hr);
            return false;
        }
        m_width = width;
        m_height = height;
    }
    const RECT whole{0, 0, description.biWidth, static_cast<LONG>(height)};
    BltFramePart(frame, description, whole, reinterpret_cast<uint8_t*>(m_pixels.data()), ptrdiff_t{4} * width,
                 KivRgbRows::kBgra);
    const HRESULT hr = m_bitmap->CopyFromMemory(nullptr, m_pixels.data(), width * 4);
    if (FAILED(hr)) {
        KivLog(0, "[CDirect2DDraw::Draw] CopyFromMemory failed! width = ", width, "height = ", height,
               ", hr = ", hr);
    }
    return SUCCEEDED(hr);
}

}  // namespace torva
