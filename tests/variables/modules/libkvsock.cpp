// Stands in for the network transport of data feeds. Its only session has its own table of functions, made from the order of their places.
#include "core/IUnknown.h"

namespace {

class Session {
public:
    virtual int32_t QueryInterface(const _GUID&, void**) { return kNoInterfaceResult; }
    virtual uint32_t AddRef() { return ++m_count; }
    virtual uint32_t Release() { return --m_count; }
    virtual int32_t Reserved3() { return kNotImplementedResult; }
    virtual int32_t Reserved4() { return kNotImplementedResult; }
    virtual int32_t Start() { return m_isStarted = true, 0; }

    uint32_t m_count = 1;
    bool m_isStarted = false;
};
Session gSession;

}  // namespace

extern "C" {

int32_t NewKavloSession(Session** session) { return *session = &gSession, 0; }
int32_t KavloSocketStartup() { return 0; }
int32_t KavloSocketCleanup() { return 0; }
int32_t TransportStarted() { return gSession.m_isStarted; }  // for tests

}  // extern "C"
