// Routines with which compiled units use shared variables by name (category 45). Init and
// DataPointerInit are called when the unit is loaded, Reserve and Unreserve before and after its
// runs, the others while it runs, and Dispose when it is unloaded. Types are indexes into the data
// space's type map. For a node without a variable, or with one that no interface serves, they
// return kFailureErr and set *errorStatus to 1.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

struct QElement;

// *node becomes null if record is null. Returns kMemErr. The variable's interface defines the options:
// 0 is off, any other value on. I/O variables refuse option2.
MgErr SharedVariableInit(uint32_t direction, uint32_t option1, uint32_t option2, OrNull<LStrHandle*> optionsToKeep,
                         OrNull<fq::variable::VariableRunTimeRecord*> record, fq::variable::NodeData** node);
// *data is null if compiled code can't work on the datum.
MgErr SharedVariableDataPointerInit(OrNull<fq::variable::NodeData*> node, void** data);
MgErr SharedVariableDispose(OrNull<fq::variable::NodeData*> node);

MgErr SharedVariableReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node);
MgErr SharedVariableUnreserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node);
// *handler wakes the clump whenever the variable may have become ready; 0 if it is always ready.
// Arm the handler with reset 0.
MgErr SharedVariableProcsReserve(fq::variable::NodeData* node, uint32_t* handler, QElement* clump);
MgErr SharedVariableProcsUnreserve(uint32_t handlerOrNone);  // afterwards the clump isn't woken any more

MgErr SharedVariableDataPointerAcquire(fq::variable::NodeData* node);
MgErr SharedVariableDataPointerRelease(fq::variable::NodeData* node);
int32_t SharedVariableProcsRead(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* data,
                                OrNull<ATime128*> time, Bool32* errorStatus, OrNull<uint8_t*> waitFlag);
int32_t SharedVariableProcsWrite(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, const void* data,
                                 Bool32* errorStatus, uint8_t* unused);
// Returns 1 if *source says where the error comes from.
int32_t SharedVariableProcsGenErrorString(fq::variable::NodeData* node, int32_t code, LStrHandle* source);

namespace fq::variable {

// For other kinds of nodes. Formats the source of an error: the name of the variable, followed by
// the text.
[[nodiscard]] MgErr FormatVariableErrorSource(const NodeData* node, const char* text, LStrHandle* source);

// NewNodeData makes a node for a record, as SharedVariableInit does. It returns null if there is no
// memory.
NodeData* NewNodeData(uint32_t direction, uint32_t option1, uint32_t option2, OrNull<LStrHandle> optionsToKeep,
                      VariableRunTimeRecord* record);
void DisposeNodeData(OrNull<NodeData*> node);

// Returns the interface of the node's variable. Returns null, and reports it, if the node has no
// variable.
IVariableRunTimeBase* InterfaceOf(const NodeData* node, const char* report = "SharedVariableNode didn't get patched to DS");

}  // namespace fq::variable
