// Runs the path layer in all tests of this folder.
#include "files/paths/PathFunctions.h"
#include <gtest/gtest.h>

namespace {

class PathLayer : public testing::Environment {
    void SetUp() override { ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr); }
};
const auto* const gPathLayer = testing::AddGlobalTestEnvironment(new PathLayer);

}  // namespace
