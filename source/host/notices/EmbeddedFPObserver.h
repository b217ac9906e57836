// Represents the development host as the local observer of a unit's panel. The host is notified when it gets or loses control.
#pragma once
#include "panels/asking/ObjectCalls.h"
#include "panels/viewers/FPObserver.h"

class RJQEmbeddedFPObserver final : public LocalFPObserver, private ObjectCalls {
public:
    explicit RJQEmbeddedFPObserver(Gexon* unit) : m_unit(unit) {}

    bool IsPublishingDataToRemoteObserver() const override;
    void SetFPObserverStatus(FPObserver::Status status) override;
    IPanelObserver* AsksForObjects() override;
    bool TakesMethod(uint32_t method) const override { return IsPublishingDataToRemoteObserver(); }

private:
    Connection* Peer() const override;
    uint32_t RefAtPeer() const override { return 0; }
    uint32_t NumberAtPeer(const Gexon* unit) const override;
    bool Answers() const override { return HasControl(); }

    Gexon* const m_unit;
};

// Call after the host has attached to the unit: it replaces the unit's local observer.
void ObservePanelForHost(Gexon* unit);
