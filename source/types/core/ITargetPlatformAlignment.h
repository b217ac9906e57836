// How a target platform lays out data in memory. Functions with an optional target use the platform that the engine
// runs on if it is null.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDTypeCode.h"

class ITargetPlatformAlignment {
public:
    virtual int32_t GetCacheAlignment() const = 0;
    virtual int32_t GetAlignment() const = 0;                   // the largest alignment of any datum
    virtual int32_t GetCurrentSpecialClusterRules() const = 0;  // 1 if clusters get the largest alignment
    virtual int32_t GetPtrSize() const = 0;
    virtual QuadChar GetCodeID() const = 0;
    virtual int32_t GetNumSize(NumberTypeCode typeCode) const = 0;

protected:
    ~ITargetPlatformAlignment() = default;
};
