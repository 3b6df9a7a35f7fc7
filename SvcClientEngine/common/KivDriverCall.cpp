#include "KivDriverCall.h"

#include <memory>

#include "KivComScope.h"
#include "KivLog.h"
#include "libloaderapi.h"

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

void KivStayLoaded() {
    HMODULE self = nullptr;
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                       reinterpret_cast<LPCWSTR>(&RunCall), &self);
}

bool KivAwaitDriver(HANDLE object, uint32_t limit_ms) {
    if (WaitForSingleObject(object, limit_ms) == WAIT_OBJECT_0) return true;
    KivLog(0, "KivAwaitDriver(), a driver takes more than ", limit_ms, " ms");
    KivStayLoaded();
    return false;
}

}  // namespace torva
