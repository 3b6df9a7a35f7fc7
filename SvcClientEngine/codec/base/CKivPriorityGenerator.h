#pragma once

#include <algorithm>
#include <array>

#include "CPnUnknown.h"
#include "IKivPriorityGenerator.h"
#include "KivLog.h"
#include "cobh264.h"

namespace torva {

// Ranks by spatial and temporal layer. Belongs to one encoder and its thread.
template <class... More>
class CKivPriorityGeneratorT : public CPnUnknown<IKivPriorityGenerator, More...> {
public:
    static constexpr uint32_t kHighest = 0;
    static constexpr uint32_t kLowest = 14;

    using More::GetPriority...;
    uint32_t GetPriority(uint8_t spatial_id, uint8_t temporal_id, uint8_t) override {
        const uint8_t top = m_MaxTemporalIDs[spatial_id % m_MaxTemporalIDs.size()];
        if (temporal_id > top) return kLowest + 1;
        if (temporal_id == 0) return kHighest;
        const float step = static_cast<float>(kLowest + 1 - kHighest) / static_cast<float>(top + 1);
        return std::clamp(static_cast<uint32_t>(step * temporal_id + kHighest), kHighest, kLowest);
    }

    KivResult GetTemporalLayerNum(uint32_t spatial_id, uint32_t* count) override {
        *count = 1;
        if (spatial_id > m_MaxDependencyID) {
            KivLog(0, "CKivPriorityGeneratorSVC::GetTemporalLayerNum() spatial_id is over max value",
                   ", spatial_id = ", spatial_id, ", m_MaxDependencyID = ", m_MaxDependencyID);
            return ZEL_E_INVALIDARG;
        }
        *count = m_MaxTemporalIDs[spatial_id] + 1u;
        return ZEL_S_OK;
    }

    KivResult Init(const CodecEncodeParam* param) override {
        m_MaxDependencyID = static_cast<uint8_t>(std::max(param->spatial_layer_num, 1) - 1);
        for (int32_t i = 0; i < param->spatial_layer_num; ++i) {
            // A layer at a fraction of the full frame rate lacks the upper temporal layers.
            const float ratio = param->frame_rate / param->layers[i].frame_rate;
            const int lacking = (ratio > 1.5f) + (ratio > 3.5f) + (ratio > 7.5f) + (ratio > 15.5f);
            const auto top = static_cast<uint8_t>(param->temporal_layer_num - 1 - lacking);
            m_MaxTemporalIDs[i] = std::min(top, static_cast<uint8_t>(param->temporal_layer_num));
        }
        return ZEL_S_OK;
    }

private:
    uint8_t m_MaxDependencyID = 0;
    std::array<uint8_t, 8> m_MaxTemporalIDs{};
};

using CKivPriorityGeneratorSVC = CKivPriorityGeneratorT<>;

class CKivPriorityGeneratorDS : public CKivPriorityGeneratorT<IKivPriorityGeneratorDS> {
public:
    using CKivPriorityGeneratorT::GetPriority;

    uint32_t GetPriority(const uint32_t* frame_idc) override {
        switch (*frame_idc) {
            case 0:
                return 0;
            case 4:
                return 1;
            case 8:
                return 2;
            case 16:
                return 3;
            case 17:
            case 18:
            case 19:
            case 20:
                return std::max(4u, GetPriority(0, static_cast<uint8_t>(*frame_idc - 16), 0));
            default:
                return 15;
        }
    }
};

}  // namespace torva
