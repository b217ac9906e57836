#include "objects/sessions/UserData.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/OMIds.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/LibraryCalls.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/TDRCRefnum.h"

// Calls the library's procedure. Returns whenUnknown if neither the class nor its type is known, and whenAbsent if the library lacks the
// procedure.
template <class Proc, class... Args>
static MgErr CallUserDataProc(const TDROMId& id, ProcSelection selection, MgErr whenUnknown, MgErr whenAbsent, Args... args)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(id);
    if (!props)
        return whenUnknown;
    Proc* proc = nullptr;
    const MgErr err = CodeOf([&] { return props->Hook(selection).Resolve(&proc); });
    if (err || !proc)
        return err ? err : whenAbsent;
    return CallLibrary([&] { return proc(args...); });
}

using CompareProc = MgErr(const JqVariant*, const JqVariant*, const JQContext*, int32_t*);
using WidenProc = MgErr(const JqVariant*, const JqVariant*, const JQContext*, JqVariant*, int32_t*);
using ErrorTextProc = MgErr(const JqVariant*, const JqVariant*, const JQContext*, LStrHandle*);
using HasTypeProc = MgErr(const JqVariant*, const JQContext*, int32_t*);
using GetTypeProc = MgErr(const JqVariant*, const JQContext*, JqVariant**);
using SetTypeProc = MgErr(JqVariant**, const JQContext*, const JqVariant*);

MgErr GMCompareUserData(const TDROMId& id, OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, const JQContext* context, int32_t* result)
{
    *result = 0;
    return CallUserDataProc<CompareProc>(id, kProcCompareUserData, kArgErr, kArgErr, first, second, context, result);
}

MgErr GMWidenUserData(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, JqVariant* wider,
                      int32_t* result)
{
    *result = 0;
    return CallUserDataProc<WidenProc>(id, kProcWidenUserData, kArgErr, kArgErr, first, second, context, wider, result);
}

MgErr GMGetUserDataError(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, LStrHandle* text)
{
    *text = nullptr;
    return CallUserDataProc<ErrorTextProc>(id, kProcGetUserDataError, kArgErr, kArgErr, first, second, context, text);
}

MgErr GMHasEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, int32_t* result)
{
    *result = 0;
    return IsRCGenDAZu(id) ? CallUserDataProc<HasTypeProc>(id, kProcHasEmbeddedDataType, kNoErr, kNoErr, data, context, result) : kNoErr;
}

MgErr GMGetEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, JqVariant** type)
{
    *type = nullptr;
    return IsRCGenDAZu(id) ? CallUserDataProc<GetTypeProc>(id, kProcGetEmbeddedDataType, kArgErr, kNoErr, data, context, type) : kArgErr;
}

MgErr GMSetEmbeddedDataType(const TDROMId& id, JqVariant** dataInOut, const JQContext* context, const JqVariant* type)
{
    return IsRCGenUDOMId(id) ? CallUserDataProc<SetTypeProc>(id, kProcSetEmbeddedDataType, kArgErr, kNotSupportedErr, dataInOut, context, type) : kArgErr;
}

// -- Functions for the types. User data from different contexts are never compared, because a library serves only one context.

static bool IsOneContext(OrNull<const JQContext*> a, const JQContext* b) { return a && a == b; }

static MgErr CompareTDRCRefnum(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA, const JQContext* contextB,
                               int32_t* result)
{
    *result = kDiffType;
    if (!IsOneContext(contextA, contextB))
        return kArgErr;
    int32_t differences = 0;
    if (const MgErr err = GMCompareUserData(id, a, b, contextA, &differences))
        return err;
    *result = 0;
    if (differences & ~kUserDataDifferences) {
        DBG_REPORT(kDWarnInternal, "Undefined bits were returned from GMCompareUserData");
        *result = kDiffType;
    }
    *result |= (differences & kUserDataDiffer ? kDiffType : 0) | (differences & kUserDataConvert ? kDiffConvert : 0) |
               (differences & kUserDataNarrower ? kDiffSmaller : 0);
    return kNoErr;
}

static MgErr WidenTDRCRefnum(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA, const JQContext* contextB,
                             JqVariant* wider, int32_t* result)
{
    return IsOneContext(contextA, contextB) ? GMWidenUserData(id, a, b, contextA, wider, result) : kArgErr;
}

static MgErr GetUserDataErrorTDRCRefnum(const TDROMId& id, const JqVariant* a, const JqVariant* b, const JQContext* contextA,
                                        const JQContext* contextB, LStrHandle* text)
{
    return IsOneContext(contextA, contextB) ? GMGetUserDataError(id, a, b, contextA, text) : kArgErr;
}

static MgErr TDRCRefnumHasEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, Bool32* has)
{
    return context ? GMHasEmbeddedDataType(id, data, context, has) : kArgErr;
}

static MgErr TDRCRefnumGetEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, TDR* type)
{
    if (!context)
        return kArgErr;
    JqVariant* found = nullptr;
    const MgErr err = GMGetEmbeddedDataType(id, data, context, &found);
    const std::unique_ptr<JqVariant> owned(found);
    *type = !err && found ? found->GetType() : TDR();
    return err;
}

static MgErr TDRCRefnumSetEmbeddedDataType(const TDROMId& id, JqVariant** data, const JQContext* context, const TDW& type)
{
    if (!context)
        return kArgErr;
    return CodeOf([&] {
        JqVariant wrapped;
        const MgErr err = wrapped.SetContents(nullptr, TDR(type));
        return err ? err : GMSetEmbeddedDataType(id, data, context, &wrapped);
    });
}

void SetUserDataCallbacks()
{
    TDRRCRefnum::SetComparisonFunc(CompareTDRCRefnum);
    TDRRCRefnum::SetWidenFunc(WidenTDRCRefnum);
    TDRRCRefnum::SetGetUserDataErrorFunc(GetUserDataErrorTDRCRefnum);
}

void SetEmbeddedDataTypeCallbacks()
{
    TDRRCRefnum::SetHasEmbeddedDataTypeProc(TDRCRefnumHasEmbeddedDataType);
    TDRRCRefnum::SetGetEmbeddedDataTypeProc(TDRCRefnumGetEmbeddedDataType);
    TDRRCRefnum::SetSetEmbeddedDataTypeProc(TDRCRefnumSetEmbeddedDataType);
}
