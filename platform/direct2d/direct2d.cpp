#include <algorithm>
#include <vector>

#include "CObject.h"
#include "KivFaults.h"
#include "KivGdi.h"
#include "KivPtr.h"
#include "KivScreenState.h"
#include "d2d1.h"
#include "wincodec.h"

namespace {

// What a call ordered to fail gives; 0: it goes on.
HRESULT TakeResult(const char* call) {
    return static_cast<HRESULT>(KivTakeFault(call));
}

bool IsKnown(const D2D1_PIXEL_FORMAT& format) {
    return format.format == DXGI_FORMAT_B8G8R8A8_UNORM &&
           (format.alphaMode == D2D1_ALPHA_MODE_IGNORE || format.alphaMode == D2D1_ALPHA_MODE_PREMULTIPLIED);
}

// Pixels of its own.
struct Picture {
    Picture(int32_t width, int32_t height)
        : pixels(static_cast<size_t>(width) * static_cast<size_t>(height)),
          canvas{reinterpret_cast<uint8_t*>(pixels.data()), ptrdiff_t{4} * width, width, height} {}
    Picture(Picture&&) = default;
    Picture& operator=(Picture&&) = default;

    std::vector<uint32_t> pixels;
    KivCanvas canvas;
};

class CBitmap final : public CObject<ID2D1Bitmap> {
public:
    CBitmap(D2D1_SIZE_U size, const D2D1_BITMAP_PROPERTIES& properties)
        : m_picture(static_cast<int32_t>(size.width), static_cast<int32_t>(size.height)),
          m_properties(properties) {}

    HRESULT CopyFromMemory(const D2D1_RECT_U* target, const void* rows, UINT pitch) override {
        if (const HRESULT fault = TakeResult("ID2D1Bitmap::CopyFromMemory")) return fault;
        KivCanvas part = m_picture.canvas;
        if (target) {
            part = part.Cut({static_cast<LONG>(target->left), static_cast<LONG>(target->top),
                             static_cast<LONG>(target->right), static_cast<LONG>(target->bottom)});
        }
        auto* const memory = const_cast<uint8_t*>(static_cast<const uint8_t*>(rows));
        if (KivIsDrawing()) KivCopy(part, {memory, ptrdiff_t{pitch}, part.width, part.height});
        return S_OK;
    }

    const KivCanvas& GetCanvas() const { return m_picture.canvas; }
    KivBlend GetBlend() const {
        return m_properties.pixelFormat.alphaMode == D2D1_ALPHA_MODE_IGNORE ? KivBlend::kNone
                                                                            : KivBlend::kPremultiplied;
    }
    KivArea GetPart(const D2D1_RECT_F* source) const {
        if (!source)
            return {0, 0, static_cast<float>(GetCanvas().width), static_cast<float>(GetCanvas().height)};
        const float x = m_properties.dpiX / 96, y = m_properties.dpiY / 96;
        return {source->left * x, source->top * y, source->right * x, source->bottom * y};
    }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

    KivDrawingObject m_counted;
    Picture m_picture;
    const D2D1_BITMAP_PROPERTIES m_properties;
};

// What all targets have in common: they draw on a canvas, or on the part of it that is pushed.
template <class Interface>
class CTarget : public CObject<Interface> {
public:
    HRESULT CreateBitmap(D2D1_SIZE_U size, const void* rows, UINT pitch,
                         const D2D1_BITMAP_PROPERTIES* properties, ID2D1Bitmap** bitmap) override {
        *bitmap = nullptr;
        if (const HRESULT fault = TakeResult("ID2D1RenderTarget::CreateBitmap")) return fault;
        constexpr UINT kLargestSide = 16384;
        if (size.width > kLargestSide || size.height > kLargestSide || !IsKnown(properties->pixelFormat))
            return E_INVALIDARG;
        *bitmap = new CBitmap(size, *properties);
        return rows ? (*bitmap)->CopyFromMemory(nullptr, rows, pitch) : S_OK;
    }
    HRESULT CreateBitmapFromWicBitmap(IWICBitmapSource* source, const D2D1_BITMAP_PROPERTIES* properties,
                                      ID2D1Bitmap** bitmap) override {
        GUID format;
        source->GetPixelFormat(&format);
        if (format != GUID_WICPixelFormat32bppPBGRA) return WINCODEC_ERR_UNSUPPORTEDPIXELFORMAT;
        D2D1_SIZE_U size;
        source->GetSize(&size.width, &size.height);
        std::vector<BYTE> rows(size_t{4} * size.width * size.height);
        const UINT pitch = 4 * size.width;
        const HRESULT copied = source->CopyPixels(nullptr, pitch, static_cast<UINT>(rows.size()), rows.data());
        return FAILED(copied) ? copied : CreateBitmap(size, rows.data(), pitch, properties, bitmap);
    }
    void PushAxisAlignedClip(const D2D1_RECT_F* part, D2D1_ANTIALIAS_MODE) override {
        m_whole = m_canvas;
        m_canvas = m_canvas.Cut({static_cast<LONG>(part->left), static_cast<LONG>(part->top),
                                 static_cast<LONG>(part->right), static_cast<LONG>(part->bottom)});
    }
    void PopAxisAlignedClip() override { m_canvas = m_whole; }
    void Clear(const D2D1_COLOR_F* color) override {
        if (!KivIsDrawing()) return;
        const auto byte = [](float value) { return static_cast<uint32_t>(value * 255 + 0.5f); };
        const D2D1_COLOR_F wanted = color ? *color : D2D1_COLOR_F{};
        const float alpha = m_has_alpha ? wanted.a : 1;
        const uint32_t pixel =
            byte(wanted.r * alpha) << 16 | byte(wanted.g * alpha) << 8 | byte(wanted.b * alpha);
        KivFill(m_canvas, m_has_alpha ? pixel | byte(alpha) << 24 : pixel);
    }
    void DrawBitmap(ID2D1Bitmap* bitmap, const D2D1_RECT_F* target, float, D2D1_BITMAP_INTERPOLATION_MODE,
                    const D2D1_RECT_F* source) override {
        if (!KivIsDrawing()) return;
        const auto& drawn = static_cast<const CBitmap&>(*bitmap);
        const KivArea place =
            target ? KivArea{target->left, target->top, target->right, target->bottom} : drawn.GetPart(nullptr);
        KivDraw(m_canvas, place, drawn.GetCanvas(), drawn.GetPart(source),
                {.filter = KivFilter::kLinear, .blend = drawn.GetBlend()});
    }

protected:
    explicit CTarget(bool has_alpha) : m_has_alpha(has_alpha) {}

    KivCanvas m_canvas;

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

    KivDrawingObject m_counted;
    const bool m_has_alpha;
    KivCanvas m_whole;  // while a part is pushed
};

// What is drawn waits in a picture of the target's own for EndDraw.
class CDCTarget final : public CTarget<ID2D1DCRenderTarget> {
public:
    CDCTarget() : CTarget(false) {}

    HRESULT BindDC(HDC dc, const RECT* part) override {
        if (const HRESULT fault = TakeResult("ID2D1DCRenderTarget::BindDC")) return fault;
        if (!dc || part->right <= part->left || part->bottom <= part->top) return E_INVALIDARG;
        m_dc = dc;
        m_part = *part;
        return S_OK;
    }
    void BeginDraw() override {
        m_state = m_dc ? S_OK : D2DERR_WRONG_STATE;
        const int32_t width = m_part.right - m_part.left, height = m_part.bottom - m_part.top;
        if (m_picture.canvas.width != width || m_picture.canvas.height != height)
            m_picture = Picture(width, height);
        m_canvas = m_picture.canvas;
    }
    HRESULT EndDraw(ULONGLONG*, ULONGLONG*) override {
        if (const HRESULT fault = TakeResult("ID2D1RenderTarget::EndDraw")) return fault;
        if (FAILED(m_state) || !KivIsDrawing()) return m_state;
        return KivDrawOnDC(m_dc, [&](const KivCanvas& canvas) { KivCopy(canvas.Cut(m_part), GetVisible()); })
                   ? S_OK
                   : D2DERR_RECREATE_TARGET;
    }

private:
    // Without what lies left of the device context, or above it.
    KivCanvas GetVisible() const {
        const KivCanvas& whole = m_picture.canvas;
        return whole.Cut(
            {std::max<LONG>(-m_part.left, 0), std::max<LONG>(-m_part.top, 0), whole.width, whole.height});
    }

    HDC m_dc = nullptr;
    RECT m_part{};
    Picture m_picture{0, 0};
    HRESULT m_state = D2DERR_WRONG_STATE;
};

// Draws on a bitmap of the imaging component, which is locked meanwhile.
class CWicTarget final : public CTarget<ID2D1RenderTarget> {
public:
    explicit CWicTarget(KivPtr<IWICBitmap> bitmap) : CTarget(true), m_bitmap(std::move(bitmap)) {}

    void BeginDraw() override {
        UINT width = 0, height = 0, stride = 0, size = 0;
        BYTE* data = nullptr;
        if (FAILED(m_bitmap->Lock(nullptr, WICBitmapLockRead | WICBitmapLockWrite, m_lock.Out()))) return;
        m_bitmap->GetSize(&width, &height);
        m_lock->GetStride(&stride);
        m_lock->GetDataPointer(&size, &data);
        m_canvas = {data, ptrdiff_t{stride}, static_cast<int32_t>(width), static_cast<int32_t>(height)};
    }
    HRESULT EndDraw(ULONGLONG*, ULONGLONG*) override {
        const bool was_drawing{m_lock};
        m_lock.Reset();
        m_canvas = {};
        if (const HRESULT fault = TakeResult("ID2D1RenderTarget::EndDraw")) return fault;
        return was_drawing ? S_OK : D2DERR_WRONG_STATE;
    }

private:
    const KivPtr<IWICBitmap> m_bitmap;
    KivPtr<IWICBitmapLock> m_lock;
};

class CFactory final : public CObject<ID2D1Factory> {
public:
    HRESULT CreateWicBitmapRenderTarget(IWICBitmap* bitmap, const D2D1_RENDER_TARGET_PROPERTIES* properties,
                                        ID2D1RenderTarget** target) override {
        *target = nullptr;
        if (const HRESULT fault = TakeResult("ID2D1Factory::CreateWicBitmapRenderTarget")) return fault;
        if (!IsKnown(properties->pixelFormat)) return E_INVALIDARG;
        *target = new CWicTarget(KivPtr(bitmap));
        return S_OK;
    }
    HRESULT CreateDCRenderTarget(const D2D1_RENDER_TARGET_PROPERTIES* properties,
                                 ID2D1DCRenderTarget** target) override {
        *target = nullptr;
        if (const HRESULT fault = TakeResult("ID2D1Factory::CreateDCRenderTarget")) return fault;
        if (!IsKnown(properties->pixelFormat)) return E_INVALIDARG;
        *target = new CDCTarget;
        return S_OK;
    }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown || id == IID_ID2D1Factory ? this : nullptr; }

    KivDrawingObject m_counted;
};

}  // namespace

HRESULT D2D1CreateFactory(D2D1_FACTORY_TYPE, REFIID id, const D2D1_FACTORY_OPTIONS*, void** factory) {
    *factory = nullptr;
    if (const HRESULT fault = TakeResult("D2D1CreateFactory")) return fault;
    return KivAdopt(new CFactory)->QueryInterface(id, factory);
}
