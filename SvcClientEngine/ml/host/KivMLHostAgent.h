#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "CHostChannels.h"
#include "CHostSettings.h"
#include "CRequestTurn.h"
#include "KivGuarded.h"
#include "KivResult.h"

namespace torva {

// Keeps the host process running: starts it, starts it again when it dies, tells each new one what the last one
// was told, and answers its events. Any thread may call.
class KivMLHostAgent {
public:
    // Whether the file may be started: asked before every launch, on the launching thread, without a lock.
    using Verify = std::function<bool(const std::string& path)>;
    // The first host's model version, on its reader's thread, without a lock.
    using VersionEvent = std::function<void(const std::string& version)>;

    KivMLHostAgent(Verify verify, VersionEvent on_version);
    ~KivMLHostAgent();

    KivResult start(const std::string& path);  // ZEL_E_PLATFORM: it runs already
    // For good. No host runs afterwards, and nobody is called.
    void stop();

    // To the host that runs now; null: there is none.
    std::shared_ptr<CHostChannels> getChannels() const { return m_channels.Get(); }

    // False: no host was told. The first two are kept, and told to each host that is started after a death.
    bool setModeType(uint32_t mode, uint32_t device_capacity);
    bool setModelPath(const std::string& path, uint32_t kind);  // below Command::kTextSize, or it is cut
    bool setAutoSkipVBG(bool on);

    std::string getModelVersion() const { return m_model_version.Get(); }
    uint32_t getModeType() { return m_settings.Get().mode; }
    uint32_t getModelLoadTime() const;
    void resetModelLoadTime();

private:
    struct Launch;

    KivResult launch(uint32_t number);
    void tellSettings();
    void onProcessDied();
    void onEvent(Launch& from, const ipc::Event& event);
    void onInitConfirm(Launch& from, const ipc::Event::InitConfirm& confirmed);
    template <class Fill>
    bool sendCommand(ipc::Command::Id id, Fill fill);
    bool sendMode();
    bool sendPath(const std::string& path, uint32_t kind);

    const Verify m_verify;
    const VersionEvent m_on_version;

    // Lock order: the life cycle's, the turn, leaves. None is held while a thread is joined.
    std::mutex m_life;
    std::condition_variable m_death_handled;
    std::unique_ptr<Launch> m_launch;  // guarded by m_life, as the next
    bool m_handling_death = false;
    std::string m_path;                  // stays as it is from the first launch on
    std::atomic<bool> m_stopped{false};  // written under m_life, as the next
    std::atomic<uint32_t> m_deaths{0};

    // Held to write commands, and while a new host takes the place of the last.
    CRequestTurn m_command_turn;
    KivGuarded<std::shared_ptr<CHostChannels>> m_channels;

    KivGuarded<CHostSettings> m_settings;
    KivGuarded<std::string> m_model_version;
    std::atomic<uint32_t> m_model_load_time{0};
};

}  // namespace torva
