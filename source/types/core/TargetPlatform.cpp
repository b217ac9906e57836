/*
 * Describes the data layout of the desktop platform through one shared object, which also answers
 * GetSpecialClusterRules.
 */
#include "types/core/TargetPlatform.h"
#include "text/numbers/NumericSupport.h"
#include "types/core/DSTM.h"

namespace {
struct DesktopTargetPlatformAlignment final : ITargetPlatformAlignment {
    int32_t GetCacheAlignment() const override { return 64; }
    int32_t GetAlignment() const override { return 8; }
    int32_t GetCurrentSpecialClusterRules() const override { return 0; }
    int32_t GetPtrSize() const override { return 4; }
    QuadChar GetCodeID() const override { return kThisPlatform; }
    int32_t GetNumSize(NumberTypeCode typeCode) const override { return NumSize(typeCode); }
};
}

ITargetPlatformAlignment* GetCompilerTargetPlatform()
{
    // Being constinit, the object is set up at compile time, so calls need no lock. Callers share
    // it and must not delete it.
    static constinit DesktopTargetPlatformAlignment platform;
    return &platform;
}

int32_t GetSpecialClusterRules(int32_t) { return GetCompilerTargetPlatform()->GetCurrentSpecialClusterRules(); }
