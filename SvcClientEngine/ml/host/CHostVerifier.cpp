#include "CHostVerifier.h"

#include "FileExists.h"
#include "KivLog.h"

namespace torva {

CHostVerifier::CHostVerifier() {
    m_config.SetCallId(0);
    m_config.SubscribeFeatureToggle(
        zelStore::SkipHostVerification,
        [this](const zelStore::ZelConfigEvent& event) {
            m_skip = static_cast<bool>(event.value);
            KivLog(2, "KivMLClient::verifyZmlHost, SubscribeConfig info , m_bSkipVerification=", m_skip.load());
        },
        nullptr, true);
}

bool CHostVerifier::verify(const std::string& path) const {
    if (m_skip) {
        KivLog(2, "zmlipc>>KivMLClient::verifyZmlHost, skip verification");
        return true;
    }
    if (!FileExists(path.c_str())) {
        KivLog(0, "KivMLClient::verifyZmlHost, zmlhost = ", path, " not existed!");
        return false;
    }
    const bool signature_is_valid = zel_verifyModuleSignature_s(path.c_str(), 0, true);
    if (!signature_is_valid) KivLog(0, "KivMLClient::verifyZmlHost, failed, invalid signature");
    return signature_is_valid;
}

}  // namespace torva
