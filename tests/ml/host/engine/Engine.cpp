#include <cstdio>

#include "KivMLClient.h"
#include "ostra.h"

int main() {
    torva::KivMLClient* const client = torva::KivMLClient::Instance();
    client->start();
    uint32_t mode = 0;
    client->getModeType(&mode);  // waits for the start
    std::string version;
    std::puts(client->getModelVersion(version) ? "started" : "failed");
    std::fflush(stdout);
    SleepMs(60'000);
}
