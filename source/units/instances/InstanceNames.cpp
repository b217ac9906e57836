/*
 * Converts between the names and paths of stored units and those of their owners, finds out from a
 * file whether a unit is stored in that way, and lists an owner's loaded instances. The name
 * functions report error codes; the identity functions build on them and turn a failure into the
 * empty identity. The helpers for older names write and parse one fixed-width text, so both depend
 * on the same field widths.
 */
#include "units/instances/InstanceNames.h"
#include "components/IJQArchive.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkRef.h"
#include "text/strings/PString.h"
#include "units/Gexon.h"
#include <charconv>
#include <strings.h>

constexpr int32_t kMaxNameBytes = 255;
constexpr uint32_t kEmbeddedFlag = 0x10000000;

bool IsInstanceFormatName(const QualifiedName& name)
{
    // In the parts Main.kq, Instance, Sub.kq the word is the last but one, so this names an
    // instance of Main.kq.
    return name.GetNumParts() >= 2 && name.GetPart(name.GetNumParts() - 2) == kInstanceNamespaceStr;
}

bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity) { return IsInstanceFormatName(identity.GetName()); }

MgErr ComputeOwnerName(const QualifiedName& instanceName, QualifiedName* out)
{
    if (!out)
        return kArgErr;
    if (instanceName.GetNumParts() < 2) {
        DBG_REPORT(kDWarn, "Being asked to compute owner identity on non-instance format name " << instanceName);
        return kFailureErr;
    }
    return CodeOf([&] {
        // The work is done on a copy, which lets out point to the input and leaves it unchanged
        // after an error.
        QualifiedName owner = instanceName;
        owner.RemovePart(owner.GetNumParts() - 1);
        owner.RemovePart(owner.GetNumParts() - 1);
        // The parts Instance, Sub.kq leave nothing after both removals; a part is put in so that
        // the owner's name still has one.
        if (owner.GetNumParts() == 0)
            OrThrow(owner.InsertPart("", 0));
        *out = std::move(owner);
    });
}

MgErr ComputeInstanceName(const QualifiedName& owner, const std::string& simpleName, QualifiedName* out)
{
    if (!out)
        return kArgErr;
    return CodeOf([&] {
        QualifiedName name = owner;
        OrThrow(name.InsertPart(kInstanceNamespaceStr, name.GetNumParts()));
        OrThrow(name.InsertPart(simpleName, name.GetNumParts()));
        *out = std::move(name);
    });
}

template <class Compute> static LinkIdentity IdentityOrEmpty(Compute compute)
{
    LinkIdentity identity;
    return CodeOf([&] { identity = compute(); }) ? LinkIdentity::GetEmptyLinkIdentity() : identity;
}

LinkIdentity ComputeOwnerIdentity(const LinkIdentity& instance)
{
    return IdentityOrEmpty([&] {
        QualifiedName name;
        OrThrow(ComputeOwnerName(instance.GetName(), &name));
        const ConstPath path = instance.GetPath();
        OrThrow(path && path->Depth() > 0 ? kNoErr : kArgErr);
        // The owner's path is one step up: proj/Main.kq/Sub.kq gives proj/Main.kq.
        const PathRef folder = path->Parent();
        return LinkIdentity(name, instance.GetContext(), &folder);
    });
}

LinkIdentity ComputeInstanceIdentity(const LinkIdentity& owner, const std::string& simpleName)
{
    return IdentityOrEmpty([&] {
        // The cut comes before both uses, so that the name and the path end in the same text.
        const std::string simple = simpleName.substr(0, kMaxNameBytes);
        QualifiedName name;
        OrThrow(ComputeInstanceName(owner.GetName(), simple, &name));
        PathRef path(owner.GetPath());
        if (owner.GetPath())
            OrThrow(path.TryAppend(simple));
        return LinkIdentity::LinkIdentityOrEmptyPath(name, owner.GetContext(), owner.GetPath() ? &path : nullptr);
    });
}

// Counts the owners in the name. Each owner is inside the next one.
static int32_t CountOwners(const QualifiedName& name)
{
    int32_t count = 0;
    for (int32_t part = name.GetNumParts() - 2; part >= 0 && name.GetPart(part) == kInstanceNamespaceStr; part -= 2)
        count++;
    return count;
}

MgErr NormalizeInstanceIdentityForFile(LinkIdentity* identityInOut)
{
    const ConstPath path = identityInOut->GetPath();
    if (!IsEmbeddedInstanceIdentity(*identityInOut) || !path)
        return kNoErr;
    return CodeOf([&] {
        QualifiedName name = identityInOut->GetName();
        // For A, Instance, B, Instance, C there are 2 owners, so ownersPart is 5 - 4 - 1 = 0, the
        // place of A. In the path dir/A.kq/B/C of depth 4, file is 4 - 2 - 1 = 1, which is A.kq
        // when counted from 0. A path too short for its owners makes file negative and ends in
        // kArgErr.
        const int32_t owners = CountOwners(name), ownersPart = name.GetNumParts() - 2 * owners - 1, file = path->Depth() - owners - 1;
        OrThrow(ownersPart >= 0 && file >= 0 ? kNoErr : kArgErr);
        name.RemovePart(ownersPart);
        OrThrow(name.InsertPart(path->ItemAt(file), ownersPart));
        return identityInOut->SetName(name);
    });
}

static bool IsEmbeddedKQFile(int32_t refnum)
{
    UHandle header = nullptr;
    // The header must have 12 bytes, because the flag is in the word at offset 8.
    return !RGet(refnum, MakeQuadChar("JQSR"), 0, &header) && DSGetHandleSize(header) >= 12 &&
           ReadBE32(*header + 8) & kEmbeddedFlag;
}

bool IsEmbeddedKQInSource(int32_t resFile, ConstPStr nameOrNone, bool inArchive)
{
    if (!inArchive)
        return IsEmbeddedKQFile(resFile);
    constexpr uint32_t kLastVersionWithoutFlag = 0x08006085, kEntryIsEmbedded = 0x80;
    IJQArchive& archives = Component<IJQArchive>::Get();
    const ADEntry* entry = archives.GetADEntryForName(resFile, nameOrNone);
    if (!entry)
        return false;
    // Newer entries carry the flag in the directory. For those up to and including this version,
    // the unit is extracted to a file and its header is read instead.
    if (entry->version > kLastVersionWithoutFlag)
        return entry->flags & kEntryIsEmbedded;
    int32_t file = 0;
    if (archives.ArchiveExtractResource(resFile, entry->id, nullptr, &file))
        return false;
    const bool embedded = IsEmbeddedKQFile(file);
    RCloseFile(file);
    return embedded;
}

// An old name has these parts: the word with a blank, the number, the length of the name that follows, that name, and
// the suffix.
static constexpr char kInstanceKQNameUnique[] = "Instance ";
static constexpr char kInstanceKQNameUniqueSuffix[] = " .kq";
constexpr uint32_t kUniqueWord = sizeof kInstanceKQNameUnique - 1, kUniqueNumber = 11, kUniqueLength = 3;
constexpr uint32_t kUniqueHead = kUniqueWord + kUniqueNumber + kUniqueLength;
// This is 255 - 23 - 4 = 228: the head takes 9 + 11 + 3 bytes and the suffix 4, so the whole text
// fits a Pascal string.
constexpr uint32_t kUniqueNameMax = kMaxNameBytes - kUniqueHead - (sizeof kInstanceKQNameUniqueSuffix - 1);

std::string MakeUniqueInstanceName(std::string name, int32_t number)
{
    name.resize(std::min<size_t>(name.size(), kUniqueNameMax));
    char head[kUniqueHead + 8];
    // Number 7 and name Sub.kq give the word with its blank, ten blanks and 7, two blanks and 6,
    // then Sub.kq and the suffix.
    std::snprintf(head, sizeof head, "%s%11d%3u", kInstanceKQNameUnique, int(number), unsigned(name.size()));
    return head + name + kInstanceKQNameUniqueSuffix;
}

static int32_t ParseDecimalField(std::string_view field)
{
    // from_chars doesn't skip blanks, so the padding goes first. A field without digits, or with a
    // number too large for 32 bits, gives 0, which ParseUniqueInstanceName rejects.
    field.remove_prefix(std::min(field.find_first_not_of(' '), field.size()));
    int32_t number = 0;
    std::from_chars(field.data(), field.data() + field.size(), number);
    return number;
}

bool ParseUniqueInstanceName(const std::string& text, OrNull<std::string*> name, OrNull<int32_t*> number)
{
    if (text.size() < kUniqueHead || strncasecmp(text.c_str(), kInstanceKQNameUnique, kUniqueWord))
        return false;
    const std::string_view view = text;
    const int32_t foundNumber = ParseDecimalField(view.substr(kUniqueWord, kUniqueNumber));
    const int32_t length = ParseDecimalField(view.substr(kUniqueWord + kUniqueNumber, kUniqueLength));
    // The first size test keeps this subtraction from wrapping. The suffix behind the name isn't
    // compared.
    if (foundNumber <= 0 || length <= 0 || uint32_t(length) > text.size() - kUniqueHead)
        return false;
    if (number)
        *number = foundNumber;
    if (name)
        *name = text.substr(kUniqueHead, length);
    return true;
}

OwnedInstanceKQsIterator::OwnedInstanceKQsIterator(Gexon* owner)
{
    LinkObj* ownerObj = owner->m_instances.numPatchedInstanceKQs > 0 ? owner->m_linkObj : nullptr;
    const MgErr err = CodeOf([&] {
        // If several references lead to one instance, the set keeps it once. The owner link tells
        // instances from other units that the references reach.
        for (int32_t i = 0; ownerObj && i < ownerObj->GetRefs().Count(); i++) {
            LinkObj* refee = ownerObj->GetRefs().At(i)->GetRefee();
            Gexon* unit = refee ? Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(refee) : nullptr;
            if (unit && unit->GetOwnerLink() == ownerObj)
                m_instances.insert(refee);
        }
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Out of memory in OwnedInstanceKQsIterator");
    // After an error the set holds what was gathered until then, and the walk covers just that.
    m_position = m_instances.begin();
}

Gexon* OwnedInstanceKQsIterator::Current() const
{
    return More() ? Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(*m_position) : nullptr;
}

OwnedInstanceKQsIterator& OwnedInstanceKQsIterator::Next()
{
    if (More())
        ++m_position;
    return *this;
}
