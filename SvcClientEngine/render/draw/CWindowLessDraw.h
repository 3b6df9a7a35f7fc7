#pragma once

#include <variant>

#include "CDraw2.h"

namespace torva {

// Drawers that paint into a host's own device context show the frame alone: no background, pictures or effects.
class CWindowLessDraw : public CDraw2<std::monostate> {
public:
    bool DrawBkgnd(HDC, const RECT*) override { return true; }
    void ReleaseFrameResources() override {}
    bool AddPicture(uint32_t, const KivDrawPicture&) override { return true; }
    void RemovePicture(uint32_t) override {}

protected:
    void TraceDraw(const char* name, const uint8_t* frame, const BITMAPINFOHEADER& description, HDC dc,
                   const RECT& source, const RECT& target) const;
};

}  // namespace torva
