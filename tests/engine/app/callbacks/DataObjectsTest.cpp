/*
 * Loads a compiled module and calls two of its routines on an array handle, a map and strings. The
 * callbacks must be started and the code patched before a routine is called; a routine returns 0
 * on success.
 */
#include "engine/support/StartedEngine.h"
#include "app/callbacks/GencodeModules.h"
#include "core/memory/MemoryManager.h"
#include "data/SomeMap.h"
#include "support/LoadedCode.h"
#include "text/strings/LString.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

using DataObjectsTest = StartedEngine;

TEST_F(DataObjectsTest, WorkForCompiledCode)
{
    AlignedTypes types;
    ASSERT_EQ(StartGencodeCallbacks(), kNoErr);
    LoadedCode code(CodeBlock::Load(CODE_BLOCKS "/dataobjects.code"));
    ASSERT_EQ(code.Patch(), kNoErr);

    UHandle array = nullptr;
    EXPECT_EQ(reinterpret_cast<int (*)(UHandle*)>(code.Routine("Arrays"))(&array), 0) << "a check failed in the module; this is its line";
    ASSERT_TRUE(array);
    EXPECT_EQ(*reinterpret_cast<int32_t*>(*array), 5);
    DSDisposeHandle(array);

    SomeMap map{GetiW(), GetStringTD()};
    int16_t numbers[] = {1, 7, 0};
    LStrHandle strings[] = {nullptr, nullptr};
    ASSERT_EQ(CToLHStr("old", &strings[1]), kNoErr);
    EXPECT_EQ(reinterpret_cast<int (*)(DSTM*, int16_t*, LStrHandle*)>(code.Routine("Data"))(&map, numbers, strings), 0);
    // The first string starts as null, so the routine itself has made it equal to the second. Both
    // belong to the test.
    EXPECT_TRUE(LHStrEqual(strings[0], strings[1]));
    for (LStrHandle string : strings)
        DSDisposeHandle(string);
}
