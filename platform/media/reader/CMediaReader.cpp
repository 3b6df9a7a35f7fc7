#include "CMediaFile.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

namespace {

constexpr AVRational kTicks{1, 10'000'000};
constexpr int64_t kLongest = 3600ll * 10'000'000;  // that one picture is shown
constexpr int64_t kJump = 10ll * 10'000'000;       // of the time, where the kind of file lets it jump
constexpr int64_t kMostPixels = 1 << 27;
constexpr int kInputBuffer = 64 << 10;

template <auto Free>
struct Deleter {
    template <class T>
    void operator()(T* object) const {
        Free(&object);
    }
};
void FreeIO(AVIOContext** io) {
    av_freep(&(*io)->buffer);
    avio_context_free(io);
}
void FreeScaler(SwsContext** scaler) {
    sws_freeContext(*scaler);
}

// Films tell it for all of their pictures, photos with the picture itself.
uint32_t GetRotation(const AVStream& stream, const AVFrame* first) {
    const uint8_t* told = av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr);
    if (!told && first) {
        const AVFrameSideData* const data = av_frame_get_side_data(first, AV_FRAME_DATA_DISPLAYMATRIX);
        if (data) told = data->data;
    }
    if (!told) return 0;
    int32_t matrix[9];
    std::memcpy(matrix, told, sizeof(matrix));
    // Mirrored pictures stay so, but stand upright.
    const bool mirrored = int64_t{matrix[0]} * matrix[4] < int64_t{matrix[1]} * matrix[3];
    if (mirrored) av_display_matrix_flip(matrix, 1, 0);
    const double counterclockwise = av_display_rotation_get(matrix);
    if (std::isnan(counterclockwise)) return 0;
    return static_cast<uint32_t>((4 - std::lround(counterclockwise / 90)) % 4 * 90);
}

// Who shows these pictures takes no notice of alpha, and what lies below clear pixels is anything.
void LayOnWhite(AVFrame& picture) {
    for (int y = 0; y < picture.height; y++) {
        uint8_t* pixel = picture.data[0] + ptrdiff_t{y} * picture.linesize[0];
        for (int x = 0; x < picture.width; x++, pixel += 4) {
            if (pixel[3] == 255) continue;
            for (int i = 0; i < 3; i++)
                pixel[i] = static_cast<uint8_t>(255 - ((255 - pixel[i]) * pixel[3] + 127) / 255);
            pixel[3] = 255;
        }
    }
}

// FFmpeg reads through this and opens nothing by itself: a playlist can't lead it to other files.
class Input {
public:
    explicit Input(const std::string& path) : m_file(std::fopen(path.c_str(), "rb")) {}
    explicit Input(std::vector<uint8_t> bytes)
        : m_bytes(std::move(bytes)),
          m_file(m_bytes.empty() ? nullptr : fmemopen(m_bytes.data(), m_bytes.size(), "rb")) {}
    Input(const Input&) = delete;
    Input& operator=(const Input&) = delete;
    ~Input() {
        if (m_file) std::fclose(m_file);
    }

    bool IsOpen() const { return m_file != nullptr; }
    AVIOContext* Begin() {
        std::rewind(m_file);
        auto* const buffer = static_cast<uint8_t*>(av_malloc(kInputBuffer));
        return avio_alloc_context(buffer, kInputBuffer, 0, m_file, &Read, nullptr, &Seek);
    }

private:
    static int Read(void* file, uint8_t* buffer, int size) {
        const size_t read = std::fread(buffer, 1, static_cast<size_t>(size), static_cast<std::FILE*>(file));
        return read == 0 ? AVERROR_EOF : static_cast<int>(read);
    }
    static int64_t Seek(void* opaque, int64_t offset, int whence) {
        auto* const file = static_cast<std::FILE*>(opaque);
        if (whence & AVSEEK_SIZE) {
            const off_t position = ftello(file);
            const int64_t size = fseeko(file, 0, SEEK_END) == 0 ? ftello(file) : AVERROR(EIO);
            return fseeko(file, position, SEEK_SET) == 0 ? size : AVERROR(EIO);
        }
        return fseeko(file, offset, whence & ~AVSEEK_FORCE) == 0 ? ftello(file) : AVERROR(EIO);
    }

    std::vector<uint8_t> m_bytes;
    std::FILE* const m_file;
};

class Reading {
public:
    bool Open(Input& input) {
        m_io.reset(input.Begin());
        AVFormatContext* format = avformat_alloc_context();
        if (!m_io || !format) return false;
        format->pb = m_io.get();
        AVDictionary* options = nullptr;
        av_dict_set(&options, "protocol_whitelist", "none", 0);
        const int opened = avformat_open_input(&format, nullptr, nullptr, &options);  // frees what it can't use
        av_dict_free(&options);
        if (opened < 0) return false;
        m_format.reset(format);
        if (avformat_find_stream_info(format, nullptr) < 0) return false;
        const AVCodec* codec = nullptr;
        const int index = av_find_best_stream(format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        if (index < 0) return false;
        m_stream = format->streams[index];
        if (int64_t{m_stream->codecpar->width} * m_stream->codecpar->height > kMostPixels) return false;
        m_decoder.reset(avcodec_alloc_context3(codec));
        if (!m_decoder || avcodec_parameters_to_context(m_decoder.get(), m_stream->codecpar) < 0) return false;
        m_decoder->pkt_timebase = m_stream->time_base;
        m_decoder->max_pixels = kMostPixels;
        if (avcodec_open2(m_decoder.get(), codec, nullptr) < 0) return false;
        if (!m_packet || !m_frame || !m_next || !m_converted) return false;
        m_has_next = Decode();
        Describe();
        return true;
    }

    const CMediaFile::Stream& GetStream() const { return m_description; }

    const CMediaFile::Picture* Read(CMediaFile::Pixels pixels) {
        do {
            if (!GoOn()) return nullptr;
        } while (m_picture.time + m_picture.duration <= m_skip_to);
        m_skip_to = INT64_MIN;
        return Convert(pixels == CMediaFile::Pixels::kBgra ? AV_PIX_FMT_BGRA : AV_PIX_FMT_YUV420P) ? &m_picture
                                                                                                   : nullptr;
    }

    bool Seek(int64_t time) {
        const int64_t target = av_sat_add64(GetStart(), av_rescale_q(time, kTicks, m_stream->time_base));
        if (av_seek_frame(m_format.get(), m_stream->index, target, AVSEEK_FLAG_BACKWARD) < 0) return false;
        avcodec_flush_buffers(m_decoder.get());
        m_draining = m_has_next = m_has_begun = false;
        m_next_time = 0;
        SkipTo(time);
        return true;
    }
    void SkipTo(int64_t time) { m_skip_to = time > 0 ? time : INT64_MIN; }

private:
    int64_t GetStart() const { return m_stream->start_time == AV_NOPTS_VALUE ? 0 : m_stream->start_time; }

    void Describe() {
        const AVCodecParameters& parameters = *m_stream->codecpar;
        const AVRational rate = av_guess_frame_rate(m_format.get(), m_stream, nullptr);
        const bool has_rate = rate.num > 0 && rate.den > 0;
        m_description = {
            .codec_tag = parameters.codec_tag,
            .is_h264 = parameters.codec_id == AV_CODEC_ID_H264,
            .width = parameters.width,
            .height = parameters.height,
            .profile = std::max(parameters.profile, 0) & 0xFF,  // above are constraints
            .level = std::max(parameters.level, 0),
            .bit_rate = static_cast<uint32_t>(std::clamp<int64_t>(parameters.bit_rate, 0, UINT32_MAX)),
            .rate_numerator = has_rate ? static_cast<uint32_t>(rate.num) : 0,
            .rate_denominator = has_rate ? static_cast<uint32_t>(rate.den) : 1,
            .rotation = GetRotation(*m_stream, m_has_next ? m_next.get() : nullptr),
        };
    }

    // One picture is decoded ahead: many files don't tell how long a picture stays, but all when the next
    // comes.
    bool GoOn() {
        if (!m_has_next && !Decode()) return false;
        std::swap(m_frame, m_next);
        const int64_t stamp = m_frame->best_effort_timestamp;
        // Later on the durations count: stamps may jump.
        if (!std::exchange(m_has_begun, true) && stamp != AV_NOPTS_VALUE)
            m_next_time = std::clamp<int64_t>(ToTicks(av_sat_sub64(stamp, GetStart())), 0, INT64_MAX / 2);
        m_has_next = Decode();
        m_picture.time = m_next_time;
        m_picture.duration = MeasureDuration();
        m_next_time += m_picture.duration;
        return true;
    }

    // Into m_next. Damaged packets are passed over.
    bool Decode() {
        for (;;) {
            const int received = avcodec_receive_frame(m_decoder.get(), m_next.get());
            if (received == 0) return true;
            if (received == AVERROR_EOF || m_draining) return false;
            if (received != AVERROR(EAGAIN)) continue;
            if (av_read_frame(m_format.get(), m_packet.get()) < 0) {
                m_draining = true;
                avcodec_send_packet(m_decoder.get(), nullptr);
                continue;
            }
            if (m_packet->stream_index == m_stream->index) avcodec_send_packet(m_decoder.get(), m_packet.get());
            av_packet_unref(m_packet.get());
        }
    }

    int64_t ToTicks(int64_t time) const { return av_rescale_q(time, m_stream->time_base, kTicks); }

    int64_t MeasureDuration() const {
        const int64_t stamp = m_frame->best_effort_timestamp;
        if (m_has_next && stamp != AV_NOPTS_VALUE && m_next->best_effort_timestamp != AV_NOPTS_VALUE) {
            const int64_t gap = ToTicks(av_sat_sub64(m_next->best_effort_timestamp, stamp));
            const bool can_jump = (m_format->iformat->flags & AVFMT_TS_DISCONT) != 0;
            if (gap > 0 && gap <= (can_jump ? kJump : kLongest)) return gap;
        }
        if (const int64_t told = ToTicks(m_frame->pkt_duration); told > 0) return std::min(told, kLongest);
        if (m_description.rate_numerator == 0) return kTicks.den / 25;
        return std::clamp<int64_t>(
            kTicks.den * int64_t{m_description.rate_denominator} / m_description.rate_numerator, 1, kLongest);
    }

    bool Convert(AVPixelFormat format) {
        const AVFrame& from = *m_frame;
        AVFrame& to = *m_converted;
        // A film that changes its size goes on in the one that it told.
        if (!to.data[0] || to.format != format) {
            av_frame_unref(&to);
            const bool told = m_description.width > 0 && m_description.height > 0;
            to.width = told ? m_description.width : from.width;
            to.height = told ? m_description.height : from.height;
            to.format = format;
            if (av_frame_get_buffer(&to, 0) < 0) return false;
        }
        const auto source_format = static_cast<AVPixelFormat>(from.format);
        m_scaler.reset(sws_getCachedContext(m_scaler.release(), from.width, from.height, source_format,
                                            to.width, to.height, format, SWS_BILINEAR | SWS_ACCURATE_RND,
                                            nullptr, nullptr, nullptr));
        if (!m_scaler) return false;
        constexpr int kOne = 1 << 16;
        sws_setColorspaceDetails(m_scaler.get(), sws_getCoefficients(from.colorspace),
                                 from.color_range == AVCOL_RANGE_JPEG, sws_getCoefficients(SWS_CS_DEFAULT), 0,
                                 0, kOne, kOne);
        if (sws_scale(m_scaler.get(), from.data, from.linesize, 0, from.height, to.data, to.linesize) <= 0)
            return false;
        const AVPixFmtDescriptor* const kind = av_pix_fmt_desc_get(source_format);
        if (format == AV_PIX_FMT_BGRA && kind && kind->flags & AV_PIX_FMT_FLAG_ALPHA) LayOnWhite(to);
        std::copy_n(to.data, 3, m_picture.planes);
        std::copy_n(to.linesize, 3, m_picture.strides);
        m_picture.width = to.width;
        m_picture.height = to.height;
        return true;
    }

    std::unique_ptr<AVIOContext, Deleter<FreeIO>> m_io;
    std::unique_ptr<AVFormatContext, Deleter<avformat_close_input>> m_format;
    std::unique_ptr<AVCodecContext, Deleter<avcodec_free_context>> m_decoder;
    const std::unique_ptr<AVPacket, Deleter<av_packet_free>> m_packet{av_packet_alloc()};
    std::unique_ptr<AVFrame, Deleter<av_frame_free>> m_frame{av_frame_alloc()};
    std::unique_ptr<AVFrame, Deleter<av_frame_free>> m_next{av_frame_alloc()};
    const std::unique_ptr<AVFrame, Deleter<av_frame_free>> m_converted{av_frame_alloc()};
    std::unique_ptr<SwsContext, Deleter<FreeScaler>> m_scaler;
    AVStream* m_stream = nullptr;
    CMediaFile::Stream m_description{};
    CMediaFile::Picture m_picture{};
    int64_t m_next_time = 0;
    int64_t m_skip_to = INT64_MIN;
    bool m_has_begun = false;  // since it was opened, or since the last jump
    bool m_has_next = false;
    bool m_draining = false;
};

class CMediaReader final : public CMediaFile {
public:
    explicit CMediaReader(std::unique_ptr<Input> input) : m_input(std::move(input)) {}

    bool Open() {
        auto reading = std::make_unique<Reading>();
        if (!reading->Open(*m_input)) return false;
        m_reading = std::move(reading);
        return true;
    }

    const Stream& GetStream() const override { return m_reading->GetStream(); }
    const Picture* Read(Pixels pixels) override { return m_reading->Read(pixels); }
    // Single pictures can't go back, so they begin anew.
    bool Seek(int64_t time) override {
        if (m_reading->Seek(time)) return true;
        if (!Open()) return false;
        m_reading->SkipTo(time);
        return true;
    }

private:
    const std::unique_ptr<Input> m_input;
    std::unique_ptr<Reading> m_reading;
};

}  // namespace

extern "C" CMediaFile* KivOpenMedia(const std::string* path, std::vector<uint8_t>* bytes) {
    auto input = path ? std::make_unique<Input>(*path) : std::make_unique<Input>(std::move(*bytes));
    if (!input->IsOpen()) return nullptr;
    av_log_set_level(AV_LOG_QUIET);
    auto file = std::make_unique<CMediaReader>(std::move(input));
    return file->Open() ? file.release() : nullptr;
}
