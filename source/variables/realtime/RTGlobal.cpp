/*
 * Runs variables that one engine keeps to itself, in two ways. Where a variable holds one value,
 * the nodes share a helper: Reserve gives each its state, the first successful one creates the
 * cell, Read and Write go through it, and Unreserve undoes this. Where it holds several values,
 * compiled code calls GlobalVariableRTGlobalReserve, which returns the refnum of a FIFO shared by
 * all nodes, and later GlobalVariableRTGlobalUnreserve. Both ways count their users under a lock,
 * so that the last release deletes the cell or FIFO.
 */
#include "variables/realtime/RTGlobal.h"
#include "core/DebugStream.h"
#include "core/IUnknown.h"
#include "core/threads/Lock.h"
#include "exec/dataspace/DSHeader.h"
#include "gencode/VariableLayout.h"
#include "services/fifos/FifoLibrary.h"
#include "services/fifos/RTFifos.h"
#include "types/core/TypeAt.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArrayBase.h"
#include <algorithm>
#include <new>

using namespace fq::variable;
using namespace fq::variable::RT;

// -- Variables that hold one value

namespace {

// Lives from InitConfigVolatileData to DisposeConfigVolatileData, while the cell inside its helper
// is there only for as long as users isn't 0.
struct NonBufferedVariable {
    std::unique_ptr<RTFIFOHelper> helper;
    Lock<"real-time variable"> lock;
    uint32_t users = 0;  // number of reserved nodes, which use the cell; guarded by lock
};

// Made by Reserve and freed by Unreserve. swapped keeps its value from one read to the next, so
// that only the first exchanges the data.
struct RTGlobalNodeState {
    void* kept = nullptr;
    bool swapped = false;
    MgErr reserveErr = kMemErr;  // remains kMemErr if the reservation throws
};

NonBufferedVariable& NonBuffered(const NodeData* node) { return *static_cast<NonBufferedVariable*>(node->record->volatileData); }
RTGlobalNodeState* StateOf(const NodeData* node) { return static_cast<RTGlobalNodeState*>(node->state); }

MgErr AddUser(NonBufferedVariable& variable)
{
    const std::lock_guard hold(variable.lock);
    // The lock is held during Create, so a second node can't start before the cell exists. Only a
    // success is counted: after an error users stays 0, and the next node tries again.
    const MgErr err = variable.users ? kNoErr : variable.helper->Create();
    variable.users += !err;
    return err;
}

// Call it only after AddUser has succeeded. Otherwise the count is too low, and the cell goes
// while other nodes use it.
MgErr RemoveUser(NonBufferedVariable& variable)
{
    const std::lock_guard hold(variable.lock);
    return --variable.users ? kNoErr : variable.helper->Delete();
}

// Returns 0 if the node's reservation succeeded.
int32_t FailedReservation(const NodeData* node, Bool32* errorStatus)
{
    // There is no state if its allocation failed in Reserve. The flag is also cleared on success,
    // so it starts as false for the helper.
    const MgErr err = node->state ? StateOf(node)->reserveErr : kMemErr;
    *errorStatus = err != kNoErr;
    return err;
}

}  // namespace

fq::hyx::Guid RTGlobalNonBufferedRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("D6FE0098-E9E9-421E-96DB-CEAC6EE60D8E")); }

MgErr RTGlobalNonBufferedRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                                  VariableConfig config, void** volatileData)
{
    const auto& read = *static_cast<const RTGlobalStaticConfig*>(config);
    auto variable = std::make_unique<NonBufferedVariable>();
    MgErr err = kNoErr;
    variable->helper = MakeRTFIFOHelper(type, read.shape, read.timestamps, &err);
    *volatileData = err ? nullptr : variable.release();
    return err;
}

MgErr RTGlobalNonBufferedRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                                     VariableConfig config, OrNull<VolatileData> volatileData)
{
    delete static_cast<NonBufferedVariable*>(volatileData);
    return kNoErr;
}

MgErr RTGlobalNonBufferedRunTimeInterface::Reserve(const TDR&, DSHeader*, NodeData* node)
{
    auto* const state = new (std::nothrow) RTGlobalNodeState;
    // Stored before the next steps, so that after a failure accesses find the error and Unreserve
    // finds the memory.
    node->state = state;
    if (!state)
        return kMemErr;
    // Direction is 0 for nodes that read. The memory comes before the user count, so a node that
    // can't get it is never counted.
    const MgErr err = node->direction ? kNoErr : NonBuffered(node).helper->PreallocateData(&state->kept);
    return state->reserveErr = err ? err : AddUser(NonBuffered(node));
}

MgErr RTGlobalNonBufferedRunTimeInterface::Unreserve(const TDR&, DSHeader*, NodeData* node)
{
    const std::unique_ptr<RTGlobalNodeState> state(StateOf(node));
    node->state = nullptr;
    if (!state)
        return kNoErr;
    // Also runs after a failed reservation, because the memory may have been made before AddUser
    // failed.
    NonBuffered(node).helper->DisposePreallocatedData(&state->kept);
    // A node that failed wasn't counted, so it must not lower the count.
    return state->reserveErr ? kNoErr : RemoveUser(NonBuffered(node));
}

int32_t RTGlobalNonBufferedRunTimeInterface::Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time,
                                                  Bool32* errorStatus, OrNull<uint8_t*>)
{
    const int32_t failed = FailedReservation(node, errorStatus);
    return failed ? failed : NonBuffered(node).helper->Read(data, time, &StateOf(node)->kept, &StateOf(node)->swapped, errorStatus);
}

int32_t RTGlobalNonBufferedRunTimeInterface::Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data,
                                                   Bool32* errorStatus, uint8_t*)
{
    const int32_t failed = FailedReservation(node, errorStatus);
    return failed ? failed : NonBuffered(node).helper->Write(data, &StateOf(node)->kept, errorStatus);
}

uint32_t RTGlobalNonBufferedRunTimeInterface::GetOccurrence(NodeData*)
{
    DBG_REPORT(kDWarn, "RTGlobalNonBufferedRunTimeInterface: GetNewDataNotificationOccurrence:  This should never be called.");
    return 0;
}

// -- Variables that hold several values

MgErr fq::variable::RT::MakeVariableFifo(const TDR& type, const RTFIFOShape& shape, bool timestamps, uint32_t* fifo)
{
    if (RTFIFOSysInit())
        return kNoFifoLibraryErr;
    uint32_t elementSize = 0, sampleSize = 0;
    // The offset is 0 for types without elements, and then a slot has one element.
    const int32_t arrayOffset = ComputeVariableDataLayout(type, &elementSize, &sampleSize, nullptr);
    *fifo = 0;
    const uint32_t elements = arrayOffset ? shape.arrayLength : 1;  // texts have elements, too
    // FifoShape holds signed 32-bit numbers. A length of 3,000,000,000 would become
    // -1,294,967,296, so it is refused.
    if ((type.IsArray() && TDRArrayBase(type).GetNumDims() != 1) || std::max({shape.depth, elements, shape.pointsPerWaveform}) > INT32_MAX)
        return kArgErr;
    const FifoShape slots{.dataKind = 0,
                          .depth = int32_t(shape.depth),
                          .eltsPerSlot = int32_t(elements),
                          .eltSize = int32_t(elementSize),
                          .arrayOffset = arrayOffset,
                          .samples = int32_t(shape.pointsPerWaveform),
                          .sampleSize = int32_t(sampleSize),
                          .options = {1, 1}};
    uint8_t created = 0;
    return RTFIFOCreateFromTD(type, slots, nullptr, {.mayCreate = true, .timestamped = timestamps}, &created, fifo);
}

MgErr fq::variable::RT::PrepareDatum(const TDR& type, const RTFIFOShape& shape, const NodeData& node, void* datum)
{
    // Only plain arrays need room. A caller with a string must pass the type of a byte array
    // instead.
    return node.direction || !type.IsArrayOnly() ? kNoErr : Set1DArraySizeFromTDR(TDRArrayBase(type).GetEltTD(), static_cast<UHandle*>(datum), shape.arrayLength);
}

namespace {

struct RTGlobalBufferedVolatileData {
    Lock<"real-time variable"> lock;  // guards users and fifo
    uint32_t users = 0;
    uint32_t fifo = 0;  // refnum of the FIFO; 0 if there is none
};

RTGlobalBufferedVolatileData* Buffered(OrNull<const NodeData*> node)
{
    // The class of the interface shows which type volatileData has, so it is tested before the
    // cast.
    if (node && node->record && dynamic_cast<RTGlobalBufferedRunTimeInterface*>(node->record->interface))
        return static_cast<RTGlobalBufferedVolatileData*>(node->record->volatileData);
    DBG_REPORT(kDWarn, "SharedVariableNode didn't get patched to DS");
    return nullptr;
}

MgErr Join(RTGlobalBufferedVolatileData* variable, const TDR& type, const RTFIFOShape& shape, bool timestamps, uint32_t* fifo)
{
    const std::lock_guard hold(variable->lock);
    // Counts the node before the FIFO can fail, unlike AddUser, because
    // GlobalVariableRTGlobalUnreserve is called after failures as well. While there is no FIFO,
    // each further node tries to make one.
    variable->users++;
    const MgErr err = variable->fifo ? kNoErr : MakeVariableFifo(type, shape, timestamps, &variable->fifo);
    *fifo = variable->fifo;
    return err;
}

}  // namespace

fq::hyx::Guid RTGlobalBufferedRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("C3865357-2C96-49FC-AE43-C267E63476D9")); }

MgErr RTGlobalBufferedRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                               VariableConfig config, void** volatileData)
{
    *volatileData = new RTGlobalBufferedVolatileData;
    return kNoErr;
}

MgErr RTGlobalBufferedRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                                  VariableConfig config, OrNull<VolatileData> volatileData)
{
    delete static_cast<RTGlobalBufferedVolatileData*>(volatileData);
    return kNoErr;
}

void GlobalVariableRTGlobalReserve(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node, void* datum, uint32_t* fifo, MgErr* status,
                                   Bool32 timestamps)
{
    *fifo = 0;
    RTGlobalBufferedVolatileData* const variable = Buffered(node);
    *status = variable ? kMemErr : kFailureErr;  // remains kMemErr if something throws
    if (!variable)
        return;
    const TDR& type = TypeAt(dataSpace->typeMap, int32_t(typeIndex));
    const RTFIFOShape& shape = static_cast<const RTGlobalStaticConfig*>(node->record->config)->shape;
    *status = Join(variable, type, shape, timestamps, fifo);
    // An error here leaves the node counted until its release.
    if (!*status)
        *status = PrepareDatum(type, shape, *node, datum);
}

void GlobalVariableRTGlobalUnreserve(OrNull<NodeData*> node, uint32_t)
{
    RTGlobalBufferedVolatileData* const variable = Buffered(node);
    if (!variable)
        return;
    const std::lock_guard hold(variable->lock);
    // Each call lowers the count, unless it is 0 and would wrap. With three nodes it goes to 2, 1
    // and 0, and only the last call deletes the FIFO, if one was made.
    if (!variable->users || --variable->users || !variable->fifo)
        return;
    (void)RTFIFODelete(&variable->fifo, 1, 0);  // fails if a program has deleted the FIFO
    variable->fifo = 0;
}
