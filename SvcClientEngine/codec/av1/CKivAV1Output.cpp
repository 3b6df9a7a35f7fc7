#include "CKivAV1Output.h"

#include <new>

#include "KivEncodedOutput.h"
#include "KivLog.h"

namespace torva {
namespace {

constexpr size_t kUsualSize = 1920 * 1080 * 3 / 2;
constexpr size_t kUsualUnits = 64;

uint32_t GetFrameType(uint32_t library_type) {
    if (library_type == AV1_FRAME_KEY) return KIV_FRAME_IDR;
    return library_type == AV1_FRAME_INTER ? uint32_t{KIV_FRAME_P} : 0;
}

}  // namespace

void CKivAV1Output::Reserve() {
    if (m_records.empty()) m_records.resize(1);
    m_records[0].units.reserve(kUsualSize);
    m_records[0].lengths.reserve(kUsualUnits);
    Clear();
}

void CKivAV1Output::Clear() {
    m_count = 0;
    m_whole = true;
}

void CKivAV1Output::Add(const AV1BitstreamInfo& info) {
    if (info.unit_count < 0) {
        m_whole = false;
        return;
    }
    try {
        if (m_count == m_records.size()) m_records.emplace_back();
        Fill(m_records[m_count], info);
        ++m_count;
    } catch (const std::bad_alloc&) {
        KivLog(0, "AV1OutputBitstreamCallback, Init memory alloc failed");
        m_whole = false;
    }
}

void CKivAV1Output::Fill(KivAV1Record& record, const AV1BitstreamInfo& info) {
    record.frame_type = GetFrameType(info.frame_type);
    record.temporal_id = info.temporal_id;
    record.frame_num = info.frame_num;
    record.frame_counter2 = info.frame_type == AV1_FRAME_KEY ? 0 : info.second_counter;
    record.tu_last = info.tu_last;
    record.picture_kind = info.picture_kind;
    record.time_stamp = info.time_stamp;
    record.units.clear();
    record.lengths.clear();
    for (const AV1Unit& unit : std::span(info.GetUnits(), static_cast<size_t>(info.unit_count))) {
        record.units.insert(record.units.end(), unit.data, unit.data + unit.size);
        record.lengths.push_back(unit.size);
    }
}

}  // namespace torva
