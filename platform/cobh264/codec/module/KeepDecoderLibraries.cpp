#include <dlfcn.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

// What the decoder's libraries allocate while they are loaded they never free, so they stay when this one goes.
[[gnu::constructor]] void KeepDecoderLibraries() {
    dlopen("libavcodec.so." AV_STRINGIFY(LIBAVCODEC_VERSION_MAJOR), RTLD_NOW | RTLD_NODELETE | RTLD_NOLOAD);
    av_log_set_level(AV_LOG_QUIET);  // some of its lines on damaged pictures ignore the decoder's own level
}

}  // namespace
