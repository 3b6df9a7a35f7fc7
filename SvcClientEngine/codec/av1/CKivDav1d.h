#pragma once

#include <dav1d/dav1d.h>

#include "CKivAV1Pictures.h"
#include "CKivModuleUse.h"
#include "KivAV1Libraries.h"
#include "KivResult.h"

namespace torva {

// One decoder of the dav1d library, with the share of the library that it needs.
class CKivDav1d {
public:
    // Its pictures lie in samples of the pool.
    explicit CKivDav1d(IKivVideoSampleAllocator* pool) : m_pictures(pool) {}
    CKivDav1d(const CKivDav1d&) = delete;
    CKivDav1d& operator=(const CKivDav1d&) = delete;
    ~CKivDav1d();

    // ZEL_E_OUTOFMEMORY: the library was not even tried; ZEL_E_FAIL: it lacks a function or has other records;
    // else dav1d's own code
    KivResult Open();

    void BeginPicture() { m_pictures.BeginPicture(); }
    bool HasTimeFor(const Dav1dPicture& picture) { return m_pictures.HasTimeFor(picture); }
    Dav1dContext* Context() const { return m_context; }
    decltype(dav1d_send_data)* send_data = nullptr;
    decltype(dav1d_get_picture)* get_picture = nullptr;
    decltype(dav1d_flush)* flush = nullptr;
    decltype(dav1d_data_create)* data_create = nullptr;
    decltype(dav1d_data_unref)* data_unref = nullptr;
    decltype(dav1d_picture_unref)* picture_unref = nullptr;
    decltype(dav1d_parse_sequence_header)* parse_sequence_header = nullptr;

private:
    bool FindFunctions();
    bool HasOurRecords() const;
    static void Trace(void* cookie, const char* format, va_list arguments);

    CKivModuleUse m_library{KivAV1DecodeModule()};
    CKivAV1Pictures m_pictures;
    Dav1dContext* m_context = nullptr;
    decltype(dav1d_default_settings)* m_default_settings = nullptr;
    decltype(dav1d_open)* m_open = nullptr;
    decltype(dav1d_close)* m_close = nullptr;
    uint32_t m_traces = 0;
};

}  // namespace torva
