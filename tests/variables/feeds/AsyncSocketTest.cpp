#include "variables/feeds/AsyncSocket.h"
#include "variables/feeds/FeedModule.h"
#include <gtest/gtest.h>

namespace {

struct Hears final : IFQAsyncSocketCallback {
    int32_t QueryInterface(const _GUID&, void**) override { return kFailedResult; }
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }
    int32_t OnConnected(int32_t) override { return 0; }
    int32_t Reserved4() override { return 0; }
    int32_t OnDataAvailable(int32_t) override { return 0; }
    int32_t OnWriteFinished(int32_t) override { return 0; }
    int32_t OnClosed(int32_t) override
    {
        socket->AddRef();  // Write does the same
        left = socket->Release();
        return 0;
    }
    IFQAsyncSocket* socket = nullptr;
    uint32_t left = 0;
};

TEST(AsyncSocket, IsThereUntilItsCallbackHasHeardOfItsEnd)
{
    ASSERT_EQ(InitAsyncSockets(), kNoErr);
    Hears hears;
    hears.socket = CFqJqAsyncSocketImp::New();
    const CFQCStr noPort("localhost"), none("");
    EXPECT_EQ(FeedlinkHResultToMgErr(hears.socket->Connect(&hears, &noPort, &none, 0)), kArgErr);
    EXPECT_EQ(hears.socket->Release(), 0u);
    EXPECT_NE(hears.left, 0u);
    UninitAsyncSockets();
}

}  // namespace
