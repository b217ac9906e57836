// Runs the type manager until the end of the scope.
#pragma once
#include "types/core/TypeManager.h"
#include <gtest/gtest.h>

struct StartedTypes {
    StartedTypes() { EXPECT_EQ(TypeManagerService()->Init(), kNoErr); }
    ~StartedTypes() { EXPECT_EQ(TypeManagerService()->Uninit(), kNoErr); }
};
