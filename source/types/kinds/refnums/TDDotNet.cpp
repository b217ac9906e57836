/*
 * Implements the ids and types of .NET refnums. An id joins an optional type name with the context
 * it belongs to, and the context takes part in hashing and equality, so the same name in two
 * contexts makes two different ids. Names are set through SetTypeName, also when an id is read,
 * which normalizes them and clears the hash. The saved form depends on the version of the writer
 * or reader. The factories need a context unless they are given a finished id.
 */
#include "types/kinds/refnums/TDDotNet.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"

static const TDDotNetDAZuImp& Own(const TDOMIdImp& id) { return static_cast<const TDDotNetDAZuImp&>(id); }

void TDDotNetDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRDotNetDAZu, TDWDotNetDAZu>(this, visitor); }

void TDDotNetDAZuImp::SetTypeName(std::optional<DNTypeName> name)
{
    ClearHash();
    m_typeName = std::move(name);
    if (m_typeName)
        m_typeName->Normalize();
}

void TDDotNetDAZuImp::SetContext(OrNull<const JQContext*> context)
{
    // A null context is reported and ignored: the id keeps its old context and hash.
    if (!context) {
        DBG_REPORT(kDWarnInternal, "Cannot set a .NET DAZu to a NULL Context");
        return;
    }
    ClearHash();
    m_context = context;
}

TDOMIdImpPtr TDDotNetDAZuImp::NewInstance() const
{
    const TDRefPtr<TDDotNetDAZuImp> instance(new TDDotNetDAZuImp(m_context));
    instance->m_typeName = m_typeName;
    return instance;
}

// Comparison

// The hash ignores the case of letters, because equal names may differ in it.
uint32_t TDDotNetDAZuImp::ComputeHashValue() const
{
    // Only the type name is hashed, not the assembly. Names that differ just in the assembly share
    // a hash and are told apart by IsSameAs. A missing name counts as empty.
    std::string name = m_typeName ? m_typeName->typeName : "";
    for (char& letter : name)
        letter = char(std::tolower(uint8_t(letter)));
    return TDOMIdImp::ComputeHashValue() + uint32_t(reinterpret_cast<uintptr_t>(m_context)) + TDHashStdString(name);
}

bool TDDotNetDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    if (!TDOMIdImp::IsSameAs(other) || m_context != Own(other).m_context || m_typeName.has_value() != Own(other).m_typeName.has_value())
        return false;
    return !m_typeName || AreEqual(*m_typeName, *Own(other).m_typeName, true);
}

uint32_t TDDotNetDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    if (m_context != Own(*other).m_context)
        return kDiffClass;
    // Different names in one context can still be convertible if the caller allows related
    // classes. Different contexts have returned kDiffClass above, whatever the flags.
    return IsSameAs(*other) ? 0 : flags & kDAZuAllowRelated ? kDiffConvert : kDiffClass;
}

int32_t TDDotNetDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const std::optional<DNTypeName>& name = Own(*other).m_typeName;
    // An id without a name sorts before one with a name (0 - 1 = -1), and two without are equal.
    // The context is not compared.
    return m_typeName && name ? Compare(*m_typeName, *name) : m_typeName.has_value() - name.has_value();
}

// Saving. Old versions save the two names separately, with at most 255 characters each.

enum OldNames : uint8_t { kHasAssembly = 1, kHasType = 2 };
static bool HasShortNames(uint32_t version) { return version < 0x08104009; }
// A length byte and the text, rounded up to an even size: 3 characters take 4 bytes, 4 take 6, and
// 300 are cut to 255 and take 256.
static int32_t PaddedPStrSize(const std::string& text) { return (std::min<int32_t>(text.size(), 255) + 2) & ~1; }

MgErr TDDotNetDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer);
    if (HasShortNames(writer->GetVersion()))
        *size += 2 + (m_typeName ? PaddedPStrSize(m_typeName->assembly.fullText) + PaddedPStrSize(m_typeName->typeName) : 0);
    else
        *size += 4 + (m_typeName ? 4 + int32_t(m_typeName->fullText.size()) : 0);
    return err;
}

MgErr TDDotNetDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    if (!HasShortNames(writer->GetVersion())) {
        writer->WriteU32(m_typeName.has_value());
        if (m_typeName)
            writer->WriteLStrFromNarrow(m_typeName->fullText);
        return writer->GetError();
    }
    writer->WriteU8(m_typeName.has_value());
    // The writer sets both bits or neither, but ReadShortNames also accepts one without the other.
    writer->WriteU8(m_typeName ? kHasAssembly | kHasType : 0);
    if (m_typeName) {
        writer->WritePStrFromNarrow(m_typeName->assembly.fullText, 2);
        writer->WritePStrFromNarrow(m_typeName->typeName, 2);
    }
    return writer->GetError();
}

static MgErr ReadShortNames(TDDataReader* reader, std::optional<DNTypeName>* name)
{
    // The first byte is skipped, since the bits in the second decide which strings follow.
    reader->ReadU8();
    const OldNames names = OldNames(reader->ReadU8());
    std::string assemblyText, typeName;
    if (names & kHasAssembly)
        reader->ReadPStrAsNarrow(&assemblyText, 2);
    if (names & kHasType)
        reader->ReadPStrAsNarrow(&typeName, 2);
    if (reader->GetError() || !names)
        return reader->GetError();
    DNAssemblyName assembly;
    const MgErr err = DNAssemblyName::Parse(assemblyText, &assembly);
    // An assembly without a type is parsed for errors but leaves the name empty.
    return err || !(names & kHasType) ? err : DNTypeName::Create(typeName, assembly, &name->emplace());
}

static MgErr ReadLongName(TDDataReader* reader, std::optional<DNTypeName>* name)
{
    std::string text;
    // Only the lowest bit tells whether a name follows.
    if (!(reader->ReadU32() & 1))
        return reader->GetError();
    reader->ReadLStrAsNarrow(&text);
    return reader->GetError() ? reader->GetError() : DNTypeName::Parse(text, &name->emplace());
}

MgErr TDDotNetDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    std::optional<DNTypeName> name;
    const MgErr err = HasShortNames(reader->GetVersion()) ? ReadShortNames(reader, &name) : ReadLongName(reader, &name);
    // On an error the name is dropped, because the functions above may have emplaced one before
    // parsing failed.
    SetTypeName(err ? std::nullopt : name);
    return err;
}

// The type

void TDDotNetRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRDotNetRefnum, TDWDotNetRefnum>(this, visitor); }

TDImpPtr TDDotNetRefnumImp::NewInstance() const
{
    // The new id gets the context but no type name. Without a context the result is null, so
    // callers must check it.
    return GetContext() ? TDImpPtr(new TDDotNetRefnumImp(new TDDotNetDAZuImp(GetContext()))) : nullptr;
}

uint32_t TDDotNetRefnumImp::RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const
{
    if (!GetDAZu() || !other->GetDAZu())
        return kDiffType;
    // With one of these flags, any two .NET refnums that have ids match, whatever their classes.
    if (flags & (kCmpForRefnum | kCmpAnyTypedef | kCmpAnyObject) || GetDAZu() == other->GetDAZu())
        return 0;
    return CompareOMIds(GetDAZu().Get(), other->GetDAZu().Get(), flags & kCmpConvertible, false);
}

MgErr TDDotNetRefnumImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    constexpr uint32_t kNoObject = 0;
    // An object isn't carried into another context: the copy gets refnum 0 instead. Both contexts
    // must be known for this, and a null source stays null.
    const bool leaves = context && GetContext() && context != GetContext();
    return TDRefnumImp::CopyData(leaves && source ? &kNoObject : source, destination, flags, context);
}

// Factories

TDOMIdImpPtr TDDotNetDAZuFactory::CreateNewInstance(RefnumKind, OrNull<const JQContext*> context)
{
    if (context)
        return new TDDotNetDAZuImp(context);
    DBG_REPORT(kDWarnInternal, "Failed to construct a TDWDotNetDAZuImp.  Must supply a context");
    return nullptr;
}

TDImpPtr TDDotNetRefnumFactory::CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context)
{
    // A given id takes precedence, and the context is then ignored.
    if (daZuOrNone || context)
        return new TDDotNetRefnumImp(daZuOrNone ? daZuOrNone : TDOMIdImpPtr(new TDDotNetDAZuImp(context)));
    DBG_REPORT(kDWarnInternal, "Must supply a JQContext for a .NET refnum");
    return nullptr;
}
