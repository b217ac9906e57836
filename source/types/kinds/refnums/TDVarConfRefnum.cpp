#include "types/kinds/refnums/TDVarConfRefnum.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/refnums/RefnumServices.h"
#include <algorithm>
#include <cstring>

// The kind of variable

static const TDVarConfDAZuImp& VarConf(const TDOMIdImp& id) { return static_cast<const TDVarConfDAZuImp&>(id); }

void TDVarConfDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRVarConfDAZu, TDWVarConfDAZu>(this, visitor); }

uint32_t TDVarConfDAZuImp::ComputeHashValue() const { return TDOMIdImp::ComputeHashValue() + (m_name.empty() ? 0 : TDHashCStr(m_name.c_str())); }

bool TDVarConfDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return this == &other ||
           (TDOMIdImp::IsSameAs(other) && other.IsVarConfDAZu() && m_version == VarConf(other).m_version && m_name == VarConf(other).m_name);
}

uint32_t TDVarConfDAZuImp::DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const
{
    if (m_name == VarConf(*other).m_name)
        return 0;
    return flags & kDAZuAllowRelated && gObjectManagerForTDCore->OMIsParent(TDROMId(this), TDROMId(other)) ? kDiffConvert : kDiffClass;
}

MgErr TDVarConfDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer);
    *size += 4 + ((std::min<size_t>(m_name.size(), 255) + 2) & ~1);
    return err;
}

MgErr TDVarConfDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WriteU32(m_version);
    writer->WritePStrFromNarrow(m_name, 2);
    return kNoErr;
}

MgErr TDVarConfDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    constexpr uint32_t kLayoutMask = 0xF;
    if (const MgErr err = TDOMIdImp::ConstructDAZu(reader))
        return err;
    ClearHash();
    m_version = reader->ReadU32();
    if (m_version & kLayoutMask) {
        DBG_REPORT(kDWarnInternal, "Unexpected variable configuration dazu version: " << (m_version & kLayoutMask));
        return kFailureErr;
    }
    reader->ReadPStrAsNarrow(&m_name, 2);
    return reader->GetError();
}

// The attributes

using fq::hyx::String;

const std::string& TDVarConfRefnumImp::VariableType() const
{
    static const std::string kNone;
    return GetDAZu() ? VarConf(*GetDAZu()).GetName() : kNone;
}

String TDVarConfRefnumImp::EnabledName() const { return String((VariableType() + ":Enabled").c_str()); }

bool TDVarConfRefnumImp::hasAttribute(const String& name) const { return m_attributes.contains(name) || name == EnabledName(); }

bool TDVarConfRefnumImp::getAttribute(const String& name, String& value) const
{
    if (name == EnabledName()) {
        value = "True";
        return true;
    }
    const auto found = m_attributes.find(name);
    if (found != m_attributes.end())
        value = found->second;
    return found != m_attributes.end();
}

void TDVarConfRefnumImp::setAttribute(const String& name, const String& value)
{
    if (IsCheckedIn()) {
        DBG_REPORT(kDWarn, "Attributes of a shared type can't change");
        return;
    }
    m_attributes[name] = value;
}

// The type

void TDVarConfRefnumImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRVarConfRefnum, TDWVarConfRefnum>(this, visitor); }

int32_t TDVarConfRefnumImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const { return target ? target->GetPtrSize() : 4; }

// Data

static constexpr int32_t kNoRecords[] = {1, -1};

static int32_t CountRecords(OrNull<UHandle> block)
{
    struct Record {
        int32_t toNext, isUsed;
    } record;
    int32_t count = 0;
    const int64_t size = block ? DSGetHandleSize(block) : 0;
    for (int64_t at = 4; at + int64_t(sizeof record) <= size; at += record.toNext) {
        std::memcpy(&record, *block + at, sizeof record);
        if (record.toNext < 0 || !record.isUsed)
            break;
        count++;
        if (!record.toNext)
            break;
    }
    return count;
}

int32_t TDVarConfRefnumImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const void* const block = *static_cast<const void* const*>(datum);
    if (!block || DSIsValidHandle(block))
        return 0;
    DBG_REPORT(kDPrintf, "##VerifyData err " << DbgFmtHex(kVarConfBadHandle) << " at type=" << DbgFmtHex(GetTypeCode(), "0x%04x") << ", data="
                                             << DbgFmtPtr(datum) << ", eltOffset=" << DbgFmtHex(0));
    return kVarConfBadHandle;
}

MgErr TDVarConfRefnumImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    int32_t released = 0;
    for (auto* block = static_cast<UHandle*>(datum); block && block < datumEnd; ++block) {
        if (!*block)
            continue;
        released += int32_t(DSGetHandleSize(*block));
        if (dispose || DSCopyBlockToHandle(block, kNoRecords, sizeof kNoRecords))
            DSDisposeHandleAndClear(block);
        else
            released -= int32_t(sizeof kNoRecords);
    }
    return released;
}

MgErr TDVarConfRefnumImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    return keepElements ? 0 : DeflateData(datum, datumEnd, true);
}

MgErr TDVarConfRefnumImp::ResetToDefaultData(void* datum) const
{
    (void)DeflateData(datum, static_cast<UHandle*>(datum) + 1, false);
    return kNoErr;
}

// Skips the value. The stream holds an address of the process that wrote it, which means nothing here.
void TDVarConfRefnumImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    reader->Skip(4);
    if (datum)
        DSDisposeHandleAndClear(datum);
}

void TDVarConfRefnumImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    const int32_t records = datum ? CountRecords(*static_cast<const UHandle*>(datum)) : 0;
    if (records)
        DBG_REPORT(kDWarnInternal, "Not Implemented Yet");
    writer->WriteI32(records);
}

MgErr TDVarConfRefnumImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    if (*static_cast<const UHandle*>(destination))
        DBG_REPORT(kDWarnInternal, "I wasn't expecting the dest to be allocated already");
    return DSCopyHandle(destination, *static_cast<const UHandle*>(source));
}

MgErr TDVarConfRefnumImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                              ConvertFlags flags) const
{
    if (!destinationTD->IsVarConfRef()) {
        DBG_REPORT(kDWarn, "Unexpected dest type tcDst=" << DbgFmtHex(destinationTD->GetTypeCode(), "0x%04x")
                                                         << ", tcSrc=" << DbgFmtHex(GetTypeCode(), "0x%04x"));
        return kArgErr;
    }
    const std::string& wanted = static_cast<const TDVarConfRefnumImp*>(destinationTD)->VariableType();
    if (wanted != TDRVarConfDAZu::kAnyVarType && wanted != VariableType()) {
        DBG_REPORT(kDWarn, "Unexpected dst var type: dst=" << wanted.c_str() << ", src=" << VariableType().c_str());
        return kArgErr;
    }
    return CopyData(source, destination, flags, nullptr);
}
