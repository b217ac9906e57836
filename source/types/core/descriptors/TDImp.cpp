/*
 * Manages what all kinds have in common, namely flags, label, typedef and the hash made from them,
 * and supplies the default behaviour of a kind without elements. The setters clear the kept hash
 * before they change anything, and identity ignores kTDCheckedIn, so a writable descriptor can
 * equal a checked-in one. Copies start as an empty instance that the virtual Member functions
 * fill, or set to null if a part is lost. Data pass from ReadData and WriteData through the run
 * functions to the functions for one datum, which kinds may override at either level.
 */
#include "types/core/descriptors/TDImp.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDVisitor.h"
#include <algorithm>
#include <cstring>
#include <new>

const uint8_t gEmptyTDName[1] = {0};

TDImp::TDImp(const TDNameImpPtr& nameOrNone, const TDTypedefImpPtr& typedefOrNone) : m_name(nameOrNone), m_typedef(typedefOrNone) {}

// Identity

// A writable descriptor's hash is computed on each call: its elements can change without the descriptor being notified.
uint32_t TDImp::GetHashValue() const { return IsCheckedIn() && HasHash() ? KeptHash() : ComputeAndKeepHash(); }

// Leaves out kTDCheckedIn, so that a writable descriptor finds its checked-in equal: flags 0x4 and
// 0x5 both add 4. A missing label or typedef adds 0. Whatever is added here must also be compared
// in IsSameAs, otherwise equal descriptors could have different hashes.
uint32_t TDImp::ComputeHashValue() const
{
    const uint32_t code = GetTypeCode();
    return (m_flags & ~kTDCheckedIn) + (m_name ? m_name->GetHashValue() : 0) +
           (m_typedef ? m_typedef->GetHashValue() : 0) + code * code;
}

// Compares the content if both are set. Otherwise the references are equal only if both are null.
template <class Attribute> static bool SameAttribute(const TDRefPtr<Attribute>& a, const TDRefPtr<Attribute>& b)
{
    return a && b ? a->IsSameAs(*b) : a == b;
}

bool TDImp::IsSameAs(const TDImp& other) const
{
    // Different hashes prove a difference and save the full comparison. Equal hashes prove
    // nothing, so the comparison goes on.
    const bool hashesCount = IsCheckedIn() && HasHash() && other.IsCheckedIn() && other.HasHash();
    return !(hashesCount && KeptHash() != other.KeptHash()) && GetTypeCode() == other.GetTypeCode() &&
           (m_flags | kTDCheckedIn) == (other.m_flags | kTDCheckedIn) && SameAttribute(m_name, other.m_name) &&
           SameAttribute(m_typedef, other.m_typedef);
}

// The virtual call may set the new instance to null if a part could not be copied, so callers must
// expect null.
TDImpPtr TDImp::CloneOrCheckOut() const
{
    TDImpPtr clone = NewInstance();
    if (clone)
        MemberCloneOrCheckOut(clone);
    return clone;
}

// Checks that a copy has kept label and typedef, which can be lost for want of memory: without them it would be another type.
bool TDImp::HasLikeAttributes(const TDImp& copy) const
{
    return m_name.IsValid() == copy.m_name.IsValid() && m_typedef.IsValid() == copy.m_typedef.IsValid();
}

// Sets `instance` to null if the label or typedef was lost. An override must therefore test it
// again after calling the base class.
void TDImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    if (!instance)
        return;
    instance->SetFlags(m_flags & ~kTDCheckedIn);
    instance->SetNameAttr(m_name ? m_name->CloneOrCheckOut() : nullptr);
    instance->SetTypedefAttr(m_typedef ? m_typedef->CloneOrCheckOut() : nullptr);
    if (!HasLikeAttributes(*instance))
        instance = nullptr;
}

// The counterpart for shared copies: it sets kTDCheckedIn, and label and typedef come from their
// own CheckIn. Here too `instance` may be null afterwards.
void TDImp::MemberCheckIn(TDImpPtr& instance) const
{
    if (!instance)
        return;
    instance->SetFlags(m_flags | kTDCheckedIn);
    instance->SetNameAttr(m_name ? m_name->CheckIn() : nullptr);
    instance->SetTypedefAttr(m_typedef ? m_typedef->CheckIn() : nullptr);
    if (!HasLikeAttributes(*instance))
        instance = nullptr;
}

// Flags and attributes

void TDImp::SetFlags(uint32_t flags)
{
    // The flags are part of the hash, so a kept hash would no longer fit.
    ClearHash();
    m_flags = flags;
}

// Returns the former mark as the bit itself, 0x4 or 0. A function gets a warning and 0, even if
// `onlyAsk` is set.
int32_t TDImp::EphemeralizeTD(Bool32 onlyAsk)
{
    if (IsFunction()) {
        DBG_REPORT(kDWarn, "EphemeralizeTD on functionCode?");
        return 0;
    }
    const int32_t former = m_flags & kTDEphemeral;
    if (!onlyAsk)
        SetFlag(kTDEphemeral, true);
    return former;
}

// Unlike EphemeralizeTD, this reports the mark of a function when only asked. Otherwise it leaves
// a function unchanged and returns 0, whatever its mark is.
int32_t TDImp::UnephemeralizeTD(Bool32 onlyAsk)
{
    const int32_t former = m_flags & kTDEphemeral;
    if (onlyAsk)
        return former;
    if (IsFunction())
        return 0;
    SetFlag(kTDEphemeral, false);
    return former;
}

ConstPStr TDImp::GetName() const { return m_name ? m_name->GetLabel() : gEmptyTDName; }

MgErr TDImp::GetName(std::string& text) const { return m_name ? m_name->GetLabelAsString(&text) : kNoErr; }

MgErr TDImp::SetNameAttr(const TDNameImpPtr& nameOrNone)
{
    ClearHash();
    m_name = nameOrNone;
    return kNoErr;
}

MgErr TDImp::SetTypedefAttr(const TDTypedefImpPtr& typedefOrNone)
{
    ClearHash();
    m_typedef = typedefOrNone;
    return kNoErr;
}

MgErr TDImp::SetName(OrNull<const char*> text) { return SetNameText(text, text ? strlen(text) : 0); }
// The first byte of a Pascal string is its length, and the characters follow it. A length of 0
// removes the label, just as null does.
MgErr TDImp::SetName(OrNull<ConstPStr> text) { return text ? SetNameText(text + 1, *text) : ClearName(); }
MgErr TDImp::SetName(const std::string& text) { return SetNameText(text.data(), text.size()); }

// Always creates a new label attribute, because other descriptors may share the present one.
MgErr TDImp::SetNameText(OrNull<const void*> text, uint32_t length)
{
    if (length == 0)
        return ClearName();
    // The length must fit into the single length byte of a Pascal string, so 300 characters become
    // 255. If the attribute can't be allocated, the former label stays.
    const TDNameImpPtr name(new (std::nothrow) TDNameImp(static_cast<const uint8_t*>(text), std::min(length, 255u)));
    return name ? SetNameAttr(name) : kMemErr;
}

TDImpPtr TDLabelled(TDImp* newTD, OrNull<const char*> label)
{
    // Holding the descriptor before anything can fail releases it when the exception is thrown.
    // `newTD` must not be null.
    TDImpPtr labelled(newTD);
    if (labelled->SetName(label))
        throw std::bad_alloc();  // otherwise a type without its label could be shared for the rest of the run
    return labelled;
}

// Saving: a kind without parts.

MgErr TDImp::FlattenTDPartsForSaving(TDDataWriter*) const { return kNoErr; }
void TDImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper*) const {}
MgErr TDImp::ConstructTD(TDDataReader*)
{
    ClearHash();
    return kNoErr;
}

// Data: a run of raw bytes.

int32_t TDImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const { return 0; }
// A scalar is aligned to its own size. AlignDatumCore limits this to what the platform uses.
int32_t TDImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return DataSizeCore(target); }
int32_t TDImp::DefinedType(Bool32) const { return 1; }
MgErr TDImp::DeflateData(OrNull<void*> datum, void* datumEnd, int32_t) const { return kNoErr; }
MgErr TDImp::ShrinkData(void* datum, void* datumEnd, int32_t) const { return kNoErr; }
int32_t TDImp::DataShape(ShapeType) const { return 0; }
int32_t TDImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const { return DataSizeCore(nullptr); }

// Rounds up to a multiple of the alignment: offset 5 with alignment 4 gives 5 + 3 = 8, and 8 - 8 %
// 4 = 8; offset 8 gives 11 - 3 = 8 and stays. With a limit of 8, a datum of 16 bytes is aligned to
// 8. The lower bound 1 avoids a division by zero for data of size 0.
int32_t TDImp::AlignDatumCore(int32_t offset, OrNull<ITargetPlatformAlignment*> target) const
{
    const int32_t limit = target ? target->GetAlignment() : gDSAlignment;
    if (limit < 2)
        return offset;
    const int32_t alignment = std::clamp(GetAlignment(target), 1, limit);
    const int32_t end = offset + alignment - 1;
    return end - end % alignment;
}

void ClearDatumIfRequested(void* datum, const TDImp* td, InflateClear clear)
{
    if (clear)
        memset(datum, 0, td->DataSizeCore(nullptr));
}

MgErr TDImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    // The default value is all zero bytes, so nothing is left to do for memory that is already
    // clear. kKeepsContent takes precedence over `clear`.
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    return kNoErr;
}

MgErr TDImp::ResetToDefaultData(void* datum) const
{
    ClearDatumIfRequested(datum, this, kClearsFirst);
    return kNoErr;
}

// The result is taken from the stream's own count, so it also holds for a run that an error cut
// short, and for kinds whose data vary in size.
int32_t TDImp::ReadData(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    const uint32_t start = reader->GetBuffer()->GetBytesRead();
    ReadRun(reader, data, count);
    return reader->GetBuffer()->GetBytesRead() - start;
}

int32_t TDImp::WriteData(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    const uint32_t start = writer->GetBuffer()->GetBytesWritten();
    WriteRun(writer, data, count);
    return writer->GetBuffer()->GetBytesWritten() - start;
}

void TDImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    // Without data the step is 0, so that the pointer stays null for each datum. A single datum
    // needs no step either. Three data of 4 bytes lie at 0, 4 and 8.
    const int32_t step = data && count > 1 ? DataSizeCore(nullptr) : 0;
    for (auto* datum = static_cast<uint8_t*>(data); count > 0 && !reader->GetError(); --count, datum += step)
        ReadDatum(reader, datum);
}

void TDImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    const int32_t step = data && count > 1 ? DataSizeCore(nullptr) : 0;
    for (const auto* datum = static_cast<const uint8_t*>(data); count > 0 && !writer->GetError(); --count, datum += step)
        WriteDatum(writer, datum);
}

void TDImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    if (IsBoolU16())
        DBG_REPORT(kDWarn, "Can't unflatten old style boolean.");
    reader->ReadBytes(datum, DataSizeCore(nullptr));
}

void TDImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    if (IsBoolU16())
        DBG_REPORT(kDWarn, "Can't flatten old style boolean.");
    // Zeros take the place of a missing datum, so the number of bytes written is the same with and
    // without one.
    if (datum)
        writer->WriteBytes(datum, DataSizeCore(nullptr));
    else
        writer->WriteZeros(DataSizeCore(nullptr));
}

MgErr TDImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    const TDTypeCode code = GetTypeCode();
    // Kinds other than basic numbers must override CopyData. Here they get kArgErr, and the
    // destination stays unchanged.
    if (!IsBasicNumericCode(code)) {
        DBG_REPORT(kDWarn, "CopyData bad type=" << DbgFmtHex(code));
        return kArgErr;
    }
    MoveBlock(source, destination, NumSize(code));
    return kNoErr;
}

MgErr TDImp::CopyDataConvert(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    MgErr err = kNoErr;
    // An error from the destination's kind is final: the source's kind is not tried after it.
    if (destinationTD->CopyDataConvertDestOverride(this, source, destination, flags, err))
        return err;
    return CopyDataConvertCore(destinationTD, source, destination, flags);
}

int32_t TDImp::CopyDataConvertDestOverride(const TDImp*, const void*, void*, int32_t, MgErr&) const { return 0; }
// Without an override nothing is converted: the destination keeps its content, and the result is
// still kNoErr.
MgErr TDImp::CopyDataConvertCore(const TDImp*, const void*, void*, int32_t) const { return kNoErr; }
int32_t TDImp::CompareClassData(int32_t differences, OrNull<const void*>, OrNull<const TDImp*>, TDImp**) const { return differences; }
int32_t TDImp::MutateBooleanTD(TDImpPtr*, int32_t) { return 0; }

// Comparison and traversal: a descriptor without elements.

uint32_t TDImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    // The type code is enough for a kind without parts, because CmpTDImp deals with labels,
    // typedefs and flag words before it calls this.
    return GetTypeCode() == other->GetTypeCode() ? 0u : kDiffType;
}
int32_t TDImp::CmpTDOverride(const TDImp*, int32_t, CmpResult&) const { return 0; }
// CompareTDImpForSorting has already compared type code, label and typedef. A kind with parts of
// its own must override this, or types that differ only in those parts would sort as equal.
int32_t TDImp::CompareForSorting(const TDImp*) const { return 0; }
bool TDImp::ConversionIsLossless(const TDImp* other) const { return GetTypeCode() == other->GetTypeCode(); }

void TDImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDR, TDW>(this, visitor); }

TDTraverseValue TDImp::TraverseTD(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc, TDImpPtr* replacementInOut)
{
    const TDTraverseValue result = visit(this, argument, replacementInOut);
    // There are no elements to skip here. Passed on, kTDTraverseSkip could be taken by the caller
    // as concerning its own elements, so it becomes kTDTraverseOn; other values go back unchanged.
    return result == kTDTraverseSkip ? kTDTraverseOn : result;
}
