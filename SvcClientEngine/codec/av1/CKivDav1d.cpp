#include "CKivDav1d.h"

#include "CKivCodecTraceSink.h"

namespace torva {

CKivDav1d::~CKivDav1d() {
    if (m_context) m_close(&m_context);
}

KivResult CKivDav1d::Open() {
    if (m_library.Acquire() != 0) return ZEL_E_OUTOFMEMORY;
    if (!FindFunctions() || !HasOurRecords()) return ZEL_E_FAIL;
    Dav1dSettings settings;
    m_default_settings(&settings);
    settings.n_threads = 1;
    settings.apply_grain = 0;
    settings.frame_size_limit = CKivAV1Pictures::kLargest;
    settings.allocator = m_pictures.GetAllocator();
    settings.logger = {this, Trace};
    return static_cast<KivResult>(m_open(&m_context, &settings));
}

bool CKivDav1d::FindFunctions() {
    decltype(dav1d_version)* version = nullptr;  // shows that the library is whole
    return m_library.Find(version, "dav1d_version") && m_library.Find(flush, "dav1d_flush") &&
           m_library.Find(m_default_settings, "dav1d_default_settings") &&
           m_library.Find(m_open, "dav1d_open") && m_library.Find(m_close, "dav1d_close") &&
           m_library.Find(send_data, "dav1d_send_data") && m_library.Find(get_picture, "dav1d_get_picture") &&
           m_library.Find(data_create, "dav1d_data_create") && m_library.Find(data_unref, "dav1d_data_unref") &&
           m_library.Find(picture_unref, "dav1d_picture_unref") &&
           m_library.Find(parse_sequence_header, "dav1d_parse_sequence_header");
}

// They are laid out in another way since version 7, the first that can be asked.
bool CKivDav1d::HasOurRecords() const {
    unsigned (*get_version)() = nullptr;
    const unsigned version = m_library.Find(get_version, "dav1d_version_api") ? get_version() >> 16 : 6;
    return version == DAV1D_API_VERSION_MAJOR;
}

// After a loss every unit brings lines, up to the next key frame.
void CKivDav1d::Trace(void* cookie, const char* format, va_list arguments) {
    constexpr uint32_t kOneIn = 30;
    if (static_cast<CKivDav1d*>(cookie)->m_traces++ % kOneIn == 0) KivAV1Trace(nullptr, format, arguments);
}

}  // namespace torva
