/*
 * Handles the entries of a class library's file that stand for its member units and for the
 * control with its private data. InitLinkRef makes the reference from the library to the unit.
 * LoadAttribute takes in what the file says about a member, so that questions about its scope or
 * its accessor shape can be answered while the unit itself isn't loaded. Where the loaded unit or
 * the eldest API can tell, the answers come from there, and the saved values serve as the
 * fallback.
 */
#include "classes/api/MemberItems.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "units/OptionsToRead.h"
#include <cstring>

// Returns null if the item belongs to a library that isn't a class, so callers have to test the
// result.
UDClassLibrary* UDClassKQItem::GetClassLibrary() const
{
    JQLibrary* const library = OwningLibrary();
    return library->InheritsFrom(UDClassLibrary::kType) ? static_cast<UDClassLibrary*>(library) : nullptr;
}

template <class Ref> MgErr UDClassKQItem::MakeClassLinkRef(LoadState* load, const LinkIdentity& unit, UDClassLibToKQLinkRef::CreateOrLoad how)
{
    const MgErr err = MakeLinkRef<Ref>(load, unit);
    // MakeLinkRef can succeed without leaving a reference, and then there is nothing to announce.
    // The cast requires that Ref is derived from UDClassLibToKQLinkRef.
    return err || !GetLinkRef() ? err : static_cast<UDClassLibToKQLinkRef*>(GetLinkRef())->NewlyAdded(how);
}

MgErr MemberKQItem::InitLinkRef(LoadState* load, const LinkIdentity& unit, UDClassLibToKQLinkRef::CreateOrLoad how)
{
    return MakeClassLinkRef<UDClassLibToMemberKQLinkRef>(load, unit, how);
}

MgErr PrivateDataCtlItem::InitLinkRef(LoadState* load, const LinkIdentity& control)
{
    return MakeClassLinkRef<UDClassLibToPrivDataCtlLinkRef>(load, control, UDClassLibToKQLinkRef::kLoaded);
}

// -- What the library's file says about a member

// Stores the low bits if the output is narrower than the value.
template <class Number> static MgErr ReadNumber(const JqVariant& value, Number* out)
{
    int32_t read = 0;
    const MgErr err = value.GetI32(&read);
    // If the value can't be read, the output keeps what it had, which is the default after
    // StartAgain.
    if (!err)
        *out = Number(read);
    return err;
}

static MgErr ReadScope(const JqVariant& value, LibraryItem::Scope* scope)
{
    uint32_t read = 0;
    const MgErr err = value.GetUI32(&read);
    // The scope is in the low byte and the higher bits are dropped: 0x0102 gives scope 2.
    if (!err)
        *scope = LibraryItem::Scope(read & 0xFF);
    return err;
}

// Reads a flattened list of types. The first one is the connector pane.
MgErr MemberKQItem::ReadConnectorPane(const JqVariant& value)
{
    AutoDSHandle<UHandle> bytes;
    if (const MgErr err = value.GetContents(bytes.Slot(), GetUbyt1DTD()))
        return err;
    if (!bytes)
        return kCorruptErr;
    uint8_t* const block = *bytes.Get();
    int32_t count = 0;
    std::memcpy(&count, block, sizeof(count));
    std::memmove(block, block + sizeof(count), count);
    if (const MgErr err = DSSetHandleSize(bytes, count))
        return err;
    TMTypeList types;
    if (const MgErr err = UnFlattenTypeListHandle(OptionsToRead(OwningLibrary()->Identity(), OwningLibrary()->FileVersion()), bytes, &types, nullptr, false, nullptr))
        return err;
    const TDR type(types.GetTD(0));
    // Exactly one of the two facts gets the type: a function becomes the connector pane, and
    // another type goes to otherType while the pane is set to null.
    m_facts.connectorPane = type.IsFunction() ? type : TDR();
    if (!type.IsFunction())
        m_facts.otherType = type;
    // A null type means that the list had no usable first entry.
    return type ? kNoErr : kCorruptErr;
}

MgErr MemberKQItem::LoadAttribute(const std::string& name, const JqVariant& value)
{
    using Read = MgErr (*)(MemberKQItem*, const JqVariant&);
    // The lambdas capture nothing, so they convert to plain function pointers and the table can be
    // constexpr. A new entry also needs its default restored in StartAgain.
    static constexpr std::pair<const char*, Read> kAttributes[] = {
        {"FQ.ClassItem.IsStaticMethod", [](MemberKQItem* item, const JqVariant& v) { return ReadBool(v, &item->m_facts.isStatic); }},
        {"FQ.ClassItem.ConnectorPane", [](MemberKQItem* item, const JqVariant& v) { return item->ReadConnectorPane(v); }},
        {"FQ.ClassItem.Flags", [](MemberKQItem* item, const JqVariant& v) { return ReadNumber(v, &item->m_facts.persistFlags1); }},
        {"FQ.ClassItem.State", [](MemberKQItem* item, const JqVariant& v) { return ReadNumber(v, &item->m_facts.state); }},
        {"FQ.ClassItem.ExecutionSystem", [](MemberKQItem* item, const JqVariant& v) { return ReadNumber(v, &item->m_facts.prefExecSystem); }},
        {"FQ.ClassItem.Priority", [](MemberKQItem* item, const JqVariant& v) { return ReadNumber(v, &item->m_facts.priority); }},
        {"FQ.ClassItem.DefaultProbe", [](MemberKQItem* item, const JqVariant& v) { return ReadBool(v, &item->m_facts.defaultProbe); }},
        {"FQ.ClassItem.MethodScope", [](MemberKQItem* item, const JqVariant& v) { return ReadScope(v, &item->m_methodScope); }},
        {"FQ.ClassItem.MustOverride", [](MemberKQItem* item, const JqVariant& v) { return ReadBool(v, &item->m_mustOverride); }},
        {"FQ.ClassItem.MustCallParent", [](MemberKQItem* item, const JqVariant& v) { return ReadBool(v, &item->m_mustCallParent); }},
    };
    for (const auto& [key, read] : kAttributes)
        if (name == key)
            return CodeOf([&] { return read(this, value); });
    // Names that aren't in the table are left to the base class.
    return LinkKind::LoadAttribute(name, value);
}

// Resets what LoadAttribute can set. Otherwise an attribute that is absent when the item is read
// again would keep its value from the previous time.
void MemberKQItem::StartAgain()
{
    LinkKind::StartAgain();
    m_facts = MemberFacts();
    m_methodScope = kNoScope;
    m_mustOverride = m_mustCallParent = false;
}

LibraryItem::Scope MemberKQItem::GetMethodScope() const
{
    // A static method isn't dispatched, so no ancestor has a say in its scope.
    if (IsStaticMethod())
        return GetScope();
    UDClassAPILinkObj* const api = GetClassLibrary() ? GetClassLibrary()->APIs().FindClassAPI(kAPIMethod, GetSimpleName(), nullptr) : nullptr;
    UDClassAPILinkObj* const root = GetEldestAPI(api);
    // The scope is stored with the item in the library that first declared the method, and that
    // item is looked up by the identity of its unit. Example: if C overrides a method of B that
    // overrides one of A, the scope of A's item counts, whatever C's item says.
    const LibraryItem* const item = root && root->GetKQ() ? root->GetClassLibrary()->FindKQItem(root->GetKQ()->m_identity) : nullptr;
    // Without that item, for instance because the ancestor's unit isn't loaded, the scope saved in
    // this library's own file is used.
    return item ? item->GetScope() : m_methodScope;
}

// -- Accessors

template <class HasShape> static bool IsAccessor(OrNull<MemberKQItem*> member, const char* complaint, HasShape hasShape)
{
    // A null member is reported and counts as no accessor, so callers get false and no crash.
    if (!member) {
        DBG_REPORT(kDWarn, complaint);
        return false;
    }
    Gexon* const unit = member->GetLoadedKQ();
    // The loaded unit's pane is preferred because it is the current one. The saved pane allows an
    // answer without loading the unit, and it is null if the file gave none.
    return hasShape(unit ? unit->GetCPTM() : member->Facts().connectorPane);
}

bool IsReadKQ(MemberKQItem* member) { return IsAccessor(member, "Shouldn't pass NULL to IsReadKQ", IsReadAccessorShape); }
bool IsWriteKQ(MemberKQItem* member) { return IsAccessor(member, "Shouldn't pass NULL to IsWriteKQ", IsWriteAccessorShape); }
