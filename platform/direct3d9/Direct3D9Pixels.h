#pragma once

#include <cstdint>
#include <vector>

#include "KivScreenState.h"
#include "d3d9.h"

namespace Direct3D9 {

// The memory of a surface, in the layout of its format, which its users may see.
struct CPixels {
    CPixels(const D3DSURFACE_DESC& made_as, bool is_lockable, const void* maker);

    // As rows of 0xAARRGGBB without gaps, whatever the format is.
    std::vector<uint32_t> Read() const;
    void Write(const std::vector<uint32_t>& pixels);  // RGB formats only
    KivCanvas GetCanvas();                            // for GDI, which takes 24 and 32 bits

    KivDrawingObject counted;
    const D3DSURFACE_DESC description;
    const bool lockable;
    const void* const device;
    const uint32_t pitch;
    std::vector<uint8_t> rows;
    bool locked = false;
};

KivCanvas GetCanvas(std::vector<uint32_t>& pixels, const D3DSURFACE_DESC& description);

bool IsRgbFormat(D3DFORMAT format);
D3DFORMAT ToFormat(const std::string& letters);

}  // namespace Direct3D9
