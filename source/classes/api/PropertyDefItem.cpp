/*
 * Keeps the properties of a class: folders whose member units read and write a value. A change to
 * a folder's names, flags or children goes to the library's PropertyDefChanged, which refreshes
 * the class's APIs for the accessors and, if asked, tells those that refer to them. A folder has
 * to be registered with AddPropertyDef first, as PropertyDefChanged does little for one it doesn't
 * know. While a member is being added, m_isAdding holds this work back.
 */
#include "classes/api/PropertyDefItem.h"
#include "classes/api/MemberItems.h"
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/library/UDClassLibrary.h"
#include "core/DebugStream.h"
#include "linker/graph/LoadState.h"
#include <algorithm>

PropertyDefItem::PropertyDefItem(UDClassLibrary* library, const std::string& name, const _GUID& guid)
    : LibraryFolder(library, name, guid), m_library(library), m_longName(name), m_shortName(name)
{
}

// -- Names

MgErr PropertyDefItem::SetLongName(const std::string& name)
{
    if (name == m_longName)
        return kNoErr;
    // A long name that is already taken in the library is refused with kArgErr. Short names aren't
    // tested in this way.
    if (m_library->FindPropertyDefByName(name))
        return kArgErr;
    m_longName = name;
    (void)m_library->PropertyDefChanged(this, true);
    return kNoErr;
}

void PropertyDefItem::SetShortName(const std::string& name)
{
    if (name == m_shortName)
        return;
    m_shortName = name;
    (void)m_library->PropertyDefChanged(this, true);
}

// Names that were equal to the folder's name change with it.
void PropertyDefItem::Rename(const std::string& name)
{
    // Copied before the base class changes it. If folder A has short name A and long name B,
    // renaming it to C gives short name C and leaves B alone.
    const std::string oldName = GetSimpleName();
    LibraryFolder::Rename(name);
    (void)TellAccessorAPIs();
    if (m_shortName == oldName)
        SetShortName(name);
    if (m_longName == oldName)
        (void)SetLongName(name);  // fails if another property has this name
}

// -- What the library's file says about a property

MgErr PropertyDefItem::ReadFlag(const JqVariant& value, bool* flagInOut, bool notifyAPIs)
{
    int32_t read = 0;
    const MgErr err = value.GetBool(&read);
    // A value that can't be read leaves the flag as it was, and an equal one causes no
    // notification.
    if (!err && *flagInOut != bool(read)) {
        *flagInOut = read;
        (void)m_library->PropertyDefChanged(this, notifyAPIs);
    }
    return err;
}

MgErr PropertyDefItem::LoadAttribute(const std::string& name, const JqVariant& value)
{
    MgErr err = kNoErr;
    if (name == "FQ.ClassItem.Deprecated")
        return ReadFlag(value, &m_isDeprecated, false);
    if (name == "FQ.ClassItem.RerunWithDefaultValue")
        return ReadFlag(value, &m_rerunsWithDefaultValue, true);
    // Names from the file are stored directly, without the setters' test for duplicates or their
    // notification. ContentsRead tells the library later.
    if (name == "FQ.ClassItem.Property.LongName")
        m_longName = TextOf(value, &err);
    else if (name == "FQ.ClassItem.Property.ShortName")
        m_shortName = TextOf(value, &err);
    else
        err = LibraryFolder::LoadAttribute(name, value);
    return err;
}

MgErr PropertyDefItem::ContentsRead(LoadState*)
{
    // The contents may be read again for a folder that is already registered, which mustn't be
    // listed twice.
    const auto& known = m_library->PropertyDefs();
    const bool isKnown = std::find(known.begin(), known.end(), this) != known.end();
    return isKnown ? m_library->PropertyDefChanged(this, false) : m_library->AddPropertyDef(this);
}

// -- Accessors of a property

bool PropertyDefItem::RecomputeAccessors()
{
    if (m_isAdding)
        return false;
    const std::pair before(m_readAccessor, m_writeAccessor);
    m_readAccessor = m_writeAccessor = nullptr;
    for (const auto& child : Children()) {
        if (!child->InheritsFrom(MemberKQItem::kType))
            continue;
        auto* const member = static_cast<MemberKQItem*>(child.get());
        if (!m_readAccessor && IsReadKQ(member))
            m_readAccessor = member;
        else if (!m_writeAccessor && IsWriteKQ(member))
            m_writeAccessor = member;
    }
    return before != std::pair(m_readAccessor, m_writeAccessor);
}

MgErr PropertyDefItem::AddByIdentity(LoadState* load, const LinkIdentity& identity, QuadChar type, const _GUID& guid, bool reload,
                                     OrNull<IjqProjectDataItem*> data, OrNull<ReadLibLinkInfoRec*> rec)
{
    if (type != MemberKQItem::kType)
        DBG_REPORT(kDWarn, "Property Defs cannot have anything other than member KQs.");
    // While this is set, AddChildInOrder does no more than the base class does. The accessors are
    // worked out once, after the member has been added; the APIs are refreshed even if adding
    // failed.
    m_isAdding = true;
    const MgErr err = LibraryFolder::AddByIdentity(load, identity, type, guid, reload, data, rec);
    m_isAdding = false;
    if (!err)
        (void)RecomputeAccessors();
    (void)m_library->APIs().RefreshClassAPIs(load);
    return err;
}

void PropertyDefItem::AddChildInOrder(std::unique_ptr<LibraryItem> item, OrNull<const LibraryItem*> after, bool append)
{
    LibraryFolder::AddChildInOrder(std::move(item), after, append);
    if (m_isAdding)
        return;
    (void)RecomputeAccessors();
    (void)m_library->PropertyDefChanged(this, true);
}

std::unique_ptr<LibraryItem> PropertyDefItem::TakeChild(const LibraryItem* item)
{
    // The child must have left the folder before the accessors are recomputed, or it could be
    // chosen again. Null means that nothing was taken out, so nobody is told.
    std::unique_ptr<LibraryItem> taken = LibraryFolder::TakeChild(item);
    if (taken) {
        (void)RecomputeAccessors();
        (void)m_library->PropertyDefChanged(this, true);
    }
    return taken;
}

MgErr PropertyDefItem::Delete(bool loadIfMissing)
{
    // Leaves the list first, so that PropertyDefChanged only tests the library's state and returns
    // before it refreshes any accessor API.
    m_library->RemovePropertyDef(this);
    if (!m_library->HasClassFlags(kClassDodgedRemoval))
        (void)m_library->PropertyDefChanged(this, false);
    return LibraryFolder::Delete(loadIfMissing);
}

// -- The APIs of the class for reading and writing a property

static MgErr TellAccessorAPI(UDClassLibrary* library, OrNull<const MemberKQItem*> accessor, InvokeUsage staticUsage, InvokeUsage dispatchedUsage)
{
    if (!accessor)
        return kNoErr;
    MgErr err = kNoErr;
    UDClassAPILinkObj* const api = library->APIs().FindClassAPI(accessor->IsStaticMethod() ? staticUsage : dispatchedUsage, accessor->GetSimpleName(), &err);
    // An API that isn't found, without an error, has no refers to tell and counts as success.
    if (api)
        (void)api->TellRefersIChanged();
    return err;
}

MgErr PropertyDefItem::TellAccessorAPIs()
{
    const MgErr err = TellAccessorAPI(m_library, m_readAccessor, kAPIStaticRead, kAPIDispatchedRead);
    return err ? err : TellAccessorAPI(m_library, m_writeAccessor, kAPIStaticWrite, kAPIDispatchedWrite);
}

MgErr UDClassLibrary::AddPropertyDef(PropertyDefItem* folder)
{
    // The folder isn't in m_propertyDefs yet, so the calls to PropertyDefChanged made by these
    // setters stop early. The full update follows once it is listed.
    if (folder->LongName().empty())
        (void)folder->SetLongName(folder->GetSimpleName());  // fails if another folder has this name
    if (folder->ShortName().empty())
        folder->SetShortName(folder->GetSimpleName());
    const MgErr err = CodeOf([&] { m_propertyDefs.push_back(folder); });
    return err ? err : PropertyDefChanged(folder, false);
}

void UDClassLibrary::RemovePropertyDef(PropertyDefItem* folder) { std::erase(m_propertyDefs, folder); }

MgErr UDClassLibrary::PropertyDefChanged(PropertyDefItem* folder, bool notifyAPIs)
{
    (void)TestIfSelfChangedGoodBadState();
    if (folder->GetClassLibrary() != this)
        DBG_REPORT(kDWarn, "Property's class library is not this or this doesn't think it owns this property.");
    if (std::find(m_propertyDefs.begin(), m_propertyDefs.end(), folder) == m_propertyDefs.end())
        return kNoErr;
    // A property may have just one accessor, or none. An error for the read accessor ends the loop
    // before the write accessor's turn, and then no refers are told.
    for (const MemberKQItem* const accessor : {folder->GetReadAccessor(), folder->GetWriteAccessor()}) {
        if (!accessor)
            continue;
        ScopedLoadState load(accessor->GetIdentity(), LoadStateFlags::kNone, true, 0, gLoadState);
        if (const MgErr err = m_apis.RefreshClassAPIs(load.Get()))
            return err;
    }
    return notifyAPIs ? folder->TellAccessorAPIs() : kNoErr;
}
