// Closes what a host has sent, with the viewers and clients that have it. What others use or run stays for a while.
#pragma once
#include "linker/graph/LinkFlags.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <vector>

class Gexon;
class LinkObj;

Gexon* UnitOf(OrNull<LinkObj*> object);  // null: it is none

void LetGoOfClients(Gexon* unit);
void LetGoOfViewersAndClients(Gexon* unit);

// By a unit without that mark, and not for a client or a probe.
bool IsCalledByOthers(const Gexon* unit, LinkObjFlags mark);

// With its viewers and clients, unless somebody has it. kWrongStateErr: it runs on, and stays.
[[nodiscard]] MgErr CloseInTime(OrNull<DownLoadableLinkObj*> object);
// All together, also those that call each other. kWrongStateErr: one of them runs on, which the host can read, and all stay until it ends.
[[nodiscard]] MgErr CloseInTime(const std::vector<Gexon*>& units, const JQContext* context);

void CloseOnceItEnds(DownLoadableLinkObj* object);        // it has been stopped, and nobody waits for it
bool IsToBeClosed(const DownLoadableLinkObj* object);     // as soon as it ends
void CloseWhatMayGoNow();                                 // of what had to stay
