#include "CWindowLessDraw.h"

#include "KivLog.h"

namespace torva {

void CWindowLessDraw::TraceDraw(const char* name, const uint8_t* frame, const BITMAPINFOHEADER& description,
                                HDC dc, const RECT& source, const RECT& target) const {
    KivLogThis(2, name, "::Draw hDrawToDC = ", static_cast<const void*>(dc), ", rcSource = [", source.left,
               ", ", source.right, ", ", source.top, ", ", source.bottom, "], rcTarget = [", target.left, ", ",
               target.right, ", ", target.top, ", ", target.bottom, "], pbmi = [", description.biWidth, ", ",
               description.biHeight, ", ", description.biCompression,
               "], pImage = ", static_cast<const void*>(frame));
}

}  // namespace torva
