#pragma once

#include <atomic>
#include <string>

#include "ZelConfigHelper.h"

namespace torva {

// Says whether a file is the host program that may be started.
class CHostVerifier {
public:
    CHostVerifier();

    bool verify(const std::string& path) const;

private:
    std::atomic<bool> m_skip{false};
    zelStore::ZelConfigHelper m_config;  // writes m_skip
};

}  // namespace torva
