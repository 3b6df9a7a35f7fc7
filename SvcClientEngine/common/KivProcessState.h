#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "IHWMediaCodec.h"
#include "KivGuarded.h"

namespace torva {

// What start-up finds out about the machine and hosts set for the whole process.
struct KivProcessState {
    // The camera framework for new enumerators and devices: 1 DirectShow, 2 Media Foundation, 0 the first that
    // works, 3 the one that suits the cameras. A camera that doesn't start may change it.
    std::atomic<uint32_t> init_cap_framework{0};
    std::atomic<uint32_t> selected_cap_framework{0};  // that of the newest capture engine
    std::atomic<bool> media_foundation{true};         // starts on this machine, as far as anybody tried
    std::atomic<uint32_t> dshow_enum_ms{0};           // the first time that listing cameras took; 0: none yet
    std::atomic<uint32_t> mf_enum_ms{0};

    std::atomic<bool> intel_runtime_exists{false};  // hardware codecs
    std::atomic<bool> amd_runtime_exists{false};
    KivGuarded<std::string> intel_version;
    KivGuarded<std::string> amd_version;

    // Null: the host has no decoders of its own. The lock is held while the factory is called, too: a host that
    // has taken it back may unload it.
    std::recursive_mutex hw_media_codec_lock;
    HWMediaCodecFactory hw_media_codec_factory = nullptr;

    // Folders of the host's, without a separator at the end; empty: the default.
    KivGuarded<std::string> vrk_folder;                     // the neural-network runtime
    KivGuarded<std::string> fenwa_folder;                   // the effects SDK's models
    KivGuarded<std::string> client_log_folder;              // with a separator; nothing is written there yet
    std::atomic<void (*)()> fenwa_error_callback{nullptr};  // for the effects SDK, which knows its real type
    std::atomic<bool> virtual_camera{false};                // allowed by the host; nothing depends on it yet
};

// Lives as long as the process: threads may still read it when static objects end.
KivProcessState& KivGetProcessState();

}  // namespace torva
