#pragma once

#include "D3D11Objects.h"

// What a context has bound, and how it draws triangles with that.
struct D3D11Pipeline {
    static constexpr uint32_t kSlots = 4;

    KivPtr<D3D11Layout> layout;
    KivPtr<D3D11Buffer> corners;
    uint32_t stride = 0;
    uint32_t offset = 0;
    bool triangles = false;
    KivPtr<D3D11VertexProgram> vertex_program;
    KivPtr<D3D11PixelProgram> pixel_program;
    std::array<KivPtr<D3D11ShaderView>, kSlots> textures;
    std::array<KivPtr<D3D11Sampler>, kSlots> samplers;
    KivPtr<D3D11Blend> blend;
    KivPtr<D3D11TargetView> target;
    KivPtr<D3D11DepthView> depth;
    D3D11_VIEWPORT viewport{};

    // As the real one, it draws nothing while something is missing.
    void Draw(uint32_t count, uint32_t first) const;
};
