// A log of errors on this target. The development host fetches it now and then, and shows it to its user.
#pragma once
#include "components/Forward.h"
#include "linker/graph/LinkIdentity.h"
#include <string>
#include <vector>

constexpr MgErr kTagEngineMissingErr = -2223;

// Adds an entry. The level is from 0 to 3, the worst; any other value counts as 3. Any thread may call it. Returns kMemErr if the entry
// is lost.
MgErr EJQLog(int32_t level, int32_t code, OrNull<const char*> text);
inline MgErr EJQLogLevel0(int32_t code, OrNull<const char*> text) { return EJQLog(0, code, text); }
MgErr EJQLogUnloadingLib(const void* library);

// Returns the number of entries after the last one that a host has fetched.
int32_t HasTargetErrors(uint32_t lastFetchedOrNone);
// Writes the entries after *fetchedInOut into the packet from byte 100 on, and their length into its header. *fetchedInOut becomes the
// number of the last one. If there is no memory for them, the length is 0.
void PackageTargetErrorLog(UHandle packetWithHeader, uint32_t* size, uint32_t* fetchedInOut);

// Logs everything that the unit and its data space need in order to run, but that is missing. Returns the result of logging the last
// entry.
MgErr LogMissingDependencies(const LinkIdentity& identity);
MgErr LogKQLoadErrors(Gexon* unit);  // logs why the unit can't run
// Logs the reasons that GetKQBrokenReasons gives, which include things that exist but don't fit.
void LogReasons(const std::vector<std::string>& reasons);
// Logs the missing dependencies of all units that were opened from the start-up application's file. The host is told of these errors
// when it connects.
MgErr LogStartupAppDependencies(JQContext* context, OrNull<ConstPath> application);
