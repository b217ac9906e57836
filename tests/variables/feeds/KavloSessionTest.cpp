#include "variables/feeds/KavloSession.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "platform/Modules.h"
#include <gtest/gtest.h>

TEST(KavloSession, IsTheModulesOwn)
{
    InstallModule("libkvsock.out");
    EXPECT_EQ(InitExtCode(), kNoErr);
    FeedlinkTransportInit();
    IUnknown* const session = GetKavloSession();
    ASSERT_TRUE(session);
    EXPECT_EQ(GetKavloSession(), session);
    EXPECT_EQ(session->AddRef(), 4u) << "the engine and each caller must have one reference";
    char* isStarted = nullptr;
    ASSERT_EQ(moduleSymbolFind(moduleFindByName("libkvsock.out"), "TransportStarted", &isStarted), 0);
    EXPECT_EQ(reinterpret_cast<int32_t (*)()>(isStarted)(), 1);
    FeedlinkTransportUninit();
    EXPECT_FALSE(moduleFindByName("libkvsock.out"));
}
