// State of the running application that many components use.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

class RFReader;

class IAppState {
public:
    virtual int32_t SystemStateActive() = 0;
    virtual void SetSystemActive(Bool32 active) = 0;
    virtual int32_t GetJQRsrcFileRefNum() = 0;  // the engine's own resource file; 0 if not open
    virtual Path BoundAppPath() = 0;
    virtual int32_t AppRSRefnum() = 0;
    virtual uint32_t BoundAppMagicFlags() = 0;
    virtual RFReader* ResFile() = 0;
    virtual int32_t TmpJQSBRsrcFile() = 0;
    virtual int32_t NxtTmpJQSBID() = 0;
    virtual int32_t TmpJQSBID() = 0;

protected:
    ~IAppState() = default;
};

class AppState : public IAppState {
public:
    int32_t SystemStateActive() override { return m_systemActive; }
    void SetSystemActive(Bool32 active) override { m_systemActive = active; }
    int32_t GetJQRsrcFileRefNum() override { return m_resourceFile; }
    Path BoundAppPath() override { return m_boundAppPath; }
    int32_t AppRSRefnum() override { return m_boundAppResourceFile; }
    uint32_t BoundAppMagicFlags() override { return m_boundAppFlags; }
    RFReader* ResFile() override { return m_reader; }
    int32_t TmpJQSBRsrcFile() override { return 0; }
    int32_t NxtTmpJQSBID() override { return 0; }
    int32_t TmpJQSBID() override { return 0; }

    int16_t m_reserved = 0;
    int32_t m_appFont = 0;
    int32_t m_resourceFile = 0;
    RFReader* m_reader = nullptr;
    int32_t m_boundAppResourceFile = 0;
    Path m_boundAppPath = nullptr;
    uint32_t m_boundAppFlags = 0;
    RFReader* m_boundAppReader = nullptr;
    int32_t m_systemActive = 0;
};
AppState* GetAppState();

// True only while the engine decides about a quit request.
int32_t SetAppExiting(bool exiting);  // returns the old value
int32_t IsAppExiting();

// State shared by running units and the event queue.
struct JQInternals {
    int32_t status;
    int32_t reserved1;
    AppState* appState;
    int32_t reserved2;
    uint32_t apiVersion;
    int32_t callNestingLevel;  // number of nested unit calls in progress on the main loop
};
extern JQInternals gJQInternals;
