// Plays another target, on which data have another layout.
#pragma once
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/TDTypeFactory.h"

struct TestTarget : ITargetPlatformAlignment {
    TestTarget(int32_t alignment, int32_t rules, int32_t ptrSize) : alignment(alignment), rules(rules), ptrSize(ptrSize) {}
    int32_t GetCacheAlignment() const override { return 32; }
    int32_t GetAlignment() const override { return alignment; }
    int32_t GetCurrentSpecialClusterRules() const override { return rules; }
    int32_t GetPtrSize() const override { return ptrSize; }
    QuadChar GetCodeID() const override { return 0; }
    int32_t GetNumSize(TDTypeCode typeCode) const override { return TDR(MakeDefault(typeCode)).DataSize(); }
    int32_t alignment, rules, ptrSize;
};
