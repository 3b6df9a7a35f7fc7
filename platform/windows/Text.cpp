/*
 * Converts between UTF-8 and UTF-16 and puts the Windows text functions on top. Convert takes one
 * character after another from the source with TakeCharacter and writes it with Append; the
 * overloads for the two forms make it work both ways. Malformed input never stops it but yields
 * U+FFFD. ConvertInto adds the Windows rules for lengths, buffers and errors.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "LocalFiles.h"
#include "windows.h"

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Takes the next character. Of a broken one it takes the bytes that could have begun a good one.
char32_t TakeCharacter(std::string_view& text) {
    // The text must not be empty. For E2 82 AC, two more bytes are due, and the value grows from
    // 0x2 over 0x82 to 0x20AC. In E2 82 41 the third byte doesn't fit: the first two become one
    // replacement and 41 is read next.
    const auto byte = [&](size_t index) { return static_cast<uint8_t>(text[index]); };
    const uint8_t first = byte(0);
    const size_t more = first < 0x80 ? 0 : first < 0xE0 ? 1 : first < 0xF0 ? 2 : 3;
    char32_t character = more == 0 ? first : first & (0x3F >> more);
    size_t used = 1;
    bool good = first < 0x80 || (first >= 0xC2 && first <= 0xF4);
    for (; good && used <= more; ++used) {
        // The second byte also keeps out overlong forms, surrogates and what lies above the last character.
        const uint8_t low = used > 1 ? 0x80 : first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
        const uint8_t high = used > 1 ? 0xBF : first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
        good = used < text.size() && byte(used) >= low && byte(used) <= high;
        if (!good) break;
        character = character << 6 | (byte(used) & 0x3F);
    }
    text.remove_prefix(used);
    return good ? character : kReplacement;
}

char32_t TakeCharacter(std::u16string_view& text) {
    const char16_t first = text[0];
    // D83D DE00 gives 0x10000 + 0xF600 = 0x1F600. A surrogate without its partner is replaced, and
    // the unit after it is left for the next call.
    const bool pair = (first & 0xFC00) == 0xD800 && text.size() > 1 && (text[1] & 0xFC00) == 0xDC00;
    const char32_t character = pair ? 0x10000 + ((first & 0x3FF) << 10 | (text[1] & 0x3FF))
                               : (first & 0xF800) == 0xD800 ? kReplacement
                                                            : first;
    text.remove_prefix(pair ? 2 : 1);
    return character;
}

void Append(std::u16string& wide, char32_t character) {
    if (character >= 0x10000) {
        // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 in the same step: 0x1F600 gives
        // D83D, then DE00.
        wide += static_cast<char16_t>(0xD7C0 + (character >> 10));
        character = 0xDC00 | (character & 0x3FF);
    }
    wide += static_cast<char16_t>(character);
}

void Append(std::string& text, char32_t character) {
    const int more = character < 0x80 ? 0 : character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    static constexpr uint8_t kMarks[] = {0, 0xC0, 0xE0, 0xF0};
    // The mark and the top bits come first, then six bits per byte: 0x20AC becomes E2 82 AC.
    text += static_cast<char>(kMarks[more] | character >> 6 * more);
    for (int shift = 6 * (more - 1); shift >= 0; shift -= 6) {
        text += static_cast<char>(0x80 | (character >> shift & 0x3F));
    }
}

template <class To, class From>
To Convert(From text) {
    To out;
    while (!text.empty()) Append(out, TakeCharacter(text));
    return out;
}

// Without a length the text ends at its zero, which is converted too.
template <class To, class Character>
int ConvertInto(DWORD flags, const Character* text, int length, typename To::value_type* out, int size) {
    using From = std::basic_string_view<Character>;
    if (!text || length == 0 || length < -1 || size < 0 || (size > 0 && !out)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    if (flags != 0) {
        SetLastError(ERROR_INVALID_FLAGS);
        return 0;
    }
    // "Hi" with length -1 is converted as three characters, with length 2 as two and without a
    // zero at the end.
    const To converted = Convert<To>(length < 0 ? From(text, From(text).size() + 1) : From(text, length));
    if (size == 0) return static_cast<int>(converted.size());
    // Nothing is written unless all of it fits.
    if (converted.size() > static_cast<size_t>(size)) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return 0;
    }
    std::copy(converted.begin(), converted.end(), out);
    return static_cast<int>(converted.size());
}

}  // namespace

std::u16string KivWiden(std::string_view text) {
    return Convert<std::u16string>(text);
}
std::string KivNarrow(std::u16string_view wide) {
    return Convert<std::string>(wide);
}

// The code page is ignored: narrow text is UTF-8 here.
int MultiByteToWideChar(UINT, DWORD flags, LPCSTR text, int length, LPWSTR out, int size) {
    return ConvertInto<std::u16string>(flags, text, length, out, size);
}

int WideCharToMultiByte(UINT, DWORD flags, LPCWSTR text, int length, LPSTR out, int size, LPCSTR, BOOL*) {
    return ConvertInto<std::string>(flags, text, length, out, size);
}

// Formats in UTF-8 and cuts after 1023 bytes, so out needs at most 1024 units with the zero.
int wsprintfW(LPWSTR out, LPCWSTR format, ...) {
    char text[1024];
    va_list numbers;
    va_start(numbers, format);
    std::vsnprintf(text, sizeof(text), KivNarrow(format).c_str(), numbers);
    va_end(numbers);
    const std::u16string wide = KivWiden(text);
    std::copy_n(wide.c_str(), wide.size() + 1, out);
    return static_cast<int>(wide.size());
}
