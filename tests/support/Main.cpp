// Starts what the folder's tests stand on, then the tests. A folder that needs more than the core
// services defines StartTestServices in a Services.cpp of its own.
#include <gmock/gmock.h>

void StartTestServices() __attribute__((weak));

int main(int argc, char** argv)
{
    testing::InitGoogleMock(&argc, argv);
    if (StartTestServices && !testing::GTEST_FLAG(list_tests))
        StartTestServices();
    return RUN_ALL_TESTS();
}
