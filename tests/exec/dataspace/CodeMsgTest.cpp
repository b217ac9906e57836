/*
 * Attaches compiled code to a unit, lets it fill its own table of procedures, and sends the code
 * messages to units whose code is sound, damaged or absent. The fixture loads the record of unit.c
 * once per test. A test may change words of that record, and Attach then copies it into a code
 * block and attaches the copy to a new data space. Attaching comes before CodeInitCodePtrsMsg,
 * which runs the unit's code, and CodeSetExecSystemMsg comes after both.
 */
#include "exec/dataspace/CodeMsg.h"
#include "codeblock/CodeRecord.h"
#include "exec/dataspace/CProcs.h"
#include "gencode/CallbackModule.h"
#include "support/DebugLines.h"
#include "support/Places.h"
#include "support/TestKQ.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {

const RTRoutine kRoutines[] = {AsRTRoutine(KQNormalInitCProcsHelper)};

// The code in unit.c calls RT_ROUTINE(97, 0). The 97 here and the first place in kRoutines answer
// that call, so they have to change together with it.
class UnitCallbacks : public gencode::CallbackModule_T<UnitCallbacks, 97, 1> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "UnitCallbacks";
};

class CodeMsg : public testing::Test {
protected:
    CodeMsg() : m_record(CodeRecord(CodeBlock::Load(CODE_BLOCKS "/unit.code")))
    {
        // The module is static because its address is registered and has to stay valid after the
        // fixture of one test is gone. Later tests register the same object again.
        static UnitCallbacks module(kRoutines);
        RegisterCallbackModule(&module);
    }

    MgErr Attach()
    {
        m_unit.code = NewCodeBlock(m_record.size());
        std::memcpy(m_unit.code->data, m_record.data(), m_record.size());
        m_unit.MakeDataSpace();
        return CodeAttachCodeMsg(m_unit.code, m_unit.dataSpace);
    }
    // Changes m_record and not the block, so it has an effect only before Attach makes its copy.
    // The offset counts bytes.
    uint32_t& Word(uint32_t offset) { return *reinterpret_cast<uint32_t*>(&m_record[offset]); }

    std::string m_record;
    TestKQ m_unit{{{GetiL(), 3}}};
};

}  // namespace

TEST_F(CodeMsg, LetsAttachedCodeFillItsOwnTable)
{
    ASSERT_EQ(Attach(), kNoErr);
    CodeInitCodePtrsMsg(m_unit.dataSpace);
    CodeProc* const procs = m_unit.Header()->procs;
    ASSERT_NE(procs, nullptr);
    // InitCodePtrs in unit.c first has the engine's helper fill the table and then replaces the
    // entry procedure. So the init procedure is the engine's, while the entry has to lie inside
    // the attached block.
    EXPECT_EQ(procs[kProcInit], AsCodeProc(NormalKQInitProc));
    const uint8_t* const entry = reinterpret_cast<uint8_t*>(procs[kProcEntry]);
    EXPECT_TRUE(entry >= m_unit.code->data && entry < m_unit.code->data + m_unit.code->size);

    EXPECT_EQ(CodeSetExecSystemMsg(m_unit.dataSpace), kNoErr);
    EXPECT_TRUE(m_unit.Header()->initialized);
    EXPECT_EQ(m_unit.Header()->priority, 1);
    CodeDisposeMsg(m_unit.dataSpace);
    EXPECT_FALSE(m_unit.Header()->initialized);
}

TEST_F(CodeMsg, RefusesDamagedCode)
{
    // Each case replaces one word of a sound record. For example, 34 lies inside the record but is
    // no multiple of 4, and a reference list 20 bytes before the end has no room left in which to
    // end.
    struct { const char* name; uint32_t offset, value; } const cases[] = {
        {"start mark", 20, 0},
        {"start of the routine", 0, 0x7FFFFFFC},
        {"odd start of the routine", 0, 34},
        {"the start itself as the routine", 0, 0},
        {"end record outside", 28, uint32_t(m_record.size()) - 16},
        {"negative end record", 28, 0xFFFFFFF0},
        {"no end mark there", 28, 32},
        {"reference list outside", 8, 0x10000000},
        {"reference list without end", 8, uint32_t(m_record.size()) - 20},
    };
    const std::string sound = m_record;
    for (const auto& c : cases) {
        DebugLines reports;
        TestKQ unit{{{GetiL(), 3}}};
        // Puts back the sound record, so that damage from earlier cases doesn't add up and hide
        // which word was refused.
        m_record = sound;
        Word(c.offset) = c.value;
        unit.code = NewCodeBlock(m_record.size());
        std::memcpy(unit.code->data, m_record.data(), m_record.size());
        unit.MakeDataSpace();
        EXPECT_EQ(CodeAttachCodeMsg(unit.code, unit.dataSpace), kMemErr) << c.name;
        // The mark on the unit lasts beyond the failed call: CodeInitCodePtrsMsg sees a unit with
        // bad code and leaves its table null.
        EXPECT_TRUE(unit.isCompileBad) << c.name;
        CodeInitCodePtrsMsg(unit.dataSpace);
        EXPECT_EQ(unit.Header()->procs, nullptr) << c.name;
    }
}

TEST_F(CodeMsg, TakesCodeWhoseEndMarkCountsWrong)
{
    // The last word of the record is the count in the end mark. A wrong count costs only a
    // warning, unlike the damage above, and the code is attached.
    Word(m_record.size() - 4) = 12;
    DebugLines reports;
    EXPECT_EQ(Attach(), kNoErr);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarn, "CodeEnd does not look right!"}}));
}

TEST_F(CodeMsg, AnswersForBadAndForMissingCode)
{
    m_unit.MakeDataSpace();
    DataSpace* const space = m_unit.dataSpace;
    // Without code, loading is an error of the argument. Once the unit is marked as badly
    // compiled, the same call answers kMemErr instead.
    EXPECT_EQ(CodeLoadMsg(space), kArgErr);
    EXPECT_EQ(CodeRetryMsg(space), nullptr);
    EXPECT_EQ(CodeConstantMsg(space), 1);
    CodeDisposeMsg(space);

    m_unit.isCompileBad = true;
    DebugLines reports;
    EXPECT_EQ(CodeLoadMsg(space), kMemErr);
    EXPECT_EQ(CodeSetExecSystemMsg(space), kMemErr);
    EXPECT_EQ(CodeResumeMsg(space), nullptr);
    CodeGoMsg(space);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarn, "compileBadMask set in CodeResumeMsg"}, {kDWarn, "compileBadMask set in CodeGoMsg"}}));
}

TEST_F(CodeMsg, LeavesUnitsAloneThatNeverRun)
{
    for (int16_t kind : {3, 5, 16}) {
        TestKQ unit;
        unit.kind = kind;
        // 77 shows whether the message touches the priority, which becomes 1 for a unit that can
        // run.
        unit.MakeDataSpace()->priority = 77;
        EXPECT_EQ(CodeSetExecSystemMsg(unit.dataSpace), kNoErr);
        EXPECT_EQ(unit.Header()->priority, 77);
        CodeInitCodePtrsMsg(unit.dataSpace);
        EXPECT_EQ(unit.Header()->procs, nullptr);
    }
}

TEST_F(CodeMsg, RefusesACopyRoutineThatDoesNotExist)
{
    m_unit.MakeReady();
    m_unit.Element(0)->copyProcIdx = 17;
    DebugLines reports;
    int32_t value = 5;
    EXPECT_EQ(CallFPDCOCopyProc(m_unit.dataSpace, 0, &value, &value), kArgErr);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{kDWarn, "copyProcIdx is out of range fpe->copyProcIdx:17"}}));
    // The unit has one element, so index 1 is refused before any copy routine is looked up.
    EXPECT_EQ(CallFPDCOCopyProc(m_unit.dataSpace, 1, &value, &value), kArgErr);
}
