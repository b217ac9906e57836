/*
 * Walks the tree below an open container and delivers the addresses of the matching objects,
 * either as texts or as the refnums under which they are open. Both entry functions look up the
 * container, describe the wanted objects in a Filter, run one DescendantSearch and convert its
 * list. The property getters at the end deliver addresses of related objects, and one of them uses
 * the same search. Errors gather in a JQStatus that is passed along, and addresses found before a
 * failure are still delivered.
 */
#include "variables/objects/Search.h"
#include "context/JQContext.h"
#include "core/memory/AutoDeletor.h"
#include "objects/RefObject.h"
#include "services/strings/RegularExpressions.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/TypeAt.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "variables/Listing.h"
#include "variables/addresses/URL.h"
#include "variables/objects/CallbackStatus.h"
#include "variables/objects/PropertyTables.h"
#include "variables/objects/VariableClasses.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

// AddressOf returns a reference, so it needs a lasting string for a null URL. A reference to a
// temporary would dangle.
static constinit const std::string kNoAddress;
static const std::string& AddressOf(OrNull<const URL*> url) { return url ? url->explicitURLStr() : kNoAddress; }

// Also stores the texts after a failure: they are what was found before it.
static void GiveTexts(const std::vector<std::string>& texts, void* value, JQStatus& status)
{
    auto* const array = static_cast<LStrArrayHandle*>(value);
    MgErr err = LStrArrayResize(array, int32_t(texts.size()));
    // Stops at the first text that can't be stored. The array keeps its full length then.
    for (size_t i = 0; !err && i < texts.size(); i++)
        err = ConvertStdStringToLStr(texts[i], &(**array)->elements[i]);
    status.merge(err, true);
}

// -- Descendants

namespace {

constexpr int32_t kMaxLevels = 200;  // the search is recursive, and a peer may report any number of levels

class DescendantSearch {
public:
    // Only the class is required.
    struct Filter {
        std::string className;
        LStrHandle pattern = nullptr;
        const VariableAccessOptions* rights = nullptr;
        TDR type = {};
    };
    DescendantSearch(const Filter& filter, JQStatus& status) : m_filter(filter), m_pattern(filter.pattern, true), m_status(status) {}

    // Returns the descendants' addresses. Each address comes before those below it.
    std::vector<std::string> FindDescendantsOfClass(IObject& root)
    {
        const IContainer* const container = std::as_const(root).asContainer(m_status);
        if (!container) {
            m_status.raise(kArgErr);
            return {};
        }
        // Must be measured on the same form of address that CollectDescendants passes to
        // MatchesPattern, since the pattern filter cuts off this many characters. Without a URL
        // the length is 0 and the pattern sees whole addresses.
        m_rootLength = AddressOf(container->url(m_status)).size();
        m_status.guard([&] { CollectDescendants(*container); });
        // A member isn't moved implicitly, so without std::move the list would be copied. The
        // search is used up afterwards.
        return std::move(m_found);
    }

private:
    void CollectDescendants(const IContainer& container, int32_t level = 0);
    bool IsOfClass(const std::string& className)
    {
        if (className != m_lastClass) {  // most objects have the class of the one before
            // The answer is stored before the name. If the call threw in the opposite order, the
            // new name would be paired with the old answer.
            m_lastIsWanted = ClassNameIsKindOf(className, m_filter.className);
            m_lastClass = className;
        }
        return m_lastIsWanted;
    }
    // With a container address of 20 characters and a child address of 26, the pattern sees the
    // last 6. The minimum is needed because substr throws if the start lies beyond the end, as it
    // would for an empty address.
    bool MatchesPattern(std::string_view address) { return m_pattern.Matches(address.substr(std::min(m_rootLength, address.size()))); }
    bool HasType(const IObject& child);
    bool HasRights(const IObject& child);

    // Held by reference, so the filter must outlive the search. The callers keep it in a local
    // variable.
    const Filter& m_filter;
    RegExpFilter m_pattern;
    JQStatus& m_status;
    std::string m_lastClass;
    bool m_lastIsWanted = false;
    size_t m_rootLength = 0;
    // A member and not a local of CollectDescendants, so that the address sizes from all levels go
    // into one object.
    ListedItems m_listed;
    std::vector<std::string> m_found;
};

// True if the variable has the wanted type. A variable that was never written has no type yet. After a failure no other object is asked.
bool DescendantSearch::HasType(const IObject& child)
{
    if (!m_filter.type)
        return true;
    // Once a type is wanted, objects that aren't variables never match.
    if (m_status.failed() || !child.asVariable(m_status))
        return false;
    // A status of its own, because a variable without a value is an ordinary mismatch and mustn't
    // fail the whole search. Other codes are merged into the search's status below.
    JQStatus attempt;
    const TDR type = child.getActualTDR(attempt);
    if (attempt.code() == kNoValueYetErr)
        return false;
    m_status.merge(attempt.code(), attempt.failed());
    // CmpTD returns 0 for equal types.
    return !attempt.failed() && !type.CmpTD(m_filter.type, 0);
}

bool DescendantSearch::HasRights(const IObject& child)
{
    if (!m_filter.rights || (!m_filter.rights->read && !m_filter.rights->write))
        return true;
    const uint32_t allowed = child.getAllowedAccess(m_status);
    // A granted right counts as 1 and a missing one as 2. Thus read = 1 and write = 2 finds
    // objects that can be read but not written, and read = 0 accepts either case.
    const auto fits = [=](uint8_t wanted, uint32_t right) { return wanted == 0 || wanted == (allowed & right ? 1 : 2); };
    return !m_status.failed() && fits(m_filter.rights->read, IObject::kReadAccess) && fits(m_filter.rights->write, IObject::kWriteAccess);
}

void DescendantSearch::CollectDescendants(const IContainer& container, int32_t level)
{
    // The container's own children are level 0, so levels 0 to 199 are listed and the next one
    // fails the search.
    if (level == kMaxLevels)
        return m_status.raise(kBrowseFailedErr);
    std::vector<SmartPtr<IObject>> children;
    // The class goes along with the request, but each child is still tested below, and a child of
    // another class is still searched for descendants.
    container.children(&children, m_filter.className, m_status);
    for (const SmartPtr<IObject>& child : children)
        if (const URL* const url = child->url(m_status))
            m_listed.Add(url->text().size(), 0, m_status);
    for (const SmartPtr<IObject>& child : children) {
        if (IsOfClass(child->omClassName(m_status))) {
            const std::string& address = AddressOf(child->url(m_status));
            // The text comparison comes first, as the other two tests may have to query the
            // object. Adding the address before descending puts it ahead of those below it.
            if (MatchesPattern(address) && HasType(*child) && HasRights(*child))
                m_found.push_back(address);
        }
        // The pointer below is a raw one, so whatever object containerBelow hands back through
        // made must be held until the recursion returns.
        SmartPtr<IObject> made;
        // After a failure no further level is entered, which ends the recursion on every level
        // above too.
        const IContainer* const below = m_status.failed() ? nullptr : child->containerBelow(&made, m_status);
        if (below)
            CollectDescendants(*below, level + 1);
    }
}

}  // namespace

MgErr fq_variable_dynamic_FindDescendants(uint32_t containerRef, LStrArrayHandle* addresses, const LStrHandle* classNameOrDefault)
{
    return StatusOf([&](JQStatus& status) {
        const auto root = FindObject(containerRef, kArgErr, status);
        if (!root)
            return;
        const std::string name = StdStringFromLStr(*classNameOrDefault);
        const DescendantSearch::Filter filter{.className = name.empty() ? variableClassName : name};
        // Checked here although the search checks it too: the search would return an empty list,
        // and GiveTexts would replace the caller's list with it.
        if (!root->asContainer(status))
            return status.raise(kArgErr);
        GiveTexts(DescendantSearch(filter, status).FindDescendantsOfClass(*root), addresses, status);
    });
}

// -- For compiled code

// Stores a refnum for each address, or 0 if no program has opened the object by that address.
static void GiveRefnums(const std::vector<std::string>& addresses, uint8_t*** refnums, JQStatus& status)
{
    DataPtr array(refnums, TDRArray(1, GetVariableObjectRefTD()));
    const MgErr err = array.SetNumElts(int32_t(addresses.size()));
    status.merge(err, true);
    // An empty array has no first element to point to.
    if (err || addresses.empty())
        return;
    auto* refnum = static_cast<RefObject**>(array.Begin().GetData());
    for (const std::string& address : addresses) {
        const AutoDSHandle<LStrHandle> name(NewLStrFromStdString(address));
        *refnum = nullptr;
        (void)RefObjFindNoCreate(name ? *name.Get() : nullptr, refnum++, GetVariableObjectRefTD(), gMyComputerJQContext);
    }
}

MgErr SharedVariableDynamicSearchCallback(const uint32_t* containerRef, const void*, OrNull<const DSTM*> typeMap, uint32_t typeIndexOrAny,
                                          OrNull<LStrHandle> pattern, uint32_t refnumTypeIndex, OrNull<const VariableAccessOptions*> rights,
                                          uint8_t*** refnums)
{
    return StatusOf([&](JQStatus& status) {
        const auto root = FindObject(*containerRef, kBadObjRefErr, status);
        if (!root)
            return;
        if (!root->asContainer(status))
            return status.raise(kArgErr);
        // A refnum type without a class name falls back to variableObjectClassName, whereas the
        // function above falls back to variableClassName.
        const char* const className = TDRUDRefnum(TypeAt(typeMap, int32_t(refnumTypeIndex))).GetUserDefinedDAZu().GetIOClassName();
        const DescendantSearch::Filter filter{className && *className ? className : variableObjectClassName, pattern, rights,
                                              typeIndexOrAny ? TypeAt(typeMap, int32_t(typeIndexOrAny)) : TDR()};
        GiveRefnums(DescendantSearch(filter, status).FindDescendantsOfClass(*root), refnums, status);
    });
}

// -- Properties

namespace fq::variable::dynamic::getters {

void GetParent(IObject& object, void* value, JQStatus& status)
{
    const SmartPtr<IObject> parent = object.parent(status);
    // An object without a parent isn't an error and gives an empty text. After a failure the
    // caller's text stays as it is.
    if (!status.failed())
        GiveAddress(parent ? parent->url(status) : nullptr, value);
}

void GetEngine(IObject& object, void* value, JQStatus& status)
{
    const URL* const url = object.url(status);
    // The engine isn't asked. Its address is the object's own, reduced to scheme and host.
    const std::unique_ptr<URL> engine = url ? buildURL(url->schemeText(), url->hostText(), {}, {}, status) : nullptr;
    if (engine)
        GiveAddress(engine.get(), value);
}

void GetRoot(IEngine& engine, void* value, JQStatus& status) { GiveAddress(engine.url(status), value); }

template <class Objects> static void GiveAddresses(const Objects& objects, void* value, JQStatus& status)
{
    std::vector<std::string> addresses;
    // An object without a URL adds an empty text, so the list has one entry for each object.
    for (const auto& object : objects)
        addresses.push_back(AddressOf(object->url(status)));
    GiveTexts(addresses, value, status);
}

void GetChildren(IObject& object, void* value, JQStatus& status)
{
    const IContainer* const container = std::as_const(object).asContainer(status);
    if (!container)
        return status.raise(kArgErr);
    std::vector<SmartPtr<IObject>> children;
    container->children(&children, "", status);
    GiveAddresses(children, value, status);
}

void GetRemoteEngines(IEngine& engine, void* value, JQStatus& status)
{
    std::vector<SmartPtr<IEngine>> engines;
    engine.remoteEngines(&engines, status);
    GiveAddresses(engines, value, status);
}

void GetAllVariableDescendents(IObject& object, void* value, JQStatus& status)
{
    if (!std::as_const(object).asContainer(status))
        return status.raise(kArgErr);  // the caller's list stays as it is
    const DescendantSearch::Filter filter{.className = variableClassName};
    GiveTexts(DescendantSearch(filter, status).FindDescendantsOfClass(object), value, status);
}

}  // namespace fq::variable::dynamic::getters
