#pragma once

#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "HostEncoder.h"
#include "KivEncodeParam.h"
#include "KivEncoderOption.h"

namespace kivtest {

// An encoder of the host's that codes nothing and writes down what it is told, in one text a call.
class RecordingEncoder final : public HostEncoder {
public:
    KivResult SetDataSink(IKivDataSink* to) override {
        sink = to;
        return ZEL_S_OK;
    }
    KivResult SetEncodeParam(const KivEncodeParam* param) override {
        record = *param;
        return Note("record");
    }
    KivResult GetStatistics(KivEncoderStatistics*) override { return Note("statistics"); }
    KivResult EncodeFrame(IKivVideoSample*) override {
        Note("picture");
        return result;
    }
    KivResult EncodeKeyFrame(uint32_t, int32_t layer) override {
        return Note("key frame " + std::to_string(layer));
    }
    KivResult OnLTRRecoveryRequest(const uint8_t* request) override {
        return Note("recovery " + std::to_string(request[15]));
    }
    KivResult OnLTRMarkFeedback(const uint8_t* feedback) override {
        return Note("mark " + std::to_string(feedback[11]));
    }
    KivResult SetOption(uint32_t option, const void* value) override {
        return Note(std::to_string(option) + "=" + Read(option, value));
    }
    KivResult NotifyDataDropped(uint32_t frame_idc, uint32_t priority, uint32_t size, uint32_t extra) override {
        return Note("dropped " + std::to_string(frame_idc) + " " + std::to_string(priority) + " " +
                    std::to_string(size) + " " + std::to_string(extra));
    }

    std::vector<std::string> Take() {
        const std::lock_guard guard(m_mutex);
        return std::exchange(m_notes, {});
    }

    IKivDataSink* sink = nullptr;
    KivEncodeParam record{};
    KivResult result = ZEL_S_OK;  // of each picture

private:
    static std::string Read(uint32_t option, const void* value) {
        const auto as = [=]<class T>(T number) {
            std::memcpy(&number, value, sizeof(number));
            return std::to_string(number);
        };
        switch (option) {
            case ENCODER_CONFIG_VIDEO_STRATEGY: {
                const auto& strategy = *static_cast<const KivVideoStrategy*>(value);
                return std::to_string(strategy.id) + ":" + std::to_string(strategy.value);
            }
            case ENCODER_CONFIG_IDENTITY:
                return as(uint64_t{});
            case ENCDOER_CONFIG_MULTI_THREAD:
                return as(uint16_t{});
            case ENCODER_CONFIG_SOURCE_INFO:
            case ENCODER_CONFIG_AS_STRATEGY:
            case ENCDOER_CONFIG_TEMPORAL_LAYER_NUM:
            case ENCODER_CONFIG_AV1_ENCODER_SPEED:
            case ENCODER_CONFIG_IMMERSIVE_SWITCH:
                return as(int32_t{});
            default:
                return as(uint8_t{});
        }
    }
    KivResult Note(std::string note) {
        const std::lock_guard guard(m_mutex);
        m_notes.push_back(std::move(note));
        return ZEL_S_OK;
    }

    std::mutex m_mutex;
    std::vector<std::string> m_notes;
};

}  // namespace kivtest
