#pragma once

#include "CKivVideoColorspaceConverter.h"
#include "DeliveredPicture.h"
#include "IKivVideoSampleAllocator.h"

namespace torva {

// The picture that a renderer shows, its rows one after the other. That is the producer's own sample if its
// rows lie so, else a copy from a small pool of the frame's. Turned pictures, and those that a drawer refuses,
// become another type there.
class CKivKeptFrame {
public:
    bool Init(kivvp::IKivVP** framework) { return m_converter.Init(framework) != 0; }

    // Takes the place of the picture before, also when it fails: then there is none to draw, and GetResult says
    // why.
    KivResult Keep(IKivVideoSample* sample, const DeliveredPicture& picture);
    void Clear();  // and give all memory back

    bool IsEmpty() const { return m_is_empty; }
    KivResult GetResult() const { return m_result; }

    const KivPictureView& GetPicture() const { return m_picture; }
    bool HasAlpha() const { return KivGetVideoType(m_picture.video_type).planes[0].bytes == 4; }
    KivPtr<IKivVideoSample> GetMemory() const { return m_memory; }  // keeps the picture's bytes as they are
    // Graphics hardware takes YUV pictures whose widths are multiples of 16. The rest isn't shown, also once
    // the picture is of another type.
    uint32_t GetShownWidth() const { return m_shown_width; }
    // The type that the picture had before its alpha was dropped.
    uint32_t GetReportedType() const { return m_reported_type; }

    KivResult ConvertToBGR24();
    KivResult DropAlpha();  // 32 bits become 24

private:
    void Drop();
    KivResult Take(IKivVideoSample* sample, const DeliveredPicture& picture);
    KivResult Turn(const DeliveredPicture& picture);
    KivResult ConvertTo(uint32_t video_type, const char* first_type);
    KivPtr<IKivVideoSample> GetSample(uint32_t video_type, uint32_t width, uint32_t height);
    void Use(KivPtr<IKivVideoSample> memory, const KivPictureView& picture);

    KivPtr<IKivVideoSampleAllocator> m_pool;  // made when it is needed
    CKivVideoColorspaceConverter m_converter;

    bool m_is_empty = true;
    KivResult m_result = ZEL_S_OK;
    KivPtr<IKivVideoSample> m_memory;
    KivPictureView m_picture;
    uint32_t m_shown_width = 0;
    uint32_t m_reported_type = 0;
};

}  // namespace torva
