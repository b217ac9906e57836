/*
 * Reads and writes the settings that a refnum type carries as named attributes of a variant, and
 * judges whether one such record can replace another. The readers accept a null record and
 * substitute defaults for missing entries, so the comparison works with effective settings and not
 * with the mere presence of attributes. The exported functions at the end wrap these helpers and
 * return their error codes.
 */
#include "variables/objects/StaticConfig.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/TypeAt.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "variables/objects/IObject.h"

namespace fq::variable::dynamic {

// These names are the keys inside the records. With a changed name, entries in existing records
// would no longer be found and would count as missing.
static constexpr char kDataType[] = "FQ_VAR_DATATYPE", kAccess[] = "FQ_VAR_ACCESS", kReadTimestamp[] = "FQ_VAR_READTIMESTAMP";

const JqVariant* StaticConfigOf(const TDR& refnumType) { return TDRUDRefnum(refnumType).GetUserData(); }

TDR ConfiguredDataType(OrNull<const JqVariant*> record) { return record ? record->GetAttributeType(kDataType) : GNullTD(); }

bool HasConfiguredDataType(OrNull<const JqVariant*> record) { return ConfiguredDataType(record).DefinedType(0); }

MgErr SetConfiguredDataType(const TDR& typeOrNone, JqVariant* record)
{
    // Removing an absent attribute succeeds, so clearing the type twice is no error.
    if (!typeOrNone)
        return record->HasAttributeNamed(kDataType) ? record->DeleteAttributeNamed(kDataType) : kNoErr;
    // Only the type matters, so the variant gets no data. A value of the variant type is a pointer
    // to a variant, which is why SetAttribute receives the address of slot.
    JqVariant wrapped;
    const MgErr err = wrapped.SetContents(nullptr, typeOrNone);
    const JqVariant* const slot = &wrapped;
    return err ? err : record->SetAttribute(kDataType, &slot, GetJqVariantTD());
}

// Reads an entry of the record. If it is missing or has another type, returns false and leaves the value as it is.
static bool GetFromRecord(OrNull<const JqVariant*> record, const char* name, OrNull<void*> value, const TDR& type, const char* failure)
{
    if (!record || !record->HasAttributeNamed(name))
        return false;
    const MgErr err = record->GetAttribute(name, value, type);
    // An entry that can't be read is reported and then treated as missing, so the callers fall
    // back to their defaults.
    if (err)
        DBG_REPORT(kDWarn, failure);
    return !err;
}

ConfiguredAccessWord ConfiguredAccess(OrNull<const JqVariant*> record)
{
    uint32_t access = 0;
    const bool isPresent = GetFromRecord(record, kAccess, &access, GetuL(), "Error getting access from variable refnum");
    // A stored 0 is kept as 0; just a missing or unreadable entry becomes the default.
    return {isPresent, isPresent ? access : uint32_t(IObject::kDefaultAccess)};
}

bool ReadTimestampMode(OrNull<const JqVariant*> record)
{
    uint8_t reads = true;
    // Missing gives true, a stored 0 gives false. The entry must be read before reads is tested,
    // which the order of || ensures.
    return !GetFromRecord(record, kReadTimestamp, &reads, GetBoolTD(), "Error getting timestamp mode from variable refnum") || reads;
}

TDR CallbackDataType(OrNull<const DSTM*> typeMap, int32_t typeIndexOrNone, const TDR& refnumType)
{
    // Index 0 is a real index here, unlike in the search callback, where it means any type.
    return typeIndexOrNone >= 0 ? TypeAt(typeMap, typeIndexOrNone) : ConfiguredDataType(StaticConfigOf(refnumType));
}

enum Verdict : int32_t { kSame = 0, kCannotReplace = 1, kOffersMore = 2 };

// A conflict returns at once, but an advantage is just noted, because a later setting may still
// rule the replacement out.
static Verdict Compare(OrNull<const JqVariant*> first, OrNull<const JqVariant*> second)
{
    Verdict verdict = kSame;
    const bool hasFirst = HasConfiguredDataType(first), hasSecond = HasConfiguredDataType(second);
    if (hasFirst && ConfiguredDataType(first).CmpTD(ConfiguredDataType(second), 0))
        return kCannotReplace;
    if (!hasFirst && hasSecond)
        verdict = kOffersMore;

    const uint32_t firstAccess = ConfiguredAccess(first).access, secondAccess = ConfiguredAccess(second).access;
    // Looks for rights that the second lacks. From binary 01 to 11 none is lost, so the second
    // offers more; from 11 to 01 the bit 10 remains, so it can't replace the first.
    if (firstAccess & ~secondAccess)
        return kCannotReplace;
    if (firstAccess != secondAccess)
        verdict = kOffersMore;

    const bool firstReads = ReadTimestampMode(first), secondReads = ReadTimestampMode(second);
    // Equal modes keep the verdict so far. Otherwise the record that reads timestamps is the one
    // that offers more.
    return firstReads == secondReads ? verdict : secondReads ? kOffersMore : kCannotReplace;
}

}  // namespace fq::variable::dynamic

using namespace fq::variable::dynamic;

MgErr fq_variable_dynamic_TagHasEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext*, Bool32* has)
{
    *has = HasConfiguredDataType(record);
    return kNoErr;
}

MgErr fq_variable_dynamic_TagGetEmbeddedDataType(OrNull<const JqVariant*> record, const JQContext*, JqVariant** type)
{
    return CodeOf([&] {
        const TDR configured = ConfiguredDataType(record);
        // Without a configured type the output is emptied, so that no former content looks like an
        // answer.
        return HasConfiguredDataType(record) ? JqVariantSetContents(type, nullptr, &configured) : JqVariantSetToEmpty(type);
    });
}

MgErr fq_variable_dynamic_TagSetEmbeddedDataType(JqVariant** recordInOut, const JQContext*, OrNull<const JqVariant*> type)
{
    return CodeOf([&] {
        // A missing record is created even if there is no type to store, and passes to the caller
        // through recordInOut.
        if (!*recordInOut)
            *recordInOut = new JqVariant;
        return SetConfiguredDataType(type ? type->GetType() : GNullTD(), *recordInOut);
    });
}

MgErr fq_variable_dynamic_TagCompareUserData(OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, OrNull<const JQContext*>,
                                             int32_t* resultInOut)
{
    return CodeOf([&] {
        // Relies on kSame being 0: equal records leave the caller's value alone.
        if (const Verdict verdict = Compare(first, second))
            *resultInOut = verdict;
    });
}
