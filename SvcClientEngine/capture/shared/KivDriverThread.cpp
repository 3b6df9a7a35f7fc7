#include "KivDriverThread.h"

#include <memory>

#include "KivComScope.h"
#include "KivLog.h"

namespace torva {

namespace {

using Call = std::function<void()>;

unsigned RunCall(void* argument) {
    const KivComScope com(COINIT_MULTITHREADED);
    const std::unique_ptr<Call> call(static_cast<Call*>(argument));
    return KivCatchNoMemory(1u, [&] {  // who waits finds no result
        (*call)();
        return 0u;
    });
}

}  // namespace

HANDLE KivBeginDriverThread(Call call) {
    auto argument = std::make_unique<Call>(std::move(call));
    const auto thread =
        reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, &RunCall, argument.get(), 0, nullptr));
    if (thread) (void)argument.release();
    return thread;
}

void KivAwaitDriver(HANDLE thread, uint32_t limit_ms) {
    if (WaitForSingleObject(thread, limit_ms) != WAIT_OBJECT_0)
        KivLog(0, "KivAwaitDriver(), a camera's driver takes more than ", limit_ms, " ms");
    CloseHandle(thread);
}

}  // namespace torva
