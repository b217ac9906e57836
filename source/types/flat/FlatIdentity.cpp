#include "types/flat/FlatIdentity.h"
#include "core/DebugStream.h"
#include "types/kinds/refnums/RefnumKinds.h"

const uint8_t gVoidTD[4] = {0, 4, 0, kTCVoid};

// Kind of identity for the classes of user-defined tags. Only the object manager uses it.
static constexpr int32_t kRefUserDefinedTagClass = 2000;

int32_t DAZuKind(const FlatTD& refnum) { return refnum.TypeCode() == kTCRefnum ? refnum.U16(4) : int32_t(kRefNone); }

bool IsUserDefinedIdentity(int32_t refnumKind)
{
    return refnumKind == kRefUserDefined || refnumKind == kRefUserDefinedTag || refnumKind == kRefUserDefinedTagFlatten || refnumKind == kRefUserDefinedTagClass;
}

bool IsContainerIdentity(int32_t refnumKind)
{
    switch (refnumKind) {
    case kRefDataLog: case kRefNotifier: case kRefQueue: case kRefUserEvent: case kRefDataValue: case kRefFIFO:
        return true;
    default:
        return false;
    }
}

bool IsSpecialPathRefnum(const FlatTD& record) { return IsUserDefinedIdentity(DAZuKind(SkipTypedefs(record))); }

// Reads the optional type of a refnum's content. Some records have a word in place of the type, others a word before it.
static FlatTD TakeHeldType(const FlatTD& refnum, FlatFields& fields)
{
    if (!fields.AtLabel() && refnum.U16(fields.Offset()) < 4)
        fields.Skip(2);
    return fields.AtLabel() ? FlatTD() : fields.Part();
}

static void SkipClassName(FlatFields& fields)
{
    const uint32_t start = fields.Offset();
    for (uint32_t parts = fields.U32(); parts && !fields.Failed(); --parts)
        fields.PStr();
    fields.Skip((fields.Offset() - start) & 1);
}

static void SkipJQObj(const FlatTD& refnum, FlatFields& fields, uint32_t version)
{
    fields.Skip(2);
    if (!HasFlatJQObjFlags(version))
        return (void)TakeHeldType(refnum, fields);
    fields.Skip(2);
    const uint16_t flags = DAZuJQObjFlags(refnum, version);
    if (flags & kFlatStrict)
        fields.Part();
    if (flags & kFlatExternalClass)
        SkipClassName(fields);
}

static void SkipAuto(FlatFields& fields)
{
    const ConstPStr entries = fields.PaddedPStr();
    if (entries && entries[0] && entries[1])
        return;
    DBG_REPORT(kDWarnInternal, "Invalid AutoType");
    fields.Fail();
}

static void SkipDotNet(FlatFields& fields)
{
    const uint32_t flags = fields.U16();
    if (!(flags >> 8)) {
        DBG_REPORT(kDWarnInternal, "Invalid DotNetAutoType");
        fields.Fail();
    }
    for (uint32_t names = flags & 0x100 ? flags & 3 : 0; names; names &= names - 1)
        fields.PaddedPStr();
}

// Skips the events. Their length field includes itself.
static void SkipEvents(FlatFields& fields)
{
    const uint32_t length = fields.U16();
    length < 2 ? fields.Fail() : fields.Skip(length - 2);
}

// Skips an instrument's data. The length field holds only the low byte of the length, and up to two unused bytes may follow. So
// this searches for the position from which a label would reach exactly to the end of the record.
static void SkipInstrument(const FlatTD& refnum, FlatFields& fields)
{
    const uint32_t start = fields.Offset();
    const uint32_t length = fields.U8();
    for (uint32_t slack = 0; slack <= 2; ++slack) {
        for (uint32_t end = start + 1 + length + slack; end < refnum.Size(); end += 256) {
            const FlatFields rest(refnum, end);
            if (end % 2 == 0 && rest.AtLabel()) {
                fields = rest;
                return;
            }
        }
    }
    fields.Fail();
}

void SkipIdentity(const FlatTD& refnum, FlatFields& fields, uint32_t version)
{
    const int32_t kind = fields.U16();
    if (IsContainerIdentity(kind))
        return (void)TakeHeldType(refnum, fields);
    if (IsUserDefinedIdentity(kind)) {
        fields.PaddedPStr();
        if (!fields.AtLabel())  // old records have only one name
            fields.PaddedPStr();
        return;
    }
    switch (kind) {
    case 6: case 10: case kRefOcul: case kRefVisa: case kRefCallback:
        if (!fields.AtLabel())
            fields.PaddedPStr();
        return;
    case kRefIVI:
        return SkipInstrument(refnum, fields);
    case kRefJQObj:
        return SkipJQObj(refnum, fields, version);
    case kRefAuto:
        return SkipAuto(fields);
    case kRefDotNet:
        return SkipDotNet(fields);
    case kRefEventReg:
        return SkipEvents(fields);
    case kRefUDClassInst:
        fields.Skip(6);
        fields.PaddedPStr();
        return;
    default:
        return;
    }
}

int32_t DAZuJQObjClass(const FlatTD& objRefnum) { return int16_t(objRefnum.U16(6)); }

uint16_t DAZuJQObjFlags(const FlatTD& objRefnum, uint32_t version)
{
    if (!HasFlatJQObjFlags(version))
        return 0;
    const uint16_t flags = objRefnum.U16(8);
    return version <= kLastWithExchangedJQObjFlags && flags >> 8 ? uint16_t(flags << 8 | flags >> 8) : flags;
}

FlatTD DAZuContainer(const FlatTD& refnum, uint32_t version)
{
    const int32_t kind = DAZuKind(refnum);
    FlatFields fields(refnum, 6);
    if (kind == kRefJQObj && HasFlatJQObjFlags(version))
        return DAZuJQObjFlags(refnum, version) & kFlatStrict ? refnum.Part(10) : FlatTD();
    if (kind == kRefJQObj)
        fields.Skip(2);
    else if (!IsContainerIdentity(kind))
        return FlatTD();
    return TakeHeldType(refnum, fields);
}

uint32_t DAZuJQClassName(const FlatTD& refnum, uint32_t version)
{
    const uint16_t flags = DAZuKind(refnum) == kRefJQObj ? DAZuJQObjFlags(refnum, version) : 0;
    if (!(flags & kFlatExternalClass))
        return 0;
    return flags & kFlatStrict ? 10 + refnum.Part(10).Size() : 10;
}

bool IsStrictObjRefnum(const FlatTD& record) { return SkipTypedefs(record).U16(8) & kFlatStrict; }

static FlatTD StrictType(const FlatTD& record, const char* complaint)
{
    const FlatTD refnum = SkipTypedefs(record);
    if (IsStrictObjRefnum(refnum))
        return refnum.Part(10);
    DBG_REPORT(kDWarnInternal, complaint);
    return FlatTD(gVoidTD, sizeof gVoidTD);
}

FlatTD JQObjStrictType(const FlatTD& strictRefnum) { return StrictType(strictRefnum, "Cannot call JQObjStrictType on a non-strict refnum"); }
FlatTD JQObjKQRefCPTM(const FlatTD& strictRefnum) { return StrictType(strictRefnum, "Cannot call JQObjKQRefCPTM on a non-strict refnum"); }
