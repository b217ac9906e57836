// Starts what the folder's tests stand on, then the tests. A folder that needs more than the core
// services defines StartTestServices in a Services.cpp of its own. Every test has a target's root folder
// of its own, which is gone afterwards: none finds the files of the one before.
#include "platform/FileFaults.h"
#include "support/TempRoot.h"
#include <gmock/gmock.h>
#include <optional>

void StartTestServices() __attribute__((weak));
void WatchLockOrder() __attribute__((weak));  // a program without locks has none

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
