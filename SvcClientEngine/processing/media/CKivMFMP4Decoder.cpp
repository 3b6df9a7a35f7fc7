#include "CKivMFMP4Decoder.h"

#include <string_view>

#include "CMFBufferLock.h"
#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KivPictureView.h"
#include "MFFailure.h"

namespace torva {

CKivMFMP4Decoder::CKivMFMP4Decoder() : CKivBaseMP4Decoder(kKivVideoFile) {
    KivLogThis(2, "CKivMFMP4Decoder::CKivMFMP4Decoder()");
}

CKivMFMP4Decoder::~CKivMFMP4Decoder() {
    CKivMFMP4Decoder::UnInit();
    KivLogThis(2, "CKivMFMP4Decoder::~CKivMFMP4Decoder()");
}

KivResult CKivMFMP4Decoder::SetData(const char* path, uint32_t size, uint32_t strategy) {
    if (!path || size == 0) return ZEL_E_INVALIDARG;
    KivMFPlatform mf = KivGetMF();
    if (!mf->CreateAttributes || !mf->CreateMediaType || !mf->CreateSourceReaderFromURL ||
        !mf->CreateDXGIDeviceManager) {
        KivLogThis(0, "CKivMFMP4Decoder::SetData() MF has not init.");
        return ZEL_E_FAIL;
    }
    const std::string_view text(path, size);
    KivLogThis(2, "CKivMFMP4Decoder::SetData() begin, path=", text, " strategy=", strategy);
    UnInit();
    m_mf = std::move(mf);
    m_path = KivStringToWString(text);
    if (const KivResult result = CheckDecoderType(); result != ZEL_S_OK) {
        KivLog(0, "CKivMFMP4Decoder::SetData() checkDecoderType failed,hr=", result);
        return ZEL_E_FAIL;
    }
    KivResult result = InitParams(strategy);
    if (result == ZEL_S_OK) result = OpenReader();
    if (result == ZEL_S_OK) result = SetOutputType();
    if (result != ZEL_S_OK) return result;
    m_running = true;
    KivLogThis(2, "CKivMFMP4Decoder::SetData() success, url=", text, " hardware=", m_hardware);
    return ZEL_S_OK;
}

KivResult CKivMFMP4Decoder::Seek(uint32_t position) {
    if (!m_running) return ZEL_S_OK;
    KivLogThis(2, "CKivMFMP4Decoder::Seek()");
    Rewind();
    m_untold = 0;
    return CKivBaseMP4Decoder::Seek(position);
}

void CKivMFMP4Decoder::UnInit() {
    KivLogThis(2, "CKivMFMP4Decoder::UnInit()");
    CKivBaseMP4Decoder::UnInit();
    m_reader.Reset();
    m_attributes.Reset();
    m_mf.reset();
    m_path.clear();
    m_film = {};
    m_video_type = 0;
    m_hardware = false;
    m_untold = 0;
}

void CKivMFMP4Decoder::Rewind() {
    PROPVARIANT begin{};
    begin.vt = VT_I8;
    m_reader->SetCurrentPosition(GUID{}, begin);
}

HRESULT CKivMFMP4Decoder::ReadSample(KivPtr<IMFSample>& sample, bool& has_ended) {
    DWORD stream = 0, flags = 0;
    LONGLONG time = 0;
    const HRESULT hr =
        m_reader->ReadSample(MF_SOURCE_READER_FIRST_VIDEO_STREAM, 0, &stream, &flags, &time, sample.Out());
    if (MFFailed(hr, "CKivMFMP4Decoder::ReadOneSample() ReadSample failed")) return hr;
    has_ended = (flags & MF_SOURCE_READERF_ENDOFSTREAM) != 0;
    if (flags & MF_SOURCE_READERF_STREAMTICK) KivLogThis(1, "CKivMFMP4Decoder::ReadOneSample() stream tick");
    if (has_ended) return hr;
    if (flags & MF_SOURCE_READERF_NEWSTREAM) KivLogThis(1, "CKivMFMP4Decoder::ReadOneSample() new stream");
    if (flags & MF_SOURCE_READERF_NATIVEMEDIATYPECHANGED)
        KivLogThis(1, "CKivMFMP4Decoder::ReadOneSample() native type changed");
    if (flags & MF_SOURCE_READERF_CURRENTMEDIATYPECHANGED)
        KivLogThis(1, "CKivMFMP4Decoder::ReadOneSample() current type changed");
    return hr;
}

KivResult CKivMFMP4Decoder::ReadOneSample() {
    m_pending.Reset();
    KivPtr<IMFSample> sample;
    bool has_ended = false;
    if (FAILED(ReadSample(sample, has_ended))) return ZEL_E_FAIL;
    if (has_ended) {
        Rewind();
        // A film without pictures ends again at once.
        if (FAILED(ReadSample(sample, has_ended))) return ZEL_E_FAIL;
    }
    if (!sample) return ZEL_E_PLATFORM;
    LONGLONG duration = 0;
    if (MFFailed(sample->GetSampleDuration(&duration),
                 "CKivMFMP4Decoder::ReadOneSample() GetSampleDuration failed"))
        return ZEL_E_FAIL;
    SetSampleDuration(duration);
    return CopyPicture(*sample);
}

void CKivMFMP4Decoder::SetSampleDuration(int64_t duration) {
    constexpr int64_t kMillisecond = 10'000, kShortest = 10, kUnknown = 30;
    if (duration / kMillisecond < kShortest) {
        m_untold = 0;
        return SetDuration(m_film.frame_rate == 0 ? kUnknown : 1000 / m_film.frame_rate);
    }
    duration += m_untold;
    m_untold = duration % kMillisecond;
    SetDuration(duration / kMillisecond);
}

KivResult CKivMFMP4Decoder::CopyPicture(IMFSample& sample) {
    KivPtr<IMFMediaType> type;
    if (MFFailed(m_reader->GetCurrentMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, type.Out()),
                 "CKivMFMP4Decoder::ReadOneSample() GetCurrentMediaType failed"))
        return ZEL_E_FAIL;
    UINT32 width = m_film.width, height = m_film.height;
    MFGetAttributeSize(type.Get(), MF_MT_FRAME_SIZE, &width, &height);
    KivPtr<IMFMediaBuffer> buffer;
    if (MFFailed(sample.ConvertToContiguousBuffer(buffer.Out()),
                 "CKivMFMP4Decoder::ReadOneSample() ConvertToContiguousBuffer failed"))
        return ZEL_E_FAIL;
    const CMFBufferLock bytes(std::move(buffer));
    KivVideoFormat format{.video_type = m_video_type, .width = width, .height = height};
    if (!bytes.GetData() || KivCalcVideoFrameSize(format) > bytes.GetLength()) return ZEL_E_PLATFORM;

    KivPictureView decoded{.video_type = m_video_type, .width = width, .height = height};
    KivGetVideoPlanes(format, const_cast<uint8_t*>(bytes.GetData()), decoded.planes, decoded.strides);
    // Decoders fill the last blocks of rows and columns.
    const auto covers = [](uint32_t side, uint32_t film) {
        return side == film || side == (film + 15) / 16 * 16;
    };
    if (covers(width, m_film.width) && covers(height, m_film.height)) {
        decoded.width = format.width = m_film.width;
        decoded.height = format.height = m_film.height;
    }
    if (m_allocator->GetSample(&format, m_pending.Out(), true) != ZEL_S_OK) return ZEL_E_PLATFORM;
    KivCopyPicture(decoded, KivViewSample(m_pending.Get()));
    return ZEL_S_OK;
}

}  // namespace torva
