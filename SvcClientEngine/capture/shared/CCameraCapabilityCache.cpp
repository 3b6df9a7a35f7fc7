#include "CCameraCapabilityCache.h"

#include "KivLasting.h"
#include "KivLog.h"

namespace torva {

CCameraCapabilityCache& CCameraCapabilityCache::GetInstance() {
    static KivLasting<CCameraCapabilityCache> cache("CCameraCapabilityCache");
    return *cache;
}

CCameraCapabilityCache& CCameraCapabilityCache::GetMediaFoundationInstance() {
    static KivLasting<CCameraCapabilityCache> cache("CCameraCapabilityMFCache");
    return *cache;
}

bool CCameraCapabilityCache::getCapability(const KivWString& key, KivCameraCapabilities* capabilities) const {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(key);
    if (entry == m_entries.end()) {
        KivLog(2, m_name, "::getCapability(), get failed. not found the record in cache!");
        return false;
    }
    *capabilities = entry->second.capabilities;
    return true;
}

void CCameraCapabilityCache::setCapability(const KivWString& key, const KivCameraCapabilities& capabilities,
                                           bool kept_by_host) {
    std::lock_guard lock(m_mutex);
    const bool added = m_entries.insert_or_assign(key, Entry{capabilities, kept_by_host}).second;
    KivLog(2, m_name, "::setCapability(), ",
           added ? "record has be storage in cache!" : "update record in cache!");
}

bool CCameraCapabilityCache::getCacheFlag(const KivWString& key, bool* flag) const {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(key);
    if (entry == m_entries.end()) {
        KivLog(2, m_name, "::getCacheFlag(), get failed. not found the record in cache!");
        return false;
    }
    *flag = entry->second.kept_by_host;
    return true;
}

void CCameraCapabilityCache::setCacheFlag(const KivWString& key, bool flag) {
    std::lock_guard lock(m_mutex);
    const auto entry = m_entries.find(key);
    if (entry == m_entries.end()) return;
    entry->second.kept_by_host = flag;
    KivLog(2, m_name, "::setCacheFlag(), update record in cache,flag=", flag);
}

}  // namespace torva
