#pragma once

#include "dshow.h"

namespace torva {

// Disconnects all that lies behind the filter's outputs. The filters stay in the graph.
void NukeDownstream(IGraphBuilder* graph, IBaseFilter* filter);
bool IsFilterConnected(IBaseFilter* filter);
// Which of the crossbar's outputs that pin is.
HRESULT GetCrossbarIndexFromIPin(IAMCrossbar* crossbar, LONG* index, IPin* pin);

}  // namespace torva
