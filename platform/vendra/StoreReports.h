#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

// The numbers that a call's statistics entity got last under the name of the report; empty: none.
std::vector<double> KivReadStatistics(uint32_t kind, uint32_t call_id, std::string_view report);

// Gets each call's records of its six streams, whose layout the sending side knows. Empty: nobody.
struct VideoStreamStat;
void KivOnStreams(std::function<void(uint32_t call_id, const VideoStreamStat* streams)> reader);
