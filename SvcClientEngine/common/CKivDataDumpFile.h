#pragma once

#include <cstdint>
#include <string>

#include "KivFile.h"

namespace torva {

// A pair of dump files. It belongs to one writer and is used on that writer's thread.
struct CKivDataDumpFile {
    ~CKivDataDumpFile();  // others may have the path

    // Closes the files. The next write opens them again, and goes on at their end.
    void PutAside() {
        data.reset();
        info.reset();
    }

    std::string path;  // but for the ends of both names
    KivFile data;
    KivFile info;
    uint32_t frame_index = 0;
};

}  // namespace torva
