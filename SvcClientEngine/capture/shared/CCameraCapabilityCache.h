#pragma once

#include <map>
#include <mutex>

#include "KivCameraCapabilityText.h"
#include "KivString.h"

namespace torva {

// What cameras can deliver, by their unique names, for the whole process. Entries stay: cameras come back.
class CCameraCapabilityCache {
public:
    static CCameraCapabilityCache& GetInstance();                 // cameras of DirectShow
    static CCameraCapabilityCache& GetMediaFoundationInstance();  // their names differ

    explicit CCameraCapabilityCache(const char* name) : m_name(name) {}

    bool getCapability(const KivWString& key, KivCameraCapabilities* capabilities) const;
    // Whoever finds a list that the host doesn't keep gives it to him and sets the flag.
    void setCapability(const KivWString& key, const KivCameraCapabilities& capabilities, bool kept_by_host);
    bool getCacheFlag(const KivWString& key, bool* flag) const;
    void setCacheFlag(const KivWString& key, bool flag);  // nothing, if there is no list

private:
    struct Entry {
        KivCameraCapabilities capabilities;
        bool kept_by_host = false;
    };

    const char* const m_name;  // for the log
    mutable std::mutex m_mutex;
    std::map<KivWString, Entry> m_entries;  // guarded by m_mutex
};

}  // namespace torva
