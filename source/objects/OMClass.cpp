#include "objects/OMClass.h"
#include "text/strings/StringUtils.h"

bool IsSameOMId(const TDROMId& a, const TDROMId& b)
{
    // For user-defined refnums a plain comparison would look the classes up, and end here again.
    return a && b && (a.IsUserDefinedDAZu() ? a.CompareWithoutTags(b) : a.Compare(b)) == 0;
}

OMNames::OMNames(const std::string& aName, const std::string& aLocalName, const std::string& aDataName, const std::string& extraText)
    : name(aName.empty() ? aDataName : aName),
      localName(aLocalName.empty() ? name : aLocalName),
      dataName(aDataName.empty() ? name : aDataName),
      extraText(extraText)
{
}

OMParent::OMParent(OMClass* parent, int32_t mark) : parent(parent), mark(mark)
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
    while (i < Count() && StdStringCompareNoCase(event->GetName(), At(i)->GetName()) >= 0)
        i++;
    return Insert(event, i);
}

OMClass::OMClass(bool noEvents)
    : m_parents(std::make_unique<OMRefList<OMParent*>>()), m_events(noEvents ? nullptr : std::make_unique<OMEventList>())
{
}

OMClass::~OMClass() = default;

MgErr OMClass::Init(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName)
{
    return CodeOf([&] {
        m_names = OMNames(name, localName, dataName);
        m_id = id;
    });
}

OMClass* OMClass::GetFirstParent() const
{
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
    OMEventList* const events = EventList();
    return event && events ? events->InsertSorted(event) : kArgErr;
}

OMEvent* OMClass::FindEvent(int32_t code) const
{
    const OMRefList<OMParent*>* const parents = ParentList();
    for (int32_t i = 0; i < CountOf(parents); i++) {
        const OMParent* const link = parents->At(i);
        if (link->mark || !link->parent)
            continue;
        if (OMEvent* event = link->parent->FindEvent(code))
            return event;
    }
    const OMEventList* const events = EventList();
    for (int32_t i = 0; i < CountOf<OMEvent*>(events); i++)
        if (events->At(i)->GetCode() == code)
            return events->At(i);
    return nullptr;
}

int32_t OMClass::Accept(Visitor* visitor)
{
    int32_t result = visitor->PreVisit(this);
    const OMRefList<OMParent*>* const parents = ParentList();
    for (int32_t i = CountOf(parents); result && i-- > 0;) {
        const OMParent* const link = parents->At(i);
        if (link && link->parent)
            result = link->parent->Accept(visitor);
    }
    visitor->PostVisit(this, result);
    return result;
}

bool OMClass::HasMarkedParent() const
{
    const OMRefList<OMParent*>* const parents = ParentList();
    for (int32_t i = 0; i < CountOf(parents); i++)
        if (parents->At(i)->mark & kOMImplements)
            return true;
    return false;
}
