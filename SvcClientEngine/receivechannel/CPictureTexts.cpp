/*
 * Reads the texts in a picture with a reader that the first request makes, and copies the results
 * into records of fixed size.
 */
#include "CPictureTexts.h"

#include <cstring>

namespace torva {
namespace {

// NaN fails both comparisons and gives 0; casting it would be undefined.
int32_t ToPixels(float value) {
    constexpr float kLimit = 0x1p31f;
    return value > -kLimit && value < kLimit ? static_cast<int32_t>(value) : 0;
}

}  // namespace

KivOcrRecord KivMakeOcrRecord(const tamsi::ResultItem& item) {
    KivOcrRecord record{};
    if (!item.text || item.length < 1 || item.length > static_cast<int32_t>(sizeof(record.text))) return record;
    // The zeroed record ends the text: length 1 copies nothing and leaves it empty.
    std::memcpy(record.text, item.text, item.length - 1);
    record.left = ToPixels(item.box[0]);
    record.top = ToPixels(item.box[1]);
    record.width = ToPixels(item.box[2]);
    record.height = ToPixels(item.box[3]);
    record.kind = item.kind;
    record.value = item.reserved40;
    return record;
}

std::vector<KivOcrRecord> CPictureTexts::Read(IKivVideoSample* sample, uint32_t request) {
    if (!m_reader) {
        m_reader = std::make_unique<CKivOCRWrapper>();
        m_reader->Init();
    }
    std::vector<KivOcrRecord> records;
    for (const tamsi::ResultItem& item : m_reader->Process(sample, request)) {
        // A count needs only as many records as there are results.
        records.push_back(request == kKivOcrCountOnly ? KivOcrRecord{} : KivMakeOcrRecord(item));
    }
    return records;
}

}  // namespace torva
