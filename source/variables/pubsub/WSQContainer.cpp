/*
 * Finds parents, children and other machines by address and makes new objects from the resulting
 * URLs. Lists come from a pooled browser that hands each item to a lambda, while questions about
 * one item go to getBrowseAttributes with the object's BrowsePlace. Place() makes that place on
 * first use and init drops it. A failed status ends a listing, but objects appended earlier stay
 * in the output.
 */
#include "core/DebugStream.h"
#include "variables/objects/VariableClasses.h"
#include "variables/pubsub/BrowseCache.h"
#include "variables/pubsub/KavloBrowser.h"
#include "variables/pubsub/WSQObjects.h"

namespace fq::variable::dynamic {

bool WSQObject::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    // A place is tied to one address, so an object that is initialised again would otherwise go on
    // answering for its former address.
    m_place.Replace(nullptr);
    return KavloObject::init(url, className, status);
}

const BrowsePlace& WSQObject::Place() const
{
    const BrowsePlace* const place = m_place.Get();
    return place ? *place : *m_place.Publish(std::make_unique<const BrowsePlace>(Address()));
}

SmartPtr<IObject> WSQObject::parent(JQStatus& status) const
{
    const std::unique_ptr<URL> above = status.failed() ? nullptr : url(status)->parent();
    // The parent of plant/line is plant, which has no path, so it becomes an engine; the parent of
    // plant/line/flow is the container plant/line.
    const bool isEngine = above && above->pathKind() == URL::kNoPath;
    return isEngine ? NewObject<WSQEngine>(above.get(), status) : NewObject<WSQContainer>(above.get(), status);
}

// -- Containers

bool WSQContainer::isReadableOrWritable(JQStatus& status) const
{
    uint32_t access = 0;
    // Nothing is known about a machine's own address, so the answer there is false without
    // browsing.
    const bool isItem = !status.failed() && url(status)->pathKind() != URL::kNoPath;
    return isItem && getBrowseAttributes(Place(), nullptr, &access, nullptr, status) && access & kAllAccessMask;
}

void WSQContainer::children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const
{
    if (status.failed())
        return;
    const bool prefersContainers = AsksForKindOf(classNameOrAny, variableContainerClassName);
    AutoKavloBrowser browser(Address().kavloURL(true), status);
    browser.VisitItems(AutoKavloBrowser::kOfChildren, status, [&](const KavloBrowseItem& item) {
        if (!IsShownKind(item.kind))
            return;
        // A leaf is a variable whatever the caller prefers. An item with flags 0 and access
        // kReadable is a variable too, unless containers are preferred.
        const bool isVariable = item.flags & KavloBrowseItem::kLeaf || (!prefersContainers && item.access & kAllAccessMask);
        const std::unique_ptr<URL> address = ListedAddress(status, [&](JQStatus& ofAddress) { return Address().child(item.name, true, ofAddress); });
        if (const SmartPtr<IObject> child = isVariable ? NewObject<WSQVariable>(address.get(), status) : NewObject<WSQContainer>(address.get(), status))
            objects->push_back(child);
    });
}

// -- Engines

bool WSQEngine::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    // A path is only reported; initialisation goes on with it.
    if (url && url->pathKind() != URL::kNoPath)
        DBG_REPORT(kDWarnInternal, "No one should be calling init with a non-empty path URL");
    return WSQContainer::init(url, className, status);
}

SmartPtr<IObject> WSQEngine::open(const URL& url, const std::string& className, JQStatus& status) const
{
    if (className == wsqVariableContainerClassName)
        return NewObject<WSQContainer>(&url, status);
    // Another class gives null without failing the status.
    return className == wsqVariableClassName ? NewObject<WSQVariable>(&url, status) : nullptr;
}

const std::string& WSQEngine::name(JQStatus&) const
{
    static const std::string kName = "WSQEngine";
    return kName;
}

void WSQEngine::remoteEngines(std::vector<SmartPtr<IEngine>>* engines, JQStatus& status) const
{
    if (status.failed())
        return;
    const hyx::KavloURL root(u"\\\\");
    AutoKavloBrowser browser(root, status);
    browser.VisitItems(AutoKavloBrowser::kOfHosts, status, [&](const KavloBrowseItem& item) {
        if (item.kind != KavloBrowseItem::kHost)
            return;
        const std::unique_ptr<URL> address = ListedAddress(status, [&](JQStatus& ofAddress) {
            // Each host starts from a fresh copy of the root, because appendSegment changes the
            // URL it is called on.
            hyx::KavloURL host = root;
            host.appendSegment({item.name, u'\\'});
            return createURLFromKavlo(host, ofAddress, WSQ_URL::scheme);
        });
        const SmartPtr<WSQEngine> engine(new WSQEngine);
        if (address && !address->isLocalHost() && engine->init(address.get(), status))
            engines->push_back(engine.get());
    });
}

}  // namespace fq::variable::dynamic
