#include <cstdlib>
#include <cstring>

#include "CJsonValue.h"
#include "KivString.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    CJsonValue::Parse(CJsonValue::WriteObject(CJsonValue::Parse(text)));

    // What is malformed is replaced once and for all.
    const KivWString wide = KivStringToWString(text);
    if (KivStringToWString(KivWStringToString(wide)) != wide) std::abort();
    KivWString units(size / sizeof(WCHAR), 0);
    std::memcpy(units.data(), data, units.size() * sizeof(WCHAR));
    const std::string narrow = KivWStringToString(units);
    if (KivWStringToString(KivStringToWString(narrow)) != narrow) std::abort();
    return 0;
}
