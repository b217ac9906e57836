// What can be opened by an address while a program runs: variables, containers of them, the engines that serve them, and
// end points of network streams. Each operation ends with a status (JQStatus.h), and one that gets a failed status does
// nothing and answers null, 0, false or the void type. Any thread may call; nobody deletes an object, all hold a SmartPtr.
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

using AccessRights = uint32_t;  // of IObject::Access, added up

class IObject : public hyx::RefCountedInterface<IObject> {
public:
    enum Access : uint32_t {
        kReadAccess = 0x1,
        kWriteAccess = 0x2,
        kAllAccessMask = 0x3,
        kOptionalReadAccess = 0x1000,  // these qualify the rights: wanted, not required
        kOptionalWriteAccess = 0x2000,
        kOptionalAccessMask = 0x3000,
        kValidAccessMask = 0x3003,
        kDefaultAccess = 0x3003,
    };
    static constexpr int32_t kOptionalShift = 12;
    enum GenericType : int32_t { kVariableType = 1, kDataExchangeType = 2 };

    virtual ~IObject() = default;
    virtual const std::string& omClassName(JQStatus& status) const = 0;  // one of the names below
    virtual GenericType omGenericType(JQStatus& status) const = 0;
    virtual void close(JQStatus& status) = 0;
    virtual const URL* url(JQStatus& status) const = 0;                  // the object's own
    virtual const std::string& name(JQStatus& status) const = 0;
    virtual SmartPtr<IObject> parent(JQStatus& status) const = 0;        // null: none
    virtual const IVariable* asVariable(JQStatus& status) const { return nullptr; }
    virtual IVariable* asVariable(JQStatus& status) { return nullptr; }
    virtual const IContainer* asContainer(JQStatus& status) const { return nullptr; }
    virtual IContainer* asContainer(JQStatus& status) { return nullptr; }
    // The container of what lies below: the object itself, or a new one, which *made keeps. Null: nothing does.
    virtual const IContainer* containerBelow(SmartPtr<IObject>* made, JQStatus& status) const { return nullptr; }

    // -- Opening. One lock serves all objects; it stands around each check whether an object is open, and its opening.
    virtual void lockForOpen(JQStatus& status) = 0;
    virtual void unlockForOpen(JQStatus& status) = 0;
    virtual uint32_t getAllowedAccess(JQStatus& status) const = 0;  // what the object grants
    // *occurrence: what to wait for, at most *timeoutMs, before finishSyncOpen; 0: the object is open. Some objects leave
    // both as they were. Either may be null.
    virtual void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                      JQStatus& status) = 0;  // a WSQVariable needs occurrence and timeoutMs
    virtual void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) = 0;
    virtual void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) = 0;
    virtual void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) = 0;
    virtual bool isSyncOpenInProgress(AccessRights access, uint32_t* occurrence, JQStatus& status) const = 0;
    virtual bool isOpen(JQStatus& status) const = 0;
    virtual bool isExplicitOpen(JQStatus& status) const = 0;  // not by a read or write that found it closed
    virtual void setExplicitOpen(bool isExplicit, JQStatus& status) = 0;
    virtual void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) = 0;  // only adds
    // An open that isn't finished. The program that began it does that; if a read or write did, whoever uses the object next.
    // Belongs to who holds the lock.
    struct PendingOpen {
        uint32_t access = 0;  // the rights that it brings; 0: there is none
        TDR type;
        bool readTimestamps = false;
        bool isAnew = false;      // it replaces the type and rights that the object has
        bool isImplicit = false;  // a read or write began it
        uint32_t begun = 0;       // an implicit one, on the MilliSecs clock. It may be long ago
        int32_t timeout = 0;
    };
    virtual PendingOpen& pendingOpen() = 0;

    // -- Values: a datum of the type that the object was opened with. The time may be null. The blocking ones don't block:
    // *timedOut says that there was nothing yet, or no room, and *occurrence which occurrence tells of a change.
    virtual void read(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void scannedRead(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void directRead(void* data, OrNull<ATime128*> time, JQStatus& status) = 0;
    virtual void blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) = 0;
    virtual void write(const void* data, JQStatus& status) = 0;
    virtual void scannedWrite(const void* data, JQStatus& status) = 0;
    virtual void directWrite(const void* data, JQStatus& status) = 0;
    virtual void blockingWrite(const void* data, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) = 0;

    virtual uint32_t getAccess(JQStatus& status) const = 0;  // 0: closed
    virtual const TDR& getDataTDR(JQStatus& status) const = 0;  // that it was opened with
    virtual TDR getActualTDR(JQStatus& status) const = 0;       // its own
    virtual bool isReadingTimestamps(JQStatus& status) const = 0;
    // Open with that right and for that very type, so that it may be used at once. False says nothing: ask the others.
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
    virtual void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const = 0;  // never null ones
    virtual const IWSQContainer* asWSQContainer(JQStatus& status) const { return nullptr; }
    virtual IWSQContainer* asWSQContainer(JQStatus& status) { return nullptr; }
};

// Serves the variables of one machine, and is a container of them, too.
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
    // count: values that a variable keeps until they are read: 0 for no buffer, or from 2.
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
    // The address as the network transport writes it, with its host.
    virtual void ForceVariable(const char16_t* address, JqVariant** value, JQStatus& status) = 0;  // address: as \\rig\line\flow; value: is read
    virtual void UnforceVariable(const char16_t* address, JQStatus& status) = 0;  // address: as \\rig\line\flow
};

class IIOVariableEngine : public IEngine {
public:
    virtual uint32_t GetScanPeriod(JQStatus& status) = 0;
    // period: any number; the scan engine's library refuses what it can't do.
    virtual void SetScanPeriod(uint32_t period, JQStatus& status) = 0;
    virtual int32_t GetEngineMode(JQStatus& status) = 0;
    // mode: 1 scans, 2 is for configuring; others are refused.
    virtual void SetEngineMode(int32_t mode, JQStatus& status) = 0;
    virtual bool GetForcingEnabled(JQStatus& status) = 0;
    virtual void SetForcingEnabled(bool enabled, JQStatus& status) = 0;
    // Without resizing it fills what the caller's array has room for, and allocates nothing. The count may be null.
    // list: a handle, which has room already unless it is resized.
    virtual void GetFaultList(bool resize, uint8_t*** list, OrNull<uint32_t*> count, JQStatus& status) = 0;
    virtual void GetFaultConfig(uint8_t*** list, JQStatus& status) = 0;
    virtual void RefreshAutoPublished(JQStatus& status) = 0;
    virtual void ClearForcing(JQStatus& status) = 0;
    virtual void SetFault(int32_t code, uint8_t flag, JQStatus& status) = 0;  // flag: 0 or 1, for the module
    virtual void ClearFault(int32_t code, JQStatus& status) = 0;
    virtual void ClearAllFaults(JQStatus& status) = 0;
    // config: an element of the array that GetFaultConfig gives.
    virtual void AddFaultConfig(void* config, JQStatus& status) = 0;
    virtual void ClearFaultConfig(int32_t code, JQStatus& status) = 0;
    virtual void SyncToIOScan(uint64_t* value, JQStatus& status) = 0;  // waits for the next scan

protected:
    ~IIOVariableEngine() = default;
};

// Names that the object manager has for the classes.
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
