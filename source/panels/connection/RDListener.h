// Development hosts that debug a built application: each context has a port for them, which the service locator knows by the
// application's name. Main loop.
#pragma once
#include "panels/connection/FPProtocolGlobals.h"

class RDProtocolGlobals final : public ProtocolGlobals {
public:
    // Connections that are ending still look into them: one that isn't needed any more is used again, and none is deleted.
    static RDProtocolGlobals* New();  // null: no memory
    void UnInit();                    // its debuggers are gone, too

    using ProtocolGlobals::Init;
    [[nodiscard]] MgErr Init(JQContext* context, bool listens);
    [[nodiscard]] MgErr TurnOn();
    void TurnOff();
    bool IsOn() const { return m_listener; }
    uint16_t Port() const { return m_port; }
    const std::string& ServiceName() const { return m_serviceName; }

    JQContext* GetContext() const override { return m_context; }

private:
    static void HasPublished(MgErr err, void* listenerNumber);
    static void NewRDServerConnection(uint32_t listener, uint32_t socket, const NCAddr& peer);
    void LetIn(uint32_t socket, const NCAddr& peer);

    JQContext* m_context = nullptr;  // null: it is free
    uint32_t m_listener = 0;
    uint16_t m_port = 0;
    std::string m_serviceName;
};

// Who debugs units of the context. Null: nobody.
FPServerConnectionPtr FindDebugServerConnectionByContext(const JQContext* context);
// For who wants to take his place. He is sent something: whose connection has gone without a word loses it then, and the next try succeeds.
bool IsDebuggedRemotely(const JQContext* context);
