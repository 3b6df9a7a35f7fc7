#include "KivMLHostAgent.h"

#include <cstring>

#include "CHostLog.h"
#include "CHostProcess.h"
#include "HostCrash.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivModuleHandle.h"

namespace torva {

namespace {

constexpr uint32_t kMostDeaths = 20;
constexpr uint32_t kCommandBound = 1000;  // ms, for the turn and for a slot
constexpr uint32_t kEventWait = 5000;

std::string GetCommandLine(const std::string& path, uint32_t launch, bool after_death) {
    return "\"" + path + "\" PID=" + std::to_string(KivGetCurrentProcessId()) +
           " MID=" + std::to_string(launch) + (after_death ? " DEV=CPU " : " ");
}

}  // namespace

// One run of the host, with the threads that listen to it.
struct KivMLHostAgent::Launch {
    uint32_t number = 0;
    std::shared_ptr<CHostChannels> channels;
    std::unique_ptr<CHostProcess> process;
    std::atomic<uint32_t> process_id{0};  // as the host says, once it has
    CHostLog log;
    ipc::channel_reader<ipc::LogChannel> log_reader;
    ipc::channel_reader<ipc::EventChannel> event_reader;

    ~Launch() { disconnect(); }
    // Ends all waits for the host, and the two threads. What it has logged last is the most telling.
    void disconnect() {
        if (!channels) return;
        channels->interrupt();
        event_reader.stop();
        log_reader.stop();
        const auto add = [this](ipc::LogChunk& chunk) { log.add(chunk); };
        for (uint32_t left = ipc::LogChannel::slots; left > 0 && channels->log.read(add, 0); --left) {
        }
    }
};

KivMLHostAgent::KivMLHostAgent(Verify verify, VersionEvent on_version)
    : m_verify(std::move(verify)), m_on_version(std::move(on_version)) {}

KivMLHostAgent::~KivMLHostAgent() {
    stop();
}

KivResult KivMLHostAgent::start(const std::string& path) {
    const std::lock_guard life(m_life);
    if (m_stopped) return ZEL_E_FAIL;
    if (m_launch || m_handling_death) return ZEL_E_PLATFORM;
    m_path = path;
    return launch(1);
}

// With the life cycle's lock.
KivResult KivMLHostAgent::launch(uint32_t number) {
    const uint32_t own_process = KivGetCurrentProcessId();
    const std::string link = ipc::GetLinkName(own_process, number);
    KivLog(2, "zmlipc>> KivMLHostAgent::start, ipc_id=", link);
    auto launched = std::make_unique<Launch>();
    launched->number = number;
    launched->channels = CHostChannels::open(link);
    if (!launched->channels) {
        KivLogThis(0, "zmlipc>> KivMLHostAgent::start, failed to open IPC channels");
        return ZEL_E_FAIL;
    }
    launched->process =
        CHostProcess::launch(GetCommandLine(m_path, number, m_deaths != 0), [this] { onProcessDied(); });
    if (!launched->process) {
        KivLogThis(
            1, "zmlipc>> KivMLHostAgent::start, Failed to launch media process. Error code = ", GetLastError());
        return ZEL_E_FAIL;
    }
    launched->process_id = launched->process->id();
    KivLogThis(2, "zmlipc>> KivMLHostAgent::start, pid=", launched->process->id(), ", myid=", own_process);

    m_launch = std::move(launched);
    tellSettings();
    Launch& host = *m_launch;
    host.log_reader.start(
        CHostChannels::share(host.channels, &CHostChannels::log),
        [&host](ipc::LogChunk& chunk) { host.log.add(chunk); }, INFINITE);
    host.event_reader.start(
        CHostChannels::share(host.channels, &CHostChannels::events),
        [this, &host](ipc::Event& shared) {
            ipc::Event event;
            std::memcpy(&event, &shared, sizeof(event));
            onEvent(host, event);
        },
        kEventWait);
    return ZEL_S_OK;
}

// A setting that comes meanwhile waits for its turn, so the new host gets it last.
void KivMLHostAgent::tellSettings() {
    const CRequestTurn::Hold turn(m_command_turn, INFINITE);
    m_channels.Set(m_launch->channels);
    sendCommand(ipc::Command::kStart, [](ipc::Command& command) {
        command.first = 1;
        command.second = 0;
        command.process_id = KivGetCurrentProcessId();
    });
    const CHostSettings settings = m_settings.Get();
    if (m_deaths == 0 || settings.mode == 0) return;
    sendPath(settings.fenwa_path, ipc::Command::kFenwaModel);
    sendPath(settings.vrk_folder, ipc::Command::kVrkFolder);
    sendMode();
}

// On a thread of the system's.
void KivMLHostAgent::onProcessDied() {
    std::unique_lock life(m_life);
    if (m_stopped) return;
    std::unique_ptr<Launch> dead = std::move(m_launch);
    m_handling_death = true;
    life.unlock();

    m_channels.Set(nullptr);
    const uint32_t number = dead->number;
    const uint32_t process_id = dead->process_id;
    dead.reset();
    // Hosts may die because the machine has no memory left.
    const bool again =
        m_deaths < kMostDeaths && KivCatchNoMemory(false, [&] {
            KivLogThis(0, "zmlipc>> KivMLHostAgent::onProcessDied, host is died, pid=", process_id,
                       ", mid=", number);
            ReportHostCrash(this, number, process_id);
            return m_verify(m_path);
        });

    life.lock();
    if (again && !m_stopped) {
        ++m_deaths;
        KivCatchNoMemory([&] { launch(number + 1); });
    }
    m_handling_death = false;
    m_death_handled.notify_all();
}

void KivMLHostAgent::stop() {
    std::unique_lock life(m_life);
    if (m_stopped.exchange(true)) return;
    m_death_handled.wait(life, [this] { return !m_handling_death; });
    const std::unique_ptr<Launch> last = std::move(m_launch);
    life.unlock();

    const uint32_t number = last ? last->number : 0;
    KivLogThis(2, "zmlipc>> KivMLHostAgent::stop, mid=", number);
    m_channels.Set(nullptr);
    if (last) {
        last->disconnect();
        last->process->end();
    }
    KivLogThis(2, "zmlipc>> ZelHostAgent::stop done, mid=", number);
}

void KivMLHostAgent::onEvent(Launch& from, const ipc::Event& event) {
    switch (event.kind) {
        case ipc::Event::kInitConfirm:
            return onInitConfirm(from, event.init);
        case ipc::Event::kPing: {
            const CRequestTurn::Hold turn(m_command_turn, kCommandBound);
            if (turn) sendCommand(ipc::Command::kPong, [](ipc::Command&) {});
            return;
        }
        case ipc::Event::kModelVersion: {
            const std::string version(event.text, strnlen(event.text, sizeof(event.text)));
            m_model_version.Set(version);
            if (from.number == 1) m_on_version(version);
            return;
        }
        case ipc::Event::kModeType:
            m_settings.Use([&](CHostSettings& settings) { settings.mode = event.mode_type; });
            return;
        case ipc::Event::kModelLoadTime:
            m_model_load_time = event.model_load_time;
            return;
    }
}

void KivMLHostAgent::onInitConfirm(Launch& from, const ipc::Event::InitConfirm& confirmed) {
    const uint16_t* const version = confirmed.version;
    KivLogThis(2, "zmlipc>> ZelHostAgent::onInitConfirm, ver=", version[0], ".", version[1], ".", version[2],
               ".", version[3], ", pid=", confirmed.process_id, ", mid=", from.number);
    const uint32_t known = from.process_id.exchange(confirmed.process_id);
    if (known != confirmed.process_id) {
        KivLogThis(1, "zmlipc>> ZelHostAgent::onInitConfirm, pid=", confirmed.process_id,
                   " is not equal to hostPid=", known);
    }
}

// In the caller's turn, as the two below.
template <class Fill>
bool KivMLHostAgent::sendCommand(ipc::Command::Id id, Fill fill) {
    const std::shared_ptr<CHostChannels> channels = getChannels();
    return channels && channels->commands.write(
                           [&](ipc::Command& command) {
                               command.id = id;
                               fill(command);
                           },
                           kCommandBound);
}

// The mode as it is kept now: a host may have died since it was set.
bool KivMLHostAgent::sendMode() {
    const uint32_t deaths = m_deaths;
    const CHostSettings settings = m_settings.Use([&](CHostSettings& kept) {
        if (deaths != 0) kept.mode = GetModeAfterDeath(kept.mode);
        return kept;
    });
    if (deaths != 0) {
        KivLog(2, "zmlipc>>KivMLHostAgent::setModeType, zmlhost died ", deaths,
               " times, set modetype to : ", settings.mode);
    }
    return sendCommand(ipc::Command::kModeType, [&](ipc::Command& command) {
        command.first = settings.mode;
        command.second = settings.device_capacity;
    });
}

bool KivMLHostAgent::sendPath(const std::string& path, uint32_t kind) {
    if (kind == ipc::Command::kFenwaModel) KivLog(2, "zmlipc>>KivMLHostAgent::setFenwaModelPath, path=", path);
    if (kind == ipc::Command::kVrkFolder) KivLog(2, "zmlipc>>KivMLHostAgent::setVrkLibPath, path=", path);
    return sendCommand(ipc::Command::kPath, [&](ipc::Command& command) {
        command.text[path.copy(command.text, sizeof(command.text) - 1)] = 0;
        command.path_kind = kind;
    });
}

bool KivMLHostAgent::setModeType(uint32_t mode, uint32_t device_capacity) {
    if (m_stopped) return false;
    m_settings.Use([=](CHostSettings& settings) {
        settings.mode = mode;
        settings.device_capacity = device_capacity;
    });
    const CRequestTurn::Hold turn(m_command_turn, kCommandBound);
    return turn && sendMode();
}

bool KivMLHostAgent::setModelPath(const std::string& path, uint32_t kind) {
    if (m_stopped) return false;
    m_settings.Use([&](CHostSettings& settings) { settings.keepPath(path, kind); });
    const CRequestTurn::Hold turn(m_command_turn, kCommandBound);
    return turn && sendPath(path, kind);
}

bool KivMLHostAgent::setAutoSkipVBG(bool on) {
    if (m_stopped) return false;
    const CRequestTurn::Hold turn(m_command_turn, kCommandBound);
    return turn && sendCommand(ipc::Command::kAutoSkip, [=](ipc::Command& command) {
               command.first = 0;
               command.second = 1;
               command.flag = on;
           });
}

uint32_t KivMLHostAgent::getModelLoadTime() const {
    const uint32_t time = m_model_load_time;
    KivLogThis(2, "zmlipc>> KivMLHostAgent::getModelLoadTime, modelLoadTime=", time);
    return time;
}

void KivMLHostAgent::resetModelLoadTime() {
    m_model_load_time = 0;
    KivLogThis(2, "zmlipc>> KivMLHostAgent::retsetModelLoadTime");
}

}  // namespace torva
