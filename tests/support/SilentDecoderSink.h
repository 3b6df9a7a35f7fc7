/*
 * Answers each callback of a decoder's sink with ZEL_S_OK and keeps no state, so a test's sink can
 * derive from it and override just what it wants to watch. Nothing that is passed in gets read,
 * changed or held.
 */
#pragma once

#include "IKivDecoder.h"

namespace kivtest {

// Takes everything that a decoder tells and does nothing: the base of sinks that care for little.
class SilentDecoderSink : public torva::IKivVideoDecoderSink {
public:
    // Virtual, so that a derived sink may be deleted through a pointer to this class.
    virtual ~SilentDecoderSink() = default;

    // Takes no reference to the sample. A derived sink that wants the picture after the call has
    // to take one itself.
    KivResult OnDecoded(torva::IKivVideoSample*, uint8_t) override { return ZEL_S_OK; }
    KivResult OnDecodedAndRendered(uint32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnParsedNalUnit(const torva::KivVideoFormat*, const uint8_t*, uint32_t, uint8_t) override {
        return ZEL_S_OK;
    }
    KivResult Reserved3() override { return ZEL_S_OK; }
    KivResult OnKeyFrameLost() override { return ZEL_S_OK; }
    KivResult LTRrecoveryRequest(const uint8_t*) override { return ZEL_S_OK; }
    KivResult OnLTRMarking(const uint8_t*) override { return ZEL_S_OK; }
    KivResult OnErrorConcealment() override { return ZEL_S_OK; }
    KivResult OnDataNotSupported() override { return ZEL_S_OK; }
    KivResult OnCodecXWareTypeChange(uint32_t) override { return ZEL_S_OK; }
    KivResult OnDecodeContentChange(int32_t, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult OnDecodedSize(const torva::KivDecodedSize*) override { return ZEL_S_OK; }
    KivResult OnDecodeSEIImmersiveSharingVideoPos(const uint32_t*) override { return ZEL_S_OK; }
    KivResult Reserved13() override { return ZEL_S_OK; }
    KivResult SetSuperResSideData(uint64_t) override { return ZEL_S_OK; }
    // The output arguments are left as they were although the call succeeds, so the caller finds
    // its own values in them.
    KivResult ApplySuperResolutionStrategy(const CodecPictureInfo*, uint8_t* const*, uint32_t*, uint32_t*,
                                           VPPictureInfo*) override {
        return ZEL_S_OK;
    }
    KivResult OnDecodeColorInfo(const torva::KivColorDescription*) override { return ZEL_S_OK; }
};

}  // namespace kivtest
