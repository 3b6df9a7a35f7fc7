#include "CHostChannels.h"

namespace torva {

std::shared_ptr<CHostChannels> CHostChannels::open(const std::string& link) {
    auto all = std::make_shared<CHostChannels>();
    const bool opened = all->commands.open(link + "C") && all->events.open(link + "E") &&
                        all->masks.open(link + "FR") && all->camera_pictures.open(link + "FW") &&
                        all->shared_pictures.open(link + "FS") && all->faces.open(link + "JW") &&
                        all->screen_regions.open(link + "JRC") && all->content_boxes.open(link + "JC") &&
                        all->effects.open(link + "LA") && all->log.open(link + "L");
    return opened ? all : nullptr;
}

void CHostChannels::interrupt() {
    commands.interrupt();
    events.interrupt();
    masks.interrupt();
    camera_pictures.interrupt();
    shared_pictures.interrupt();
    faces.interrupt();
    screen_regions.interrupt();
    content_boxes.interrupt();
    effects.interrupt();
    log.interrupt();
}

}  // namespace torva
