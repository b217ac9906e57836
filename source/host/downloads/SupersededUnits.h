// Units in memory whose names are on a host's list, but which may be different units: earlier versions, or units opened by others.
#pragma once
#include "host/downloads/DownloadSession.h"

bool HasSignature(LinkObj* object, const JQGuidType& signature);

// Returns whether a host has sent the unit to watch a wire, from which it was taken off. It is unloaded once it has ended.
bool WasProbe(const Gexon* unit);

// Call before the item's image has arrived. If it returns true, the host is asked for the image although there is a unit of that name.
bool MayBeOther(const DownloadItem& item, DownLoadableLinkObj* object);

// Call when all images that were asked for have arrived. Closes the units that they replace, with their viewers and clients; also the units that
// use those, and the units of libraries that have changed. If the host still has to send any of them, only marks these as kGoes, and closes
// nothing: the former program must stay until its successor is there. If a program that the host doesn't send needs one of them, returns
// kOtherKQInMemoryErr and closes none. Returns kWrongStateErr if one can't be stopped.
// Programs release what they have opened only after they were closed. So the first look returns kInProgressErr if there is anything to replace:
// call it again once that is done. Only the last look refuses what is still in use.
[[nodiscard]] MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session, bool isLastLook);
