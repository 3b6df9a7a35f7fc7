#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "CEncodedOutput.h"
#include "IKivEngine.h"
#include "IKivMultiVideoProcessing.h"
#include "IKivVideoListenChannel.h"
#include "IKivVideoSampleAllocator.h"
#include "IKivVideoSourceChannel.h"
#include "KivTranscoderParam.h"
#include "KivTranscoderTools.h"

namespace torva {

// The types of input streams: single pictures, also those in image files, and encoded units. Others are
// unknown.
constexpr bool IsPictureType(uint32_t type) {
    return (type >= zel::ZelI420 && type <= zel::ZelMJPG) || type == zel::ZelEncodedPicture;
}
constexpr bool IsEncodedType(uint32_t type) {
    return type >= zel::ZelEncodedStream && type <= zel::ZelRelayedUnit;
}

struct KivTranscoderSettings {
    bool hardware = false;
    uint16_t encoder_threads = 1;

    uint32_t VideoType() const { return hardware ? zel::ZelNV12 : zel::ZelI420; }
};

// What a transcoder is from Init to Uninit: receive channels, whose pictures go into a composite, whose
// pictures go to a send channel. Whoever calls shares it, so that the host may end the transcoder in any call
// that it gets: all goes when the last call has returned, the channels before their engine.
class CTranscoderRun {
public:
    // `name` is the transcoder as log lines know it.
    CTranscoderRun(const void* name, const KivTranscoderParam& param);
    ~CTranscoderRun();
    CTranscoderRun(const CTranscoderRun&) = delete;
    CTranscoderRun& operator=(const CTranscoderRun&) = delete;

    KivResult Start(const KivTranscoderTools& tools, const KivTranscoderSettings& settings,
                    IKivTranscoderSink* sink);
    void End() { m_output->SetSink(nullptr); }  // the host hears no more of it

    KivResult SetHardware(const KivTranscoderSettings& settings);
    KivResult SetEncoderThreads(uint16_t threads);
    KivResult AddInputStream(uint32_t stream_id, uint32_t type);
    KivResult RemoveInputStream(uint32_t stream_id);
    KivResult TakeUnit(uint32_t stream_id, const KivVideoFormat& format, const uint8_t* data, uint32_t length,
                       uint32_t flags);
    KivResult TakePicture(uint32_t stream_id, const KivVideoFormat& format, const uint8_t* data,
                          uint32_t length);
    void ForceKeyFrame();
    KivResult Process(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count);
    CEncodedOutput& Output() { return *m_output; }

private:
    class CRelayedUnits;
    struct Stream {
        KivPtr<IKivVideoDeliverer> deliverer;    // into the composite
        KivPtr<IKivVideoListenChannel> channel;  // of encoded ones
    };

    KivResult StartSending(const KivTranscoderSettings& settings);
    KivCompositeParam MakeCompositeParam(const KivTranscoderSettings& settings) const;
    KivResult CreateChannel(uint32_t stream_id, IKivVideoDeliverer* deliverer,
                            KivPtr<IKivVideoListenChannel>* out);
    Stream Find(uint32_t stream_id);

    const void* const m_name;
    const KivTranscoderParam m_param;
    const KivPtr<CEncodedOutput> m_output;
    const std::unique_ptr<CRelayedUnits> m_relayed;
    KivPtr<IKivVideoSampleAllocator> m_pool;
    KivPtr<IKivEngine> m_engine;  // before its channels: they are released once each
    KivPtr<IKivVideoSourceChannel> m_sender;
    KivPtr<IKivMultiVideoProcessing> m_composite;
    uint32_t m_video_type = zel::ZelI420;  // of what channels decode; settings and new streams take turns
    std::mutex m_mutex;                    // guards the streams; a leaf
    std::map<uint32_t, Stream> m_streams;
};

}  // namespace torva
