#pragma once

#include "CD3D11Programs.h"
#include "CDraw.h"
#include "HostBitmap.h"

namespace torva {

// What becomes of a picture on the device.
struct CD3D11Picture {
    KivPtr<ID3D11ShaderResourceView> view;
    int32_t width = 0;
    int32_t height = 0;
    bool refused = false;  // it has a colour key, which isn't drawn
};

// Pictures over the video. The alpha of those that have one says how much of the video shows.
class CD3D11Pictures {
public:
    CD3D11Pictures(const CD3D11Log& log, const CD3D11Programs& programs) : m_log(log), m_programs(programs) {}

    void Drop() { m_blending.Reset(); }

    void Begin(ID3D11Device& device, ID3D11DeviceContext& context);
    // False: it wasn't drawn.
    bool Draw(ID3D11Device& device, ID3D11DeviceContext& context, const RECT& area,
              const KivDrawPicture& description, CD3D11Picture& picture) const;
    static void End(ID3D11DeviceContext& context);  // frames aren't blended

private:
    bool CreateTextureFromBitmap(ID3D11Device& device, const KivDrawPicture& description,
                                 CD3D11Picture& picture) const;
    KivPtr<ID3D11ShaderResourceView> CreateTexture(ID3D11Device& device, const KivBitmapBits& bits) const;

    const CD3D11Log& m_log;
    const CD3D11Programs& m_programs;
    KivPtr<ID3D11BlendState> m_blending;
};

}  // namespace torva
