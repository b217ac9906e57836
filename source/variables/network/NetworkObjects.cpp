/*
 * Turns network addresses into objects and runs those objects. A variable passes its accesses to a
 * connection of its own, a container lists the items below its address and makes an object for
 * each known kind, and the engine makes either from a class name. Errors travel in the JQStatus
 * argument, and open, reopen and children check it before they turn to the network.
 */
#include "variables/network/NetworkObjects.h"
#include "core/DebugStream.h"
#include "types/kinds/numbers/TDVoid.h"
#include "variables/Listing.h"
#include "variables/network/PubSubLibrary.h"

namespace fq::variable::dynamic {

SmartPtr<IObject> NetworkObject::parent(JQStatus& status) const
{
    // The address is only followed if the status is sound. After an error, or if nothing lies
    // above the address, NewObject gets null.
    const std::unique_ptr<URL> above = status.failed() ? nullptr : url(status)->parent();
    return NewObject<NetworkContainer>(above.get(), status);
}

// -- Variables

TDR NetworkVariable::getActualTDR(JQStatus& status) const
{
    status.raise(kFailureErr);
    return GetVoidTD();
}

void NetworkVariable::open(uint32_t access, const TDR& type, bool readTimestamps, OrNull<uint32_t*>, OrNull<int32_t*>, JQStatus& status)
{
    if (status.failed())
        return;
    // The 1 is the buffer count, so the connection keeps just the newest value.
    m_connection.open(Address().kavloURLStr(false), access, readTimestamps, 1, status);
    markOpened(access, type, readTimestamps, status);
    // Either step above may have failed. Closing undoes both, and is harmless if no connection was
    // made.
    if (status.failed())
        close(status);
}

void NetworkVariable::syncOpen(uint32_t, const TDR&, bool, uint32_t*, JQStatus& status) { status.raise(kNotImplementedErr); }
void NetworkVariable::asyncOpen(uint32_t, const TDR&, bool, JQStatus& status) { status.raise(kNotImplementedErr); }
void NetworkVariable::finishSyncOpen(uint32_t, const TDR&, bool, JQStatus& status) { status.raise(kNotImplementedErr); }

void NetworkVariable::reopen(uint32_t access, bool readTimestamps, uint32_t* occurrence, int32_t* timeoutMs, JQStatus& status)
{
    const uint32_t current = getAccess(status);
    // One common bit is enough. If current is 1, access 3 passes and access 2 is refused, since 2
    // & 1 is 0.
    if (!(access & current))
        status.raise(kRightNotGrantedErr);
    if (!status.failed() && access != current)
        status.merge(m_connection.reopen(access & kAllAccessMask), true);
    // This can switch timestamps on but not off; with readTimestamps false the module isn't told
    // anything.
    if (!status.failed() && readTimestamps && !isReadingTimestamps(status))
        status.merge(m_connection.enableTimestamps(), true);
    NetworkObject::reopen(access, readTimestamps, occurrence, timeoutMs, status);
}

// Disconnects even if the status holds an error, which open relies on. The code from disconnecting
// is dropped.
void NetworkVariable::close(JQStatus& status)
{
    ObjectBase::close(status);
    (void)m_connection.close();
}

void NetworkVariable::read(void* data, OrNull<ATime128*> time, JQStatus& status) { m_connection.read(getDataTDR(status), data, time,
    nullptr, status); }
void NetworkVariable::write(const void* data, JQStatus& status) { m_connection.write(getDataTDR(status), data, status); }

// -- Containers

static SmartPtr<IObject> NewChild(uint8_t kind, OrNull<const URL*> url, JQStatus& status)
{
    switch (kind) {
    case PubSubItem::kProcess:
    case PubSubItem::kFolder: return NewObject<NetworkContainer>(url, status);
    case PubSubItem::kVariable: return NewObject<NetworkVariable>(url, status);
    default: return nullptr;
    }
}

void NetworkContainer::children(std::vector<SmartPtr<IObject>>* objects, const std::string&, JQStatus& status) const
{
    if (status.failed())
        return;
    ListedItems listed;
    const std::string own = Address().kavloURLStr(false);
    for (const PubSubChild& child : ListPubSubChildren(own, status)) {
        // Each item is counted before its object is made. If counting sets an error, the listing
        // ends there, and the objects added so far stay in the vector.
        listed.Add(own.size() + child.name.size(), 0, status);
        if (status.failed())
            return;
        const hyx::WString name(child.name.data(), child.name.size());
        const std::unique_ptr<URL> address = ListedAddress(status, [&](JQStatus& ofAddress) { return Address().child(name, false, ofAddress); });
        // An item of another kind gives null and is left out without an error.
        if (const SmartPtr<IObject> object = NewChild(child.kind, address.get(), status))
            objects->push_back(object);
    }
}

// -- The engine

bool NetworkEngine::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    if (url && !status.failed())
        DBG_REPORT(kDWarnInternal, "No one should be calling init with a non-NULL URL");
    return NetworkContainer::init(m_machine.get(), className, status);
}

const std::string& NetworkEngine::name(JQStatus&) const
{
    // Static, because the caller gets a reference that has to outlive the call.
    static const std::string kName = "NetworkEngine";
    return kName;
}

SmartPtr<IObject> NetworkEngine::open(const URL& url, const std::string& className, JQStatus& status) const
{
    // The names must match exactly, so the caller needs the leaf class, as
    // resolveURLAndGetLeafClassName finds it. Another name gives null without setting an error.
    if (className == networkVariableClassName)
        return NewObject<NetworkVariable>(&url, status);
    return className == variableContainerClassName ? NewObject<NetworkContainer>(&url, status) : nullptr;
}

}  // namespace fq::variable::dynamic
