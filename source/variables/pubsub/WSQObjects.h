// Objects that programs open by addresses such as fq.var.wsq://plant/line/flow: items that a
// machine publishes, the folders that contain them, and the machine's engine. Browsing tells what
// an item is. Some items can be opened both as a variable and as a container.
#pragma once
#include "core/threads/PublishedOnce.h"
#include "variables/network/Connection.h"
#include "variables/objects/KavloObjects.h"
#include "variables/pubsub/BrowseCache.h"

namespace fq::variable::dynamic {

class WSQObject : public KavloObject {
public:
    WSQObject() : KavloObject("WSQObject", "WSQ Variable Engine") {}
    using KavloObject::init;
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;
    SmartPtr<IObject> parent(JQStatus& status) const override;

protected:
    const BrowsePlace& Place() const;

private:
    mutable PublishedOnce<const BrowsePlace> m_place;  // made on first use
};

// Opening is pending until the connection has been made. Hold the lock for opening when you call
// these functions.
class WSQVariable final : public IWSQVariable, public WSQObject {
public:
    using WSQObject::init;
    bool init(OrNull<const URL*> url, JQStatus& status) { return init(url, wsqVariableClassName, status); }
    const IWSQVariable* asWSQVariable(JQStatus& status) const override { return this; }
    IWSQVariable* asWSQVariable(JQStatus& status) override { return this; }

    void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
              JQStatus& status) override;  // occurrence and timeoutMs must not be null here
    void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) override;
    void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    bool isSyncOpenInProgress(AccessRights access, uint32_t* occurrence, JQStatus& status) const override;
    void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) override;
    void close(JQStatus& status) override;

    void read(void* data, OrNull<ATime128*> time, JQStatus& status) override;
    void blockingRead(void* data, OrNull<ATime128*> time, uint8_t* timedOut, uint32_t* occurrence, JQStatus& status) override;
    void write(const void* data, JQStatus& status) override;

    uint32_t getAllowedAccess(JQStatus& status) const override;
    TDR getActualTDR(JQStatus& status) const override;  // the type that the publisher reports
    bool canHaveChildren(JQStatus& status) const override;
    SmartPtr<IObject> asNewWSQContainer(JQStatus& status) const override;

    // Sets the size for the next open. 0 means no buffer; 1 is an error, but is stored.
    void setClientSideBufferSize(uint32_t count, JQStatus& status) override;
    uint32_t getClientSideBufferSize(JQStatus& status) const override;
    uint32_t getNumElementsInReadBuffer(JQStatus& status) const override;
    bool isConnected(JQStatus& status) const override;  // true also while an open is pending
    void getQuality(OrNull<std::vector<ErrorIOClust>*> errors, JQStatus& status) const override;
    void getRawQuality(uint64_t* quality, int32_t* code, JQStatus& status) override;

private:
    void Connect(AccessRights access, bool readTimestamps, JQStatus& status);
    void CheckIsOpen(JQStatus& status) const;

    mutable NetworkPublishedRuntimeImplementation m_connection{kAllAccessMask, true};
    uint32_t m_bufferSize = 0;
};

class WSQContainer : public IWSQContainer, public WSQObject {
public:
    using WSQObject::init;
    virtual bool init(OrNull<const URL*> url, JQStatus& status) { return init(url, wsqVariableContainerClassName, status); }
    const IWSQContainer* asWSQContainer(JQStatus& status) const override { return this; }
    IWSQContainer* asWSQContainer(JQStatus& status) override { return this; }

    uint32_t getAllowedAccess(JQStatus& status) const override { return 0; }
    bool isReadableOrWritable(JQStatus& status) const override;
    // Appends all items. classNameOrAny only decides whether an item that is both a variable and a
    // container becomes a container.
    void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const override;
};

class WSQEngine final : public EngineOf<WSQContainer> {
public:
    using WSQContainer::init;
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;
    bool init(OrNull<const URL*> url, JQStatus& status) override { return init(url, wsqVariableEngineClassName, status); }
    // Returns a new object of exactly that class, or null if the class isn't one of this file's.
    SmartPtr<IObject> open(const URL& url, const std::string& className, JQStatus& status) const;
    const std::string& name(JQStatus& status) const override;
    void remoteEngines(std::vector<SmartPtr<IEngine>>* engines, JQStatus& status) const override;  // the engines of all other machines
};

}  // namespace fq::variable::dynamic
