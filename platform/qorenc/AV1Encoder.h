#pragma once

#include <memory>
#include <vector>

#include "CAV1Coder.h"
#include "CMetadataUnits.h"
#include "CPace.h"
#include "qorenc.h"

// What an encoder's handle stands for. libaom's work can't be cut up, so a picture is one job, and libaom's own
// threads share it. Calls come one at a time.
struct AV1Encoder {
public:
    enum Result : int32_t {
        kOk = 0,
        kInvalid = -1,
        kFailed = -2,
    };

    explicit AV1Encoder(const AV1CallbackBlock& callbacks) : m_callbacks(callbacks) {}
    AV1Encoder(const AV1Encoder&) = delete;
    ~AV1Encoder() { FreePicture(); }

    int32_t Encode(const AV1ParamBlock& params);
    int32_t Run();
    CMetadataUnits& GetMetadata() { return m_metadata; }
    const AV1StatsRecord& GetStatistics() const { return m_statistics; }

private:
    enum LogLevel : uint32_t { kError = 1, kInfo = 4 };

    void Configure();
    void Code(bool deliver);
    void KeepPace(uint64_t microseconds, uint64_t distance);
    void GatherUnits(const CAV1Coder::Coded& coded);
    void DeliverBitstream(const CAV1Coder::Coded& coded);
    void UpdateStatistics(const CAV1Coder::Coded& coded, uint64_t microseconds);
    void FreePicture();
    [[gnu::format(printf, 3, 4)]] void Log(LogLevel level, const char* format, ...) const;

    const AV1CallbackBlock m_callbacks;
    AV1ParamBlock m_params{};  // of the picture that waits, if there is one
    std::unique_ptr<CAV1Coder> m_coder;
    CPace m_pace;  // of a camera
    CMetadataUnits m_metadata;

    std::vector<AV1Unit> m_codedUnits;
    std::vector<AV1Unit> m_units;     // with the metadata
    std::vector<std::byte> m_output;  // AV1BitstreamInfo and what lies behind it

    AV1StatsRecord m_statistics{};
    double m_averageQuantiser = 0;
};
