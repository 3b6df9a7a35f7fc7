/*
 * Declares the transcoder that the host drives and the engine that makes such objects. The
 * transcoder keeps its settings over any number of Init and Uninit rounds, while all that one
 * round needs sits in a run, shared with the calls in progress. The engine gives each transcoder a
 * copy of its tools.
 */
#pragma once

#include <memory>
#include <mutex>

#include "CPnUnknown.h"
#include "CTranscoderRun.h"
#include "IKivTranscoder.h"
#include "IKivTranscoderEngine.h"

namespace torva {

// Settings, and the run that they are for.
class CKivTranscoder final : public CPnUnknown<IKivTranscoder, IKivVideoTransport> {
public:
    explicit CKivTranscoder(const KivTranscoderTools& tools) : m_tools(tools) {}

    uint32_t AddRef() override;
    uint32_t Release() override;

    KivResult Init(const KivTranscoderParam* param, IKivTranscoderSink* sink) override;
    KivResult Uninit() override;
    KivResult AddInputStream(uint32_t stream_id, uint32_t type) override;
    KivResult RemoveInputStream(uint32_t stream_id) override;
    KivResult FrameDataIndication(uint32_t stream_id, const KivVideoFormat* format, const uint8_t* data,
                                  uint32_t length, uint32_t flags) override;
    KivResult Process(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) override;
    // The Reserved methods do nothing and report success; the one with a pointer rejects null but
    // writes nothing through it.
    KivResult Reserved10() override { return ZEL_S_OK; }
    KivResult Reserved11() override { return ZEL_S_OK; }
    KivResult Reserved12(void* value) override { return value ? ZEL_S_OK : ZEL_E_POINTER; }
    KivResult GetDefaultConfig(KivTranscoderParam* param) override;
    KivResult GetStatistics(KivTranscoderStatistics* statistics) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult Reserved16() override { return ZEL_S_OK; }

    // A unit that the host wants among those that come out.
    KivResult OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                            uint32_t flags) override;

private:
    using Run = std::shared_ptr<CTranscoderRun>;

    // Detaches the sink also for a host that releases the transcoder without Uninit.
    ~CKivTranscoder() override { Uninit(); }
    Run GetRun();
    Run Replace(Run run);
    KivResult SetHardware(bool hardware);
    KivResult SetEncoderThreads(uint16_t threads);

    // Const, so it is read without the mutex.
    const KivTranscoderTools m_tools;
    std::mutex m_mutex;  // guards these; a leaf
    // Copied into a run at Init, and pushed to a live run when an option changes.
    KivTranscoderSettings m_settings;
    Run m_run;  // null before Init
};

class CKivTranscoderEngine final : public CPnUnknown<IKivTranscoderEngine> {
public:
    explicit CKivTranscoderEngine(const KivTranscoderTools& tools) : m_tools(tools) {}

    KivResult GetVersion(uint32_t* major, uint32_t* minor) override;
    KivResult CreateTranscoder(IKivTranscoder** out) override;

private:
    const KivTranscoderTools m_tools;
};

}  // namespace torva
