#include "loading/LoadError.h"
#include "core/DebugStream.h"

// Codes of the system for a load that it has nothing to say about.
constexpr MgErr kUnitCannotLoadErr = 1124, kUnitTooNewErr = 1125, kUnitTooOldErr = 1126, kContextEndsErr = 1512;

static MgErr SystemErrorFor(int32_t load)
{
    switch (load) {
    case kLoadTooOld: return kUnitTooOldErr;
    case kLoadTooNew: return kUnitTooNewErr;
    case kFailureErr: return kContextEndsErr;
    case kLoadFailed: return kMemErr;
    default: return kUnitCannotLoadErr;
    }
}

void LoadError::Normalize()
{
    if (system && !load) {
        DBG_REPORT(kDWarn, "error set (" << system << ") but no load error code");
        load = kLoadFailed;
    } else if (!system && load) {
        system = SystemErrorFor(load);
    }
}

LoadError LoadFailure(MgErr system, int32_t load)
{
    LoadError error{system, load};
    error.Normalize();
    return error;
}

void LoadErrorForAttributeAccess(LoadError* error) { *error = LoadFailure(kNotSupportedErr, kLoadAttributeAccess); }
