#pragma once

#include <cstdint>
#include <vector>

#include "KivScreenState.h"
#include "d3d9.h"

namespace Direct3D9 {

// The memory of a surface, in the layout of its format, which its users may see.
struct CPixels {
    CPixels(const D3DSURFACE_DESC& made_as, bool is_lockable, const void* maker);

    KivCanvas GetCanvas();  // for GDI, which takes 24 and 32 bits

    KivDrawingObject counted;
    const D3DSURFACE_DESC description;
    const bool lockable;
    const void* const device;
    const uint32_t pitch;
    std::vector<uint8_t> rows;
    std::vector<uint32_t> argb;  // room for CArgbPixels, which is needed for each picture
    bool locked = false;
};

// A surface's pixels as rows of 0xAARRGGBB: in its own memory where they lie there like that, else as a copy.
class CArgbPixels {
public:
    explicit CArgbPixels(CPixels& pixels);
    const KivCanvas& GetCanvas() const { return m_canvas; }
    void Keep() const;  // what was drawn on them; RGB formats only

private:
    void Read();

    CPixels& m_pixels;
    KivCanvas m_canvas;
};

bool IsRgbFormat(D3DFORMAT format);
D3DFORMAT ToFormat(const std::string& letters);

}  // namespace Direct3D9
