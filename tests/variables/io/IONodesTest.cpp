// Nodes of compiled code for I/O variables of this machine and of others.
#include "variables/io/IONodes.h"
#include "core/IUnknown.h"
#include "core/threads/ThEvent.h"
#include "services/fifos/RTFifos.h"
#include "variables/io/IOScan.h"
#include "variables/io/IOVRuntime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/realtime/RTShared.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

class IONodes : public WithIOScan {
protected:
    void SetUp() override { InstallIOScan(); }
    void TearDown() override
    {
        for (NodeData* const node : m_nodes) {
            EXPECT_EQ(SharedVariableUnreserve(&dataSpace, kDouble, node), kNoErr);
            EXPECT_EQ(SharedVariableIndustrialDispose(node), kNoErr);
            EXPECT_EQ(SharedVariableDispose(node), kNoErr);
        }
        m_records.clear();
        WithIOScan::TearDown();
    }

    // Reserves a node, and returns the node that does its work.
    NodeData* Reserve(const char* path, uint32_t option2 = 0, const char* options = "", bool isRemote = false)
    {
        m_config = {.address = m_address, .unused4 = {}, .isRemote = isRemote, .unused11 = 0, .depth = 3, .arrayLength = 4, .pointsPerWaveform = 5};
        auto* const interface = VariableRunTimeInterfaceRegistry::lookup(fq::hyx::Guid(GuidOf("3B7321DC-0962-48D3-A3EB-19D6BE8017C6")));
        void* data = nullptr;
        EXPECT_EQ(interface->InitConfigVolatileData(GetfD(), nullptr, path, &m_config, &data), kNoErr);
        const std::shared_ptr<void> owned(data, [=, this](void* mine) { (void)interface->DisposeConfigVolatileData(GetfD(), nullptr, path, &m_config, mine); });
        const SmartPtr<VariableRunTimeRecord> record = MakeRecord(path, interface, &m_config, data);
        m_records.push_back(owned);
        m_texts.push_back(std::make_unique<Text>(options));
        NodeData *node = nullptr, *delegate = nullptr;
        EXPECT_EQ(SharedVariableInit(0, 0, option2, m_texts.back()->Slot(), record.get(), &node), kNoErr);
        EXPECT_EQ(SharedVariableIndustrialInit(node, &delegate, &isLocal), kNoErr);
        EXPECT_EQ(SharedVariableReserve(&dataSpace, kDouble, node), kNoErr);
        m_nodes.push_back(node);
        return delegate;
    }
    int32_t Read(NodeData* delegate) { return SharedVariableProcsRead(&dataSpace, kDouble, delegate, &value, nullptr, &isError, nullptr); }

    double value = 0;
    int32_t isError = 0;
    uint8_t isLocal = 7;
    IndustrialRunTimeInterface::StaticConfig m_config;

private:
    const Text m_address{"\\\\10.1.2.3\\Mod1\\AI0"};
    std::vector<NodeData*> m_nodes;
    std::vector<std::shared_ptr<void>> m_records;
    std::vector<std::unique_ptr<Text>> m_texts;
};

TEST_F(IONodes, ReadChannelsOfThisMachine)
{
    NodeData *const scanned = Reserve("\\\\.\\Mod1\\AI0"), *const direct = Reserve("\\\\.\\Mod1\\AI0", 0, "Rate=1;Mode=Immediate");
    EXPECT_EQ(isLocal, 1);
    IOScan("IOScanMeasure", "Mod1\\AI0", 2.5);
    EXPECT_EQ(Read(scanned), kNoErr);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(Read(direct), kNoErr);
    EXPECT_EQ(value, 2.5);
    // An input can't be written. The error names the input.
    EXPECT_EQ(SharedVariableProcsWrite(&dataSpace, kDouble, direct, &value, &isError, nullptr), -66213);
    EXPECT_EQ(isError, 1);
    std::string source;
    EXPECT_TRUE(static_cast<IVariableRunTimeProcs*>(direct->record->interface)->AddErrorStringToErrorCluster(direct, -66213, &source));
    EXPECT_EQ(source, "\\\\.\\Mod1\\AI0");
}

TEST_F(IONodes, OpenChannelsAnewWhenTheScanWasSetUpAnew)
{
    NodeData* const node = Reserve("\\\\.\\Mod1\\AI0");
    IOScan("IOScanSetUpAnew");
    EXPECT_EQ(Read(node), kNoErr);
    IOScan("IOScanSetUpAnew");
    IOScan("IOScanAnswers", "ICVGetVariableReference", -66212);  // the channel doesn't exist yet
    EXPECT_EQ(Read(node), -66212);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(Read(node), kNoErr);
    EXPECT_EQ(isError, 0);
    // Each access tries only once to open the channel anew.
    IOScan("IOScanAnswers", "ICVGetVarDatatype", -1);
    IOScan("IOScanSetUpAnew");
    EXPECT_EQ(Read(node), kStaleChannelErr);
}

TEST_F(IONodes, AnswerWhatFailedWhenTheyWereReserved)
{
    EXPECT_EQ(Read(Reserve("\\\\.\\Mod7\\AI0")), -66212);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(Read(Reserve("\\\\.\\Mod1\\AI0", 1)), kIOOptionErr);
}

TEST_F(IONodes, LeaveOtherMachinesToTheNetwork)
{
    for (const auto& [path, isRemote] : {std::pair("\\\\10.1.2.3\\Mod1\\AI0", false), {"\\\\.\\Mod1\\AI0", true}}) {
        const NodeData* const delegate = Reserve(path, 0, "", isRemote);
        EXPECT_EQ(isLocal, 0);
        const auto& config = *static_cast<const RTSharedStaticConfig*>(delegate->record->config);
        EXPECT_EQ(config.address, m_config.address);
        EXPECT_EQ(config.setting1, -1);
        EXPECT_EQ(config.setting2, 3);
        EXPECT_EQ(config.option, 1);
        EXPECT_EQ(config.shape.pointsPerWaveform, 5u);
        EXPECT_FALSE(static_cast<RTSharedVolatileData*>(delegate->record->volatileData)->address.address.empty());
    }
}

// The network fills a FIFO, from which compiled code reads.
TEST_F(IONodes, ReadChannelsOfOtherMachines)
{
    InstallFifos();
    InstallModule("fqtagjq.out");
    NodeData* const delegate = Reserve("\\\\10.1.2.3\\Mod1\\AI0");
    uint32_t fifo = 0, word = 0;
    int32_t status = 7;
    SharedVariableRTSharedReserve(&dataSpace, kDouble, delegate, &value, &fifo, &word, &status, 0, 0);
    ASSERT_EQ(status, kNoErr);
    TellModule("fqtagjq.out", "TaggerPut", "\\\\10.1.2.3\\Mod1\\AI0", 2.5);
    uint8_t isEmpty = 1;
    uint32_t unused = 0;
    for (int i = 0; i < 3000 && value != 2.5; i++, ThSleep(10))
        EXPECT_EQ(RTFIFORead(&fifo, &value, nullptr, &isEmpty, 0, &unused, nullptr), kNoErr);
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(SharedVariableRTSharedUnreserve(delegate, fifo), kNoErr);
}

TEST_F(IONodes, NeedAVariableOfTheirKind)
{
    NodeData* delegate = reinterpret_cast<NodeData*>(this);
    EXPECT_EQ(SharedVariableIndustrialInit(nullptr, &delegate, &isLocal), kNoErr);
    EXPECT_EQ(delegate, nullptr);
    EXPECT_EQ(isLocal, 0);
    EXPECT_EQ(SharedVariableIndustrialDispose(nullptr), kNoErr);
}

}  // namespace
