#pragma once

#include "CKivHeapMem.h"
#include "IKivVideoColorspaceConverterEx.h"
#include "KivPictureView.h"

struct VpPicture;

namespace torva {

// What both converters have in common: the way from samples and packs to pictures, turning, and the pixel
// framework.
class CKivSampleConverter : public IKivVideoColorspaceConverterEx {
public:
    KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) override;
    KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) override;

    // As the framework takes pictures.
    static VpPicture Describe(const KivPictureView& view);

protected:
    // Who gave the picture: some answers and log lines differ.
    enum Origin { kSample, kPack, kPlanes };

    CKivSampleConverter() = default;
    CKivSampleConverter(const CKivSampleConverter&) = delete;
    CKivSampleConverter& operator=(const CKivSampleConverter&) = delete;
    ~CKivSampleConverter() override { DestroyFramework(); }

    // The framework's answer. *framework, where wanted, gets m_pBrovVP.
    int32_t CreateFramework(kivvp::IKivVP** framework);
    void DestroyFramework();
    // One call of the framework. It turns by the angle only where both pictures are 4:2:0.
    int32_t Process(const KivPictureView& source, const KivPictureView& destination, uint32_t angle = 0);
    bool ReserveScratch(uint32_t width, uint32_t height, KivPictureView* i420);

    kivvp::IKivVP* m_pBrovVP = nullptr;  // without it nothing is converted

private:
    // Places the source in the destination and converts it.
    virtual KivResult ConvertPicture(const KivPictureView& source, const KivPictureView& destination,
                                     uint32_t offset, Origin origin) = 0;
    virtual KivResult OnTurnFailed(int32_t result, const KivPictureView& source) = 0;
    KivResult ConvertTurned(const KivPictureView& source, const KivPictureView& destination, uint32_t offset,
                            uint32_t angle);

    CKivHeapMem m_Scratch;  // the picture between two steps
};

}  // namespace torva
