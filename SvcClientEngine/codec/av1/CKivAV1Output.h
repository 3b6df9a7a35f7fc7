#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "qorenc.h"

namespace torva {

// One of a picture's outputs: OBUs, back to back.
struct KivAV1Record {
    uint32_t frame_type = 0;  // KivFrameType; 0: none of them
    uint32_t temporal_id = 0;
    uint16_t frame_num = 0;
    uint16_t frame_counter2 = 0;
    uint32_t tu_last = 0;
    uint32_t picture_kind = 0;
    uint64_t time_stamp = 0;
    std::vector<uint8_t> units;
    std::vector<uint32_t> lengths;
};

// Keeps what the library hands out of a picture until it is delivered. The library adds, one call at a time;
// the encoder reads when no job runs. Memory that a record once took stays.
class CKivAV1Output {
public:
    void Reserve();  // for a usual picture
    void Clear();
    void Add(const AV1BitstreamInfo& info);

    bool IsWhole() const { return m_whole; }  // false: an output was damaged, or there was no memory for it
    std::span<const KivAV1Record> GetRecords() const { return {m_records.data(), m_count}; }

private:
    static void Fill(KivAV1Record& record, const AV1BitstreamInfo& info);

    std::vector<KivAV1Record> m_records;
    size_t m_count = 0;
    bool m_whole = true;
};

}  // namespace torva
