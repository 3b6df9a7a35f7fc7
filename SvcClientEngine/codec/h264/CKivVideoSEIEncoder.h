#pragma once

#include <span>
#include <vector>

#include "CKivModuleUse.h"
#include "KivResult.h"
#include "cobh264.h"

namespace torva {

// A unit of metadata to send ahead of a coded picture.
struct KivSeiUnit {
    const uint8_t* data;
    uint32_t length;
    uint8_t valid;
};

// An encoder of the H.264 library that makes metadata units only, for streams whose pictures a hardware encoder
// codes. Belongs to that encoder's thread.
class CKivVideoSEIEncoder {
public:
    CKivVideoSEIEncoder() = default;
    CKivVideoSEIEncoder(const CKivVideoSEIEncoder&) = delete;
    CKivVideoSEIEncoder& operator=(const CKivVideoSEIEncoder&) = delete;
    virtual ~CKivVideoSEIEncoder() { Release(); }

    KivResult CreatEncodeSEI();
    KivResult UninitEncodeSEI();
    CodecEncoder* GetEncodeSEI() const { return m_pEncodeSEI; }  // null before CreatEncodeSEI

    static bool IsVclNal(std::span<const uint8_t> nal);  // without its start code
    // The library's unit is gone with its next call: the copy lives in the buffer.
    static KivSeiUnit CopySEIPayload(const CodecSeiUnit& unit, std::vector<uint8_t>& buffer);

private:
    KivResult MakeInstance();
    void Release();

    CKivModuleUse m_library{KivEncodeModule()};
    CodecEncoder* m_pEncodeSEI = nullptr;  // open whenever it exists
    BrovDestroySVCEncoderProc spfuncDestroy = nullptr;
};

}  // namespace torva
