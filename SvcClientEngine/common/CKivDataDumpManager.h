#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "CKivDataDumpFile.h"
#include "KivDataDumpFlag.h"
#include "KivResult.h"

namespace torva {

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
