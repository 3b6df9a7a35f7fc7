#pragma once

#include <string>
#include <vector>

#include "d3d9.h"

// What the entry points of d3d9.dll do. A device keeps the documented rules: it refuses rectangles that are
// empty or leave their surface, stretching into plain surfaces, formats that it can't convert, and to be made
// or reset on another thread than the window's. It repeats textures, gives sizes back as 0, and sends the
// window a WM_SIZE whenever it is reset. Once it was lost, removed or hung, it stays so.
IDirect3D9* KivCreateDirect3D9();
HRESULT KivCreateDirect3D9Ex(IDirect3D9Ex** object);

namespace KivTesting {

// The graphics cards, as devices made from now on know them.
struct Direct3D9Cards {
    D3DFORMAT display = D3DFMT_X8R8G8B8;
    // By their four letters: "YUY2", "NV12" ...
    std::vector<std::string> surfaces{"YV12", "NV12", "YUY2", "UYVY"};     // that can be made
    std::vector<std::string> conversions{"YV12", "NV12", "YUY2", "UYVY"};  // and turned into RGB
    bool square_textures = false;
    bool shares_resources = true;
    uint64_t driver_version = 0x0009'0012'000D'0000;  // four numbers
};
void SetDirect3D9Cards(const Direct3D9Cards& cards);

// The calls that broke a rule since it was asked last. Those that FailNext failed aren't among them.
std::vector<std::string> TakeDirect3D9Refusals();

}  // namespace KivTesting

struct KivDirect3D9Scope {
    explicit KivDirect3D9Scope(const KivTesting::Direct3D9Cards& cards = {}) {
        KivTesting::SetDirect3D9Cards(cards);
        KivTesting::TakeDirect3D9Refusals();
    }
    ~KivDirect3D9Scope() { KivTesting::SetDirect3D9Cards({}); }
};
