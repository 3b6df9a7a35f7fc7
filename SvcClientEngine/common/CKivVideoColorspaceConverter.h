#pragma once

#include "CKivHeapMem.h"
#include "IKivVideoColorspaceConverterEx.h"
#include "KivPictureView.h"

namespace kivvp {
class IKivVP;
}

namespace torva {

// The engine's converter, on the pixel framework. Not locked: each user owns one.
//
// Which type becomes which, and how, is a table in the source file. What is not in it answers ZEL_E_NOTIMPL and
// leaves the destination alone; pictures with chroma at half size have even sides.
class CKivVideoColorspaceConverter : public IKivVideoColorspaceConverterEx {
public:
    CKivVideoColorspaceConverter() = default;
    CKivVideoColorspaceConverter(const CKivVideoColorspaceConverter&) = delete;
    CKivVideoColorspaceConverter& operator=(const CKivVideoColorspaceConverter&) = delete;
    ~CKivVideoColorspaceConverter() override { UninitVP(); }

    uint32_t Init(void** framework) override;
    KivResult ConvertPack(IKivVideoSample* destination, VideoRawDataPack* source, uint32_t offset) override;
    KivResult Convert(IKivVideoSample* source, IKivVideoSample* destination, uint32_t offset) override;

    // Types are zel::ZelVideoType. The destination has room for a picture of the source's size.
    KivResult DoConvert(uint32_t source_type, uint32_t width, uint32_t height,
                        const uint8_t* const source_planes[3], const uint32_t source_strides[3],
                        uint32_t destination_type, uint8_t* const destination_planes[3],
                        const uint32_t destination_strides[3]);

private:
    struct Target;
    static const Target kTargets[];

    void UninitVP();
    KivResult DoConvert(const KivPictureView& source, const KivPictureView& destination);
    KivResult ConvertDirect(const Target& target, const KivPictureView& source,
                            const KivPictureView& destination);
    KivResult ConvertViaI420(const Target& target, const KivPictureView& source,
                             const KivPictureView& destination);
    KivResult ConvertPlanarRGB(const KivPictureView& source, const KivPictureView& destination);
    KivResult convert2I420Rotation(const KivPictureView& source, const KivPictureView& destination,
                                   uint32_t rotation);
    bool ReserveScratch(uint32_t video_type, uint32_t width, uint32_t height, KivPictureView* picture);

    kivvp::IKivVP* m_pVP = nullptr;
    CKivHeapMem m_Scratch;  // the picture between two steps
};

}  // namespace torva
