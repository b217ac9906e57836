// How compiled units get at a shared variable: one object for each way of serving variables, known by a GUID that stands in
// the unit's file. Interfaces keep nothing of a variable or a node: that lies in the volatile data and in the node's state,
// with whatever locks they need. Nodes run on any thread, several of one variable at once.
//
// They are called in this order: InitConfigVolatileData when a variable is linked; for each node Reserve, accesses, Unreserve;
// DisposeConfigVolatileData when nobody uses the variable any more. A failed Reserve is followed by Unreserve, too.
#pragma once
#include "hyx/Guid.h"
#include "types/core/descriptors/TDR.h"
#include "variables/nodes/NodeData.h"

class ATime128;

namespace fq::variable {

enum VariableRunTimeKind : int32_t {
    kRunTimeDataPointer = 0,    // compiled code works on the datum in place
    kRunTimeProcs = 1,          // it reads and writes through calls
    kRunTimeCustomGencode = 2,  // it calls routines of the kind's own
};

class IVariableRunTimeBase {
public:
    virtual ~IVariableRunTimeBase() = default;
    virtual VariableRunTimeKind GetKind() const = 0;
    virtual hyx::Guid GetID() const = 0;
    virtual void Init() {}  // once, when all interfaces are there

    // The least number of bytes that a configuration must have, and whether the first of them hold an address text: what
    // a file says is compared with it before anybody reads it.
    virtual uint32_t GetConfigSize() const = 0;
    virtual bool HasConfigAddress() const { return false; }
    // Whether code that was compiled for the one configuration can work with the datum of the other. Time stamps and sizes decide that;
    // an address or a setting of the network may differ.
    virtual bool HaveSameDatum(VariableConfig config, VariableConfig other) const { return true; }

    // What all nodes of the variable share. An error, or an exception, leaves nothing behind.
    virtual MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                         void** volatileData) = 0;  // variablePath: as \\Rig\Tank\Level
    // Null is fine.
    virtual MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                            OrNull<VolatileData> volatileData) = 0;

    virtual MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) = 0;  // may make node->state
    virtual MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) = 0;
    virtual bool ShouldPreventReadDataModification() = 0;
};

class IVariableRunTimeDataPointer : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeDataPointer; }
    virtual void* GetDataPointer(NodeData* node) = 0;  // stays the same for the variable's life
    virtual MgErr AcquireLock(NodeData* node) = 0;     // these stand around each access
    virtual MgErr ReleaseLock(NodeData* node) = 0;
    virtual bool IsTimestampEnabled(VariableConfig config) = 0;  // the datum is a cluster of the value and a time
};

class IVariableRunTimeProcs : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeProcs; }
    // A code with *errorStatus 0 is a warning. The time may be null.
    virtual int32_t Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                         OrNull<WaitFlag> waitFlag) = 0;
    virtual int32_t Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus, uint8_t* unused) = 0;
    virtual bool AddErrorStringToErrorCluster(NodeData* node, int32_t code, std::string* source) = 0;  // false: nothing to add
    virtual bool CanGenerateError() = 0;
    virtual bool MightWaitOnFirstCall() = 0;
    virtual uint32_t GetOccurrence(NodeData* node) = 0;  // set for new data, or for room; 0: none. The interface's own
};

class IVariableRunTimeCustomGencode : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeCustomGencode; }
};

}  // namespace fq::variable
