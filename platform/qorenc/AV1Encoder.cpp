#include "AV1Encoder.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <exception>
#include <new>
#include <utility>

#include "KivFaults.h"
#include "Obus.h"

namespace {

constexpr uint32_t kLeastBitrate = 30;  // kbit/s; below it libaom can't work
constexpr uint32_t kLargestBitrate = 1000000;
constexpr uint32_t kLargestSide = 65535;
constexpr double kAveragedPictures = 32;

bool IsValid(const AV1Picture& picture, bool rgb) {
    if (picture.format != (rgb ? AV1_FORMAT_RGB_PLANAR : AV1_FORMAT_I420)) return false;
    const uint32_t chroma_width = rgb ? picture.width : (picture.width + 1) / 2;
    return picture.planes[0] && picture.planes[1] && picture.planes[2] && picture.width > 0 &&
           picture.height > 0 && picture.width <= kLargestSide && picture.height <= kLargestSide &&
           picture.luma_stride >= picture.width && picture.chroma_stride >= chroma_width;
}

bool IsValid(const AV1ParamBlock& params) {
    return params.picture && IsValid(*params.picture, params.rgb_input != 0) && params.num_sl == 1 &&
           (params.num_tl == 1 || params.num_tl == 2) && params.output_frame && params.output_bitstream &&
           params.clock;
}

CAV1Coder::Format GetFormat(const AV1ParamBlock& params) {
    const AV1Picture& picture = *params.picture;
    const bool screen = params.content_setting == 1;
    const uint32_t threads = params.tile_cols < 2 ? 1 : screen ? 2 : 4;
    return {picture.width, picture.height, params.rgb_input != 0, screen, params.num_tl, threads};
}

CAV1Coder::Rate GetRate(const AV1ParamBlock& params) {
    const uint32_t base = params.target_bitrate[0];
    const uint32_t upper = params.num_tl > 1 ? params.target_bitrate[1] : 0;
    const uint32_t total = std::clamp((base + upper) / 1000, kLeastBitrate, kLargestBitrate);
    return {upper ? std::clamp(base / 1000, total / 10, total) : total, total};
}

CAV1Coder::Speed GetSpeed(const AV1ParamBlock& params, const CPace& pace) {
    constexpr int kCamera = 6, kPage = 8, kFast = 9;
    const bool fast = params.speed_setting > 5;
    if (params.content_setting == 1) {
        // What scrolls takes half as many bits again at the next speed, and is less sharp.
        const int speed = fast ? kFast : kPage;
        return {speed, speed};
    }
    // libaom's fast modes leave colours behind where a camera's picture moves slowly. In the upper layer they
    // are gone with the next picture.
    return {fast || pace.IsFast() ? kFast : kCamera, kFast};
}

}  // namespace

int32_t AV1Encoder::Encode(const AV1ParamBlock& params) {
    if (!IsValid(params)) return kInvalid;
    FreePicture();  // one whose job was never done
    m_params = params;
    try {
        Configure();
    } catch (const std::exception& error) {
        Log(kError, "no coder for %ux%u: %s", params.picture->width, params.picture->height, error.what());
        m_coder.reset();
        m_params.picture = nullptr;
        return kFailed;
    }
    m_callbacks.jobs(m_callbacks.job_context, 1);
    return kOk;
}

void AV1Encoder::Configure() {
    const CAV1Coder::Format format = GetFormat(m_params);
    const CAV1Coder::Rate rate = GetRate(m_params);
    if (m_coder && m_coder->GetFormat() == format) {
        m_coder->SetRate(rate);
        return;
    }
    m_coder.reset();
    m_coder = std::make_unique<CAV1Coder>(format, rate);
    Log(kInfo, "%ux%u, %s, %s, %u temporal layers, %u kbit/s", format.width, format.height,
        format.rgb ? "RGB" : "I420", format.screen ? "screen" : "camera", format.temporal_layers, rate.total);
}

int32_t AV1Encoder::Run() {
    if (!m_params.picture) return kInvalid;
    const auto fault = static_cast<int32_t>(KivTakeFault("av1_encoder_run"));
    if (fault == AV1_RUN_AGAIN) return fault;
    int32_t result = fault;
    try {
        Code(fault == 0);
    } catch (const std::exception& error) {
        Log(kError, "a picture could not be coded: %s", error.what());
        result = kFailed;
    }
    // The next pictures would refer to one that nobody got.
    if (result != kOk) m_coder.reset();
    FreePicture();
    return result;
}

void AV1Encoder::Code(bool deliver) {
    const uint64_t start = m_params.clock(m_params.output_context);
    const CAV1Coder::Coded coded = m_coder->Encode(*m_params.picture, m_params.time_stamp,
                                                   m_params.key_frame != 0, GetSpeed(m_params, m_pace));
    const uint64_t time = m_params.clock(m_params.output_context) - start;
    if (m_params.content_setting != 1) KeepPace(time, coded.distance);
    if (!deliver) return;
    if (!coded.bytes.empty()) {
        GatherUnits(coded);
        UpdateStatistics(coded, time);
        DeliverBitstream(coded);
        m_metadata.Clear();
    }
    AV1FrameInfo info{};
    info.picture = m_params.picture;
    info.frame_type = coded.key ? AV1_FRAME_KEY : AV1_FRAME_INTER;
    info.qp = coded.quantiser;
    info.skipped = coded.bytes.empty();
    info.time_stamp = m_params.time_stamp;
    m_params.output_frame(m_params.output_context, &info);
}

void AV1Encoder::KeepPace(uint64_t microseconds, uint64_t distance) {
    const bool fast = m_pace.IsFast();
    m_pace.Add(microseconds * 9 / 100, distance);
    if (m_pace.IsFast() != fast)
        Log(kInfo,
            fast ? "there is time for clean colours again" : "pictures take too long: colours may smear");
}

// Metadata belongs between the sequence header and the picture.
void AV1Encoder::GatherUnits(const CAV1Coder::Coded& coded) {
    SplitTemporalUnit(coded.bytes, m_codedUnits);
    std::erase_if(m_codedUnits, [](const AV1Unit& unit) { return GetObuType(unit) == kObuTemporalDelimiter; });
    const auto picture = std::ranges::find_if(
        m_codedUnits, [](const AV1Unit& unit) { return GetObuType(unit) != kObuSequenceHeader; });
    m_units.assign(m_codedUnits.begin(), picture);
    for (const CMetadataUnits::Unit& unit : m_metadata.Get()) {
        m_units.push_back({static_cast<uint32_t>(unit.bytes.size()), 0, unit.bytes.data(), 0});
    }
    m_units.insert(m_units.end(), picture, m_codedUnits.end());
}

void AV1Encoder::DeliverBitstream(const CAV1Coder::Coded& coded) {
    const size_t units_size = m_units.size() * sizeof(AV1Unit);
    m_output.resize(sizeof(AV1BitstreamInfo) + units_size);
    auto* const info = new (m_output.data()) AV1BitstreamInfo{};
    info->frame_type = coded.key ? AV1_FRAME_KEY : AV1_FRAME_INTER;
    info->time_stamp = m_params.time_stamp;
    info->frame_num = static_cast<uint16_t>(coded.number);
    info->tu_last = 1;
    info->temporal_id = coded.temporal_id;
    info->unit_count = static_cast<int32_t>(m_units.size());
    std::memcpy(m_output.data() + sizeof(AV1BitstreamInfo), m_units.data(), units_size);
    m_params.output_bitstream(m_params.output_context, info);
}

void AV1Encoder::UpdateStatistics(const CAV1Coder::Coded& coded, uint64_t microseconds) {
    ++m_statistics.picture_count;
    m_statistics.total_us += microseconds;
    m_statistics.layer_us[0] = microseconds;
    const double pictures = std::min(static_cast<double>(m_statistics.picture_count), kAveragedPictures);
    m_averageQuantiser += (coded.quantiser - m_averageQuantiser) / pictures;
    m_statistics.average_qp = static_cast<uint32_t>(m_averageQuantiser + 0.5);
}

void AV1Encoder::FreePicture() {
    AV1Picture* const picture = std::exchange(m_params.picture, nullptr);
    if (picture) m_callbacks.free_picture(m_callbacks.memory_context, picture);
}

void AV1Encoder::Log(LogLevel level, const char* format, ...) const {
    if (!m_callbacks.log || !(m_callbacks.log_mask & level)) return;
    char text[1024] = "";
    va_list values;
    va_start(values, format);
    m_callbacks.log(nullptr, text, format, values);
    va_end(values);
}
