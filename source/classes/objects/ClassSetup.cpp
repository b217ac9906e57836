// Sets up the types and names of classes.
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassTypes.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/TagDataTable.h"
#include "types/kinds/texts/TDString.h"
#include "units/Gexon.h"
#include "units/KQHealth.h"
#include "units/OptionsToRead.h"

// Set only when InitAsUltimateBaseClass has succeeded, so a failed attempt can be repeated.
bool gUltimateBaseAlreadyInitialized;

// Stands in as the identity of a class made without one, until its setup assigns the real
// identity.
static LinkIdentity NoName() { return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("NoName"), gMyComputerJQContext, nullptr); }

OMUDClass::OMUDClass() : m_identity(NoName()) {}
OMUDClass::OMUDClass(const LinkIdentity& identity) : m_identity(identity) {}
OMUDClass::OMUDClass(UDClassLibrary* library) : m_library(library), m_identity(library->Identity()) {}

OMUDClass::~OMUDClass()
{
    (void)m_defaultDefault.DeflateClassDefault();
    // The parent's list holds plain pointers, and UpdateHasDefinedData follows them, so the class
    // must leave the list before it is gone. The default value is released before the lock is
    // taken.
    const ThMutexHolder lock(GetOMClassesMutex());
    if (m_parent)
        std::erase(m_parent->m_children, this);
}

// -- The private data

TDRCluster MakeFlatDataOneLvlTDR()
{
    TDWCluster level("mOneLvlTDR");
    level << TDWString("flatData");
    return TDRCluster(level);
}

static bool HasData(const TDR& type) { return type.DefinedType(1); }

// The caller owns the returned value. Null can mean that the control has no tags, that this tag is
// missing, or that reading it failed.
std::unique_ptr<JqVariant> GetControlTag(const Gexon* control, const char* name)
{
    JqVariant* value = nullptr;
    const MgErr err = control->m_tagData ? control->m_tagData->Get(name, nullptr, nullptr, &value) : kNotFoundErr;
    return std::unique_ptr<JqVariant>(err ? nullptr : value);
}

MgErr OMUDClass::SetupControlKQ()
{
    if (!m_control) {
        if (!m_isPlaceholder)
            DBG_REPORT(kDWarn, "This function should not be called before mCtrlKQ is established.");
        // A placeholder can do without a control, but a class made from a library can't.
        return m_isPlaceholder ? kNoErr : kFailureErr;
    }
    if (m_control->m_persistFlags1 & kKQPaneEdited)
        DBG_REPORT(kDWarn, "Shouldn't have ctlEdtChgMask set on [" << m_control->m_identity << "] in OMUDClass::SetupControlKQ.");
    // The comparison is with the whole mask, so a control that has only some of the bits is
    // rejected, too.
    if ((m_control->m_persistFlags1 & kKQAnyTypedef) != kKQAnyTypedef) {
        DBG_REPORT(kDWarn, "The .ctl for a udClass should have the strict typedef bits set. " << m_control->m_identity << " does not have these set.");
        return kCorruptErr;
    }
    (void)SetOrClearBadKQLibrary(m_control, true, nullptr, nullptr);
    return kNoErr;
}

// The type of the private data is stored in a tag of the control if the class comes from a build. Otherwise it is the control's own type.
MgErr OMUDClass::ReadOneLvlType(TDR* type)
{
    constexpr uint32_t kTagVersion = 0x10008000;
    MgErr err = kNoErr;
    const auto stored = GetControlTag(m_control, "JQClassPrivateDataTypeDesc");
    const std::string tag = stored ? TextOf(*stored, &err) : "";
    // An unreadable tag is treated like a missing one: its error is dropped and the control's own
    // type is used. If that isn't a cluster, a new cluster takes its place, so this branch always
    // succeeds.
    if (err || tag.empty()) {
        *type = m_control->GetCPTM().IsClust() ? m_control->GetCPTM() : TDR(TDRCluster(TDWCluster(nullptr)));
        return kNoErr;
    }
    m_control->m_flags4 |= kKQDataInTags;
    MemInputBuf input(tag.data(), tag.size());
    JQDataOptions options = OptionsToRead(m_control->m_identity, kTagVersion);
    JQDataReader reader(&options, &input, GetNonSwappingEndianizer(), 0);
    *type = reader.ReadTD();
    // The type has been assigned even if reading failed, so callers must check the error before
    // they use it.
    return reader.GetError();
}

MgErr OMUDClass::TakeTypes(const TDR& oneLevel, const TDR& allLevels)
{
    // Both members are overwritten before the check. After kArgErr the class holds at least one
    // invalid type and its setup must not go on.
    m_oneLvlTDR = TDRCluster(oneLevel);
    m_allLvlTDR = TDRCluster(allLevels);
    for (const auto& [type, name] : {std::pair<const TDR&, const char*>(m_oneLvlTDR, "mOneLvlTDR"), {m_allLvlTDR, "mAllLvlTDR"}})
        if (!type.IsValid()) {
            DBG_REPORT(kDWarn, "UDClass subTD " << name << " must be cluster for " << m_identity);
            return kArgErr;
        }
    return kNoErr;
}

// Builds the class's own level and the cluster of all levels, which has one element for each class
// in the line that has data. The parent must have its types already.
MgErr OMUDClass::SetupTDs(OMUDClass* parent)
{
    TDR read;
    if (const MgErr err = ReadOneLvlType(&read))
        return err;
    TDWCluster level(read);
    if (!level.IsValid()) {
        DBG_REPORT(kDWarn, "UDClass subTD ctlConPane (loaded from .ctl) must be cluster for " << m_identity);
        return kArgErr;
    }
    MgErr err = level.SetName(m_identity.FileName());
    if (!err && level.IsTypedef())
        err = level.ClearTypedef();
    if (err)
        return err;
    const TDR own = level.CheckIn();
    const TDRCluster above = parent->GetAllLvlTDR();
    // This also replaces kNotKnownYet, which UpdateHasDefinedData takes as a sign that the types
    // aren't built.
    m_levelIndex = kNoLevel;
    TDWCluster all = HasData(above) ? TDWCluster(above) : TDWCluster(nullptr);
    if (HasData(own)) {
        // The own level goes after the inherited ones, so its index is the number of elements
        // above. With two levels above, they are elements 0 and 1, and this class gets index 2. A
        // class without data keeps kNoLevel, and its cluster has just the inherited levels.
        m_levelIndex = HasData(above) ? above.GetNumElts() : 0;
        all << own;
    }
    err = TakeTypes(own, all.CheckIn());
    if (!err)
        UpdateHasDefinedData(parent);
    return err;
}

void OMUDClass::UpdateHasDefinedData(OrNull<const OMUDClass*> parent)
{
    const bool isBuilt = !m_isPlaceholder && m_levelIndex != kNotKnownYet && m_control;
    // A cluster without elements counts as defined, so a class with empty private data doesn't cut
    // its children off from the base class.
    const bool hasData = isBuilt && m_oneLvlTDR.IsValid() && (m_oneLvlTDR.GetNumElts() == 0 || HasData(m_oneLvlTDR));
    // The value 1 starts at the ultimate base class and is copied from parent to child. A
    // placeholder or a class without a control gets 0, and a child set up below it takes over that
    // 0.
    m_definedType = hasData && parent ? parent->m_definedType : 0;
    // The children are visited only if the flag has flipped, which also ends the recursion early.
    if (hasData == std::exchange(m_hasDefinedData, hasData))
        return;
    for (OMUDClass* const child : m_children)
        child->UpdateHasDefinedData(this);
}

int32_t OMUDClass::OneLvlDataOfst(OrNull<ITargetPlatformAlignment*> target) const
{
    // The offset is that of the class's own element within the cluster of all levels, for the
    // alignment of the given target.
    if (m_levelIndex != kNoLevel)
        return m_allLvlTDR.GetEltOffset(m_levelIndex, target);
    DBG_REPORT(kDWarn, "Should not call OneLvlDataOfst if OneLvlTDR returns zero elt cluster type.");
    return 0;
}

TDRCluster OMUDClass::OneLvlTDRIfNeeded(const TDR& type)
{
    if (!type.IsUDClassInst()) {
        if (!type.IsClust())
            DBG_REPORT(kDAbort, "Nothing but UDClass and Cluster should be coming through this function. Use GetClusterForClustUDClassOrMeasData.");
        return TDRCluster(type);
    }
    OMUDClass* cls = nullptr;
    // If the class can't be found, its data is described in the same form as a placeholder's: a
    // cluster with one string.
    if (AddOrGetClass(type, nullptr, &cls, kFindClass))
        return MakeFlatDataOneLvlTDR();
    const FoundClass held(cls);
    return cls->GetOneLvlTDR();
}

// -- Names

static std::string TextOfPStr(ConstPStr text) { return std::string(reinterpret_cast<const char*>(text + 1), text[0]); }

MgErr OMUDClass::SetupClassIdentity()
{
    // Holds a Pascal string: one length byte and up to 255 characters.
    uint8_t nested[256];
    if (const MgErr err = QualifiedNameToPStrHack(m_identity.GetName(), nested))
        return err;
    m_instanceType = TDRUDClassInst(0, m_identity.GetContext(), nested, nullptr);
    if (!m_instanceType)
        return kMemErr;
    // The library's local name is preferred for display. The file name is used if that is empty or
    // there is no library.
    const std::string shown = m_library && !m_library->LocalName().empty() ? m_library->LocalName() : m_identity.FileName();
    return OMClass::Init(m_instanceType.GetDAZu(), m_identity.GetDelimitedName(), shown, TextOfPStr(nested));
}

// -- The three ways to set up a class

MgErr OMUDClass::SetupFromLibrary()
{
    OMUDClass* const parent = m_library->GetParentClass();
    m_control = m_library->GetPrivDataCtlUnit();
    m_version = m_library->Version();
    // Must be set before SetupControlKQ, which would otherwise accept a missing control.
    m_isPlaceholder = false;
    return CodeOf([&] {
        // The order matters: the types are read from the control, the offset needs the level index
        // and the cluster of all levels, and the default value is made last, when the types and
        // the identity exist.
        MgErr err = SetupControlKQ();
        if (!err)
            err = SetupTDs(parent);
        if (!err)
            err = SetupClassIdentity();
        if (err)
            return err;
        // OneLvlDataOfst reports a warning for a class without a level of its own, so it isn't
        // called for one.
        mOneLvlDataOfst = m_levelIndex == kNoLevel ? 0 : OneLvlDataOfst(nullptr);
        return m_defaultDefault.InflateForOMUDClass(this, parent);
    });
}

MgErr OMUDClass::SetupAsPlaceholder(const LinkIdentity& identity, OrNull<Gexon*> control)
{
    return CodeOf([&]() -> MgErr {
        // Set first, because it makes SetupControlKQ accept a null control and
        // UpdateHasDefinedData report no defined data.
        m_isPlaceholder = true;
        m_control = control;
        (void)SetupControlKQ();  // only keeps the control; errors don't matter
        const TDRCluster level = MakeFlatDataOneLvlTDR();
        TDWCluster all("mAllLvlTDR");
        all << level;
        if (const MgErr err = TakeTypes(level, all.CheckIn()))
            return err;
        UpdateHasDefinedData(UltimateBaseClass());
        // Assigned only after the types were accepted. The default value and the names that follow
        // are made under the new identity.
        m_identity = identity;
        if (const MgErr err = m_defaultDefault.NewZeroed(this))
            return err;
        uint8_t nested[256];
        if (const MgErr err = QualifiedNameToPStrHack(identity.GetName(), nested))
            return err;
        const TDRUDClassInstDAZu id(0, identity.GetContext(), nested);
        m_instanceType = TDRUDClassInst(0, identity.GetContext(), nested, nullptr);
        return OMClass::Init(id, identity.GetDelimitedName(), identity.FileName(), TextOfPStr(nested));
    });
}

MgErr OMUDClass::InitAsUltimateBaseClass()
{
    constexpr int32_t kItsName = 7001;
    if (gUltimateBaseAlreadyInitialized) {
        DBG_REPORT(kDWarn, "Cannot initialize two UD Classes as the ultimate base class.");
        return kFailureErr;
    }
    return CodeOf([&]() -> MgErr {
        // The source of the value that UpdateHasDefinedData hands down to the descendants.
        m_definedType = 1;
        m_isPlaceholder = false;
        m_levelIndex = kNoLevel;
        // Both types are the same empty cluster, so the first descendant with data gets level
        // index 0.
        m_oneLvlTDR = m_allLvlTDR = TDRCluster(TDWCluster(nullptr));
        m_instanceType = TDRUDClassInst::ConstructUltBaseClass();
        std::string name;
        // If the resource can't be read or is empty, the constant link name is used. The identity
        // set below takes the constant in either case, so it doesn't depend on the resource's
        // text.
        if (RGetStringToStdString(gRsrcFiles[0], &name, kItsName) || name.empty())
            name = g_kUltBaseClassLinkNameC;
        if (const MgErr err = OMClass::Init(m_instanceType.GetDAZu(), name, g_kUltBaseClassLinkNameC, name))
            return err;
        if (const MgErr err = m_defaultDefault.InflateForOMUDClass(this, nullptr))
            return err;
        m_identity = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(g_kUltBaseClassLinkNameC), const_cast<JQContext*>(AnyContext()), nullptr);
        const MgErr err = ComputeInstanceSize();
        // The size is computed last, and only its success closes the way to a second
        // initialization.
        gUltimateBaseAlreadyInitialized = !err;
        return err;
    });
}
