#include "tamsi.h"

#include <exception>
#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "CTextReader.h"
#include "KivFaults.h"

// Its header comes with one compiler only.
extern "C" void omp_set_max_active_levels(int levels);

namespace {

struct Task {
    uint32_t task_type, engine_type, device_type;
};
// Programs may leave their tasks to the end of the library.
std::mutex g_tasks_mutex;
std::list<Task> g_tasks;  // guarded by it

// Readers wait here for the next picture, whichever task's, until the library is unloaded.
class ReaderPool {
public:
    std::unique_ptr<CTextReader> Take() {
        std::lock_guard lock(m_mutex);
        if (m_free.empty()) return std::make_unique<CTextReader>();  // one at a time
        std::unique_ptr<CTextReader> reader = std::move(m_free.back());
        m_free.pop_back();
        return reader;
    }
    void GiveBack(std::unique_ptr<CTextReader> reader) {
        std::lock_guard lock(m_mutex);
        m_free.push_back(std::move(reader));
    }

private:
    std::mutex m_mutex;
    std::vector<std::unique_ptr<CTextReader>> m_free;  // guarded by it
};
ReaderPool g_readers;

}  // namespace

void setVRKPath(const WCHAR*) {}
void setPluginModelPath(uint32_t, const WCHAR*) {}
void setLogPath(const WCHAR*) {}

void* initTask(uint32_t task_type, uint32_t engine_type, uint32_t device_type) {
    std::lock_guard lock(g_tasks_mutex);
    return &g_tasks.emplace_back(Task{task_type, engine_type, device_type});
}
void uninitTask(void* task) {
    std::lock_guard lock(g_tasks_mutex);
    g_tasks.remove_if([=](const Task& other) { return &other == task; });
}
uint32_t getTaskType(void* task) {
    return static_cast<Task*>(task)->task_type;
}
uint32_t getEngineType(void* task) {
    return static_cast<Task*>(task)->engine_type;
}
uint32_t getDeviceType(void* task) {
    return static_cast<Task*>(task)->device_type;
}

bool runTask(void* task, uint32_t, const tamsi::Frame* frame, tamsi::Results* results) {
    if (KivTakeFault("runTask") != 0 || !task || frame->channels != 3) return false;
    // Its helper threads cost several times what they bring. They are turned off for one thread only, which
    // therefore isn't the caller's.
    const auto read = [&] {
        omp_set_max_active_levels(0);
        std::unique_ptr<CTextReader> reader = g_readers.Take();
        if (!reader->IsReady()) return false;
        const bool done = reader->Read(*frame, *results);
        g_readers.GiveBack(std::move(reader));
        return done;
    };
    try {
        return std::async(std::launch::async, read).get();
    } catch (const std::exception&) {  // no memory, no thread
        return false;
    }
}
