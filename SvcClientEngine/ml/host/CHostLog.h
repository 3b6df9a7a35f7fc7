#pragma once

#include <string>

#include "Messages.h"

namespace torva {

// Puts the host's log lines together again and writes them into the engine's log. For one thread.
class CHostLog {
public:
    void add(ipc::LogChunk& chunk);

private:
    void write() const;

    std::string m_message;
};

}  // namespace torva
