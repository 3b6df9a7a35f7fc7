#pragma once

#include <atomic>
#include <optional>

#include "CKivChannelTable.h"
#include "CKivVideoListenChannel.h"
#include "CKivVideoSourceChannel.h"
#include "CPnUnknown.h"
#include "IKivEngine.h"
#include "ZelConfigHelper.h"

namespace torva {

// The engine that hosts get. It has no lock of its own: its tables have.
class CKivEngineImp final : public CPnUnknown<IKivEngine> {
public:
    CKivEngineImp();

    KivResult GetVersion(uint32_t* major, uint32_t* minor) override;
    KivResult SetEngineSink(void* sink) override;
    void* GetEngineSink() override { return m_sink; }
    KivResult SetEngineFlag(bool flag) override;
    bool GetEngineFlag() override { return m_flag; }
    KivResult SetEngineContext(void* context) override;
    KivResult CreateVideoListenChannel(uint32_t source_id, uint32_t thread_mode, uint32_t video_type,
                                       uint32_t codec_type, uint32_t reserved,
                                       IKivVideoSampleAllocator* allocator,
                                       IKivVideoListenChannel** out) override;
    KivResult DestroyVideoListenChannel(uint32_t source_id) override;
    KivResult CreateVideoSourceChannel(uint32_t source_id, uint32_t app_type, uint32_t type,
                                       IKivVideoTransport* transport, IKivVideoSourceChannel** out) override;
    KivResult DestroyVideoSourceChannel(uint32_t source_id) override;
    KivResult UpdateUpLinkStat(uint32_t source_id, const uint32_t words[4]) override;
    KivResult HandleKeyFrameLost(uint32_t source_id) override;
    KivResult RequestIndication(uint32_t source_id, uint32_t type, const void* data) override;
    KivResult FeedbackIndication(uint32_t source_id, uint32_t type, const void* data) override;
    KivResult InitZelConfig(uint32_t call_id, int32_t session_type, int32_t direction) override;

private:
    ~CKivEngineImp() override;

    template <class Function>
    std::optional<KivResult> CallSource(uint32_t source_id, Function function);

    CKivChannelTable<CKivVideoSourceChannel> m_sources;
    CKivChannelTable<CKivVideoListenChannel> m_listeners;
    zelStore::ZelConfigHelper m_store;
    std::atomic<void*> m_sink{nullptr};
    std::atomic<void*> m_context{nullptr};
    std::atomic<bool> m_flag{false};
};

}  // namespace torva
