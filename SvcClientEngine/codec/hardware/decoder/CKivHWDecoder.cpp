#include "CKivHWDecoder.h"

#include <utility>

#include "KoTime.h"

namespace torva {

std::shared_ptr<IKivHWDecoder> CKivHWDecoder::Create(IKivHWDecoderSink& sink) {
    const std::shared_ptr<const CKivMfxRuntime> runtime = CKivMfxRuntime::Get();
    if (!runtime || runtime->IsLost()) return nullptr;
    const std::shared_ptr<CKivHWDecoder> decoder(
        new CKivHWDecoder(sink, runtime, std::make_unique<CKivIntelHWDecode>()));
    return decoder->m_thread && decoder->Run(&CKivIntelHWDecode::Init) == ZEL_S_OK ? decoder : nullptr;
}

CKivHWDecoder::CKivHWDecoder(IKivHWDecoderSink& sink, std::shared_ptr<const CKivMfxRuntime> runtime,
                             std::unique_ptr<CKivIntelHWDecode> driver)
    : m_sink(sink), m_runtime(std::move(runtime)), m_driver(*driver), m_thread(std::move(driver)) {}

KivResult CKivHWDecoder::Run(void (CKivIntelHWDecode::*step)(), uint32_t limit_ms) {
    if (m_thread.Run(step, limit_ms) && !m_driver.IsLost()) return m_driver.GetResult();
    m_runtime->SetLost();
    return ZEL_E_FAIL;
}

KivResult CKivHWDecoder::Reset(const KivAccessUnit& unit) {
    if (IsLost()) return ZEL_E_FAIL;
    m_driver.first_unit.assign(unit.bytes.begin(), unit.bytes.end());
    return Run(&CKivIntelHWDecode::Reset);
}

KivResult CKivHWDecoder::DecodeFrame(const KivAccessUnit& unit) {
    if (IsLost()) return ZEL_E_FAIL;
    m_driver.Append(unit);
    uint32_t left_ms = kKivHardwareWaitMs;  // for all of its pictures
    do {
        const uint64_t begin = KivNowMs();
        const KivResult result = Run(&CKivIntelHWDecode::Decode, left_ms);
        if (result != ZEL_S_OK) return result;
        const uint64_t spent = KivNowMs() - begin;
        if (spent <= left_ms) left_ms -= static_cast<uint32_t>(spent);  // else the machine has slept
        for (const KivPictureView& picture : m_driver.GetPictures()) m_sink.OnDecoded(picture, unit.time_stamp);
    } while (m_driver.HasMore());
    return ZEL_S_OK;
}

}  // namespace torva
