#pragma once

#include "CObject.h"
#include "wincodec.h"

namespace WindowsCodecs {

KivPtr<IWICImagingFactory> CreateFactory();

}  // namespace WindowsCodecs
