// Nodes of real-time variables, with stand-ins for the real modules.
#pragma once
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "types/core/DSTM.h"
#include "types/kinds/TestDatum.h"
#include "variables/VariableComponent.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include "variables/nodes/NodeRoutines.h"

namespace fq::variable {

// Sets up the engine's services, and takes them down again after everything that was built on
// them. A test calls Link once and then Node as often as it needs, since each node is made from
// the record that Link leaves.
class RealTimeNodes : public testing::Test {
    SettingsServices m_services;  // the settings name the folder of the modules
    AlignedTypes m_types;

protected:
    RealTimeNodes()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(VariableComponentInit(), kNoErr);
        dataSpace.typeMap = &m_typeMap;
    }
    ~RealTimeNodes() override
    {
        // Nodes go first, then the record they were made from, then the interface's data for the
        // variable, and last the services.
        for (NodeData* const node : m_nodes)
            EXPECT_EQ(SharedVariableDispose(node), kNoErr);
        m_record = nullptr;
        // Stays null if Link wasn't called or failed, and then there is no data to dispose of.
        if (m_interface)
            (void)m_interface->DisposeConfigVolatileData(m_type, nullptr, kName, m_config, m_data);
        VariableComponentUninit();
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    static constexpr char kName[] = "\\\\.\\Tank\\Level";

    // Links the test's variable. The configuration must outlive it.
    MgErr Link(const hyx::Guid& id, const TDR& type, const void* config)
    {
        EXPECT_EQ(m_typeMap.AddEntry(TypeMapEntry(type, 0)), kNoErr);
        IVariableRunTimeBase* const interface = VariableRunTimeInterfaceRegistry::lookup(id);
        const MgErr err = interface->InitConfigVolatileData(type, nullptr, kName, config, &m_data);
        if (err)
            return err;
        // These are set only after success, so the destructor never disposes of data that failed
        // to initialize.
        m_type = type;
        m_interface = interface;
        m_config = config;
        m_record = MakeRecord(kName, interface, config, m_data);
        return kNoErr;
    }
    // SharedVariableInit takes the direction as a number, 0 to read and 1 to write, so the order
    // matters.
    enum Direction : uint32_t { kReads, kWrites };
    NodeData* Node(Direction direction)
    {
        NodeData* node = nullptr;
        EXPECT_EQ(SharedVariableInit(direction, 0, 0, nullptr, m_record.get(), &node), kNoErr);
        m_nodes.push_back(node);
        return node;
    }
    // Index of the type that Link added last: with three entries in the map it's 2.
    uint32_t Type() const { return uint32_t(m_typeMap.GetSize()) - 1; }

    DSHeader dataSpace{};
    DebugLines lines;

private:
    DSTM m_typeMap;
    TDR m_type;
    IVariableRunTimeBase* m_interface = nullptr;
    const void* m_config = nullptr;
    void* m_data = nullptr;
    SmartPtr<VariableRunTimeRecord> m_record;
    std::vector<NodeData*> m_nodes;
};

}  // namespace fq::variable
