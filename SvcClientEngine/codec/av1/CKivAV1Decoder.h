#pragma once

#include <memory>
#include <optional>
#include <span>

#include "CKivAV1DecoderDump.h"
#include "CKivVideoColorspaceConverter.h"
#include "CPnUnknown.h"
#include "IKivDecoder.h"
#include "IKivVideoSampleAllocator.h"
#include "KivEncodeParam.h"
#include "KivVideoTypes.h"
#include "KoMutex.h"

struct Dav1dPicture;

namespace torva {

class CKivDav1d;

// The software AV1 decoder of the receive side: units in, pictures out to the sink in the same call. Its lock
// is held during each call, the sink's calls included. A sink may do all with the decoder there, also end or
// reset it and give back the last reference; of the unit in work it hears no more then.
class CKivAV1Decoder : public CPnUnknown<IKivDecoder> {
public:
    explicit CKivAV1Decoder(IKivVideoSampleAllocator* allocator);

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t, const void*) override { return ZEL_S_OK; }
    KivResult GetOption(uint32_t, void*) override { return ZEL_S_OK; }
    // Failures of the upper temporal layers are no failures: nothing depends on them.
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* picture_out,
                          uint8_t last_unit) override;
    KivResult SetP2Pmode(uint8_t) override { return ZEL_S_OK; }
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult IsHWDecoder(uint32_t* hardware) override;
    KivResult SetDecoderFlag(uint8_t) override { return ZEL_S_OK; }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetHWDecoderParams(uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }

    struct Bytes {
        const uint8_t* data;
        size_t size;
    };
    // Where the unit is a sequence header of an RGB stream, pictures come out as RGB24 from now on. `length` is
    // for the log.
    virtual KivResult ParseSequenceHeader(const uint8_t* unit_header, const Bytes* unit, uint32_t length);

private:
    struct Unit;  // in work
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

    ~CKivAV1Decoder() override;
    KivResult Open(uint32_t video_type);
    bool IsWanted(const Unit& unit);
    template <class... Parameters, class... Arguments>
    bool Tell(const Unit& unit, KivResult (IKivVideoDecoderSink::*call)(Parameters...), Arguments... arguments);
    KivResult Decode(Unit& unit);
    int TakePictures(Unit& unit);
    KivResult OutputPicture(const Dav1dPicture& picture, Unit& unit);
    bool ReportColor(const Dav1dPicture& picture, const Unit& unit);

    CKoMutexThreadRecursive m_Lock;  // guards what follows
    IKivVideoDecoderSink* m_pSink = nullptr;
    const KivPtr<IKivVideoSampleAllocator> m_pSampleAllocator;
    std::shared_ptr<CKivDav1d> m_library;  // null: not initialised
    CKivVideoColorspaceConverter m_Converter;
    uint32_t m_iColorSpace = KivVideoTypeToPixelFormat(zel::ZelI420);  // of the pictures that come out
    uint32_t m_eCodecType = KIV_CODEC_AV1;
    CKivAV1DecoderDump m_dump{this};
    std::optional<uint32_t> m_unfinished;  // time stamp of a received picture that more units belong to
};

}  // namespace torva
