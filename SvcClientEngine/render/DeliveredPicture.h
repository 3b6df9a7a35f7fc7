#pragma once

#include "KivPictureView.h"

namespace torva {

// A sample's picture as it lies at the moment of delivery: producers may lay a sample out anew afterwards.
struct DeliveredPicture {
    KivVideoFormat format;
    KivPictureView view;  // of even size where drawers need that
};

// Refuses, with a line in the log, what renderers can't show and what the sample has no bytes for.
KivResult ReadDelivered(IKivVideoSample* sample, DeliveredPicture* out);

}  // namespace torva
