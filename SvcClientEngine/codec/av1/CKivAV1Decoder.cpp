#include "CKivAV1Decoder.h"

#include <algorithm>
#include <cerrno>

#include "CKivDav1d.h"
#include "IKivVideoSample.h"
#include "KivIsHeldByOthers.h"
#include "KivSpeaker.h"
#include "KoTime.h"
#include "MetadataObu.h"

namespace torva {
namespace {

constexpr uint32_t kPrefix = 4;  // before each received unit
constexpr int kTryAgain = DAV1D_ERR(EAGAIN);

constexpr uint8_t GetObuType(uint8_t header) {
    return header >> 3 & 15;
}

// The receive channel reads metadata itself; dav1d would only write a log line for each unit.
std::span<const uint8_t> SkipMetadata(std::span<const uint8_t> units) {
    while (!units.empty() && GetObuType(units[0]) == kObuTypeMetadata) {
        ObuView obu;
        if (!ReadObu(units, obu)) return {};
        units = units.subspan(obu.total_size);
    }
    return units;
}

uint32_t GetTemporalId(std::span<const uint8_t> unit) {
    const bool extended = unit.size() >= 2 && (unit[0] & 4) != 0;
    return extended ? unit[1] >> 5 : 0;
}

// For log lines
struct Copying {
    const uint8_t* target;
    std::span<const uint8_t> source;
};
CKoTextFormator& operator<<(CKoTextFormator& line, const Copying& copying) {
    const uint8_t* const begin = copying.source.data();
    const size_t size = copying.source.size();
    const uint8_t* const target_end = copying.target ? copying.target + size : nullptr;
    return line << ",pDstBuffer=" << static_cast<const void*>(copying.target)
                << ",pSrcBuffer=" << static_cast<const void*>(begin - kPrefix) << ",iOBUSize," << size
                << ",pSrcValidStart" << static_cast<const void*>(begin)
                << ",pDstBufferEnd=" << static_cast<const void*>(target_end)
                << ",pSrcBufferEnd=" << static_cast<const void*>(begin + size);
}

}  // namespace

struct CKivAV1Decoder::Unit {
    const std::shared_ptr<CKivDav1d> library;  // the sink may reset or end the decoder
    uint32_t time_stamp;
    std::span<const uint8_t> bytes;
    uint32_t temporal_id = GetTemporalId(bytes);
    uint64_t begin = KivNowMs();
    bool picture = false;         // came out
    KivResult output = ZEL_S_OK;  // of the last picture that didn't
};

CKivAV1Decoder::CKivAV1Decoder(IKivVideoSampleAllocator* allocator) : m_pSampleAllocator(allocator) {}

CKivAV1Decoder::~CKivAV1Decoder() {
    KivLogThis(3, "CKivAV1Decoder::~CKivAV1Decoder begin");
    CKivAV1Decoder::Uninit();
    KivLogThis(2, "CKivAV1Decoder::~CKivAV1Decoder end");
}

KivResult CKivAV1Decoder::Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                               IKivVideoDecoderSink* sink) {
    if (hardware == 1) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    if (m_library) return ZEL_S_OK;
    m_pSink = sink;
    m_library = std::make_shared<CKivDav1d>(m_pSampleAllocator.Get());
    const KivResult result = Open(video_type);
    if (result != ZEL_S_OK) {
        m_library.reset();
    } else {
        m_eCodecType = codec_type;
    }
    return result;
}

KivResult CKivAV1Decoder::Open(uint32_t video_type) {
    if (const KivResult result = m_library->Open(); result != ZEL_S_OK) {
        KivLogThis(0, "CKivAV1Decoder::Init(),  Init decode module failed.  ");
        return result;
    }
    if (m_Converter.Init(nullptr) == 0) return ZEL_E_FAIL;
    const uint32_t color_space = KivVideoTypeToPixelFormat(video_type);
    if (color_space == kKivNoPixelFormat) return ZEL_E_NOTIMPL;
    m_iColorSpace = color_space;
    return ZEL_S_OK;
}

KivResult CKivAV1Decoder::Uninit() {
    Guard guard(m_Lock);
    m_library.reset();
    m_dump.Close();
    return ZEL_S_OK;
}

KivResult CKivAV1Decoder::Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) {
    Guard guard(m_Lock);
    KivResult result = Uninit();
    KivLogThis(2, "CKivAV1Decoder::Reset Uninit, ret = ", result);
    result = Init(video_type, codec_type, hardware, m_pSink);
    KivLogThis(2, "CKivAV1Decoder::Reset Init, ret = ", result);
    return result;
}

KivResult CKivAV1Decoder::GetCodecType(uint32_t* codec_type) {
    if (!codec_type) return ZEL_E_POINTER;
    Guard guard(m_Lock);
    *codec_type = m_eCodecType;
    return ZEL_S_OK;
}

KivResult CKivAV1Decoder::IsHWDecoder(uint32_t* hardware) {
    if (!hardware) return ZEL_E_POINTER;
    *hardware = 0;
    return ZEL_S_OK;
}

KivResult CKivAV1Decoder::DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                      uint8_t* picture_out, uint8_t last_unit) {
    const KivPtr<IKivDecoder> self(this);  // until the lock is free
    Guard guard(m_Lock);
    if (picture_out) *picture_out = 0;
    if (!m_pSink) return ZEL_E_INVALIDARG;
    if (!m_library) return ZEL_E_POINTER;
    if (!data || length < static_cast<int32_t>(kPrefix)) return ZEL_E_INVALIDARG;
    if (!m_pSampleAllocator) return ZEL_E_OUTOFMEMORY;
    const std::span received(data + kPrefix, static_cast<size_t>(length) - kPrefix);
    if (received.empty()) return ZEL_E_FAIL;
    m_dump.Write(received, last_unit != 0);
    if (m_unfinished != time_stamp) m_library->BeginPicture();
    m_unfinished = last_unit != 0 ? std::nullopt : std::optional(time_stamp);

    Unit unit{m_library, time_stamp, SkipMetadata(received)};
    if (unit.bytes.empty()) return ZEL_S_OK;
    const KivResult result = Decode(unit);
    if (picture_out) *picture_out = unit.picture;
    return unit.temporal_id == 0 ? result : ZEL_S_OK;
}

// The sink has not ended, reset or given back the decoder while this unit is in work.
bool CKivAV1Decoder::IsWanted(const Unit& unit) {
    return unit.library == m_library && KivIsHeldByOthers(*this);
}

// Calls the sink as long as that is so.
template <class... Parameters, class... Arguments>
bool CKivAV1Decoder::Tell(const Unit& unit, KivResult (IKivVideoDecoderSink::*call)(Parameters...),
                          Arguments... arguments) {
    if (!IsWanted(unit)) return false;
    (m_pSink->*call)(arguments...);
    return IsWanted(unit);
}

KivResult CKivAV1Decoder::Decode(Unit& unit) {
    CKivDav1d& library = *unit.library;
    Dav1dData data{};
    uint8_t* const copy = library.data_create(&data, unit.bytes.size());
    if (!copy) {
        KivLogThis(2, "CKivAV1Decoder::DecodeFrame, Exception Found! trace memcpy status ",
                   Copying{copy, unit.bytes});
        return ZEL_E_FAIL;
    }
    KivLogEvery(300, 2, "CKivAV1Decoder::DecodeFrame, trace memcpy status ", Copying{copy, unit.bytes},
                KivThis{this});
    std::ranges::copy(unit.bytes, copy);

    int code = 0;
    do {
        code = library.send_data(library.Context(), &data);
        if (code != 0 && code != kTryAgain) {
            KivLogEvery(300, 2, "CKivAV1Decoder::DecodeFrame tu:", unit.time_stamp, " tid:", unit.temporal_id,
                        " obu_size:", unit.bytes.size(), " dav1d_send_data:", code);
            break;
        }
        code = TakePictures(unit);
    } while (data.sz != 0 && IsWanted(unit));
    library.data_unref(&data);
    return code == kTryAgain ? unit.output : ZEL_E_FAIL;
}

// What dav1d answered in place of another picture.
int CKivAV1Decoder::TakePictures(Unit& unit) {
    CKivDav1d& library = *unit.library;
    while (IsWanted(unit)) {
        Dav1dPicture picture{};
        if (const int code = library.get_picture(library.Context(), &picture); code != 0) {
            if (code != kTryAgain) {
                KivLogEvery(300, 2, "CKivAV1Decoder::DecodeFrame tu:", unit.time_stamp,
                            " tid:", unit.temporal_id, " obu_size:", unit.bytes.size(),
                            " dav1d_get_picture:", code, KivThis{this});
            }
            return code;
        }
        if (!library.HasTimeFor(picture)) {
            library.picture_unref(&picture);
            library.flush(library.Context());  // with the rest of the unit
            return DAV1D_ERR(EINVAL);
        }
        const KivResult result = OutputPicture(picture, unit);
        library.picture_unref(&picture);
        if (result != ZEL_S_OK) unit.output = ZEL_E_FAIL;
        KivLogEvery(300, 2, "CKivAV1Decoder::DecodeFrame tu:", unit.time_stamp, " tid:", unit.temporal_id,
                    " obu_size:", unit.bytes.size(), " decode_time:", KivNowMs() - unit.begin,
                    " OutputFrame:", result, KivThis{this});
    }
    return kTryAgain;
}

KivResult CKivAV1Decoder::OutputPicture(const Dav1dPicture& picture, Unit& unit) {
    const KivPictureView decoded = CKivAV1Pictures::View(picture);
    const KivDecodedSize size{decoded.width, decoded.height};
    if (!Tell(unit, &IKivVideoDecoderSink::OnDecodedSize, &size) || !ReportColor(picture, unit))
        return ZEL_S_OK;

    const KivVideoFormat format{.video_type = KivPixelFormatToVideoType(m_iColorSpace),
                                .width = decoded.width,
                                .height = decoded.height,
                                .timestamp = unit.time_stamp};
    KivPtr<IKivVideoSample> sample;
    if (m_pSampleAllocator->GetSample(&format, sample.Out(), true) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    const KivPictureView target = KivViewSample(sample.Get());
    if (target.video_type == decoded.video_type) {
        KivCopyPicture(decoded, target);
    } else {
        // The converter leaves out an odd last column and row of 4:2:0.
        if (KivGetVideoType(target.video_type).Is420())
            KivPaintAround(target, 0, 0, target.width & ~1u, target.height & ~1u);
        if (const KivResult result = m_Converter.DoConvert(decoded, target); result != ZEL_S_OK) return result;
    }
    unit.picture = true;
    Tell(unit, &IKivVideoDecoderSink::OnDecoded, sample.Get(), 0);
    return ZEL_S_OK;
}

bool CKivAV1Decoder::ReportColor(const Dav1dPicture& picture, const Unit& unit) {
    constexpr uint8_t unspecified = 2;
    const Dav1dSequenceHeader& header = *picture.seq_hdr;
    KivColorDescription color{
        1,          header.color_range != 0, header.color_description_present != 0, unspecified, unspecified,
        unspecified};
    if (color.description_present) {
        color.primaries = static_cast<uint8_t>(header.pri);
        color.transfer = static_cast<uint8_t>(header.trc);
        color.matrix = static_cast<uint8_t>(header.mtrx);
    }
    return Tell(unit, &IKivVideoDecoderSink::OnDecodeColorInfo, &color);
}

KivResult CKivAV1Decoder::ParseSequenceHeader(const uint8_t* unit_header, const Bytes* unit, uint32_t length) {
    constexpr uint8_t kSequenceHeader = 1;
    if (!unit_header || !unit) return ZEL_E_INVALIDARG;
    if (GetObuType(*unit_header) != kSequenceHeader) return ZEL_S_OK;
    Guard guard(m_Lock);
    if (!m_library) return ZEL_E_POINTER;
    Dav1dSequenceHeader header;
    if (m_library->parse_sequence_header(&header, unit->data, unit->size) != 0) {
        KivLogThis(2, "CKivAV1Decoder::ParseSequenceHeader, Parse sequence header failed ,obu_type=",
                   uint32_t{kSequenceHeader}, ",obu_len=", length);
        return ZEL_E_FAIL;
    }
    if (header.pri == DAV1D_COLOR_PRI_BT709 && header.trc == DAV1D_TRC_BT709 &&
        header.mtrx == DAV1D_MC_IDENTITY) {
        m_iColorSpace = KivVideoTypeToPixelFormat(zel::ZelRGB24);
        KivLogThis(2, "CKivAV1Decoder::ParseSequenceHeader, RGB format parsed,m_iColorSpace=", m_iColorSpace);
    }
    return ZEL_S_OK;
}

}  // namespace torva
