// The session of the network transport, which all data feeds share. The module that provides it is
// "kavlort.out" or "libkvsock.out". Feeds that need neither also work without a session.
#pragma once
#include "core/IUnknown.h"

// The module implements this interface.
class IKavloSession : public IUnknown {
public:
    virtual int32_t Reserved3() = 0;
    virtual int32_t Reserved4() = 0;
    virtual int32_t Start() = 0;

protected:
    ~IKavloSession() = default;
};

void FeedlinkTransportInit();  // loads the module, and reports a failure
bool FeedlinkTransportUninit();  // returns false if the module doesn't return from a call; it remains loaded then
IUnknown* GetKavloSession();  // adds a reference for the caller; null if there is none. Any thread
