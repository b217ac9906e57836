/*
 * Implements views, which are records of a text pointer, a length and a stride rather than
 * handles. They own nothing, so the functions that would allocate or fill an LStr handle are
 * replaced by ones that work on the record. Characters are copied only on conversion to a string
 * or when writing. The file also derives the view type from a string type and the reverse.
 */
#include "types/kinds/texts/TDSubString.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>

static const SString& View(const void* datum) { return *static_cast<const SString*>(datum); }

const TDR& GetSubStringTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRSubString(nullptr); });
}

const TDR& GetSubStringRecTD()
{
    static constinit StaticTDHolder typeContainer;
    // The members follow the order of SString: text, length, stride. DataSizeCore takes the size
    // for another target from this cluster, so both must change together.
    return StaticTD(typeContainer, [] {
        TDWCluster record("SubStringRec");
        record << TDWPtr("dataPtr") << TDWInt32("length") << TDWPtr("stride");
        return record.CheckIn();
    });
}

void TDSubStringImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRSubString, TDWSubString>(this, visitor); }
uint32_t TDSubStringImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const { return CmpTextTD(other, flags); }

// Conversion between strings and views of strings

template <class Imp> static TDW WithContentOf(const TDRStringBase& source)
{
    // A null type gives a null type. Otherwise the size, flags, name and typedef are carried over,
    // and only the kind changes.
    if (!source)
        return TDW();
    const TDImp& td = *source.GetTDImpPtr();
    const TDImpPtr made(new Imp(source.GetSize()));
    // The new type hasn't been checked in, so it must not take over that flag from its source.
    made->SetFlags(td.Flags() & ~kTDCheckedIn);
    made->SetNameAttr(td.GetNameAttr());
    made->SetTypedefAttr(td.GetTypedefAttr());
    return TDW(made);
}

TDRSubString::TDRSubString(const TDRString& string) : TDROfKind(WithContentOf<TDSubStringImp>(string)) {}
TDRString::TDRString(const TDRSubString& view) : TDROfKind(WithContentOf<TDStringImp>(view)) {}

// Data in memory

int32_t TDSubStringImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const SString& view = View(datum);
    // A view with characters needs a text and stride 1. An empty one may have a null text and
    // stride 0 or 1, so a zeroed record passes. The cast rejects negative strides, as -1 becomes
    // 4294967295. A negative length fails both cases.
    const bool isSound = view.length > 0 ? view.text && view.stride == 1 : view.length == 0 && uint32_t(view.stride) <= 1;
    return isSound ? 0 : ReportUnsound(datum);
}

int32_t TDSubStringImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    return target ? GetSubStringRecTD().DataSize(target) : sizeof(SString);
}

int32_t TDSubStringImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

MgErr TDSubStringImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    // Goes past TDStringBaseImp, whose version could store an LStr handle in the record.
    return TDImp::InflateDefData(datum, keep, clear);
}

MgErr TDSubStringImp::ResetToDefaultData(void* datum) const { return TDImp::ResetToDefaultData(datum); }

// Both records then point to the same characters, whose owner must outlive them. Unlike StoreView,
// this doesn't cut the length.
MgErr TDSubStringImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    *static_cast<SString*>(destination) = View(source);
    return kNoErr;
}

MgErr TDSubStringImp::StoreView(SString view, void* datum) const
{
    // A view of 12 characters stored with a declared size of 8 keeps its pointer and gets length
    // 8. A shorter view isn't lengthened, even for a fixed size, as there are no characters to
    // add.
    if (GetSize() != kVariableSize)
        view.length = std::min(view.length, DeclaredCapacity(GetSize()));
    *static_cast<SString*>(datum) = view;
    return kNoErr;
}

MgErr TDSubStringImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    if (destinationTD->IsSubStringOnly())
        return static_cast<const TDSubStringImp*>(destinationTD)->StoreView(View(source), destination);
    // Views become views or strings only. Tags are refused, although a string converts to them.
    if (!destinationTD->IsStringOnly())
        return RefuseConversion(this, destinationTD, "0x%04x");
    const int32_t declared = static_cast<const TDStringImp*>(destinationTD)->GetSize();
    auto* const string = static_cast<LStrHandle*>(destination);
    // Here the characters are copied, so the resulting string no longer depends on the view's
    // owner.
    return declared == kVariableSize ? CopySString(&View(source), string) : CopySBndFixString(&View(source), string, declared);
}

// Flattened data

int32_t TDSubStringImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    return datum ? kLStrHeader + View(datum).length : TDStringBaseImp::FlatDataSize(writer, nullptr);
}

void TDSubStringImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    static constexpr SString kNone = {};
    // The substitute has length 0 and stride 0, so it takes the loop below, which runs zero times,
    // and only the length is written.
    const SString& view = datum ? View(datum) : kNone;
    writer->WriteI32(view.length);
    // Adjacent characters go out in one block. Otherwise they are gathered one by one: stride 2
    // and length 3 take offsets 0, 2 and 4.
    if (view.stride == 1)
        writer->WriteBytes(view.text, view.length);
    else
        for (int32_t i = 0; i < view.length; i++)
            writer->WriteU8(view.text[i * view.stride]);
}

void TDSubStringImp::ReadDatum(JQDataReader* reader, OrNull<void*>) const
{
    // The inherited reader would store a handle where the record is. This one consumes no input
    // and leaves the datum alone.
    DBG_REPORT(kDWarn, "ReadData does not handle subStrings!");
    reader->SetError(kArgErr);
}
