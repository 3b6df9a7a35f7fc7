#include "CKivAV1ParamTranslator.h"

#include <algorithm>

#include "KivTurnStreams.h"

namespace torva {
namespace {

constexpr int32_t kUsualBaseShare = 7;  // tenths of the bit rate for the lower temporal layer

bool IsShared(int32_t source_type) {
    return source_type == KIV_SOURCE_SHARE || source_type == KIV_SOURCE_SHARE_HIGH_FPS;
}

// A full sending buffer lowers the target, other limits the maximum. 0 is no limit.
int32_t GetBitrate(const KivEncodeParam& record) {
    const int32_t target = std::max(record.max_target_bitrate[0], 0);
    const int32_t maximum = std::max(record.max_bitrate[0], 0);
    return target == 0 || maximum == 0 ? std::max(target, maximum) : std::min(target, maximum);
}

}  // namespace

void CKivAV1ParamTranslator::SetRecord(const KivEncodeParam& record) {
    m_Record = record;
    m_Record.vids[0].nNumVids = std::min<uint8_t>(record.vids[0].nNumVids, kMaxStreamVids);
    m_Fitted = m_Record;
    m_bitrate = GetBitrate(m_Record);
}

void CKivAV1ParamTranslator::Translate(const KivAV1Source& source, const KivAV1Options& options,
                                       const KivVideoStrategies& strategies, AV1ParamBlock& params) {
    const int32_t source_type = options.m_SourceInfo.nType;
    m_Fitted = m_Record;
    KivTurnStreams(m_Fitted, {source.width, source.height});

    const bool sharp = IsShared(source_type) || source_type == KIV_SOURCE_AVATAR;
    params.content_detection_level = sharp ? 3 : 0;
    params.content_setting = sharp ? 1 : 0;
    params.tier = m_Fitted.uTier[0];
    params.profile = m_Fitted.uProfile[0];
    params.level = m_Fitted.uLevel[0];
    params.num_sl = 1;
    params.num_tl = source_type == KIV_SOURCE_SHARE ? 1 : 2;
    params.speed_setting = GetSpeedSetting(options);

    int32_t base_share = kUsualBaseShare;
    bool sharing_strategy = false;
    for (const KivVideoStrategy& strategy : strategies) {
        if (strategy.id == 0) break;
        if (strategy.id == KIV_STRATEGY_SHARE_QUALITY && strategy.value == KIV_SHARE_HIGH_FIDELITY)
            sharing_strategy = source_type == KIV_SOURCE_SHARE;
        if (strategy.id == KIV_STRATEGY_BASE_LAYER_SHARE)
            base_share = static_cast<int32_t>(std::min(strategy.value, 10u));
    }
    SetSourceValues(source_type, sharing_strategy, params);

    params.target_bitrate[0] = Bitrate();
    if (params.num_tl == 2) {
        params.target_bitrate[1] = static_cast<uint32_t>(int64_t{10 - base_share} * m_bitrate / 10);
        params.target_bitrate[0] -= params.target_bitrate[1];
    }
}

uint32_t CKivAV1ParamTranslator::GetSpeedSetting(const KivAV1Options& options) const {
    if (options.m_nAv1EncoderSpeed != -1) return static_cast<uint32_t>(options.m_nAv1EncoderSpeed);
    const int32_t source_type = options.m_SourceInfo.nType;
    if (source_type == KIV_SOURCE_AVATAR) return 3;
    if (!IsShared(source_type)) return 5;
    const int32_t speed = m_Record.nAV1Speed < 1 ? 5 : std::clamp(m_Record.nAV1Speed, 3, 5);
    if (m_bitrate >= 1250000) return static_cast<uint32_t>(speed);
    return m_bitrate <= 500000 ? 3u : static_cast<uint32_t>(std::max(speed - 1, 3));
}

void CKivAV1ParamTranslator::SetSourceValues(int32_t source_type, bool sharing_strategy,
                                             AV1ParamBlock& params) const {
    if (source_type == KIV_SOURCE_SHARE_HIGH_FPS) {
        params.value_b = static_cast<uint32_t>(41 - (m_bitrate - 1000000) / 300000);
        if (m_bitrate > 2500000) {
            params.value_a = params.value_c = 8;
            params.value_b = 34;
        }
    } else if (source_type == KIV_SOURCE_SHARE) {
        if (sharing_strategy) params.value_a = params.value_c = 8;
    } else if (source_type == KIV_SOURCE_VIDEO) {
        const bool small = uint64_t{m_Fitted.encode_width[0]} * m_Fitted.encode_height[0] < 1280 * 720;
        params.value_a = m_bitrate > 2500000 || small ? 9 : 15;
        params.value_b = 35;
    }
}

}  // namespace torva
