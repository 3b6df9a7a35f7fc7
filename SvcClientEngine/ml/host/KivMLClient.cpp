#include "KivMLClient.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <utility>

#include "CHostRequests.h"
#include "CHostVerifier.h"
#include "CMLEngineSinks.h"
#include "GetZmlHostPath.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivMLHostAgent.h"
#include "KoThread.h"

namespace torva {

class KivMLClient::Imp {
public:
    Imp()
        : agent([this](const std::string& path) { return verifier.verify(path); },
                [this](const std::string& version) { onModelVersion(version); }) {}
    ~Imp();

    bool startOnStarterThread();

    // Runs a setting on the starter's thread, behind the start and the settings before it. Before any start it
    // runs here, and its answer is given.
    template <class Call>
    bool perform(Call call, const char* complaint) {
        AKoThread* const thread = starter;
        if (!thread) return call();
        const KivResult result = KoPostInvoke(thread, [call] { call(); });
        if (result != ZEL_S_OK) KivLog(0, complaint, result);
        return true;
    }

    CHostVerifier verifier;
    CMLEngineSinks sinks;
    KivMLHostAgent agent;
    CHostRequests requests{agent};

    std::atomic<AKoThread*> starter{nullptr};  // made once, under `lock`
    std::atomic<bool> started{false};
    std::atomic<bool> failed{false};  // to start
    HANDLE wait_mask = nullptr;       // the starter's

    std::mutex lock;
    uint32_t mode = 0;  // guarded by `lock`, as is the next
    uint32_t vrk_users = 0;

private:
    void onModelVersion(const std::string& version);
};

// The agent goes first: from then on nothing that is still queued starts a host or waits for one.
KivMLClient::Imp::~Imp() {
    agent.stop();
    if (AKoThread* const thread = starter) {
        thread->Stop();
        if (thread->Join() != ZEL_S_OK)
            KivLogThis(0, "KivMLClient::~KivMLClient, failed to join startor thread");
        thread->Destory();
    }
    if (wait_mask) CloseHandle(wait_mask);
}

bool KivMLClient::Imp::startOnStarterThread() {
    const std::string path = GetZmlHostPath();
    if (path.empty()) {
        KivLog(0, "zmlipc>> KivMLClient::start() failed: zmlhost name is empty!");
        return false;
    }
    if (!verifier.verify(path)) return false;
    char shown[512];
    zel_get_filepath_trace(path.c_str(), shown, sizeof(shown));
    KivLog(2, "zmlipc>> KivMLClient::start(), zmlhost path =  ", shown);
    // Nobody here uses it, but other programs may look for it.
    wait_mask = CreateEventA(nullptr, FALSE, FALSE, "wait_mask");
    if (!wait_mask) {
        KivLog(2, "zmlipc>> KivMLClient::start failed by open event, errmsg=", std::strerror(errno));
        return false;
    }
    if (agent.start(path) != ZEL_S_OK) {
        KivLog(0, "zmlipc>>host agent start failed");
        return false;
    }
    return true;
}

void KivMLClient::Imp::onModelVersion(const std::string& version) {
    KivLog(2, "zmlipc>>KivMLClient::onIpcEvent = ", uint32_t{ipc::Event::kModelVersion});
    KivLog(2, "zmlipc>>KivMLClient::onIpcEvent, modelVersion ", version);
    sinks.callAll([&](IKivMLEngineSink& sink) { sink.OnModelVersion(version.c_str()); });
}

KivMLClient::KivMLClient() : m_imp(std::make_unique<Imp>()) {}
KivMLClient::~KivMLClient() = default;

bool KivMLClient::start() {
    const std::lock_guard lock(m_imp->lock);
    if (m_imp->starter) return !m_imp->failed;  // it isn't tried again
    AKoThread* thread = nullptr;
    KivResult result = CreateUserTaskThread("zml-starter", &thread);
    if (result != ZEL_S_OK) {
        KivLog(0, "KivMLClient::start failed to create a user thread, ", result);
        return false;
    }
    m_imp->starter = thread;
    result = KoPostInvoke(thread, [imp = m_imp.get()] {
        imp->started = KivCatchNoMemory(false, [=] { return imp->startOnStarterThread(); });
        imp->failed = !imp->started;
    });
    if (result != ZEL_S_OK) {
        m_imp->failed = true;
        KivLog(0, "KivMLClient::start failed to post start zml event, ", result);
        return false;
    }
    KivLog(2, "KivMLClient::start, end. m_bZmlStartStatus=", m_imp->started.load());
    return true;
}

bool KivMLClient::requestMask(const KivModelPicture& picture, uint8_t* mask, uint32_t capacity) {
    if (!m_imp->started) return false;
    m_imp->requests.askMask(picture, mask, capacity);
    return true;
}

bool KivMLClient::requestFenwaResult(const KivModelPicture& picture, KivFenwaModelOutput* result,
                                     bool skip_analysis) {
    result->answered = false;
    if (!m_imp->started) return false;
    m_imp->requests.askFenwa(picture, *result, skip_analysis);
    return true;
}

bool KivMLClient::requestContentbox(const KivModelPicture& picture, std::string& answer) {
    answer.clear();
    m_imp->requests.askContentBoxes(picture, answer);
    return true;
}

bool KivMLClient::requestScreenROI(const KivModelPicture& picture, std::string& answer) {
    answer.clear();
    m_imp->requests.askScreenRegions(picture, answer);
    return true;
}

bool KivMLClient::requestFaceROI(const uint8_t* picture, std::string& answer) {
    answer.clear();
    return m_imp->started && m_imp->requests.askFaces(picture, answer);
}

bool KivMLClient::getModelVersion(std::string& version) {
    if (!m_imp->started) return false;
    version = m_imp->agent.getModelVersion();
    return true;
}

bool KivMLClient::getModelLoadTime(uint32_t* time) {
    if (!m_imp->started) return false;
    *time = m_imp->agent.getModelLoadTime();
    return true;
}

bool KivMLClient::getModeType(uint32_t* mode) {
    const auto read = [=, this] { *mode = m_imp->agent.getModeType(); };
    AKoThread* const thread = m_imp->starter;
    IKoEventQueue* const queue = thread ? thread->GetEventQueue() : nullptr;
    if (!queue) {
        read();
        return true;
    }
    return queue->SendEvent(new CKoInvokeEvent(read)) == ZEL_S_OK;
}

bool KivMLClient::setModelType(uint32_t mode, uint32_t device_capacity) {
    // While anybody uses that runtime only modes that know it count.
    const auto is_for_vrk = [](uint32_t one) { return one >= 8 && one <= 10; };
    KivMLHostAgent& agent = m_imp->agent;
    const std::lock_guard lock(m_imp->lock);  // settings reach the host in the order that is kept here
    KivLog(2, "zmlipc>>KivMLClient::setModelType, modeType=", mode, ", devCapacity=", device_capacity,
           ", m_uEnableVrkCount=", m_imp->vrk_users);
    if (m_imp->vrk_users != 0 && !is_for_vrk(mode)) return true;
    if (std::exchange(m_imp->mode, mode) != mode) agent.resetModelLoadTime();
    return m_imp->perform([=, &agent] { return agent.setModeType(mode, device_capacity); },
                          "KivMLClient::setModelType failed, ");
}

bool KivMLClient::setPath(const std::string& path, uint32_t kind) {
    if (path.empty()) return false;
    if (path.size() >= ipc::Command::kTextSize) {
        KivLog(0, "zmlipc>>KivMLClient::setPath, path is too long, length=", path.size());
        return false;
    }
    KivMLHostAgent& agent = m_imp->agent;
    return m_imp->perform([=, &agent] { return agent.setModelPath(path, kind); },
                          "KivMLClient::setPath failed, ");
}

bool KivMLClient::setAutoSkipVBG(bool on) {
    KivMLHostAgent& agent = m_imp->agent;
    return m_imp->perform([=, &agent] { return agent.setAutoSkipVBG(on); },
                          "KivMLClient::setAutoSkipVBG failed, ");
}

void KivMLClient::enableVrk(bool on) {
    const std::lock_guard lock(m_imp->lock);
    m_imp->vrk_users += on ? 1 : -1;
    KivLog(2, "KivMLClient::enableVrk, m_uEnableVrkCount=", m_imp->vrk_users, ", bEnableVrk=", on);
}

void KivMLClient::addMLEngineSink(IKivMLEngineSink* sink) {
    if (!sink) return;
    m_imp->sinks.add(sink);
    KivLog(2, "zmlipc>>KivMLClient::addMLEngineSink = ", static_cast<const void*>(sink));
}

void KivMLClient::removeMLEngineSink(IKivMLEngineSink* sink) {
    if (!sink) return;
    m_imp->sinks.remove(sink);
    KivLog(2, "zmlipc>>KivMLClient::removeMLEngineSink = ", static_cast<const void*>(sink));
}

}  // namespace torva
