/*
 * Checks the figures that profiling collects for runs and for globals. The first test builds the
 * records of a run by hand, starts the profile anew and then ends the run, which must count only
 * from the new start. The second one measures single values of several types and needs no unit.
 */
#include "debugger/profiler/ProfileRecords.h"
#include "core/Temporarily.h"
#include "debugger/DebuggedUnit.h"
#include "exec/profiling/KQProfile.h"
#include "support/RunningExec.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "units/UnitsFixture.h"

namespace {

class ProfileRecords : public UnitsTest {
protected:
    ProfileRecords() { EXPECT_EQ(InitProfileLock(), kNoErr); }
    ~ProfileRecords() override
    {
        // The records are disposed of while the unit and the profile lock still exist.
        EXPECT_EQ(DisposeProfStats(m_header->owner), kNoErr);
        UninitProfileLock();
    }

    RunningExec m_exec;
    DebuggedUnit m_unit;
    DSHeader* const m_header = m_unit.header;
};

}  // namespace

// The unit runs while profiling starts anew: threads still measure it for the former profile, and a call that it made has ended.
TEST_F(ProfileRecords, CountARunThatIsUnderWayFromNowOn)
{
    constexpr uint32_t kLong = 1000;
    ASSERT_EQ(InitProfStats(m_header->owner), kNoErr);
    ProfStats& stats = *m_header->profile;
    KQParamTable own{}, call{};
    own.next = &call;
    call.unit = m_header->unit;
    stats.callees.push_back({call.unit, {}});
    call.profile = &stats.calls.emplace_back(&call, ProfRec()).run;
    call.profile->runs = 1;
    // Makes the clocks look as if they had measured 1000 seconds for the former profile. If any of
    // that were counted, the total below would reach kLong.
    for (ElementClock& clock : stats.clocks)
        clock.own.seconds = clock.global.seconds = kLong;

    ForgetProfiledRuns(m_header->owner);
    // ProfileKQExit ends the run whose table is in the header. own is local, so the former table
    // is put back afterwards.
    KQParamTable* const before = std::exchange(m_header->paramTable, &own);
    ProfileKQExit(m_header);
    m_header->paramTable = before;
    EXPECT_EQ(stats.runs.runs, 1u);
    EXPECT_LT(stats.runs.times[ProfRec::kTotal].seconds, kLong);
    EXPECT_EQ(stats.callees[0].calls.runs, 0u);
    stats.calls.clear();  // their records are closed here
}

TEST(ProfiledGlobals, CountTheirHandlesAndWhatTheseLeadTo)
{
    const AlignedTypes types;
    const Temporarily withMemory(&gKQProfile.withMemory, true);
    const struct {
        TDR type;
        const char* datum;
        // Counts the value itself, with 4 for a handle, and what the handle leads to. Six
        // characters give 4 + (4 for the length + 6) = 14, an array of two numbers 4 + (4 + 2 * 4)
        // = 16.
        uint32_t bytes;
    } cases[] = {
        {GetiL(), "00000001", 4},
        {GetStringTD(), "00000006" "414243444546", 4 + 10},
        {GetStringTD(), "00000000", 4},
        {TDRArray(1, GetiL()), "00000002" "00000001" "00000002", 4 + 12},
        {TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL()), "00000001" "00000002", 8},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type, c.datum);
        GlobProfRec record{};
        UpdateGlobalAccessMemory(datum.Data(), c.type, &record);
        // After a single access the average is the size of that access.
        EXPECT_EQ(record.bytes.average, c.bytes) << c.datum;
    }
}
