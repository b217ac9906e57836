/*
 * Checks the life of requests that wait for an answer: added to an application, they are finished
 * by a wake-up call or taken out by hand. Each request writes to a shared log when its callback
 * runs, so the log shows who was answered, in what order and with what error.
 */
#include "server/AsyncRef.h"
#include "context/ContextTesting.h"
#include "server/AppRefCore.h"
#include "server/ThisApp.h"

namespace {

class Request final : public MethAsyncRef {
public:
    Request(AppRefCore* app, int32_t method, std::string* log) : MethAsyncRef(app, 1, method, 0, nullptr)
    {
        uDat = log;
        // Produces entries such as "2=56late " from method 2, error 56 and the text "late".
        cbak = [](MethAsyncRef* ref, void* data) {
            *static_cast<std::string*>(data) += std::to_string(ref->msel) + "=" + std::to_string(ref->err) + ref->eStr + " ";
        };
    }
    const char* GetClassString() const override { return "Request"; }
};

class AsyncRefs : public ContextTest {
protected:
    AsyncRefs() : m_context(Open("Waiting"))
    {
        EXPECT_EQ(gAppRefJar.Create() | AsyncRefInit(), kNoErr);
        m_app = std::make_unique<ThisApp>(m_context);
    }
    ~AsyncRefs() override
    {
        m_app.reset();
        // No request may outlive its test, so a test that removes one by hand has to release it
        // too.
        EXPECT_EQ(AsyncRef::M_refJar.Size(), 0);
        EXPECT_EQ(AsyncRefUninit() | gAppRefJar.Dispose(), kNoErr);
        CloseJQContextObj(&m_context), m_main.RunPosted();
    }

    JQContext* m_context;
    std::unique_ptr<ThisApp> m_app;
    std::string m_log;
};

TEST_F(AsyncRefs, AreFinishedInTheirOrderByWhomTheyPass)
{
    for (int32_t method = 1; method <= 3; method++)
        AddAsyncRef(new Request(m_app.get(), method, &m_log));
    // The filter picks the middle request alone; the others keep waiting and are later finished in
    // the order they were added.
    AwakenSleepers(m_app.get(), [](const AsyncRef* ref, const void*) { return static_cast<const Request*>(ref)->msel == 2; }, nullptr, 56, "late");
    EXPECT_EQ(m_log, "2=56late ");
    AwakenAllSleepers(m_app.get(), 66, "");
    EXPECT_EQ(m_log, "2=56late 1=66 3=66 ");
}

TEST_F(AsyncRefs, CookiesEndWithThem)
{
    auto* const request = new Request(m_app.get(), 1, &m_log);
    const uint32_t cookie = request->GetCookie();
    EXPECT_EQ(AsyncRef::FindByCookie(cookie), request);
    AddAsyncRef(request);
    EXPECT_EQ(RemoveAsyncRef(m_app.get(), request), kNoErr);
    EXPECT_EQ(RemoveAsyncRef(m_app.get(), request), kFailureErr);
    // Cancelling comes before Finish, which must then leave the callback uncalled.
    request->UserCancel();
    request->Finish(kNoErr, "", nullptr);
    EXPECT_EQ(m_log, "") << "a cancelled request was still answered";
    // Zero means that this was the last reference, after which the cookie leads nowhere.
    EXPECT_EQ(request->Release(), 0);
    EXPECT_EQ(AsyncRef::FindByCookie(cookie), nullptr);
}

}  // namespace
