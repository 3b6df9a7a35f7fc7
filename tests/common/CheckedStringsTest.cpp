/*
 * Checks the bounded string and memory functions by what they return, what they report on standard
 * error and what they leave in the buffer. Outcome turns one call into a single line of text,
 * which the tables compare with the expected one. The first test goes through the argument checks
 * on shared buffers. The next two use RunCases, which gives every call a fresh text and compares
 * all of it afterwards, for bytes and for wide characters. Memory comparison is tested apart,
 * since its answer lies in an output argument.
 */
#include "KivCheckedStrings.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace {

namespace checked = torva::checked;

// The top bit of a 64-bit size. A call that is given it has to refuse before touching memory, as
// no buffer here is nearly that long.
constexpr size_t kHuge = size_t{1} << 63;

// Runs a call and gives what it answers and reports, as "22 dest is null".
std::string Outcome(const std::function<int()>& call) {
    testing::internal::CaptureStderr();
    // Cleared first, so that the number read after the call is one that the call has set.
    errno = 0;
    const int result = call();
    std::string line = testing::internal::GetCapturedStderr();
    // Built from errno after the call, so the head is only recognised if the reported number and
    // errno agree. If they differ, the whole line stays in the outcome and the comparison fails.
    const std::string head = "DATA INCONSISTENCY/DATA CORRUPTION: (" + std::to_string(errno) + ") ";
    // Removes the head and the text up to the next colon and space, which leaves just the reason,
    // such as "dest is null".
    if (line.starts_with(head)) line.erase(0, line.find(": ", head.size()) + 2);
    // Drops the line's newline. A call that reports nothing yields its result and a space, which
    // is why silent successes are written "0 ".
    if (!line.empty()) line.pop_back();
    return std::to_string(result) + " " + line;
}

TEST(CheckedStrings, ArgumentsAreCheckedInOrder) {
    char a[8] = "abc", b[8] = "defghij";
    // Has no terminator, so strcpy_s with room for 3 must give up without reading a fourth
    // character.
    const char full[] = {'1', '2', '3'};
    WCHAR w[4] = {u'a', u'b'}, v[4] = {u'c'};
    // strncpy_s changes its count argument, so it needs a variable. The cases assign it inside the
    // call to start from a known value whatever ran before.
    size_t n = 1;
    int diff = 7;
    const char* found = nullptr;
    const WCHAR* wfound = nullptr;
    // Many calls break several rules at once, and the expected text names the one that must be
    // found first: memcpy_s with two null pointers and n above dmax reports dest. Overlap is
    // judged by the full destination size, not by n: copying 1 byte from a + 3 is refused for a
    // destination of 4 bytes at a.
    const struct {
        std::string expected;
        // Gives the function's return value, which for wcsnlen_s is a length. There a null text
        // gives 0 silently, while a zero limit gives 0 with a report.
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
        {"22 overlap undefined", [&] { return checked::strcat_s(a + 3, 5, a); }},
        {"22 n exceeds max", [&] { return checked::strncpy_s(a, 8, b, n = kHuge); }},
        {"22 overlap undefined", [&] { return checked::strncpy_s(a, 8, a, n = 1); }},
        {"22 overlap undefined", [&] { return checked::strncpy_s(a + 3, 5, a, n = 4); }},
        {"22 overlap undefined", [&] { return checked::strncpy_s(a, 8, a + 2, n = 2); }},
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
    // None of the calls may change the buffers, and that includes the memcpy_s case that answers
    // 0.
    EXPECT_STREQ(a, "abc");
    EXPECT_STREQ(b, "defghij");
}

// Each call gets a text of its own, "abcdef" in a block of exactly its size, and leaves it as told.
template <class Character>
struct Case {
    using Text = std::basic_string<Character>;

    // Receives the start of the 7-character block and may pass any smaller size to the function
    // under test.
    std::function<int(Character* text)> call;
    std::string expected;
    // The content expected afterwards, terminator included. A case that leaves this out states
    // that the text must not change at all.
    Text left = {'a', 'b', 'c', 'd', 'e', 'f', 0};
};

// Runs each case on a new block, so no case sees what an earlier one wrote. All 7 characters are
// compared, also those behind a terminator that the call has put in early.
template <class Character>
void RunCases(const std::vector<Case<Character>>& cases) {
    for (size_t i = 0; i < cases.size(); ++i) {
        // A heap block without spare room lets a memory checker notice a step past the end, which
        // a larger array would hide.
        const auto text = std::make_unique<Character[]>(7);
        // Copies 7 characters, so the terminator comes along, and widens each one when Character
        // is WCHAR.
        std::copy_n("abcdef", 7, text.get());
        EXPECT_EQ(Outcome([&] { return cases[i].call(text.get()); }), cases[i].expected) << "case " << i;
        EXPECT_TRUE(std::equal(text.get(), text.get() + 7, cases[i].left.begin())) << "case " << i;
    }
}

TEST(CheckedStrings, DoWhatFitsOnBytes) {
    using namespace std::string_literals;
    // Adds 100 to the count that strncpy_s hands back, so one number shows both success and count.
    // A limit of 20 on "12" gives 102. A limit of 7 on nine characters gives 106, as one of the 7
    // places goes to the terminator; this cut is reported although the call returns 0.
    const auto limit = [](size_t n, const char* src) {
        return [=](char* text) {
            size_t copied = n;
            const int result = checked::strncpy_s(text, 7, src, copied);
            return result ? result : 100 + static_cast<int>(copied);
        };
    };
    // Gives 100 plus the offset of a match, or else the return code: "cd" in "abcdef" gives 102,
    // and a part that does not occur gives 3 without a report. Both sizes count the terminator, so
    // "cd" needs 3.
    const auto find = [](size_t size, const char* part, size_t part_size) {
        return [=](char* text) {
            const char* found = nullptr;
            const int result = checked::strstr_s(text, size, part, part_size, &found);
            return found ? 100 + static_cast<int>(found - text) : result;
        };
    };
    // The copying functions have no third member even where they answer 0, so they are expected to
    // check only and leave the text alone. A refused memmove_s must zero the destination's 3
    // bytes. memset_s uses the low byte of its value, so 0x378 writes 0x78, an 'x', and it fills
    // the 3 bytes even when n is too large. strtouppercase_s converts what lies within its limit
    // before it reports the missing terminator.
    RunCases<char>({
        {[](char* text) { return checked::memmove_s(text, 6, text + 1, 6); }, "0 "},
        {[](char* text) { return checked::memmove_s(text, 3, text, 4); }, "22 n exceeds max", "\0\0\0def\0"s},
        {[](char* text) { return checked::memmove_s(text, 3, nullptr, 1); }, "22 src is null", "\0\0\0def\0"s},
        {[](char* text) { return checked::memset_s(text, 3, 0x378, 3); }, "0 ", "xxxdef\0"s},
        {[](char* text) { return checked::memset_s(text, 3, 'x', 4); }, "22 n exceeds smax", "xxxdef\0"s},
        {[](char* text) { return checked::memset_s(text, 3, 'x', kHuge); }, "22 n exceeds max", "xxxdef\0"s},
        {[](char* text) { return checked::strcpy_s(text, 7, "123456"); }, "0 "},
        {[](char* text) { return checked::strcpy_s(text, 7, "1234567"); }, "22 not enough space for src"},
        {[](char* text) { return checked::strcat_s(text, 7, ""); }, "0 "},
        {[](char* text) { return checked::strcat_s(text, 7, "1"); }, "22 not enough space for src"},
        {[](char* text) { return checked::strcat_s(text, 6, ""); }, "22 not enough space for src"},
        {limit(3, "123456789"), "103 "},
        {limit(20, "12"), "102 "},
        {limit(7, "123456789"), "106 copy was truncated (not enough space in dest)"},
        {[](char* text) { return checked::strtouppercase_s(text, 7); }, "0 ", "ABCDEF\0"s},
        {[](char* text) { return checked::strtouppercase_s(text, 3); }, "22 s is unterminated", "ABCdef\0"s},
        {find(7, "cd", 3), "102 "},
        {find(7, "", 1), "100 "},
        {find(7, "abcdefg", 8), "3 "},
        {find(6, "cd", 3), "22 s1 is unterminated"},
        {find(7, "cd", 2), "22 s2 is unterminated"},
    });
}

TEST(CheckedStrings, DoWhatFitsOnWideCharacters) {
    using namespace std::string_literals;
    // Here the part's length may leave out the terminator, so "cd" passes with 2, while "cde" with
    // 1 is unterminated. A part that is not found gives 22 without a report.
    const auto find = [](size_t size, const WCHAR* part, size_t length) {
        return [=](WCHAR* text) {
            const WCHAR* found = nullptr;
            const int result = checked::wcsstr_s(text, size, part, length, &found);
            return found ? 100 + static_cast<int>(found - text) : result;
        };
    };
    // Puts the text first and the output last, which suits the argument order of both comparing
    // functions. Adding 1000 keeps negative differences apart from error codes: 'c' against 'x' is
    // 99 - 120 = -21, thus 979.
    const auto compare = [](auto function, auto... arguments) {
        return [=](WCHAR* text) {
            int difference = 0;
            const int result = function(text, arguments..., &difference);
            return result ? result : 1000 + difference;
        };
    };
    // wcscpy_s does write, and on failure it zeroes only the first character: "123" into 3 places
    // leaves a zero, then "23". With overlap it stops where one range meets the other, so copying
    // from text + 2 has already stored 'c' and 'd' when it gives up. The 1068 for "abc" shows that
    // wcsicmp_s compares in upper case, since 'D' is 68 and the shorter text ends there.
    RunCases<WCHAR>({
        {[](WCHAR* text) { return static_cast<int>(checked::wcsnlen_s(text, 7)); }, "6 "},
        {[](WCHAR* text) { return static_cast<int>(checked::wcsnlen_s(text, 4)); }, "4 "},
        {[](WCHAR* text) { return checked::wcscpy_s(text, 4, u"123"); }, "0 ", u"123\0ef\0"s},
        {[](WCHAR* text) { return checked::wcscpy_s(text, 3, u"123"); }, "22 not enough space for src",
         u"\00023def\0"s},
        {[](WCHAR* text) { return checked::wcscpy_s(text, 7, text + 2); }, "22 overlapping objects",
         u"\0dcdef\0"s},
        {[](WCHAR* text) { return checked::wcscpy_s(text + 2, 5, text); }, "22 overlapping objects",
         u"ab\0bef\0"s},
        {find(7, u"cd", 2), "102 "},
        {find(7, u"xy", 2), "22 "},
        {find(7, u"efg", 3), "22 "},
        {find(4, u"de", 2), "22 dest is unterminated"},
        {find(7, u"cde", 1), "22 src is unterminated"},
        {compare(checked::wcsicmp_s, 7, u"aBcDeF"), "1000 "},
        {compare(checked::wcsicmp_s, 7, u"abx"), "979 "},
        {compare(checked::wcsicmp_s, 7, u"abc"), "1068 "},
        {compare(checked::wcsicmp_s, 3, u"abc"), "22 dest is unterminated"},
        {compare(checked::wcsncmp_s, u"abx", 3), "979 "},
        {compare(checked::wcsncmp_s, u"abx", 2), "1000 "},
    });
}

TEST(CheckedStrings, ComparesMemory) {
    const char text[] = "abcd";
    int diff = 0;
    // The texts differ only in their fourth byte, so a length of 3 must find them equal and a
    // length of 4 must not.
    EXPECT_EQ(checked::memcmp_s(text, 4, "abce", 3, &diff), 0);
    EXPECT_EQ(diff, 0);
    EXPECT_EQ(checked::memcmp_s(text, 4, "abce", 4, &diff), 0);
    EXPECT_LT(diff, 0);
    EXPECT_EQ(Outcome([&] { return checked::memcmp_s(text, 4, nullptr, 4, &diff); }), "22 s2 is null");
    // A refused comparison must not leave 0 in diff, which would read as equal.
    EXPECT_EQ(diff, -1);
}

}  // namespace
