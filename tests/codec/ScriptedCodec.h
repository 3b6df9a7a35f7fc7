#pragma once

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <span>
#include <sstream>
#include <utility>
#include <vector>

#include "KivModuleHandle.h"
#include "cobh264.h"

namespace kivtest {

// An encoder of the H.264 library that codes nothing: it gives what a test wrote and tells what it was asked.
// As long as it lives, the engine finds it in place of the real one.
class ScriptedCodec final : public CodecEncoder {
public:
    ScriptedCodec() {
        const auto path =
            std::filesystem::read_symlink("/proc/self/exe").replace_filename("scripted/cobh264.dll");
        m_library = dlopen(path.c_str(), RTLD_NOW);
        *static_cast<CodecEncoder**>(dlsym(m_library, "g_encoder")) = this;
        KivSetModuleHandle(static_cast<HMODULE>(m_library));
    }
    ~ScriptedCodec() {
        EXPECT_TRUE(*static_cast<bool*>(dlsym(m_library, "g_destroyed")));
        KivSetModuleHandle(nullptr);
        dlclose(m_library);
    }

    int32_t Open(const CodecEncodeParam* opened) override {
        param = *opened;
        m_calls << "open ";
        if (m_trace && m_traceMask & 4) {
            m_trace(m_traceContext, 4, "opened");
            m_trace(nullptr, 4, "for all");
        }
        return 0;
    }
    int32_t Close() override {
        m_calls << "close ";
        return 0;
    }
    int32_t EncodePicture(const CodecSourcePicture* picture, CodecFrameBSInfo* output) override {
        m_calls << picture->width << "x" << picture->height << " ";
        output->layer_count = static_cast<int32_t>(groups.size());
        std::copy(groups.begin(), groups.end(), output->layers);
        output->frame_type = frame_type;
        return 0;
    }
    int32_t ForceIntraPicture(int32_t, int32_t layer) override {
        m_calls << "key" << layer << " ";
        return layer < param.spatial_layer_num ? 0 : CODEC_E_INVALID;
    }
    int32_t SetParam(int32_t option, const void* value) override {
        switch (option) {
            case ENCODER_OPTION_SVC_ENCODE_PARAM:
                param = *static_cast<const CodecEncodeParam*>(value);
                m_calls << "param ";
                break;
            case ENCODER_OPTION_DATA_DROPPED: {
                const auto& notice = *static_cast<const CodecDropNotice*>(value);
                Tell("dropped", {notice.delivery_flag, notice.frame_idc, notice.drop_size});
                break;
            }
            case ENCODER_OPTION_LTR_RECOVERY_REQUEST:
            case ENCODER_OPTION_LTR_MARKING_FEEDBACK: {
                const auto* const message = static_cast<const uint8_t*>(value);
                const bool request = option == ENCODER_OPTION_LTR_RECOVERY_REQUEST;
                Tell(request ? "recovery" : "marking", {message[0], message[request ? 15 : 11]});
                break;
            }
            case ENCODER_OPTION_REGIONS: {
                const auto& record = *static_cast<const CodecROIRecord*>(value);
                Tell("regions", {record.tag, record.width, record.height, record.people_focus});
                for (const CodecRect& rect : std::span(record.rects, record.count))
                    Tell("", {rect.left, rect.top, rect.width, rect.height});
                break;
            }
            case ENCODER_OPTION_IMMERSIVE_SWITCH:
                Tell("masks", {*static_cast<const uint32_t*>(value)});
                break;
            case ENCODER_OPTION_IMMERSIVE_RECORD: {
                const auto& record = *static_cast<const CodecImmersiveRecord*>(value);
                const CodecImmersivePosition& at = *record.position;
                Tell("immersive", {record.kind, at.layout, at.x, at.y, at.width, at.height, at.share_width,
                                   at.share_height});
                if (record.mask) {
                    const CodecImmersiveMask& mask = *record.mask;
                    Tell("", {mask.type, mask.extra, mask.data ? *mask.data : -1, mask.length, mask.width,
                              mask.height, mask.has_extra_values});
                }
                break;
            }
            case ENCODER_OPTION_TRACE_LEVEL:
                m_traceMask = *static_cast<const uint32_t*>(value);
                break;
            case ENCODER_OPTION_TRACE_CALLBACK:
                m_trace = *static_cast<const CodecTraceCallback*>(value);
                break;
            case ENCODER_OPTION_EXTERNAL_TRACE_SINK:
                m_traceContext = const_cast<void*>(value);
                break;
            default:
                return CODEC_E_INVALID;
        }
        return 0;
    }
    int32_t GetParam(int32_t option, void* value) override {
        switch (option) {
            case ENCODER_OPTION_STATISTICS:
                *static_cast<CodecEncoderStatistics*>(value) = statistics;
                return 0;
            case ENCODER_OPTION_LAYER_STATISTICS: {
                auto& asked = *static_cast<CodecLayerStatistics*>(value);
                const uint32_t layer = asked.spatial_id;
                asked = layer_statistics;
                asked.idr_count += layer;
                return 0;
            }
            case ENCODER_OPTION_FRAME_RATE_SUGGESTIONS:
                std::copy(std::begin(suggestions), std::end(suggestions),
                          static_cast<CodecFrameRateSuggestion*>(value));
                return 0;
            default:
                return CODEC_E_INVALID;
        }
    }

    // Since the last call, with the pictures' sizes.
    std::string TakeCalls() { return std::exchange(m_calls, {}).str(); }

    CodecEncodeParam param{};  // as it was last set
    int32_t frame_type = CODEC_FRAME_P;
    std::vector<CodecLayerBSInfo> groups;  // of each picture
    CodecEncoderStatistics statistics{};
    CodecLayerStatistics layer_statistics{};  // with the layer's number added to the first count
    CodecFrameRateSuggestion suggestions[kCodecMaxSpatialLayers]{};

private:
    void Tell(const char* name, std::initializer_list<int64_t> values) {
        m_calls << name;
        char separator = '(';
        for (const int64_t value : values) m_calls << std::exchange(separator, ' ') << value;
        m_calls << ") ";
    }

    void* m_library;
    uint32_t m_traceMask = 0;
    CodecTraceCallback m_trace = nullptr;
    void* m_traceContext = nullptr;
    std::ostringstream m_calls;
};

}  // namespace kivtest
