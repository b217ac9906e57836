// What the log has with its time, however much it has already, and also where the settings keep plain lines out: how programs, connections and
// deployments begin and end.
//     const AlwaysLogged event;
//     DBG_REPORT(kDPrintf, address << " has connected");
#pragma once

class AlwaysLogged {
public:
    AlwaysLogged() { s_depth++; }
    ~AlwaysLogged() { s_depth--; }
    AlwaysLogged(const AlwaysLogged&) = delete;
    static bool Holds() { return s_depth; }  // for what the calling thread reports

private:
    static inline constinit thread_local int s_depth = 0;
};
