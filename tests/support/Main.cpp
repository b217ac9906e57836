// Starts what the folder's tests stand on, then the tests. A folder that needs more than the core
// services defines StartTestServices in a Services.cpp of its own. Every run has a target's root folder
// of its own, which is gone afterwards.
#include "platform/FileFaults.h"
#include "support/TempRoot.h"
#include <gmock/gmock.h>

void StartTestServices() __attribute__((weak));
void WatchLockOrder() __attribute__((weak));  // a program without locks has none

int main(int argc, char** argv)
{
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    gFilesAreSynced = false;
    TempRoot root;
    if (WatchLockOrder)
        WatchLockOrder();
    if (StartTestServices)
        StartTestServices();
    return RUN_ALL_TESTS();
}
