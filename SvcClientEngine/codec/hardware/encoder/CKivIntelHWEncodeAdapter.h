#pragma once

#include "CKivDumpStream.h"
#include "CKivHWEncoder.h"
#include "CKivIntelHWBase.h"
#include "IntelSettings.h"

namespace torva {

// The H.264 encoder of Intel graphics. One picture is in the driver at a time, and comes out in the same call.
class CKivIntelHWEncodeAdapter final : public CKivHWEncoder {
public:
    CKivIntelHWEncodeAdapter();

    KivResult SetOption(uint32_t option, const void* value) override;

private:
    ~CKivIntelHWEncodeAdapter() override;
    KivResult Open(const KivEncodeParam& param) override;
    void Close() override;
    KivResult Apply(const KivHWSettings& settings) override;
    bool Submit(const KivHWPictureInput& input) override;
    std::optional<KivHWCodedPicture> Collect() override;

    mfxStatus Check(mfxStatus status);
    mfxStatus Start();
    mfxStatus Restart();
    bool ReserveOutput(uint64_t size);
    void DumpInput(const KivHWPictureInput& input);
    void SetPicture(const KivHWPictureInput& input);
    void OnFailure(mfxStatus status);

    CKivIntelHWBase m_session;
    IntelSettings m_settings;
    KivPictureSize m_input{};   // what comes, and
    KivPictureSize m_blocks{};  // what is coded, in whole blocks

    mfxEncodeCtrl m_control{};
    mfxFrameSurface1 m_surface{};
    mfxExtEncoderROI m_regions{};
    mfxExtBuffer* m_extension = &m_regions.Header;
    bool m_regions_outdated = false;

    // What the driver reads and writes until the wait for it ends.
    struct Work {
        KivPtr<IKivVideoSample> picture;
        std::unique_ptr<uint8_t[]> output;
    } m_work;
    mfxBitstream m_bitstream{};
    mfxSyncPoint m_sync_point = nullptr;  // there is work

    CKivDumpStream m_input_dump{KIV_DUMP_ENCODER_INPUT, {.pictures = 100}};
};

}  // namespace torva
