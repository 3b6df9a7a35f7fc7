#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "CKivDataDumpManager.h"
#include "CodecSession.h"

namespace kivtest {

// Where the engine writes its dumps as long as this exists.
class DumpFolder {
public:
    DumpFolder() {
        std::filesystem::create_directories(m_folder);
        CKivDataDumpManager::SetDataDumpPath(m_folder.string());
    }
    ~DumpFolder() {
        CKivDataDumpManager::SetDataDumpFlag(0);
        std::filesystem::remove_all(m_folder);
    }
    // Of the one file whose name begins and ends so.
    Bytes Read(std::string_view start, std::string_view end) const {
        for (const auto& entry : std::filesystem::directory_iterator(m_folder)) {
            const std::string name = entry.path().filename().string();
            if (!name.starts_with(start) || !name.ends_with(end)) continue;
            std::ifstream file(entry.path(), std::ios::binary);
            return {std::istreambuf_iterator<char>(file), {}};
        }
        return {};
    }

private:
    const std::filesystem::path m_folder = testing::TempDir() + "CodecDumpTest" + std::to_string(getpid());
};

}  // namespace kivtest
