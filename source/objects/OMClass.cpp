/*
 * Links classes to their parents by counted references, and searches or walks the resulting graph.
 * One mutex, made on first use, guards the lists of parents and events. FindEvent holds it for the
 * whole search and asks the parents before the class itself. Accept instead copies a class's links
 * under the lock and releases it before going on to the parents.
 */
#include "objects/OMClass.h"
#include "text/strings/StringUtils.h"

// Returns the mutex. After the first call this is a single load, because types are compared all the time.
ThMutex GetOMClassesMutex()
{
    static constinit std::atomic<ThMutex> known = nullptr;
    if (const ThMutex mutex = known.load(std::memory_order_relaxed))
        return mutex;
    // Threads that arrive together wait here until one has made the mutex. If that throws, the
    // next call tries again.
    static const ThMutex mutex = [] {
        ThMutex made;
        OrThrow(ThMutexCreate(&made, "OMClasses"));
        return made;
    }();
    known = mutex;
    return mutex;
}

bool IsSameOMId(const TDROMId& idOrNone, const TDROMId& otherOrNone)
{
    // Compares user-defined refnums without their tags: the plain comparison would look up the classes, and call this function again.
    return idOrNone && otherOrNone && (idOrNone.IsUserDefinedDAZu() ? idOrNone.CompareWithoutTags(otherOrNone) : idOrNone.Compare(otherOrNone)) == 0;
}

// The initializers run in the order of the fields, so name must stay declared first: the other two
// fall back on it. With only a data name "Ring", all three become "Ring".
OMNames::OMNames(const std::string& aName, const std::string& aLocalName, const std::string& aDataName, const std::string& extraText)
    : name(aName.empty() ? aDataName : aName),
      localName(aLocalName.empty() ? name : aLocalName),
      dataName(aDataName.empty() ? name : aDataName),
      extraText(extraText)
{
}

OMParent::OMParent(OrNull<OMClass*> parent, OMParentMark mark) : parent(parent), mark(mark)
{
    if (parent)
        parent->AddRef();
}

OMParent::~OMParent()
{
    if (parent)
        parent->Release();
}

MgErr OMEventList::InsertSorted(OMEvent* event)
{
    int32_t i = 0;
    // Going past equal names keeps them in order of insertion: "Open" added to "Close", "open"
    // goes to index 2.
    while (i < Count() && StdStringCompareNoCase(event->GetName(), At(i)->GetName()) >= 0)
        i++;
    return Insert(event, i);
}

OMClass::OMClass(bool noEvents)
    : m_parents(std::make_unique<OMRefList<OMParent*>>()), m_events(noEvents ? nullptr : std::make_unique<OMEventList>())
{
}

OMClass::~OMClass() = default;

MgErr OMClass::Init(const TDROMId& id, const std::string& nameOrNone, const std::string& localNameOrNone, const std::string& dataNameOrNone)
{
    // The new names are built before anything is assigned, so if memory runs out there, the old
    // names and id stay.
    return CodeOf([&] {
        m_names = OMNames(nameOrNone, localNameOrNone, dataNameOrNone);
        m_id = id;
    });
}

OMClass* OMClass::GetFirstParent() const
{
    const ThMutexHolder lock(GetOMClassesMutex());
    const OMRefList<OMParent*>* const parents = ParentList();
    return CountOf(parents) ? parents->At(0)->parent : nullptr;
}

OMClass* OMClass::LowestVisibleAncestor() const
{
    OMClass* const parent = GetFirstParent();
    return !parent || parent->IsClassVisible() ? parent : parent->LowestVisibleAncestor();
}

MgErr OMClass::AddEvent(OMEvent* event)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    OMEventList* const events = EventList();
    return event && events ? events->InsertSorted(event) : kArgErr;
}

OMEvent* OMClass::FindEvent(int32_t eventCode) const
{
    // Must come before the search object is made: the search counter and the marks in the classes
    // are plain integers, which two searches at once would spoil.
    const ThMutexHolder lock(GetOMClassesMutex());
    return FindEvent(eventCode, OMAncestorSearch());
}

OMEvent* OMClass::FindEvent(int32_t eventCode, const OMAncestorSearch& search) const
{
    // If two parents share an ancestor, the second path ends here. Nothing is missed, because an
    // event found on the first path would have ended the search.
    if (!search.Enters(*this))
        return nullptr;
    const OMRefList<OMParent*>* const parents = ParentList();
    for (int32_t i = 0; i < CountOf(parents); i++) {
        const OMParent* const link = parents->At(i);
        if (link->mark || !link->parent)
            continue;
        if (OMEvent* event = link->parent->FindEvent(eventCode, search))
            return event;
    }
    // Reached only if no parent had the event, so an inherited event wins over an own one with the
    // same code.
    const OMEventList* const events = EventList();
    for (int32_t i = 0; i < CountOf<OMEvent*>(events); i++)
        if (events->At(i)->GetCode() == eventCode)
            return events->At(i);
    return nullptr;
}

// Copies the parents, so that visitors are called without the lock: they may take long, and call libraries.
static std::vector<CountedPtr<OMParent>> ParentsOf(const OMClass& cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    const OMRefList<OMParent*>* const list = cls.ParentList();
    std::vector<CountedPtr<OMParent>> parents(CountOf(list));
    for (size_t i = 0; i < parents.size(); i++)
        parents[i] = list->At(int32_t(i));
    return parents;
}

int32_t OMClass::Accept(Visitor* visitor)
{
    int32_t result = visitor->PreVisit(this);
    // The counted links keep the parents alive while the visitor runs. Unlike FindEvent, this also
    // follows marked links, and visits a shared ancestor once for each path.
    const std::vector<CountedPtr<OMParent>> parents = result ? ParentsOf(*this) : std::vector<CountedPtr<OMParent>>();
    for (auto link = parents.rbegin(); result && link != parents.rend(); ++link)
        if ((*link)->parent)
            result = (*link)->parent->Accept(visitor);
    visitor->PostVisit(this, result);
    return result;
}

bool OMClass::HasMarkedParent() const
{
    const ThMutexHolder lock(GetOMClassesMutex());
    const OMRefList<OMParent*>* const parents = ParentList();
    for (int32_t i = 0; i < CountOf(parents); i++)
        if (parents->At(i)->mark & kOMImplements)
            return true;
    return false;
}
