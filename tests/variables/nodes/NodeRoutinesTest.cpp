// Nodes of compiled code for variables that exist only in the engine.
#include "variables/nodes/NodeRoutines.h"
#include "exec/dataspace/DSHeader.h"
#include "support/DebugLines.h"
#include "types/core/DSTM.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include "variables/VariableComponent.h"
#include "variables/nodes/DeterministicRunTime.h"
#include "variables/nodes/GlobalRunTime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include <gtest/gtest.h>
#include <functional>
#include <thread>

using namespace fq::variable;

namespace {

// Keeps the component initialized for the length of a test. GoogleTest calls TearDown before the
// destructor, so the data of the variables go while the component is still up.
class NodeRoutines : public testing::Test {
    AlignedTypes m_types;  // has to be the first member

protected:
    NodeRoutines() { EXPECT_EQ(VariableComponentInit(), kNoErr); }
    ~NodeRoutines() override { VariableComponentUninit(); }

    // Makes a variable with or without time stamps. Returns null if the interface is missing or can't serve the type.
    template <class Interface> SmartPtr<VariableRunTimeRecord> Variable(const TDR& type, uint8_t timestamps = 0)
    {
        // The record keeps the address of the configuration, so this must outlive the function.
        // There is one for each type of interface, so a second variable of the same interface
        // changes the time stamp setting of the first.
        static uint8_t config;
        config = timestamps;
        auto* const interface = VariableRunTimeInterfaceRegistry::lookup(Interface().GetID());
        void* data = nullptr;
        if (!interface || interface->InitConfigVolatileData(type, nullptr, "Level", &config, &data))
            return nullptr;
        // The record and its nodes still use the data after this function, so disposal waits for
        // TearDown. The lambda copies the type, while the static configuration is used in place.
        // It also holds a bare pointer to the interface, so a test that empties the registry
        // mustn't have made variables this way.
        m_disposals.push_back([=] { (void)interface->DisposeConfigVolatileData(type, nullptr, "Level", &config, data); });
        return MakeRecord("Level", interface, &config, data);
    }
    // The caller has to give the node back with SharedVariableDispose.
    static NodeData* Node(const SmartPtr<VariableRunTimeRecord>& record)
    {
        NodeData* node = nullptr;
        EXPECT_EQ(SharedVariableInit(0, 0, 0, nullptr, record.get(), &node), kNoErr);
        return node;
    }
    void TearDown() override
    {
        for (const auto& dispose : m_disposals)
            dispose();
    }

    DebugLines m_lines;
    std::vector<std::function<void()>> m_disposals;
};

// Two nodes of one record get the same address, and the lock taken with Acquire orders their
// accesses.
TEST_F(NodeRoutines, ShareADatumInPlace)
{
    const auto record = Variable<GlobalRunTimeInterface>(GetiL());
    NodeData *const writer = Node(record), *const reader = Node(record);
    void *written = nullptr, *read = nullptr;
    EXPECT_EQ(SharedVariableDataPointerInit(writer, &written), kNoErr);
    EXPECT_EQ(SharedVariableDataPointerInit(reader, &read), kNoErr);
    // The pointer is dereferenced below, so the test can't go on without it.
    ASSERT_TRUE(written);
    EXPECT_EQ(written, read);
    EXPECT_EQ(SharedVariableDataPointerAcquire(writer), kNoErr);
    *static_cast<int32_t*>(written) = 7;
    // The thread starts while the writer holds the lock and the value is still 7. If Acquire
    // didn't wait, the reader could see 7 instead of 8.
    std::thread other([=] {
        EXPECT_EQ(SharedVariableDataPointerAcquire(reader), kNoErr);
        EXPECT_EQ(*static_cast<int32_t*>(read), 8);  // the reader gets the lock only when the writer has released it
        EXPECT_EQ(SharedVariableDataPointerRelease(reader), kNoErr);
    });
    *static_cast<int32_t*>(written) = 8;
    EXPECT_EQ(SharedVariableDataPointerRelease(writer), kNoErr);
    // The other thread uses the reader's node, so it has to end before the nodes are disposed of.
    other.join();
    EXPECT_EQ(SharedVariableDispose(writer), kNoErr);
    EXPECT_EQ(SharedVariableDispose(reader), kNoErr);
}

TEST_F(NodeRoutines, CopyEightBytesWhateverTheType)
{
    const auto record = Variable<Global8ByteFlatRunTimeInterface>(GetiB());
    ASSERT_TRUE(record);
    NodeData* const node = Node(record);
    // Starts as some address that isn't null, so the null below must come from the call. Success
    // with a null pointer means that this kind offers no datum in place, and the node has to copy
    // by the read and write routines.
    void* data = &data;
    EXPECT_EQ(SharedVariableDataPointerInit(node, &data), kNoErr);
    EXPECT_EQ(data, nullptr);
    DSTM map;
    DSHeader header{};
    header.typeMap = &map;
    // The bytes all differ, so a copy that is too short or in another order would be noticed.
    const int64_t value = 0x0102030405060708;
    int64_t read = 0;
    // Starts at 1 to show that the calls clear it.
    int32_t status = 1;
    EXPECT_EQ(SharedVariableProcsWrite(&header, 0, node, &value, &status, nullptr), kNoErr);
    EXPECT_EQ(SharedVariableProcsRead(&header, 0, node, &read, nullptr, &status, nullptr), kNoErr);
    EXPECT_EQ(read, value);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(SharedVariableDispose(node), kNoErr);
    // The interface refuses strings when it sets up its data, so Variable returns null and records
    // no disposal.
    EXPECT_FALSE(Variable<Global8ByteFlatRunTimeInterface>(GetStringTD()));
}

// If a node isn't linked, or is linked to another kind of variable, it gets an error.
TEST_F(NodeRoutines, RefuseWhatHasNoVariable)
{
    const SmartPtr<VariableRunTimeRecord> unknown(new VariableRunTimeRecord(new VariableInstance({}, nullptr, ""), "Level"));
    // The three cases are no node at all, a node whose record has no interface, and a node whose
    // interface shares its datum in place and so isn't served by the copying routines. The last
    // record is a temporary, so after this line the test holds it only through its node.
    NodeData* const nodes[] = {nullptr, Node(unknown), Node(Variable<GlobalRunTimeInterface>(GetiL()))};
    DSTM map;
    DSHeader header{};
    header.typeMap = &map;
    for (NodeData* const node : nodes) {
        int32_t value = 0, status = 0;
        EXPECT_EQ(SharedVariableProcsRead(&header, 0, node, &value, nullptr, &status, nullptr), kFailureErr);
        EXPECT_EQ(status, 1);
        status = 0;
        EXPECT_EQ(SharedVariableProcsWrite(&header, 0, node, &value, &status, nullptr), kFailureErr);
        EXPECT_EQ(status, 1);
        // An arbitrary mark, which a refused reservation has to leave as it is.
        uint32_t handler = 5;
        EXPECT_EQ(SharedVariableProcsReserve(node, &handler, nullptr), kFailureErr);
        EXPECT_EQ(handler, 5u);
        LStrHandle source = nullptr;
        EXPECT_EQ(SharedVariableProcsGenErrorString(node, 42, &source), 0);
    }
    // The third node is left out because it does have an interface. Lines from the calls above are
    // taken away first, so the comparison sees just the one that SharedVariableReserve writes.
    for (NodeData* const node : {nodes[0], nodes[1]}) {
        (void)m_lines.Take();
        EXPECT_EQ(SharedVariableReserve(&header, 0, node), kFailureErr);
        EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "SharedVariableNode didn't get properly patched to DS"}}));
        EXPECT_EQ(SharedVariableUnreserve(&header, 0, node), kFailureErr);
        EXPECT_EQ(SharedVariableDataPointerAcquire(node), kFailureErr);
        EXPECT_EQ(SharedVariableDataPointerRelease(node), kFailureErr);
    }
    // The first node is null, and disposing of it has to succeed too.
    for (NodeData* const node : nodes)
        EXPECT_EQ(SharedVariableDispose(node), kNoErr);
    // Only has to differ from null here, to show that initialization without a record succeeds and
    // sets the node to null.
    NodeData* none = nodes[1];
    EXPECT_EQ(SharedVariableInit(0, 0, 0, nullptr, nullptr, &none), kNoErr);
    EXPECT_EQ(none, nullptr);
}

// The interface refuses with the same code before it needs its arguments, so null pointers will
// do. A read also sets the status to 1.
TEST_F(NodeRoutines, HaveNoTimeTriggeredVariables)
{
    DeterministicRunTimeInterface interface;
    int32_t status = 0;
    EXPECT_EQ(interface.Reserve(GetiL(), nullptr, nullptr), 1072);
    EXPECT_EQ(interface.Read(GetiL(), nullptr, nullptr, nullptr, nullptr, &status, nullptr), 1072);
    EXPECT_EQ(status, 1);
}

TEST_F(NodeRoutines, FindInterfacesUntilTheEnd)
{
    const fq::hyx::Guid id = GlobalRunTimeInterface().GetID();
    IVariableRunTimeBase* const before = VariableRunTimeInterfaceRegistry::lookup(id);
    EXPECT_TRUE(before);
    // A second interface with the same GUID is met with a warning, not an error, and the GUID can
    // still be found afterwards.
    VariableRunTimeInterfaceRegistry::registerInterface(std::make_unique<GlobalRunTimeInterface>());
    EXPECT_NE(VariableRunTimeInterfaceRegistry::lookup(id), nullptr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarn, "Adding duplicate VariableRunTimeInterface GUID into registry"}}));
    EXPECT_EQ(VariableRunTimeInterfaceRegistry::lookup(fq::hyx::Guid()), nullptr);
    // The registry owns its interfaces, so the pointer in before mustn't be used from here on.
    VariableRunTimeInterfaceRegistry::removeAll();
    EXPECT_EQ(VariableRunTimeInterfaceRegistry::lookup(id), nullptr);
}

}  // namespace
