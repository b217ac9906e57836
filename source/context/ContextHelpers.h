// Parts of a context that only some contexts need: the profiler's counters, the server for remote debugging, and
// the list of the built application's units. Main thread only.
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

    void Init();                         // decides whether the context can be debugged remotely
    bool IsRemoteDebugEnabled() const;
    // Returns 0 if the server runs, and 58 if remote debugging is off. After any other error it remains off.
    MgErr StartRemoteDebugProtocol();
    RDProtocolGlobals* GetState() const { return m_protocol; }  // null if it isn't started

private:
    JQContext* m_context;
    RDProtocolGlobals* m_protocol = nullptr;
    bool m_enabledByApp = false;
};

void InitRemoteDebugProtocolProc(JQContext* context);  // for posting: checks whether the context still exists

// The units with which a built application started.
class JQContextInDarkHelper {
public:
    bool Contains(const Gexon* unit) const;
    void Add(const Gexon* unit);
    bool Remove(const Gexon* unit);
    bool HasUnits() const { return !m_units.empty(); }

private:
    std::unordered_set<const Gexon*> m_units;
};
