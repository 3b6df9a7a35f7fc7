#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "CKivDataDumpFile.h"
#include "KivResult.h"

namespace torva {

enum KivDataDumpFlag : uint32_t {
    KIV_DUMP_RAW_CAPTURE = 0x1,
    KIV_DUMP_ENCODED_TO_RTP = 0x2,
    KIV_DUMP_RECEIVED_FROM_RTP = 0x4,
    KIV_DUMP_TO_DECODER = 0x8,
    KIV_DUMP_DECODED = 0x10,
    KIV_DUMP_RENDER_TIMES = 0x20,
    KIV_DUMP_ENCODER_INPUT = 0x40,
    KIV_DUMP_REGIONS_AND_MASKS = 0x80,
    KIV_DUMP_FORCE_KEY_FRAMES = 0x100,   // with ENCODED_TO_RTP; once
    KIV_DUMP_REQUEST_KEY_FRAME = 0x200,  // with TO_DECODER; once
    KIV_DUMP_SUPER_RESOLUTION_INPUT = 0x1000,
    KIV_DUMP_SUPER_RESOLUTION_OUTPUT = 0x2000,
    KIV_DUMP_CONTENT_DETECTION = 0x4000,
    KIV_DUMP_LIMITED = 0x10000,  // each stream ends at its own limit and clears its bit
    KIV_DUMP_NAME_SHARE = 0x10000000,
    KIV_DUMP_NAME_SVS = 0x20000000,
};

struct KivDumpBlob {
    uint32_t length;
    const void* data;
};

// Writes the streams that pass through the engine to files, for diagnosis; the host chooses which, and where. A
// stream's data file holds nothing but what was dumped. Its info file has a record for each write that brought
// blobs: frame index, milliseconds and byte count (32 bits each), then the blobs. Of two streams with one name
// the second has an address behind it.
class CKivDataDumpManager {
public:
    static void SetDataDumpFlag(uint32_t mask);
    static uint32_t IsDataDumpFlagSet(uint32_t bits);  // those of the bits that are set
    static void ClearDataDumpFlag(uint32_t bits);
    static KivResult SetDataDumpPath(std::string_view folder);
    static std::string_view GetDataDumpPrefix();

    static KivResult OpenDataDumpFile(std::string_view name, std::unique_ptr<CKivDataDumpFile>* out);
    static KivResult CloseDataDumpFile(std::unique_ptr<CKivDataDumpFile>* file);

    static KivResult WriteDataDump(CKivDataDumpFile* file, const uint8_t* data, uint32_t size,
                                   std::span<const KivDumpBlob> blobs = {});
    static KivResult WriteDataDumpRows(CKivDataDumpFile* file, const uint8_t* data, uint32_t rows,
                                       uint32_t row_size, uint32_t stride,
                                       std::span<const KivDumpBlob> blobs = {});
    // A record without data and byte count.
    static KivResult WriteDataDumpInfo(CKivDataDumpFile* file, std::span<const KivDumpBlob> blobs);
};

}  // namespace torva
