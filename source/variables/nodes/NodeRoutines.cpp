#include "variables/nodes/NodeRoutines.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include "server/ServerTexts.h"
#include "types/core/TypeAt.h"

using namespace fq::variable;

// -- Nodes

NodeData* fq::variable::NewNodeData(uint32_t direction, uint32_t option1, uint32_t option2, OrNull<LStrHandle> optionsToKeep,
                                    VariableRunTimeRecord* record)
{
    auto* const node = static_cast<NodeData*>(DSNewPClr(sizeof(NodeData)));
    if (!node)
        return nullptr;
    record->addRef();
    *node = {direction, option1, option2, optionsToKeep, nullptr, record};
    return node;
}

void fq::variable::DisposeNodeData(OrNull<NodeData*> node)
{
    if (!node)
        return;
    node->record->release();
    DSDisposePtr(node);
}

MgErr SharedVariableInit(uint32_t direction, uint32_t option1, uint32_t option2, OrNull<LStrHandle*> optionsToKeep,
                         OrNull<VariableRunTimeRecord*> record, NodeData** node)
{
    *node = record ? NewNodeData(direction, option1, option2, optionsToKeep ? *optionsToKeep : nullptr, record) : nullptr;
    return record && !*node ? kMemErr : kNoErr;
}

MgErr SharedVariableDispose(OrNull<NodeData*> node)
{
    DisposeNodeData(node);
    return kNoErr;
}

// -- Interfaces of the nodes

IVariableRunTimeBase* fq::variable::InterfaceOf(const NodeData* node, const char* report)
{
    IVariableRunTimeBase* const interface = node && node->record ? node->record->interface : nullptr;
    if (!interface)
        DBG_REPORT(kDWarn, report);
    return interface;
}

// Returns the interface if the variable has the kind that the code was compiled for. Otherwise returns null, and the unit can't run.
template <class Interface, VariableRunTimeKind kind> static Interface* InterfaceOfKind(OrNull<const NodeData*> node)
{
    if (node && node->record && node->record->kind == kind)
        return static_cast<Interface*>(node->record->interface);
    (void)InterfaceOf(node);  // reports what is missing
    return nullptr;
}
static constexpr auto DataPointerOf = InterfaceOfKind<IVariableRunTimeDataPointer, kRunTimeDataPointer>;
static constexpr auto ProcsOf = InterfaceOfKind<IVariableRunTimeProcs, kRunTimeProcs>;

MgErr SharedVariableReserve(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node)
{
    IVariableRunTimeBase* const interface = InterfaceOf(node, "SharedVariableNode didn't get properly patched to DS");
    return interface ? interface->Reserve(TypeAt(dataSpace->typeMap, int32_t(typeIndex)), dataSpace, node) : kFailureErr;
}

MgErr SharedVariableUnreserve(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node)
{
    IVariableRunTimeBase* const interface = InterfaceOf(node);
    return interface ? interface->Unreserve(TypeAt(dataSpace->typeMap, int32_t(typeIndex)), dataSpace, node) : kFailureErr;
}

// -- Data in place

MgErr SharedVariableDataPointerInit(OrNull<NodeData*> node, void** data)
{
    const bool hasData = node && node->record && node->record->kind == kRunTimeDataPointer;
    *data = hasData ? DataPointerOf(node)->GetDataPointer(node) : nullptr;
    return kNoErr;
}

MgErr SharedVariableDataPointerAcquire(NodeData* node)
{
    IVariableRunTimeDataPointer* const interface = DataPointerOf(node);
    return interface ? interface->AcquireLock(node) : kFailureErr;
}

MgErr SharedVariableDataPointerRelease(NodeData* node)
{
    IVariableRunTimeDataPointer* const interface = DataPointerOf(node);
    return interface ? interface->ReleaseLock(node) : kFailureErr;
}

// -- Data through calls

int32_t SharedVariableProcsRead(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node, void* data, OrNull<ATime128*> time,
                                Bool32* errorStatus, OrNull<uint8_t*> waitFlag)
{
    *errorStatus = 1;  // remains 1 if the interface throws
    IVariableRunTimeProcs* const interface = ProcsOf(node);
    return interface ? interface->Read(TypeAt(dataSpace->typeMap, int32_t(typeIndex)), dataSpace, node, data, time, errorStatus, waitFlag) : kFailureErr;
}

int32_t SharedVariableProcsWrite(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node, const void* data, Bool32* errorStatus,
                                 uint8_t* unused)
{
    *errorStatus = 1;
    IVariableRunTimeProcs* const interface = ProcsOf(node);
    return interface ? interface->Write(TypeAt(dataSpace->typeMap, int32_t(typeIndex)), dataSpace, node, data, errorStatus, unused) : kFailureErr;
}

MgErr SharedVariableProcsReserve(NodeData* node, uint32_t* handler, QElement* clump)
{
    IVariableRunTimeProcs* const interface = ProcsOf(node);
    if (!interface)
        return kFailureErr;
    const uint32_t occurrence = interface->GetOccurrence(node);
    *handler = occurrence ? AllocOccurHdlr(occurrence, [](void* waiting) { EnQRunQ(static_cast<QElement*>(waiting)); }, clump) : 0;
    return occurrence && !*handler ? kMemErr : kNoErr;
}

// Ends the handler of a node's occurrence. Waits for a running callback, because the unit may be deleted right after this, and its element
// must not be queued then.
MgErr SharedVariableProcsUnreserve(uint32_t handlerOrNone)
{
    if (!handlerOrNone)
        return kNoErr;
    (void)CancelOnOccur(handlerOrNone);  // fails if the occurrence was deleted, which doesn't matter
    WaitForOccurCallback(handlerOrNone);
    (void)DeallocOccurHdlr(handlerOrNone);
    return kNoErr;
}

// -- Errors

MgErr fq::variable::FormatVariableErrorSource(const NodeData* node, const char* text, LStrHandle* source)
{
    constexpr int32_t kNodeTexts = 23778, kReading = 2, kWriting = 3;
    const int32_t index = node->direction ? kWriting : kReading;
    std::string format;
    const MgErr err = gMGApp ? RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &format, kNodeTexts, index) : kResourceNotFoundErr;
    const std::string whole = WithArguments(format, {node->record->GetName(), text});
    return err ? err : SetLStrHandleText(source, whole.data(), int32_t(whole.size()));
}

int32_t SharedVariableProcsGenErrorString(NodeData* node, int32_t code, LStrHandle* source)
{
    IVariableRunTimeProcs* const interface = ProcsOf(node);
    std::string text;
    return interface && interface->AddErrorStringToErrorCluster(node, code, &text) && !FormatVariableErrorSource(node, text.c_str(), source);
}
