/*
 * Checks that references which a program opened and forgot are released when its unit is cleaned
 * up. RTSetCleanupProcForKQRefsTDR walks a value along its type and registers a release for the
 * references it finds; the clean-up of the unit then calls the server. Server records the calls,
 * so the list shows which references were released and by which method. The second test checks
 * which routine is chosen for each reference type.
 */
#include "exec/cleanup/RefCleanup.h"
#include "components/IAppServerExec.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/EContext.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include <algorithm>

namespace {

// Answers the questions of refnum types about their classes.
struct Classes : IJQObjectManagerForTDCore {
    Classes() { SetJQObjectManagerForTDCore(this); }
    ~Classes() { SetJQObjectManagerForTDCore(nullptr); }
};

struct Server : IAppServerExec {
    Server() { Component<IAppServerExec>::Provide(this); }
    ~Server() { Component<IAppServerExec>::Provide(nullptr); }
    MgErr KQRefRelease(uint32_t ref) override { return released.push_back(ref), kNoErr; }
    // Adding 1000 tells the two kinds of release apart in one list.
    MgErr ProjRefRelease(uint32_t ref) override { return released.push_back(ref + 1000), kNoErr; }
    std::vector<uint32_t> released;
};

}  // namespace

TEST(RefCleanup, ReleasesWhatAProgramForgot)
{
    const Classes classes;
    const RunningExec exec;
    TestKQ unit;
    unit.MakeReady();
    ASSERT_EQ(InitCleanupTable(nullptr), kNoErr);
    QElement& clump = unit.Header()->clumps[0];
    unit.Header()->entry.caller = &unit.Header()->goElement;  // the unit runs by itself, without a caller
    // The registering call names no unit, so the running clump has to show whose references they
    // are.
    GetCurrentECTX()->running = &clump;

    const TDR unitRef = TDRJQObjRefnum(kClassUnit);
    const TDR type = TDRCluster(TDWCluster("") << TDRArray(2, unitRef) << TDRJQObjRefnum(kClassApplication) << GetiW() << TDRJQObjRefnum(93) << unitRef);
    // Must match the cluster field by field, since the code reads it through the type.
    struct { UHandle units; uint32_t app; int16_t number; uint32_t project, noUnit; } data = {nullptr, 5, 1, 7, 0};
    EXPECT_EQ(RTSetCleanupProcForKQRefsTDR(type, &data), 0);  // no server: nothing is registered
    Server server;
    const int32_t sizes[] = {2, 2};
    ASSERT_EQ(SetArraySizes(TDRArray(2, unitRef).Imp(), 2, &data.units, sizes), kNoErr);
    // The elements follow the two sizes of the array, hence the 2.
    std::copy_n(std::initializer_list<uint32_t>{11, 0, 12, 13}.begin(), 4, reinterpret_cast<uint32_t*>(*data.units) + 2);
    // Returns 0 as it did without a server, so only the list below shows that something was
    // registered.
    EXPECT_EQ(RTSetCleanupProcForKQRefsTDR(type, &data), 0);

    GetCurrentECTX()->running = nullptr;
    unit.Header()->entry.caller = nullptr;
    CallCleanupProcsNow(unit.dataSpace);
    std::sort(server.released.begin(), server.released.end());
    // The zeros in the array and in noUnit are skipped, and so is the application reference 5. The
    // project 7 arrives as 1007.
    EXPECT_EQ(server.released, (std::vector<uint32_t>{11, 12, 13, 1007}));
    (void)DSDisposeHandle(data.units);
    // There is no fixture here, so the test ends the table that it began.
    DisposeCleanupTable();
}

TEST(RefCleanup, NamesTheRoutinesOfProgramCode)
{
    const Classes classes;
    CleanupProc proc = nullptr;
    // Without a server there is no routine to name, and proc stays null.
    EXPECT_EQ(GetCallbackFromTDR(TDRJQObjRefnum(kClassUnit), &proc), 0u);
    EXPECT_EQ(proc, nullptr);
    const Server server;
    DebugLines reports;
    struct { TDR type; uint32_t index; } const cases[] = {
        {TDRJQObjRefnum(kClassUnit), 0x1009A}, {TDRJQObjRefnum(93), 0x100E7}, {TDRJQObjRefnum(84), 0x100E7},
        {TDRJQObjRefnum(kClassApplication), 0x10099}, {TDRJQObjRefnum(10), 0x1009C}, {GetiL(), 0x1009A},
    };
    for (const auto& c : cases)
        EXPECT_EQ(GetCallbackFromTDR(c.type, &proc), c.index);
    // Six lookups may leave just this one report. The plain integer still gets the index of
    // kClassUnit.
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarnInternal, "GetCallbackFromTDR : Unexpected reference type"}}));
}
