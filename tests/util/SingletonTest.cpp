#include "KoSingleton.h"

#include <gtest/gtest.h>

#include <thread>

#include "KivTesting.h"
#include "KoThread.h"

namespace {

std::string g_life;

// Has a thread, as objects of this kind often do.
struct Service {
    Service() {
        g_life += "+service ";
        EXPECT_EQ(CreateUserTaskThread("service", &thread), ZEL_S_OK);
    }
    ~Service() {
        thread->Stop();
        thread->Join();
        thread->Destory();
        g_life += "-service ";
    }
    AKoThread* thread = nullptr;
};

struct User {
    ~User() { g_life += CKoSingletonT<Service>::Instance() ? "-user " : "late "; }
};

TEST(Singleton, IsMadeOnceAndOutlivesWhoUsesIt) {
    KivTestScope scope;
    g_life.clear();
    for (int round = 0; round < 2; ++round) {
        std::vector<std::thread> users;
        for (int i = 0; i < 4; ++i) {
            users.emplace_back([] {
                EXPECT_TRUE(CKoSingletonT<Service>::Instance());
                EXPECT_TRUE(CKoSingletonT<User>::Instance());
            });
        }
        for (std::thread& user : users) user.join();
        KivTesting::KeepLog(2);
        KoCleanUp();
        EXPECT_TRUE(KivTesting::TakeLog().starts_with("2 KIV CKoSingletonT::~CKoSingletonT() instance = 0x"));
    }
    EXPECT_EQ(g_life, "+service -user -service +service -user -service ");
}

}  // namespace
