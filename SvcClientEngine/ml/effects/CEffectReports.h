#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "CKivHostLink.h"
#include "IKivFenwaFilterSink.h"

namespace torva {

// Brings reports to the host: from the one thread that `post` leads to, in the order in which they were made,
// without a lock.
class CEffectReports {
public:
    // Gives a call to the thread, or drops it. Called under a lock: it must not call anybody itself.
    using Post = std::function<void(std::function<void()>)>;

    explicit CEffectReports(Post post) : m_post(std::move(post)) {}
    CEffectReports(const CEffectReports&) = delete;
    CEffectReports& operator=(const CEffectReports&) = delete;
    // What was posted and hasn't come is not told any more.
    ~CEffectReports() { SetSink(nullptr); }

    void SetSink(IKivFenwaFilterSink* sink) {
        m_has_sink = sink != nullptr;
        m_sink->Set(sink);
    }
    bool HasSink() const { return m_has_sink; }

    void ReportGesture(int32_t code) {
        Report([=](IKivFenwaFilterSink& sink) { sink.ReportGesture(code); });
    }
    void ReportBrbState(bool away) {
        Report([=](IKivFenwaFilterSink& sink) { sink.ReportBrbState(away); });
    }

private:
    template <class Function>
    void Report(Function function) {
        m_post([sink = m_sink, function] { sink->Call(function); });
    }

    const Post m_post;
    const std::shared_ptr<CKivHostLink<IKivFenwaFilterSink>> m_sink =
        std::make_shared<CKivHostLink<IKivFenwaFilterSink>>();
    std::atomic<bool> m_has_sink{false};
};

}  // namespace torva
