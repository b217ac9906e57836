#include "objects/IsARefnum.h"
#include "core/DebugStream.h"
#include "objects/RefObject.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <array>
#include <atomic>

static constinit std::array<std::atomic<IsARefnumFn>, kRefnumFactories> gIsARefnumFunctions{};

MgErr RegisterIsARefnumFunction(int32_t refnumKind, IsARefnumFn function)
{
    if (!function || uint32_t(refnumKind) >= gIsARefnumFunctions.size()) {
        DBG_REPORT(kDWarnInternal, "RegisterIsARefnumFunction : fnPtr should not be NULL");
        return kArgErr;
    }
    gIsARefnumFunctions[refnumKind] = function;
    return kNoErr;
}

int32_t CallIsARefnumFunction(int32_t refnumKind, OrNull<JQContext*> context, int32_t refnum, int32_t classIdOrNone)
{
    if (const IsARefnumFn function = uint32_t(refnumKind) < gIsARefnumFunctions.size() ? gIsARefnumFunctions[refnumKind].load() : nullptr)
        return function(context, refnum, classIdOrNone);
    DBG_REPORT(kDWarn, "CallIsARefnumFunction : bad refnum kind = " << refnumKind);
    return 0;
}

int32_t IsGenericRefNum(OrNull<JQContext*>, int32_t, int32_t) { return 0; }
int32_t IsDeviceRefNum(OrNull<JQContext*>, int32_t refnum, int32_t) { return refnum != 0; }
int32_t IsGenClassRefNum(OrNull<JQContext*>, int32_t refnum, int32_t)
{
    return GMRefObjHasOpenSesn(reinterpret_cast<const RefObject*>(intptr_t(refnum)));
}

MgErr RegisterGenClassIsARefnumFunctions()
{
    static constexpr struct {
        RefnumKind kind;
        IsARefnumFn function;
    } kFunctions[] = {
        {kRefUserDefined, IsGenClassRefNum}, {kRefUserDefinedTagFlatten, IsGenClassRefNum}, {kRefUserDefinedTag, IsGenClassRefNum},
        {kRefGeneric, IsGenericRefNum},      {kRefDevice, IsDeviceRefNum},
    };
    for (const auto& [kind, function] : kFunctions)
        if (const MgErr err = RegisterIsARefnumFunction(kind, function))
            return err;
    return kNoErr;
}
