#pragma once

#include <malloc.h>

#include <cinttypes>
#include <cstdio>
#include <ctime>
#include <map>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "Member.h"
#include "PictureJudge.h"
#include "ProcessUse.h"

// Prints how a call goes: a line each minute, and all streams at the end.
class CallReport {
public:
    using Tallies = std::map<std::pair<uint8_t, Member::Source>, PictureJudge::Tally>;  // viewer, what he sees

    void Begin() {
        std::puts(
            "       memory    heap threads cores |   sent  shown damaged    delay longest | freezes by "
            "line camera machine engine");
    }
    void TellMinute(uint64_t now, const Tallies& tallies) {
        PictureJudge::Tally all;
        for (const auto& [stream, tally] : tallies) all.Add(tally);
        // Threads that come and go leave freed blocks between others: they take memory, but nobody holds them.
        malloc_trim(0);
        const ProcessUse use = ProcessUse::Get();
        const double seconds = static_cast<double>(now - std::exchange(m_told_at, now)) / 1000;
        const double cores = GetCpuSeconds() / seconds;
        const auto shown = static_cast<double>(all.shown - m_told.shown);
        std::printf("%3.0f min %4.0f MB %4.0f MB %7u %5.2f | %4.0f/s %4.0f/s %7" PRIu64 " %5.0f ms %4" PRIu64
                    " ms | %15u %6u %7u %6u\n",
                    static_cast<double>(now) / 60e3, use.resident_mb, use.heap_mb, use.threads, cores,
                    static_cast<double>(all.sent - m_told.sent) / seconds, shown / seconds,
                    all.damaged - m_told.damaged,
                    static_cast<double>(all.delays_ms - m_told.delays_ms) / std::max(shown, 1.0),
                    all.longest_wait_ms, all.freezes[PictureJudge::kLine], all.freezes[PictureJudge::kSource],
                    all.freezes[PictureJudge::kMachine], all.freezes[PictureJudge::kEngine]);
        std::fflush(stdout);
        m_told = all;
        m_memory.push_back(use.resident_mb);
    }
    static void TellStreams(const Tallies& tallies) {
        std::puts(
            "\nviewer sees         sent  shown damaged  delay longest | freezes by line camera machine engine");
        for (const auto& [stream, tally] : tallies) {
            const auto shown = static_cast<double>(tally.shown), sent = static_cast<double>(tally.sent);
            std::printf("%6u %u's %-7s%7" PRIu64 " %5.1f%% %7" PRIu64 " %3.0f ms %4" PRIu64
                        " ms | %15u %6u %7u %6u\n",
                        stream.first, stream.second.owner, GetName(stream.second.stream), tally.sent,
                        shown * 100 / std::max(sent, 1.0), tally.damaged,
                        static_cast<double>(tally.delays_ms) / std::max(shown, 1.0), tally.longest_wait_ms,
                        tally.freezes[PictureJudge::kLine], tally.freezes[PictureJudge::kSource],
                        tally.freezes[PictureJudge::kMachine], tally.freezes[PictureJudge::kEngine]);
        }
    }
    static const char* GetName(Member::Stream stream) {
        return stream == Member::kScreen ? "screen" : "camera";
    }

    // The first five minutes fill pools. Of the rest the last third may have 5 % and 10 MB more than the first.
    // 0: it is steady, or the call was too short to say.
    double GetMemoryGrowth() const {
        if (m_memory.size() < kFilling + 3) return 0;
        const auto rest = std::span(m_memory).subspan(kFilling);
        const size_t third = rest.size() / 3;
        const auto mean = [](std::span<const double> values) {
            return std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
        };
        const double first = mean(rest.first(third)), last = mean(rest.last(third));
        return last > first * 1.05 + 10 ? last - first : 0;
    }

private:
    static constexpr size_t kFilling = 5;

    // Since the last time.
    double GetCpuSeconds() {
        const auto now = static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
        return now - std::exchange(m_cpu_seconds, now);
    }

    uint64_t m_told_at = 0;
    double m_cpu_seconds = 0;
    PictureJudge::Tally m_told;
    std::vector<double> m_memory;  // MB at each minute's end
};
