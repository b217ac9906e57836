// How compiled units access a shared variable. There is one object for each way of serving
// variables, identified by a GUID that is stored in the unit's file. These objects keep no data of
// a variable or node: that is in the volatile data and in the node's state, with the locks that it
// needs. Nodes run on any thread, and several nodes of one variable can run at once.
//
// The order of calls: InitConfigVolatileData when a variable is linked; for each node Reserve,
// accesses, Unreserve; DisposeConfigVolatileData when the variable is no longer used. Unreserve is
// called after a failed Reserve, too.
#pragma once
#include "hyx/Guid.h"
#include "types/core/descriptors/TDR.h"
#include "variables/nodes/NodeData.h"

class ATime128;

namespace fq::variable {

enum VariableRunTimeKind : int32_t {
    kRunTimeDataPointer = 0,    // compiled code accesses the datum in place
    kRunTimeProcs = 1,          // compiled code calls Read and Write
    kRunTimeCustomGencode = 2,  // compiled code calls routines that only this kind has
};

class IVariableRunTimeBase {
public:
    virtual ~IVariableRunTimeBase() = default;
    virtual VariableRunTimeKind GetKind() const = 0;
    virtual hyx::Guid GetID() const = 0;
    virtual void Init() {}  // called once, when all interfaces exist

    // GetConfigSize returns the least size of a configuration in bytes. HasConfigAddress tells
    // whether a configuration begins with an address text. Configurations from files are checked
    // against both before they are used.
    virtual uint32_t GetConfigSize() const = 0;
    virtual bool HasConfigAddress() const { return false; }
    // Returns whether code that was compiled for one configuration can work with the datum of the
    // other. That depends on time stamps and sizes; addresses and network settings may differ.
    virtual bool HaveSameDatum(VariableConfig config, VariableConfig other) const { return true; }

    // Makes the data that all nodes of the variable share. After an error or exception nothing
    // remains to be freed.
    virtual MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                         void** volatileData) = 0;  // variablePath: such as \\Rig\Tank\Level
    // volatileData may be null.
    virtual MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                            OrNull<VolatileData> volatileData) = 0;

    virtual MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) = 0;  // may create node->state
    virtual MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) = 0;
    virtual bool ShouldPreventReadDataModification() = 0;
};

class IVariableRunTimeDataPointer : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeDataPointer; }
    virtual void* GetDataPointer(NodeData* node) = 0;  // doesn't change while the variable exists
    virtual MgErr AcquireLock(NodeData* node) = 0;     // call AcquireLock before each access, and ReleaseLock after it
    virtual MgErr ReleaseLock(NodeData* node) = 0;
    virtual bool IsTimestampEnabled(VariableConfig config) = 0;  // if true, the datum is a cluster of the value and a time
};

class IVariableRunTimeProcs : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeProcs; }
    // These return a code, which is a warning if *errorStatus is 0. time may be null. Set *waitFlag
    // to 1 before reading, to ask whether the value is new; it is 1 afterwards if it isn't.
    virtual int32_t Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                         OrNull<uint8_t*> waitFlag) = 0;
    virtual int32_t Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus, uint8_t* unused) = 0;
    // Returns false if there is nothing to add.
    virtual bool AddErrorStringToErrorCluster(NodeData* node, int32_t code, std::string* source) = 0;
    virtual bool CanGenerateError() = 0;
    virtual bool MightWaitOnFirstCall() = 0;
    // Returns the occurrence that is set when there is new data, or room for it; 0 if there is
    // none. The interface owns it.
    virtual uint32_t GetOccurrence(NodeData* node) = 0;
};

class IVariableRunTimeCustomGencode : public IVariableRunTimeBase {
public:
    VariableRunTimeKind GetKind() const final { return kRunTimeCustomGencode; }
};

}  // namespace fq::variable
