// While an object of this class exists, the calling thread's messages are always logged, with their time.
// Neither the limit on logged lines nor the setting that keeps plain lines out applies; those that come all the time
// are only counted (RepeatedEvents). Use it for the begin and end of programs, connections and deployments.
//     const AlwaysLogged event;
//     DBG_REPORT(kDPrintf, address << " has connected");
#pragma once

class AlwaysLogged {
public:
    AlwaysLogged() { s_depth++; }
    ~AlwaysLogged() { s_depth--; }
    AlwaysLogged(const AlwaysLogged&) = delete;
    static bool Holds() { return s_depth; }  // true if the calling thread's messages are always logged now

private:
    static inline constinit thread_local int s_depth = 0;
};

// Whether the console shows the calling thread's messages, too:
//     const Temporarily quiet(&gEchoes, false);
inline constinit thread_local bool gEchoes = true;
