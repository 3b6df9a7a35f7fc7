#pragma once

#include <memory>
#include <vector>

#include "CKivDriverThread.h"
#include "CKivIntelHWBase.h"
#include "KivAccessUnit.h"
#include "KivPictureView.h"

namespace torva {

// Talks to the runtime of Intel's graphics adapters for one decoder, on a thread of its own. After a failure
// nothing is decoded until the next Reset. When the device is lost, that tries another session, but not for
// ever.
class CKivIntelHWDecode final : public KivDriverWork {
public:
    ~CKivIntelHWDecode() override;

    // The owner's, between the steps
    void Append(const KivAccessUnit& unit);  // before Decode
    KivResult GetResult() const { return m_result; }
    bool IsLost() const { return m_left_ms == 0 || m_losses == kMostLosses; }      // for good
    const std::vector<KivPictureView>& GetPictures() const { return m_pictures; }  // until the next step
    bool HasMore() const { return m_has_more; }  // than there was room for: another Decode gives it
    std::vector<uint8_t> first_unit;             // that is decoded after Reset

    // The steps
    void Init();   // first of all
    void Reset();  // begins anew with the first unit's parameter sets
    void Decode();

private:
    static constexpr uint32_t kMostLosses = 3;  // each costs the memory of a decoder

    void Close();
    void LeaveAlone();
    mfxStatus CheckStep(const char* step, mfxStatus status);
    mfxStatus Open();
    mfxStatus AllocateSurfaces(const mfxFrameAllocRequest& request);
    mfxFrameSurface1* GetFreeSurface();
    mfxStatus DecodeAll();
    void OnFrameDecoded(const mfxFrameSurface1& surface);

    CKivIntelHWBase m_session;
    KivResult m_result = ZEL_S_OK;
    std::vector<KivPictureView> m_pictures;
    std::vector<const mfxFrameSurface1*> m_given;  // to the owner, with them
    bool m_has_more = false;
    uint32_t m_losses = 0;
    uint32_t m_left_ms = kKivHardwareWaitMs;  // that the runtime may be busy
    bool m_overflows = false;                 // the runtime leaves everything
    mfxVideoParam m_param{};
    mfxBitstream m_input{};  // over the work's: what the runtime hasn't taken yet
    // What the driver reads and writes until it is closed.
    struct Work {
        std::vector<uint8_t> input;
        std::vector<mfxFrameSurface1> surfaces;  // empty: not ready
        std::unique_ptr<uint8_t[]> pixels;       // of all surfaces
    } m_work;
};

}  // namespace torva
