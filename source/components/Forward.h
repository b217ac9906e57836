// Names that the interfaces to higher folders speak of.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

class AppRefCore;
class DataSpace;
class DownLoadableLinkObj;
class Gexon;
class JQContext;
class JQTarget;
class KQLinkObj;
class KQRFBase;
class LinkIdentity;
class LinkObj;
class TDR;
struct DSHeader;
struct KQParamTable;
struct QElement;
