// Lets development hosts connect to debug a built application. Each context has a port for them, which they find through the service
// locator by the application's name. Main loop only.
#pragma once
#include "panels/connection/FPProtocolGlobals.h"

class RDProtocolGlobals final : public ProtocolGlobals {
public:
    // Objects are never deleted, because connections that are ending still use them. An unused one is returned again.
    static RDProtocolGlobals* New();  // null if there is no memory
    void UnInit();                    // also disconnects its debuggers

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

    JQContext* m_context = nullptr;  // null: this object is unused
    uint32_t m_listener = 0;
    uint16_t m_port = 0;
    std::string m_serviceName;
};

// Returns the connection that debugs units of the context; null if there is none.
FPServerConnectionPtr FindDebugServerConnectionByContext(const JQContext* context);
// Returns true if a debugger is connected. Call it when another one wants to connect: it sends the present debugger a message. If that
// has disappeared without closing its connection, this detects it, and the next attempt to connect succeeds.
bool IsDebuggedRemotely(const JQContext* context);
