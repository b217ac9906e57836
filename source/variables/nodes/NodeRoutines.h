// What compiled units call to use shared variables by name (category 45): Init and DataPointerInit when the unit is loaded,
// Reserve and Unreserve around its runs, the others while it runs, Dispose when it ends. A type is an index of the data
// space's type map. A node without a variable, or whose variable nobody serves, answers kFailureErr, and *errorStatus is 1.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

struct QElement;

// *node is null without a record. kMemErr
MgErr SharedVariableInit(uint32_t direction, NodeOption option1, NodeOption option2, OrNull<LStrHandle*> optionsToKeep,
                         OrNull<fq::variable::VariableRunTimeRecord*> record, fq::variable::NodeData** node);
MgErr SharedVariableDataPointerInit(OrNull<fq::variable::NodeData*> node, void** data);  // null: there is no datum to work on
MgErr SharedVariableDispose(OrNull<fq::variable::NodeData*> node);

MgErr SharedVariableReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node);
MgErr SharedVariableUnreserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node);
// *handler wakes the element whenever the variable may go on; 0: it never needs to be waited for. Arm it with reset 0.
MgErr SharedVariableProcsReserve(fq::variable::NodeData* node, uint32_t* handler, QElement* clump);
MgErr SharedVariableProcsUnreserve(uint32_t handlerOrNone);  // the element isn't woken any more

MgErr SharedVariableDataPointerAcquire(fq::variable::NodeData* node);
MgErr SharedVariableDataPointerRelease(fq::variable::NodeData* node);
int32_t SharedVariableProcsRead(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* data,
                                OrNull<ATime128*> time, Bool32* errorStatus, OrNull<WaitFlag> waitFlag);
int32_t SharedVariableProcsWrite(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, const void* data,
                                 Bool32* errorStatus, uint8_t* unused);
int32_t SharedVariableProcsGenErrorString(fq::variable::NodeData* node, int32_t code, LStrHandle* source);  // 1: *source says where the error comes from

namespace fq::variable {

// For other kinds of nodes. The source text names the variable, then has the text.
[[nodiscard]] MgErr FormatVariableErrorSource(const NodeData* node, const char* text, LStrHandle* source);

// A node for a record, as SharedVariableInit makes it, and its end. Null: no memory.
NodeData* NewNodeData(uint32_t direction, NodeOption option1, NodeOption option2, OrNull<LStrHandle> optionsToKeep,
                      VariableRunTimeRecord* record);
void DisposeNodeData(OrNull<NodeData*> node);

// Null, reported: the node has no variable, or not one of that kind.
IVariableRunTimeBase* InterfaceOf(const NodeData* node, const char* report = "SharedVariableNode didn't get patched to DS");

}  // namespace fq::variable
