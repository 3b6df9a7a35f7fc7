#pragma once

#include <memory>
#include <string>

#include "Channels.h"

namespace torva {

// The ten channels to one launch of the host. Whoever uses them holds them, so a restart, which interrupts them
// and makes new ones, never pulls them away.
struct CHostChannels {
    ipc::CommandChannel commands{ipc::role::writer};
    ipc::EventChannel events{ipc::role::reader};
    ipc::MaskChannel masks{ipc::role::reader};
    ipc::FrameChannel camera_pictures{ipc::role::writer};
    ipc::FrameChannel shared_pictures{ipc::role::writer};
    ipc::FaceChannel faces{ipc::role::reader};
    ipc::ScreenRoiChannel screen_regions{ipc::role::reader};
    ipc::ContentChannel content_boxes{ipc::role::reader};
    ipc::FenwaChannel effects{ipc::role::reader};
    ipc::LogChannel log{ipc::role::reader};

    // Null: one of them can't be had.
    static std::shared_ptr<CHostChannels> open(const std::string& link);
    void interrupt();  // for good

    // One of them, for somebody who holds it alone.
    template <class Channel>
    static std::shared_ptr<Channel> share(const std::shared_ptr<CHostChannels>& all,
                                          Channel CHostChannels::*one) {
        return {all, &(all.get()->*one)};
    }
};

}  // namespace torva
