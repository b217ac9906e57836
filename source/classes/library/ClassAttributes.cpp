// Reads the attributes of a class from its library's file.
#include "classes/api/MemberItems.h"
#include "classes/api/PropertyDefItem.h"
#include "classes/library/PendingClasses.h"
#include "classes/library/PrivateDataCtlName.h"
#include "classes/library/UDClassLibrary.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/PropertyVariants.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/NumericArrayTDs.h"

MgErr UDClassLibrary::Load(IjqProjectDataItem* root, bool reload, LoadState* load, OrNull<ReadLibLinkInfoRec*> rec)
{
    // Stays open during the whole base load. While it is in progress, CompleteCreationHead returns
    // before UDClassPatchAll, so no class is made from a half-read library.
    const UDClassAtomicLoader loading;
    const MgErr err = CodeOf([&] { m_renamed = FindRenamedLibraryAround(Identity()); });
    return err ? err : JQLibrary::Load(root, reload, load, rec);
}

// Copies a byte array out of a variant. The array starts with an int32_t count, followed by the
// bytes: for 3 bytes, the count takes offsets 0 to 3 and the data offsets 4 to 6. A missing array
// gives an empty string. After an error `bytes` keeps its old value.
static MgErr ReadBytes(const JqVariant& value, std::string* bytes)
{
    AutoDSHandle<UHandle> array;
    const MgErr err = value.GetContents(array.Slot(), GetUbyt1DTD());
    if (err || !array) {
        if (!err)
            bytes->clear();
        return err;
    }
    const int32_t count = *reinterpret_cast<const int32_t*>(*array.Get());
    bytes->assign(reinterpret_cast<const char*>(*array.Get()) + sizeof(count), count);
    return kNoErr;
}

static constexpr char kPrivateDataKey[] = "FQ.JQClass.FlattenedPrivateDataCTL", kParentKey[] = "FQ.JQClass.ParentClassLinkInfo";

// Compares a file in memory with what this library has loaded: the version, the private data and
// the link to the parent. Nothing of the library is changed. A file that can't be opened counts as
// different, but an error while reading a property is thrown to the caller.
bool UDClassLibrary::HasDataLike(const char* file, uint32_t size) const
{
    InterfacePtr<IjqProjectData> document;
    InterfacePtr<IjqProjectDataItem> root;
    if (OpenProjectDataFromBuffer(document.Out(), Identity().GetPath(), file, size) || document->GetRoot(root.Out()) < 0)
        return false;
    const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(root.Get(), IID_IjqProjectPropertyBag);
    const auto find = [&](const char* name) {
        JqVariant* read = nullptr;
        int32_t found = 0;
        OrThrow(bag ? GetPropertyBagItem(Identity().GetContext(), bag.Get(), name, &read, &found, nullptr) : MgErr(kArgErr));
        // Takes ownership before `found` is looked at, so the variant is also freed if the
        // property wasn't found.
        std::unique_ptr<JqVariant> value(read);
        return found ? std::move(value) : nullptr;
    };
    const auto isSame = [&](const char* name, const std::string& own) {
        const auto value = find(name);
        std::string bytes;
        // A property that is missing from the file leaves `bytes` empty, and so equals an
        // attribute that this library doesn't have either.
        return (!value || !ReadBytes(*value, &bytes)) && bytes == own;
    };
    const auto version = find(kLibVersionKey);
    MgErr err = kNoErr;
    // The order matters: TextOf sets `err` in the first operand, and `!err` is evaluated only
    // after it. A file without a version is compared as LibVersion().
    return Version() == (version ? ReadLibVersion(TextOf(*version, &err)) : LibVersion()) && !err && isSame(kPrivateDataKey, m_privateDataImage) &&
           isSame(kParentKey, m_parentLinkInfo);
}

// Takes the attributes that only classes have and leaves all other names to the base class. The
// private data and the parent link are just stored as bytes here; the parent link is decoded in
// ReadParentIdentity, once completion begins.
MgErr UDClassLibrary::LoadAttribute(const std::string& name, const JqVariant& value, OrNull<ReadLibLinkInfoRec*> rec)
{
    static constexpr std::pair<const char*, uint32_t> kSavedFlags[] = {
        {"FQ.JQClass.DataValRefToSelfLimitedLibFlag", kClassRefsToSelfLimited},
        {"FQ.JQClass.DataValRefToChildrenLimitedLibFlag", kClassRefsToChildrenLimited},
    };
    return CodeOf([&]() -> MgErr {
        if (name == kPrivateDataKey)
            return ReadBytes(value, &m_privateDataImage);
        if (name == kParentKey)
            return ReadBytes(value, &m_parentLinkInfo);
        for (const auto& [key, flag] : kSavedFlags) {
            bool isSet = true;
            if (name != key)
                continue;
            const MgErr err = ReadBool(value, &isSet);
            // A saved false clears the flag, so a reload can also take it back. If the value can't
            // be read, the flag stays as it was.
            if (!err)
                isSet ? SetClassFlags(UDClassLibFlag(flag)) : ClearClassFlags(UDClassLibFlag(flag));
            return err;
        }
        if (name == "FQ.JQClass.Geneology") {
            MgErr err = kNoErr;
            std::string text = TextOf(value, &err);
            if (!err)
                SetGenealogy(std::move(text));
            return err;
        }
        if (name == "FQ.JQClass.ClassNameVisibleInProbe")
            return ReadBool(value, &m_isNameVisibleInProbe);
        if (name == "FQ.JQClass.IsTransferClass")
            return ReadBool(value, &m_isTransferClass);
        return JQLibrary::LoadAttribute(name, value, rec);
    });
}

// -- Items

QuadChar UDClassLibrary::PersistentGUIDToLibItemType(const _GUID& guid) const
{
    if (guid == gPropertyDefItemID)
        return PropertyDefItem::kType;
    if (guid == gPrivateDataCtlItemID)
        return PrivateDataCtlItem::kType;
    // The GUID that the base class knows for units stands for a member of the class here, so it
    // must be tested before the base class is asked.
    return guid == KQItemID ? MemberKQItem::kType : JQLibrary::PersistentGUIDToLibItemType(guid);
}

std::unique_ptr<LibraryDocItem> UDClassLibrary::NewSpecialDocItem(QuadChar type, const _GUID& guid, MgErr* err)
{
    if (type == MemberKQItem::kType)
        return std::make_unique<MemberKQItem>(this, guid);
    if (type != PrivateDataCtlItem::kType)
        return JQLibrary::NewSpecialDocItem(type, guid, err);
    // The private data control is private whatever the file says. If setting the scope fails,
    // `err` tells so, and the item is returned all the same.
    auto control = std::make_unique<PrivateDataCtlItem>(this, guid);
    *err = control->SetScope(LibraryItem::kPrivate);
    return control;
}

std::unique_ptr<LibraryFolder> UDClassLibrary::NewPropertyDefFolder(const std::string& name, const _GUID& guid, MgErr*)
{
    return std::make_unique<PropertyDefItem>(this, name, guid);
}

// -- Name of the private data control

std::string ClassNameToPrivateDataCtlName(const std::string& classFile)
{
    // Only the extension of a class file is replaced. A name such as `Motor.v2`, whose ending
    // isn't that extension, keeps it and becomes `Motor.v2.ctl`.
    const bool hasExtension = PathRef::HasExtensionOfType(classFile, kClassLinkObjType);
    return classFile.substr(0, hasExtension ? classFile.rfind('.') : std::string::npos) + ".ctl";
}

// The control lies inside the class file, as if that were a folder: its name is the library's name
// plus the control, and its path the library's path plus the same file name. A library without a
// path gives a control without one.
LinkIdentity MakePrivDataCtlIdentity(const LinkIdentity& library)
{
    const std::string control = ClassNameToPrivateDataCtlName(library.FileName());
    PathRef path;
    if (library.GetPath()) {
        path = *library.GetPath();
        path.Append(control);
    }
    return LinkIdentity::LinkIdentityOrEmptyPath(NameInLibrary(library.GetName(), control), library.GetContext(), library.GetPath() ? &path : nullptr);
}

// If a class file was copied, its list still names the control of the original class. Corrects the name.
LinkIdentity UDClassLibrary::AdaptItemIdentity(const LinkIdentity& identity, QuadChar type)
{
    if (type != PrivateDataCtlItem::kType)
        return identity;
    const LinkIdentity expected = MakePrivDataCtlIdentity(Identity());
    // CompleteCreationHead reads this flag later and gives the copy a new version and an empty
    // genealogy.
    if (!expected.GetName().Equals(identity.GetName()))
        SetClassFlags(kClassWasCopied);
    return expected;
}

bool UDClassLibrary::ValidateItemIdent(const LinkIdentity& identity, QuadChar type, MgErr* err) const
{
    if (type != PrivateDataCtlItem::kType) {
        // No other item may use the identity of the private data control. The lambda stores the
        // comparison and then returns kNoErr through the comma operator, so `err` reports only a
        // failure to build the identity.
        bool isControl = false;
        *err = CodeOf([&] { return isControl = identity == MakePrivDataCtlIdentity(Identity()), kNoErr; });
        // False has two meanings for the caller: with `err` set the check failed, without it the
        // identity is refused.
        if (*err || isControl)
            return false;
    }
    return JQLibrary::ValidateItemIdent(identity, type, err);
}
