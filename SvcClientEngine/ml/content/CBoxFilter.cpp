/*
 * Passes pictures from a feeding thread to a shared thread, which asks the models and reports the
 * boxes found. The feeder gets a room, fills it and feeds it; the room stays taken until the
 * shared thread is done with it. Queued work holds the state too, so the filter can go away while
 * a picture is waiting. Counts of unanswered pictures slow the feeding down when the models fall
 * silent.
 */
#include "CBoxFilter.h"

#include <algorithm>
#include <array>

#include "CKivContentDetectDump.h"
#include "CKivDataDumpManager.h"
#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KoThread.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr uint32_t kMostUnanswered = 3;
constexpr uint32_t kMostRefusals = 10;
constexpr uint32_t kPicturesPerReport = 100;
constexpr uint64_t kSilentMs = 5000;

}  // namespace

struct CBoxFilter::State {
    struct Room : ModelPicture {
        std::atomic<bool> taken{false};
    };

    State(Kind& its_kind, Ask its_ask, Found its_found)
        : kind(its_kind), ask(std::move(its_ask)), found(std::move(its_found)) {}

    void Process(const ModelPicture& picture);
    void CountTime(uint64_t elapsed_ms);

    Kind& kind;
    const Ask ask;
    const Found found;
    std::array<Room, 3> rooms;
    // Raised before each question and set to 0 by an answer, or by GetRoom when it has refused
    // often enough.
    std::atomic<uint32_t> unanswered{0};
    std::atomic<uint32_t> refusals{0};
    std::atomic<uint64_t> asked_at{0};  // ms: the first picture since the last answer; 0: there is none
    std::atomic<uint32_t> mean_ms{0};
    std::atomic<bool> ended{false};

    // The shared thread's
    std::string answer;
    std::vector<ContentBox> boxes;
    CKivContentDetectDump dump;
};

CBoxFilter::CBoxFilter(Kind& kind, Ask ask, Found found)
    : m_state(std::make_shared<State>(kind, std::move(ask), std::move(found))) {}

CBoxFilter::~CBoxFilter() {
    // Set before the thread is given back, so pictures still in the queue are passed over.
    m_state->ended = true;
    if (!m_thread) return;
    // From here the last one would wait for an answer.
    KoGetEventQueue(m_thread)->PostEvent(m_ending.release());
}

KivResult CBoxFilter::Init() {
    if (!m_thread) {
        const char* const name = m_state->kind.thread;
        m_ending.reset(new CKoInvokeEvent([=] { AKoThreadSingletonFactory::ResleseSingletonThread(name); }));
        m_thread = AKoThreadSingletonFactory::GetSingletonThread(name);
    }
    KivLogThis(2, m_state->kind.name, "::CreateThread(), CreateUserTaskThread() ",
               m_thread ? "success" : "fail", ", m_pThread = ", static_cast<const void*>(m_thread));
    return m_thread ? ZEL_S_OK : ZEL_E_FAIL;
}

ModelPicture* CBoxFilter::GetRoom() {
    State& state = *m_state;
    if (state.unanswered >= kMostUnanswered) {
        // The tenth call clears both counts and goes on, so pictures are tried again even if no
        // answer ever came.
        if (++state.refusals < kMostRefusals) return nullptr;
        state.refusals = state.unanswered = 0;
        KivLogThis(0, state.kind.name, "::CanFeedNow(), m_nWaitforProcessCounts larger than ", kMostRefusals,
                   ", reset m_nFeedCounts = 0");
    }
    const auto room = std::ranges::find_if(state.rooms, [](const State::Room& it) { return !it.taken; });
    return room != state.rooms.end() ? &*room : nullptr;
}

bool CBoxFilter::Feed(ModelPicture* picture) {
    // Holds only for pictures that came from GetRoom of this filter.
    const auto room = static_cast<State::Room*>(picture);
    room->taken = true;
    uint64_t none = 0;
    // Sets the time only if there is none, so it stays that of the oldest picture since the last
    // answer.
    m_state->asked_at.compare_exchange_strong(none, KivNowMs());
    const KivResult result = KoPostInvoke(m_thread, [state = m_state, room] {
        if (!state->ended) KivCatchNoMemory([&] { state->Process(*room); });
        room->taken = false;
    });
    if (result == ZEL_S_OK) return true;
    room->taken = false;
    return false;
}

bool CBoxFilter::IsSilent() const {
    // Read once, as the shared thread may set it to 0 between the two tests.
    const uint64_t asked_at = m_state->asked_at;
    return asked_at != 0 && KivNowMs() - asked_at > kSilentMs;
}

// Stays 0 until a picture of this filter completes a hundred of its kind.
uint32_t CBoxFilter::GetMeanMs() const {
    return m_state->mean_ms;
}

void CBoxFilter::State::Process(const ModelPicture& picture) {
    const bool dumps = kind.dumps && CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_CONTENT_DETECTION);
    if (dumps) dump.DumpFrame(picture, unanswered, refusals);
    ++unanswered;
    const uint64_t start = KivNowMs();
    answer.clear();
    // An answer without boxes is an answer too: it resets the counts, and only the report is left
    // out. A failed or unreadable one leaves them standing.
    if (ask(picture, &answer) && KivReadContentBoxes(answer, &boxes)) {
        if (dumps) dump.DumpContentBoxList(boxes);
        if (!boxes.empty()) found(picture, boxes);
        unanswered = 0;
        asked_at = 0;
    }
    CountTime(KivNowMs() - start);
}

void CBoxFilter::State::CountTime(uint64_t elapsed_ms) {
    // A picture of 6000 ms counts as 50, one of 5000 in full, so a long stall hardly moves the
    // mean.
    const uint32_t total = kind.total_ms += elapsed_ms > 5000 ? 50 : static_cast<uint32_t>(elapsed_ms);
    const uint32_t count = ++kind.pictures;
    // The count may wrap to 0, which the division below can't take.
    if (count == 0 || count % kPicturesPerReport != 0) return;
    // Over all filters of the kind: 100 pictures in 4000 ms with a divisor of 2 give 20.
    mean_ms = total / count / kind.divisor;
    KivLogThis(2, kind.name, "::_Process() total time: ", count, " ms, total elasped: ", total,
               " ms, every time elasped: ", mean_ms.load(), " ms.");
}

}  // namespace torva
