#include <dav1d/version.h>

#include "KivFaults.h"

// The only code: see CMakeLists.txt. Libraries have it since API version 7. A fault makes it tell a later one.
extern "C" unsigned dav1d_version_api() {
    return (DAV1D_API_VERSION_MAJOR + KivTakeFault("dav1d_version_api")) << 16;
}
