// Tests with the module that stands in for the I/O scan.
#pragma once
#include "support/SettingsServices.h"
#include "variables/io/IORunTimeLibrary.h"
#include "variables/io/IOScanModule.h"
#include "variables/objects/WithFileVariables.h"

namespace fq::variable::dynamic {

struct WithSettings {
    SettingsServices services;  // modules lie in a folder that settings name
};

class WithIOScan : WithSettings, public WithFileVariables {
protected:
    void TearDown() override
    {
        EXPECT_EQ(GetIORunTimeLibrary() ? IOScan<uint32_t>("IOScanOpenReferences") : 0, 0u);
    }
};

}  // namespace fq::variable::dynamic
