// Several people in one call for as long as you like, with all that the engine does on a machine without
// special hardware. Lines lose packets and stand still, people come and go, cameras are unplugged. It tells
// each minute how the call is and ends with status 1 when something broke that mustn't.

#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "CallReport.h"
#include "KivTesting.h"

namespace {

struct Options {
    uint32_t minutes = 1;
    uint32_t participants = 4;
    uint32_t seed = 1;
    bool slow = false;

    // A build with sanitizers takes up to a second for a large picture.
    uint32_t GetFrameRate() const { return slow ? 3 : PictureSource::kFrameRate; }
    // In ms, for each PictureJudge. At 3 pictures a second two of them are about 333 ms apart, so
    // the slow limit has to be far longer.
    uint32_t GetLongestWait() const { return slow ? 10'000 : 1000; }
};

// Takes pairs of a name and a number, except for --slow, which stands alone. False means that the
// usage should be printed.
bool Read(int count, char** texts, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string_view name = texts[i];
        if (name == "--slow") {
            options.slow = true;
            continue;
        }
        uint32_t* const value = name == "--minutes"        ? &options.minutes
                                : name == "--participants" ? &options.participants
                                : name == "--seed"         ? &options.seed
                                                           : nullptr;
        // An unknown name fails, and so does a last name without a value. The increment also moves
        // on to the value, so the loop doesn't take it for a name.
        if (!value || ++i == count) return false;
        *value = static_cast<uint32_t>(std::atoi(texts[i]));
    }
    // Text that isn't a number reads as 0, which is refused here for minutes and participants but
    // is a valid seed.
    return options.minutes > 0 && options.participants >= 2 && options.participants <= 8;
}

struct Size {
    uint32_t width, height;
};
constexpr Size kLarge{1280, 720}, kMiddle{640, 360}, kSmall{320, 180};

// Plans a whole call in advance and then plays it on one thread. Run's loop carries out what is
// due, keeps the cameras going and looks for broken promises. People stay in m_people throughout;
// being in the call means having a member. Each stream that somebody sees is a Connection, whose
// tally moves to m_tallies when it ends. A broken promise is printed at once but doesn't stop the
// call; it only makes Run return false.
class Conference final : private torva::IKivVideoCapDevicesNotifierSink {
public:
    explicit Conference(const Options& options) : m_options(options), m_random(options.seed) {
        KivTesting::SetCameras({});
        // All people and cameras exist before the notifier does, because OnCameraNotify walks
        // through m_people.
        for (uint32_t i = 0; i < options.participants; ++i) {
            m_people.emplace_back().camera = std::make_unique<DrawnCamera>(m_clock, i, options.GetFrameRate());
        }
        Check(TorvaKivCreateVideoCapDevicesNotifier(0, this, m_notifier.Out()));
    }

    // Somebody sees somebody for a while: what that leaves behind lasts as long as the process.
    void Rehearse() {
        Join(0);
        Join(1);
        std::this_thread::sleep_for(std::chrono::seconds(3));
        Part(0);
        Part(1);
    }

    // Returns whether every promise was kept.
    bool Run(uint64_t length) {
        // All but the last person are in from the start. With four, 0 to 2 join now and 3 after 8
        // seconds, so that somebody enters a call that is under way.
        for (uint8_t i = 0; i + 1u < m_people.size(); ++i) Join(i);
        At(8000, [this] { Join(static_cast<uint8_t>(m_people.size() - 1)); });
        // All random numbers are drawn here, before the loop. The same seed, length and number of
        // people therefore give the same plan, however fast the machine is.
        for (uint64_t begin = 0; begin < length; begin += 60'000) PlanMinute(begin);
        m_report.Begin();
        while (m_clock.Now() < length) {
            KivTesting::PumpMessages();
            // Catches up on all that is due, by time; actions of the same time run in the order
            // they were planned. The action is taken out of the plan before it runs.
            while (!m_plan.empty() && m_plan.begin()->first <= m_clock.Now()) {
                const auto action = m_plan.extract(m_plan.begin());
                action.mapped()();
            }
            // Opens lost cameras again. It is done here because a CameraUser must be run on one
            // thread, the one that also gets the notifications.
            for (const Person& person : m_people)
                if (person.member) person.member->GetCamera().Run(m_clock.Now());
            Look();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        // The loop may end just after the last full minute without having looked again; this makes
        // sure that minute is told.
        Look();
        // Ends all connections, so their tallies are in m_tallies before these are printed and
        // checked.
        for (uint8_t i = 0; i < m_people.size(); ++i) Part(i);
        m_notifier.Reset();
        m_report.TellStreams(m_tallies);
        for (const auto& [stream, tally] : m_tallies)
            if (tally.mixed_up > 0) Break("%u got pictures of somebody else", stream.first);
        if (const double growth = m_report.GetMemoryGrowth()) Break("the memory grew by %.0f MB", growth);
        return m_good;
    }

private:
    struct Person {
        std::unique_ptr<DrawnCamera> camera;
        std::unique_ptr<Member> member;  // null: not in the call
        PictureLog screen;
        // 0xFF is beyond the at most 8 people, so GetSize treats it like himself.
        uint8_t large = 0xFF;  // who is shown large to him; himself: all others alike
    };
    // One stream of one owner on its way to one viewer. Two people with cameras alone have two of
    // them, one for each direction.
    struct Connection {
        uint8_t viewer;
        Member::Source source;
        KivPtr<RtpLink> link;
        KivPtr<PictureJudge> judge;
        // Bad looks in a row, see LookAtWindow.
        uint32_t bad_windows = 0;
    };

    void At(uint64_t time, std::function<void()> action) { m_plan.emplace(time, std::move(action)); }
    uint64_t Below(uint64_t limit) { return m_random() % limit; }
    uint8_t PickPerson() { return static_cast<uint8_t>(Below(m_people.size())); }

    // Each minute is like the others, with other people.
    void PlanMinute(uint64_t begin) {
        // One person's line is dead from second 14 to 19, and one's from 47 to 52. Both spells lie
        // outside the time when somebody is away.
        for (const uint64_t second : {14, 47}) {
            const uint8_t person = PickPerson();
            At(begin + second * 1000, [=, this] { SetLine(person, false); });
            At(begin + second * 1000 + 5000, [=, this] { SetLine(person, true); });
        }
        // May be the same person: he is back at second 30, before a camera is unplugged at 36.
        const uint8_t leaves = PickPerson(), loses_camera = PickPerson();
        At(begin + 24'000, [=, this] { Part(leaves); });
        At(begin + 30'000, [=, this] { Join(leaves); });
        At(begin + 36'000, [=, this] { m_people[loses_camera].camera->Unplug(); });
        At(begin + 41'000, [=, this] { m_people[loses_camera].camera->Plug(); });
        // A new arrangement every 1000 to 4999 ms, and none from second 40 on, so the equal
        // windows set then stay until the minute ends.
        for (uint64_t time = begin; time < begin + 40'000; time += 1000 + Below(4000)) {
            const uint8_t viewer = PickPerson(), large = PickPerson();
            At(time, [=, this] { Arrange(viewer, large); });
        }
        // Large windows take memory, and so do encoders that coded for some. Each minute ends with the same
        // windows and with new encoders, so that its memory can be compared.
        At(begin + 40'000, [this] {
            for (uint8_t i = 0; i < m_people.size(); ++i) Arrange(i, i);
            for (const Person& person : m_people)
                if (person.member) person.member->GetOutgoing(Member::kCamera).Restart();
        });
        // Twelve changes a minute. The one at second 40 is planned after the restart above and so
        // runs after it. The highest bandwidth is listed twice and comes up in two of five cases.
        for (uint64_t time = begin; time < begin + 60'000; time += 5000) {
            static constexpr uint32_t kBandwidths[]{4'000'000, 4'000'000, 2'000'000, 1'000'000, 500'000};
            const uint8_t person = PickPerson();
            const uint32_t bandwidth = kBandwidths[Below(std::size(kBandwidths))];
            // The person is looked up when the action runs, since he may have left by then or not
            // have joined yet.
            At(time, [=, this] {
                if (m_people[person].member)
                    m_people[person].member->GetOutgoing(Member::kCamera).SetBandwidth(bandwidth);
            });
        }
    }

    bool Shares(uint8_t id) const { return id == 0; }
    bool IsIn(uint8_t id) const { return m_people[id].member != nullptr; }
    RtpLink::Line GetLine(Member::Stream stream) const {
        // A lost packet of a camera's is sent again once, those of the screen until they arrive.
        return {.loss = 0.03, .resends = stream == Member::kScreen ? 5u : 1u};
    }
    // A screen is always large. If viewer 1 sees 2 large, the camera of 2 gets 1280x720 and that
    // of 3 gets 320x180; if he has chosen nobody or himself, each camera gets 640x360. Slow runs
    // halve both sides.
    Size GetSize(uint8_t viewer, const Member::Source& source) const {
        const uint8_t large = m_people[viewer].large;
        const bool has_large = large < m_people.size() && large != viewer;
        const Size size = source.stream == Member::kScreen || source.owner == large ? kLarge
                          : has_large                                               ? kSmall
                                                                                    : kMiddle;
        return m_options.slow ? Size{size.width / 2, size.height / 2} : size;
    }

    // Joining twice does nothing. The member must exist before Connect, which uses the members at
    // both ends.
    void Join(uint8_t id) {
        if (IsIn(id)) return;
        Person& person = m_people[id];
        constexpr Background kBackgrounds[]{Background::kPicture, Background::kBlurred, Background::kOwn};
        person.member = std::make_unique<Member>(m_clock, id, *person.camera, kBackgrounds[id % 3],
                                                 Shares(id) ? &person.screen : nullptr);
        // Opens the camera at once. Rehearse depends on it, as it has no loop that would run the
        // cameras.
        person.member->GetCamera().Run(m_clock.Now());
        for (uint8_t other = 0; other < m_people.size(); ++other) {
            if (other == id || !IsIn(other)) continue;
            Connect(id, other);
            Connect(other, id);
            Subscribe(other);
        }
        // Comes after the loop, so that all viewers are known to his streams by then.
        Subscribe(id);
    }
    // Connections go first, because Disconnect still needs the member. A person who isn't in is
    // left alone, so Run may part everybody at the end.
    void Part(uint8_t id) {
        if (!IsIn(id)) return;
        // Backwards, as Disconnect erases the entry and moves later ones down.
        for (size_t i = m_connections.size(); i-- > 0;) {
            if (m_connections[i].viewer == id || m_connections[i].source.owner == id) Disconnect(i);
        }
        // Our own reference keeps the pool alive after the member, so that its count can be read.
        const KivPtr<torva::IKivVideoSampleAllocator> pool = m_people[id].member->GetPool();
        m_people[id].member.reset();
        // Each sample that is out has a reference to its pool.
        const auto count = [&] { return pool->AddRef(), pool->Release(); };
        // Waits up to a second for samples that others still hold. A count of 1 is our reference
        // alone; 3 would mean that two samples are out.
        for (int i = 0; i < 100 && count() > 1; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        if (count() > 1) Break("%u samples of %u didn't come back", count() - 1, id);
    }

    void Subscribe(uint8_t owner) {
        m_people[owner].member->GetOutgoing(Member::kCamera).Subscribe();
        if (Shares(owner)) m_people[owner].member->GetOutgoing(Member::kScreen).Subscribe();
    }
    void Connect(uint8_t owner, uint8_t viewer) {
        for (const Member::Stream stream : {Member::kCamera, Member::kScreen}) {
            if (stream == Member::kScreen && !Shares(owner)) continue;
            const Member::Source source{owner, stream};
            const Size size = GetSize(viewer, source);
            // The first number is the viewer's and is never 0; Disconnect hands the link's GetVid
            // to RemoveViewer. The second leaves two numbers for each owner: those of person 3
            // start from 100 + 3 * 2 = 106.
            const KivPtr link(new RtpLink(viewer + 1, 100 + owner * 2 + stream, GetLine(stream)));
            PictureLog& log =
                stream == Member::kScreen ? m_people[owner].screen : m_people[owner].camera->GetLog();
            const KivPtr judge(new PictureJudge(m_clock, owner, log, m_options.GetLongestWait()));
            // The receiving end is set up before the owner gets the link to send on. Both ends and
            // the connection share the link.
            m_people[viewer].member->Watch(source, link, judge, size.width, size.height);
            m_people[owner].member->GetOutgoing(stream).SetViewer(link, size.width, size.height);
            m_connections.push_back({viewer, source, link, judge});
        }
    }
    // The connection is moved out before its entry is erased, so link and judge last until the end
    // of this method. The sender stops first, then the viewer leaves, and the tally is read last
    // to include what still arrived.
    void Disconnect(size_t index) {
        const Connection connection = std::move(m_connections[index]);
        m_connections.erase(m_connections.begin() + static_cast<ptrdiff_t>(index));
        m_people[connection.source.owner]
            .member->GetOutgoing(connection.source.stream)
            .RemoveViewer(connection.link->GetVid());
        m_people[connection.viewer].member->Leave(connection.source);
        m_tallies[{connection.viewer, connection.source}].Add(connection.judge->GetTally());
    }

    // `large` is whom the viewer sees large from now on.
    void Arrange(uint8_t viewer, uint8_t large) {
        // Set before GetSize reads it. It is also kept for a viewer who is out of the call, and
        // Connect uses it when he joins.
        m_people[viewer].large = large;
        for (const Connection& connection : m_connections) {
            if (connection.viewer != viewer || connection.source.stream == Member::kScreen) continue;
            const Size size = GetSize(viewer, connection.source);
            // The window and the size that the owner knows for this viewer change together;
            // Subscribe follows once the new size is set.
            m_people[viewer].member->GetIncoming(connection.source).Resize(size.width, size.height);
            OutgoingStream& stream = m_people[connection.source.owner].member->GetOutgoing(Member::kCamera);
            stream.SetViewer(connection.link, size.width, size.height);
            stream.Subscribe();
        }
    }
    // Affects both what the person sees and what others see of him. A connection made later starts
    // with a good line.
    void SetLine(uint8_t person, bool well) {
        for (const Connection& connection : m_connections) {
            if (connection.viewer != person && connection.source.owner != person) continue;
            // With a loss of 1 nothing gets through. The judge is told along with the link, so
            // both agree on the state of the line.
            connection.link->SetLine(well ? GetLine(connection.source.stream) : RtpLink::Line{.loss = 1});
            connection.judge->SetLine(well);
        }
    }

    // Goes to everyone in the call; each CameraUser finds out for itself whether the camera is its
    // own.
    void OnCameraNotify(const char* name, uint32_t length, uint32_t event) override {
        for (const Person& person : m_people)
            if (person.member) person.member->GetCamera().OnCameraNotify(name, length, event);
    }

    // `text` is a printf format, and the values must fit it. Flushed, so that the line is out even
    // if the process dies later.
    template <class... Values>
    void Break(const char* text, Values... values) {
        m_good = false;
        std::printf("bad, at %.1f s: ", m_clock.Now() / 1000.0);
        std::printf(text, values...);
        std::puts("");
        std::fflush(stdout);
    }

    // For what is wrong now, and each minute for how it went.
    void Look() {
        const uint64_t now = m_clock.Now();
        const bool busy = m_machine.IsBusy(now);
        for (const Connection& connection : m_connections) {
            // The judge is asked even when the machine is busy and is told so, but then a freeze
            // isn't held against the engine.
            if (!connection.judge->IsFrozen(busy) || busy) continue;
            const auto [packets, lost, bytes, sent, arrived, requests] = connection.link->GetTraffic();
            Break("%u sees nothing new of %u's %s; last sent at %.1f s, arrived at %.1f s, %u requests",
                  connection.viewer, connection.source.owner, CallReport::GetName(connection.source.stream),
                  static_cast<double>(sent) / 1000, static_cast<double>(arrived) / 1000, requests);
        }
        // Looks at one window each 200 ms, in turn. Four people have 12 camera connections and 3
        // of the screen, so a round takes about 3 seconds. In a busy moment the look is dropped.
        if (now >= m_next_window && !m_connections.empty()) {
            m_next_window = now + 200;
            if (!busy) LookAtWindow(m_connections[m_window_index++ % m_connections.size()]);
        }
        if (now >= m_next_minute) {
            // Counts from the planned time, not from now, so the minutes don't drift.
            m_next_minute += 60'000;
            m_report.TellMinute(now, GetTallies());
        }
    }
    // A single bad look is forgiven. Comparing with exactly 2 reports a lasting fault once, until
    // a good look resets the count.
    void LookAtWindow(Connection& connection) {
        const IncomingStream& stream = m_people[connection.viewer].member->GetIncoming(connection.source);
        if (stream.IsWindowGood()) {
            connection.bad_windows = 0;
        } else if (++connection.bad_windows == 2) {
            Break("%u's window for %u's %s shows something else", connection.viewer, connection.source.owner,
                  CallReport::GetName(connection.source.stream));
        }
    }
    // Ended connections and running ones together. The report subtracts the last minute's totals,
    // so those of people who left have to stay in.
    CallReport::Tallies GetTallies() const {
        CallReport::Tallies tallies = m_tallies;
        for (const Connection& connection : m_connections)
            tallies[{connection.viewer, connection.source}].Add(connection.judge->GetTally());
        return tallies;
    }

    const Options m_options;
    // Declared before the people, whose cameras keep a reference to it, so it is destroyed after
    // them.
    const CallClock m_clock;
    std::mt19937 m_random;
    std::deque<Person> m_people;
    KivPtr<torva::IPnUnknown> m_notifier;
    std::multimap<uint64_t, std::function<void()>> m_plan;  // by time
    std::vector<Connection> m_connections;
    CallReport::Tallies m_tallies;  // of connections that ended
    bool m_good = true;

    MachineWatch m_machine;
    CallReport m_report;
    uint64_t m_next_minute = 60'000;
    uint64_t m_next_window = 0;
    size_t m_window_index = 0;
};

}  // namespace

// Ends with 0 if all was good, 1 if something broke or the engine didn't start, and 2 for wrong
// options.
int main(int count, char** texts) {
    Options options;
    if (!Read(count, texts, options)) {
        std::puts("usage: Conference [--minutes N] [--participants 2...8] [--seed N] [--slow]");
        return 2;
    }
    // Freed pictures leave the process at once, so its memory tells who holds some.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    if (TorvaKivInit(0) != ZEL_S_OK) return 1;
    // The temporary Conference is gone at the end of this statement, before the engine is shut
    // down. The same holds for the real call below.
    Conference({.participants = 2}).Rehearse();
    TorvaKivUninit();
    // Taken after a full start and stop, so what stays for the life of the process counts in both
    // measurements.
    const ProcessUse before = ProcessUse::Get();
    if (TorvaKivInit(0) != ZEL_S_OK) return 1;
    // The suffix makes this a 64-bit product; in 32 bits it would wrap from 71'583 minutes on.
    bool good = Conference(options).Run(options.minutes * 60'000ull);
    TorvaKivUninit();
    const ProcessUse after = ProcessUse::Get();
    constexpr double kCache = 0.25;  // what freed memory a thread may keep for itself, in MB
    // No thread more than before may be left, but the heap has some slack: with 20 MB before and
    // 10 threads after, up to 22.5 MB pass.
    if (after.threads > before.threads || after.heap_mb > before.heap_mb + kCache * after.threads) {
        std::printf("bad: left are %u threads, not %u (%s), and %.1f MB, not %.1f\n", after.threads,
                    before.threads, after.thread_names.c_str(), after.heap_mb, before.heap_mb);
        good = false;
    }
    std::puts(good ? "good" : "bad");
    return good ? 0 : 1;
}
