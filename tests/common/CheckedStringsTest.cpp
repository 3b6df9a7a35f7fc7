#include "KivCheckedStrings.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

namespace checked = torva::checked;

constexpr size_t kHuge = size_t{1} << 63;

// Runs a call and gives what it answers and reports, as "22 dest is null".
std::string Outcome(const std::function<int()>& call) {
    testing::internal::CaptureStderr();
    errno = 0;
    const int result = call();
    std::string line = testing::internal::GetCapturedStderr();
    const std::string head = "DATA INCONSISTENCY/DATA CORRUPTION: (" + std::to_string(errno) + ") ";
    if (line.starts_with(head)) line.erase(0, line.find(": ", head.size()) + 2);
    if (!line.empty()) line.pop_back();
    return std::to_string(result) + " " + line;
}

TEST(CheckedStrings, ArgumentsAreCheckedInOrder) {
    char a[8] = "abc", b[8] = "defghij";
    const char full[] = {'1', '2', '3'};
    WCHAR w[4] = {u'a', u'b'}, v[4] = {u'c'};
    size_t n = 1;
    int diff = 7;
    const char* found = nullptr;
    const WCHAR* wfound = nullptr;
    const struct {
        std::string expected;
        std::function<int()> call;
    } cases[] = {
        {"22 dest is NULL", [&] { return checked::memcpy_s(nullptr, 1, nullptr, 2); }},
        {"22 src is NULL", [&] { return checked::memcpy_s(a, 1, nullptr, 2); }},
        {"22 n exceeds dmax", [&] { return checked::memcpy_s(a, 1, b, 2); }},
        {"22 dmax exceeds max", [&] { return checked::memcpy_s(a, kHuge, b, 2); }},
        {"22 overlap undefined", [&] { return checked::memcpy_s(a + 1, 4, a, 2); }},
        {"22 overlap undefined", [&] { return checked::memcpy_s(a, 4, a + 3, 1); }},
        {"0 ", [&] { return checked::memcpy_s(a, 4, a + 4, 4); }},
        {"22 dest is null", [&] { return checked::memmove_s(nullptr, kHuge, b, 2); }},
        {"22 dmax exceeds max", [&] { return checked::memmove_s(a, kHuge, b, 2); }},
        {"22 dest is null", [&] { return checked::strcpy_s(nullptr, 0, b); }},
        {"22 dmax is 0", [&] { return checked::strcpy_s(a, 0, nullptr); }},
        {"22 dmax exceeds max", [&] { return checked::strcpy_s(a, kHuge, nullptr); }},
        {"22 src is null", [&] { return checked::strcpy_s(a, 8, nullptr); }},
        {"22 not enough space for src", [&] { return checked::strcpy_s(a, 3, full); }},
        {"22 src is null", [&] { return checked::strcat_s(a, 8, nullptr); }},
        {"22 overlap undefined", [&] { return checked::strcat_s(a, 8, a + 2); }},
        {"22 n exceeds max", [&] { return checked::strncpy_s(a, 8, b, n = kHuge); }},
        {"22 overlap undefined", [&] { return checked::strncpy_s(a, 8, a, n = 1); }},
        {"22 s is null", [&] { return checked::memset_s(nullptr, kHuge, 0, 1); }},
        {"22 smax exceeds max", [&] { return checked::memset_s(a, kHuge, 0, 1); }},
        {"22 diff is null", [&] { return checked::memcmp_s(nullptr, 0, nullptr, 0, nullptr); }},
        {"22 s1 is null", [&] { return checked::memcmp_s(nullptr, 0, nullptr, 0, &diff); }},
        {"22 s2 is null", [&] { return checked::memcmp_s(a, 0, nullptr, 0, &diff); }},
        {"22 s1max is 0", [&] { return checked::memcmp_s(a, 0, b, 0, &diff); }},
        {"22 s1max exceeds max", [&] { return checked::memcmp_s(a, kHuge, b, 0, &diff); }},
        {"22 n is 0", [&] { return checked::memcmp_s(a, 1, b, 0, &diff); }},
        {"22 n exceeds max", [&] { return checked::memcmp_s(a, 1, b, 2, &diff); }},
        {"22 s is null", [&] { return checked::strtouppercase_s(nullptr, 0); }},
        {"22 smax is 0", [&] { return checked::strtouppercase_s(a, 0); }},
        {"22 smax exceeds max", [&] { return checked::strtouppercase_s(a, kHuge); }},
        {"22 substring is null", [&] { return checked::strstr_s(nullptr, 0, nullptr, 0, nullptr); }},
        {"22 s1 is null", [&] { return checked::strstr_s(nullptr, 0, nullptr, 0, &found); }},
        {"22 s1max is 0", [&] { return checked::strstr_s(a, 0, nullptr, 0, &found); }},
        {"22 s1max exceeds max", [&] { return checked::strstr_s(a, kHuge, nullptr, 0, &found); }},
        {"22 s2 is null", [&] { return checked::strstr_s(a, 1, nullptr, 0, &found); }},
        {"22 s2max is 0", [&] { return checked::strstr_s(a, 1, b, 0, &found); }},
        {"22 s2max exceeds max", [&] { return checked::strstr_s(a, 1, b, kHuge, &found); }},
        {"0 ", [] { return static_cast<int>(checked::wcsnlen_s(nullptr, 0)); }},
        {"0 dmax is 0", [&] { return static_cast<int>(checked::wcsnlen_s(w, 0)); }},
        {"22 dest is null", [&] { return checked::wcscpy_s(nullptr, 0, v); }},
        {"22 dmax is 0", [&] { return checked::wcscpy_s(w, 0, nullptr); }},
        {"22 substring is null", [&] { return checked::wcsstr_s(w, 4, v, 1, nullptr); }},
        {"22 dest is null", [&] { return checked::wcsstr_s(nullptr, 0, nullptr, 0, &wfound); }},
        {"22 dmax is 0", [&] { return checked::wcsstr_s(w, 0, nullptr, 0, &wfound); }},
        {"22 src is null", [&] { return checked::wcsstr_s(w, 4, nullptr, 0, &wfound); }},
        {"22 slen is 0", [&] { return checked::wcsstr_s(w, 4, v, 0, &wfound); }},
        {"22 indicator is null", [&] { return checked::wcsicmp_s(w, 4, v, nullptr); }},
        {"22 dest is null", [&] { return checked::wcsicmp_s(nullptr, 0, nullptr, &diff); }},
        {"22 src is null", [&] { return checked::wcsicmp_s(w, 0, nullptr, &diff); }},
        {"22 dmax is 0", [&] { return checked::wcsicmp_s(w, 0, v, &diff); }},
        {"22 indicator is null", [&] { return checked::wcsncmp_s(w, v, 1, nullptr); }},
        {"22 dest is null", [&] { return checked::wcsncmp_s(nullptr, nullptr, 0, &diff); }},
        {"22 src is null", [&] { return checked::wcsncmp_s(w, nullptr, 0, &diff); }},
        {"22 n is 0", [&] { return checked::wcsncmp_s(w, v, 0, &diff); }},
    };
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(Outcome(cases[i].call), cases[i].expected) << "case " << i;
    EXPECT_STREQ(a, "abc");
    EXPECT_STREQ(b, "defghij");
}

// Text, sizes and places are drawn at random inside one buffer of exact size, which ends in a terminator; the
// address sanitizer watches its ends. The models say in terms of whole strings what is to be answered, reported
// and left.
template <class Character>
struct Draw {
    using Text = std::basic_string<Character>;

    explicit Draw(std::mt19937& random) : memory(1 + random() % 8, 0) {
        for (size_t i = 0; i + 1 < memory.size(); ++i) memory[i] = "\0aAb"[random() % 4];
        dest = random() % memory.size();
        src = random() % memory.size();
        dmax = 1 + random() % (memory.size() - dest);
        n = 1 + random() % 9;
    }
    Text From(size_t at, size_t most = Text::npos) const { return Text(memory.c_str() + at).substr(0, most); }
    bool IsTerminated() const { return From(dest).size() < dmax; }

    Text memory;
    size_t dest, src, dmax, n;
};

template <class Character>
struct Check {
    const char* name;
    std::function<int(Draw<Character>& draw, Character* dest, Character* src)> call;  // may change draw.n
    std::function<std::string(Draw<Character>& draw)> model;
};

template <class Character>
void RunChecks(const std::vector<Check<Character>>& checks) {
    std::mt19937 random(1);
    std::map<std::string, int> outcomes;
    for (int round = 0; round < 3000; ++round) {
        for (const auto& check : checks) {
            Draw<Character> drawn(random), expected = drawn;
            const auto buffer = std::make_unique<Character[]>(drawn.memory.size());
            std::copy(drawn.memory.begin(), drawn.memory.end(), buffer.get());
            const std::string outcome =
                Outcome([&] { return check.call(drawn, buffer.get() + drawn.dest, buffer.get() + drawn.src); });
            ASSERT_EQ(outcome, check.model(expected)) << check.name << " in round " << round;
            ASSERT_TRUE(std::equal(expected.memory.begin(), expected.memory.end(), buffer.get()))
                << check.name << " in round " << round;
            ASSERT_EQ(drawn.n, expected.n) << check.name << " in round " << round;
            ++outcomes[check.name + (" " + outcome)];
        }
    }
    EXPECT_GT(outcomes.size(), 2 * checks.size()) << "the draws reach too little";
}

TEST(CheckedStrings, FollowTheirModelsOnBytes) {
    const auto overlap = [](bool overlaps) { return overlaps ? "22 overlap undefined" : "0 "; };
    RunChecks<char>({
        {"memcpy_s",
         [](auto& draw, char* dest, char* src) { return checked::memcpy_s(dest, draw.dmax, src, draw.n); },
         [&](auto& draw) -> std::string {
             if (draw.n > draw.dmax) return "22 n exceeds dmax";
             return overlap((draw.src < draw.dest && draw.dest < draw.src + draw.n) ||
                            (draw.dest < draw.src && draw.src < draw.dest + draw.dmax));
         }},
        {"memmove_s",
         [](auto& draw, char* dest, char* src) {
             return checked::memmove_s(dest, draw.dmax, draw.n == 1 ? nullptr : src, draw.n);
         },
         [](auto& draw) -> std::string {
             if (draw.n != 1 && draw.n <= draw.dmax) return "0 ";
             draw.memory.replace(draw.dest, draw.dmax, draw.dmax, 0);
             return draw.n > draw.dmax ? "22 n exceeds max" : "22 src is null";
         }},
        {"strcpy_s", [](auto& draw, char* dest, char* src) { return checked::strcpy_s(dest, draw.dmax, src); },
         [](auto& draw) {
             return draw.From(draw.src).size() < draw.dmax ? "0 " : "22 not enough space for src";
         }},
        {"strcat_s", [](auto& draw, char* dest, char* src) { return checked::strcat_s(dest, draw.dmax, src); },
         [&](auto& draw) -> std::string {
             const size_t used = draw.From(draw.dest, draw.dmax).size(), need = draw.From(draw.src).size();
             if (used + need >= draw.dmax) return "22 not enough space for src";
             return overlap((draw.src < draw.dest && draw.dest <= draw.src + need) ||
                            (draw.dest < draw.src && draw.src <= draw.dest + used + need));
         }},
        {"strncpy_s",
         [](auto& draw, char* dest, char* src) { return checked::strncpy_s(dest, draw.dmax, src, draw.n); },
         [&](auto& draw) -> std::string {
             const size_t length = draw.From(draw.src).size();
             std::string cut;
             if (draw.n >= draw.dmax) draw.n = length;
             if (draw.n >= draw.dmax) {
                 draw.n = draw.dmax - 1;
                 cut = "copy was truncated (not enough space in dest)";
             }
             const bool overlaps = draw.dest == draw.src ||
                                   (draw.src < draw.dest && draw.dest <= draw.src + std::min(length, draw.n)) ||
                                   (draw.dest < draw.src && draw.src <= draw.dest + draw.n);
             if (cut.empty()) return overlap(overlaps);
             // Both lines, the first with its own code.
             return overlaps ? "22 DATA INCONSISTENCY/DATA CORRUPTION: (132) strncpy_s: " + cut +
                                   "\nDATA INCONSISTENCY/DATA CORRUPTION: (22) strncpy_s: overlap undefined"
                             : "0 " + cut;
         }},
        {"memset_s",
         [](auto& draw, char* dest, char*) { return checked::memset_s(dest, draw.dmax, 0x378, draw.n); },
         [](auto& draw) {
             const size_t filled = std::min(draw.n, draw.dmax);
             draw.memory.replace(draw.dest, filled, filled, 'x');
             return draw.n > draw.dmax ? "22 n exceeds smax" : "0 ";
         }},
        {"strtouppercase_s",
         [](auto& draw, char* dest, char*) { return checked::strtouppercase_s(dest, draw.dmax); },
         [](auto& draw) {
             for (size_t i = 0; i < draw.From(draw.dest, draw.dmax).size(); ++i) {
                 char& character = draw.memory[draw.dest + i];
                 character = character == 'a' ? 'A' : character == 'b' ? 'B' : character;
             }
             return draw.IsTerminated() ? "0 " : "22 s is unterminated";
         }},
        {"strstr_s",
         [](auto& draw, char* dest, char* src) {
             const char* found = nullptr;
             const int result = checked::strstr_s(dest, draw.dmax, src, draw.n, &found);
             return found ? 100 + static_cast<int>(found - dest) : result;
         },
         [](auto& draw) -> std::string {
             const std::string text = draw.From(draw.dest), part = draw.From(draw.src);
             if (part.empty() || draw.src == draw.dest) return "100 ";
             if (!draw.IsTerminated()) return "22 s1 is unterminated";
             if (part.size() >= draw.n) return "22 s2 is unterminated";
             const size_t found = text.find(part);
             return found == text.npos ? "3 " : std::to_string(100 + found) + " ";
         }},
    });
}

TEST(CheckedStrings, FollowTheirModelsOnWideCharacters) {
    RunChecks<WCHAR>({
        {"wcsnlen_s",
         [](auto& draw, WCHAR* dest, WCHAR*) { return static_cast<int>(checked::wcsnlen_s(dest, draw.dmax)); },
         [](auto& draw) { return std::to_string(draw.From(draw.dest, draw.dmax).size()) + " "; }},
        {"wcscpy_s",
         [](auto& draw, WCHAR* dest, WCHAR* src) { return checked::wcscpy_s(dest, draw.dmax, src); },
         [](auto& draw) -> std::string {
             // The copy ends where it meets the other text's start, its terminator or the end of the room.
             const size_t gap = draw.src > draw.dest ? draw.src - draw.dest : draw.dest - draw.src;
             const size_t whole = draw.From(draw.src).size() + 1;
             const size_t copied = std::min({gap, whole, draw.dmax});
             draw.memory.replace(draw.dest, copied, draw.memory.substr(draw.src, copied));
             if (copied == whole) return "0 ";
             draw.memory[draw.dest] = 0;
             return copied == draw.dmax ? "22 not enough space for src" : "22 overlapping objects";
         }},
        {"wcsstr_s",
         [](auto& draw, WCHAR* dest, WCHAR* src) {
             const WCHAR* found = nullptr;
             draw.n = std::min(draw.n, draw.memory.size() - draw.src);
             const int result = draw.n > 1 ? checked::wcsstr_s(dest, draw.dmax, src, draw.n - 1, &found) : 0;
             return found ? 100 + static_cast<int>(found - dest) : result;
         },
         [](auto& draw) -> std::string {
             draw.n = std::min(draw.n, draw.memory.size() - draw.src);
             if (draw.n <= 1) return "0 ";
             const auto text = draw.From(draw.dest, draw.dmax), part = draw.From(draw.src);
             if (part.empty() || draw.src == draw.dest) return "100 ";
             // Of a part longer than its size says, one character more is looked at.
             const size_t found = text.find(part.substr(0, draw.n));
             if (found != text.npos) {
                 return part.size() >= draw.n ? "22 src is unterminated" : std::to_string(100 + found) + " ";
             }
             return draw.IsTerminated() ? "22 " : "22 dest is unterminated";
         }},
        {"wcsicmp_s",
         [](auto& draw, WCHAR* dest, WCHAR* src) {
             int difference = 0;
             const int result = checked::wcsicmp_s(dest, draw.dmax, src, &difference);
             return result ? result : 1000 + difference;
         },
         [](auto& draw) -> std::string {
             auto text = draw.From(draw.dest), other = draw.From(draw.src);
             for (auto* lower : {&text, &other}) {
                 for (WCHAR& character : *lower) character -= character >= u'a' ? 32 : 0;
             }
             size_t equal = 0;
             while (equal < text.size() && text[equal] == other.c_str()[equal]) ++equal;
             if (equal >= draw.dmax) return "22 dest is unterminated";
             return std::to_string(1000 + text.c_str()[equal] - other.c_str()[equal]) + " ";
         }},
        {"wcsncmp_s",
         [](auto& draw, WCHAR* dest, WCHAR* src) {
             int difference = 0;
             const int result = checked::wcsncmp_s(dest, src, draw.n, &difference);
             return result ? result : 1000 + difference;
         },
         [](auto& draw) -> std::string {
             const auto text = draw.From(draw.dest, draw.n), other = draw.From(draw.src, draw.n);
             const size_t at = std::ranges::mismatch(text, other).in1 - text.begin();
             return std::to_string(1000 + text.c_str()[at] - other.c_str()[at]) + " ";
         }},
    });
}

TEST(CheckedStrings, ComparesMemory) {
    const char text[] = "abcd";
    int diff = 0;
    EXPECT_EQ(checked::memcmp_s(text, 4, "abce", 3, &diff), 0);
    EXPECT_EQ(diff, 0);
    EXPECT_EQ(checked::memcmp_s(text, 4, "abce", 4, &diff), 0);
    EXPECT_LT(diff, 0);
    EXPECT_EQ(Outcome([&] { return checked::memcmp_s(text, 4, nullptr, 4, &diff); }), "22 s2 is null");
    EXPECT_EQ(diff, -1);
}

}  // namespace
