#include "ImmersiveVideoEncDec.h"

#include <new>

#include "KivBitReader.h"
#include "KivBitWriter.h"

namespace immersive {

using torva::KivBitReader;
using torva::KivBitWriter;
using torva::PAYLOAD_INVALIDARG;
using torva::PAYLOAD_OK;
using torva::PAYLOAD_TRUNCATED;

namespace {

constexpr uint32_t kHeader = 1;
constexpr uint32_t kPositionSize = 14;
constexpr uint32_t kLengthWordFull = 0xFFFF;  // more length words follow

bool HasPosition(uint32_t kind) {
    return kind == IMMERSIVE_POSITION || kind == IMMERSIVE_POSITION_AND_MASK;
}
bool HasMask(uint32_t kind) {
    return kind == IMMERSIVE_MASK || kind == IMMERSIVE_POSITION_AND_MASK;
}
bool HasMaskExtra(uint32_t mask_type) {
    return mask_type > 1;
}

uint64_t MaskSize(const CodecImmersiveMask& mask) {
    return 1 + 4 + (mask.has_extra_values ? 8 : 0) + (HasMaskExtra(mask.type) ? 1 : 0) + uint64_t{mask.length};
}

void WritePosition(KivBitWriter& writer, const CodecImmersivePosition& position) {
    writer.Put(8, position.layout);
    writer.Put(16, position.share_width);
    writer.Put(16, position.share_height);
    writer.Put(8, 1);  // the place follows
    writer.Put(16, position.x);
    writer.Put(16, position.y);
    writer.Put(16, position.width);
    writer.Put(16, position.height);
}

void WriteMask(KivBitWriter& writer, const CodecImmersiveMask& mask) {
    writer.Put(1, 0);  // the mask's width and height follow
    writer.Put(1, mask.has_extra_values != 0);
    writer.Put(6, mask.type);
    writer.Put(16, mask.width);
    writer.Put(16, mask.height);
    if (mask.has_extra_values) {
        for (const uint32_t value : mask.extra_values) writer.Put(16, value);
    }
    if (HasMaskExtra(mask.type)) writer.Put(8, mask.extra);
    writer.PutBytes({mask.data, mask.length});
}

void ReadPosition(KivBitReader& reader, ImmersiveRecord& record) {
    record.layout = reader.Read(8);
    record.share_width = reader.Read(16);
    record.share_height = reader.Read(16);
    if (reader.Read(8) == 0) return;
    record.x = reader.Read(16);
    record.y = reader.Read(16);
    record.width = reader.Read(16);
    record.height = reader.Read(16);
}

void ReadMaskFields(KivBitReader& reader, ImmersiveRecord& record) {
    const bool same_size = reader.Read(1);
    record.has_extra_values = reader.Read(1);
    record.mask_type = reader.Read(6);
    if (!same_size) {
        record.mask_width = reader.Read(16);
        record.mask_height = reader.Read(16);
    }
    if (record.has_extra_values) {
        for (uint32_t& value : record.extra_values) value = reader.Read(16);
    }
    if (HasMaskExtra(record.mask_type)) record.mask_extra = reader.Read(8);
}

}  // namespace

PayloadResult ReadImmersiveRecord(std::span<const uint8_t> data, ImmersiveRecord& record) {
    ImmersiveRecord read = record;
    read.mask = {};
    read.mask_cut = false;
    KivBitReader reader(data);
    reader.Skip(8);
    read.kind = reader.Read(8);
    uint64_t length = 0;
    uint32_t word;
    do {
        word = reader.Read(16);
        length += word;
    } while (word == kLengthWordFull);

    const size_t body_start = reader.BytesLeft();
    if (HasPosition(read.kind)) ReadPosition(reader, read);
    if (HasMask(read.kind)) {
        ReadMaskFields(reader, read);
        const uint64_t fields = body_start - reader.BytesLeft();
        read.mask_cut = length < fields || length - fields > reader.BytesLeft();
        if (!read.mask_cut) read.mask = reader.ReadBytes(length - fields);
    }
    if (reader.Failed()) return PAYLOAD_TRUNCATED;
    record = read;
    return PAYLOAD_OK;
}

PayloadResult ImmersiveVideoEncDec::Encode(const CodecImmersiveRecord& record,
                                           std::span<const uint8_t>& output) {
    const bool has_position = HasPosition(record.kind);
    const bool has_mask = HasMask(record.kind);
    if ((has_position && !record.position) || (has_mask && !record.mask)) return PAYLOAD_INVALIDARG;
    if (has_mask && record.mask->length > 0 && !record.mask->data) return PAYLOAD_INVALIDARG;

    m_encoded.clear();
    KivBitWriter writer(m_encoded);
    writer.Put(8, kHeader);
    writer.Put(8, record.kind);
    uint64_t length = (has_position ? kPositionSize : 0) + (has_mask ? MaskSize(*record.mask) : 0);
    for (; length >= kLengthWordFull; length -= kLengthWordFull) writer.Put(16, kLengthWordFull);
    writer.Put(16, static_cast<uint32_t>(length));
    if (has_position) WritePosition(writer, *record.position);
    if (has_mask) WriteMask(writer, *record.mask);
    output = m_encoded;
    return PAYLOAD_OK;
}

PayloadResult ImmersiveVideoEncDec::Decode(std::span<const uint8_t> data, ImmersiveRecord& output) {
    if (data.empty()) return PAYLOAD_INVALIDARG;
    ImmersiveRecord read = m_last;
    const PayloadResult result = ReadImmersiveRecord(data, read);
    if (result != PAYLOAD_OK) return result;
    if (read.mask_cut) return PAYLOAD_TRUNCATED;
    m_mask.assign(read.mask.begin(), read.mask.end());
    read.mask = m_mask;
    m_last = output = read;
    return PAYLOAD_OK;
}

int32_t CreateImmersiveEncDec(ImmersiveEncDec** out) {
    *out = new (std::nothrow) ImmersiveVideoEncDec;
    return *out ? 0 : 1;
}

}  // namespace immersive
