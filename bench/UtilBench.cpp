/*
 * Measures four small costs: posting work to another thread, a round trip to it, a log call and an
 * uncontended lock. The two thread benchmarks create a thread, load it in the timed loop and then
 * go through Stop, Join and Destory in that order. The log benchmark changes the trace mask and
 * writer and puts the default mask and an empty writer in place at its end.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>

#include "KivLog.h"
#include "KoMutex.h"
#include "KoThread.h"
#include "TraceControl.h"

namespace {

// To a thread that is kept busy.
void PostEvent(benchmark::State& state) {
    AKoThread* thread = nullptr;
    CreateUserTaskThread("bench", &thread);
    // Calls posted but not yet run. Waiting above 1000 keeps the queue from growing without end
    // when posting outpaces the thread.
    std::atomic<int64_t> pending{0};
    for (auto _ : state) {
        while (pending.load(std::memory_order_relaxed) > 1000) std::this_thread::yield();
        // Counted before the post, or the thread could take one off first and bring the count
        // below zero.
        pending.fetch_add(1, std::memory_order_relaxed);
        KoPostInvoke(thread, [&] { pending.fetch_sub(1, std::memory_order_relaxed); });
    }
    thread->Stop();
    thread->Join();
    thread->Destory();
}
BENCHMARK(PostEvent);

// There and back: the thread sleeps in between.
void SendEvent(benchmark::State& state) {
    AKoThread* thread = nullptr;
    CreateUserTaskThread("bench", &thread);
    for (auto _ : state) thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));
    thread->Stop();
    thread->Join();
    thread->Destory();
}
BENCHMARK(SendEvent);

void Log(benchmark::State& state) {
    KoSetTraceWriter(
        [](int32_t, const char*, std::string_view text) { benchmark::DoNotOptimize(text.data()); });
    KoSetTraceMask(static_cast<int32_t>(state.range(0)));
    uint32_t ssrc = 0;
    for (auto _ : state)
        KivLog(2, "CKivEngineImp::CreateVideoListenChannel end,ssrc_id=", ++ssrc, " [this=", &state, "]");
    KoSetTraceMask(kKoDefaultTraceMask);
    KoSetTraceWriter({});
}
BENCHMARK(Log)->ArgName("level")->Arg(1)->Arg(2);

void Lock(benchmark::State& state) {
    CKoMutexThreadRecursive mutex;
    // The guard goes at the end of each pass, so one pass is a lock and an unlock.
    for (auto _ : state) CKoMutexGuardT guard(mutex);
}
BENCHMARK(Lock);

}  // namespace
