#pragma once

#include <functional>
#include <span>

#include "CKivPriorityGenerator.h"
#include "CKivVideoSEIEncoder.h"
#include "KivEncodeParam.h"
#include "KivEncodedOutput.h"
#include "KivPictureSize.h"

namespace torva {

struct KivHWCodedPicture {
    std::span<const uint8_t> bytes;  // units behind start codes; valid until the next call
    uint32_t time_stamp;             // ms
    uint32_t frame_type;             // KivFrameType; 0: unknown
};

// Makes a coded picture's units the records of a data sink, with metadata ahead of the first slice.
class CKivHWOutput {
public:
    using Sink = std::function<void(const KivEncodedOutput&)>;
    explicit CKivHWOutput(Sink sink) : m_sink(std::move(sink)) {}

    // Labels the pictures from then on by the record's first stream.
    void SetStream(const KivEncodeParam& record, KivPictureSize size, uint32_t temporal_layers);
    void Deliver(const KivHWCodedPicture& picture, std::span<const KivSeiUnit> metadata);

private:
    void Deliver(std::span<const uint8_t> unit, bool last, uint32_t temporal_id);

    const Sink m_sink;
    KivEncodedOutput m_output{};
    const KivPtr<CKivPriorityGeneratorSVC> m_priorities{new CKivPriorityGeneratorSVC};
};

}  // namespace torva
