// Nodes of compiled code for variables on the network.
#include "variables/network/SharedRunTime.h"
#include "core/signals/Occurrence.h"
#include "types/kinds/texts/TDString.h"
#include "variables/network/WithNetwork.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include "variables/nodes/NodeRoutines.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// The variable's machine has no alias, so the configured address is used.
template <class Base> class WithNodes : public Base {
protected:
    // The values matter, as they are passed to SharedVariableInit: 0 for reading, 1 for writing.
    enum Direction : uint32_t { kReader, kWriter };

    // Nodes go first, each unreserved before it is disposed of, because they refer to the record
    // and its data. The interface is set by the first call of Node(), so each test has to make at
    // least one node.
    ~WithNodes() override
    {
        for (NodeData* const node : m_nodes) {
            EXPECT_EQ(SharedVariableUnreserve(&this->dataSpace, Base::kDouble, node), kNoErr);
            EXPECT_EQ(SharedVariableDispose(node), kNoErr);
        }
        (void)m_interface->DisposeConfigVolatileData(GetfD(), nullptr, m_name, &m_config, m_data);
    }
    // Makes a node and takes it through the steps that come before an access, initialising and
    // then reserving. The destructor undoes both, so tests don't dispose of nodes themselves.
    NodeData* Node(Direction direction)
    {
        NodeData* node = nullptr;
        EXPECT_EQ(SharedVariableInit(direction, 1, 0, nullptr, Record(), &node), kNoErr);
        EXPECT_EQ(SharedVariableReserve(&this->dataSpace, Base::kDouble, node), kNoErr);
        m_nodes.push_back(node);
        return node;
    }
    int32_t Write(NodeData* node, double value) { return SharedVariableProcsWrite(&this->dataSpace, Base::kDouble, node, &value, &status, &mustWait); }
    int32_t Read(NodeData* node, void* value, int32_t type = Base::kDouble)
    {
        // The flag goes both ways: after the call, 0 means that there was a new value and 1 that
        // there was none, so the caller has to wait.
        mustWait = 1;  // asks for a wait
        return SharedVariableProcsRead(&this->dataSpace, uint32_t(type), node, value, nullptr, &status, &mustWait);
    }

    // 7 is a result that no test expects, so a call that forgets to set these is noticed.
    int32_t status = 7;
    uint8_t mustWait = 7;

private:
    // All nodes of a test share one record, made for the first of them. The data must be
    // initialised before, since the record takes the pointer to it.
    VariableRunTimeRecord* Record()
    {
        if (m_record)
            return m_record.get();
        m_interface = VariableRunTimeInterfaceRegistry::lookup(SharedRunTimeInterface().GetID());
        EXPECT_EQ(m_interface->InitConfigVolatileData(GetfD(), nullptr, m_name, &m_config, &m_data), kNoErr);
        m_record = MakeRecord(m_name, m_interface, &m_config, m_data);
        return m_record.get();
    }

    const std::string m_name = "\\\\Rig\\Tank\\Flow";
    // Declared before the configuration, which is built from it; members are initialised in this
    // order.
    const Text m_address{"\\\\.\\Tank\\Flow"};
    const SharedStaticConfig m_config{m_address, -1, 1};
    IVariableRunTimeBase* m_interface = nullptr;
    void* m_data = nullptr;
    SmartPtr<VariableRunTimeRecord> m_record;
    std::vector<NodeData*> m_nodes;
};

using NetworkNodes = WithNodes<WithNetwork>;
using NetworkNodesAlone = WithNodes<WithoutModules>;

TEST_F(NetworkNodes, PassValuesOn)
{
    NodeData *const writer = Node(kWriter), *const reader = Node(kReader);
    double value = 0;
    // The unresolved alias is only a warning: it is returned by each access, while status stays 0
    // and the value gets through.
    EXPECT_EQ(Write(writer, 2.5), kAliasUnresolvedErr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Read(reader, &value), kAliasUnresolvedErr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(mustWait, 0);
    // Nothing was written since the last read, so this one asks the caller to wait.
    EXPECT_EQ(Read(reader, &value), kAliasUnresolvedErr);
    EXPECT_EQ(mustWait, 1);

    int32_t whole = 0;
    EXPECT_EQ(Read(reader, &whole, kInteger), kAliasUnresolvedErr);  // the value is converted to another type
    EXPECT_EQ(whole, 2);
    // The size before the addition is the index of the new entry, which is how Read names a type.
    const int32_t text = int32_t(dataSpace.typeMap->GetSize());
    ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(GetStringTD(), 0)), kNoErr);
    LStrHandle untouched = nullptr;
    EXPECT_EQ(Read(reader, &untouched, text), kVariableTypeErr);
    EXPECT_EQ(status, 1);
    EXPECT_EQ(untouched, nullptr);

    Tell("TaggerLose", "\\\\.\\Tank\\Flow");
    EXPECT_EQ(Read(reader, &value), -1001);
    EXPECT_EQ(status, 1);
}

TEST_F(NetworkNodes, WakeWhoWaits)
{
    NodeData *const writer = Node(kWriter), *const reader = Node(kReader);
    auto* const interface = static_cast<IVariableRunTimeProcs*>(reader->record->interface);
    // Each node has an occurrence of its own, so waiting for one isn't disturbed by the other.
    EXPECT_NE(interface->GetOccurrence(reader), interface->GetOccurrence(writer));
    std::atomic<int> woken = 0;
    // Joining the thread ensures that the handler is registered before the test goes on. A handler
    // is armed anew for each expected wake.
    const auto arm = [&] {
        std::thread([&] {  // on a thread without a record of the engine, the callback runs on the thread that sets the occurrence
            const uint32_t handler = AllocOccurHdlr(interface->GetOccurrence(reader), [](void* count) { ++*static_cast<std::atomic<int>*>(count); }, &woken);
            EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
        }).join();
    };
    arm();
    EXPECT_TRUE(ComesTrue([&] { return woken == 1; }));  // set by the new connection
    // This has to come before the write, or the occurrence could be set with nobody waiting.
    arm();
    EXPECT_EQ(Write(writer, 2.5), kAliasUnresolvedErr);
    EXPECT_TRUE(ComesTrue([&] { return woken == 2; }));
}

TEST_F(NetworkNodes, KeepTheErrorOfTheirConnection)
{
    // Set before the node is made, because nodes connect without waiting for an access. Both
    // writes then report the same failure.
    Tell("TaggerAnswer", "connect", -9);
    NodeData* const node = Node(kWriter);
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(Write(node, 1), -9);
        EXPECT_EQ(status, 1);
    }
    LStrHandle source = nullptr;
    (void)SharedVariableProcsGenErrorString(node, -9, &source);  // this engine has no texts for the error
    DSDisposeHandle(source);
}

TEST_F(NetworkNodesAlone, AnswerEachAccess)
{
    double value = 3;
    // Making the nodes succeeds even without the module, as Node() checks; the missing library is
    // reported by each access, and the value stays 3.
    EXPECT_EQ(Read(Node(kReader), &value), kNoPubSubLibraryErr);
    EXPECT_EQ(status, 1);
    EXPECT_EQ(value, 3);
    EXPECT_EQ(Write(Node(kWriter), 1), kNoPubSubLibraryErr);
    EXPECT_EQ(status, 1);
}

}  // namespace
