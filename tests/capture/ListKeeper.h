#pragma once

#include <future>
#include <map>

#include "CameraHost.h"

namespace kivtest {

// Keeps the lists of cameras as a host does, and answers as the test wants it.
class ListKeeper final : public torva::IKivVideoCapDeviceSink {
public:
    void SetCapability(const char* key, uint32_t key_length, const char* text, uint32_t text_length) override {
        const std::lock_guard guard(m_lock);
        m_kept[std::string(key, key_length)] = std::string(text, text_length);
    }
    void GetCapability(const char* key, uint32_t key_length, uint32_t room) override {
        EXPECT_EQ(room, 4095u);
        if (answer) answer(std::string(key, key_length));
    }
    void OnCapQueryResult(KivResult result) override { m_ended.set_value(result); }

    // The result of the reading that is under way.
    KivResult Await() {
        const KivResult result = m_ended.get_future().get();
        m_ended = {};
        return result;
    }
    std::map<std::string, std::string> GetKept() {
        const std::lock_guard guard(m_lock);
        return m_kept;
    }

    std::function<void(const std::string& key)> answer;

private:
    std::promise<KivResult> m_ended;
    std::mutex m_lock;
    std::map<std::string, std::string> m_kept;  // guarded by m_lock
};

}  // namespace kivtest
