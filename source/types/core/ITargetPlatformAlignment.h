// How a target lays out data in memory. Where one may be given, null means the target we run on.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDTypeCode.h"

class ITargetPlatformAlignment {
public:
    virtual int32_t GetCacheAlignment() const = 0;
    virtual int32_t GetAlignment() const = 0;                   // the largest that any datum gets
    virtual int32_t GetCurrentSpecialClusterRules() const = 0;  // 1: clusters get the largest alignment
    virtual int32_t GetPtrSize() const = 0;
    virtual QuadChar GetCodeID() const = 0;
    virtual int32_t GetNumSize(NumberTypeCode typeCode) const = 0;

protected:
    ~ITargetPlatformAlignment() = default;
};
