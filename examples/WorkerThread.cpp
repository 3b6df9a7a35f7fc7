// A worker thread that runs events and timers and tells what it does.

#include "ComTaskThread.h"
#include "KivLog.h"
#include "KoSync.h"
#include "TraceControl.h"

namespace {

// Says so at every tick; the last one ends the program.
class CHeartbeat : public CKoTimerWrapperIDSink {
public:
    void OnTimer(CKoTimerWrapperID*) override {
        KivLog(2, "tick ", ++m_ticks);
        if (m_ticks == 5) m_done.Report();
    }
    void Wait() { m_done.Wait(); }

private:
    uint32_t m_ticks = 0;
    ThreadWaiter m_done;
};

}  // namespace

int main() {
    KoSetTraceMask(2);

    KIVUTIL::ComTaskThread worker;
    if (worker.Create("worker", 1, 1) != ZEL_S_OK) return 1;

    CHeartbeat heartbeat;
    CKoTimerWrapperID timer;
    timer.ScheduleInThread(&worker, &heartbeat, CKoTimeValue(0, 100'000), 0);

    for (int i = 1; i <= 3; ++i) {
        KivLog(2, "post job ", i);
        KoPostInvoke(&worker, [i] { KivLog(2, "run job ", i); });
    }
    const KivResult answer = worker.GetEventQueue()->SendEvent(new CKoInvokeEvent([] { return 6 * 7; }));
    KivLog(2, "the worker answers ", answer);

    heartbeat.Wait();
    timer.Cancel(true);
    worker.Stop();
    worker.Join();
    KivLog(2, "the worker has ended");
}
