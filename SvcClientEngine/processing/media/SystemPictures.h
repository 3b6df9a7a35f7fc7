#pragma once

#include <functional>

#include "IKivVideoSample.h"
#include "KivPictureSize.h"
#include "KivPtr.h"
#include "KivResult.h"
#include "d2d1.h"
#include "wincodec.h"

namespace torva {

// What still and animated images need of the imaging component and of Direct2D.

constexpr D2D1_BITMAP_PROPERTIES kDrawnBitmap{
    {DXGI_FORMAT_B8G8R8A8_UNORM, D2D1_ALPHA_MODE_PREMULTIPLIED}, 96, 96};

HRESULT CreateImagingFactory(KivPtr<IWICImagingFactory>& factory);
HRESULT CreateDirect2D(KivPtr<ID2D1Factory>& factory);
// Draws on the bitmap.
HRESULT CreateTarget(ID2D1Factory& direct2d, IWICBitmap& bitmap, KivPtr<ID2D1RenderTarget>& target);

// Samples have even sizes; pictures of odd ones repeat their last column and row there.
constexpr uint32_t ToEven(uint32_t size) {
    return size + size % 2;
}
// Copies a picture of 32 bits a pixel to rows of its even width, as many as its even height.
HRESULT CopyToEvenSize(IWICBitmapSource& picture, uint8_t* data, uint32_t room);

// Gives the sample for a picture of that size, made even; null: it isn't wanted.
using StillImageRoom = std::function<IKivVideoSample*(KivPictureSize)>;
// Decodes the first picture of an encoded image the same way, onto white. ZEL_E_FAIL: it is none, or finds no
// room; then nothing is written.
KivResult DecodeStillImage(const void* image, uint32_t size, const StillImageRoom& get_room);

}  // namespace torva
