/*
 * Sits between a channel and an encoder, so that a derived class can override the few calls it
 * cares about and leave the rest to reach the wrapped encoder. Most methods give Pass a pointer to
 * the interface's method together with their arguments; Pass makes the call, or answers ZEL_S_OK
 * when nothing is wrapped. Two queries answer ZEL_E_NOTIMPL in that case and do without Pass. What
 * is wrapped is settled once, on construction.
 */
#pragma once

#include "CPnUnknown.h"
#include "IKivEncoder.h"
#include "KivPtr.h"

namespace kivtest {

using namespace torva;

// An encoder that a host puts into a channel: passes its calls on to another one, or takes them and codes
// nothing.
class HostEncoder : public CPnUnknown<IKivEncoder> {
public:
    explicit HostEncoder(IKivEncoder* encoder = nullptr) : m_encoder(encoder) {}

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override {
        return Pass(&IKivEncoder::Init, param, sink);
    }
    KivResult Uninit() override { return Pass(&IKivEncoder::Uninit); }
    KivResult GetCodecType(uint32_t* type) override { return Pass(&IKivEncoder::GetCodecType, type); }
    KivResult SetDataSink(IKivDataSink* sink) override { return Pass(&IKivEncoder::SetDataSink, sink); }
    KivResult SetEncodeParam(const KivEncodeParam* param) override {
        return Pass(&IKivEncoder::SetEncodeParam, param);
    }
    KivResult Reserved9() override { return Pass(&IKivEncoder::Reserved9); }
    KivResult SetStatistics(const KivEncoderStatistics* statistics) override {
        return Pass(&IKivEncoder::SetStatistics, statistics);
    }
    // ZEL_S_OK would tell the caller that the structure had been filled, so without an encoder
    // this answers ZEL_E_NOTIMPL.
    KivResult GetStatistics(KivEncoderStatistics* statistics) override {
        return m_encoder ? m_encoder->GetStatistics(statistics) : ZEL_E_NOTIMPL;
    }
    KivResult EncodeFrame(IKivVideoSample* sample) override { return Pass(&IKivEncoder::EncodeFrame, sample); }
    KivResult GetPauseFrame(const KivVideoFormat* format, const uint8_t* data, int32_t length,
                            const uint8_t** bitstream, uint32_t* bitstream_length) override {
        return m_encoder ? m_encoder->GetPauseFrame(format, data, length, bitstream, bitstream_length)
                         : ZEL_E_NOTIMPL;
    }
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) override {
        return Pass(&IKivEncoder::EncodeKeyFrame, flag, layer);
    }
    KivResult OnLTRRecoveryRequest(const uint8_t* request) override {
        return Pass(&IKivEncoder::OnLTRRecoveryRequest, request);
    }
    KivResult OnLTRMarkFeedback(const uint8_t* feedback) override {
        return Pass(&IKivEncoder::OnLTRMarkFeedback, feedback);
    }
    KivResult SetOption(uint32_t option, const void* value) override {
        return Pass(&IKivEncoder::SetOption, option, value);
    }
    KivResult GetOption(uint32_t option, void* value) override {
        return Pass(&IKivEncoder::GetOption, option, value);
    }
    KivResult NotifyDataDropped(uint32_t frame_idc, uint32_t priority, uint32_t size, uint32_t extra) override {
        return Pass(&IKivEncoder::NotifyDataDropped, frame_idc, priority, size, extra);
    }

private:
    // Args are deduced from the method pointer alone: type_identity_t keeps the arguments out of
    // deduction, so they convert as in a plain call. For SetDataSink, Args becomes IKivDataSink*.
    template <class... Args>
    KivResult Pass(KivResult (IKivEncoder::*call)(Args...), std::type_identity_t<Args>... args) {
        // Dispatch stays virtual through a method pointer, so the wrapped encoder's own override
        // runs.
        return m_encoder ? (m_encoder.Get()->*call)(args...) : ZEL_S_OK;
    }

    const KivPtr<IKivEncoder> m_encoder;
};

}  // namespace kivtest
