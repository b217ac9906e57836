// The base of all interfaces that components reach through an identifier.
#pragma once
#include "core/JQGuid.h"

using _GUID = JQGuidType;

// Results of interface operations; 0 is success.
constexpr int32_t kNoInterfaceResult = int32_t(0x80004002);
constexpr int32_t kFailedResult = int32_t(0x80004005);
constexpr int32_t kNoMemoryResult = int32_t(0x8007000E);

inline constexpr _GUID IID_IUnknown = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

// Outside components call these by their place in the table, so the order stands.
class IUnknown {
public:
    virtual int32_t QueryInterface(const _GUID& id, void** object) = 0;  // with a reference for the caller
    virtual uint32_t AddRef() = 0;                                       // the new count
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};
