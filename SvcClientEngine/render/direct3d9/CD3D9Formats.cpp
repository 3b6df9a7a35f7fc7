/*
 * Finds which YUV surface types a card can both make and convert to the desktop's format, and
 * answers from that list whether a frame type has a surface it can be drawn through.
 * UpdateFourCCList must have run first, since until then the list is empty and all types are
 * denied. Forget only clears the known flag, so a caller checks IsKnown and asks again before it
 * relies on the answers.
 */
#include "CD3D9Formats.h"

#include <algorithm>

#include "DrawGeometry.h"
#include "DrawerLog.h"
#include "PixelCopies.h"

namespace torva {

namespace {

constexpr uint32_t kFrameTypes[] = {KivFourCC("I420"), KivFourCC("YV12"), KivFourCC("YUY2"), KivFourCC("UYVY"),
                                    KivFourCC("NV12")};

}  // namespace

// A card may make surfaces that it can't convert, and name conversions from surfaces that it can't make.
void CD3D9Formats::UpdateFourCCList(IDirect3D9* direct3d, UINT adapter, D3DFORMAT display) {
    KivLogDrawer(2, "CDirect3D9ExDraw::UpdateFourCCList(), display format=", display);
    m_list.clear();
    // Set even if no type passes, so that a card without any conversion is not asked again for
    // each frame.
    m_is_known = true;
    std::vector<uint32_t> asked;
    std::string supported, conversion;
    for (const uint32_t type : kFrameTypes) {
        for (const uint32_t fourcc : GetCompatibleFourCC(type)) {
            // Frame types may share surface types. One that was refused is noted too, so the
            // driver gets each question once.
            if (std::find(asked.begin(), asked.end(), fourcc) != asked.end()) continue;
            asked.push_back(fourcc);
            const auto format = static_cast<D3DFORMAT>(fourcc);
            if (direct3d->CheckDeviceFormat(adapter, D3DDEVTYPE_HAL, display, 0, D3DRTYPE_SURFACE, format) !=
                S_OK)
                continue;
            supported += FourCCToString(fourcc) + '+';
            if (direct3d->CheckDeviceFormatConversion(adapter, D3DDEVTYPE_HAL, format, display) != S_OK)
                continue;
            conversion += FourCCToString(fourcc) + '+';
            m_list.push_back(fourcc);
        }
    }
    KivLogDrawer(2, "CDirect3D9ExDraw::UpdateFourCCList(), supported=", supported, "conversion=", conversion);
}

bool CD3D9Formats::Converts(uint32_t surface) const {
    return std::find(m_list.begin(), m_list.end(), surface) != m_list.end();
}

bool CD3D9Formats::HasSurfaceFor(uint32_t frame) const {
    const auto surfaces = GetCompatibleFourCC(frame);
    return std::any_of(surfaces.begin(), surfaces.end(), [&](uint32_t surface) { return Converts(surface); });
}

}  // namespace torva
