// Tests with the stand-in for the I/O scan.
#pragma once
#include "variables/StandIn.h"
#include "variables/io/IORunTimeLibrary.h"
#include "variables/io/IOScanModule.h"
#include "variables/objects/WithFileVariables.h"

namespace fq::variable::dynamic {

class WithIOScan : WithSettings, public WithFileVariables {
protected:
    void TearDown() override
    {
        EXPECT_EQ(GetIORunTimeLibrary() ? IOScan<uint32_t>("IOScanOpenReferences") : 0, 0u);
    }
};

}  // namespace fq::variable::dynamic
