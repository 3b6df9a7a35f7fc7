#include "CAnimatedImage.h"

#include <array>
#include <optional>
#include <utility>

#include "KivLog.h"
#include "KivString.h"

namespace torva {

namespace {

constexpr uint32_t kLeave = 1, kClear = 2, kRestore = 3;  // what becomes of a frame's part
constexpr uint64_t kMostPixels = 35'651'584;              // of a canvas, as in the largest films

// Nothing if the file doesn't tell, or not as a value of that type; `result`, where wanted, is the query's.
std::optional<uint32_t> Ask(IWICMetadataQueryReader& reader, LPCWSTR name, VARTYPE type,
                            HRESULT* result = nullptr) {
    PROPVARIANT value{};
    const HRESULT asked = reader.GetMetadataByName(name, &value);
    if (result) *result = asked;
    std::optional<uint32_t> number;
    if (SUCCEEDED(asked) && value.vt == type) {
        number = type == VT_UI1 ? value.bVal : type == VT_UI2 ? value.uiVal : uint32_t{value.boolVal != 0};
    }
    PropVariantClear(&value);
    return number;
}

D2D1_COLOR_F ToColor(WICColor color) {
    const auto share = [&](int shift) { return static_cast<float>(color >> shift & 255) / 255; };
    return {share(16), share(8), share(0), share(24)};
}

}  // namespace

std::unique_ptr<CAnimatedImage> CAnimatedImage::Open(LPCWSTR path) {
    std::unique_ptr<CAnimatedImage> image(new CAnimatedImage);
    return image->CreateResource(path) ? std::move(image) : nullptr;
}

bool CAnimatedImage::CreateResource(LPCWSTR path) {
    HRESULT hr = CreateImagingFactory(m_imaging);
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), create WIC Factory failed,hr=", hr);
        return false;
    }
    KivPtr<ID2D1Factory> direct2d;
    if (hr = CreateDirect2D(direct2d); FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), D2D1CreateFactory failed,hr=", hr);
        return false;
    }
    hr = m_imaging->CreateDecoderFromFilename(path, nullptr, GENERIC_READ, WICDecodeMetadataCacheOnDemand,
                                              m_file.Out());
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), CreateDecoderFromFilename failed,hr=", hr);
        return false;
    }
    if (hr = ReadMetadata(); FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), GetGlobalMetadata failed,hr=", hr);
        return false;
    }
    const bool fits = uint64_t{m_width} * m_height <= kMostPixels;
    hr = fits ? m_imaging->CreateBitmap(m_width, m_height, GUID_WICPixelFormat32bppPBGRA, WICBitmapCacheOnLoad,
                                        m_canvas.Out())
              : E_INVALIDARG;
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), CreateBitmap failed,hr=", hr);
        return false;
    }
    if (hr = CreateTarget(*direct2d, *m_canvas, m_target); FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::CreateResource(), CreateWicBitmapRenderTarget failed,hr=", hr);
        return false;
    }
    return true;
}

HRESULT CAnimatedImage::ReadMetadata() {
    HRESULT hr = m_file->GetFrameCount(&m_frame_count);
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::GetGlobalMetadata(), GetFrameCount failed,hr=", hr);
        return hr;
    }
    KivPtr<IWICMetadataQueryReader> reader;
    if (hr = m_file->GetMetadataQueryReader(reader.Out()); FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::GetGlobalMetadata(), GetMetadataQueryReader failed,hr=", hr);
        return hr;
    }
    if (!ReadBackgroundColor(*reader)) m_background = {};
    m_width = Ask(*reader, KIV_W("/logscrdesc/Width"), VT_UI2, &hr).value_or(0);
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::GetGlobalMetadata(), get width failed,hr=", hr);
        return hr;
    }
    m_height = Ask(*reader, KIV_W("/logscrdesc/Height"), VT_UI2, &hr).value_or(0);
    if (FAILED(hr)) {
        KivLog(0, "CKivImageDecoder::GetGlobalMetadata(), get height failed,hr=", hr);
        return hr;
    }
    KivLogThis(2, "CKivImageDecoder::GetGlobalMetadata(), width*height=", m_width, "*", m_height,
               " frameCnt=", m_frame_count);
    return m_width == 0 || m_height == 0 || m_frame_count == 0 ? E_FAIL : S_OK;
}

bool CAnimatedImage::ReadBackgroundColor(IWICMetadataQueryReader& reader) {
    if (Ask(reader, KIV_W("/logscrdesc/GlobalColorTableFlag"), VT_BOOL).value_or(0) == 0) return false;
    const auto index = Ask(reader, KIV_W("/logscrdesc/BackgroundColorIndex"), VT_UI1);
    KivPtr<IWICPalette> palette;
    std::array<WICColor, 256> colors;
    UINT count = 0;
    if (!index || FAILED(m_imaging->CreatePalette(palette.Out())) ||
        FAILED(m_file->CopyPalette(palette.Get())) ||
        FAILED(palette->GetColors(colors.size(), colors.data(), &count)) || *index >= count)
        return false;
    m_background = ToColor(colors[*index]);
    return true;
}

bool CAnimatedImage::DrawFrame(uint32_t index) {
    if (FAILED(DisposeFrame()) || FAILED(LoadFrame(index))) return false;
    // Before the canvas is saved: what the last round left must not come back.
    if (index == 0) {
        m_target->BeginDraw();
        m_target->Clear(&m_background);
        if (FAILED(m_target->EndDraw())) return false;
    }
    if (m_disposal == kRestore &&
        FAILED(m_target->CreateBitmapFromWicBitmap(m_canvas.Get(), &kDrawnBitmap, m_saved.Out())))
        return false;
    m_target->BeginDraw();
    m_target->DrawBitmap(m_frame.Get(), &m_place, 1, D2D1_BITMAP_INTERPOLATION_MODE_LINEAR, nullptr);
    return SUCCEEDED(m_target->EndDraw());
}

// A frame that can't be disposed of costs one picture, not all that follow.
HRESULT CAnimatedImage::DisposeFrame() {
    const uint32_t disposal = std::exchange(m_disposal, kLeave);
    if (disposal <= kLeave) return S_OK;
    if (disposal > kRestore || (disposal == kRestore && !m_saved)) return E_FAIL;
    m_target->BeginDraw();
    if (disposal == kClear) {
        m_target->PushAxisAlignedClip(&m_place, D2D1_ANTIALIAS_MODE_PER_PRIMITIVE);
        m_target->Clear(&m_background);
        m_target->PopAxisAlignedClip();
    } else {
        const D2D1_RECT_F whole{0, 0, static_cast<float>(m_width), static_cast<float>(m_height)};
        m_target->Clear(&m_background);
        m_target->DrawBitmap(m_saved.Get(), &whole, 1, D2D1_BITMAP_INTERPOLATION_MODE_LINEAR, nullptr);
    }
    return m_target->EndDraw();
}

HRESULT CAnimatedImage::LoadFrame(uint32_t index) {
    KivPtr<IWICBitmapFrameDecode> frame;
    HRESULT hr = m_file->GetFrame(index, frame.Out());
    if (FAILED(hr)) return hr;
    KivPtr<IWICMetadataQueryReader> reader;
    if (SUCCEEDED(frame->GetMetadataQueryReader(reader.Out()))) ReadFrameMetadata(*reader);
    KivPtr<IWICBitmapSource> converted;
    hr = WICConvertBitmapSource(GUID_WICPixelFormat32bppPBGRA, frame.Get(), converted.Out());
    return FAILED(hr) ? hr : m_target->CreateBitmapFromWicBitmap(converted.Get(), &kDrawnBitmap, m_frame.Out());
}

// What a frame doesn't tell of its place stays as it was.
void CAnimatedImage::ReadFrameMetadata(IWICMetadataQueryReader& reader) {
    m_delay = 10 * Ask(reader, KIV_W("/grctlext/Delay"), VT_UI2).value_or(0);
    const auto left = Ask(reader, KIV_W("/imgdesc/Left"), VT_UI2),
               top = Ask(reader, KIV_W("/imgdesc/Top"), VT_UI2);
    const auto width = Ask(reader, KIV_W("/imgdesc/Width"), VT_UI2);
    const auto height = Ask(reader, KIV_W("/imgdesc/Height"), VT_UI2);
    if (left) m_place.left = static_cast<float>(*left);
    if (top) m_place.top = static_cast<float>(*top);
    if (width) m_place.right = m_place.left + static_cast<float>(*width);
    if (height) m_place.bottom = m_place.top + static_cast<float>(*height);

    // Where a file is transparent, one sees white.
    if (Ask(reader, KIV_W("/grctlext/TransparencyFlag"), VT_BOOL).value_or(0) != 0 &&
        Ask(reader, KIV_W("/grctlext/TransparentColorIndex"), VT_UI1))
        m_background = {1, 1, 1, 1};
    HRESULT asked = S_OK;
    const auto disposal = Ask(reader, KIV_W("/grctlext/Disposal"), VT_UI1, &asked);
    if (disposal || FAILED(asked)) m_disposal = disposal.value_or(0);
}

}  // namespace torva
