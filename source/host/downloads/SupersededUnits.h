// Units in memory that have the names of some on a host's list, but may be others: earlier ones, or those that somebody else has opened.
#pragma once
#include "host/downloads/DownloadSession.h"

bool HasSignature(LinkObj* object, const JQGuidType& signature);

// Before its image has come. The host is asked for it then, too.
bool MayBeOther(const DownloadItem& item, DownLoadableLinkObj* object);

// Once the images have come: what they replace is closed, with its viewers and clients, and so are the units of the list that call it, and
// those of a library that has changed. They are asked for again. What others use stays, and the image is refused. kWrongStateErr: something runs on.
[[nodiscard]] MgErr CloseSuperseded(RTEmbConnection& host, DownloadSession* session);
