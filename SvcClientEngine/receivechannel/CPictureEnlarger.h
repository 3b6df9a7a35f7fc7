#pragma once

#include <atomic>
#include <mutex>

#include "CKivDumpStream.h"
#include "CReceiveMetrics.h"
#include "IKivVideoSampleAllocator.h"
#include "KivListenSettings.h"
#include "KivPictureSize.h"
#include "KivPictureView.h"
#include "KivPtr.h"
#include "KivVideoProcess.h"
#include "cobh264.h"

namespace torva {

// Enlarges small pictures for large windows: by 2, and by 1.5 where the host wants that too. H.264 pictures are
// enlarged on their way out of the decoder, all others, and those by 1.5, behind it. The decoder's thread.
class CPictureEnlarger {
public:
    CPictureEnlarger(KivListenSettings& settings, CReceiveMetrics& metrics,
                     KivPtr<IKivVideoSampleAllocator> pool);

    void SetLibrary(IVideoProcess* library) { m_library = library; }  // null: nothing is enlarged
    // Any thread: the largest window that shows the stream; 0: none is known.
    void SetRenderSize(KivPictureSize size);
    KivPictureSize GetRenderSize() const;
    void SetBufferFill(float fill) { m_buffer_fill = fill; }  // of the receiving buffer, 0 to 1

    // A larger picture, or null.
    KivPtr<IKivVideoSample> UnifiedSuperResolution(IKivVideoSample* picture);
    // The decoder's own: the library's picture takes the place of the one in `planes`.
    KivResult ApplySuperResolutionStrategy(const CodecPictureInfo& info, uint8_t* const planes[3],
                                           uint32_t* width, uint32_t* height, VPPictureInfo* larger);
    // What the decoder found beside its next picture; stale with the one after that.
    void SetSideData(uint64_t side_data) { m_side_data = side_data; }

    enum Type : uint32_t { kNone = 0, kByTwo = 1, kByOneAndAHalf = 2 };
    uint32_t GetType() const { return m_superResolutionType; }

private:
    Type Decide(KivPictureSize picture);
    Type GetSuperResolutionTypeFromSize(KivPictureSize picture) const;
    int32_t Run(const KivPictureView& picture, VPPictureInfo& larger, uint64_t side_data = 0);
    void DumpDataSR(CKivDumpStream& stream, const char* name, const KivPictureView& picture);
    bool CheckSuperResCapabilityByReceivingBuffer() const;

    KivListenSettings& m_settings;
    CReceiveMetrics& m_metrics;
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    IVideoProcess* m_library = nullptr;
    std::mutex m_behind_mutex;  // the library enlarges one picture behind the decoder at a time
    uint64_t m_side_data = 0;
    CKivDumpStream m_input_dump{KIV_DUMP_SUPER_RESOLUTION_INPUT, {.pictures = 2}};
    CKivDumpStream m_output_dump{KIV_DUMP_SUPER_RESOLUTION_OUTPUT, {.pictures = 2}};
    std::atomic<uint64_t> m_render_size{0};  // width << 32 | height
    std::atomic<float> m_buffer_fill{0};
    std::atomic<uint32_t> m_superResolutionType{kNone};
};

}  // namespace torva
