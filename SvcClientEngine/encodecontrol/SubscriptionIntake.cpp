#include <algorithm>

#include "EncodeControlTrace.h"
#include "EncodeLimits.h"
#include "H264Levels.h"
#include "KivSourceInfo.h"
#include "Subscriptions.h"

namespace torva {

namespace {

constexpr uint32_t kMaxAV1Profile = 2;
constexpr uint32_t kMaxAV1Level = 23;

KivResult Refuse(const char* what, const char* name, uint32_t value) {
    KivLog(1, kLogHead, "xValidateEncoderCapability()                        ", "cannot find the stated ", what,
           ", expected invalid setting, clear all settings!", ", ", name, " = ", value);
    return ZEL_E_FAIL;
}

KivResult xValidateEncoderCapability(KivVideoEncCapability& offered) {
    if (!IsH264Profile(ProfileIdc(offered.uProfileLevelID))) {
        return Refuse("c_uProfileIdc in H264", "c_uProfileIdc", ProfileIdc(offered.uProfileLevelID));
    }
    if (!FindH264Level(LevelIdc(offered.uProfileLevelID))) {
        return Refuse("c_uLevelIdc in H264", "c_uLevelIdc", LevelIdc(offered.uProfileLevelID));
    }
    if (offered.uMaxFPS > 30) {
        offered.uMaxFPS = 30;
        KivLog(1, kLogHead, "xValidateEncoderCapability() MaxFps = ", offered.uMaxFPS,
               ", maximum 30 are expected not greater than 30, override to 30!");
    }
    if (offered.maxPicSize == 0) return ZEL_S_OK;
    if (offered.profile > kMaxAV1Profile) {
        return Refuse("profile in AV1", "profile", offered.profile);
    }
    if (offered.level > kMaxAV1Level) {
        return Refuse("level in AV1", "level", offered.level);
    }
    return ZEL_S_OK;
}

void CopyH264Limits(const KivVideoEncCapability& offered, const KivVideoEncCapability& maximum,
                    KivVideoEncCapability& taken) {
    taken.uProfileLevelID = offered.uProfileLevelID;
    taken.uMaxBitRate = offered.uMaxBitRate;
    taken.uMaxDPB = offered.uMaxDPB;
    taken.uMaxFPS = offered.uMaxFPS;
    taken.uMaxFS = offered.uMaxFS;
    taken.uMaxMBPS = offered.uMaxMBPS;
    taken.uMaxNalUnitSize = offered.uMaxNalUnitSize;
    taken.uMaxNumRef = offered.uMaxNumRef;
    if (offered.uProfileLevelID == 0 || offered.uProfileLevelID != maximum.uProfileLevelID) return;
    taken.uMaxBitRate = Stricter(taken.uMaxBitRate, maximum.uMaxBitRate);
    taken.uMaxMBPS = Stricter(taken.uMaxMBPS, maximum.uMaxMBPS);
    taken.uMaxFPS = Stricter(taken.uMaxFPS, maximum.uMaxFPS);
    taken.uMaxFS = Stricter(taken.uMaxFS, maximum.uMaxFS);
    if (taken.uMaxDPB == 0) taken.uMaxDPB = maximum.uMaxDPB;
}

void CopySize(const KivVideoEncCapability& offered, const KivVideoEncCapability& maximum,
              KivVideoEncCapability& taken) {
    taken.uMaxWidth = offered.uMaxWidth;
    taken.uMaxHeight = offered.uMaxHeight;
    // Limits are kept as those of a landscape picture.
    if (taken.uMaxHeight != 0 && taken.uMaxWidth != 0 && taken.uMaxHeight > taken.uMaxWidth) {
        std::swap(taken.uMaxWidth, taken.uMaxHeight);
    }
    if (taken.uMaxWidth == 0) taken.uMaxWidth = maximum.uMaxWidth;
    if (taken.uMaxHeight == 0) taken.uMaxHeight = maximum.uMaxHeight;
}

void CopyAV1Limits(const KivVideoEncCapability& offered, const KivVideoEncCapability& maximum,
                   KivVideoEncCapability& taken) {
    if (offered.maxPicSize == 0) return;
    taken.tier = offered.tier;
    taken.profile = offered.profile;
    taken.level = offered.level;
    taken.maxHSize = offered.maxHSize;
    taken.maxVSize = offered.maxVSize;
    taken.maxPicSize = Stricter(offered.maxPicSize, maximum.maxPicSize);
    taken.MaxDecodeRate = Stricter(offered.MaxDecodeRate, maximum.MaxDecodeRate);
}

KivVideoEncCapability Take(const KivVideoEncCapability& offered, const KivVideoEncCapability& maximum) {
    KivVideoEncCapability taken{};
    taken.uNumVids = std::min(offered.uNumVids, kMaxCapabilityVids);
    std::copy_n(offered.aVids, taken.uNumVids, taken.aVids);
    CopyH264Limits(offered, maximum, taken);
    CopySize(offered, maximum, taken);
    CopyAV1Limits(offered, maximum, taken);
    return taken;
}

void FillFromLevel(KivVideoEncCapability& taken) {
    const H264Level* level = FindH264Level(LevelIdc(taken.uProfileLevelID));
    if (!level) return;
    if (taken.uMaxMBPS == 0) taken.uMaxMBPS = level->macroblocks_per_second;
    if (taken.uMaxFS == 0) taken.uMaxFS = level->frame_size;
    if (taken.uMaxDPB == 0) taken.uMaxDPB = level->decoded_pictures * 3 / 8;
}

// What a shared screen goes by: the largest subscription, but in profiles that everybody decodes.
void SaveForShare(std::span<const KivVideoEncCapability> streams, Subscriptions& subscriptions) {
    KivVideoEncCapability& saved = subscriptions.SavedScrForDS;
    saved = *std::ranges::max_element(streams, {}, &KivVideoEncCapability::uMaxFS);
    if (!AllTakeAV1(streams)) saved.maxPicSize = 0;
    const uint32_t level = LevelIdc(saved.uProfileLevelID);
    for (const KivVideoEncCapability& stream : streams) {
        saved.uProfileLevelID = Stricter(saved.uProfileLevelID, stream.uProfileLevelID);
        saved.profile = std::min(saved.profile, stream.profile);
    }
    saved.uProfileLevelID = (saved.uProfileLevelID & ~0xFFu) | level;
}

}  // namespace

KivResult TakeSubscriptions(int32_t source_type, KivSubscribedStreams& offered, Subscriptions& subscriptions) {
    if (offered.uNumStreams > kMaxSubscribedStreams) return ZEL_E_PLATFORM;

    const bool validated = source_type == KIV_SOURCE_VIDEO || source_type == KIV_SOURCE_SHARE_HIGH_FPS;
    KivSubscribedStreams taken{};
    for (KivVideoEncCapability& entry : std::span(offered.stStream, offered.uNumStreams)) {
        entry.bAccepted = !validated || xValidateEncoderCapability(entry) == ZEL_S_OK;
        if (!entry.bAccepted) continue;
        KivVideoEncCapability& stream = taken.stStream[taken.uNumStreams++];
        stream = Take(entry, subscriptions.m_sVideoMaxEncCapability);
        FillFromLevel(stream);
        TraceTakenSubscription(source_type, stream);
        if (stream.uNumVids == 0)
            KivLog(1, kLogHead, "SetOption() a subscription without VIDs gets no pictures!");
    }
    KivLog(2, kLogHead, "SetOption()", ", ENCODECONTROL_SUB_MULTI_STREAM ",
           ", Number of Subscribed Streams = ", taken.uNumStreams);
    if (taken.uNumStreams == 0) return ZEL_E_FAIL;

    if (taken != subscriptions.taken) subscriptions.m_nReportedDownlink = {};
    subscriptions.taken = taken;
    subscriptions.m_sSubscribedStreams = taken;
    SaveForShare({taken.stStream, taken.uNumStreams}, subscriptions);
    subscriptions.m_bSubscriptionReady = true;
    return ZEL_S_OK;
}

}  // namespace torva
