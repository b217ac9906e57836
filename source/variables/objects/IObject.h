// What a running program can open by an address: variables, containers of variables, the engines
// that serve them, and end points of network streams. Each operation reports its result through a
// status (JQStatus.h). If it is given a failed status, it does nothing and returns null, 0, false
// or the void type. Any thread may call. Objects are held by SmartPtr and never deleted directly.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/Counted.h"
#include "variables/JQStatus.h"
#include <string>
#include <vector>

class ATime128;
class JqVariant;
struct ErrorIOClust;

namespace fq::variable {
class URL;
}

namespace fq::variable::dynamic {

class IVariable;
class IContainer;
class IWSQVariable;
class IWSQContainer;
class IIOVariable;
class IIOVariableEngine;
class IFileVariable;
class NetworkStream;

using AccessRights = uint32_t;  // flags of IObject::Access, added up

class IObject : public hyx::RefCountedInterface<IObject> {
public:
    enum Access : uint32_t {
        kReadAccess = 0x1,
        kWriteAccess = 0x2,
        kAllAccessMask = 0x3,
        kOptionalReadAccess = 0x1000,  // the optional rights are wanted, but not required
        kOptionalWriteAccess = 0x2000,
        kOptionalAccessMask = 0x3000,
        kValidAccessMask = 0x3003,
        kDefaultAccess = 0x3003,
    };
    static constexpr int32_t kOptionalShift = 12;
    enum GenericType : int32_t { kVariableType = 1, kDataExchangeType = 2 };

    virtual ~IObject() = default;
    virtual const std::string& omClassName(JQStatus& status) const = 0;  // one of the class names at the end of this file
    virtual GenericType omGenericType(JQStatus& status) const = 0;
    virtual void close(JQStatus& status) = 0;
    virtual const URL* url(JQStatus& status) const = 0;                  // the object's own address
    virtual const std::string& name(JQStatus& status) const = 0;
    virtual SmartPtr<IObject> parent(JQStatus& status) const = 0;        // null if there is none
    virtual const IVariable* asVariable(JQStatus& status) const { return nullptr; }
    virtual IVariable* asVariable(JQStatus& status) { return nullptr; }
    virtual const IContainer* asContainer(JQStatus& status) const { return nullptr; }
    virtual IContainer* asContainer(JQStatus& status) { return nullptr; }
    // Returns the container of the items below this object: the object itself, or a new container,
    // which *made keeps alive. Returns null if nothing can lie below.
    virtual const IContainer* containerBelow(SmartPtr<IObject>* made, JQStatus& status) const { return nullptr; }

    // -- Opening. One lock serves all objects. Hold it while you check whether an object is open
    // and then open it.
    virtual void lockForOpen(JQStatus& status) = 0;
    virtual void unlockForOpen(JQStatus& status) = 0;
    virtual uint32_t getAllowedAccess(JQStatus& status) const = 0;  // what the object grants
    // Opens the object. If *occurrence isn't 0 afterwards, wait for that occurrence, at most
    // *timeoutMs, and then call finishSyncOpen. 0 means that the object is open. Some objects
    // change neither output. Both may be null, except for a WSQVariable.
    virtual void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                      JQStatus& status) = 0;
    virtual void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) = 0;
    virtual void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) = 0;
    virtual void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) = 0;
    virtual bool isSyncOpenInProgress(AccessRights access, uint32_t* occurrence, JQStatus& status) const = 0;
    virtual bool isOpen(JQStatus& status) const = 0;
    virtual bool isExplicitOpen(JQStatus& status) const = 0;  // false if a read or write opened it
    virtual void setExplicitOpen(bool isExplicit, JQStatus& status) = 0;
    // Only adds rights.
    virtual void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) = 0;
    // An open that isn't finished. The program that began it finishes it. If a read or write began
    // it, the next user of the object does. Call pendingOpen only while holding the lock for
    // opening.
    struct PendingOpen {
        uint32_t access = 0;  // the rights that it will add; 0 if no open is pending
        TDR type;
        bool readTimestamps = false;
        bool isAnew = false;      // it replaces the object's present type and rights
        bool isImplicit = false;  // a read or write began it
        uint32_t begun = 0;       // when a read or write began it, on the MilliSecs clock. That may be long ago
        int32_t timeout = 0;
    };
    virtual PendingOpen& pendingOpen() = 0;

    // -- Values. data is a datum of the type with which the object was opened; time may be null.
    // blockingRead and blockingWrite don't block: *timedOut says that there was no value yet, or no
    // room, and *occurrence is the occurrence that will be set when that changes.
    virtual void read(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void scannedRead(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void directRead(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) = 0;
    virtual void write(const void* data, JQStatus& status) = 0;
    virtual void scannedWrite(const void* data, JQStatus& status) = 0;
    virtual void directWrite(const void* data, JQStatus& status) = 0;
    virtual void blockingWrite(const void* data, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) = 0;

    virtual uint32_t getAccess(JQStatus& status) const = 0;  // 0 if it is closed
    virtual const TDR& getDataTDR(JQStatus& status) const = 0;  // the type with which it was opened
    virtual TDR getActualTDR(JQStatus& status) const = 0;       // the type of the variable itself
    virtual bool isReadingTimestamps(JQStatus& status) const = 0;
    // Returns true if the object is open with that right and exactly that type, and can be used at
    // once. If it returns false, the object may still be open: ask the other functions.
    virtual bool isOpenFor(AccessRights access, const TDR& type, bool readTimestamps) const = 0;
};

class IVariable : public virtual IObject {
public:
    const IVariable* asVariable(JQStatus& status) const override { return this; }
    IVariable* asVariable(JQStatus& status) override { return this; }
    virtual const IFileVariable* asFileVariable(JQStatus& status) const { return nullptr; }
    virtual IFileVariable* asFileVariable(JQStatus& status) { return nullptr; }
    virtual const NetworkStream* asNetworkStream(JQStatus& status) const { return nullptr; }
    virtual NetworkStream* asNetworkStream(JQStatus& status) { return nullptr; }
    virtual const IWSQVariable* asWSQVariable(JQStatus& status) const { return nullptr; }
    virtual IWSQVariable* asWSQVariable(JQStatus& status) { return nullptr; }
    virtual IIOVariable* asIOVariable() { return nullptr; }
};

class IContainer : public virtual IObject {
public:
    const IContainer* asContainer(JQStatus& status) const override { return this; }
    IContainer* asContainer(JQStatus& status) override { return this; }
    const IContainer* containerBelow(SmartPtr<IObject>* made, JQStatus& status) const override { return this; }
    // Appends no null objects.
    virtual void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const = 0;
    virtual const IWSQContainer* asWSQContainer(JQStatus& status) const { return nullptr; }
    virtual IWSQContainer* asWSQContainer(JQStatus& status) { return nullptr; }
};

// An engine that serves the variables of one machine. It is also a container of them.
class IEngine : public hyx::RefCountedInterface<IEngine> {
public:
    virtual const std::string& omEngineClassName(JQStatus& status) const = 0;
    virtual fq::variable::dynamic::IObject::GenericType omEngineGenericType(JQStatus& status) const = 0;
    virtual const URL* url(JQStatus& status) const = 0;
    virtual void close(JQStatus& status) = 0;
    virtual void remoteEngines(std::vector<SmartPtr<IEngine>>* engines, JQStatus& status) const = 0;
    virtual IIOVariableEngine* asIOVariableEngine() { return nullptr; }

protected:
    ~IEngine() = default;
};

class IWSQVariable : public virtual IVariable {
public:
    virtual bool canHaveChildren(JQStatus& status) const = 0;
    virtual SmartPtr<IObject> asNewWSQContainer(JQStatus& status) const = 0;  // the same item as a container
    const IContainer* containerBelow(SmartPtr<IObject>* made, JQStatus& status) const override
    {
        *made = asNewWSQContainer(status);
        return *made ? (*made)->asContainer(status) : nullptr;
    }
    // count is the number of values that are kept until they are read: 0 for no buffer, or at least
    // 2.
    virtual void setClientSideBufferSize(uint32_t count, JQStatus& status) = 0;
    virtual uint32_t getClientSideBufferSize(JQStatus& status) const = 0;
    virtual uint32_t getNumElementsInReadBuffer(JQStatus& status) const = 0;
    virtual bool isConnected(JQStatus& status) const = 0;
    virtual void getQuality(OrNull<std::vector<ErrorIOClust>*> errors, JQStatus& status) const = 0;
    virtual void getRawQuality(uint64_t* quality, int32_t* code, JQStatus& status) = 0;
};

class IWSQContainer : public virtual IContainer {
public:
    virtual bool isReadableOrWritable(JQStatus& status) const = 0;
};

class IIOVariable : public virtual IVariable {
public:
    // The address has the form of the network transport, with the host: \\rig\line\flow.
    virtual void ForceVariable(const char16_t* address, JqVariant** value, JQStatus& status) = 0;  // *value is only read
    virtual void UnforceVariable(const char16_t* address, JQStatus& status) = 0;
};

class IIOVariableEngine : public IEngine {
public:
    virtual uint32_t GetScanPeriod(JQStatus& status) = 0;
    // Any period may be passed; the scan engine's library returns an error for those that it can't
    // do.
    virtual void SetScanPeriod(uint32_t period, JQStatus& status) = 0;
    virtual int32_t GetEngineMode(JQStatus& status) = 0;
    // Mode 1 scans, and mode 2 is for configuring. Others are refused.
    virtual void SetEngineMode(int32_t mode, JQStatus& status) = 0;
    virtual bool GetForcingEnabled(JQStatus& status) = 0;
    virtual void SetForcingEnabled(bool enabled, JQStatus& status) = 0;
    // *list is a handle. If `resize` is false, the function allocates nothing and fills only as many
    // elements as the handle has room for.
    virtual void GetFaultList(bool resize, uint8_t*** list, OrNull<uint32_t*> count, JQStatus& status) = 0;
    virtual void GetFaultConfig(uint8_t*** list, JQStatus& status) = 0;
    virtual void RefreshAutoPublished(JQStatus& status) = 0;
    virtual void ClearForcing(JQStatus& status) = 0;
    virtual void SetFault(int32_t code, uint8_t flag, JQStatus& status) = 0;  // flag: 0 or 1; only passed on to the module
    virtual void ClearFault(int32_t code, JQStatus& status) = 0;
    virtual void ClearAllFaults(JQStatus& status) = 0;
    // config is an element of the array that GetFaultConfig returns.
    virtual void AddFaultConfig(void* config, JQStatus& status) = 0;
    virtual void ClearFaultConfig(int32_t code, JQStatus& status) = 0;
    virtual void SyncToIOScan(uint64_t* value, JQStatus& status) = 0;  // waits for the next scan

protected:
    ~IIOVariableEngine() = default;
};

// The names that the classes have in the object manager.
inline constexpr char variableGenericTypeName[] = "Variable";
inline constexpr char dataExchangeGenericTypeName[] = "DataExchange";
inline constexpr char variableObjectClassName[] = "VariableObject";
inline constexpr char variableClassName[] = "Variable";
inline constexpr char variableContainerClassName[] = "VariableContainer";
inline constexpr char variableEngineClassName[] = "VariableEngine";
inline constexpr char fileVariableClassName[] = "FileVariable";
inline constexpr char fileVariableEngineClassName[] = "FileVariableEngine";
inline constexpr char ioVariableClassName[] = "IOVariable";
inline constexpr char ioVariableContainerClassName[] = "IOVariableContainer";
inline constexpr char ioVariableEngineClassName[] = "IOVariableEngine";
inline constexpr char wsqVariableClassName[] = "WSQVariable";
inline constexpr char wsqVariableContainerClassName[] = "WSQVariableContainer";
inline constexpr char wsqVariableEngineClassName[] = "WSQVariableEngine";
inline constexpr char networkVariableClassName[] = "NetworkVariable";
inline constexpr char networkVariableEngineClassName[] = "NetworkVariableEngine";
inline constexpr char singleProcessVariableClassName[] = "SingleProcessVariable";
inline constexpr char singleProcessVariableEngineClassName[] = "SingleProcessVariableEngine";
inline constexpr char networkStreamClassName[] = "NetworkStream";
inline constexpr char streamEngineClassName[] = "StreamEngine";

}  // namespace fq::variable::dynamic
