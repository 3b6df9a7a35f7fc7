#pragma once

#include <cstddef>
#include <cstdint>

struct ID3D11Device;
struct ID3D11DeviceContext;
struct ID3D11Texture2D;

namespace torva {

// What a pool makes its textures on. The pool owns both, and several threads may use the context.
struct KivGpuDevice {
    ID3D11Device* device;
    ID3D11DeviceContext* context;
};

struct KivGpuRegion {  // laid out as a D3D11_BOX
    uint32_t left;
    uint32_t top;
    uint32_t front;
    uint32_t right;
    uint32_t bottom;
    uint32_t back;
};

// Where a sample's picture is in graphics memory. The sample owns all of it.
struct KivGpuData {
    ID3D11Texture2D* texture;
    ID3D11Texture2D* staging_texture;  // the process's copy; null until the sample was mapped
    void* shared_handle;               // for other devices; null: this texture has none
    uint32_t width;                    // of the texture
    uint32_t height;
    KivGpuRegion region;  // the picture
    uint8_t dirty;        // set it to 1 after drawing on the texture: the copy is older
    uint8_t unused[7];
};
static_assert(sizeof(KivGpuData) == 64 && offsetof(KivGpuData, region) == 32 &&
              offsetof(KivGpuData, dirty) == 56);

}  // namespace torva
