// Closes units that a host has sent, together with the viewers and clients that have them. Units that are running or used by others are
// closed later.
#pragma once
#include "linker/graph/LinkFlags.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <vector>

class Gexon;
class LinkObj;

Gexon* UnitOf(OrNull<LinkObj*> object);  // null if it isn't a unit

void LetGoOfClients(Gexon* unit);
void LetGoOfViewersAndClients(Gexon* unit);

// Returns true if a unit without that mark calls it. Calls for a client or a probe don't count.
bool IsCalledByOthers(const Gexon* unit, LinkObjFlags mark);

// Closes the object with its viewers and clients, unless it is in use. Returns kWrongStateErr if it can't be stopped; it then remains
// loaded.
[[nodiscard]] MgErr CloseInTime(OrNull<DownLoadableLinkObj*> object);
// Closes units together, even if they call each other. If one of them can't be stopped, returns kWrongStateErr, logs that for the host,
// and keeps all of them until it ends.
[[nodiscard]] MgErr CloseInTime(const std::vector<Gexon*>& units, const JQContext* context);

void CloseOnceItEnds(DownLoadableLinkObj* object);        // it has been stopped, but no caller waits for its end
bool IsToBeClosed(const DownLoadableLinkObj* object);     // CloseOnceItEnds was called for it
void CloseWhatMayGoNow();                                 // closes units that couldn't be closed before
