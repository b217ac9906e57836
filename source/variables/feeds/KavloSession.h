// The session of the network transport, which all data feeds share. Its module is "kavlort.out" or "libkvsock.out"; feeds that
// need neither work without.
#pragma once
#include "core/IUnknown.h"

// The module implements it.
class IKavloSession : public IUnknown {
public:
    virtual int32_t Reserved3() = 0;
    virtual int32_t Reserved4() = 0;
    virtual int32_t Start() = 0;

protected:
    ~IKavloSession() = default;
};

void FeedlinkTransportInit();  // loads the module; a failure is reported
bool FeedlinkTransportUninit();  // false: the module doesn't return, and stays
IUnknown* GetKavloSession();  // with a reference for the caller; null: there is none. Any thread
