// The base of all interfaces that components reach through an identifier.
#pragma once
#include "core/JQGuid.h"

using _GUID = JQGuidType;

// Results of interface operations; 0 is success.
constexpr int32_t kNoInterfaceResult = int32_t(0x80004002);
constexpr int32_t kFailedResult = int32_t(0x80004005);
constexpr int32_t kNoMemoryResult = int32_t(0x8007000E);
constexpr int32_t kNotImplementedResult = int32_t(0x80004001);
constexpr int32_t kBadArgumentResult = int32_t(0x80070057);

// Converts an identifier's text: GuidOf("4A4264A2-D5D8-468D-9675-6F1DF777B295")
consteval _GUID GuidOf(const char (&text)[37])
{
    const auto digits = [&](int from, int count) {
        uint32_t value = 0;
        for (int i = from; i < from + count; i++)
            value = value * 16 + (text[i] <= '9' ? text[i] - '0' : text[i] - 'A' + 10);
        return value;
    };
    _GUID id = {digits(0, 8), uint16_t(digits(9, 4)), uint16_t(digits(14, 4)), {}};
    for (int i = 0; i < 8; i++)
        id.data4[i] = uint8_t(digits((i < 2 ? 19 : 20) + 2 * i, 2));
    return id;
}
constexpr bool operator==(const _GUID& a, const _GUID& b)
{
    return a.data1 == b.data1 && a.data2 == b.data2 && a.data3 == b.data3 && __builtin_memcmp(a.data4, b.data4, sizeof a.data4) == 0;
}

inline constexpr _GUID IID_IUnknown = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

// Outside components call these functions by their position in the table, so their order must not change.
class IUnknown {
public:
    virtual int32_t QueryInterface(const _GUID& id, void** object) = 0;  // adds a reference for the caller
    virtual uint32_t AddRef() = 0;                                       // returns the new count
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};
