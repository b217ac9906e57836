// Errors on this target that its user should see on the development host, which fetches them now and then.
#pragma once
#include "components/Forward.h"
#include "linker/graph/LinkIdentity.h"
#include <string>
#include <vector>

constexpr MgErr kTagEngineMissingErr = -2223;

// Level 0 to 3; any other counts as 3. Any thread. kMemErr: it is lost.
// level: from 0 to 3, the worst.
MgErr EJQLog(int32_t level, int32_t code, OrNull<const char*> text);
inline MgErr EJQLogLevel0(int32_t code, OrNull<const char*> text) { return EJQLog(0, code, text); }
MgErr EJQLogUnloadingLib(const void* library);

// How many came behind that one, the last that a host has fetched.
int32_t HasTargetErrors(uint32_t lastFetchedOrNone);
// Those, from byte 100 of the packet on; its header gets their length, and *fetchedInOut is their last one. Without room for them the header's
// length is 0.
void PackageTargetErrorLog(UHandle packetWithHeader, uint32_t* size, uint32_t* fetchedInOut);

// What a unit, and its data space, would need to run and is not there. The result is that of the last entry.
MgErr LogMissingDependencies(const LinkIdentity& identity);
MgErr LogKQLoadErrors(Gexon* unit);  // if it cannot run
void LogReasons(const std::vector<std::string>& reasons);  // as GetKQBrokenReasons gives them: also what is there, and doesn't fit
// The same for the units that were opened out of the start-up application's file. The host is told of them when it connects.
MgErr LogStartupAppDependencies(JQContext* context, OrNull<ConstPath> application);
