/*
 * Dumps the pictures given to content detection and the boxes that come back into two files, each
 * opened when first needed. DumpFrame moves m_frame_index on and both kinds of record carry it,
 * which ties boxes to their picture. After each write EndAtLimit checks that index and closes the
 * file at the limit.
 */
#include "CKivContentDetectDump.h"

#include "CKivDataDumpManager.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kMostFrames = 1000;
constexpr uint32_t kMostFramesLimited = 300;

// Written as raw bytes, so the order and width of the fields are the format of the dump.
struct FrameRecord {
    uint32_t version;
    uint32_t size;
    uint32_t seconds;
    uint32_t microseconds;
    uint32_t width;
    uint32_t height;
    uint32_t frame_index;
    uint32_t feeds;
    uint32_t refusals;
};
static_assert(sizeof(FrameRecord) == 36);

struct BoxesRecord {
    uint32_t version;
    uint32_t row_size;
    uint32_t size;
    uint32_t seconds;
    uint32_t microseconds;
    uint32_t frame_index;
    uint32_t count;
};
static_assert(sizeof(BoxesRecord) == 28);

template <class Record>
KivDumpBlob AsBlob(const Record& record) {
    // Points at the record without copying it, so the record must live until the blob is written.
    return {sizeof(record), &record};
}

// False: it can't be written, so nobody wants the dump any more.
bool Open(const char* name, const char* method, const char* content, std::unique_ptr<CKivDataDumpFile>* file) {
    CKivDataDumpManager::OpenDataDumpFile(name, file);
    if (*file) {
        KivLog(2, "CKivContentDetectDump::", method, ", start to dump ", content);
        return true;
    }
    KivLog(0, "CKivContentDetectDump::", method, ", open file failed, file=", name);
    CKivDataDumpManager::ClearDataDumpFlag(KIV_DUMP_CONTENT_DETECTION);
    return false;
}

}  // namespace

void CKivContentDetectDump::DumpFrame(const ModelPicture& picture, uint32_t feeds, uint32_t refusals) {
    if (!m_frames) {
        m_frame_index = 0;
        if (!Open("KivContentDetectFrames", "DumpFrame", "frames", &m_frames)) return;
    }
    // Pictures fed while an answer is still due share one index and differ in feeds.
    if (feeds == 0) ++m_frame_index;
    const CKoTimeValue time = CKoTimeValue::GetTimeOfDay();
    const auto [width, height] = picture.size;
    const FrameRecord record{1,      sizeof(record), time.GetSec(), time.GetUsec(), width,
                             height, m_frame_index,  feeds,         refusals};
    const KivDumpBlob blob = AsBlob(record);
    // One byte for each pixel and no gap between rows, so the width serves as row length and as
    // stride.
    CKivDataDumpManager::WriteDataDumpRows(m_frames.get(), picture.bytes.data(), height, width, width,
                                           {&blob, 1});
    EndAtLimit(&m_frames);
}

void CKivContentDetectDump::DumpContentBoxList(std::span<const ContentBox> boxes) {
    // An answer without boxes leaves no record, and doesn't open the file either.
    if (boxes.empty()) return;
    if (!m_boxes && !Open("KivContentDetectBoxes", "DumpContentBoxList", "boxes", &m_boxes)) return;
    const CKoTimeValue time = CKoTimeValue::GetTimeOfDay();
    const auto count = static_cast<uint32_t>(boxes.size());
    const BoxesRecord record{
        1, sizeof(ContentBox), sizeof(record), time.GetSec(), time.GetUsec(), m_frame_index, count};
    const KivDumpBlob blob = AsBlob(record);
    // Each box is one row, so three boxes make three rows of 24 bytes.
    CKivDataDumpManager::WriteDataDumpRows(m_boxes.get(), reinterpret_cast<const uint8_t*>(boxes.data()), count,
                                           sizeof(ContentBox), sizeof(ContentBox), {&blob, 1});
    EndAtLimit(&m_boxes);
}

// Runs after the write, so the picture with index 1000 is still in the dump. It closes just the
// file that it is given. The other stays open until its own method comes here, which the unchanged
// index then ends as well.
void CKivContentDetectDump::EndAtLimit(std::unique_ptr<CKivDataDumpFile>* file) {
    const bool limited = CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_LIMITED) != 0;
    if (m_frame_index < (limited ? kMostFramesLimited : kMostFrames)) return;
    CKivDataDumpManager::ClearDataDumpFlag(KIV_DUMP_CONTENT_DETECTION);
    CKivDataDumpManager::CloseDataDumpFile(file);
}

}  // namespace torva
