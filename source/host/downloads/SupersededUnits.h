// Units in memory whose names are on a host's list, but which may be different units: earlier versions, or units opened by others.
#pragma once
#include "host/downloads/DownloadSession.h"

bool HasSignature(LinkObj* object, const JQGuidType& signature);

// Returns whether a host has sent the unit to watch a wire, from which it was taken off. It is unloaded once it has ended.
bool WasProbe(const Gexon* unit);

// Call before the item's image has arrived. If it returns true, the host is asked for the image although there is a unit of that name.
bool MayBeOther(const DownloadItem& item, DownLoadableLinkObj* object);

// Call when all images have arrived. Closes the units that they replace, with their viewers and clients; also the units of the list
// that call those, and the units of libraries that have changed. The host is asked for all of them again. Units that others use remain
// loaded, and their new images are refused. Returns kWrongStateErr if one can't be stopped.
[[nodiscard]] MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session);
