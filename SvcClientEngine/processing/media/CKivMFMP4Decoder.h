#pragma once

#include "CKivBaseMP4Decoder.h"
#include "KivMFPlatform.h"
#include "KivString.h"

namespace torva {

// Films through the system's own reader, decoded in hardware where that is worth it.
class CKivMFMP4Decoder final : public CKivBaseMP4Decoder {
public:
    CKivMFMP4Decoder();
    ~CKivMFMP4Decoder() override;

    KivResult SetData(const char* path, uint32_t size, uint32_t strategy) override;
    KivResult Seek(uint32_t position) override;

private:
    struct Film {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t rotation = 0;    // degrees
        uint32_t frame_rate = 0;  // 0: unknown
        bool is_demanding = false;
    };

    KivResult ReadOneSample() override;
    void UnInit() override;

    // Opening, step by step.
    KivResult CheckDecoderType();
    KivResult InitParams(uint32_t strategy);
    KivResult InitHWParams();
    KivResult InitSWParams();
    KivResult OpenReader();
    KivResult SetOutputType();

    void Rewind();
    HRESULT ReadSample(KivPtr<IMFSample>& sample, bool& has_ended);
    void SetSampleDuration(int64_t duration);
    KivResult CopyPicture(IMFSample& sample);

    KivMFPlatform m_mf;
    KivPtr<IMFAttributes> m_attributes;  // for the reader
    KivPtr<IMFSourceReader> m_reader;
    KivWString m_path;
    Film m_film;
    uint32_t m_video_type = 0;  // of the pictures that the reader gives
    bool m_hardware = false;
    int64_t m_untold = 0;  // 100 ns; of the durations so far what whole milliseconds left over
};

}  // namespace torva
