// Functions of the application for components with a user interface. There is no screen, so only
// EJQLogUnloadingLib, which writes a log entry, has an effect.
#pragma once
#include "app/events/WEvent.h"
#include "platform/OutsideApi.h"

class MGUIAppInterface {
public:
    virtual ~MGUIAppInterface() = default;
    virtual int32_t MMoveCallback(Wind window) = 0;
    virtual int32_t IsShowHelpEventCallback(const WEvent* event) = 0;
    virtual int32_t MGetMenuOfWindCallback(Wind window) = 0;
    virtual void IconMenuGetSearchButtonImage(int32_t* unused, int32_t* unused2, int32_t* unused3) = 0;
    virtual void IconMenuGetSearchButtonString(PStr text) = 0;
    virtual void EJQLogUnloadingLib(void* library) = 0;
};

class JQMGUIAppInterface : public MGUIAppInterface {
public:
    int32_t MMoveCallback(Wind window) override { return 0; }
    int32_t IsShowHelpEventCallback(const WEvent* event) override { return 0; }
    int32_t MGetMenuOfWindCallback(Wind window) override { return 0; }
    void IconMenuGetSearchButtonImage(int32_t* unused, int32_t* unused2, int32_t* unused3) override {}
    void IconMenuGetSearchButtonString(PStr text) override {}
    void EJQLogUnloadingLib(void* library) override;
};
CPP_API JQMGUIAppInterface* JQMGUIAppInterfaceGet();
