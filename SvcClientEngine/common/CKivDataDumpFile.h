#pragma once

#include <cstdint>
#include <string>

#include "KivFile.h"

namespace torva {

// An open pair of dump files. It belongs to one writer and is used on that writer's thread.
struct CKivDataDumpFile {
    ~CKivDataDumpFile();  // gives the name back

    std::string name;
    KivFile data;
    KivFile info;
    uint32_t frame_index = 0;
};

}  // namespace torva
