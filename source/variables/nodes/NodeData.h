// What compiled code and run-time interfaces know of one node that reads or writes a shared variable.
#pragma once
#include "text/strings/LString.h"
#include "variables/Counted.h"
#include <string>

using WaitFlag = uint8_t*;  // 1 before: it is asked whether the value is new; 1 afterwards: there is nothing new

// As the interface that serves the variable lays them out: what the unit's file says, and what InitConfigVolatileData makes of it.
using VariableConfig = const void*;
using VolatileData = void*;
using NodeOption = uint32_t;     // 0: off, else on; the interface knows what. I/O variables refuse option2

struct DSHeader;

namespace fq::variable {

class IVariableRunTimeBase;
class VariableInstance;

// A variable as a unit's data space names it: slots of the data space hold its address. It stays as it is but for the name,
// and whoever has it keeps the variable's data alive.
class VariableRunTimeRecord : public RefCountedObject {
public:
    explicit VariableRunTimeRecord(const SmartPtr<VariableInstance>& itsInstance, const std::string& variablePath);  // variablePath: as \\Rig\Tank\Level
    // For nodes that stand behind another node, as those of I/O variables do: data of the caller's.
    VariableRunTimeRecord(const VariableRunTimeRecord& other, IVariableRunTimeBase* itsInterface, VariableConfig itsConfig,
                          VolatileData itsVolatileData);

    std::string GetName() const;  // the variable's path
    void SetName(const std::string& variablePath);
    const SmartPtr<VariableInstance>& GetInstance() const { return m_instance; }

    IVariableRunTimeBase* const interface;  // null: nobody serves the variable
    const int32_t kind;                     // the interface's; -1 for null
    const void* const config;               // what the interface reads; its layout belongs to the interface
    void* const volatileData;               // from InitConfigVolatileData

private:
    ~VariableRunTimeRecord() override;

    const SmartPtr<VariableInstance> m_instance;
    std::string m_name;
};

// Compiled code has its address.
struct NodeData {
    uint32_t direction;         // not 0: it writes
    uint32_t option1, option2;  // as the unit was compiled; their meaning belongs to the interface
    LStrHandle options;         // such as "Mode=Immediate"; the unit's own
    void* state;                // the interface's, from Reserve to Unreserve
    VariableRunTimeRecord* record;  // counted
};
static_assert(sizeof(NodeData) == 24);

}  // namespace fq::variable
