#include "services/probes/ProbeSupport.h"
#include "context/ContextTesting.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/debugging/Debuggee.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include "units/KQFactory.h"
#include "units/interfaces/ExecKQ.h"
#include "units/interfaces/GexonInterface.h"
#include "units/testset/TestSet.h"

namespace {

class ProbeSupport : public ContextTest {
protected:
    ProbeSupport() : m_context(Open("Units"))
    {
        Component<IExecKQ>::Provide(GetExecKQ());
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IDebuggee>::Provide(GetDebuggee());
        for (const TDR& type : {TDR(TDRAlignedBlock(sizeof(DSHeader), 4)), TDR(TDRAlignedBlock(sizeof(DSInit), 4)), GetiL(), GetuL()})
            EXPECT_EQ(m_map.AddEntry(TypeMapEntry(type, 0)), kNoErr);
        m_probed = Unit(kStandardKQ, "Probed");
        AddKQToTestSet(m_probed);
        MgErr err;
        m_space = DataSpaceCreate(&err, m_probed, 16, 0, &m_map);
        EXPECT_EQ(err, kNoErr);
        m_probed->m_execution.dataBlock = m_space;
        m_header = m_space->Header();
        m_header->debugNodeCount = 3;
        m_header->debugTable = &m_nodes;
    }
    ~ProbeSupport() override
    {
        m_probed->m_execution.dataBlock = nullptr;
        m_header->debugTable = nullptr;
        DataSpaceDispose(m_space);
        DisposeInstrument(m_probed, false);
        Component<IDebuggee>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
        Component<IExecKQ>::Provide(nullptr);
        CloseJQContextObj(&m_context);
        m_main.RunPosted();
    }

    Gexon* Unit(KQTypes kind, const char* name)
    {
        return CreateKQOfKind(kind, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), m_context, nullptr), nullptr);
    }
    int32_t Offset(uint32_t entry) const { return m_map.GetDSOffset(entry); }

    AlignedTypes m_types;
    JQContext* m_context;
    DSTM m_map;
    Gexon* m_probed;
    DataSpace* m_space;
    DSHeader* m_header;
    uint8_t m_entries[3][8] = {};
    DSTable m_nodes = {3, m_entries, nullptr};
};

}  // namespace

TEST_F(ProbeSupport, TerminalsDependOnTheirNumber)
{
    KQParamTable simple = {}, full = {};
    simple.count = 2;
    full.count = 12;
    EXPECT_EQ(GetProbeBreakParmIdx(&simple), 0);
    EXPECT_EQ(GetProbeValueParmIdx(&simple), 1);
    EXPECT_EQ(GetProbeBreakParmIdx(&full), 3);
    EXPECT_EQ(GetProbeValueParmIdx(&full), 11);
}

TEST_F(ProbeSupport, HangOnADataSpace)
{
    constexpr int32_t kProbeByte = 4;
    const std::unique_ptr<Gexon> first(Unit(kProbeKQ, "First")), second(Unit(kProbeKQ, "Second"));
    EXPECT_FALSE(IsProbeOfTestSetKQ(first.get()));
    HookProbe(first.get(), m_space, 2, 1);
    HookProbe(second.get(), m_space, 0, 1);
    EXPECT_EQ(m_header->probeUnits, second.get());
    EXPECT_TRUE(IsProbeOfTestSetKQ(first.get()));
    EXPECT_FALSE(IsProbeOfTestSetKQ(m_probed));
    EXPECT_FALSE(IsProbeOfTestSetKQ(nullptr));
    EXPECT_EQ(m_entries[2][kProbeByte], 1);
    EXPECT_EQ(m_entries[1][kProbeByte], 0);

    const std::unique_ptr<Gexon> third(Unit(kProbeKQ, "Third"));
    m_probed->m_instrState |= kKQNeedsCompile;
    HookProbe(third.get(), m_space, 1, 1);
    EXPECT_EQ(m_entries[1][kProbeByte], 0);
    m_header->probeUnits = nullptr;
}

// While the main loop waits for the end of a probe, it still serves others.
TEST_F(ProbeSupport, MayGoOnceTheyHaveEnded)
{
    struct Behavior : TestBehavior {
        using TestBehavior::TestBehavior;
        void Reset(DataSpace* space, int32_t) override { EXPECT_FALSE(KQHoldCountIsZero(space->Header()->unit)); }
    };
    std::vector<std::string> log;
    ASSERT_EQ(m_context->SetTargetExecBehavior(new Behavior(&log), 0), kNoErr);
    Gexon* const probe = Unit(kStandardKQ, "Probe");
    AddKQToTestSet(probe);
    MgErr err;
    probe->m_execution.dataBlock = DataSpaceCreate(&err, probe, 16, 0, &m_map);
    ASSERT_EQ(err, kNoErr);
    HookProbe(probe, m_space, 2, 1);
    UnhookProbe(probe);
    EXPECT_TRUE(KQHoldCountIsZero(probe));
    DataSpaceDispose(std::exchange(probe->m_execution.dataBlock, nullptr));
    DisposeInstrument(probe, false);
    EXPECT_EQ(m_context->SetTargetExecBehavior(nullptr, 0), kNoErr);
}

TEST_F(ProbeSupport, FindValuesOfSignals)
{
    const int32_t number = Offset(2), pointer = Offset(3);
    int32_t outside = 5;
    *DSDatum<int32_t*>(m_header, pointer) = &outside;
    DSSignal signals[] = {{}, {uint32_t(number), 2}, {uint32_t(pointer) | kSignalIsPointer | kSignalFlag, 2}, {0, 2}};
    m_header->afterProbeCount = 4;
    m_header->signals = signals;

    const struct {
        int32_t signal;
        void* value;
        int32_t flag;
    } kCases[] = {{1, DSData(m_header, number), 0}, {2, &outside, 1}, {0, nullptr, 0}, {3, nullptr, 0}, {4, nullptr, 0}, {-1, nullptr, 0}};
    for (const auto& each : kCases) {
        TDR type = GetfD();
        int32_t flag = -1;
        EXPECT_EQ(GetSignalDataPtr(each.signal, m_space, &type, &flag), each.value) << each.signal;
        EXPECT_EQ(flag, each.flag) << each.signal;
        EXPECT_EQ(type, each.value ? GetiL() : TDR()) << each.signal;
    }
    EXPECT_EQ(GetSignalDataPtr(1, m_space, nullptr, nullptr), DSData(m_header, number));
    EXPECT_EQ(GetSignalDataPtr(1, nullptr, nullptr, nullptr), nullptr);

    int32_t offsets[] = {0, int32_t(kSignalSeen | 8), 12, 0};
    uint8_t values[16], *buffer = values;
    EXPECT_EQ(GetAfterProbeDataPtr(1, m_space), nullptr);
    m_header->afterProbeOffsets = offsets;
    m_header->afterProbeBuffer = &buffer;
    EXPECT_EQ(GetAfterProbeDataPtr(1, m_space), values + 8);
    EXPECT_EQ(GetAfterProbeDataPtr(2, m_space), nullptr);
    m_header->afterProbeOffsets = nullptr;
    m_header->afterProbeBuffer = nullptr;
    m_header->signals = nullptr;
}
