// Closes units that a host has sent, together with the viewers and clients that have them. Units that are running or used by others are
// closed later.
#pragma once
#include "linker/graph/LinkFlags.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <vector>

class Gexon;
class LinkObj;
class RTConnection;

Gexon* UnitOf(OrNull<LinkObj*> object);  // null if it isn't a unit

bool IsOpen(const Gexon* unit);  // by a client, viewer or program
void LetGoOfClients(Gexon* unit);
void LetGoOfViewersAndClients(Gexon* unit);
void LetGoOfHost(RTConnection* host, Gexon* unit);  // also of a former one, which has left the unit to run on

std::vector<Gexon*> UsersOf(const Gexon* unit);  // the units that call this one or refer to it in their diagrams
Gexon* ProgramOf(Gexon* user);                   // the program that the user belongs to; null if it is a client or a probe
// Returns true if a program with none of the marks uses the unit. If the unit runs by itself, only calls count: a reference in a diagram doesn't
// keep it running.
bool IsNeededByOthers(const Gexon* unit, LinkObjFlags marks);

// Closes the object with its viewers and clients, unless it is in use. Returns kWrongStateErr if it can't be stopped; it then remains
// loaded.
[[nodiscard]] MgErr CloseInTime(OrNull<DownLoadableLinkObj*> object);
// Closes units together, even if they call each other. If one of them can't be stopped, returns kWrongStateErr, logs that for the host,
// and keeps all of them until it ends.
[[nodiscard]] MgErr CloseInTime(const std::vector<Gexon*>& units, const JQContext* context);

void CloseOnceItEnds(DownLoadableLinkObj* object);        // it has been stopped, but no caller waits for its end
bool IsToBeClosed(const DownLoadableLinkObj* object);     // CloseOnceItEnds was called for it
void CloseWhatMayGoNow();                                 // closes units that couldn't be closed before
