#include "variables/feeds/UserSessions.h"
#include <gtest/gtest.h>

TEST(UserSessions, ComeFromWhoHasTheirName)
{
    EXPECT_EQ(GetUserSessionManager(), nullptr);
    ASSERT_EQ(InitUserSessions(), kNoErr);
    JQUserSessionManager* const manager = GetUserSessionManager();
    static IUnknown* const kSession = manager;
    const CFQCStr name("Login"), same("LOGIN"), other("Loginx"), none("");
    const SessionProvider refuses = [](const IFQStr*, IUnknown**) { return 5; };
    const SessionProvider gives = [](const IFQStr*, IUnknown** session) { return *session = kSession, 0; };
    IUnknown* session = nullptr;

    EXPECT_EQ(manager->RegisterSessionProvider(&none, gives), kBadArgumentResult);
    EXPECT_EQ(manager->RegisterSessionProvider(&name, nullptr), kBadArgumentResult);
    EXPECT_EQ(manager->RegisterSessionProvider(&name, refuses), 0);
    EXPECT_EQ(manager->GetUserSession(&same, &none, &session), 5);
    EXPECT_EQ(manager->RegisterSessionProvider(&same, gives), 0);
    EXPECT_EQ(manager->GetUserSession(&name, &none, &session), 0);
    EXPECT_EQ(session, kSession);
    EXPECT_EQ(manager->GetUserSession(&other, &none, &session), kFailedResult);

    EXPECT_EQ(manager->UnregisterSessionProvider(&name), 0);
    EXPECT_EQ(manager->UnregisterSessionProvider(&name), kFailedResult);
    EXPECT_EQ(manager->GetUserSession(&name, &none, &session), kFailedResult);
    EXPECT_EQ(manager->RegisterSessionProvider(&other, gives), 0);
    EXPECT_EQ(manager->Slots(), 1u);
    manager->Release();
    UninitUserSessions();
}
