#pragma once

#include <mutex>
#include <vector>

#include "CKivDumpStream.h"
#include "IKivVideoSample.h"

namespace torva {

// Writes pictures on their way to the consumers to files: as they are, with their regions framed, and cut out.
// Any thread.
class CPictureDumps {
public:
    void DumpPicture(IKivVideoSample* picture);
    void DumpRegions(IKivVideoSample* picture);
    void DumpMask(IKivVideoSample* picture);

private:
    std::mutex m_mutex;  // guards all below
    CKivDumpStream m_pictures{KIV_DUMP_DECODED, {.pictures = 100}};
    CKivDumpStream m_regions{KIV_DUMP_REGIONS_AND_MASKS, {.pictures = 100}};
    CKivDumpStream m_masks{KIV_DUMP_REGIONS_AND_MASKS, {.pictures = 100}};
    std::vector<uint8_t> m_luma;
    std::vector<uint8_t> m_mask;
};

}  // namespace torva
