#include "core/ResultCodes.h"
#include <algorithm>
#include <iterator>

int32_t MgErrToHResult(MgErr err)
{
    switch (err) {
    case kNoErr:
        return 0;
    case kArgErr:
        return kBadArgumentResult;
    case kMemErr:
        return kNoMemoryResult;
    case kNotSupportedErr:
    case kNotImplementedErr:
        return kNotImplementedResult;
    }
    return kFailedResult;
}

static constexpr struct {
    uint32_t result;
    MgErr err;
} kErrors[] = {
    {0x80000002, 1184},
    {0x80000003, 1184},
    {0x80000035, 1184},
    {0x80004001, kNotImplementedErr},
    {0x80004003, kArgErr},
    {0x80070005, 1101},
    {0x80070006, kArgErr},
    {0x8007000E, kMemErr},
    {0x80070057, kArgErr},
    {0x8ABD0001, 1139},
    {0x8ABD0002, 1140},
    {0x8ABD0003, 1141},
    {0x8ABD0004, 1142},
    {0x8ABE0001, 1181},
    {0x8ABE0002, 1182},
    {0x8ABE0003, 1179},
    {0x8ABE0004, 1179},
    {0x8ABE0005, 1179},
    {0x8ABF0001, 1179},
    {0x8ABF0002, 1178},
    {0xC0040006, 1179},
    {0xC0040007, 1185},
};

MgErr HResultToMgErr(int32_t result)
{
    if (result >= 0)
        return kNoErr;
    const auto found = std::ranges::find(kErrors, uint32_t(result), [](const auto& row) { return row.result; });
    return found == std::end(kErrors) ? kFailureErr : found->err;
}
