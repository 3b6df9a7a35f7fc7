#include "SystemPictures.h"

#include <cstring>

#include "KivSystemObject.h"

namespace torva {

namespace {

constexpr CLSID kImagingFactory{0x317D06E8, 0x5F24, 0x433D, {0xBD, 0xF7, 0x79, 0xCE, 0x68, 0xD8, 0xAB, 0xC2}};

KivPtr<IWICBitmapSource> GetFirstPicture(IWICImagingFactory& imaging, const void* image, uint32_t size) {
    KivPtr<IWICStream> stream;
    KivPtr<IWICBitmapDecoder> file;
    KivPtr<IWICBitmapFrameDecode> frame;
    UINT count = 0;
    auto* const bytes = static_cast<BYTE*>(const_cast<void*>(image));
    if (FAILED(imaging.CreateStream(stream.Out())) || FAILED(stream->InitializeFromMemory(bytes, size)) ||
        FAILED(imaging.CreateDecoderFromStream(stream.Get(), nullptr, WICDecodeMetadataCacheOnDemand,
                                               file.Out())) ||
        FAILED(file->GetFrameCount(&count)) || count == 0 || FAILED(file->GetFrame(0, frame.Out())))
        return nullptr;
    return frame;
}

KivPtr<IWICBitmapSource> ConvertPicture(IWICBitmapSource& picture, REFWICPixelFormatGUID format) {
    KivPtr<IWICBitmapSource> converted;
    return SUCCEEDED(WICConvertBitmapSource(format, &picture, converted.Out())) ? converted : nullptr;
}

// Null if Direct2D can't do it.
KivPtr<IWICBitmapSource> DrawOnWhite(IWICImagingFactory& imaging, IWICBitmapSource& picture) {
    const auto source = ConvertPicture(picture, GUID_WICPixelFormat32bppPBGRA);
    UINT width = 0, height = 0;
    KivPtr<ID2D1Factory> direct2d;
    KivPtr<IWICBitmap> canvas;
    KivPtr<ID2D1RenderTarget> target;
    KivPtr<ID2D1Bitmap> drawn;
    if (!source || FAILED(source->GetSize(&width, &height)) || FAILED(CreateDirect2D(direct2d)) ||
        FAILED(imaging.CreateBitmap(width, height, GUID_WICPixelFormat32bppPBGRA, WICBitmapCacheOnLoad,
                                    canvas.Out())) ||
        FAILED(CreateTarget(*direct2d, *canvas, target)) ||
        FAILED(target->CreateBitmapFromWicBitmap(source.Get(), &kDrawnBitmap, drawn.Out())))
        return nullptr;
    constexpr D2D1_COLOR_F kWhite{1, 1, 1, 1};
    const D2D1_RECT_F whole{0, 0, static_cast<float>(width), static_cast<float>(height)};
    target->BeginDraw();
    target->Clear(&kWhite);
    target->DrawBitmap(drawn.Get(), &whole, 1, D2D1_BITMAP_INTERPOLATION_MODE_LINEAR, nullptr);
    if (FAILED(target->EndDraw())) return nullptr;
    return canvas;
}

}  // namespace

HRESULT CreateImagingFactory(KivPtr<IWICImagingFactory>& factory) {
    return CoCreateInstance(kImagingFactory, nullptr, CLSCTX_INPROC_SERVER, IID_IWICImagingFactory,
                            KivOut(factory));
}

HRESULT CreateDirect2D(KivPtr<ID2D1Factory>& factory) {
    return D2D1CreateFactory(D2D1_FACTORY_TYPE_SINGLE_THREADED, IID_ID2D1Factory, nullptr, KivOut(factory));
}

HRESULT CreateTarget(ID2D1Factory& direct2d, IWICBitmap& bitmap, KivPtr<ID2D1RenderTarget>& target) {
    D2D1_RENDER_TARGET_PROPERTIES properties{};
    properties.pixelFormat = kDrawnBitmap.pixelFormat;
    properties.dpiX = properties.dpiY = 96;
    return direct2d.CreateWicBitmapRenderTarget(&bitmap, &properties, target.Out());
}

HRESULT CopyToEvenSize(IWICBitmapSource& picture, uint8_t* data, uint32_t room) {
    UINT width = 0, height = 0;
    if (const HRESULT result = picture.GetSize(&width, &height); FAILED(result)) return result;
    const uint64_t stride = uint64_t{ToEven(width)} * 4;
    if (!data || width == 0 || height == 0 || stride * ToEven(height) > room) return E_INVALIDARG;
    const HRESULT result =
        picture.CopyPixels(nullptr, static_cast<UINT>(stride), static_cast<UINT>(stride * height), data);
    if (FAILED(result)) return result;
    for (uint64_t y = 0; width % 2 != 0 && y < height; y++) {
        uint8_t* const end = data + (y + 1) * stride;
        std::memcpy(end - 4, end - 8, 4);
    }
    if (height % 2 != 0) std::memcpy(data + height * stride, data + (height - 1) * stride, stride);
    return S_OK;
}

KivResult DecodeStillImage(const void* image, uint32_t size, const StillImageRoom& get_room) {
    KivPtr<IWICImagingFactory> imaging;
    if (FAILED(CreateImagingFactory(imaging))) return ZEL_E_FAIL;
    const auto picture = GetFirstPicture(*imaging, image, size);
    UINT width = 0, height = 0;
    if (!picture || FAILED(picture->GetSize(&width, &height))) return ZEL_E_FAIL;
    IKivVideoSample* const sample = get_room({ToEven(width), ToEven(height)});
    if (!sample) return ZEL_E_FAIL;
    uint8_t* data = nullptr;
    uint32_t room = 0;
    sample->GetDataPointer(&data);
    sample->GetDataLength(&room);
    auto shown = DrawOnWhite(*imaging, *picture);
    if (!shown) shown = ConvertPicture(*picture, GUID_WICPixelFormat32bppBGRA);
    return shown && SUCCEEDED(CopyToEvenSize(*shown, data, room)) ? ZEL_S_OK : ZEL_E_FAIL;
}

}  // namespace torva
