// Objects that programs open by addresses such as fq.var.net://plant/line/flow: variables, their
// containers, and the engine that creates both. A variable counts as open at once, even while it is
// still connecting.
#pragma once
#include "variables/network/Connection.h"
#include "variables/objects/KavloObjects.h"

namespace fq::variable::dynamic {

class NetworkObject : public KavloObject {
public:
    NetworkObject() : KavloObject("NetworkObject", "") {}
    SmartPtr<IObject> parent(JQStatus& status) const override;
};

class NetworkVariable final : public VariableBase, public NetworkObject {
public:
    using NetworkObject::init;
    bool init(OrNull<const URL*> url, JQStatus& status) { return init(url, networkVariableClassName, status); }

    uint32_t getAllowedAccess(JQStatus& status) const override { return kAllAccessMask; }
    TDR getActualTDR(JQStatus& status) const override;  // unknown, so it returns the void type
    void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
              JQStatus& status) override;
    void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) override;
    void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    void reopen(AccessRights access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status) override;
    void close(JQStatus& status) override;
    void read(void* data, OrNull<ATime128*> time, JQStatus& status) override;
    void write(const void* data, JQStatus& status) override;

private:
    NetworkPublishedRuntimeImplementation m_connection{kAllAccessMask, false};
};

class NetworkContainer : public IContainer, public NetworkObject {
public:
    using NetworkObject::init;
    bool init(OrNull<const URL*> url, JQStatus& status) { return init(url, variableContainerClassName, status); }
    // Returns all items, whatever classNameOrAny is.
    void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const override;
};

class NetworkEngine final : public EngineOf<NetworkContainer> {
public:
    explicit NetworkEngine(const URL& url) : m_machine(url.withoutPath()) {}  // the engine of the machine in the address
    // url may be null. The engine then uses its own address.
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;
    // Returns a new object of exactly that class, or null if the class isn't one of this file's.
    SmartPtr<IObject> open(const URL& url, const std::string& className, JQStatus& status) const;

    const std::string& name(JQStatus& status) const override;
    void remoteEngines(std::vector<SmartPtr<IEngine>>* engines, JQStatus& status) const override {}

private:
    const std::unique_ptr<URL> m_machine;
};

}  // namespace fq::variable::dynamic
