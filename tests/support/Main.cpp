// Starts the services that the folder's tests need, and then the tests. A folder that needs more than the core
// services defines StartTestServices in its own Services.cpp. Every test has its own root folder of the target,
// which is deleted afterwards, so no test finds the files of another.
#include "platform/FileFaults.h"
#include "support/TempRoot.h"
#include <gmock/gmock.h>
#include <optional>

void StartTestServices() __attribute__((weak));
void WatchLockOrder() __attribute__((weak));  // missing in programs without locks

class RootOfEachTest : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { m_root.emplace(); }
    void OnTestEnd(const testing::TestInfo&) override { m_root.reset(); }
    std::optional<TempRoot> m_root;
};

int main(int argc, char** argv)
{
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    gFilesAreSynced = false;
    TempRoot root;
    testing::UnitTest::GetInstance()->listeners().Append(new RootOfEachTest);
    if (WatchLockOrder)
        WatchLockOrder();
    if (StartTestServices)
        StartTestServices();
    return RUN_ALL_TESTS();
}
