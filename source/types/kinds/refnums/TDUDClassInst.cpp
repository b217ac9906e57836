/*
 * Implements the refnum type for instances of user-defined classes, together with the id that
 * names the class by flags, context and qualified name. The id keeps the name twice, as the Pascal
 * string that is saved and hashed and as the parsed QualifiedName, and SetClassName changes both
 * together. Names pass through the rename table on loading and are brought up to date again on
 * saving. The type itself knows little about its data: a datum is a pointer to an instance, and
 * the class manager does the creating, copying, converting, reading and releasing.
 */
#include "types/kinds/refnums/TDUDClassInst.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/PString.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/IUDClassManagerForTDCore.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include <cstring>

static IUDClassManagerForTDCore& Classes() { return Component<IUDClassManagerForTDCore>::Get(); }

// Names

static constexpr uint32_t kMaxPStrLength = 255;

// Packs the parts one after another, each behind its own length byte, and ends with a zero byte
// that the outer length includes. The parts "Lib" and "Cls" give 4 + 4 = 8 bytes, so pstr[0] is 9
// and the last byte is 0. The ultimate base class is written as a plain Pascal string instead. The
// buffer needs up to 256 bytes.
MgErr QualifiedNameToPStrHack(const QualifiedName& name, PStr pstr)
{
    if (name.GetNumParts() == 1 && name.GetLastPart() == g_kUltBaseClassLinkNameC) {
        CToPStr(g_kUltBaseClassLinkNameC, pstr);
        return kNoErr;
    }
    std::string packed;
    for (int32_t i = 0; i < name.GetNumParts(); i++) {
        const std::string& part = name.GetPart(i);
        packed += char(part.size());
        packed += part;
    }
    // At most 254 packed bytes fit, because the zero byte must also be counted in the outer length
    // byte. This also catches a part of more than 255 characters, whose own length byte would have
    // wrapped. Nothing has been written to pstr by then.
    if (packed.size() >= kMaxPStrLength) {
        DBG_REPORT(kDWarnInternal, "Cannot build PStr Hack from QualifiedName");
        return kCorruptErr;
    }
    pstr[0] = packed.size() + 1;
    memcpy(pstr + 1, packed.c_str(), packed.size() + 1);
    return kNoErr;
}

static MgErr AppendParts(QualifiedName* name, const uint8_t* part, const uint8_t* end)
{
    for (; part < end && *part; part += 1 + *part) {
        // A part needs its length byte plus *part characters before the end. With 4 bytes left, a
        // length of 3 fits and a length of 4 is corrupt.
        if (*part >= end - part)
            return kCorruptErr;
        if (const MgErr err = name->InsertPart(std::string(part + 1, part + 1 + *part), INT32_MAX))
            return err;
    }
    return name->GetNumParts() ? kNoErr : kCorruptErr;
}

MgErr PStrHackToQualifiedName(QualifiedName* name, ConstPStr pstr)
{
    if (!name)
        return kFailureErr;
    // The old contents are dropped before the input is checked, so after an error the name doesn't
    // keep its former value.
    name->Clear();
    if (!pstr || !pstr[0])
        return kCorruptErr;
    const uint8_t* const end = pstr + 1 + pstr[0];
    // The last byte tells the two forms apart: packed names end in zero, plain ones in a
    // character. A plain name becomes a single part.
    return end[-1] ? name->InsertPart(std::string(pstr + 1, end), 0) : AppendParts(name, pstr + 1, end);
}

static bool IsPart(const std::string& part, const uint8_t* text, size_t length)
{
    return part.size() == length && !memcmp(part.data(), text, length);
}

// Compares without building a QualifiedName. The match is exact, including case, and malformed
// lengths count as no match.
bool IsPStrHackOf(const QualifiedName& name, ConstPStr pstr)
{
    const uint8_t *next = pstr + 1, *const end = next + pstr[0];
    if (next == end || end[-1])
        return next != end && name.GetNumParts() == 1 && IsPart(name.GetLastPart(), next, size_t(end - next));
    for (int32_t i = 0; i < name.GetNumParts(); next += 1 + *next, i++)
        if (next == end || !*next || *next >= end - next || !IsPart(name.GetPart(i), next + 1, *next))
            return false;
    // All parts matched, but the string must end here too; otherwise "Lib" would match a string
    // that holds "Lib" and "Cls". A name without parts matches nothing.
    return name.GetNumParts() && (next == end || !*next);
}

MgErr TakeClassNameOfToday(const JQDataOptions& options, PStr nameInOut)
{
    // Without a rename table the name stays as it is and isn't even parsed. The buffer must have
    // room for 256 bytes, since the new name can be longer than the old one.
    return !options.renamed ? kNoErr : CodeOf([&] {
        QualifiedName before;
        OrThrow(PStrHackToQualifiedName(&before, nameInOut));
        QualifiedName now = before;
        options.renamed->TakeNameOfToday(&now);
        // The same name can be written in two ways, so an unchanged name isn't written anew.
        return now.EqualsExact(before) ? kNoErr : QualifiedNameToPStrHack(now, nameInOut);
    });
}

// The class's id

static const TDUDClassInstDAZuImp& ClassId(const TDOMIdImp& id) { return static_cast<const TDUDClassInstDAZuImp&>(id); }

void TDUDClassInstDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRUDClassInstDAZu, TDWUDClassInstDAZu>(this, visitor); }

void TDUDClassInstDAZuImp::SetFlags(uint16_t flags)
{
    if (flags & ~kALL_USED_FLAGS_MASK)
        DBG_REPORT(kDWarnInternal, "A flag was used that wasn't part of kALL_USED_FLAGS_MASK");
    ClearHash();
    m_flags = flags & kALL_USED_FLAGS_MASK;
}

MgErr TDUDClassInstDAZuImp::SetClassName(ConstPStr name)
{
    QualifiedName parsed;
    // The name is parsed into a local first, so that a corrupt name leaves the id unchanged.
    const MgErr err = CodeOf([&] { return PStrHackToQualifiedName(&parsed, name); });
    if (err)
        return err;
    ClearHash();
    m_qualifiedName = std::move(parsed);
    PStrCpy(m_className, name);
    // The remembered class belonged to the old name and must not outlive it. SetContext drops it
    // for the same reason.
    m_knownClass = {};
    return kNoErr;
}

void TDUDClassInstDAZuImp::SetContext(OrNull<const JQContext*> context)
{
    ClearHash();
    m_context = context;
    m_knownClass = {};
}

TDOMIdImpPtr TDUDClassInstDAZuImp::NewInstance() const
{
    // The copy starts without m_knownClass. The name was checked when this id got it, so it is
    // copied without being parsed again.
    const TDRefPtr<TDUDClassInstDAZuImp> instance(new TDUDClassInstDAZuImp);
    instance->m_flags = m_flags;
    instance->m_context = m_context;
    PStrCpy(instance->m_className, m_className);
    instance->m_qualifiedName = m_qualifiedName;
    return instance;
}

uint32_t TDUDClassInstDAZuImp::ComputeHashValue() const
{
    return TDOMIdImp::ComputeHashValue() + m_flags + uint32_t(reinterpret_cast<uintptr_t>(m_context)) + TDHashPStr(m_className);
}

bool TDUDClassInstDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    // Names are compared byte by byte, so spellings that differ in case, or the plain and packed
    // forms of one name, make different ids. DAZuCmpCore is more lenient: it ignores case.
    return TDOMIdImp::IsSameAs(other) && m_flags == ClassId(other).m_flags && m_context == ClassId(other).m_context &&
           !PStrCmp(m_className, ClassId(other).m_className);
}

int32_t TDUDClassInstDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const int32_t flags = m_flags - ClassId(*other).m_flags;
    return flags ? flags : PStrCmp(m_className, ClassId(*other).m_className);
}

uint32_t TDUDClassInstDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    const TDUDClassInstDAZuImp& id = ClassId(*other);
    // Equal names in different contexts are different classes, unless one side has AnyContext,
    // which matches every context.
    if (m_context != id.m_context && m_context != AnyContext() && id.m_context != AnyContext())
        return kDiffType;
    if (!PStrCaseCmp(m_className, id.m_className))
        return 0;
    // Without both flags a parent and its child are just different classes. With them,
    // kDiffSmaller says that this class is a parent of the other.
    const bool mayDescend = flags & kDAZuOfTypes && flags & kDAZuAllowRelated;
    return mayDescend && Classes().IsParent(TDROMId(this), TDROMId(other)) ? kDiffSmaller : kDiffClass;
}

// Saving

static bool HasReservedWord(uint32_t version) { return version <= 0x08602010; }
// The two ranges overlap: version 0x08602000, for instance, has both the flags and the reserved
// word.
static bool HasFlags(uint32_t version) { return version > 0x08502033; }

void TDUDClassInstDAZuImp::GetCurrentName(PStr name) const
{
    QualifiedName current;
    const bool isRenamed = Classes().GetCurrentName(TDROMId(this), &current) && !current.EqualsExact(m_qualifiedName);
    // If the class has no new name, or the new one is too long to pack, the stored name is used.
    // GetFlatSizeForSaving and FlattenDAZuPartsForSaving both take the name from here, so that
    // size and data agree.
    if (!isRenamed || QualifiedNameToPStrHack(current, name))
        PStrCpy(name, m_className);
}

MgErr TDUDClassInstDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer);
    uint8_t name[256];
    // The name takes name[0] + 1 bytes, rounded up to an even number: a length of 9 needs 10
    // bytes, and a length of 8 needs 9 and gets 10. The other 2 bytes are the flags.
    GetCurrentName(name);
    *size += 2 + (HasReservedWord(writer->GetVersion()) ? 4 : 0) + ((name[0] + 2) & ~1);
    return err;
}

MgErr TDUDClassInstDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    // The word itself is written for every version; those without flags get zero, so the layout
    // stays the same.
    writer->WriteU16(HasFlags(writer->GetVersion()) ? m_flags : 0);
    if (HasReservedWord(writer->GetVersion()))
        writer->WriteI32(0);
    uint8_t name[256];
    GetCurrentName(name);
    writer->WritePStr(name, 2);
    return kNoErr;
}

MgErr TDUDClassInstDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    SetFlags(reader->ReadU16());
    SetContext(reader->GetContext());
    if (HasReservedWord(reader->GetVersion()))
        reader->ReadU32();
    uint8_t name[256] = {};
    reader->ReadPStr(name, 2);
    // Read errors are checked before the name is used, so a partly read name is neither renamed
    // nor parsed.
    MgErr err = reader->GetError();
    if (!err)
        err = TakeClassNameOfToday(*reader->GetDataOptions(), name);
    return err ? err : SetClassName(name);
}

// References to ids

TDWUDClassInstDAZu::TDWUDClassInstDAZu(uint16_t flags, OrNull<const JQContext*> context, ConstPStr className)
    : TDWOMIdOfKind(TDOMIdImpPtr(new TDUDClassInstDAZuImp))
{
    Imp()->SetFlags(flags);
    // A bad name leaves an empty reference, which callers can test, while lack of memory throws.
    if (const MgErr err = Imp()->SetClassName(className)) {
        m_id = nullptr;
        if (err == kMemErr)
            throw std::bad_alloc();
        return;
    }
    // The ultimate base class belongs to no single context, so without a given one it gets
    // AnyContext and can match in all of them.
    const bool isUltBaseClass = Imp()->GetQualifiedName().EqualsExact(QualifiedName(g_kUltBaseClassLinkNameC));
    Imp()->SetContext(!context && isUltBaseClass ? AnyContext() : context);
}

TDRUDClassInstDAZu TDRUDClassInstDAZu::ConstructUltBaseClass()
{
    uint8_t name[256];
    CToPStr(g_kUltBaseClassLinkNameC, name);
    return TDRUDClassInstDAZu(0, AnyContext(), name);
}

// The type

void TDUDClassInstImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRUDClassInst, TDWUDClassInst>(this, visitor); }

uint32_t TDUDClassInstImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    // Ids are compared by address here. In a comparison by kind, two different id objects give
    // kDiffSmaller without a look at their classes, unless kCmpAnyObject is set. If an id is
    // missing, CmpDAZuTD decides.
    const bool isOther = GetDAZu() && other->GetDAZu() && GetDAZu() != other->GetDAZu();
    return isOther && flags & kCmpByKind && !(flags & kCmpAnyObject) ? kDiffSmaller : CmpDAZuTD(*other, flags);
}

int32_t TDUDClassInstImp::CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const
{
    if (!(flags & kCmpForRefnum) || !other->IsClust())
        return 0;
    // A cluster compared for a refnum is judged by the class manager. The result is changed only
    // on a mismatch, and returning 1 instead of 0 tells that this case was handled here.
    if (!Classes().MatchesProbe(TDROMId(GetDAZu()), TDR(other)))
        result = kDiffType;
    return 1;
}

int32_t TDUDClassInstImp::CompareClassData(int32_t differences, OrNull<const void*> datum, OrNull<const TDImp*> other, TDImp** resultInOut) const
{
    if (!datum || !other || !other->IsUDClassInst())
        return differences;
    // The instance may be of a more specific class than the declared type, so its actual type is
    // compared with the other one. If there is no such type, the differences found so far stand.
    const TDR& actual = Classes().GetTypeOfInstance(datum);
    if (!actual)
        return differences;
    *resultInOut = actual.GetTDImpPtr().Get();
    return CmpTDImp(other, *resultInOut, kCmpConvertible | kCmpStandIns);
}

// Data

int32_t TDUDClassInstImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }
int32_t TDUDClassInstImp::DefinedType(Bool32 fallback) const { return Classes().DefinedType(TDROMId(GetDAZu()), fallback); }

MgErr TDUDClassInstImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    if (keep)
        return kNoErr;
    // Clearing comes before TakeDefault, since afterwards it would wipe out the instance just
    // stored.
    ClearDatumIfRequested(datum, this, clear);
    return Classes().TakeDefault(TDR(this), datum);
}

MgErr TDUDClassInstImp::ResetToDefaultData(void* datum) const { return Classes().ResetToDefaultData(TDR(this), datum); }

MgErr TDUDClassInstImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    for (auto* instance = static_cast<void**>(datum); instance && instance < datumEnd; ++instance) {
        Classes().Release(instance, dispose);
        // Unless the data are being disposed of, each released slot gets the default again, so
        // that it remains usable. A failure is only reported, and the loop goes on with the next
        // slot.
        if (!dispose && Classes().TakeDefault(TDR(this), instance))
            DBG_REPORT(kDWarn, "Cannot reinitialize to default default.");
    }
    return 0;
}

MgErr TDUDClassInstImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    int32_t released = 0;
    // The sum of what the class manager returns for each slot is the result, and keepElements
    // makes it 0.
    for (auto* instance = static_cast<void**>(datum); !keepElements && instance < datumEnd; ++instance)
        released += Classes().ShrinkData(TDR(this), instance);
    return released;
}

int32_t TDUDClassInstImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return Classes().FlatDataSize(TDR(this), writer, datum);
}

void TDUDClassInstImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const { reader->SetError(Classes().ReadData(TDR(this), reader, datum)); }

void TDUDClassInstImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // A missing datum is written as a slot that holds a null instance, so the class manager gets a
    // valid address in either case.
    static void* const kNone = nullptr;
    writer->SetError(Classes().WriteData(TDR(this), writer, datum ? datum : &kNone));
}

MgErr TDUDClassInstImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return Classes().CopyData(TDR(this), source, destination, context);
}

MgErr TDUDClassInstImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                            ConvertFlags flags) const
{
    return Classes().CopyDataConvert(TDR(this), TDR(destinationTD), source, destination, flags);
}

// References

TDWUDClassInst::TDWUDClassInst(uint16_t flags, OrNull<const JQContext*> context, ConstPStr className, OrNull<const char*> label)
{
    // If the id couldn't be built from the name, m_td stays null and the reference is empty.
    if (const TDWUDClassInstDAZu id(flags, context, className); id)
        m_td = TDLabelled(new TDUDClassInstImp(id.GetDAZuImpPtr()), label);
}

TDRUDClassInst TDRUDClassInst::ConstructUltBaseClass()
{
    return TDRUDClassInst(TDWUDClassInst(TDLabelled(new TDUDClassInstImp(TDRUDClassInstDAZu::ConstructUltBaseClass().GetDAZuImpPtr()),
                                                    g_kUltBaseClassLinkNameC)));
}

const TDUDClassInstDAZuImp* ClassIdOf(const TDR& type)
{
    const TDImp* const td = type.GetTDImpPtr().Get();
    // Null is returned for an empty type, for other types and for ids of another class; both tests
    // must pass before the cast. The pointer is borrowed, so the descriptor has to outlive its
    // use.
    const TDOMIdImp* const id = td && td->IsUDClassInst() ? static_cast<const TDRefnumImp*>(td)->GetDAZu().Get() : nullptr;
    return id && id->IsUDClassInstDAZu() ? &ClassId(*id) : nullptr;
}
