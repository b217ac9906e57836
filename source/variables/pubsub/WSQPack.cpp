/*
 * Turns addresses into class names and objects. Resolving browses for the item to choose its
 * class, whereas opening trusts the class name it is given and does not browse here. Items are
 * opened through a short-lived engine made for their machine. Addresses with a port are turned
 * away early, without an error in the status, so callers must also expect null or untouched
 * outputs when the status is good.
 */
#include "variables/pubsub/WSQPack.h"
#include "core/DebugStream.h"
#include "variables/objects/VariableClasses.h"
#include "variables/pubsub/BrowseCache.h"
#include "variables/pubsub/KavloBrowser.h"
#include "variables/pubsub/WSQObjects.h"

namespace fq::variable {

using dynamic::AsksForKindOf;

WSQFeaturePack::WSQFeaturePack() { InitBrowseCache(); }
WSQFeaturePack::~WSQFeaturePack() { UninitBrowseCache(); }

// -- Addresses

// Returns null if there is no such item; the status has then failed.
static const char* LeafClassOf(const URL& url, const std::string& className, JQStatus& status)
{
    // A machine's own address can't be looked up in a folder, so its class follows from the
    // request alone: an engine if one is asked for, otherwise a container.
    if (url.pathKind() == URL::kNoPath)
        return AsksForKindOf(className, dynamic::variableEngineClassName) ? dynamic::wsqVariableEngineClassName : dynamic::wsqVariableContainerClassName;
    uint32_t flags = 0, access = 0;
    if (!getBrowseAttributes(BrowsePlace(url), &flags, &access, nullptr, status))
        return nullptr;
    // With flags 0 and readable access, an item is a variable by default but a container if the
    // caller asks for one. The leaf flag overrides that request.
    const bool hasValue = access & dynamic::IObject::kAllAccessMask && !AsksForKindOf(className, dynamic::variableContainerClassName);
    return flags & KavloBrowseItem::kLeaf || hasValue ? dynamic::wsqVariableClassName : dynamic::wsqVariableContainerClassName;
}

void WSQFeaturePack::resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName,
                                                   bool& isProxied, JQStatus& status) const
{
    if (status.failed() || url.hasPort())
        return;
    urlText = url.normalizedURLStr(false);
    isProxied = false;
    // If the item isn't found, leafClassName keeps its old value although urlText and isProxied
    // are already set, so check the status first.
    if (const char* const leaf = LeafClassOf(url, classNameOrAny, status))
        leafClassName = leaf;
}

// -- Opening

static SmartPtr<dynamic::WSQEngine> MakeEngine(const URL& url, const std::string& className, JQStatus& status)
{
    if (status.failed() || url.hasPort())
        return nullptr;
    SmartPtr<dynamic::WSQEngine> engine(new dynamic::WSQEngine);
    return engine->init(&url, className.c_str(), status) ? engine : nullptr;
}

SmartPtr<dynamic::IObject> WSQFeaturePack::open(const URL* url, const std::string& className, const char*, JQStatus& status) const
{
    // The engine gets the address without its path, since its init reports any path; the item
    // itself is then opened with the full address.
    const SmartPtr<dynamic::WSQEngine> engine = MakeEngine(*url->withoutPath(), dynamic::wsqVariableEngineClassName, status);
    return engine ? engine->open(*url, className, status) : nullptr;
}

SmartPtr<dynamic::IEngine> WSQFeaturePack::openEngine(const URL* url, const std::string& classNameOrDefault, const char*, JQStatus& status) const
{
    if (url->pathKind() != URL::kNoPath && !status.failed())
        DBG_REPORT(kDWarnInternal, "Why are we opening an Engine with a non-empty path?" << url->normalizedURLStr(false).c_str());
    return MakeEngine(*url, classNameOrDefault.empty() ? dynamic::wsqVariableEngineClassName : classNameOrDefault, status).get();
}

}  // namespace fq::variable
