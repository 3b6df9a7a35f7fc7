#include "CKivVideoSEIEncoder.h"

#include <memory>

#include "KivCodecTrace.h"
#include "KivNalHeader.h"

namespace torva {
namespace {

constexpr int32_t kSeiCapacity = 57600;  // bytes of metadata that the library holds

}  // namespace

KivResult CKivVideoSEIEncoder::CreatEncodeSEI() {
    if (m_pEncodeSEI) return ZEL_S_OK;
    if (m_library.Acquire() != 0) {
        KivLog(
            0,
            " CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO],  Init module failed, g_pEncModule=NULL");
        return ZEL_E_OUTOFMEMORY;
    }
    const KivResult result = MakeInstance();
    if (result != ZEL_S_OK) Release();
    return result;
}

KivResult CKivVideoSEIEncoder::MakeInstance() {
    BrovCreateSVCEncoderProc create = nullptr;
    if (!m_library.Find(create, "BrovCreateSVCEncoder") ||
        !m_library.Find(spfuncDestroy, "BrovDestroySVCEncoder")) {
        return ZEL_E_FAIL;
    }
    KivLog(2, "CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO], query method");
    if (create(&m_pEncodeSEI) != 0) return ZEL_E_FAIL;
    if (!m_pEncodeSEI) return ZEL_E_POINTER;

    const int32_t sink_result = KivTraceCodec(*m_pEncodeSEI, nullptr).sink;
    KivLog(2, "CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO], set EncodeSEI('s trace sink, ret=",
           sink_result);
    KivLog(2,
           "CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO], set EncodeSEI('s trace level to INFO, ret=",
           sink_result);

    const auto param = std::make_unique<CodecEncodeParam>();
    param->sei_only = 1;
    param->sei_capacity = kSeiCapacity;
    if (m_pEncodeSEI->Open(param.get()) != 0) {
        KivLog(
            0,
            "CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO], Initialize m_pEncodeSEI failed sSvcParam=",
            static_cast<const void*>(param.get()), " [this=", static_cast<const void*>(this), "]");
        return ZEL_E_FAIL;
    }
    KivLog(2, "CKivVideoSEIEncoder::CreatEncodeSEI() [SEI_RECT_INFO], create encoder sei successful",
           static_cast<const void*>(m_pEncodeSEI));
    return ZEL_S_OK;
}

KivResult CKivVideoSEIEncoder::UninitEncodeSEI() {
    KivLog(2, "CKivVideoSEIEncoder::UninitEncodeSEI() [SEI_RECT_INFO] begin,m_pEncodeSEI=",
           static_cast<const void*>(m_pEncodeSEI),
           ",spfuncDestroy=", reinterpret_cast<const void*>(spfuncDestroy));
    if (m_pEncodeSEI) {
        KivLog(2, "CKivVideoSEIEncoder::UninitEncodeSEI() [SEI_RECT_INFO], release m_pEncodeSEI");
    } else {
        KivLog(1,
               "CKivVideoSEIEncoder::UninitEncodeSEI() [SEI_RECT_INFO] m_pEncodeSEI is invalid, m_pEncodeSEI=",
               static_cast<const void*>(m_pEncodeSEI));
    }
    Release();
    return ZEL_S_OK;
}

void CKivVideoSEIEncoder::Release() {
    if (m_pEncodeSEI) spfuncDestroy(std::exchange(m_pEncodeSEI, nullptr));
    spfuncDestroy = nullptr;
    m_library.Release();
}

bool CKivVideoSEIEncoder::IsVclNal(std::span<const uint8_t> nal) {
    if (nal.empty()) return false;
    const uint8_t type = GetNalUnitType(nal.data());
    return type >= 1 && type <= 5;
}

KivSeiUnit CKivVideoSEIEncoder::CopySEIPayload(const CodecSeiUnit& unit, std::vector<uint8_t>& buffer) {
    if (unit.size == 0) return {};
    buffer.assign(unit.data, unit.data + unit.size);
    return {buffer.data(), unit.size, 1};
}

}  // namespace torva
