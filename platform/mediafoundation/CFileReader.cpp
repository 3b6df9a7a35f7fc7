#include <libyuv.h>

#include <utility>

#include "CMediaFile.h"
#include "CPictureBuffer.h"
#include "CSample.h"
#include "KivFaults.h"
#include "LocalFiles.h"
#include "MediaFoundation.h"

namespace {

constexpr int64_t kSecond = 10'000'000;

// Both kinds of pictures share chroma between two columns and rows; an odd last one is left out.
int32_t ToEven(int32_t size) {
    return size & ~1;
}

class CDeviceManager final : public CObject<IMFDXGIDeviceManager> {
public:
    static constexpr UINT kToken = 1;
    HRESULT ResetDevice(IUnknown* device, UINT token) override {
        if (const uint32_t fault = KivTakeFault("IMFDXGIDeviceManager::ResetDevice"))
            return static_cast<HRESULT>(fault);
        if (token != kToken || !device) return E_INVALIDARG;
        m_device = KivPtr(device);
        return S_OK;
    }

private:
    void* Find(REFIID id) override {
        return id == IID_IUnknown || id == IID_IMFDXGIDeviceManager ? this : nullptr;
    }
    KivPtr<IUnknown> m_device;
};

// What the caller asked for: pictures of that kind, turned, and at another rate.
struct Output {
    bool nv12 = false;
    libyuv::RotationMode rotation = libyuv::kRotate0;  // clockwise
    int64_t interval = 0;                              // 0: as the film has them
    int32_t width = 0, height = 0;                     // with the rows that a decoder of H.264 adds
};

class CFileReader final : public CObject<IMFSourceReader> {
public:
    explicit CFileReader(std::unique_ptr<CMediaFile> file)
        : m_file(std::move(file)), m_current(DescribeFile()) {}

    HRESULT SetStreamSelection(DWORD, BOOL) override { return S_OK; }
    HRESULT GetNativeMediaType(DWORD, DWORD index, IMFMediaType** type) override {
        if (index != 0) return MF_E_NO_MORE_TYPES;
        *type = DescribeFile().Detach();
        return S_OK;
    }
    HRESULT GetCurrentMediaType(DWORD, IMFMediaType** type) override {
        if (const HRESULT fault = TakeResult("IMFSourceReader::GetCurrentMediaType")) return fault;
        *type = KivPtr(m_current).Detach();
        return S_OK;
    }
    HRESULT SetCurrentMediaType(DWORD, DWORD*, IMFMediaType* type) override;
    HRESULT SetCurrentPosition(REFGUID, REFPROPVARIANT position) override {
        m_picture = nullptr;
        m_has_ended = false;
        return m_file->Seek(position.hVal.QuadPart) ? S_OK : E_FAIL;
    }
    HRESULT ReadSample(DWORD, DWORD, DWORD* actual_stream, DWORD* flags, LONGLONG* time,
                       IMFSample** sample) override;
    HRESULT Flush(DWORD) override { return S_OK; }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown || id == IID_IMFSourceReader ? this : nullptr; }
    static HRESULT TakeResult(const char* call) { return static_cast<HRESULT>(KivTakeFault(call)); }

    KivPtr<IMFMediaType> DescribeFile() const;
    void ReadNext() {
        m_picture = m_file->Read(CMediaFile::Pixels::kI420);
        m_has_ended = !m_picture;
    }
    int64_t GoOn();
    std::vector<uint8_t> Copy(const CMediaFile::Picture& picture) const;

    const std::unique_ptr<CMediaFile> m_file;
    KivPtr<IMFMediaType> m_current;
    Output m_output;
    const CMediaFile::Picture* m_picture = nullptr;  // the one on show at m_time
    int64_t m_time = 0;
    bool m_has_ended = false;
};

KivPtr<IMFMediaType> CFileReader::DescribeFile() const {
    const CMediaFile::Stream& stream = m_file->GetStream();
    auto type = KivAdopt<IMFMediaType>(new CMediaType);
    GUID subtype = MFVideoFormat_H264;
    if (!stream.is_h264) subtype.Data1 = stream.codec_tag;
    type->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video);
    type->SetGUID(MF_MT_SUBTYPE, subtype);
    MFSetAttributeRatio(type.Get(), MF_MT_FRAME_SIZE, ToEven(stream.width), ToEven(stream.height));
    if (stream.rate_numerator != 0)
        MFSetAttributeRatio(type.Get(), MF_MT_FRAME_RATE, stream.rate_numerator, stream.rate_denominator);
    if (stream.bit_rate != 0) type->SetUINT32(MF_MT_AVG_BITRATE, stream.bit_rate);
    if (stream.profile != 0) type->SetUINT32(MF_MT_MPEG2_PROFILE, stream.profile);
    if (stream.level != 0) type->SetUINT32(MF_MT_MPEG2_LEVEL, stream.level);
    if (stream.rotation != 0) type->SetUINT32(MF_MT_VIDEO_ROTATION, stream.rotation);
    return type;
}

HRESULT CFileReader::SetCurrentMediaType(DWORD, DWORD*, IMFMediaType* type) {
    if (const HRESULT fault = TakeResult("IMFSourceReader::SetCurrentMediaType")) return fault;
    GUID subtype{};
    type->GetGUID(MF_MT_SUBTYPE, &subtype);
    if (subtype != MFVideoFormat_NV12 && subtype != MFVideoFormat_I420) return MF_E_INVALIDMEDIATYPE;
    UINT32 rotation = 0, numerator = 0, denominator = 1;
    type->GetUINT32(MF_MT_VIDEO_ROTATION, &rotation);
    MFGetAttributeRatio(type, MF_MT_FRAME_RATE, &numerator, &denominator);

    const CMediaFile::Stream& stream = m_file->GetStream();
    m_output = {.nv12 = subtype == MFVideoFormat_NV12,
                .rotation = static_cast<libyuv::RotationMode>((360 - rotation % 360) % 360),
                .interval = numerator == 0 ? 0 : kSecond * denominator / numerator,
                .width = ToEven(stream.width),
                .height = ToEven(stream.height)};
    if (rotation % 180 != 0) {
        std::swap(m_output.width, m_output.height);
    } else if (rotation == 0 && stream.is_h264) {
        m_output.width = (m_output.width + 15) / 16 * 16;
        m_output.height = (m_output.height + 15) / 16 * 16;
    }
    m_current = DescribeFile();
    m_current->SetGUID(MF_MT_SUBTYPE, subtype);
    MFSetAttributeRatio(m_current.Get(), MF_MT_FRAME_SIZE, m_output.width, m_output.height);
    return S_OK;
}

// Moves to what is on show when the last sample ends, and tells how long that one lasts.
int64_t CFileReader::GoOn() {
    if (m_output.interval == 0) return std::exchange(m_picture, nullptr)->duration;
    const int64_t begin = m_time;
    int64_t end = m_picture->time + m_picture->duration;
    m_time += m_output.interval;
    // The next sample shows what is to be seen in its middle, so a film's short rest gets none of its own.
    while (m_picture && end <= m_time + m_output.interval / 2) {
        ReadNext();
        if (m_picture) end = m_picture->time + m_picture->duration;
    }
    return m_picture ? m_output.interval : end - begin;
}

// Tightly packed.
std::vector<uint8_t> CFileReader::Copy(const CMediaFile::Picture& picture) const {
    const int width = m_output.width, half = width / 2, half_rows = m_output.height / 2;
    const size_t luma = size_t(width) * m_output.height, chroma = size_t(half) * half_rows;
    std::vector<uint8_t> bytes(luma + 2 * chroma);
    uint8_t* const y = bytes.data();
    uint8_t* const u = y + luma;
    libyuv::I420Rotate(picture.planes[0], picture.strides[0], picture.planes[1], picture.strides[1],
                       picture.planes[2], picture.strides[2], y, width, u, half, u + chroma, half,
                       ToEven(picture.width), ToEven(picture.height), m_output.rotation);
    if (!m_output.nv12) return bytes;
    std::vector<uint8_t> pairs(2 * chroma);
    libyuv::MergeUVPlane(u, half, u + chroma, half, pairs.data(), 2 * half, half, half_rows);
    std::copy(pairs.begin(), pairs.end(), u);
    return bytes;
}

HRESULT CFileReader::ReadSample(DWORD, DWORD, DWORD* actual_stream, DWORD* flags, LONGLONG* time,
                                IMFSample** sample) {
    if (const HRESULT fault = TakeResult("IMFSourceReader::ReadSample")) return fault;
    if (!actual_stream || !flags || !time || !sample) return E_POINTER;
    *actual_stream = *flags = 0;
    *sample = nullptr;
    if (!m_picture && !m_has_ended) {
        ReadNext();
        if (m_picture) m_time = m_picture->time;
    }
    if (!m_picture) {
        *flags = MF_SOURCE_READERF_ENDOFSTREAM;
        return S_OK;
    }
    auto buffer = KivAdopt<IMFMediaBuffer>(new CPictureBuffer(Copy(*m_picture)));
    *time = m_time;
    *sample = new CSample(std::move(buffer), GoOn());
    return S_OK;
}

}  // namespace

HRESULT MediaFoundation::CreateDeviceManager(UINT* token, IMFDXGIDeviceManager** manager) {
    if (const uint32_t fault = KivTakeFault("MFCreateDXGIDeviceManager")) return static_cast<HRESULT>(fault);
    *token = CDeviceManager::kToken;
    *manager = new CDeviceManager;
    return S_OK;
}

HRESULT MediaFoundation::CreateFileReader(LPCWSTR url, IMFSourceReader** reader) {
    if (const uint32_t fault = KivTakeFault("MFCreateSourceReaderFromURL")) return static_cast<HRESULT>(fault);
    auto file = CMediaFile::OpenPath(KivLocalPath(KivNarrow(url)));
    if (!file || file->GetStream().width < 2 || file->GetStream().height < 2) return MF_E_INVALIDMEDIATYPE;
    *reader = new CFileReader(std::move(file));
    return S_OK;
}
