/*
 * Drives a unit's profiling calls with two hand-made result entries, without running generated
 * code. Settings go in through the unit; results are read through the data space header, which
 * leads back to the unit for its node descriptions, and come out as an array handle. The first
 * test carries one handle through repeated reads, a reset and an empty table; the second passes
 * null arguments and counts the complaints.
 */
#include "units/CodeProfile.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/DataSpace.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "text/strings/LString.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "units/Gexon.h"
#include "units/UnitsFixture.h"

using GeneratedCodeProfiler::DataSpaceResultTableEntry;

namespace {

// Laid over the array elements by a cast, so the order and widths of these fields must agree with
// the type from GetGeneratedCodeProfileKQServerResultTD.
struct Result { uint64_t count, accumulated; uint32_t id, parentId, uid, clumpId; LStrHandle name; };

class CodeProfileTest : public UnitsTest {
protected:
    CodeProfileTest()
    {
        Component<IGeneratedCodeProfiler>::Provide(GetGeneratedCodeProfilerInterface());
        m_unit = Unit(kStandardKQ);
        m_space.m_header = &m_header;
        m_header.unit = m_unit.get();
        m_header.profilerResults = m_entries;
        m_header.profilerResultCount = 2;
        for (uint32_t i = 0; i < 2; i++)
            m_entries[i] = {{7, 7}, {1, 500'000'000}, 0x100000002, i, GeneratedCodeProfiler::kResultTag};
        // One node is described for two entries, so entry 1, whose node index is 1, points past
        // the end and gives the warning and the id 0 expected below.
        m_unit->m_profile->nodes = {{11, 12, 13, 14, "Add"}};
    }
    ~CodeProfileTest() override
    {
        m_unit.reset();
        Component<IGeneratedCodeProfiler>::Provide(nullptr);
    }

    std::unique_ptr<Gexon> m_unit;
    DSHeader m_header{};
    DataSpace m_space{};
    DataSpaceResultTableEntry m_entries[2];
};

}  // namespace

TEST_F(CodeProfileTest, TellsWhatEachNodeCost)
{
    // Each entry holds 1 s and 500'000'000 ns. The nanosecond modes give 10^9 + 5 * 10^8 =
    // 1'500'000'000; the raw mode, like the bare 9, puts the seconds in the upper 32 bits: 1 << 32
    // | 0x1DCD6500.
    const struct { uint32_t mode; uint64_t accumulated; } cases[] = {
        {kHRTimeNs, 1'500'000'000}, {kHiResClockNs, 1'500'000'000}, {kHRTimeRaw, 0x1'1DCD'6500}, {9, 0x1'1DCD'6500},
    };
    const TDRArray type(GetGeneratedCodeProfileKQServerResultTD());
    UHandle results = nullptr;
    for (const auto& c : cases) {
        GencodeProfileSettings settings = {GencodeProfileMode(c.mode), 7, 0, 0, 0, 1};
        ASSERT_EQ(SetGencodeProfileSettings(m_unit.get(), &settings), kNoErr);
        ASSERT_EQ(GetGencodeProfileResults(&m_space, &results), kNoErr);
        const auto* const result = static_cast<const Result*>(type.GetFirstEltPtr(results));
        EXPECT_EQ(result[0].accumulated, c.accumulated) << c.mode;
        EXPECT_EQ(result[0].count, 0x100000002u);
        EXPECT_EQ((std::vector{result[0].id, result[0].clumpId, result[1].id}), (std::vector<uint32_t>{11, 14, 0}));
        EXPECT_EQ(std::string(reinterpret_cast<const char*>((*result[0].name)->str), (*result[0].name)->cnt), "Add");
        EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "node data index out of range!"}}));
    }
    GencodeProfileSettings settings;
    EXPECT_EQ(GetGencodeProfileSettings(m_unit.get(), &settings), kNoErr);
    EXPECT_EQ((std::vector<int>{settings.profilesKQ, settings.profilesClumps, settings.profilesNodes}), (std::vector{1, 0, 1}));

    EXPECT_EQ(ResetGencodeProfileResults(&m_space), kNoErr);
    // A reset clears count and time but keeps the node index, which ties the entry to its node.
    EXPECT_TRUE(!m_entries[1].count && !m_entries[1].accumulated.seconds && m_entries[1].node == 1);
    GeneratedCodeProfiler::EndCallback(m_entries, 1, kHRTimeNs);  // the node had begun before the reset
    EXPECT_TRUE(m_entries[1].count == 1 && !m_entries[1].accumulated.seconds);
    m_header.profilerResultCount = 0;
    EXPECT_EQ(GetGencodeProfileResults(&m_space, &results), kNoErr);
    (void)type.Imp()->DeflateData(&results, &results + 1, 1);
}

TEST_F(CodeProfileTest, RefusesWhatIsMissing)
{
    GencodeProfileSettings settings{};
    UHandle results = nullptr;
    EXPECT_EQ(GetGencodeProfileSettings(nullptr, &settings), kArgErr);
    EXPECT_EQ(SetGencodeProfileSettings(m_unit.get(), nullptr), kArgErr);
    EXPECT_EQ(ResetGencodeProfileResults(nullptr), kArgErr);
    EXPECT_EQ(GetGencodeProfileResults(nullptr, &results), kArgErr);
    EXPECT_EQ(GetGencodeProfileResults(&m_space, nullptr), kArgErr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>(5, {kDWarn, "missing parameter"})));
}
