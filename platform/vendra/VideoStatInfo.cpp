#include <algorithm>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "KivFaults.h"
#include "KivResult.h"
#include "StoreReports.h"
#include "vendra.h"

namespace {

std::mutex g_lock;
// Guarded by g_lock. Never destroyed: threads may still report while the process ends.
auto& g_on_streams = *new std::function<void(uint32_t, const VideoStreamStat*)>;

// Keeps the numbers of the last report of each kind, for those who ask how a call is doing.
class CVideoStatInfo final : public VideoStatInfo {
public:
    CVideoStatInfo(uint32_t kind, uint32_t call_id) : m_kind(kind), m_call_id(call_id) {}
    bool IsFor(uint32_t kind, uint32_t call_id) const { return kind == m_kind && call_id == m_call_id; }
    std::vector<double> GetReport(std::string_view name) {
        std::lock_guard lock(m_lock);
        const auto report = m_reports.find(name);
        return report == m_reports.end() ? std::vector<double>() : report->second;
    }

    uint32_t GetCallId() const override { return m_call_id; }
    void SetBitrate(uint32_t last, uint32_t average, float fps) override {
        Keep("SetBitrate", {last, average, fps});
    }
    void SetEncodeLimits(uint32_t a, uint32_t b, uint32_t c) override { Keep("SetEncodeLimits", {a, b, c}); }
    void SetQualityStreak(uint32_t a, uint32_t b) override { Keep("SetQualityStreak", {a, b}); }
    void SetNoiseLevel(uint32_t level) override { Keep("SetNoiseLevel", {level}); }
    void SetRoiArea(uint32_t mean, uint32_t last) override { Keep("SetRoiArea", {mean, last}); }
    void SetResolution(uint32_t resolution) override { Keep("SetResolution", {resolution}); }
    void SetFrameRates(const float* rates, uint32_t count) override { KeepList("SetFrameRates", rates, count); }
    void SetProcessingTimes(uint32_t denoise, uint32_t downsample) override {
        Keep("SetProcessingTimes", {denoise, downsample});
    }
    void Reset() override {
        std::lock_guard lock(m_lock);
        m_reports.clear();
    }
    void SetCodec(uint32_t kind, const char*, const char*) override { Keep("SetCodec", {kind}); }
    void OnKeyFrameRequest(uint32_t requests, const VideoStreamStat*, uint32_t streams, bool all) override {
        Keep("OnKeyFrameRequest", {requests, streams, all});
    }
    void OnKeyFrameSent(uint32_t sent, const VideoStreamStat*, uint32_t stream) override {
        Keep("OnKeyFrameSent", {sent, stream});
    }
    void SetSendingBuffer(const float* ratios, uint32_t) override { KeepList("SetSendingBuffer", ratios, 6); }
    void SetStreamWords(const uint32_t* words, uint32_t count) override {
        KeepList("SetStreamWords", words, count);
    }
    void SetEncodeStreams(uint32_t count, uint32_t codec) override { Keep("SetEncodeStreams", {count, codec}); }
    void OnStreamEncoded(const VideoStreamStat*, uint32_t stream, bool size_changed, uint32_t frames) override {
        Keep("OnStreamEncoded", {stream, size_changed, frames});
    }
    void SetStreams(const VideoStreamStat* streams) override {
        std::unique_lock lock(g_lock);
        const auto reader = g_on_streams;
        lock.unlock();
        if (reader) reader(m_call_id, streams);
    }
    void OnStreamsChanged(const VideoStreamStat*, uint32_t count) override {
        Keep("OnStreamsChanged", {count});
    }
    void SetEncodedFrames(uint32_t frames) override { Keep("SetEncodedFrames", {frames}); }
    void SetDeliveredFrames(uint32_t frames) override { Keep("SetDeliveredFrames", {frames}); }
    void SetInputFrames(uint32_t frames) override { Keep("SetInputFrames", {frames}); }
    void SetRates(float input, float delivered, uint32_t oversize, uint32_t codec, uint32_t full,
                  uint32_t largest_key_frame, uint32_t speed) override {
        Keep("SetRates", {input, delivered, oversize, codec, full, largest_key_frame, speed});
    }

private:
    struct Number {
        template <class T>
        Number(T number) : value(number) {}
        operator double() const { return value; }
        double value;
    };
    void Keep(std::string_view name, std::initializer_list<Number> numbers) {
        KeepList(name, numbers.begin(), numbers.size());
    }
    template <class T>
    void KeepList(std::string_view name, const T* numbers, size_t count) {
        std::lock_guard lock(m_lock);
        m_reports[name].assign(numbers, numbers + (numbers ? count : 0));
    }

    const uint32_t m_kind;
    const uint32_t m_call_id;
    std::mutex m_lock;
    std::map<std::string_view, std::vector<double>> m_reports;  // guarded by m_lock
};

// As above.
std::vector<std::unique_ptr<CVideoStatInfo>>& g_entities = *new std::vector<std::unique_ptr<CVideoStatInfo>>;

auto Find(uint32_t kind, uint32_t call_id, const VideoStatInfo* entity) {
    return std::ranges::find_if(g_entities, [=](const auto& known) {
        return known->IsFor(kind, call_id) && (!entity || known.get() == entity);
    });
}

}  // namespace

int32_t createVendraEntity(uint32_t kind, uint32_t call_id, VideoStatInfo** entity) {
    if (!entity) return ZEL_E_POINTER;
    *entity = nullptr;
    const uint32_t answer = KivTakeFault("createVendraEntity");
    if (answer & 0xF000) return static_cast<int32_t>(answer);  // others aren't failures
    std::lock_guard lock(g_lock);
    *entity = g_entities.emplace_back(std::make_unique<CVideoStatInfo>(kind, call_id)).get();
    return static_cast<int32_t>(answer);
}

int32_t releaseVendraEntity(uint32_t kind, uint32_t call_id, VideoStatInfo* entity) {
    std::lock_guard lock(g_lock);
    const auto found = Find(kind, call_id, entity);
    if (!entity || found == g_entities.end()) return ZEL_E_INVALIDARG;
    g_entities.erase(found);
    return ZEL_S_OK;
}

std::vector<double> KivReadStatistics(uint32_t kind, uint32_t call_id, std::string_view report) {
    std::lock_guard lock(g_lock);
    const auto found = Find(kind, call_id, nullptr);
    return found == g_entities.end() ? std::vector<double>() : (*found)->GetReport(report);
}

void KivOnStreams(std::function<void(uint32_t, const VideoStreamStat*)> reader) {
    std::lock_guard lock(g_lock);
    g_on_streams = std::move(reader);
}
