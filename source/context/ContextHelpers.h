// What some contexts have beside their units: figures for the profiler, the server for remote debugging, and the
// units of the built application. Main thread.
#pragma once
#include "components/Forward.h"
#include <unordered_set>

class RDProtocolGlobals;

// The profiler's counters.
struct AppProfileStats {
    uint32_t counters[4] = {};
};

class JQContextProfilingStatHelper {
public:
    AppProfileStats stats;
};

class JQContextRemoteDebugAppHelper {
public:
    explicit JQContextRemoteDebugAppHelper(JQContext* context);  // reads its settings
    ~JQContextRemoteDebugAppHelper();
    JQContextRemoteDebugAppHelper(const JQContextRemoteDebugAppHelper&) = delete;

    void Init();                         // decides whether the context serves remote debugging
    bool IsRemoteDebugEnabled() const;
    // 58: remote debugging is off. After any other error it is off from then on. Once it runs, 0.
    MgErr StartRemoteDebugProtocol();
    RDProtocolGlobals* GetState() const { return m_protocol; }  // null: not started

private:
    JQContext* m_context;
    RDProtocolGlobals* m_protocol = nullptr;
    bool m_enabledByApp = false;
};

void InitRemoteDebugProtocolProc(JQContext* context);  // posted: the context may have gone

// The units that a built application started with.
class JQContextInDarkHelper {
public:
    bool Contains(const Gexon* unit) const;
    void Add(const Gexon* unit);
    bool Remove(const Gexon* unit);
    bool HasUnits() const { return !m_units.empty(); }

private:
    std::unordered_set<const Gexon*> m_units;
};
