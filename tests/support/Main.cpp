// Starts what the folder's tests stand on, then the tests. A folder that needs more than the core
// services defines StartTestServices in a Services.cpp of its own. Every run has a target's root folder
// of its own, which is gone afterwards.
#include "platform/FileSystem.h"
#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>

void StartTestServices() __attribute__((weak));

int main(int argc, char** argv)
{
    testing::InitGoogleMock(&argc, argv);
    if (testing::GTEST_FLAG(list_tests))
        return RUN_ALL_TESTS();
    std::string root = std::filesystem::temp_directory_path() / "target-XXXXXX";
    if (!mkdtemp(root.data()) || SetRootFolder(root) != 0)
        return 1;
    if (StartTestServices)
        StartTestServices();
    int result = RUN_ALL_TESTS();
    std::error_code ignored;
    std::filesystem::remove_all(root, ignored);
    return result;
}
