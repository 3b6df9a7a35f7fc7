#pragma once

#include <cstddef>
#include <cstdint>

// A picture in memory of the caller's. `format` is one of the codes below; with kVpBottomUp the first row in
// memory is the bottom row of the image.
struct VpPicture {
    uint8_t* plane[3]{};
    int32_t depth = 8;
    int32_t stride[3]{};
    int32_t top = 0;
    int32_t left = 0;
    int32_t width = 0;
    int32_t height = 0;
    uint32_t format = 0;
};
static_assert(sizeof(VpPicture) == 64 && offsetof(VpPicture, stride) == 28 &&
              offsetof(VpPicture, format) == 56);

// Byte orders are memory orders.
constexpr uint32_t kVpRGB24 = 1;
constexpr uint32_t kVpRGBA32 = 2;
constexpr uint32_t kVpRGB565 = 4;
constexpr uint32_t kVpBGR24 = 5;
constexpr uint32_t kVpBGRA32 = 6;
constexpr uint32_t kVpABGR32 = 7;
constexpr uint32_t kVpARGB32 = 8;
constexpr uint32_t kVpRGBPlanar = 9;
constexpr uint32_t kVpYUY2 = 20;
constexpr uint32_t kVpYVYU = 21;
constexpr uint32_t kVpUYVY = 22;
constexpr uint32_t kVpI420 = 23;
constexpr uint32_t kVpYV12 = 24;
constexpr uint32_t kVpNV12 = 26;  // plane 2 and stride 2 repeat plane 1 and stride 1
constexpr uint32_t kVpNV21 = 29;
constexpr uint32_t kVpSemiPlanar = 30;  // U every second byte from plane 1, V every second byte from plane 2
constexpr uint32_t kVpPlane8 = 31;
constexpr uint32_t kVpBottomUp = 0x80000000;

constexpr uint8_t kVpConvertColor = 1;
constexpr uint8_t kVpDownsample = 5;
constexpr uint8_t kVpUpsample = 6;
constexpr uint8_t kVpRotate = 12;
constexpr uint8_t kVpCrop = 13;
constexpr uint8_t kVpGaussBlur = 17;
constexpr uint8_t kVpAlphaBlend = 18;

constexpr int32_t kVpOk = 0;
constexpr int32_t kVpNoCropSize = -1;
constexpr int32_t kVpInvalidArgument = -2;
constexpr int32_t kVpNotSupported = -4;

// Parameter of kVpCrop. The explicit size counts when both its sides are set, else the largest whole multiple
// of the aspect ratio that fits the reference area.
struct CropParam {
    uint32_t aspectWidth;
    uint32_t aspectHeight;
    uint32_t referenceWidth;
    uint32_t referenceHeight;
    uint32_t cropWidth;
    uint32_t cropHeight;
};
static_assert(sizeof(CropParam) == 24);

// Parameter of kVpAlphaBlend. The map holds one opacity byte per pixel, rows packed, and stays the caller's: it
// must live until Process has returned.
struct AlphaBlendParam {
    const uint8_t* map;
    uint32_t mapWidth;
    uint32_t mapHeight;
    uint32_t left;
    uint32_t top;
};
static_assert(sizeof(AlphaBlendParam) == 24);

namespace kivvp {

// Parameters by method: kVpConvertColor and kVpRotate a uint32_t angle in degrees, kVpDownsample the uint8_t
// zero-phase switch, kVpCrop a CropParam, kVpGaussBlur a float sigma, kVpAlphaBlend an AlphaBlendParam.
// The colour converter's angle holds for the next Process only, all others until they are set again.
class IKivVP {
public:
    virtual ~IKivVP() = default;
    virtual int32_t Init(uint8_t method, void* param) = 0;
    virtual int32_t Uninit(uint8_t method) = 0;
    virtual int32_t Reserved3() = 0;
    virtual int32_t Process(uint8_t method, const VpPicture* source, VpPicture* destination) = 0;
    virtual int32_t GetParam(uint8_t method, void* param) = 0;
    virtual int32_t SetParam(uint8_t method, void* param) = 0;
    virtual int32_t Reserved7() = 0;
};

}  // namespace kivvp

// What CreateVpInterface hands out when bit 15 of its flags is clear: the object and its operations as
// functions.
struct VpInterfaceTable {
    kivvp::IKivVP* object;
    int32_t (*Init)(kivvp::IKivVP*, uint8_t method, void* param);
    int32_t (*Uninit)(kivvp::IKivVP*, uint8_t method);
    int32_t (*Reserved3)(kivvp::IKivVP*);
    int32_t (*Process)(kivvp::IKivVP*, uint8_t method, const VpPicture* source, VpPicture* destination);
    int32_t (*GetParam)(kivvp::IKivVP*, uint8_t method, void* param);
    int32_t (*SetParam)(kivvp::IKivVP*, uint8_t method, void* param);
    int32_t (*Reserved7)(kivvp::IKivVP*);
};
static_assert(sizeof(VpInterfaceTable) == 64);

constexpr uint32_t kVpObjectFlags = 0x8101;

// Bit 15 of `flags` asks for the IKivVP itself, else `out` receives a VpInterfaceTable and the low bits, a
// version, must not be 0. The pointer does not tell its form: DestroyVpInterface needs the same flags.
int32_t CreateVpInterface(void** out, uint32_t flags);
int32_t DestroyVpInterface(void* handle, uint32_t flags);
