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
    // The flag tells that the host keeps the list too. It is lost on a camera without a list. A list that came
    // from the host brings it along: otherwise somebody might give it back to the host as a new one.
    void setCapability(const KivWString& key, const KivCameraCapabilities& capabilities,
                       bool kept_by_host = false);
    bool getCacheFlag(const KivWString& key, bool* flag) const;
    void setCacheFlag(const KivWString& key, bool flag);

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
