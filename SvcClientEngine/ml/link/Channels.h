#pragma once

#include "Channel.h"
#include "Messages.h"

namespace ipc {

// The ten channels between the engine and one host process. Their names are the link's name and these endings.
using CommandChannel = channel<packet<Command>, 32>;            // "C", from here on the engine writes
using FrameChannel = channel<packet<Frame>, 16>;                // "FW" and "FS"
using EventChannel = channel<packet<Event>, 32>;                // "E", from here on the host writes
using MaskChannel = channel<packet<Frame>, 16>;                 // "FR"
using FaceChannel = channel<packet<FaceAnswer>, 16>;            // "JW"
using ScreenRoiChannel = channel<packet<ScreenRoiAnswer>, 16>;  // "JRC"
using ContentChannel = channel<packet<ContentAnswer>, 16>;      // "JC"
using FenwaChannel = channel<packet<FenwaAnswer>, 16>;          // "LA"
using LogChannel = channel<packet<LogChunk>, 300>;              // "L"

// The link's name for one launch of the host.
inline std::string GetLinkName(uint32_t engine_process, uint32_t launch) {
    return "zmlhost" + std::to_string(engine_process) + "_" + std::to_string(launch);
}

}  // namespace ipc
