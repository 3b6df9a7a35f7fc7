#include "KivMLClient.h"
#include "ostra.h"

// mlhost_engine <event that tells that its host runs>

int main(int, char** arguments) {
    torva::KivMLClient* const client = torva::KivMLClient::Instance();
    client->start();
    uint32_t mode = 0;
    client->getModeType(&mode);  // waits for the start
    std::string version;
    if (client->getModelVersion(version)) SetEvent(CreateEventA(nullptr, FALSE, FALSE, arguments[1]));
    SleepMs(60'000);
}
