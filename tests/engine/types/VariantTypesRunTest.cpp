// A unit calls an outside library, which works on types of variants with the engine's exported routines.
#include "engine/support/RunningEngine.h"
#include "services/variants/VariantTypes.h"

enum OutsideTerminal : int32_t { kLibrary, kFunction, kNumber, kResult, kError };

class VariantTypesRunTest : public RunningEngine {};

TEST_F(VariantTypesRunTest, OutsideLibrariesMakeTypes)
{
    // These calls make the linker keep functions that only the library needs.
    uint32_t none = 0;
    EXPECT_EQ(GVariantTDR_GetNumericInfo(nullptr, &none), kArgErr);
    EXPECT_EQ(GVariantTDR_ModifyRefnum(nullptr, 0, 0, nullptr), kArgErr);

    std::filesystem::copy_file(TEST_MODULES "/types.out", std::filesystem::path(RootFolder()) / "c/types.out");
    Gexon* const unit = Load("outside.kq");
    LStrHandle library = nullptr, function = nullptr;
    ASSERT_EQ(CToLHStr("/c/types.out", &library), kNoErr);
    ASSERT_EQ(CToLHStr("ContainedNumber", &function), kNoErr);
    Set(unit, kLibrary, library);
    Set(unit, kFunction, function);
    for (const auto& [kind, result] : {std::pair(18, 3), std::pair(17, 3), std::pair(0, -1)}) {
        Set(unit, kNumber, kind);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), kNoErr) << Lines();
        EXPECT_EQ(Get(unit, kResult), result) << kind;
    }
    DSDisposeHandle(library), DSDisposeHandle(function);
    RemoveUnit(unit);
}
