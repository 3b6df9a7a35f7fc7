/*
 * Pins down how the Windows calls used by the program behave on a system with /proc and .so
 * libraries: text, registry, file versions, events, COM, modules and files. Most tests make a call
 * with too little room or a bad argument first and then a good one, and check the result, the last
 * error and what was left untouched. KivTesting sets the state that the calls see, such as the
 * clock, registry values, signatures and the next failure. Tests that change the environment or
 * make links undo it at their end.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <thread>

#include "KivFile.h"
#include "KivPtr.h"
#include "KivString.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"
#include "libloaderapi.h"
#include "objbase.h"
#include "ostra.h"

namespace {

using namespace std::string_literals;

// The framework makes a new object for each test, so m_scope is built before the test's body and
// destroyed after it.
class Windows : public testing::Test {
protected:
    KivTestScope m_scope;
};

TEST_F(Windows, TextsAreReplacedWhereMalformed) {
    // Malformed bytes become U+FFFD, one for each longest piece that could still have begun a
    // character. E2 82 is such a piece and gives one, but C0 can't begin anything, so C0 AF gives
    // two. The s after a literal keeps the text behind its zero. What was replaced doesn't come
    // back, hence the third column.
    const struct {
        std::string text;
        std::u16string wide;
        std::string back;
    } cases[] = {
        {"", u"", ""},
        {"a\0b"s, u"a\0b"s, "a\0b"s},
        {"\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80\xEF\xBF\xBF\xF4\x8F\xBF\xBF",
         u"\u00E9\u20AC\U0001F600\uFFFF\U0010FFFF",
         "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80\xEF\xBF\xBF\xF4\x8F\xBF\xBF"},
        {"\xE2\x82", u"\uFFFD", "\xEF\xBF\xBD"},                    // cut
        {"\xF0\x9F\x98z", u"\uFFFDz", "\xEF\xBF\xBDz"},             // broken off
        {"\xC0\xAF", u"\uFFFD\uFFFD", "\xEF\xBF\xBD\xEF\xBF\xBD"},  // overlong
        {"\xE0\x80\x80", u"\uFFFD\uFFFD\uFFFD", "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD"},
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD"},  // a surrogate
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD"},
    };
    for (const auto& [text, wide, back] : cases) {
        EXPECT_EQ(KivStringToWString(text), wide) << text;
        EXPECT_EQ(KivWStringToString(wide), back) << text;
    }
    // Halves of surrogate pairs without their partner: a second half first, a first half before a
    // letter, and one at the end. The array has no closing zero, so its length is passed along.
    const WCHAR lone[] = {0xDC00, 0xD83D, u'x', 0xD83D};
    EXPECT_EQ(KivWStringToString({lone, 4}), "\xEF\xBF\xBD\xEF\xBF\xBDx\xEF\xBF\xBD");
}

TEST_F(Windows, TextCallsTellTheRoomTheyNeed) {
    WCHAR wide[4] = {9, 9, 9, 9};
    // A length of -1 counts the closing zero, so "abc" needs 4. With room for 3 nothing is
    // written, as the 9 shows. An explicit length of 2 converts just that much and adds no zero.
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", -1, nullptr, 0), 4);
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", -1, wide, 3), 0);
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(wide[0], 9);
    EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", 2, wide, 4), 2);
    EXPECT_TRUE(wide[1] == u'b' && wide[2] == 9);
    for (const int length : {0, -2}) {
        // Cleared each time, or the error of the first length would pass for that of the second.
        SetLastError(0);
        EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "abc", length, wide, 4), 0);
        EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
    }
    EXPECT_EQ(WideCharToMultiByte(CP_UTF8, 0, nullptr, 1, nullptr, 0, nullptr, nullptr), 0);
    // Three characters and the closing zero fill the four places exactly.
    EXPECT_EQ(wsprintfW(wide, u"%02X\u20AC", 10), 3);
    EXPECT_EQ(KivWString(wide), u"0A\u20AC");
}

TEST_F(Windows, VariablesAreExpandedWhereSet) {
    setenv("KIV_WORD(x86)", "C:\\word", 1);
    const struct {
        const char *text, *expanded;
    } cases[] = {
        {"%KIV_WORD(x86)%\\a", "C:\\word\\a"},
        {"a%KIV_WORD(x86)%%KIV_WORD(x86)%", "aC:\\wordC:\\word"},
        {"%KIV_UNSET%\\%KIV_WORD(x86)%", "%KIV_UNSET%\\C:\\word"},
        {"100%", "100%"},
    };
    for (const auto& [text, expanded] : cases) {
        // The result counts the closing zero: "C:\word\a" has 9 characters and needs 10. Given 9,
        // the call still returns 10 but leaves the output as it was.
        const auto room = static_cast<DWORD>(std::strlen(expanded) + 1);
        char output[MAX_PATH] = "kept";
        EXPECT_EQ(ExpandEnvironmentStringsA(text, output, room - 1), room);
        EXPECT_STREQ(output, "kept");
        EXPECT_EQ(ExpandEnvironmentStringsA(text, output, room), room);
        EXPECT_STREQ(output, expanded);
    }
    // The variable belongs to the whole process and would outlast this test.
    unsetenv("KIV_WORD(x86)");
}

TEST_F(Windows, TheRegistryKeepsValuesByKeyAndName) {
    HKEY key = nullptr;
    EXPECT_EQ(RegOpenKeyExA(HKEY_CURRENT_USER, "Software\\A", 0, KEY_QUERY_VALUE, &key), ERROR_FILE_NOT_FOUND);
    // Setting a value also makes the keys on the way to it, so Software\A can be opened below,
    // though only under this root.
    KivTesting::SetRegistryValue(HKEY_LOCAL_MACHINE, "Software\\A\\{B}/..", "Friendly=Name", REG_SZ, "text");
    EXPECT_EQ(RegOpenKeyExA(HKEY_CURRENT_USER, "Software\\A", 0, KEY_QUERY_VALUE, &key), ERROR_FILE_NOT_FOUND);
    ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, u"SOFTWARE\\a", 0, KEY_QUERY_VALUE, &key), ERROR_SUCCESS);
    HKEY inner = nullptr;
    // Case and backslashes at either end don't matter, and a slash or two dots are plain parts of
    // a name, not steps in a path.
    ASSERT_EQ(RegOpenKeyExA(key, "\\{b}/..\\", 0, KEY_QUERY_VALUE, &inner), ERROR_SUCCESS);

    BYTE data[6] = {9, 9, 9, 9, 9, 9};
    DWORD type = 0, size = 0;
    // Without a buffer the call only tells type and size. The size is 4, the letters of "text"
    // without a closing zero.
    EXPECT_EQ(RegQueryValueExW(inner, u"friendly=NAME", nullptr, &type, nullptr, &size), ERROR_SUCCESS);
    EXPECT_TRUE(type == REG_SZ && size == 4);
    // The size goes in as the room and comes out as the need, so it is set anew before each call
    // that reads data. One byte too few leaves the data untouched.
    size = 3;
    EXPECT_EQ(RegQueryValueExA(inner, "Friendly=Name", nullptr, nullptr, data, &size), ERROR_MORE_DATA);
    EXPECT_TRUE(size == 4 && data[0] == 9);
    size = sizeof(data);
    EXPECT_EQ(RegQueryValueExA(inner, "Friendly=Name", nullptr, nullptr, data, &size), ERROR_SUCCESS);
    EXPECT_TRUE(size == 4 && data[3] == 't' && data[4] == 9);
    // The value lies in the inner key; the one above it doesn't pass it on.
    EXPECT_EQ(RegQueryValueExA(key, "Friendly=Name", nullptr, nullptr, data, &size), ERROR_FILE_NOT_FOUND);
    EXPECT_EQ(RegQueryValueExA(nullptr, "x", nullptr, nullptr, data, &size), ERROR_INVALID_PARAMETER);
    EXPECT_EQ(RegCloseKey(inner), ERROR_SUCCESS);
    EXPECT_EQ(RegCloseKey(key), ERROR_SUCCESS);
    EXPECT_EQ(RegCloseKey(nullptr), ERROR_INVALID_HANDLE);
}

TEST_F(Windows, FilesTellTheirVersions) {
    // Gives the version as four numbers, "none" if the file tells none, or "bad" if the fixed
    // part, 52 bytes long, can't be had. Each DWORD holds two numbers, the first in its upper
    // half: 0xFFFF0004 reads as 65535.4.
    const auto version = [](const KivWString& path) -> std::string {
        const DWORD size = GetFileVersionInfoSizeW(path.c_str(), nullptr);
        std::vector<BYTE> block(size);
        void* value = nullptr;
        UINT length = 0;
        if (!GetFileVersionInfoW(path.c_str(), 0, size, block.data())) return "none";
        EXPECT_FALSE(VerQueryValueW(block.data(), u"\\StringFileInfo", &value, &length));
        if (!VerQueryValueW(block.data(), u"\\", &value, &length) || length != 52) return "bad";
        const auto& info = *static_cast<VS_FIXEDFILEINFO*>(value);
        return std::to_string(info.dwFileVersionMS >> 16) + "." +
               std::to_string(info.dwFileVersionMS & 0xFFFF) + "." +
               std::to_string(info.dwFileVersionLS >> 16) + "." + std::to_string(info.dwFileVersionLS & 0xFFFF);
    };
    WCHAR folder[MAX_PATH];
    const UINT length = GetSystemDirectoryW(folder, MAX_PATH);
    // Room for the letters alone is one too few, and the answer then includes the closing zero.
    EXPECT_EQ(GetSystemDirectoryW(folder, length), length + 1);
    const KivWString system(folder, length);
    EXPECT_EQ(version(system + u"\\kernel32.dll"), "10.0.19045.1");
    EXPECT_EQ(version(system + u"\\camera.dll"), "none");
    KivTesting::SetFileVersion(KivWStringToString(system + u"\\camera.dll").c_str(), "1.2.65535.4");
    EXPECT_EQ(version(system + u"\\camera.dll"), "1.2.65535.4");
    // A version set by a test replaces the one the file had before, and parts left out count as 0.
    KivTesting::SetFileVersion(KivWStringToString(system + u"\\kernel32.dll").c_str(), "6.1");
    EXPECT_EQ(version(system + u"\\kernel32.dll"), "6.1.0.0");
}

TEST_F(Windows, EventsReleaseWhoWaits) {
    // The first resets itself when a wait takes it and starts unset; the second stays set until
    // ResetEvent and starts set.
    const HANDLE once = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    const HANDLE many = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    const HANDLE both[] = {once, many};
    EXPECT_EQ(WaitForSingleObject(once, 0), WAIT_TIMEOUT);
    EXPECT_EQ(WaitForMultipleObjects(2, both, FALSE, INFINITE), WAIT_OBJECT_0 + 1);
    // This wait for both fails and must leave the second event set, as the next wait for both
    // needs it.
    EXPECT_EQ(WaitForMultipleObjects(2, both, TRUE, 0), WAIT_TIMEOUT);
    SetEvent(once);
    const HANDLE turned[] = {many, once};
    EXPECT_EQ(WaitForMultipleObjects(2, turned, TRUE, 0), WAIT_OBJECT_0);
    EXPECT_EQ(WaitForSingleObject(once, 0), WAIT_TIMEOUT) << "taken";
    // Unlike the other event, this one is still set after the waits. Without the reset, the wait
    // below would return before the thread does anything.
    ResetEvent(many);
    std::thread other([&] { SetEvent(many); });
    EXPECT_EQ(WaitForMultipleObjects(2, both, FALSE, INFINITE), WAIT_OBJECT_0 + 1);
    other.join();

    // The time-out goes by the clock that tests set.
    KivTesting::SetTime(5'000'000);
    EXPECT_EQ(GetTickCount(), 5000u);
    // WAIT_FAILED stands for "not done yet" and keeps the loop below going. The clock counts
    // microseconds, so each step is 50,000 seconds, half of the time-out. The loop repeats its
    // steps because the thread may begin to wait only after some of them, and those don't count
    // for it.
    std::atomic<DWORD> result{WAIT_FAILED};
    std::thread waiter([&] { result = WaitForSingleObject(once, 100'000'000); });
    while (result == WAIT_FAILED) KivTesting::AdvanceTime(50'000'000'000);
    waiter.join();
    EXPECT_EQ(result, WAIT_TIMEOUT);

    EXPECT_EQ(WaitForSingleObject(nullptr, 0), WAIT_FAILED);
    EXPECT_EQ(WaitForMultipleObjects(0, both, FALSE, 0), WAIT_FAILED);
    EXPECT_FALSE(SetEvent(nullptr));
    EXPECT_FALSE(SetEvent(INVALID_HANDLE_VALUE));
    EXPECT_TRUE(CloseHandle(once) && CloseHandle(many));
    EXPECT_FALSE(CloseHandle(nullptr));
}

TEST_F(Windows, CriticalSectionsAreRecursive) {
    CRITICAL_SECTION section;
    EXPECT_TRUE(InitializeCriticalSectionAndSpinCount(&section, 4000));
    int count = 0;
    // The owner can enter again, and each entry needs a leave of its own; with one leave less the
    // other thread would wait forever. The count is a plain int that only the section guards, so
    // 2000 shows that no step was lost.
    const auto add = [&] {
        for (int i = 0; i < 1000; ++i) {
            EnterCriticalSection(&section);
            EXPECT_TRUE(TryEnterCriticalSection(&section));
            ++count;
            LeaveCriticalSection(&section);
            LeaveCriticalSection(&section);
        }
    };
    std::thread other(add);
    add();
    other.join();
    DeleteCriticalSection(&section);
    EXPECT_EQ(count, 2000);
}

TEST_F(Windows, ComponentsStartOncePerThread) {
    EXPECT_EQ(CoInitialize(nullptr), S_OK);
    EXPECT_EQ(CoInitialize(nullptr), S_FALSE);
    // A new thread has a count of its own: its CoUninitialize takes nothing from the main thread,
    // and its first start is S_OK again.
    std::thread([] {
        CoUninitialize();
        EXPECT_EQ(CoInitialize(nullptr), S_OK);
    }).join();
    CoUninitialize();
    CoUninitialize();
    // Only the next call fails, and it doesn't count as a start: the one after gives S_OK, not
    // S_FALSE, and needs a single CoUninitialize.
    KivTesting::FailNext("CoInitialize", 0x80010106);
    EXPECT_EQ(CoInitialize(nullptr), static_cast<HRESULT>(0x80010106));
    EXPECT_EQ(CoInitialize(nullptr), S_OK);
    CoUninitialize();
}

struct ICounter : IUnknown {
    virtual ULONG Count() = 0;

protected:
    // Protected, so that nobody can delete an object through this interface; holders call Release.
    ~ICounter() = default;
};
constexpr IID IID_ICounter{0x5D0F9A31, 0x7C2E, 0x4B1A, {0x9E, 0x44, 0x10, 0x2B, 0x6C, 0x8D, 0x3F, 0x71}};

// Lives on the test's stack, so Release only counts and never deletes. The count starts at 0, and
// whoever holds the object adds to it. QueryInterface adds one for the caller on success and sets
// the result to null for an unknown id.
class CCounter final : public ICounter {
public:
    HRESULT QueryInterface(REFIID id, void** out) override {
        *out = id == IID_IUnknown || id == IID_ICounter ? this : nullptr;
        if (!*out) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++m_references; }
    ULONG Release() override { return --m_references; }
    ULONG Count() override { return m_references; }

private:
    ULONG m_references = 0;
};

TEST_F(Windows, ComponentsAreHeldByKivPtr) {
    // Declared before the pointers, so it is destroyed after them and can still take their
    // Release.
    CCounter object;
    KivPtr<IUnknown> unknown(&object);
    KivPtr<ICounter> counter;
    EXPECT_TRUE(FAILED(unknown->QueryInterface(IID{}, reinterpret_cast<void**>(counter.Out()))));
    EXPECT_TRUE(SUCCEEDED(unknown->QueryInterface(IID_ICounter, reinterpret_cast<void**>(counter.Out()))));
    // One reference from the pointer made of the address, one from QueryInterface; the failed
    // query added none.
    EXPECT_EQ(counter->Count(), 2u);
    unknown.Reset();
    counter.Reset();
    EXPECT_EQ(object.Count(), 0u);
}

TEST_F(Windows, ModulesTellTheirPaths) {
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    WCHAR path[MAX_PATH];
    const DWORD length = GetModuleFileNameW(nullptr, path, MAX_PATH);
    std::string local = KivWStringToString({path, length});
    EXPECT_EQ(local.find('/'), std::string::npos);
    // The call gives backslashes, so they are turned back before the comparison with the real
    // path.
    std::replace(local.begin(), local.end(), '\\', '/');
    EXPECT_EQ(local, program);
    // Cut to four characters and a closing zero, yet the result is the full room of 5. The last
    // error tells this from a path that fits.
    EXPECT_EQ(GetModuleFileNameW(nullptr, path, 5), 5u) << "cut";
    EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
    EXPECT_EQ(path[4], 0);

    const HMODULE library = LoadLibraryW(u"libostra.so");
    ASSERT_NE(library, nullptr);
    // Libraries export C++ functions under their mangled names; this is get_mock_time().
    EXPECT_NE(GetProcAddress(library, "_Z13get_mock_timev"), nullptr);
    EXPECT_EQ(GetProcAddress(library, "nothing"), nullptr);
    EXPECT_GT(GetModuleFileNameW(library, path, MAX_PATH), 0u);
    EXPECT_TRUE(KivWString(path).ends_with(u"\\libostra.so"));
    EXPECT_TRUE(FreeLibrary(library));
    EXPECT_FALSE(FreeLibrary(nullptr));
    const HMODULE kept = LoadLibraryW(u"libmfxhw64.dll");
    HMODULE found = nullptr;
    // With FROM_ADDRESS the second argument is an address inside the module, not a name, hence the
    // cast. PIN keeps the library loaded for good, so it is still there after the FreeLibrary that
    // would otherwise balance the load.
    EXPECT_TRUE(GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                                   reinterpret_cast<LPCWSTR>(GetProcAddress(kept, "MFXInit")), &found));
    EXPECT_TRUE(FreeLibrary(kept));
    EXPECT_TRUE(kivtest::IsLibraryLoaded("libmfxhw64.dll"));
    EXPECT_EQ(LoadLibraryW(u"nowhere.dll"), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
    EXPECT_EQ(LoadLibraryW(nullptr), nullptr);
}

TEST_F(Windows, FilesAndModulesAreFound) {
    char folder[MAX_PATH];
    EXPECT_GT(GetTempPathA(4, folder), 4u) << "the room it needs";
    const DWORD length = GetTempPathA(MAX_PATH, folder);
    EXPECT_EQ(length, std::strlen(folder));
    EXPECT_EQ(GetFileAttributesW(KivStringToWString(folder).c_str()), FILE_ATTRIBUTE_DIRECTORY);
    // No separator is added, as the temporary path ends with one.
    const std::string file = std::string(folder) + "a file";
    EXPECT_EQ(GetFileAttributesW(KivStringToWString(file).c_str()), INVALID_FILE_ATTRIBUTES);
    EXPECT_FALSE(zel_verifyModuleSignature_s(file.c_str(), 0, true));
    // Opening for writing creates the file. From then on it counts as signed, until SetSigned says
    // otherwise.
    KivOpenFile(file, "w");
    EXPECT_EQ(GetFileAttributesW(KivStringToWString(file).c_str()), FILE_ATTRIBUTE_NORMAL);
    EXPECT_TRUE(zel_verifyModuleSignature_s(file.c_str(), 0, true));
    KivTesting::SetSigned(file.c_str(), false);
    EXPECT_FALSE(zel_verifyModuleSignature_s(file.c_str(), 0, true));

    const auto address = reinterpret_cast<const void*>(get_mock_time);
    // Here 0 means success, unlike in most calls above. The path is that of the folder without the
    // file, so the library's name is added below.
    EXPECT_NE(zel_get_module_path(address, folder, 4), 0);
    ASSERT_EQ(zel_get_module_path(address, folder, MAX_PATH), 0);
    const HMODULE module = zel_load_library_s((std::string(folder) + "/libostra.so").c_str(), 0, true);
    EXPECT_NE(zel_get_proc_address(module, "_Z13get_mock_timev"), nullptr);
    zel_free_library_s(module);
}

TEST_F(Windows, CrashesOfOthersAreKept) {
    util_adapter_crash("zmlhost", "main + 4", "\\temp\\a.dmp");
    // Taking the reports also empties them, so the second call finds nothing. The dump comes
    // before the place of the crash, other than in the call.
    EXPECT_EQ(KivTesting::TakeCrashReports(), "zmlhost \\temp\\a.dmp main + 4\n");
    EXPECT_EQ(KivTesting::TakeCrashReports(), "");
}

TEST_F(Windows, SystemLibrariesLieInTheSystemFolderOrBesideTheProgram) {
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // The process number keeps the name apart from those of other test programs running at the
    // same time.
    const std::string file = "test" + std::to_string(GetCurrentProcessId()) + ".dll";
    char system[MAX_PATH];
    GetSystemDirectoryA(system, MAX_PATH);
    std::string system_folder = system;
    // std::filesystem takes a backslash for a plain character here, so the folder needs slashes
    // before it can be created.
    std::replace(system_folder.begin(), system_folder.end(), '\\', '/');
    // True only if the library loads and has the function. The module is released either way, also
    // when it is null, and the last error has to survive that for the check below.
    const auto load = [&](const char* name) {
        const HMODULE module = zel_load_library_s(name, 2, true);
        const bool found = module && GetProcAddress(module, "BrovCreateSVCEncoder");
        zel_free_library_s(module);
        return found;
    };
    EXPECT_FALSE(load("cobh264.dll")) << "the program's own folder is none of the two";
    // In each folder the file is missing at first, then found through a link, then made to fail
    // once in loading and once in the search for its function. Removing the link matters: left in
    // the first folder, it would be found while the second is still empty.
    for (const std::filesystem::path& folder : {std::filesystem::path(system_folder), program / "system32"}) {
        EXPECT_FALSE(load(file.c_str()));
        std::filesystem::create_directories(folder);
        std::filesystem::create_symlink(program / "cobh264.dll", folder / file);
        EXPECT_TRUE(load(file.c_str())) << folder;
        KivTesting::FailNext(file.c_str(), ERROR_ACCESS_DENIED);
        EXPECT_FALSE(load(file.c_str()));
        EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
        KivTesting::FailNext("GetProcAddress BrovCreateSVCEncoder", ERROR_PROC_NOT_FOUND);
        EXPECT_FALSE(load(file.c_str()));
        std::filesystem::remove(folder / file);
    }
}

}  // namespace
