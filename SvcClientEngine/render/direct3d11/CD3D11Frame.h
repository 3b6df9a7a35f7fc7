#pragma once

#include <vector>

#include "CD3D11Programs.h"

namespace torva {

// The video: the newest frame in textures of its own type, and the quad that carries it.
class CD3D11Frame {
public:
    CD3D11Frame(const CD3D11Log& log, const CD3D11Programs& programs) : m_log(log), m_programs(programs) {}

    // False: the device can't take such a frame.
    bool Take(ID3D11Device& device, ID3D11DeviceContext& context, const uint8_t* frame,
              const BITMAPINFOHEADER& description, uint32_t pitch);
    bool IsThere() const { return m_ready; }
    void Expire() { m_ready = false; }  // a newer one came that wasn't drawn
    void Release();

    uint32_t GetFourCC() const { return m_fourcc; }  // as it lies in the textures
    // `part` of the frame, in its own pixels; null: all of it.
    bool Draw(ID3D11Device& device, ID3D11DeviceContext& context, const RECT* part, const RECT& place,
              uint32_t effects);

private:
    struct Type;
    struct Plane {
        KivPtr<ID3D11Texture2D> texture;  // none: it lies with the plane before
        KivPtr<ID3D11ShaderResourceView> view;
    };

    static const Type* FindType(uint32_t fourcc);
    void CheckFrame(uint32_t fourcc, uint32_t width, uint32_t height);
    bool CreateTextures(ID3D11Device& device, const Type& type);
    bool CreateImageTexture(ID3D11Device& device, const Type& type, uint32_t index);

    const CD3D11Log& m_log;
    const CD3D11Programs& m_programs;
    uint32_t m_fourcc = 0;
    uint32_t m_width = 0;
    uint32_t m_height = 0;
    std::array<Plane, 3> m_planes;
    bool m_ready = false;  // the textures hold a frame
    KivPtr<ID3D11Buffer> m_quad;
    KivTextureEdges m_quadEdges;
    std::vector<uint8_t> m_expanded;  // a frame of 24 bits, with 32
};

}  // namespace torva
