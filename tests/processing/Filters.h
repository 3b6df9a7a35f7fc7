#pragma once

#include <atomic>

#include "IKivPortraitFilter.h"
#include "IKivVideoGestureFilter.h"
#include "ProcessingHost.h"

// A host's filters and background object, as they may behave.
namespace kivtest {

class TestPortraitFilter final : public CPnUnknown<IKivPortraitFilter>, public CallNotes {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    // Hands on what the pipeline gave, on the same thread.
    KivResult DeliverImage(IKivVideoSample* sample) override {
        IKivBgSubSink* const to = sink;
        ++pictures;
        return to ? to->Process(sample) : ZEL_E_FAIL;
    }
    KivResult Init(uint8_t) override { return ZEL_S_OK; }
    KivResult SetFenwaFilterSink(IKivFenwaFilterSink*) override { return ZEL_S_OK; }
    KivResult SetBgImg(KivVideoFormatEx*, const void*, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult SetBlurSigma(float, float) override { return ZEL_S_OK; }
    KivResult Reserved7() override { return ZEL_S_OK; }
    KivResult StopQueue() override { return ZEL_S_OK; }
    KivResult GetParams(uint32_t, void*, uint32_t) override { return ZEL_E_INVALIDARG; }
    KivResult SetOption(uint32_t id, const void* value, uint32_t size) override {
        Note(std::to_string(id) + "=" + std::to_string(size == 1 ? *static_cast<const uint8_t*>(value) : -1));
        return answer;
    }
    KivResult GetMask(const uint8_t** mask, uint32_t* width, uint32_t* height) override {
        static constexpr uint8_t kMask[] = {0, 1, 2, 3, 4, 5, 6, 7};
        *mask = kMask;
        *width = 1;
        *height = 8;
        return ZEL_S_OK;
    }
    KivResult AttachMask(IKivVideoSample* sample) override {
        const uint8_t* mask = nullptr;
        uint32_t width = 0, height = 0;
        GetMask(&mask, &width, &height);
        return sample->SaveMask(mask, static_cast<int32_t>(width), static_cast<int32_t>(height));
    }
    KivResult SetBgSubSink(IKivBgSubSink* back) override {
        sink = back;
        return ZEL_S_OK;
    }
    KivResult SetMLEngineSink(IKivMLEngineSink*) override { return ZEL_S_OK; }
    KivResult SetReportAllGestures(bool) override { return ZEL_S_OK; }
    KivResult SetSyncProcess(uint8_t) override { return ZEL_S_OK; }
    KivResult SetBypassInferFilter(uint8_t) override { return ZEL_S_OK; }

    std::atomic<IKivBgSubSink*> sink{nullptr};
    std::atomic<int> pictures{0};
    KivResult answer = ZEL_S_OK;
};

class TestGestureFilter final : public CPnUnknown<IKivVideoGestureFilter> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        video_type = format.video_type;
        return ZEL_S_OK;
    }
    KivResult InitConverter() override { return ZEL_S_OK; }
    KivResult SetGestureSink(IKivGestureSink*) override { return ZEL_S_OK; }
    KivResult SetOption(int32_t, const void*, int32_t) override { return ZEL_S_OK; }
    KivResult SetStatSink(IKivGestureStatSink*) override { return ZEL_S_OK; }
    KivResult setReportAllGestures(bool) override { return ZEL_S_OK; }

    std::atomic<uint32_t> video_type{0};
};

// Hands back whatever its owner delivers, also after the end of its pipeline.
class TestBackground final : public CPnUnknown<IKivBgSub> {
public:
    KivResult Init(IKivBgSubSink* sink, IKivVideoSampleAllocator* pool) override {
        m_sink = sink;
        return pool ? ZEL_S_OK : ZEL_E_INVALIDARG;
    }
    KivResult Deliver(IKivVideoSample* sample) {
        IKivBgSubSink* const sink = m_sink;
        return sink ? sink->Process(sample) : ZEL_E_FAIL;
    }

private:
    std::atomic<IKivBgSubSink*> m_sink{nullptr};
};

}  // namespace kivtest
