#pragma once

#include "CKivSampleConverter.h"
#include "KivVideoProcess.h"

namespace torva {

// The converter over the video-processing library, which decides what becomes what.
class CKivVideoColorspaceConverterNew : public CKivSampleConverter {
public:
    ~CKivVideoColorspaceConverterNew() override { UninitVP(); }

    uint32_t Init(kivvp::IKivVP** framework) override;

private:
    void UninitVP();
    KivResult ConvertPicture(const KivPictureView& source, const KivPictureView& destination, uint32_t offset,
                             Origin origin) override;
    KivResult OnTurnFailed(int32_t result, const KivPictureView& source) override;

    KivVideoProcessPtr m_pVideoProcess;
};

}  // namespace torva
