#pragma once

#include "CKivDumpStream.h"
#include "CKivHWDriver.h"
#include "CKivIntelHWBase.h"
#include "IntelSettings.h"

namespace torva {

// Codes H.264 on Intel's adapters. One picture is in the driver at a time, and comes out in the same call.
class CKivIntelHWEncodeAdapter final : public CKivHWDriver {
public:
    static const Traits kTraits;

    CKivIntelHWEncodeAdapter() : CKivHWDriver(kTraits) {}
    ~CKivIntelHWEncodeAdapter() override;

private:
    KivResult Open(const KivEncodeParam& param) override;
    KivResult Apply(const KivHWSettings& settings) override;
    bool Submit(const KivHWPictureInput& input) override;
    std::optional<KivHWCodedPicture> Collect() override;

    mfxStatus Check(mfxStatus status);
    mfxStatus StartEncoder();
    mfxStatus Restart();
    bool ReserveOutput(uint64_t size);
    void DumpInput(const KivHWPictureInput& input);
    void SetPicture(const KivHWPictureInput& input);
    void OnFailure(mfxStatus status);

    CKivIntelHWBase m_session;
    IntelSettings m_settings;
    KivPictureSize m_input{};   // what comes, and
    KivPictureSize m_blocks{};  // what is coded, in whole blocks

    // What the driver reads and writes until the wait for it ends.
    struct Work {
        mfxEncodeCtrl control{};
        mfxFrameSurface1 surface{};
        KivPtr<IKivVideoSample> picture;  // whose planes the surface names
        mfxExtEncoderROI regions{};
        mfxExtBuffer* extension = &regions.Header;
        mfxBitstream bitstream{};
        std::unique_ptr<uint8_t[]> output;
    };
    std::unique_ptr<Work> m_work;         // while there is a session
    mfxSyncPoint m_sync_point = nullptr;  // the driver is at it
    bool m_regions_outdated = false;
    uint32_t m_failures = 0;  // that the device survives

    CKivDumpStream m_input_dump{KIV_DUMP_ENCODER_INPUT, {.pictures = 100}};
};

}  // namespace torva
