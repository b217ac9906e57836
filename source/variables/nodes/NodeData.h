// The data of one node that reads or writes a shared variable. Compiled code and run-time
// interfaces share it.
#pragma once
#include "text/strings/LString.h"
#include "variables/Counted.h"
#include <string>

// A variable's configuration from the unit's file, and the data that InitConfigVolatileData makes
// from it. The interface that serves the variable defines their layout.
using VariableConfig = const void*;
using VolatileData = void*;

struct DSHeader;

namespace fq::variable {

class IVariableRunTimeBase;
class VariableInstance;

// A variable as the data space of a unit refers to it: slots of the data space contain the record's
// address. Only the name of a record can change. A reference to it keeps the variable's data alive.
class VariableRunTimeRecord : public RefCountedObject {
public:
    // variablePath has the form \\Rig\Tank\Level.
    explicit VariableRunTimeRecord(const SmartPtr<VariableInstance>& itsInstance, const std::string& variablePath);
    // For the second node that some nodes have behind them, such as those of I/O variables. The
    // caller owns the configuration and the volatile data.
    VariableRunTimeRecord(const VariableRunTimeRecord& other, IVariableRunTimeBase* itsInterface, VariableConfig itsConfig,
                          VolatileData itsVolatileData);

    std::string GetName() const;  // the variable's path
    void SetName(const std::string& variablePath);
    const SmartPtr<VariableInstance>& GetInstance() const { return m_instance; }

    IVariableRunTimeBase* const interface;  // null if no interface serves the variable
    const int32_t kind;                     // the interface's kind, or -1 if there is no interface
    const void* const config;               // the interface's configuration, in its own layout
    void* const volatileData;               // from InitConfigVolatileData

private:
    ~VariableRunTimeRecord() override;

    const SmartPtr<VariableInstance> m_instance;
    std::string m_name;
};

// Compiled code stores the address of this structure.
struct NodeData {
    uint32_t direction;         // 0 if the node reads, otherwise it writes
    uint32_t option1, option2;  // set when the unit was compiled; the interface defines their meaning
    LStrHandle options;         // such as "Mode=Immediate"; owned by the unit
    void* state;                // belongs to the interface, from Reserve to Unreserve
    VariableRunTimeRecord* record;  // counted
};
static_assert(sizeof(NodeData) == 24);

}  // namespace fq::variable
