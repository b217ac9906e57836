/*
 * Implements string descriptors that also carry a tag type, a context, user data and, for
 * user-defined tags, a class name. On reading, the factory takes the size and tag type to choose
 * the C++ class, and ConstructTD then reads the rest in the order in which FlattenTDPartsForSaving
 * writes it. The size methods must count what the flatten methods write, under the same version
 * tests. Copies are made by NewInstance and completed by CopyMembers. A new member has to be
 * considered in copying, identity, sorting and saving alike.
 */
#include "types/kinds/refnums/TDTag.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/PString.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/flat/FlatIdentity.h"
#include <algorithm>

static constexpr int32_t kLastTagType = 23;
// Tags of these two kinds can replace each other.
static constexpr int32_t kRelatedTags[] = {1, 2};
static constexpr int32_t kSampraTag = 15;

// These casts check nothing. TagBase needs a descriptor whose IsTag is true, UserDefined one whose
// IsUserDefinedTag is true.
static const TDTagBaseImp& TagBase(const TDImp& td) { return static_cast<const TDTagBaseImp&>(td); }
static const TDUserDefinedTagImp& UserDefined(const TDImp& td) { return static_cast<const TDUserDefinedTagImp&>(td); }

// Returns true if the version saves user data. Older branches got this change later than the newest one.
static bool TagHasUserData(uint32_t version) { return version > 0x08208002 && (version < 0x08212000 || version > 0x08502030); }

const TDR& GetTagTD()
{
    // constinit sets up the holder before any dynamic initialization, so it doesn't depend on the
    // order in which static objects are constructed.
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRTag(kAnyTag); });
}

void TDTagImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRTag, TDWTag>(this, visitor); }
void TDUserDefinedTagImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRUserDefinedTag, TDWUserDefinedTag>(this, visitor); }

// Content

void TDTagBaseImp::SetTagType(int32_t tagType)
{
    // This test must come first: CopyMembers sets kUserDefinedTag on copies that already have it,
    // and the next test would report that as illegal.
    if (tagType == m_tagType)
        return;
    // The number goes with the C++ class: TDTagImp has no room for a class name, and
    // TDUserDefinedTagImp is expected to have kUserDefinedTag. An existing object can't change its
    // class, so its number may not cross this border.
    if (tagType == kUserDefinedTag || m_tagType == kUserDefinedTag) {
        DBG_REPORT(kDWarnInternal, "Illegal SetTagType setting!");
        return;
    }
    ClearHash();
    m_tagType = tagType;
}

void TDWTagBase::SetTagType(int32_t tagType)
{
    if (m_td)
        Imp()->SetTagType(tagType);
}

MgErr TDTagBaseImp::SetUserData(OrNull<const JqVariant*> data)
{
    ClearHash();
    return m_userData.Set(data);
}

void TDTagBaseImp::SetContext(OrNull<const JQContext*> context)
{
    ClearHash();
    m_context = context;
}

MgErr TDUserDefinedTagImp::SetTagClass(OrNull<const char*> nameOrNone)
{
    uint8_t text[256] = {};
    if (nameOrNone)
        CToPStr(nameOrNone, text);
    return SetTagClass(text);
}

MgErr TDUserDefinedTagImp::SetTagClass(OrNull<ConstPStr> nameOrNone)
{
    ClearHash();
    // The length byte is stored too, so "abc" takes 1 + 3 = 4 bytes. Null and a zero length give 0
    // bytes, not a single zero byte, because HasTagClass tests whether the string is empty.
    const size_t size = nameOrNone && *nameOrNone ? 1 + *nameOrNone : 0;
    return CodeOf([&] { m_tagClass = std::string(nameOrNone, nameOrNone + size); });
}

TDWUserDefinedTag::TDWUserDefinedTag(OrNull<ConstPStr> tagClassOrNone) : TDWOfKind(TDImpPtr(new TDUserDefinedTagImp))
{
    if (SetTagClass(tagClassOrNone))
        throw std::bad_alloc();
}

TDImpPtr TDUserDefinedTagImp::NewInstance() const
{
    // The class name is copied here because CopyMembers handles just the members of TDTagBaseImp.
    const TDRefPtr<TDUserDefinedTagImp> instance(new TDUserDefinedTagImp);
    instance->m_tagClass = m_tagClass;
    return instance;
}

// Copies the members. If that fails, `copy` becomes null, because a copy without its user data would be another type.
void TDTagBaseImp::CopyMembers(TDImpPtr& copy) const
{
    if (!copy)
        return;
    auto& tag = static_cast<TDTagBaseImp&>(*copy);
    // A TDTagImp from NewInstance starts as kAnyTag, so it gets its real type here.
    tag.SetTagType(m_tagType);
    tag.SetContext(m_context);
    if (tag.SetUserData(GetUserData()))
        copy = nullptr;
}

void TDTagBaseImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDStringBaseImp::MemberCloneOrCheckOut(instance);
    CopyMembers(instance);
}

void TDTagBaseImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDStringBaseImp::MemberCheckIn(instance);
    CopyMembers(instance);
}

// Identity

// The user data don't count in the hash, since few tags differ only in them.
uint32_t TDTagBaseImp::ComputeHashValue() const
{
    // On 64-bit platforms the cast keeps the low 32 bits of the context's address. Different
    // contexts may then share a hash, and IsSameAs tells them apart.
    return TDStringBaseImp::ComputeHashValue() + m_tagType + uint32_t(reinterpret_cast<uintptr_t>(m_context));
}

uint32_t TDUserDefinedTagImp::ComputeHashValue() const { return TDTagBaseImp::ComputeHashValue() + TDHashPStr(GetTagClass()); }

bool TDTagBaseImp::IsSameAs(const TDImp& other) const
{
    if (this == &other)
        return true;
    if (!TDStringBaseImp::IsSameAs(other))
        return false;
    const TDTagBaseImp& tag = TagBase(other);
    return m_tagType == tag.m_tagType && m_context == tag.m_context && m_userData.IsSameAs(tag.m_userData);
}

bool TDUserDefinedTagImp::IsSameAs(const TDImp& other) const
{
    // The base comparison has to run first: once the tag types are equal, the other tag is
    // user-defined as well and the cast is valid.
    return TDTagBaseImp::IsSameAs(other) && m_tagClass == UserDefined(other).m_tagClass;
}

int32_t TDTagBaseImp::CompareForSorting(const TDImp* other) const
{
    const TDTagBaseImp& tag = TagBase(*other);
    if (const int32_t order = TDStringBaseImp::CompareForSorting(other))
        return order;
    if (const int32_t order = m_tagType - tag.m_tagType)
        return order;
    if (const int32_t order = m_userData.CompareForSorting(tag.m_userData))
        return order;
    // Contexts are ordered by address, so this last criterion can give another order in another
    // run of the program.
    return (m_context > tag.m_context) - (m_context < tag.m_context);
}

int32_t TDUserDefinedTagImp::CompareForSorting(const TDImp* other) const
{
    if (const int32_t order = TDTagBaseImp::CompareForSorting(other))
        return order;
    const TDUserDefinedTagImp& tag = UserDefined(*other);
    // A tag without a class sorts before one with a class: 0 - 1 = -1. Two tags without a class
    // are equal.
    return HasTagClass() && tag.HasTagClass() ? PStrCmp(GetTagClass(), tag.GetTagClass()) : HasTagClass() - tag.HasTagClass();
}

// Comparison

static bool IsRelatedTag(int32_t tagType) { return std::ranges::count(kRelatedTags, tagType); }

uint32_t TDTagBaseImp::CmpKind(const TDImp* other) const
{
    if (other->IsTag()) {
        const int32_t others = TagBase(*other).m_tagType;
        if (m_tagType == others)
            return 0;
        // Type 1 against type 2 gives kDiffConvert, but type 1 against type 3 gives kDiffType.
        return IsRelatedTag(m_tagType) && IsRelatedTag(others) ? kDiffConvert : kDiffType;
    }
    if (other->IsString())
        return kDiffSmaller | (other->IsSubStringOnly() ? kDiffSizes : 0);
    return m_tagType == kSampraTag && other->IsSampraRef() ? kDiffConvert : kDiffType;
}

uint32_t TDTagBaseImp::CmpUserData(const TDImp* other, CmpFlags flags, CmpResult result) const
{
    static constexpr uint32_t kDecided = 0x7FCE;
    const TDUserData& others = TagBase(*other).m_userData;
    // When labels count, user data on one side only is already a difference, before the contents
    // are compared.
    if (flags & kCmpLabels && !m_userData.Get() != !others.Get())
        return kDiffConvert;
    // When labels don't count, user data matter only as long as no bit of kDecided is set in the
    // result.
    if (!(flags & kCmpLabels) && result & kDecided)
        return 0;
    return m_userData.Compare(others) ? kDiffConvert : 0;
}

uint32_t TDTagBaseImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    uint32_t result = CmpKind(other);
    if (other->IsStringBase() && GetSize() != static_cast<const TDStringBaseImp*>(other)->GetSize())
        result |= kDiffSizes;
    if (!other->IsTag())
        return result;
    // Class names are compared only if the kinds can still match, since kDiffType couldn't be made
    // any worse by them.
    if (!(result & kDiffType))
        result |= CmpTagClass(other);
    return result | CmpUserData(other, flags, result);
}

uint32_t TDUserDefinedTagImp::CmpTagClass(const TDImp* other) const
{
    return other->IsUserDefinedTag() && m_tagClass != UserDefined(*other).m_tagClass ? kDiffType : 0;
}

// Saving

MgErr TDTagBaseImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += 2 + (TagHasUserData(writer->GetVersion()) ? m_userData.FlatSize(writer) : 0);
    return TDStringBaseImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDUserDefinedTagImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // The stored string already includes its length byte, and the sum is rounded up to an even
    // size: a name of 4 characters has 5 bytes and takes 6. Without a class the length byte alone
    // is written, which takes 2.
    if (HasTagClassName(writer->GetVersion()))
        *size += (std::max<int32_t>(m_tagClass.size(), 1) + 1) & ~1;
    return TDTagBaseImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDTagBaseImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    const MgErr err = TDStringBaseImp::FlattenTDPartsForSaving(writer);
    writer->WriteI16(m_tagType);
    return err || !TagHasUserData(writer->GetVersion()) ? err : m_userData.Flatten(writer);
}

MgErr TDUserDefinedTagImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    const MgErr err = TDTagBaseImp::FlattenTDPartsForSaving(writer);
    if (!err && HasTagClassName(writer->GetVersion()))
        writer->WritePStr(HasTagClass() ? GetTagClass() : gEmptyTDName, 2);
    return err;
}

static bool IsTagType(int16_t tagType) { return 1 <= tagType && tagType <= kLastTagType; }

// Reads the tag type. Some old versions wrote it in the other byte order.
static int16_t ReadTagType(TDDataReader* reader)
{
    const int16_t tagType = reader->ReadI16();
    if (IsTagType(tagType))
        return tagType;
    DBG_REPORT(kDWarnInternal, "invalid tag type:" << tagType);
    // For example, 0x0300 is 768 and out of range, but swapped it is 3 and is accepted. If neither
    // order gives a number from 1 to 23, the number is kept as read.
    const int16_t swapped = __builtin_bswap16(tagType);
    if (!IsTagType(swapped))
        return tagType;
    DBG_REPORT(kDPrintf, "replacing invalid tag type:" << tagType << " with:" << swapped);
    return swapped;
}

TDImpPtr TDTagFactory::CreateNewInstance(TDDataReader* reader, int16_t, MgErr& err)
{
    // The size precedes the tag type in the data, so both must be read before the class can be
    // chosen.
    const int32_t size = reader->ReadI32();
    const int16_t tagType = ReadTagType(reader);
    if (tagType == kUserDefinedTag)
        return new TDUserDefinedTagImp(size);
    return new TDTagImp(tagType, size);
}

MgErr TDTagBaseImp::ConstructTD(TDDataReader* reader)
{
    if (TagHasUserData(reader->GetVersion()))
        if (const MgErr err = m_userData.UnFlatten(reader))
            return err;
    // The context isn't part of the saved data; a tag gets that of the reader that loads it.
    SetContext(reader->GetContext());
    return kNoErr;
}

MgErr TDUserDefinedTagImp::ConstructTD(TDDataReader* reader)
{
    if (const MgErr err = TDTagBaseImp::ConstructTD(reader))
        return err;
    if (!HasTagClassName(reader->GetVersion()))
        return kNoErr;
    uint8_t name[256] = {};
    reader->ReadPStr(name, 2);
    return SetTagClass(name);
}
