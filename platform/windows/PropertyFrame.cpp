/*
 * Records the caption of a requested settings window instead of showing one, until
 * KivTakePropertyFrame fetches it.
 */
#include "PropertyFrame.h"

#include <mutex>
#include <utility>

#include "olectl.h"

namespace {

std::mutex g_lock;
std::u16string g_caption;  // guarded by g_lock

}  // namespace

std::u16string KivTakePropertyFrame() {
    // Reading and clearing happen under one lock, so two callers can't both get the same caption.
    std::lock_guard lock(g_lock);
    return std::exchange(g_caption, {});
}

// There is no user who would close it.
HRESULT OleCreatePropertyFrame(HWND, UINT, UINT, LPCOLESTR caption, ULONG object_count, LPUNKNOWN* objects,
                               ULONG page_count, CLSID* pages, LCID, DWORD, LPVOID) {
    if (object_count == 0 || !objects || page_count == 0 || !pages) return E_POINTER;
    std::lock_guard lock(g_lock);
    g_caption = caption ? caption : u"";
    return S_OK;
}
