#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// The numbers that a call's statistics entity got last under the name of the report; empty: none.
std::vector<double> KivReadStatistics(uint32_t kind, uint32_t call_id, std::string_view report);
